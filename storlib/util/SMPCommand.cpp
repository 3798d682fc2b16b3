// Request frames for SAS expanders, with room for the response of each function.
#include "storlib/util/SMPCommand.h"

#include <algorithm>

void SMPCommand::initSMPCommand(unsigned char function, std::uint32_t requestLength) {
    request = Buffer(std::max(requestLength, 2u));
    request[0] = 0x40; // an SMP request
    request[1] = function;
    switch (function) {
        case 0x00: // REPORT GENERAL
        case 0x11: // REPORT PHY ERROR LOG
            response = Buffer(32);
            break;
        case 0x01: // REPORT MANUFACTURER INFORMATION
            response = Buffer(64);
            break;
        case 0x10: // DISCOVER
            response = Buffer(56);
            break;
    }
}

void SMPCommand::setphyID(unsigned char phy) {
    if (request.Size() > 9) request[9] = phy;
}

void SMPCommand::createSMPCommand(std::uint32_t requestLength, std::uint32_t responseLength, const unsigned char* data) {
    constexpr std::uint32_t kLongestFrame = 1024;
    requestLength = std::min(requestLength, kLongestFrame);
    if (requestLength) request = data ? Buffer(requestLength, data) : Buffer(requestLength);
    if (responseLength) response = Buffer(std::min(responseLength, kLongestFrame));
}
