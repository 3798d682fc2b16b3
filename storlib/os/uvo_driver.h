// What the uvoraid driver takes on a controller's device node: request numbers and the records that go with them.
#pragma once

#include <cstddef>
#include <cstdint>

enum FSACTL : unsigned long {
    FSACTL_DELETE_DISK = 0x163,
    FSACTL_QUERY_DISK = 0x173,
    FSACTL_SENDFIB = 0x42008,
    FSACTL_SEND_RAW_SRB = 0x4204C,
    FSACTL_OPEN_GET_ADAPTER_FIB = 0x420D0,
    FSACTL_GET_NEXT_ADAPTER_FIB = 0x420D4,
    FSACTL_CLOSE_GET_ADAPTER_FIB = 0x420D8, // the argument is the channel number itself
    FSACTL_MINIPORT_REV_CHECK = 0x420EC,
    FSACTL_GET_PCI_INFO = 0x4211C,
    FSACTL_GET_VERSION_STATUS = 0x42164, // u32 out
    FSACTL_SEND_LARGE_FIB = 0x42168,
};

// Requests of the host's own disk driver on /dev/sd?.
enum DiskRequest : unsigned long { diskGetIdLun = 0x5382, diskReReadPartitions = 0x125F };

struct UvoDiskIdLun {
    std::uint32_t address; // host << 24 | bus << 16 | LUN << 8 | target
    std::uint32_t uniqueId;
};

struct UvoRevisionCheck {
    std::uint32_t component; // request: who asks; reply: not 0 when driver and caller fit
    std::uint32_t external;
    std::uint32_t build;
};

struct UvoPciInfo {
    std::uint32_t bus;
    std::uint32_t slot;
};

struct UvoQueryDisk {
    std::uint32_t number; // of the logical drive
    std::int32_t bus;
    std::int32_t target;
    std::int32_t lun;
    std::uint32_t valid;
    std::uint32_t locked; // open on the host
    std::uint32_t deleted;
    std::int32_t host; // SCSI host number
    char name[10];
    std::uint32_t unmapped;
};
static_assert(sizeof(UvoQueryDisk) == 48 && offsetof(UvoQueryDisk, name) == 32 && offsetof(UvoQueryDisk, unmapped) == 44);

struct UvoDeleteDisk {
    std::uint32_t zero;
    std::uint32_t number;
};

struct UvoNextFib {
    std::uint32_t channel;
    std::uint32_t wait; // always 0: the driver never blocks
    void* fib;          // 512 bytes
};
static_assert(offsetof(UvoNextFib, fib) == 8);

// A raw SCSI request. Without data it ends before `data`; the reply follows directly behind the request.
struct UvoRawSrb {
    std::uint32_t zero;
    std::uint32_t bus;
    std::uint32_t target;
    std::uint32_t lun;
    std::uint32_t zero2;
    std::uint32_t flags;
    std::uint32_t size; // of this request, with or without data
    std::uint32_t zero3;
    std::uint32_t cdbLength;
    std::uint8_t cdb[16];
    std::uint32_t segments; // 1 with data
    std::uint32_t data;     // its address
    std::uint32_t dataLength;

    static constexpr std::uint32_t fromDrive = 0x40;
    static constexpr std::uint32_t toDrive = 0x80;
    static constexpr std::uint32_t sizeWithoutData = 56;
};
static_assert(sizeof(UvoRawSrb) == 64 && offsetof(UvoRawSrb, cdb) == 36 && offsetof(UvoRawSrb, data) == UvoRawSrb::sizeWithoutData);

struct UvoRawSrbReply {
    std::uint32_t firmwareStatus; // not 0: the command was not sent
    std::uint32_t srbStatus;
    std::uint32_t scsiStatus;
    std::uint32_t transferred;
    std::uint32_t senseLength;
    std::uint8_t sense[32];
};
static_assert(sizeof(UvoRawSrbReply) == 52);
