// A device on a controller's channel: its identity, state, link speeds and place.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "RaidModel/Interface/RaidObject.h"
#include "storlib/util/ModelEnums.h"
#include "storlib/util/Ret.h"
#include "storlib/util/StorTypes.h"

class Adapter;
class Channel;
class SASPhy;
class SCSICommand;
class SimpleXmlParser;

struct PhysicalDeviceData {
    Adapter* adapter = nullptr;
    Channel* channel = nullptr;
    EnumPhysicalDeviceType deviceType{};
    EnumPhysicalDeviceState state{};
    FixedText<32> vendor, model, firmwareLevel, fruNumber;
    FixedText<256> serialNumber;
    FixedText<16> wwn = "0000000000000000";
    std::uint32_t wwn0 = 0, wwn1 = 0, setSpeed = 0, negotiatedSpeed = 0, unsupportedDeviceReason = 0, scsiID = 0, scsiLUN = 0,
                  scsiDeviceType = 0;
    EnumSpeed enumeratedSetSpeed{kUnset}, enumeratedNegotiatedSpeed{kUnset}, enumeratedProgrammedMaxSpeed{kUnset};
    std::uint16_t nexusLossTime = 0;
    bool nexusLossTimeChangeable = false;
    std::int32_t interfaceType = 0, sataPort = kUnset, sataMultiplierPort = kUnset;
    bool missing = false;
    bool unread = false; // the controller has it, but did not tell of it: it is shown as it was known, if at all
};

class PhysicalDevice : public RaidObject, public PhysicalDeviceData {
public:
    static constexpr ClassInfo kClass{"PhysicalDevice", "PhysicalDevice", &RaidObject::kClass};
    const ClassInfo& classInfo() const override { return kClass; }

    PhysicalDevice();
    PhysicalDevice(Adapter* adapter, Channel* channel, std::uint32_t deviceID, EnumPhysicalDeviceType type, const char* vendor,
                   const char* model, const char* serialNumber, const char* firmwareLevel, EnumPhysicalDeviceState state,
                   const char* fruNumber);
    PhysicalDevice(const PhysicalDevice& other);
    PhysicalDevice& operator=(const PhysicalDevice& other);
    ~PhysicalDevice() override;
    bool operator==(const PhysicalDevice& other) const;

    void describe(Attributes& visit) override;
    void descendantAdded(RaidObject* object) override;
    void build() override;

    virtual Ret setState(EnumPhysicalDeviceState) { return Ret(-1); }
    virtual Ret scsiPassThruCommand(SCSICommand&) { return Ret(-1); }
    virtual Ret upgradeFirmware(const char*, bool) { return Ret(-1); }
    virtual Ret identifyDevice(bool) { return Ret(-1); }

    Adapter* getAdapter() const { return adapter; }
    Channel* getChannel() const { return channel; }
    EnumPhysicalDeviceType getDeviceType() const { return deviceType; }
    EnumPhysicalDeviceState getState() const { return state; }
    bool isMissing() const { return missing; }                    // it only stands for a drive that is away
    bool hasPlace() const { return getDeviceID() != 0xFFFFFFFF; } // else that drive lost it, to another one or for good
    const char* getVendor() const { return vendor.c_str(); }
    const char* getModel() const { return model.c_str(); }
    const char* getSerialNumber() const { return serialNumber.c_str(); }
    const char* getFirmwareLevel() const { return firmwareLevel.c_str(); }
    const char* getFruNumber() const { return fruNumber.c_str(); }
    const char* getWWN() const { return wwn.c_str(); }
    std::uint32_t getWWN0() const { return wwn0; }
    std::uint32_t getWWN1() const { return wwn1; }
    std::uint32_t getNegotiatedSpeed() const { return negotiatedSpeed; }
    EnumSpeed getEnumeratedSetSpeed() const { return enumeratedSetSpeed; }
    EnumSpeed getEnumeratedNegotiatedSpeed() const { return enumeratedNegotiatedSpeed; }
    EnumSpeed getEnumeratedProgrammedMaxSpeed() const { return enumeratedProgrammedMaxSpeed; }
    std::int32_t getInterfaceType() const { return interfaceType; }
    std::int32_t getSataPortNumber() const { return sataPort; }
    std::int32_t getSataPortMultiplierNumber() const { return sataMultiplierPort; }
    std::uint32_t getUnsupportedDeviceReason() const { return unsupportedDeviceReason; }
    std::uint32_t getNumSASPhys() const { return static_cast<std::uint32_t>(sasPhys.size()); }
    SASPhy* getSASPhy(std::uint32_t i) const { return nth(sasPhys, i); }

    void markMissing() { vendor = missingVendor, missing = true; }
    void setVendor(const char* text) { vendor = text; }
    void setModel(const char* text) { model = text; }
    void setSerialNumber(const char* text) { serialNumber = text; }
    void setStateProperty(EnumPhysicalDeviceState value) { state = value; }
    void setWWN0(std::uint32_t word);
    void setWWN1(std::uint32_t word);
    void updateWWN();

    // Names where a device of this controller sits: its enclosure slot, port multiplier or connector.
    std::string getlocation(Adapter* controller, PhysicalDevice* device) const;

    std::vector<SASPhy*> sasPhys; // children of the device

    static constexpr const char* missingVendor = "*MISSING*"; // by which documents tell a missing drive

    // ---- Nothing in the system calls this ----

    std::uint32_t getSetSpeed() const { return setSpeed; }

protected:
    void describeScsiAddress(Attributes& visit); // the lines of the classes that show it
    // Reads the element with its SAS phys, then runs build(); start tags of other elements go to onChild.
    void readDevice(SimpleXmlParser& parser, const char* element, const std::function<void(std::string_view tag)>& onChild = {});
};
