// The displays that commands and the support archive share. Each prints into the stream that it is given; what belongs to the command's
// own text goes to `run.out`.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "cli/Out.h"
#include "cli/Run.h"
#include "storlib/util/Buffer.h"
#include "storlib/util/Ret.h"

class Adapter;
class Channel;
class HardDrive;
class LogicalDrive;
class PhysicalDevice;
class PreservedLogicalDrive;
class SES2EnclosureDevice;

// ---- Controller (ShowController.cpp) ----

void printSubsection(Out& out, const char* title);
bool isInVolumeMode(const Adapter& adapter); // it makes simple volumes and has no SSD cache
constexpr int fahrenheit(int celsius) { return celsius * 9 / 5 + 32; }
void printAdapter(Run& run, Out& out, Adapter& adapter);
void printHardwareVersions(const Fields& line, const Adapter& adapter, const char* none); // of its programmable logic and its SEEPROM
void printGreenBackup(Run& run, Out& out, Adapter& adapter);
void printBattery(Run& run, Out& out, Adapter& adapter);
void printConnectors(Run& run, Out& out, Adapter& adapter);
void displayFairnessParameters(Run& run, Out& out, Adapter& adapter);

// ---- Logical devices (ShowLogicalDrive.cpp) ----

void printLogicalDrive(Run& run, Out& out, LogicalDrive& logicalDrive);
void printTessel(Run& run, Out& out, LogicalDrive& tessel);
void printQorSegmentStatus(Run& run, Out& out, LogicalDrive& logicalDrive);
void printPreservedCacheSection(Run& run, Out& out, PreservedLogicalDrive& preserved, int sectionNumber); // below 0: its own number

// ---- Physical devices (ShowDevice.cpp); an index below 0 shows the device's own number ----

void printPhysicalDevice(Run& run, Out& out, Adapter& adapter, PhysicalDevice& device, int index);
void printEnclosure(Run& run, Out& out, PhysicalDevice& device, int index);
void printChannel(Run& run, Out& out, Adapter& adapter, Channel& channel);
void printSASPhysicalDevices(Run& run, Out& out, Adapter& adapter);
void printSerialNumber(const Fields& line, const PhysicalDevice& device); // no line for a device without one

struct Place { // of a device: "Enclosure" 0, "Slot" 3; or its port multiplier, or the controller's connector
    const char* unit;
    std::uint32_t number;
    const char* part;
    std::uint32_t partNumber;
};
std::optional<Place> placeOf(const PhysicalDevice& device);
std::string expanderAddress(SES2EnclosureDevice& enclosure); // of the expander that the enclosure sits on; empty when not known

// ---- PHY error logs (PhyLog.cpp) ----

bool printControllerPhyLog(Out& out, Adapter& adapter); // as it was last read; false: it has none, and a line says so
Ret getSATAPhyErrorLog(Out& out, HardDrive& drive, bool allDevices);
Ret getSASPhyErrorLog(Out& out, HardDrive& drive, bool allDevices);

struct LogParameter { // of a SCSI log page
    std::uint32_t code;
    Buffer data; // with its four header bytes
};
std::vector<LogParameter> logParameters(const Buffer& page); // stops at the received size

// ---- SMP responses (ShowSmp.cpp) ----

enum SMPFunction : unsigned char { smpReportGeneral = 0x00, smpReportManufacturer = 0x01, smpDiscover = 0x10, smpReportPhyErrorLog = 0x11 };
bool validateSMPResponse(Out& out, const Buffer& response); // false: it has said why
void printSMPResponse(Out& out, unsigned char function, const Buffer& response, bool ascii, bool raw);

// ---- XML documents (XmlOutline.cpp) ----

void printXML(Out& out, const std::string& xml);
void printStatisticsData(Out& out, const std::string& xml);
