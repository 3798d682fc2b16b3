// Names of the numbers that the controller's protocol and the traces of this layer use.
#include <algorithm>
#include <span>
#include <string>

#include "storlib/os/faos.h"

namespace {
struct Name {
    int number;
    const char* text;
};

// clang-format off
constexpr Name fibCommands[] = {
    {1, "TestCommandResponse"}, {2, "TestAdapterCommand"}, {100, "LastTestCommand"}, {101, "ReinitHostNormCommandQueue"},
    {102, "ReinitHostHighCommandQueue"}, {103, "ReinitHostHighRespQueue"}, {104, "ReinitHostNormRespQueue"},
    {105, "ReinitAdapNormCommandQueue"}, {107, "ReinitAdapHighCommandQueue"}, {108, "ReinitAdapHighRespQueue"},
    {109, "ReinitAdapNormRespQueue"}, {110, "InterfaceShutdown"}, {120, "DmaCommandFib"}, {121, "StartProfile"}, {122, "TermProfile"},
    {123, "SpeedTest"}, {124, "TakeABreakPt"}, {125, "RequestPerfData"}, {126, "SetInterruptDefTimer"}, {127, "SetInterruptDefCount"},
    {128, "GetInterruptDefStatus"}, {129, "LastCommCommand"}, {300, "NuFileSystem"}, {301, "UFS"}, {302, "HostFileSystem"},
    {303, "LastFileSystemCommand"}, {500, "ContainerCommand"}, {501, "ContainerCommand64"}, {502, "RawIo"}, {550, "ClusterCommand"},
    {600, "ScsiPortCommand"}, {601, "ScsiPortCommandU64"}, {602, "SataPortCommandU64"}, {603, "SasSmpPassThrough"},
    {612, "SasRequestPhyInfo"}, {700, "AifRequest"}, {701, "CheckRevision"}, {702, "RirHostShutdown"}, {703, "RequestAdapterInfo"},
    {704, "IsAdapterPaused"}, {705, "SendHostTime"}, {706, "RequestSupplementAdapterInfo"}, {707, "RequestSupplementAdapterInfoExt"},
    {708, "RequestConnectorMap"}, {709, "LastMiscCommand"}, {800, "OnLineDiagnostic"}, {801, "FduAdapterTest"},
    {802, "RequestCompatibilityId"}, {803, "AdapterEnvironmentInfo"}, {900, "NvsramEventLog"}, {901, "ResetNvsramEventLogPointers"},
    {902, "EnableEventLog"}, {903, "DisableEventLog"}, {906, "GetMfgPcbaSN"}, {907, "GenFIBExecuteWithLargeTransfer"},
    {908, "AtaPassThruFIB"},
};
constexpr Name vmCommands[] = {
    {0, "VM_Null"}, {1, "VM_NameServe"}, {2, "VM_ContainerConfig"}, {3, "VM_Ioctl"}, {4, "VM_FilesystemIoctl"}, {5, "VM_CloseAll"},
    {6, "VM_CtBlockRead"}, {7, "VM_CtBlockWrite"}, {8, "VM_SliceBlockRead"}, {9, "VM_SliceBlockWrite"}, {10, "VM_DriveBlockRead"},
    {11, "VM_DriveBlockWrite"}, {12, "VM_EnclosureMgt"}, {13, "VM_Unused"}, {14, "VM_CtBlockVerify"}, {15, "VM_CtPerf"},
    {16, "VM_CtBlockRead64"}, {17, "VM_CtBlockWrite64"}, {18, "VM_CtBlockVerify64"}, {19, "VM_CtHostRead64"}, {20, "VM_CtHostWrite64"},
    {21, "VM_DrvErrTblLog"}, {22, "VM_NameServe64"}, {23, "VM_SasNvsramAccess"}, {25, "VM_GetDynAdapProps"}, {26, "VM_SetDynAdapProps"},
    {27, "VM_UpdateSSDODM"}, {28, "VM_GetSPMParameters"}, {29, "VM_SetSPMParameters"},
};
constexpr Name ctCommands[] = {
#define ROW(number, name) {number, #name},
#include "storlib/os/ct_commands.inc"
#undef ROW
};
constexpr Name ctResults[] = {
    {0, "ST_OK"}, {1, "ST_PERM"}, {2, "ST_NOENT"}, {5, "ST_IO"}, {6, "ST_NXIO"}, {7, "ST_E2BIG"}, {8, "ST_MEDERR"}, {13, "ST_ACCES"},
    {17, "ST_EXIST"}, {18, "ST_XDEV"}, {19, "ST_NODEV"}, {20, "ST_NOTDIR"}, {21, "ST_ISDIR"}, {22, "ST_INVAL"}, {27, "ST_FBIG"},
    {28, "ST_NOSPC"}, {30, "ST_ROFS"}, {31, "ST_MLINK"}, {35, "ST_WOULDBLOCK"}, {63, "ST_NAMETOOLONG"}, {66, "ST_NOTEMPTY"},
    {69, "ST_DQUOT"}, {70, "ST_STALE"}, {71, "ST_REMOTE"}, {10001, "ST_BADHANDLE"}, {10002, "ST_NOT_SYNC"}, {10003, "ST_BAD_COOKIE"},
    {10004, "ST_NOTSUPP"}, {10005, "ST_TOOSMALL"}, {10006, "ST_SERVERFAULT"}, {10007, "ST_BADTYPE"}, {10008, "ST_JUKEBOX"},
    {10009, "ST_NOTMOUNTED"}, {10010, "ST_MAINTMODE"}, {10011, "ST_STALEACL"},
};
constexpr Name ioctlCommands[] = {
    {0, "Reserved_IOCTL"}, {1, "GetDeviceHandle"}, {2, "BusTargetLun_to_DeviceHandle"}, {3, "DeviceHandle_to_BusTargetLun"},
    {4, "RescanBus"}, {5, "GetDeviceProbeInfo"}, {6, "GetDeviceCapacity"}, {7, "GetContainerProbeInfo"}, {8, "GetRequestedMemorySize"},
    {9, "GetBusInfo"}, {10, "GetVendorSpecific"}, {11, "EnhancedGetDeviceProbeInfo"}, {12, "EnhancedGetBusInfo"},
    {13, "SetupExtendedCounters"}, {15, "GetPerformanceCounters"}, {16, "ResetPerformanceCounters"}, {17, "ReadModePage"},
    {18, "WriteModePage"}, {19, "ReadDriveParameter"}, {20, "WriteDriveParameter"}, {21, "ResetAdapter"}, {22, "ResetBus"},
    {23, "ResetBusDevice"}, {24, "ExecuteSrb"}, {25, "ResetHardware"}, {48, "Create_IO_Task"}, {49, "Delete_IO_Task"},
    {50, "Get_IO_Task_Info"}, {51, "Check_Task_Progress"}, {64, "InjectError"}, {65, "GetDeviceDefectCounts"},
    {66, "GetDeviceDefectInfo"}, {67, "GetDeviceStatus"}, {68, "ClearDeviceStatus"}, {69, "DiskSpinControl"}, {70, "DiskSmartControl"},
    {71, "WriteSame"}, {72, "ReadWriteLong"}, {73, "FormatUnit"}, {80, "TargetDeviceControl"}, {81, "TargetChannelControl"},
    {82, "FlashNewCode"}, {83, "DiskCheck"}, {84, "RequestSense"}, {85, "DiskPERControl"}, {86, "Read10"}, {87, "Write10"},
    {88, "GetDeviceFingerPrint"}, {89, "GetSmartErrorInfo"}, {96, "NexusControl"}, {112, "CsmiGetPhyInfo"}, {113, "CsmiSataSignature"},
    {128, "IdentifyDisk"},
};
constexpr Name emCommands[] = {
    {0, "EM_NULL"}, {1, "EM_GET_EMP_COUNT"}, {2, "EM_ENCLOSURE_OP"}, {3, "EM_SLOT_OP"}, {4, "EM_FAN_OP"}, {5, "EM_POWER_OP"},
    {6, "EM_TEMPERATURE_OP"}, {7, "EM_GET_EMP_INFO"}, {8, "EM_SET_EMPUPD_MODE"}, {9, "EM_GET_SLOT_INFO"}, {100, "EM_SCSI"},
    {101, "EM_CMD_END"},
};
constexpr Name emSubcommands[] = {
    {0, "EM_SUB_NULL"}, {256, "EM_SUB_ENCL_ALARM_ON"}, {257, "EM_SUB_ENCL_ALARM_OFF"}, {258, "EM_SUB_ENCL_FAILURE_ON"},
    {259, "EM_SUB_ENCL_FAILURE_OFF"}, {260, "EM_SUB_ENCL_WARNING_ON"}, {261, "EM_SUB_ENCL_WARNING_OFF"}, {262, "EM_SUB_ENCL_POWER_ON"},
    {263, "EM_SUB_ENCL_POWER_OFF"}, {264, "EM_SUB_ENCL_FAN_FAILURE_ON"}, {265, "EM_SUB_ENCL_FAN_FAILURE_OFF"},
    {266, "EM_SUB_ENCL_POWER_FAILURE_ON"}, {267, "EM_SUB_ENCL_POWER_FAILURE_OFF"}, {268, "EM_SUB_ENCL_DRIVE_FAILURE_ON"},
    {269, "EM_SUB_ENCL_DRIVE_FAILURE_OFF"}, {270, "EM_SUB_ENCL_DRIVE_WARNING_ON"}, {271, "EM_SUB_ENCL_DRIVE_WARNING_OFF"},
    {272, "EM_SUB_ENCL_ARRAY_FAILURE_ON"}, {273, "EM_SUB_ENCL_ARRAY_FAILURE_OFF"}, {274, "EM_SUB_ENCL_ARRAY_WARNING_ON"},
    {275, "EM_SUB_ENCL_ARRAY_WARNING_OFF"}, {276, "EM_SUB_ENCL_DOOR_LOCKED"}, {277, "EM_SUB_ENCL_DOOR_UNLOCKED"},
    {278, "EM_SUB_ENCL_RESET"}, {279, "EM_SUB_ENCL_SET_MONITOR_INTERVAL"}, {288, "EM_SUB_ENCL_GET_MONITOR_INTERVAL"},
    {576, "EM_SUB_ENCL_CONFIG_INFO"}, {640, "EM_SUB_ENCL_ALL_STATUS"}, {641, "EM_SUB_ENCL_DOOR_STATUS"},
    {642, "EM_SUB_ENCL_SPEAKER_STATUS"}, {643, "EM_SUB_ENCL_POWER_ON_TIME"}, {644, "EM_SUB_ENCL_POWER_CYCLE"},
    {645, "EM_SUB_ENCL_IDENTIFY"}, {646, "EM_SUB_ENCL_IDENTIFY_OFF"}, {1024, "EM_SUB_SLOT_GETREADY"}, {1025, "EM_SUB_SLOT_INSERT_REMOVE"},
    {1026, "EM_SUB_SLOT_IDENTIFY"}, {1027, "EM_SUB_SLOT_UNIDENTIFY"}, {1028, "EM_SUB_SLOT_SET_SCSI_ID"},
    {1152, "EM_SUB_SLOT_GET_SCSI_ID"}, {1153, "EM_SUB_SLOT_DEV_INSERTION_STAT"}, {1154, "EM_SUB_SLOT_STATUS"},
    {1155, "EM_SUB_SLOT_ALL_STATUS"}, {1536, "EM_SUB_FAN_SPEED_OFF"}, {1537, "EM_SUB_FAN_SPEED_QUARTER"}, {1538, "EM_SUB_FAN_SPEED_HALF"},
    {1539, "EM_SUB_FAN_SPEED_3QUARTER"}, {1540, "EM_SUB_FAN_SPEED_FULL"}, {1664, "EM_SUB_FAN_STATUS"}, {2048, "EM_SUB_POWER_ON"},
    {2049, "EM_SUB_POWER_OFF"}, {2176, "EM_SUB_POWER_STATUS"}, {4096, "EM_SUB_SET_TEMPERATURE_THRESHOLD"},
    {4128, "EM_SUB_GET_TEMPERATURE"}, {4129, "EM_SUB_GET_TEMPERATURE_THRESHOLD"}, {4224, "EM_SUB_TEMPERATURE_STATUS"},
    {4225, "EM_SUB_TEMPERATURE_ALL_STATUS"}, {8192, "EM_SUB_SCSI_SEND_DIAGNOSTIC"}, {8193, "EM_SUB_SCSI_TEST_UNIT_READY"},
    {8194, "EM_SUB_SCSI_RECEIVE_DIAGNOSTIC"}, {16384, "EM_SUB_SCSI_INQUIRY"}, {16385, "EM_SUB_SCSI_READ_BUFFER"},
    {16386, "EM_SUB_SCSI_REQUEST_SENSE"}, {32768, "EM_SUB_SCSI_WRITE_BUFFER"}, {32769, "EM_SUB_SCSI_UPLOAD_FIRMWARE"},
    {32770, "EM_SUB_CMD_END"},
};
constexpr Name clCommands[] = {
    {0, "CL_NULL"}, {1, "DS_INIT"}, {2, "DS_RESCAN"}, {3, "DS_CREATE"}, {4, "DS_DELETE"}, {5, "DS_ADD_DISK"}, {6, "DS_REMOVE_DISK"},
    {7, "DS_MOVE_DISK"}, {8, "DS_TAKE_OWNERSHIP"}, {9, "DS_RELEASE_OWNERSHIP"}, {10, "DS_FORCE_OWNERSHIP"}, {11, "DS_GET_DISK_SET_PARAM"},
    {12, "DS_GET_DRIVE_PARAM"}, {13, "DS_GET_SLICE_PARAM"}, {14, "DS_GET_DISK_SETS"}, {15, "DS_GET_DRIVES"},
    {16, "DS_SET_DISK_SET_PARAM"}, {17, "DS_ONLINE"}, {18, "DS_OFFLINE"}, {19, "DS_ONLINE_CONTAINERS"}, {20, "DS_FSAPRINT"},
    {256, "CL_CFG_SET_HOST_IDS"}, {257, "CL_CFG_SET_PARTNER_HOST_IDS"}, {258, "CL_CFG_GET_CLUSTER_CONFIG"},
    {512, "CC_CLI_CLEAR_MESSAGE_BUFFER"}, {513, "CC_SRV_CLEAR_MESSAGE_BUFFER"}, {514, "CC_CLI_SHOW_MESSAGE_BUFFER"},
    {515, "CC_SRV_SHOW_MESSAGE_BUFFER"}, {516, "CC_CLI_SEND_MESSAGE"}, {517, "CC_SRV_SEND_MESSAGE"}, {518, "CC_CLI_GET_MESSAGE"},
    {519, "CC_SRV_GET_MESSAGE"}, {520, "CC_SEND_TEST_MESSAGE"}, {521, "CC_GET_BUSINFO"}, {522, "CC_GET_PORTINFO"},
    {523, "CC_GET_NAMEINFO"}, {524, "CC_GET_CONFIGINFO"}, {768, "CQ_QUORUM_OP"}, {769, "CL_LAST_COMMAND"},
};
constexpr Name clResults[] = {
    {0, "CL_STATUS_UNKNOWN"}, {1, "CL_STATUS_SUCCESS"}, {2, "DS_STATUS_NO_MEMORY"}, {3, "DS_STATUS_IO_ERROR"},
    {4, "DS_STATUS_INVALID_BUFFER"}, {5, "DS_STATUS_INVALID_PARAMETER"}, {6, "DS_STATUS_PROTOCOL_ERROR"}, {7, "DS_STATUS_NO_SUCH_DEVICE"},
    {8, "DS_STATUS_INVALID_DISK_SET"}, {9, "DS_STATUS_NOT_OWNER"}, {10, "DS_STATUS_INVALID_MBR_COUNT"}, {11, "DS_STATUS_OWNED"},
    {12, "DS_STATUS_DRIVE_UNOWNED"}, {13, "DS_STATUS_INVALID_SOURCE_DISK_SET"}, {14, "DS_STATUS_INVALID_TARGET_DISK_SET"},
    {15, "DS_STATUS_BUFFER_TOO_SMALL"}, {16, "DS_STATUS_ALREADY_IN_DISK_SET"}, {17, "DS_STATUS_NOT_ONLINE"},
    {18, "DS_STATUS_INVALID_DSR"}, {19, "CL_STATUS_BADCOMMAND"}, {20, "CL_STATUS_ERROR"}, {21, "CL_STATUS_ALREADY_QUORUM"},
    {22, "CL_STATUS_NO_QUORUM"}, {23, "CL_STATUS_NOT_QUORUM"}, {24, "CL_STATUS_CONTAINER_NOT_CONFIGURED"},
    {25, "CL_STATUS_CONTAINER_ONLINE_FAILED"}, {26, "CL_STATUS_LAST"},
};
constexpr Name aifCommands[] = {
    {1, "AifCmdEventNotify"}, {2, "AifCmdJobProgress"}, {3, "AifCmdAPIReport"}, {4, "AifCmdDriverNotify"}, {100, "AifReqJobList"},
    {101, "AifReqJobsForCtr"}, {102, "AifReqJobsForScsi"}, {103, "AifReqJobReport"}, {104, "AifReqTerminateJob"},
    {105, "AifReqSuspendJob"}, {106, "AifReqResumeJob"}, {107, "AifReqSendAPIReport"}, {108, "AifReqAPIJobStart"},
    {109, "AifReqAPIJobUpdate"}, {110, "AifReqAPIJobFinish"}, {111, "AifReqTerminatePendJob"},
};
constexpr Name aifResults[] = {
    {1, "AifStsSuccess"}, {2, "AifStsMoreInfo"}, {3, "AifStsBadCommand"}, {4, "AifStsBadJobID"}, {5, "AifStsJobFinished"},
    {6, "AifStsAlreadySuspended"}, {7, "AifStsAlreadyRunning"}, {8, "AifStsAPIReportTooBig"}, {9, "AifStsAPIJobNoStart"},
};
constexpr Name accesses[] = {
    {0, "RIR_ACC_READ_ONLY"}, {1, "RIR_ACC_READ_WRITE"}, {2, "RIR_ACC_LL_READ_ONLY"}, {3, "RIR_ACC_LL_READ_WRITE"},
    {4, "RIR_ACC_SNAPSHOT"}, {5, "RIR_ACC_LL_SNAPSHOT"}, {6, "RIR_ACC_UTILITY"}, {7, "RIR_ACC_UNKNOWN"}, {8, "RIR_UVO_CLUSTER_MANAGER"},
    {9, "RIR_UVO_LL_CLUSTER_MANAGER"},
};
constexpr Name availabilities[] = {{1, "RIR_AVL_UNKNOWN"}, {2, "RIR_AVL_READ_ONLY"}, {3, "RIR_AVL_READ_WRITE"}};
constexpr Name usages[] = {
    {0, "RIR_CU_NONE"}, {1, "RIR_CU_RESERVED1"}, {2, "RIR_CU_MULTI_PARTTN"}, {3, "RIR_CU_NOT_AVAILABLE"}, {4, "RIR_CU_UNKNOWN"},
    {5, "RIR_CU_RESERVED2"}, {6, "RIR_CU_SNAPSHOT_DEAD"}, {7, "RIR_CU_NTFS"}, {8, "RIR_CU_FAT"}, {9, "RIR_CU_HPFS"}, {10, "RIR_CU_BUSY"},
    {11, "RIR_CU_NETWARE"}, {12, "RIR_CU_UX_VALID"}, {13, "RIR_CU_UX_OPEN"}, {14, "RIR_CU_UX_DELETED"}, {16, "RIR_CU_UX_UNMAPPED"},
    {17, "RIR_CU_UX_UNKNOWN"},
};
// clang-format on

const char* find(std::span<const Name> names, std::int64_t number, const char* otherwise = "Unknown") {
    const auto found = std::ranges::find(names, number, &Name::number);
    return found == names.end() ? otherwise : found->text;
}
} // namespace

const char* RIR_API_XLATE_FIB_CMD(int command) { return find(fibCommands, command); }
const char* RIR_API_XLATE_CT_SUBCMD(int subcommand) { return find(ctCommands, subcommand, "CT_UNKNOWN"); }
const char* RIR_API_XLATE_CT_RESULTS(int status) { return find(ctResults, status); }
const char* RIR_API_XLATE_CTVM_SUBCMD(int command) { return find(vmCommands, command, "MAX_VMCOMMAND_NUM"); }
const char* RIR_API_XLATE_IOCTL_SUBCMD(int subcommand) { return find(ioctlCommands, subcommand); }
const char* RIR_API_XLATE_EM_CMD(int command) { return find(emCommands, command); }
const char* RIR_API_XLATE_EM_SUBCMD(int subcommand) { return find(emSubcommands, subcommand); }
const char* RIR_API_XLATE_CL_SUBCMD(int subcommand) { return find(clCommands, subcommand); }
const char* RIR_API_XLATE_CL_RESULTS(int status) { return find(clResults, status); }
const char* RIR_API_XLATE_AIF_SUBCMD(int command) { return find(aifCommands, command); }
const char* RIR_API_XLATE_AIF_RESULTS(int result) { return find(aifResults, result); }

const char* fauxAscii_RIR_Access(RIR_ACCESS access) { return find(accesses, access, "unknown"); }
const char* fauxAscii_RIR_Avail(RIR_ADAPTER_AVAIL_TYPE availability) { return find(availabilities, availability, "unknown"); }
const char* fauxAscii_RIR_Usage(RIR_CONTAINER_USAGE usage) { return find(usages, usage, "unknown"); }

const char* fauxAscii_RIR_FIBCommand(std::uint16_t command) {
    // The names that this layer's debug file knows; the FIB trace has them all.
    const bool known = (command != 501 && command != 502 && command < 601) || (command >= 700 && command <= 704) || command == 709;
    return known ? find(fibCommands, command, "unknown FIB_COMMAND") : "unknown FIB_COMMAND";
}

const char* fauxAscii_RIR_FIBStructType(std::uint8_t type) {
    constexpr const char* names[] = {"unknown STRUCT_TYPES", "TFib", "TQe", "TCtPerf"};
    return names[type < std::size(names) ? type : 0];
}

std::string fauxAscii_RIR_TFibCommand(const _FIB& fib) {
    constexpr std::uint16_t mountSize = 12;
    if (fib.structType != 1 || fib.command != FIB_CONTAINER) return {};
    const auto unknown = [](const char* what, std::int64_t number) {
        return "[unknown " + std::string(what) + std::to_string(number) + "]";
    };
    if (fib.size == mountSize) return fib.word(0) == 1 ? "VM_NameServe" : unknown("MNTINFO:VMCOMMAND:", static_cast<int>(fib.word(0)));
    if (fib.size != fibPayloadSize) return unknown("TFib, Header.Size:", fib.size);
    const std::uint32_t command = fib.word(1);
    if (command == 266) return "LAST_COMMAND";
    const bool known = command <= 172 ? command != 5 && command != 124 : command == 178 || command == 179;
    return known ? RIR_API_XLATE_CT_SUBCMD(static_cast<int>(command)) + std::size("CT_") - 1
                 : unknown("CTCOMMAND:", static_cast<int>(command));
}
