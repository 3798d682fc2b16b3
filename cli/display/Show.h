// The displays that commands and the support archive share. Each prints into the stream that it is given; what belongs to the command's
// own text goes to `run.out`.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "cli/Out.h"
#include "cli/Run.h"
#include "storlib/util/Addr.h"
#include "storlib/util/Buffer.h"
#include "storlib/util/ModelEnums.h"
#include "storlib/util/Ret.h"

class Adapter;
class Channel;
class HardDrive;
class LogicalDrive;
class PhysicalDevice;
class PreservedLogicalDrive;
class SASPhy;
class SES2EnclosureDevice;
struct PERF_MODE_PARAMS;

// ---- Controller (ShowController.cpp) ----

void printSubsection(Out& out, const char* title);
bool isInVolumeMode(const Adapter& adapter); // it makes simple volumes and has no SSD cache
constexpr int fahrenheit(int celsius) { return celsius * 9 / 5 + 32; }
void printAdapter(Run& run, Out& out, Adapter& adapter);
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

void displayControllerPHYLogBanner(Out& out, Adapter& adapter);
void displayControllerPHYInfo(Out& out, SASPhy& phy);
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

// ---- Parts of commands that the support archive writes too ----

// GetConfig.cpp: each section with its heading, all but the first with an empty line after it; a number shows this logical device only.
void printControllerSection(Run& run, Out& out, Adapter& adapter);
void printLogicalDriveSection(Run& run, Out& out, Adapter& adapter, std::optional<std::uint32_t> number = {});
void printPhysicalDeviceSection(Run& run, Out& out, Adapter& adapter);
void printTesselSection(Run& run, Out& out, Adapter& adapter);

// PhyErrorLog.cpp: reads which expanders there are, for the list in the controller object; all PHYs of one expander, retFailure when it
// refuses; one of several drives by its interface type, with the line for another one, a failed drive or a failure.
Ret findExpanders(Adapter& adapter);
std::optional<std::uint32_t> expanderOf(const Adapter& adapter, std::uint32_t typed); // by its ID, else by the device number in reports
Ret printExpanderPhyLogs(Out& out, Adapter& adapter, std::uint32_t expander);
Ret printDrivePhyLog(Out& out, HardDrive& drive);

// SmartStats.cpp: the document of the controller's SAS or SATA drives. GetLogs.cpp: a log. Both have room for 3 MiB of text.
Ret fetchSmartStats(Run& run, const Addr& address, bool sasDrives, std::string& text);
Ret fetchLog(Run& run, const Addr& address, EnumLogTypeRequest type, std::string& text, std::uint32_t logicalDrive = 0);
std::optional<std::string> uartText(const std::string& log); // the controller's own text inside its document

// Performance.cpp: false when the file could not be written, which has been said then.
bool writePerformanceFile(Run& run, EnumPerformanceMode mode, const PERF_MODE_PARAMS& params, const std::string& path);
