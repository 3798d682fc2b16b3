// Texts for people who look into a controller: its partitions, logical drives and battery.
#include "Command/Qor/common/controller/dump.h"

#include <array>
#include <bitset>
#include <span>
#include <utility>

#include "Command/Qor/common/controller/logtexts.h"
#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/link/lists.h"
#include "Command/Qor/common/physical/checks.h"
#include "Command/Qor/common/physical/partitions.h"
#include "Command/Qor/common/physical/partitiontable.h"
#include "Command/Qor/common/physical/scsi.h"
#include "storlib/util/Blocks.h"
#include "storlib/util/Formatted.h"

namespace {

struct Name {
    std::uint32_t number;
    const char* text;
};
const char* nameOf(std::uint32_t number, std::span<const Name> names, const char* otherwise) {
    const auto found = std::ranges::find(names, number, &Name::number);
    return found == names.end() ? otherwise : found->text;
}

constexpr Name typeNames[] = {{FW_TYPE_NONE, "NONE"},        {FW_TYPE_VOLUME, "VOLUME"},        {FW_TYPE_MIRROR, "MIRROR"},
                              {FW_TYPE_STRIPE, "STRIPE"},    {FW_TYPE_RAID5, "RAID5"},          {FW_TYPE_SNAPSHOT_RW, "SSRW"},
                              {FW_TYPE_SNAPSHOT_RO, "SSRO"}, {FW_TYPE_RAID5EE, "RAID5EE"},      {FW_TYPE_RAID1E, "RAID1E"},
                              {FW_TYPE_RAID6, "RAID6"},      {FW_TYPE_PASS_THROUGH, "PASSTHRU"}};

// The size of the pieces that the members take in turn; blanks where there are none.
std::string PChunk(const Partition& member) {
    const bool hasPieces = member.primaryType == FW_TYPE_STRIPE || hasParity(member.primaryType);
    return hasPieces ? formatted("%2uKB", member.primaryStripe / 2) : "    ";
}

// Date, time and serial number, as both tables end.
void printCreation(const Printer& print, const _ContainerCreationInfo& creation, const char* end) {
    const std::uint32_t date = creation.date, high = creation.serial[1], low = creation.serial[0];
    print("%2u/%2u/%02u %2u:%2u:%2u %04X-%04X-%04X-%04X %04d %1d%s", date & 0xF, date >> 4 & 0x1F, creation.year % 100U, date >> 10 & 0x3F,
          date >> 16 & 0x3F, date >> 22 & 0x3F, high >> 16, high & 0xFFFF, low >> 16, low & 0xFFFF, creation.build, creation.method, end);
}

// ---- Logical drives ----

class ContainerDump {
public:
    ContainerDump(FSAAPI_CONTEXT& c, const Printer& print) : c_(c), print_(print) {}

    void printHead() const {
        print_(
            "               TOTAL        RIR              CHUNK  SCSI       PARTI                                              %16s        "
            "    "
            "USER\n",
            "SLICE");
        print_(
            "CONTR TYPE     SIZE   PROT  LOCK SIZE        SIZE  B:T:L SLICE TION  DATE     TIME     SERIAL NUMBER       BN   A %16s     "
            "R5     FLAG\n",
            "OFFSET");
        print_(
            "----- ------  ------- ----  ---- -----  ---------- ----- ----- ----- -------- -------- ------------------- ---- - "
            "------------------ ---------- -- ----\n");
    }

    // False when there is nothing to show: no such drive, an empty one, or one that was shown before.
    bool show(std::uint32_t number, bool topLevel) {
        cttype record;
        std::uint32_t type = 0;
        if (number >= shown_.size() || !CT_GetContainer(c_, number, record, type)) return false;
        if ((record.entries == 0 && !isSnapshot(type)) || shown_[number]) return false;
        shown_.set(number);

        const std::vector<Partition> members = membersOf(record);
        const auto [chunkMember, onDisks] = leadingMember(number, members);
        const bool overDrives = type != FW_TYPE_PASS_THROUGH && !onDisks;

        const char* typeName = nameOf(type, typeNames, "???");
        const std::string size = sizeOf(number, std::uint64_t{record.blocks[1]} << 32 | record.blocks[0]), chunk = PChunk(chunkMember);
        const char* locked = record.flags & cttype::locked ? "YES" : "NO ";
        if (isSnapshot(type)) {
            print_("%-2d    %6s %7s       %-3s  %s      ", number, typeName, size.c_str(), locked, chunk.c_str());
            print_(" SNAPSHOT(rw:%d ro:%d original:%d)\n", record.word(cttype::readWriteView), record.word(cttype::readOnlyView),
                   record.word(cttype::original));
        } else if (overDrives) {
            print_("%-2d    %6s %7s         %-3s %s\n", number, typeName, size.c_str(), locked, chunk.c_str());
            for (const Partition& member : members) {
                if (member.count != 0) show(member.drive, false);
            }
        } else {
            print_("%s%-2d%s %-7s%7s  %3s    %s %s", topLevel ? "" : "   ", number, topLevel ? "   " : "", typeName, size.c_str(),
                   chunkMember.readOnly ? "RO" : "RW", locked, chunk.c_str());
            showMembers(number, type, members);
        }
        return true;
    }

private:
    // The tables count in the blocks of the drives, the text in small ones.
    std::string sizeOf(std::uint32_t number, std::uint64_t blocks, int width = 4) const {
        return SizeString(bytesToBlocks(blocksToBytes(blocks, blockSizeOfContainer(c_, number)), smallBlock), width);
    }

    // At least two; an empty place is all zeros.
    std::vector<Partition> membersOf(const cttype& record) const {
        std::vector<Partition> members;
        for (const std::uint32_t entry : record.partitions()) {
            members.push_back(entry ? CT_GetPartitionInMemory(c_, entry) : Partition{});
        }
        members.resize(std::max<std::size_t>(members.size(), 2));
        return members;
    }

    // The member whose chunk size and protection stand in the drive's line, and whether the members lie on physical drives.
    static std::pair<Partition, bool> leadingMember(std::uint32_t number, std::span<const Partition> members) {
        const Partition& first = members[0];
        if (!first.primaryMembers) return {first, false};
        if (first.primaryType != FW_TYPE_MIRROR || first.primaryNumber != number || !members[1].primaryMembers)
            return {first, first.start != 0};
        Partition second = members[1];
        if (isMirror(second.primaryType)) second.readOnly = 1;
        return {second, first.start != 0 || second.start != 0};
    }

    void showMembers(std::uint32_t number, std::uint32_t type, std::span<const Partition> members) const {
        int indent = 2;
        for (const Partition& member : members) {
            if (!member.primaryMembers) continue;
            RIR_STORAGE_DEVICE device;
            SCSI_GetStandardID(c_, device, member.deviceHandle);
            print_("%*s%12s %u:%x:%u %3d   %3d   ", std::exchange(indent, 39), "", sizeOf(number, member.count, 8).c_str(), device.bus,
                   device.target, device.lun, member.drive, member.number);
            const std::string end = formatted(" 0x%016llx %2s %04X\n", static_cast<unsigned long long>(member.start),
                                              hasParity(type) && member.isBeingBuilt() ? "I" : " ", member.userFlags);
            printCreation(print_, member.creation, end.c_str());
        }
    }

    FSAAPI_CONTEXT& c_;
    const Printer& print_;
    std::bitset<mostContainers> shown_;
};

void dumpContainerTree(FSAAPI_CONTEXT& c, const Printer& print) {
    ContainerDump dump(c, print);
    const std::uint32_t count = CT_GetContainerCount(c).count;
    if (count != 0) dump.printHead();
    for (std::uint32_t number = 0; number < count; ++number) {
        if (dump.show(number, true)) print("\n");
    }
    print("\n\n");
}

// ---- Partitions ----

void showPartition(const Printer& print, const RIR_PARTITION_CACHE_ELEMENT& element) {
    constexpr Name letters[] = {{FW_TYPE_VOLUME, "V"}, {FW_TYPE_STRIPE, "S"},  {FW_TYPE_MIRROR, "M"}, {FW_TYPE_RAID1E, "M"},
                                {FW_TYPE_RAID5, "R"},  {FW_TYPE_RAID5EE, "R"}, {FW_TYPE_RAID6, "R"},  {FW_TYPE_PASS_THROUGH, "P"}};
    constexpr Name places[] = {{kindMEM, "MEM"}, {kindDSK, "DSK"}, {kindBTH, "BTH"}, {kindVIR, "VIR"},
                               {kindSUS, "SUS"}, {kindDED, "DED"}, {kindDSP, "DSP"}};
    constexpr std::uint32_t configured = 1, withdrawn = 0x40000000, noNumber = 65535;
    const Partition& p = element.partition;
    const auto start = static_cast<unsigned long long>(p.start), count = static_cast<unsigned long long>(p.count);
    if (element.kind == kindSPC) return print("NA %24llu %24llu  %2d (Free Space)\n", start, count, p.drive);

    const std::uint32_t type = p.primaryType, state = p.stateFlags;
    print("%2d %24llu %24llu  %2d  %3s:%s  %2d %2d %3d %3d %3d %4d  %s %2d %2s", p.number, start, count, p.drive,
          (p.flags & (configured | withdrawn)) == configured ? "CNF" : "!CNF",
          state & 3   ? "fg"
          : state & 4 ? "fb"
                      : "??",
          p.primaryNumber, p.secondaryMembers ? p.secondaryNumber : noNumber, p.primaryMembers, p.slice, p.member, p.age,
          nameOf(type, letters, "?"), p.primaryOffset, p.readOnly ? "RO" : "RW");
    if (isRedundant(type)) {
        print("  %02x  ", p.dead);
    } else {
        print("      ");
    }
    print("0x%02x ", p.dirty);
    print("%s ", nameOf(element.kind, places, "???"));
    printCreation(print, p.creation, "\n");
}

void dumpPartitionTable(FSAAPI_CONTEXT& c, const Printer& print) {
    const auto cache = CT_UpdateCache(c);
    print("Partitions:%zu\n", cache->elements.size());
    print("     %22s   %22s  Drv       Pri Sec Cnt Cfg Dsk     Cn Cn\n", "Start", "Sector");
    print("Par  %22s   %22s  Num Flags Cnt Cnt Ent Drv Par Age Ty Of R/W Orp Dirty Loc Date     Time     Serial Number       BN   A\n",
          "Sector", "Count");
    print(
        "---  ----------------------   ----------------------  --- ----- --- --- --- --- --- --- -- -- --- --- ----- --- -------- "
        "-------- ------------------- ---- -\n");
    for (const RIR_PARTITION_CACHE_ELEMENT& element : cache->elements) showPartition(print, element);
    print("\n\n");
}

// ---- Battery ----

template <class Record>
bool askBattery(FSAAPI_CONTEXT& c, std::uint32_t command, Record& record) {
    return attempt([&] { SCSI_sendfib(c, 0, command, bytesOf(record), nvramAndBattery); }) == RIR_STS_SUCCESS;
}

// The controller's own record of a battery that is part of the board.
void showBoardBattery(FSAAPI_CONTEXT& c, const Printer& print) {
    std::array<std::int16_t, 12> record{};
    const bool known = askBattery(c, 0x500000, record);
    const auto value = [&](std::size_t offset, const char* format) {
        return known ? formatted(format, int{record[offset / 2]}) : std::string("Unknown");
    };
    print("\nBattery Serial Number:     NONE");
    print("\nFull Charge Capacity:      %s", value(16, "%d mAh").c_str());
    print("\nDesign capacity:           %s", value(14, "%d mAh").c_str());
    print("\nRemaining Capacity:        %s", value(18, "%d mAh").c_str());
    print("\nVoltage:                   %s", value(10, "%d mV").c_str());
    print("\nCurrent:                   %s", value(12, "%d mA").c_str());
    print("\nSpecification Information: NONE");
    print("\nTemperature:               %s", value(8, "%d C").c_str());
    print("\nLast recondition date:     NONE");
    print("\nNext recondition date:     NONE");
}

void showBattery(FSAAPI_CONTEXT& c, const Printer& print) {
    const char* missing = PCK_IsBrantServerRomb(c) ? "Not Available" : "Unknown";
    RIR_BATTERY_INFO info{};
    if (RirBattery(c.asHandle(), 2, &info) != RIR_STS_SUCCESS) info = {};
    const auto value = [&](std::uint32_t flag, const char* format, auto number) {
        return info.valid & flag ? formatted(format, number) : std::string(missing);
    };
    const auto word = [&](std::uint32_t command, auto&& text) {
        std::uint16_t number = 0;
        return askBattery(c, command, number) ? text(int{number}) : std::string(missing);
    };
    const auto drawnCurrent = [](int number) { return number & 0x8000 ? formatted("%d mA", 65536 - number) : std::to_string(number); };
    using namespace rirBattery;
    print("\nBattery Serial Number:     %s", word(0x80000, [](int number) { return std::to_string(number); }).c_str());
    print("\nFull Charge Capacity:      %s", value(fullCapacity, "%hu mAh", info.fullCapacity).c_str());
    print("\nDesign capacity:           %s", value(designCapacity, "%hu mAh", info.designCapacity).c_str());
    print("\nRemaining Capacity:        %s", value(remainingCapacity, "%hu mAh", info.remainingCapacity).c_str());
    print("\nVoltage:                    %s", value(voltage, "%hu mV", info.voltage).c_str());
    print("\nCurrent:                   %s", value(current, "%hd mA", info.current).c_str());
    print("\nSpecification Information: %s", word(0x100, drawnCurrent).c_str());
    print("\nTemperature:               %s", value(temperature, "%.1f K", info.temperature / 10.0).c_str());
    print("\nLast recondition date:     %s", value(dates, "0x%x", info.lastRecondition).c_str());
    print("\nNext recondition date:     %s", value(dates, "0x%x", info.nextRecondition).c_str());
}

} // namespace

std::string SizeString(std::uint64_t blocks, int width) {
    constexpr std::uint64_t step = 1024;
    std::uint64_t unit = 1;
    const std::uint64_t size = blocks / 2;
    const char* name = "KB";
    if (size > step * step) {
        unit = step * step;
        name = "GB";
    } else if (size > step) {
        unit = step;
        name = "MB";
    }
    if (size % unit == 0) return formatted("%*llu%s", width, static_cast<unsigned long long>(size / unit), name);
    return formatted("%*.1f%s", width, double(float(size)) / double(unit), name);
}

void MSC_ShowBattery(FSAAPI_CONTEXT& c, RirPrintCallback callback, void* printContext) {
    constexpr std::uint32_t boardWithBattery = 18;
    const Printer print(callback, printContext);
    print("\n\nBattery Information");
    print("\n-------------------");
    if (c.info.adapterType == boardWithBattery && c.option(OPT_MANAGED_BATTERY)) return showBoardBattery(c, print);
    showBattery(c, print);
}

void MSC_DumpMassiveTextData(FSAAPI_CONTEXT& c, std::uint32_t sections, RirPrintCallback callback, void* printContext) {
    const Printer print(callback, printContext);
    if (sections & dumpPartitions) dumpPartitionTable(c, print);
    if (sections & dumpContainers) dumpContainerTree(c, print);
    if (sections & dumpBattery) MSC_ShowBattery(c, callback, printContext);
    dumpLogs(c, print, sections);
}
