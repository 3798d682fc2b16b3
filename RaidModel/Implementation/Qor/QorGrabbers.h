// Records and handles that are held for the length of one controller call.
#pragma once

#include <algorithm>
#include <cstdint>
#include <utility>
#include <vector>

#include "Command/Qor/common/rir_api.h"
#include "Command/Qor/common/rir_types.h"
#include "storlib/util/Addr.h"
#include "storlib/util/LogicalDriveSpec.h"
#include "storlib/util/Ret.h"

class Adapter;
class QorBasicLogicalDrive;
class RaidObject;

// Zeroed records; null when there are none.
template <class T>
class RirBuffer {
public:
    explicit RirBuffer(std::size_t count) : records(count) {}
    RirBuffer(const RirBuffer&) = delete;
    RirBuffer& operator=(const RirBuffer&) = delete;

    operator T*() { return records.empty() ? nullptr : records.data(); }
    T* operator->() { return *this; }
    std::uint32_t getNumItems() const { return static_cast<std::uint32_t>(records.size()); }

protected:
    std::vector<T> records;
};

// Repeats a query for a list while it answers that the list does not fit: `query(records, &count)` takes the room in `count` and
// leaves the number of records there. The list may grow between two queries.
template <class T, class Query>
RIR_STATUS growingCall(std::vector<T>& list, Query&& query, std::uint32_t room = 16) {
    constexpr std::uint32_t most = 1 << 16;
    for (;;) {
        list.assign(room, T{});
        std::uint32_t count = room;
        const RIR_STATUS status = query(list.data(), &count);
        if (status == RIR_STS_BUFFER_TOO_SMALL && room < most) {
            room = std::min(std::max(count, 2 * room), most);
            continue;
        }
        list.resize(status == RIR_STS_SUCCESS ? std::min(count, room) : 0);
        return status;
    }
}

// A second handle of the object's controller, open for writing; null when it cannot be opened, with the status in the Ret.
class RirWriteHandleGrabber {
public:
    explicit RirWriteHandleGrabber(const RaidObject* object, Ret* result = nullptr);
    ~RirWriteHandleGrabber();
    RirWriteHandleGrabber(const RirWriteHandleGrabber&) = delete;
    RirWriteHandleGrabber& operator=(const RirWriteHandleGrabber&) = delete;

    operator void*() const { return handle; }
    void* release() { return std::exchange(handle, nullptr); } // the caller closes it

private:
    void* handle = nullptr;
};

// The controller's records of hard drives. One that is no drive of the controller, or has no attachment, leaves the list empty: -2
// with its position.
class RirStorageDeviceArrayGrabber : public RirBuffer<RIR_STORAGE_DEVICE> {
public:
    RirStorageDeviceArrayGrabber(Adapter* adapter, const std::vector<ChunkSpec>& chunks, Ret* result);
    RirStorageDeviceArrayGrabber(Adapter* adapter, const AddrCollection& drives, Ret* result);

private:
    void fill(Adapter* adapter, const std::vector<Addr>& drives, Ret* result);
};

class RirContainerArrayGrabber : public RirBuffer<tag_RIR_CONTAINER> {
public:
    explicit RirContainerArrayGrabber(const std::vector<QorBasicLogicalDrive*>& drives);
};

// Room for the record of a logical drive with the most members.
class RirContainerInfoGrabber : public RirBuffer<RIR_CONTAINER_INFO_EXTND> {
public:
    static constexpr std::uint32_t size = containerInfoSize(mostMembers); // what the controller API asks for, more than one record
    RirContainerInfoGrabber() : RirBuffer(2) {}
};
