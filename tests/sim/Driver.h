// A host folder of its own with the controller opened as the product does it: through open and ioctl.
#pragma once

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <string>
#include <vector>

#include "Command/Qor/common/link/wire.h"
#include "platform/uvosim/uvosim.h"
#include "storlib/os/rir_base.h"
#include "storlib/os/uvo_driver.h"

using u32 = std::uint32_t;
using Words = std::vector<u32>;
using Bytes = std::vector<std::uint8_t>;

// Gives a test its own simulated host in a temporary folder and talks to the controller there
// through open and ioctl. send is the bare call, fib builds a request from words, and ct sends a
// container command and, if the answer comes in pieces, gathers them and closes the transfer, so a
// test sees one Reply either way. does changes the same host from the control program's side.
struct Reply {
    _FIB fib;
    Bytes data; // of a container command, pieces put together

    u32 w(unsigned n) const { return fib.word(n); }
    u32 result() const { return fib.word(2); }
    // offset counts bytes in data, while w counts words in the fib.
    template <class T = u32>
    T at(std::size_t offset) const {
        return take<T>(data, offset);
    }
};

class Driver : public testing::Test {
protected:
    // The order matters: mkdtemp replaces the X's in name and makes the folder, control fills it,
    // useRoot points the simulation at it, and just then is there a device to open.
    explicit Driver(const std::string& preset = "modern") {
        std::string name = std::filesystem::temp_directory_path() / "uvosimXXXXXX";
        folder = mkdtemp(name.data());
        uvosim::control({"new", folder, preset});
        uvosim::useRoot(folder);
        file = ::open((folder + "/dev/uvo0").c_str(), O_RDWR | O_CLOEXEC);
    }
    ~Driver() override {
        ::close(file);
        std::filesystem::remove_all(folder);
    }

    // One call of the control program on this host.
    std::string does(std::vector<std::string> words) {
        // The folder goes second, behind the command: {"time", "25"} becomes {"time", folder,
        // "25"}. words must therefore not be empty.
        words.insert(words.begin() + 1, folder);
        return uvosim::control(words);
    }

    // 0 or the errno.
    int send(_FIB& fib, u32 size = fibSize) {
        // A size other than fibSize selects the large call.
        fib.sentSize = std::uint16_t(size);
        return ioctl(file, size == fibSize ? FSACTL_SENDFIB : FSACTL_SEND_LARGE_FIB, &fib) ? errno : 0;
    }

    Reply fib(std::uint16_t command, const Words& payload = {}, u32 size = fibSize) {
        Reply reply{_FIB(command), {}};
        for (unsigned i = 0; i < payload.size(); ++i) reply.fib.word(i, payload[i]);
        EXPECT_EQ(send(reply.fib, size), 0);
        // Takes the payload up to the requested size, however much of it the answer filled.
        reply.data.assign(reply.fib.payload.begin(), reply.fib.payload.begin() + size - fibHeaderSize);
        return reply;
    }

    // VM command 2 with up to four parameters. A reply that comes in pieces is fetched and closed.
    Reply ct(u32 command, const Words& parameters = {}, u32 length = 0, const Bytes& input = {}, u32 size = largeFibSize) {
        // Eight words take 32 bytes, which is why input and answer data start at payload offset
        // 32.
        Words words(8);
        words[0] = 2;
        words[1] = command;
        std::copy(parameters.begin(), parameters.end(), words.begin() + 2);
        words[5] = 0xFFFFFFFF;
        words[7] = length | 0x80000000;
        _FIB request(500, std::uint16_t(size - fibHeaderSize));
        for (unsigned i = 0; i < words.size(); ++i) request.word(i, words[i]);
        std::copy(input.begin(), input.end(), request.payload.begin() + 32);
        EXPECT_EQ(send(request, size), 0);
        Reply reply{request, {}};
        // Word 5 was sent as all ones; if it comes back so, or the result is not 201, there is no
        // transfer and the data is already here.
        if (reply.w(5) == 0xFFFFFFFF || reply.result() != 201) {
            reply.data.assign(request.payload.begin() + 32, request.payload.begin() + 32 + std::min(length, size - 64));
            return reply;
        }
        // Word 3 is the total length and word 5 names the transfer. The last piece is cut to what
        // remains: 1000 bytes in small fibs come as 448, 448 and 104.
        for (u32 index = 0, total = reply.w(3); reply.data.size() < total; ++index) {
            _FIB more(500, request.size);
            for (auto [word, value] : {std::pair{0U, 2U}, {1U, 83U}, {5U, reply.w(5)}, {6U, index}}) more.word(word, value);
            EXPECT_EQ(send(more, size), 0);
            EXPECT_EQ(more.word(0), 0U);
            u32 piece = std::min<u32>(total - u32(reply.data.size()), size == largeFibSize ? 1984 : smallPiece);
            reply.data.insert(reply.data.end(), more.payload.begin() + 32, more.payload.begin() + 32 + piece);
        }
        _FIB stop(500, request.size);
        for (auto [word, value] : {std::pair{0U, 2U}, {1U, 84U}, {5U, reply.w(5)}}) stop.word(word, value);
        EXPECT_EQ(send(stop, size), 0);
        EXPECT_EQ(stop.word(2), 198U);
        // Word 2 held 201 for the transfer; replacing it lets result() read the same with or
        // without pieces.
        reply.fib.word(2, reply.w(4)); // the command's own result
        return reply;
    }

    std::string folder;
    int file = -1;
    u32 smallPiece = 448;
};
