// What an address names follows from which of its numbers are set.
#include "storlib/util/Addr.h"

#include <cinttypes>

AddrType Addr::getType() const {
    const bool array = arrayID != kUnset, logical = logicalDriveID != kUnset, channel = channelID != kUnset, device = deviceID != kUnset,
               chunk = chunkID != kUnset64, item = itemID != kUnset, phy = sasPhyID != kUnset;
    if (adapterID == kUnset) return addrInvalid;
    if (array) return logical || channel || device || chunk || item || phy ? addrInvalid : addrArray;
    if (logical) return channel || device || item || phy ? addrInvalid : chunk ? addrChunk : addrLogical;
    if (!channel) return device || chunk || item ? addrInvalid : phy ? addrSASPhy : addrAdapter;
    if (!device) return addrChannel;
    if (chunk) return item || phy ? addrInvalid : addrChunk;
    return phy ? addrSASPhy : item ? addrItem : addrDevice;
}

AddrType Addr2::getType() const {
    if (storLibType == storLibNone) return addrInvalid;
    const AddrType type = Addr::getType();
    return type == addrInvalid ? addrStorLib : type;
}

void Addr::debug(std::FILE* out) const {
    static constexpr const char* kLabels[] = {"ADAPTER", "ARRAY", "LOGICAL", "DEVICE", "CHANNEL", "CHUNK", "ITEM (SAFTE or SESElement)",
                                              "SAS PHY"};
    const AddrType type = getType();
    std::fprintf(out, "------------------------------\n");
    std::fprintf(out, "Type                = %s\n", type == addrInvalid ? "INVALID" : kLabels[type]);
    std::fprintf(out, "controllerID        = %" PRIu32 "\n", adapterID);
    std::fprintf(out, "arrayID             = %" PRIu32 "\n", arrayID);
    std::fprintf(out, "logicalDriveID      = %" PRIu32 "\n", logicalDriveID);
    std::fprintf(out, "channelID           = %" PRIu32 "\n", channelID);
    std::fprintf(out, "deviceID            = %" PRIu32 "\n", deviceID);
    std::fprintf(out, "chunkID             = %" PRIu64 "\n", chunkID);
    std::fprintf(out, "itemID              = %" PRIu32 "\n", itemID);
    std::fprintf(out, "phyID               = %" PRIu32 "\n", sasPhyID);
    std::fprintf(out, "------------------------------\n");
}
