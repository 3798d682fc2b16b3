// Logs, statistics and SMART documents of a controller.
#include "RaidModel/Implementation/Qor/QorSmart.h"
#include "tests/live/LiveController.h"

namespace {

class ControllerLogs : public LiveController {
protected:
    std::string logOf(EnumLogTypeRequest type, std::uint32_t number = 0) {
        std::string text(3 << 20, '\0');
        auto size = static_cast<std::uint32_t>(text.size());
        EXPECT_EQ(controller().getControllerLog(type, text.data(), size, false, number), Ret()) << type;
        text.resize(size);
        return text;
    }
    std::string smart(Ret (QorAdapter::*read)(char*, std::uint32_t&)) {
        std::string text(1 << 20, '\0');
        auto size = static_cast<std::uint32_t>(text.size());
        EXPECT_EQ((controller().*read)(text.data(), size), Ret());
        text.resize(size);
        return text;
    }
    static int count(const std::string& text, const std::string& part) {
        int found = 0;
        for (std::size_t at = 0; (at = text.find(part, at)) != text.npos; at += part.size()) ++found;
        return found;
    }
};

TEST_F(ControllerLogs, RefuseSmallBuffersAndUnknownTypes) {
    char text[512] = "x";
    std::uint32_t size = 511;
    EXPECT_EQ(controller().getControllerLog(logDeviceErrors, text, size, false, 0).getReturn(), retOverflow);
    EXPECT_STREQ(text, "x");
    size = 512;
    EXPECT_EQ(controller().getControllerLog(EnumLogTypeRequest(3), text, size, false, 0).getReturn(), retBadParam);
    size = 512;
    EXPECT_EQ(controller().getControllerLog(logStatistics, text, size, false, 0).getReturn(), retOverflow);
    EXPECT_EQ(size, 0u);
    EXPECT_STREQ(text, ""); // never a cut document
}

TEST_F(ControllerLogs, CountErrorsOfEachDrive) {
    does({"errors", "9", "3", "7"});
    does({"errors", "9", "5", "2"});
    const std::string text = logOf(logDeviceErrors);
    EXPECT_NE(text.find("<physicaldrivestats channel=\"0\" id=\"9\" senseKey4Cnt=\"7\" mediumErrCnt=\"2\" parityErrCnt=\"0\""), text.npos)
        << text;
    EXPECT_EQ(controller().clearControllerLog(logDeviceErrors, kUnset, kUnset, EnumDeviceLogErrorCounter(9)), Ret());
    EXPECT_NE(logOf(logDeviceErrors).find("senseKey4Cnt=\"0\" mediumErrCnt=\"2\""), text.npos);
    EXPECT_EQ(controller().clearControllerLog(logDeviceErrors, kUnset, kUnset, EnumDeviceLogErrorCounter(13)).getReturn(), retBadParam);

    answers("500/21/2", "w8=100000000"); // drives with errors
    char room[4096];
    std::uint32_t size = sizeof room;
    EXPECT_EQ(controller().getControllerLog(logDeviceErrors, room, size, false, kUnset).getAPIReturn(), RIR_STS_BUFFER_TOO_SMALL);
}

TEST_F(ControllerLogs, KeepTextsReadable) {
    const std::string uart = logOf(logUART);
    EXPECT_EQ(count(uart, "CDATA["), 1);
    EXPECT_EQ(count(uart, "]]>"), 1);

    const std::string monitor = logOf(logMonitor);
    const std::size_t value = monitor.rfind('=') + 2;
    EXPECT_TRUE(std::filesystem::exists(folder + monitor.substr(value, monitor.find('"', value) - value))) << monitor;
}

// The simulated counters hold their own position, so every name can be checked.
TEST_F(ControllerLogs, StatisticsGiveEachCounterItsName) {
    const std::string text = logOf(logStatistics);
    for (const char* part : {"statsVersion=\"1\"", "configAge=\"7\"", "ssdCachePages=\"8\"", "cmdCnt0=\"14\"", "cmdCnt512=\"24\"",
                             "<logicaldrivestats id=\"0\" numReads=\"1001\"", "uncachedReads=\"1008\"", "ssdpageshit32Kplus=\"1045\"",
                             "cmdTimeUsec16=\"1046\"", "wCmdSize1024=\"1117\"", "<logicaldrivestats id=\"2\" numReads=\"3001\""})
        EXPECT_NE(text.find(part), text.npos) << part;

    const std::string cache = logOf(logDriveCacheStatistics, 1);
    EXPECT_EQ(count(cache, "<logicaldrivestats"), 1);
    EXPECT_NE(cache.find("uncachedReads=\"2008\""), cache.npos);
    EXPECT_EQ(cache.find("cmdTime"), cache.npos);
    EXPECT_EQ(count(logOf(logAllCacheStatistics), "<logicaldrivestats"), 3);
}

TEST_F(ControllerLogs, SmartDocumentsCanBeCutAndJoined) {
    EXPECT_EQ(controller().getCachedSmartStatXmlSize(), 0u);
    const std::string sata = smart(&QorAdapter::getSmartStats), sas = smart(&QorAdapter::getSASSmartStats);
    EXPECT_TRUE(sata.starts_with("<SmartStats controllerID=\"0\" ")) << sata.substr(0, 80);
    EXPECT_EQ(sata.substr(sata.size() - 14), "</SmartStats>\n");
    EXPECT_EQ(count(sata, "<PhysicalDriveSmartStats"), 4);
    EXPECT_EQ(count(sas, "<PhysicalDriveSmartStats"), 8);
    EXPECT_NE(sata.find("<Attribute id=\"0xC2\" name=\"Temperature_Celsius\" normalizedCurrent="), sata.npos);
    EXPECT_EQ(controller().getCachedSmartStatXmlSize(), sata.size() + 1);

    const std::string merged = mergeSmartStats(sata.c_str(), sas.c_str());
    EXPECT_EQ(count(merged, "<PhysicalDriveSmartStats"), 12);
    EXPECT_EQ(count(merged, "SmartStats>"), 13);
    EXPECT_EQ(count(merged, "SASSmartStats"), 0);
}

TEST_F(ControllerLogs, InternalLogsEndWithAnEmptyOne) {
    std::int32_t size = 0, type = 0;
    char name[17] = "";
    ASSERT_EQ(controller().getControllerInternalLogInfo(0, &size, &type, name, nullptr, 0), Ret());
    EXPECT_STREQ(name, "Boot");
    std::vector<unsigned char> data(static_cast<std::size_t>(size));
    EXPECT_EQ(controller().getControllerInternalLogData(0, data.data(), static_cast<std::uint32_t>(size)), Ret());
    EXPECT_NE(data.back(), 0);
    EXPECT_EQ(controller().getControllerInternalLogInfo(2, &size, &type, name, nullptr, 0), Ret());
    EXPECT_EQ(size, 0);
}

} // namespace
