// Makes controller firmware as it comes in files.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

struct Image {
    std::uint32_t id;
    std::string data;
};

// The files of one firmware: a header, a descriptor for each image, and their share of the data.
struct Firmware {
    std::vector<Image> images;
    std::uint32_t build = 25001, subDevice = 1, disks = 1;
    // Belongs to no descriptor, but counts in the size and in the checksum of the whole.
    std::string extra = {}; // behind the images

    std::string assembled() const {
        std::string text = head(1);
        for (const Image& image : images) text += image.data;
        text += extra;
        return withChecksum(text);
    }
    static std::string withChecksum(std::string text) {
        // The field lies inside the summed text and has to be zero while the sum is made; an old
        // value would otherwise be counted too.
        put(text, 32, 0);
        put(text, 32, sum(text));
        return text;
    }
    std::string head(std::uint32_t disk) const {
        std::string text("Velmora User Flash Image");
        // Fills everything behind the title with zeros, which is what fields that are not set
        // below keep. The checksum at 32 is among them: it stays 0 until withChecksum().
        text.resize(76 + 20 * images.size());
        std::size_t size = text.size(), at = 76;
        for (const Image& image : images) {
            // Offsets count from the start of the joined file. Two images give a header of 76 + 2
            // * 20 = 116 bytes, so a first image of 225 bytes lies at 116 and the second at 341.
            for (const std::uint32_t word : {image.id, std::uint32_t(size), std::uint32_t(image.data.size()), sum(image.data)}) {
                put(text, at, word);
                at += 4;
            }
            // The fifth word of a descriptor stays zero.
            at += 4;
            size += image.data.size();
        }
        const std::uint32_t words[] = {
            0xF0F0, 0x12, 0xF0F0, subDevice, std::uint32_t(size + extra.size()), disk, disks, std::uint32_t(images.size()), build};
        for (std::size_t i = 0; i < std::size(words); ++i) put(text, 40 + 4 * i, words[i]);
        return text;
    }
    static std::uint32_t sum(const std::string& text) {
        // The sum wraps at 65536, although it is stored in a word of four bytes.
        std::uint16_t total = 0;
        for (const unsigned char byte : text) total = std::uint16_t(total + byte);
        return total;
    }
    // Writes the word in the byte order of the machine. The four bytes must lie inside the text:
    // near its end the text would grow, and past it replace() throws.
    static void put(std::string& text, std::size_t at, std::uint32_t word) { text.replace(at, 4, reinterpret_cast<const char*>(&word), 4); }
};

inline std::string bytes(std::size_t length, int first) {
    std::string text(length, '\0');
    // Steps of 7 modulo 256 repeat after 256 bytes, so neighbouring pieces of 224 bytes differ and
    // a mix-up of pieces shows.
    for (std::size_t i = 0; i < length; ++i) text[i] = char(first + i * 7);
    return text;
}
