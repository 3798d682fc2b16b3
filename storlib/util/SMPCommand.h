// A request to a SAS expander in the Serial Management Protocol, and its response.
#pragma once
#include <cstdint>

#include "storlib/util/Buffer.h"

class SMPCommand {
public:
    void initSMPCommand(unsigned char function, std::uint32_t requestLength);
    void setphyID(unsigned char phy);
    // Both frames zeroed and cut to 1024 bytes, the request with a copy of the data; a length of 0 leaves its frame as it was.
    void createSMPCommand(std::uint32_t requestLength, std::uint32_t responseLength, const unsigned char* data);

    Buffer& getSMPCommand() { return request; }
    Buffer& getResponseData() { return response; }

    // ---- Nothing in the system calls these ----

    void setSMPCommandBuffer(const Buffer& frame) { request = frame; }
    void setSMPResponseBuffer(const Buffer& frame) { response = frame; }

private:
    Buffer request, response;
};
