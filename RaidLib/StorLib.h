// The library object that a client holds: it takes snapshots of the controllers, keeps the current one and writes it as XML. Texts
// that it hands back through a `char**` are arrays that the caller owns; one that the pointer held before is freed.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string_view>

#include "RaidLib/RefSystem.h"
#include "storlib/util/ModelEnums.h"
#include "storlib/util/Ret.h"

class Adapter;
class XMLWriter;

class StorLib {
public:
    explicit StorLib(EnumStorLibType type);
    virtual ~StorLib();
    StorLib(const StorLib&) = delete;
    StorLib& operator=(const StorLib&) = delete;

    // The debug logs of the whole process; see StorLibInit.
    static void Init();
    static void Finish();

    virtual System* newSystem() = 0;
    // Each takes a new snapshot, which becomes the current one even when a part could not be read.
    virtual Ret getSystemConfig();
    virtual Ret getSystemConfigForSingleAdapter(std::uint32_t adapter);
    virtual Ret disableDebugLogs();

    Ret getSystemConfig(char** pXmlOUT);
    Ret getUserConfig(char** pXmlOUT);         // as a saved configuration
    Ret getXmlConfig(char** pXmlOUT);          // of the current snapshot
    Ret getCachedSystemConfig(char** pXmlOUT); // likewise, but takes one when there is none or it is empty
    Ret freeBuffer(void* buffer);

    Ret getControllerCount(std::uint32_t& count); // of the controllers that are present now
    Adapter* getAdapter(std::uint32_t i) const;   // of the current snapshot, as all below
    std::uint32_t getNumAdapters() const;
    System* getSystem() const { return curSystem.GetSystem(); }
    void setSystem(const RefSystem& earlier) { curSystem = earlier; } // a snapshot that the client has kept is the current one again
    EnumStorLibType getStorLibType() const { return storLibType; }

    // Replays a saved configuration, whose text is changed in reading, on the controllers that are present.
    // One that is damaged or cut off changes nothing.
    Ret playConfig(char** pXmlIN, std::int32_t buffersize, EnumForceOption force, const char* logFile, bool slotIDFlag);
    static bool isWholeConfig(std::string_view text); // from the root element to its end
    // Writes the local time: 24 characters and two blanks. The buffer holds 27 bytes.
    static char* getTime(char* buffer);

protected:
    System* makeSystem();                                        // newSystem, or null when it throws
    Ret takeSnapshot(std::optional<std::uint32_t> adapter = {}); // without a number: of all controllers
    // A new array with the text that `write` makes takes the place of the one that the pointer holds.
    static void handOver(char** to, const std::function<void(XMLWriter&)>& write);

    const EnumStorLibType storLibType;
    RefSystem curSystem;
    RefSystem parsedSystem; // the saved configuration of the last replay
};

// A client module that has one of these as a static object sets up the debug logs when it is loaded. Of several only the first does.
class StorLibInit {
public:
    StorLibInit();
    ~StorLibInit();

private:
    static inline bool isInstance = false;
    bool initialised = false;
};
