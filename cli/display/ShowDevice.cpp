// Displays of hard drives, enclosures and other devices, one by one, by channel or for a whole controller.
#include <algorithm>

#include "RaidLib/Snapshots.h"
#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/Channel.h"
#include "RaidModel/Interface/Chunk.h"
#include "RaidModel/Interface/Enclosure.h"
#include "RaidModel/Interface/EnclosureModels.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/SASConnector.h"
#include "RaidModel/Interface/SES2EnclosureDevice.h"
#include "cli/Queries.h"
#include "cli/TextTools.h"
#include "cli/display/Show.h"
#include "cli/display/Texts.h"

namespace {

// Checked downcast. The class name is tested first because static_cast does no check of its own.
// Callers such as printPhysicalDevice rely on the null result to skip the parts that need a T.
template <class T>
T* as(PhysicalDevice& device) {
    return device.isInstanceOf(T::kClass.name) ? static_cast<T*>(&device) : nullptr;
}

// Two device types count as enclosures, and printAny sends both to printEnclosure.
bool isEnclosure(const PhysicalDevice& device) {
    return device.getDeviceType() == deviceProcessor || device.getDeviceType() == deviceEnclosure;
}

// A negative index means the caller has no list position to show, so the low 16 bits of the device
// ID serve instead. With index -1 and ID 0x20005 the result is 5; with index 3 it is 3.
int numberOf(const PhysicalDevice& device, int index) { return index < 0 ? static_cast<int>(device.getDeviceID() & 0xffff) : index; }

void printAddress(const Fields& line, const char* label, const PhysicalDevice& device) {
    std::int32_t lun = 0;
    // devID2TL returns the target and fills lun through its second argument, so it has to run
    // before the line is printed.
    const std::uint32_t target = devID2TL(device.getDeviceID(), lun);
    line(label, "%d,%d(%d:%d)", device.getChannelID(), device.getDeviceID(), target, lun);
}

void printIdentity(const Fields& line, const PhysicalDevice& device) {
    line("Vendor", "%s", device.getVendor());
    line("Model", "%s", device.getModel());
    line("Firmware", "%s", device.getFirmwareLevel());
}

// The order of the tests decides the text. Raw and JBOD win over the state, and among hot spares
// the list size is looked at before the dedicated type, so a dedicated spare with two list entries
// reads "Pooled Hot-Spare". A spare that matches none of the three cases falls through to
// getPhysicalState.
const char* stateText(const HardDrive& drive) {
    if (drive.isRAWDevice() && drive.getState() != driveRawVantix) return "Raw (Pass Through)";
    if (drive.isJBOD()) return "Online (JBOD)";
    if (drive.getState() == driveHotSpare) {
        if (drive.getSpareType() == spareGlobal) return "Global Hot-Spare";
        if (drive.getSpareListSize() > 1) return "Pooled Hot-Spare";
        if (drive.getSpareType() == spareDedicated) return "Dedicated Hot-Spare";
    }
    return getPhysicalState(drive.getState());
}

void printState(const Fields& line, const HardDrive& drive) {
    // A drive that is merely ready gets no state line unless showsUse says so; any other state is
    // printed.
    if (drive.getState() != driveReady || showsUse(drive)) line("State", "%s", stateText(drive));
    line("Block Size", "%s", getBlockSizeString(drive.getBlockSize()));
    // The projection reads the state through each chunk pointer, and a single inconsistent chunk
    // is enough for the line to appear.
    if (std::ranges::count(drive.chunks, chunkInconsistent, &Chunk::getChunkState)) line("Failed logical device segments", "True");
    // One line per list entry. A spare shown as pooled also gets these lines if its type is
    // dedicated.
    if (drive.getState() == driveHotSpare && drive.getSpareType() == spareDedicated)
        for (const std::int32_t number : drive.spareList) line("Dedicated Spare for", "logical device %d", number);
}

// A null drive gives an empty string, so printLocation can pass the result of as<HardDrive>
// unchecked. Connectors 0 and 1 give "Connector 0, Connector 1".
std::string connectorList(const HardDrive* drive) {
    std::string text;
    if (drive)
        for (const std::int32_t connector : drive->connectorIDVec) text += formatted("%sConnector %d", text.empty() ? "" : ", ", connector);
    return text;
}

void printLocation(Run& run, const Fields& line, Adapter& adapter, PhysicalDevice& device) {
    const std::optional<Place> place = placeOf(device);
    const std::string connectors = connectorList(as<HardDrive>(device));
    // Without a place, the connectors are the remaining hint about where the drive is. In debug
    // mode "Unknown" is printed as well, so two location lines may appear.
    if (!place) {
        if (run.debug) line("Reported Location", "Unknown");
        if (!connectors.empty()) line("Reported Location", "%s", connectors.c_str());
        return;
    }
    // Compared as text, so this word must stay the same as the one placeOf puts in its enclosure
    // result.
    const bool slot = place->unit == std::string_view("Enclosure");
    // A drive in slot 3 of enclosure 1 with connector 0 prints "Enclosure 1, Slot 3(Connector 0)".
    // The temporary string behind c_str() lives until the end of this full statement, which is
    // long enough for the call.
    line("Reported Location", "%s %d, %s %d%s", place->unit, place->number, place->part, place->partNumber,
         slot && !connectors.empty() ? ("(" + connectors + ")").c_str() : "");
    if (!slot) return;
    // Each SES2 enclosure of the adapter is asked for the drive's index; kUnset means it does not
    // hold the drive. Every enclosure that does know it gets its own address line.
    for (SES2EnclosureDevice* enclosure : each<SES2EnclosureDevice>(&adapter, true))
        if (enclosure->getArrayDeviceIndexForDrive(&device) != kUnset) printAddress(line, "Reported ESD(T:L)", *enclosure);
}

// Works in blocks and turns to bytes only for display. Sizes are unsigned, so each subtraction is
// capped with std::min to give 0 instead of wrapping round.
void printSpace(const Fields& line, const Adapter& adapter, const HardDrive& drive) {
    const std::uint64_t size = drive.getSize(), blockSize = drive.getBlockSize();
    std::uint64_t reserved = 0, used = 0;
    if (drive.getState() != driveHotSpare) {
        // Metadata chunks add to reserved; chunks of every other type add to used.
        for (const Chunk* chunk : drive.chunks) (chunk->getChunkType() == chunkMetadata ? reserved : used) += chunk->getNumSector();
    } else if (!drive.chunks.empty()) { // what lies before and in its first segment is no room for a member
        const Chunk& first = *drive.chunks.front();
        if (first.getChunkType() == chunkMetadata) reserved = first.getNumSector();
        // With a size of 1000 blocks, a first segment of 100 and 50 reserved at the beginning,
        // used becomes 850. If that segment is metadata, reserved is 100 and 50 blocks are left as
        // unused.
        used = size - std::min(size, first.getNumSector() + adapter.getReservedInBeginning());
    } else {
        // A hot spare without chunks counts as fully used, which makes its unused size 0.
        used = size;
    }
    const std::uint64_t unused = (size - std::min(size, reserved + used)) * blockSize;
    const auto show = [&](const char* label, std::uint64_t bytes, bool mega) {
        // Shifting by 20 or 10 bits rounds down: 2048 blocks of 512 bytes are 1048576 bytes and
        // print as "1 MB".
        line(label, "%u %s", static_cast<unsigned>(bytes >> (mega ? 20 : 10)), mega ? "MB" : "KB");
    };
    show("Reserved Size", reserved * blockSize, false);
    // Raw drives stop after the reserved size, whatever showsUse would answer.
    if (drive.getState() == driveRaw || drive.getState() == driveRawVantix) return;
    if (!showsUse(drive)) return;
    show("Used Size", used * blockSize, true);
    // The unit changes at 1 MB so that small remainders do not show as 0: 1048575 bytes print as
    // "1023 KB", one byte more as "1 MB".
    show("Unused Size", unused, unused >= 1 << 20);
}

void printHardDrive(const Fields& line, const Adapter& adapter, HardDrive& drive) {
    // A failed drive gets no space figures, but the total size and the lines after it are still
    // printed.
    if (drive.getState() != driveFailed) printSpace(line, adapter, drive);
    // The multiplication binds tighter than the shift, so blocks become bytes before they become
    // MB.
    line("Total Size", "%u MB", static_cast<unsigned>(drive.getSize() * drive.getBlockSize() >> 20));
    line("Write Cache", "%s", getWriteCacheMode(drive));
    // The first character is read to detect an empty number, so getFruNumber must not return null
    // here.
    line("FRU", "%s", *drive.getFruNumber() ? drive.getFruNumber() : "None");
    line("S.M.A.R.T.", "%s", getPfa(drive));
    line("S.M.A.R.T. warnings", "%u", static_cast<unsigned>(drive.getPfaWarn()));
    // A mask of 0 means no power states are supported, and both power lines are left out.
    if (const std::uint32_t states = drive.getPMSupportedStates()) {
        line("Power State", "%s", getPowerMgtStateString(static_cast<int>(drive.getPMState())));
        line("Supported Power States", "%s", getPowerMgtSupportedStatesString(states, drive.IsNonSpinning()).c_str());
    }
    line("SSD", "%s", yesNo(drive.IsNonSpinning()));
    if (adapter.getFeature(featTesselSupport)) {
        line("Tessel Capable", "%s", yesNo(drive.IsTesselCapable()));
        line("Tessel Assigned", "%s", yesNo(drive.IsTesselAssigned()));
    }
    // A reading needs both the adapter feature and the drive's own support; if either is missing
    // the line says so instead of showing a number.
    if (adapter.getFeature(featPhysicalDeviceTemperatureSupport) && drive.getTemperatureIsSupported()) {
        line("Temperature", "%d C/ %d F ", drive.getRecentTemperature(), fahrenheit(drive.getRecentTemperature()));
    } else {
        line("Temperature", "Not Supported");
    }
    if (drive.getInterfaceType() == channelSATA && adapter.isSataNCQSupported())
        line("NCQ status", "%s", enabled(drive.IsSataNCQEnabled()));
}

void printEnclosureIdentity(const Fields& line, SES2EnclosureDevice& enclosure) {
    const std::uint32_t id = enclosure.getEnclosureID(), model = oemEnclosureModel(enclosure.getVendor(), enclosure.getModel());
    // The model number chooses what follows the ID: nothing for 0, the WWN for 3 and the serial
    // number for the others.
    if (model == 0) {
        line("Enclosure ID", "%d", id);
    } else if (model == 3) {
        line("Enclosure ID", "%d (BaseWWN - %s)", id, enclosure.getWWN());
    } else {
        line("Enclosure ID", "%d (SysSN - %s)", id, enclosure.getSerialNumber());
    }
    // Such an enclosure gets none of the expander lines below.
    if (same(enclosure.getModel(), "Virtual SGPIO")) return;
    line("Expander ID", "%d", enclosure.getExpanderID());
    line("Enclosure Logical Identifier", "%s", enclosure.getEnclosureLogicalID());
    const std::string address = expanderAddress(enclosure);
    if (!address.empty()) line("Expander SAS Address", "%s", address.c_str());
}

// The overloads of powerText, fanState, fanText and printTemperatures differ by enclosure class,
// which lets the single template printEnclosureStatus serve both. A new enclosure class needs its
// own set.
const char* powerText(const SES2EnclosureDevice& enclosure, std::uint16_t i) {
    return getSES2State(static_cast<int>(enclosure.getPowerSupplyStatus(i)));
}
const char* powerText(const Enclosure& enclosure, std::uint16_t i) {
    return getSAFTEPowerSupplyState(static_cast<int>(enclosure.getPowerSupplyStatus(i)));
}
const char* fanState(const SES2EnclosureDevice& enclosure, std::uint16_t i) {
    return getSES2State(static_cast<int>(enclosure.getFanStatus(i)));
}
const char* fanState(const Enclosure& enclosure, std::uint16_t i) { return getSAFTEFanState(static_cast<int>(enclosure.getFanStatus(i))); }
// SES2 enclosures give a speed along with the state; the other overload has the state alone.
std::string fanText(const SES2EnclosureDevice& enclosure, std::uint16_t i) {
    return formatted("%u rpm (%s)", enclosure.getFanSpeed(i), fanState(enclosure, i));
}
std::string fanText(const Enclosure& enclosure, std::uint16_t i) { return fanState(enclosure, i); }

// These models have their fans at known places.
template <class Any>
void printZUVEnclFanStatus(const Fields& line, const Any& enclosure, std::uint32_t model) {
    // One row per model, padded with empty strings to five names.
    static constexpr const char* names[3][5] = {
        {"Power Supply Fan 0 left", "Power Supply Fan 1 right", "Fan 0 left ", "Fan 1 right ", ""},
        {"Power Supply Fan 0 left", "Power Supply Fan 0 right", "Power Supply Fan 1 left", "Power Supply Fan 1 right", ""},
        {"Fan00 FT0", "Fan01 FT1", "Fan02 FT2", "Fan03 FT3", "Fan04 FT4"},
    };
    // The model must be 1 to 3, since row model - 1 is read; the caller rules out 0. A sixth or
    // later fan is still printed, with an empty label, because the row has just five names.
    for (std::uint16_t i = 0; i < enclosure.getFanCount(); ++i) line(i < 5 ? names[model - 1][i] : "", "%s", fanState(enclosure, i));
}

// The parameter first shifts the label only, while the sensor is read by its index from 0. With
// first 1, sensor 0 is labelled 1.
void printTemperatures(const Fields& line, const SES2EnclosureDevice& enclosure, int first) {
    for (std::uint16_t i = 0; i < enclosure.getTempSensorCount(); ++i) {
        const std::string label = formatted("Temperature Sensor Status %d", i + first);
        const char* status = getSES2TempSensorState(static_cast<int>(enclosure.getTempSensorStatus(i)));
        const std::int32_t celsius = enclosure.getCelciusTemperature(i);
        // kUnset marks a sensor without a reading, so the status is shown alone and the marker is
        // not converted to Fahrenheit.
        if (celsius == static_cast<std::int32_t>(kUnset)) {
            line(label.c_str(), "%s", status);
        } else {
            line(label.c_str(), "%d C/ %d F (%s)", celsius, fahrenheit(celsius), status);
        }
    }
    const std::uint32_t speaker = enclosure.getSpeakerStatus();
    line("Speaker status", "%s",
         speaker >= alarmOn && speaker <= alarmSilence          ? "Off"
         : speaker == alarmTest || speaker == alarmSoundStopped ? "On"
                                                                : "Not available");
}
// This class offers one flag for all temperatures, so the number is ignored; the parameter is
// there to match the SES2 overload.
void printTemperatures(const Fields& line, const Enclosure& enclosure, int) {
    line("Temperature status", "%s", enclosure.isTempOutOfRange() ? "Abnormal" : "Normal");
}

template <class Any>
void printEnclosureStatus(Run& run, Out& out, Any& enclosure) {
    const Fields line{out, 4};
    const int first = enclosure.getVendor() == std::string_view("ZUV") ? 0 : 1; // it counts its parts from 0
    out.print("         Status of %s\n", getDeviceType(enclosure.getDeviceType()));
    if (run.debug) line("Fan Count", "%d", enclosure.getFanCount());
    // A nonzero model has fixed fan names and shows states without speeds; the others get numbered
    // fans through fanText.
    if (const std::uint32_t model = oemEnclosureModel(enclosure.getVendor(), enclosure.getModel())) {
        printZUVEnclFanStatus(line, enclosure, model);
    } else {
        for (std::uint16_t i = 0; i < enclosure.getFanCount(); ++i)
            line(formatted("Fan %d status", i + 1).c_str(), "%s", fanText(enclosure, i).c_str());
    }
    if (run.debug) line("Power Supply Count", "%d", enclosure.getPowerSupplyCount());
    // Two supplies are labelled 0 and 1 for the vendor tested above, and 1 and 2 for the rest.
    for (std::uint16_t i = 0; i < enclosure.getPowerSupplyCount(); ++i)
        line(formatted("Power supply %d status", i + first).c_str(), "%s", powerText(enclosure, i));
    printTemperatures(line, enclosure, first);
}

void printAny(Run& run, Out& out, Adapter& adapter, PhysicalDevice& device, int index) {
    if (isEnclosure(device)) {
        printEnclosure(run, out, device, index);
    } else {
        printPhysicalDevice(run, out, adapter, device, index);
    }
}

// Tells an empty list that can be believed from one where showsAllDrives reports that drives may
// be missing.
const char* noDrives(const Adapter& adapter) {
    return showsAllDrives(adapter) ? "      No physical drives attached\n" : "      The physical drives could not be read\n";
}

} // namespace

// Tries the sources in a fixed order and returns the first hit: enclosure slot, port multiplier,
// then SAS connector lane. An empty result makes printLocation fall back to the connector list.
std::optional<Place> placeOf(const PhysicalDevice& device) {
    if (device.isInstanceOf(HardDrive::kClass.name)) {
        const auto& drive = static_cast<const HardDrive&>(device);
        // Both numbers must be set; an enclosure without a slot moves on to the next source.
        if (drive.getEnclosureID() != kUnset && drive.getSlotID() != kUnset)
            return Place{"Enclosure", drive.getEnclosureID(), "Slot", drive.getSlotID()};
    }
    // The cast makes the number unsigned so that it can be compared with kUnset.
    const auto multiplier = static_cast<std::uint32_t>(device.getSataPortMultiplierNumber());
    if (multiplier != kUnset) return Place{"Port Multiplier", multiplier, "Port", static_cast<std::uint32_t>(device.getSataPortNumber())};
    if (device.getAdapter())
        for (const SASConnector* lane : device.getAdapter()->sasConnectors)
            if (lane->getChannelID() == device.getChannelID() && lane->getDevID() == (device.getDeviceID() & 0xffff))
                return Place{"Connector", lane->getConnectorID(), "Device", lane->getLaneID()};
    return {};
}

void printSerialNumber(const Fields& line, const PhysicalDevice& device) {
    const std::string_view serial = device.getSerialNumber();
    // The text is cut to 256 characters before trimming, so the printed serial number may be
    // shorter but not longer.
    if (!serial.empty() && !same(serial, "none")) line("Serial number", "%s", trim(serial.substr(0, 256)).c_str());
}

// The enclosure must belong to an adapter, as the pointer is followed unchecked. An empty string
// means the feature is off or no expander matches, and printEnclosureIdentity then omits the line.
std::string expanderAddress(SES2EnclosureDevice& enclosure) {
    Adapter& adapter = *enclosure.getAdapter();
    if (adapter.getFeature(featSMPPassthrough) != 1) return "";
    // Called for its side effect, as the count is dropped. Without it the search below would run
    // over an empty list.
    if (adapter.expanderList.empty()) adapter.getExpanderCount(); // reads the list
    for (const auto& expander : adapter.expanderList)
        if (expander->channelID == enclosure.getChannelID() && expander->deviceID == enclosure.getDeviceID())
            return hex(Buffer(8, expander->sasAddress), 0, 8);
    return "";
}

void printPhysicalDevice(Run& run, Out& out, Adapter& adapter, PhysicalDevice& device, int index) {
    const Fields line{out, 3};
    auto* drive = as<HardDrive>(device);
    out.print("      Device #%d\n", numberOf(device, index));
    out.print("         Device is a %s\n",
              device.serializedName() == std::string_view("RemovableDrive") ? "Removable Media" : getDeviceType(device.getDeviceType()));
    if (drive) printState(line, *drive);
    line("Supported", "%s", getSupportStatus(static_cast<int>(device.getUnsupportedDeviceReason())));
    // A failed device shows no programmed speed, and its transfer speed, if set, is replaced by
    // "Failed".
    const bool failed = device.getState() == driveFailed;
    const auto fastest = device.getEnumeratedProgrammedMaxSpeed(), speed = device.getEnumeratedNegotiatedSpeed();
    if (fastest != static_cast<int>(kUnset) && !failed) line("Programmed Max Speed", "%s", getTransferSpeed(fastest));
    if (speed != static_cast<int>(kUnset)) line("Transfer Speed", "%s", failed ? "Failed" : getTransferSpeed(speed));
    printAddress(line, "Reported Channel,Device(T:L)", device);
    printLocation(run, line, adapter, device);
    if (device.getChannel() && device.getChannel()->getChannelType() == channelSATAPort &&
        device.getSataPortNumber() != static_cast<int>(kUnset))
        line("SATA Port", "%d", device.getSataPortNumber());
    printIdentity(line, device);
    printSerialNumber(line, device);
    if (device.getWWN0() || device.getWWN1()) {
        // The text form is refreshed from the device before getWWN is read below, and only a name
        // starting with 5 is printed.
        device.updateWWN();
        if (device.getWWN()[0] == '5') line("World-wide name", "%s", device.getWWN());
    }
    if (drive) printHardDrive(line, adapter, *drive);
}

void printEnclosure(Run& run, Out& out, PhysicalDevice& device, int index) {
    const Fields line{out, 3};
    auto* ses2 = as<SES2EnclosureDevice>(device);
    auto* safte = as<Enclosure>(device);
    out.print("      Device #%d\n", numberOf(device, index));
    out.print("         Device is an %s\n", getDeviceType(device.getDeviceType()));
    // The channel pointer may be null, so it is tested before its type; enclosures on other
    // channel types get no address line.
    if (device.getChannel() && device.getChannel()->getChannelType() == channelSAS)
        printAddress(line, "Reported Channel,Device(T:L)", device);
    if (ses2) printEnclosureIdentity(line, *ses2);
    line("Type", "%s", ses2 ? "SES2" : "SAF-TE");
    printIdentity(line, device);
    if (ses2) printEnclosureStatus(run, out, *ses2);
    if (safte) printEnclosureStatus(run, out, *safte);
}

void printChannel(Run& run, Out& out, Adapter& adapter, Channel& channel) {
    // Kept because it also guards the static_cast to SCSIChannel further down.
    const bool scsi = channel.isInstanceOf(SCSIChannel::kClass.name);
    out.print("   Channel #%d:\n", channel.getChannelID());
    if (scsi || channel.isInstanceOf(SATAChannel::kClass.name))
        Fields{out, 2}("Transfer Speed", "%s", getTransferSpeed(channel.getTransferSpeed()));
    if (scsi) out.print("      Initiator at SCSI ID %d\n", static_cast<SCSIChannel&>(channel).getInitiatorID());
    bool any = false;
    for (PhysicalDevice* device : each<PhysicalDevice>(&channel, true)) {
        // Devices without a place are passed over and do not count, so a channel holding nothing
        // else still ends with the noDrives message.
        if (!device->hasPlace()) continue;
        // The -1 makes numberOf take the number from the device ID, as a position within one
        // channel would be no number for the whole controller.
        printAny(run, out, adapter, *device, -1);
        any = true;
    }
    if (!any) out.write(noDrives(adapter));
}

void printSASPhysicalDevices(Run& run, Out& out, Adapter& adapter) {
    const std::vector<PhysicalDevice*> devices = each<PhysicalDevice>(&adapter, true);
    bool any = false;
    for (std::size_t i = 0; i < devices.size(); ++i) {
        if (!devices[i]->hasPlace()) continue;
        // The index is the position in the full list, skipped devices included. If the second of
        // three has no place, the output shows devices 0 and 2.
        printAny(run, out, adapter, *devices[i], static_cast<int>(i));
        any = true;
    }
    if (!any) out.write(noDrives(adapter));
}
