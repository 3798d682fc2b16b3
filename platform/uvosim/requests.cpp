// The requests that a controller got, and other answers than its own for the next ones.
#include <cerrno>
#include <cstdio>

#include "platform/uvosim/control.h"

namespace uvosim {
namespace {

// Shows the requests a controller has logged and takes orders for answering coming ones
// differently. showLog walks the ring of sent requests, names each through nameOfRequest and can
// add its bytes by hex. setOverride parses words such as 500/26 errno=EIO skip=1 into an Override
// and stores it in a free place of the controller.
std::string hex(std::span<const u8> bytes) {
    std::string text;
    char line[32];
    for (std::size_t i = 0; i < bytes.size(); ++i) {
        if (i % 32 == 0) {
            std::snprintf(line, sizeof line, "\n  %03zx:", i);
            text += line;
        }
        std::snprintf(line, sizeof line, i % 4 ? "%02x" : " %02x", bytes[i]);
        text += line;
    }
    return text;
}

// Takes a name such as EIO or a number; strerrorname_np gives null for numbers without a name,
// hence the test before comparing.
i32 errnoOf(const std::string& text) {
    for (int i = 1; i < 134; ++i)
        if (const char* name = strerrorname_np(i); name && text == name) return i;
    return i32(number(text, 4095));
}

} // namespace

std::string nameOfRequest(const Sent& sent) {
    static constexpr std::pair<u32, const char*> names[] = {
        {FSACTL_DELETE_DISK, "DELETE_DISK"},
        {FSACTL_QUERY_DISK, "QUERY_DISK"},
        {FSACTL_SEND_RAW_SRB, "SEND_RAW_SRB"},
        {FSACTL_OPEN_GET_ADAPTER_FIB, "OPEN_GET_ADAPTER_FIB"},
        {FSACTL_GET_NEXT_ADAPTER_FIB, "GET_NEXT_ADAPTER_FIB"},
        {FSACTL_CLOSE_GET_ADAPTER_FIB, "CLOSE_GET_ADAPTER_FIB"},
        {FSACTL_MINIPORT_REV_CHECK, "MINIPORT_REV_CHECK"},
        {FSACTL_GET_PCI_INFO, "GET_PCI_INFO"},
        {FSACTL_GET_VERSION_STATUS, "GET_VERSION_STATUS"},
    };
    for (const auto& [request, name] : names)
        if (request == sent.request) return name;
    // What is left is told apart by the FIB's command; 500 adds words 0 and 1, as in 500/25/0.
    const auto* row = findRow(sent.fib);
    auto numbers = std::to_string(sent.fib.command);
    if (sent.fib.command == 500) numbers += "/" + std::to_string(sent.fib.word(0)) + "/" + std::to_string(sent.fib.word(1));
    return numbers + " " + (row ? row->name : "unknown");
}

void showLog(Controller& c, const Words& words, std::string& text) {
    u64 count = std::size(c.log);
    bool whole = false;
    for (const auto& w : words)
        if (w == "-x")
            whole = true;
        else
            count = std::min<u64>(word(w), count);
    // Oldest first. With 600 requests and no count given it runs from 88 to 599, the 512 that the
    // ring still holds; the inner min keeps the start from going below 0.
    for (u64 i = c.requests - std::min(count, c.requests); i < c.requests; ++i) {
        const auto& sent = c.log[i % std::size(c.log)];
        bool fib = sent.request == FSACTL_SENDFIB || sent.request == FSACTL_SEND_LARGE_FIB;
        char line[200];
        int length = std::snprintf(line, sizeof line, "%llu %s %x %x %x %x: %u, %u", static_cast<unsigned long long>(sent.number),
                                   nameOfRequest(sent).c_str(), sent.fib.word(2), sent.fib.word(3), sent.fib.word(4), sent.fib.word(5),
                                   sent.status, sent.result);
        // snprintf returns the length the full text would have had, so it is limited to what the
        // buffer holds.
        text.append(line, std::min<std::size_t>(length, sizeof line - 1));
        if (whole)
            text += hex(fib ? std::span(reinterpret_cast<const u8*>(&sent.fib), std::min(sent.size, largeFibSize))
                            : std::span(sent.fib.payload).first(std::min(sent.size, largeFibSize - fibHeaderSize)));
        text += '\n';
    }
}

void setOverride(Controller& c, const Words& words, std::string&) {
    if (words[0] == "clear") {
        std::ranges::fill(c.overrides, Override{});
        return;
    }
    Override o{};
    o.vm = o.sub = anyCommand;
    // The largest u32, so there is in effect no limit unless times=N sets one.
    o.times = none;
    std::string_view command = words[0];
    // 500/26 sets request and vm and leaves sub at anyCommand, which stands for all; the loop
    // stops when nothing follows a slash.
    for (u32* field : {&o.request, &o.vm, &o.sub}) {
        auto slash = command.find('/');
        *field = u32(number(command.substr(0, slash)));
        command = slash == command.npos ? std::string_view() : command.substr(slash + 1);
        if (command.empty()) break;
    }
    // A fourth wN=V finds no room in o.word and ends up as misuse.
    for (std::size_t i = 1; i < words.size(); ++i) {
        auto equal = words[i].find('=');
        auto name = words[i].substr(0, equal), value = equal == words[i].npos ? "" : words[i].substr(equal + 1);
        if (name == "skip")
            o.skip = word(value);
        else if (name == "times")
            o.times = word(value);
        else if (name == "errno")
            o.error = errnoOf(value);
        else if (name == "lost")
            o.lost = errnoOf(value);
        else if (name.size() > 1 && name[0] == 'w' && o.words < std::size(o.word))
            o.word[o.words++] = {u32(number(std::string_view(name).substr(1), 503)), word(value)};
        else
            misused("'" + words[i] + "' says nothing about a reply: skip=K, times=N, errno=E, lost=E, up to three wN=V");
    }
    if (!o.request || (!o.error && !o.lost && !o.words)) misused("an override needs a request and errno=E, lost=E or wN=V");
    // A place with no repetitions left counts as free, too.
    for (auto& place : c.overrides)
        if (!place.request || !place.times) {
            place = o;
            return;
        }
    refused("all overrides are in use");
}

} // namespace uvosim
