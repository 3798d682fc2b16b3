// Bytes as standard Base64 text without line breaks, and back. Results: 0 success, 1 bad text or too little room, 2 null pointer.
#pragma once
#include <cstdint>
#include <string>

int b64Encode(const unsigned char* bytes, std::uint32_t count, std::string& text); // appends
int getDataLength(const std::string& text, std::uint32_t& length);                 // counts each padding character as a byte
int b64Decode(const std::string& text, unsigned char* buffer, std::uint32_t capacity);
