// The state of one background task of a controller, and a list of them.
#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "storlib/util/Addr.h"
#include "storlib/util/ModelEnums.h"
#include "storlib/util/Ret.h"

class Writer;

// A task runs on a logical drive, or, when that is unset, on the device with the address.
class Progress {
public:
    Progress() = default;
    Progress(EnumTaskType type, std::uint32_t logicalDrive, EnumTaskState status, std::uint32_t percent)
        : type(type), logicalDrive(logicalDrive), status(status), percent(percent) {}
    Progress(EnumTaskType type, const Addr& device, EnumTaskState status, std::uint32_t percent)
        : type(type), device(device), status(status), percent(percent) {}
    bool operator==(const Progress&) const = default;

    EnumTaskType getType() const { return type; }
    std::uint32_t getLogicalDrive() const { return logicalDrive; }
    EnumTaskState getStatus() const { return status; }
    std::uint32_t getPercent() const { return percent; }
    std::int32_t getTaskID() const { return taskID; }
    EnumPriorityLevel getPriority() const { return priority; }
    const Addr* getDeviceAddr() const { return &device; }

    void setType(EnumTaskType value) { type = value; }
    void setLogicalDrive(std::uint32_t id) { logicalDrive = id; }
    void setStatus(EnumTaskState value) { status = value; }
    void setPercent(std::uint32_t value) { percent = value; }
    void setTaskID(std::int32_t id) { taskID = id; }
    void setPriority(EnumPriorityLevel value) { priority = value; }
    void setExplanation(std::uint32_t code) { explanation = code; }
    void setDeviceAddr(const Addr& address) { device = address, logicalDrive = address.getLogicalDriveID(); }

    std::string toXML() const;

    // ---- Nothing in the system calls this ----

    std::uint32_t getExplanation() const { return explanation; }

private:
    EnumTaskType type = taskNone;
    std::uint32_t logicalDrive = kUnset;
    Addr device;
    EnumTaskState status = taskStateNone;
    std::uint32_t percent = 0, explanation = 0;
    EnumPriorityLevel priority = priorityHigh;
    std::int32_t taskID = kUnset;
};

class ProgressCollection {
public:
    bool operator==(const ProgressCollection&) const = default;
    void add(const Progress& progress) { records.push_back(progress); }
    // Asks an object that tells of one task at a time, and adds the answer when there is one.
    template <class Object>
    Ret addTaskOf(Object& object) {
        Progress progress;
        const Ret result = object.getProgress(progress);
        if (result.getReturn() == retSuccess) add(progress);
        return result;
    }
    std::uint32_t getProgressCount() const { return static_cast<std::uint32_t>(records.size()); }
    std::uint32_t getSize() const { return getProgressCount(); }
    Progress& getProgress(std::int32_t i) { return records[i]; }
    const Progress& getProgress(std::int32_t i) const { return records[i]; }
    const std::vector<Progress>& getCollection() const { return records; }

    std::string toXML() const;
    void writeTo(Writer* writer) const;

private:
    std::vector<Progress> records;
};
