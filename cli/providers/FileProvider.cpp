// The provider that moves files between a management station and the host's folders for such files.
#include <cerrno>
#include <cstdint>
#include <filesystem>
#include <limits>
#include <new>
#include <optional>
#include <random>
#include <string>
#include <system_error>
#include <vector>

#include "cli/Out.h"
#include "cli/providers/OneInstanceProvider.h"
#include "storlib/util/Base64.h"
#include "storlib/util/HostFile.h"
#include "storlib/util/HostPath.h"

namespace {

namespace fs = std::filesystem;

constexpr const char* permitted[] = {"/tmp", "/var/log"}; // where a station may work
constexpr int mostAttempts = 21;

struct Numbered { // "%d" with an optional width, and the extension behind it
    bool zeros = false;
    std::size_t width = 0;
    std::string extension;

    std::string operator()(std::uint32_t number) const {
        const std::string digits = std::to_string(number);
        return std::string(width > digits.size() ? width - digits.size() : 0, zeros ? '0' : ' ') + digits + extension;
    }
};

std::optional<Numbered> numbered(const std::string& format, const std::string& extension) {
    Numbered result{.extension = extension};
    std::size_t i = 1;
    if (i < format.size() && format[i] == '0') result.zeros = true, ++i;
    if (i < format.size() && format[i] >= '1' && format[i] <= '9') result.width = static_cast<std::size_t>(format[i++] - '0');
    const bool good =
        format.starts_with('%') && format.substr(i) == "d" && extension.size() <= 9 && extension.find('/') == std::string::npos;
    return good ? std::optional(result) : std::nullopt;
}

struct Outside {}; // thrown for a path that is not permitted, or a link that leads to such a one

std::string checked(const std::string& path) {
    if (!HostFile::permitted(path, permitted)) throw Outside{};
    return path;
}

// The host's own name of a folder: without links, "." and "..".
fs::path canonicalFolder(const std::string& folder, std::error_code& failure) {
    return "/" / fs::relative(hostPath(folder), hostPath("/"), failure);
}

class FileProvider : public OneInstanceProvider {
public:
    FileProvider(const CmpiBroker&, const CmpiContext&)
        : OneInstanceProvider("FileProvider", "QOR_FileProvider", "QOR_FileProviderInstance") {}

    CmpiStatus initialize(const CmpiContext&) override {
        const FnLogger trace(named("initialize"));
        return CMPI_RC_OK;
    }
    CmpiStatus cleanup(const CmpiContext&, bool) override {
        const FnLogger trace(named("cleanup"));
        return CMPI_RC_OK;
    }

    CmpiStatus invokeMethod(const CmpiContext&, CmpiResult& result, const CmpiObjectPath& reference, const char* method, const CmpiArgs& in,
                            CmpiArgs& out) override {
        static constexpr struct {
            const char* name;
            CMPIrc (*run)(FnLogger&, const CmpiArgs&, CmpiArgs&);
            const char* badArguments;
            const char* noMemory = "Insufficient memory !!!";
        } methods[] = {
            {"createFile", createFile, ""},
            {"createSequencedFiles", createSequencedFiles, "Exception in retrieving argument"},
            {"deleteFile", deleteFile, "Exception in getting arg 'fileName'"},
            {"appendFile", appendFile, "Exception in getting arguments"},
            {"readFile", readFile, "Exception in getting arguments", "Memory allocation failed"},
            {"listDirectory", listDirectory, "Exception in getting arguments"},
            {"deleteHostDirectory", deleteHostDirectory, "Exception in getting arg 'directoryName'"},
        };
        FnLogger trace(named("invokeMethod"));
        checkReference(reference, trace);
        for (const auto& row : methods) {
            if (std::string(method) != row.name) continue;
            try {
                if (const CMPIrc status = row.run(trace, in, out); status != CMPI_RC_OK) return status;
            } catch (const Outside&) {
                return CMPI_RC_ERR_ACCESS_DENIED;
            } catch (const CmpiStatus&) {
                return failed(trace, row.badArguments);
            } catch (const std::bad_alloc&) {
                return failed(trace, row.noMemory);
            }
            result.returnData(CmpiData(std::int32_t{0}));
            result.returnDone();
            return CMPI_RC_OK;
        }
        trace.log("Invalid method");
        return CMPI_RC_ERR_METHOD_NOT_FOUND;
    }

private:
    static CMPIrc statusOf(int error) { return error == 0 ? CMPI_RC_OK : error < 0 ? CMPI_RC_ERR_ACCESS_DENIED : CMPI_RC_ERR_FAILED; }

    static CMPIrc failed(FnLogger& trace, const char* reason) {
        trace.log("%s", reason);
        return CMPI_RC_ERR_FAILED;
    }

    // Makes one new file for each ending, all with the same random part, and gives their paths. A taken name starts over.
    static std::optional<std::vector<std::string>> createSet(FnLogger& trace, std::uint32_t count, auto ending) {
        std::random_device random;
        for (int attempt = 1;; ++attempt) {
            const std::string start = "/tmp/WYX" + std::to_string(random() % std::numeric_limits<std::int32_t>::max());
            std::vector<std::string> paths;
            int error = 0;
            std::string path;
            while (paths.size() < count && error == 0) {
                path = start + ending(static_cast<std::uint32_t>(paths.size() + 1));
                trace.log("Trying to create file %s", path.c_str());
                error = HostFile::create(path, permitted);
                if (error == 0) paths.push_back(path);
            }
            if (error == 0) return paths;
            for (auto made = paths.rbegin(); made != paths.rend(); ++made) HostFile::remove(*made, permitted);
            if (error == EEXIST && attempt < mostAttempts) continue;
            trace.log("File creation failed with code %x for file %s", static_cast<unsigned>(error), path.c_str());
            return {};
        }
    }

    static CMPIrc createFile(FnLogger& trace, const CmpiArgs&, CmpiArgs& out) {
        const auto paths = createSet(trace, 1, [](std::uint32_t) { return ""; });
        if (!paths) return CMPI_RC_ERR_FAILED;
        out.setArg("fileName", paths->front());
        return CMPI_RC_OK;
    }

    static CMPIrc createSequencedFiles(FnLogger& trace, const CmpiArgs& in, CmpiArgs& out) {
        const auto optional = [&](const char* name) -> std::string {
            try {
                return in.getArg(name).asString();
            } catch (const CmpiStatus&) {
                return "";
            }
        };
        constexpr std::uint32_t mostFiles = 1000; // more would only use up the folder
        const std::uint32_t count = in.getArg("numFiles").asUint32();
        if (count > mostFiles) return CMPI_RC_ERR_INVALID_PARAMETER;
        std::string format = optional("numberFormat");
        if (format.empty()) format = "%02d";
        const auto ending = numbered(format, optional("fileExtension"));
        if (!ending) return CMPI_RC_ERR_INVALID_PARAMETER;
        const auto paths = createSet(trace, count, [&](std::uint32_t number) {
            trace.log("Format = /tmp/WYX%%d%s%%s, numberFormat = %s, fileExt = %s", format.c_str(), format.c_str(),
                      ending->extension.c_str());
            return (*ending)(number);
        });
        if (!paths) return CMPI_RC_ERR_FAILED;
        out.setArg("fileNames", CmpiArray(*paths));
        return CMPI_RC_OK;
    }

    static CMPIrc deleteFile(FnLogger& trace, const CmpiArgs& in, CmpiArgs&) {
        const std::string path = checked(in.getArg("fileName").asString());
        trace.log("Trying to delete file %s", path.c_str());
        const int error = HostFile::remove(path, permitted);
        if (error > 0) trace.log("File deletion failed with code %x for file %s", static_cast<unsigned>(error), path.c_str());
        return statusOf(error);
    }

    static CMPIrc appendFile(FnLogger& trace, const CmpiArgs& in, CmpiArgs&) {
        const std::string text = in.getArg("dataString").asString();
        const std::uint32_t size = in.getArg("dataSize").asUint32();
        const std::string path = checked(in.getArg("fileName").asString());
        std::uint32_t length = 0;
        if (getDataLength(text, length) != 0) return failed(trace, "Failed to calculate buffer size");
        if (size > length) return failed(trace, "Data size mismatch");
        std::string bytes(length, '\0');
        if (b64Decode(text, reinterpret_cast<unsigned char*>(bytes.data()), length) != 0)
            return failed(trace, "Failed to decode dataString");
        const int error = HostFile::append(path, std::string_view(bytes).substr(0, size), permitted);
        if (error > 0) trace.log("File append failed with code %x for file %s", static_cast<unsigned>(error), path.c_str());
        return statusOf(error);
    }

    static CMPIrc readFile(FnLogger& trace, const CmpiArgs& in, CmpiArgs& out) {
        const std::string path = checked(in.getArg("fileName").asString());
        std::error_code failure;
        const std::uintmax_t size = fs::file_size(hostPath(path), failure);
        if (failure) {
            trace.log("Failed to stat file %s code %x", path.c_str(), static_cast<unsigned>(failure.value()));
            return CMPI_RC_ERR_FAILED;
        }
        std::string bytes, text;
        const int error = size > std::numeric_limits<std::uint32_t>::max() ? EFBIG : HostFile::read(path, bytes, permitted);
        if (error > 0) trace.log("Failed to open file %s code %x", path.c_str(), static_cast<unsigned>(error));
        if (error != 0) return statusOf(error);
        const auto count = static_cast<std::uint32_t>(bytes.size());
        if (b64Encode(reinterpret_cast<const unsigned char*>(bytes.data()), count, text) != 0)
            return failed(trace, "Failed to encode binary data");
        out.setArg("dataString", text);
        out.setArg("dataSize", count);
        return CMPI_RC_OK;
    }

    static CMPIrc listDirectory(FnLogger& trace, const CmpiArgs& in, CmpiArgs& out) {
        const std::string given = in.getArg("dirName").asString();
        trace.log("dirName= %s", given.c_str());
        std::error_code failure;
        const fs::path folder = canonicalFolder(checked(given), failure);
        if (failure) return CMPI_RC_OK;
        std::vector<std::string> children;
        fs::directory_iterator entry(hostPath(folder.string()), failure);
        if (failure) return CMPI_RC_OK;
        for (; entry != fs::directory_iterator() && !failure; entry.increment(failure))
            if (entry->symlink_status(failure).type() == fs::file_type::regular) children.push_back(folder / entry->path().filename());
        out.setArg("children", CmpiArray(children));
        return CMPI_RC_OK;
    }

    // Also a folder that cannot be removed is answered with success.
    static CMPIrc deleteHostDirectory(FnLogger& trace, const CmpiArgs& in, CmpiArgs&) {
        const std::string path = checked(in.getArg("directoryName").asString());
        trace.log("directoryName %s", path.c_str());
        return HostFile::remove(path, permitted) < 0 ? CMPI_RC_ERR_ACCESS_DENIED : CMPI_RC_OK;
    }
};

} // namespace

CMPI_PROVIDER(qorFileProvider, FileProvider)
