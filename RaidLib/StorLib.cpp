// Snapshots of the controllers, and the texts that clients get of them.
#include "RaidLib/StorLib.h"

#include <algorithm>
#include <cstdio>
#include <new>
#include <string>
#include <string_view>

#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "RaidModel/Implementation/Qor/QorSystem.h"
#include "RaidModel/Interface/FilterCollection.h"
#include "RaidModel/Interface/System.h"
#include "storlib/os/HostFile.h"
#include "storlib/util/SimpleXmlParser.h"
#include "storlib/util/StorDebug.h"
#include "storlib/util/XMLWriter.h"

namespace {

// A new array with the text that `write` makes takes the place of the one that the pointer holds.
template <class Write>
void handOver(char** pXmlOUT, Write&& write) {
    char* text = nullptr;
    XMLWriter writer(&text);
    write(writer);
    char* copy = new char[std::max(writer.getBuffSize(), writer.getStrSize() + 1)]{};
    std::copy_n(text, writer.getStrSize(), copy);
    delete[] * pXmlOUT;
    *pXmlOUT = copy;
}

} // namespace

StorLib::StorLib(EnumStorLibType type) : storLibType(type) {
    try {
        doStorDebugInitialization(type);
    } catch (...) {
        StorErrorPrintf(type, __FILE__, __LINE__, "*** Exception Caught: StorLib::StorLib() ***");
    }
}

StorLib::~StorLib() {
    try {
        doStorDebugCleanup(storLibType);
    } catch (...) {
        StorErrorPrintf(storLibType, __FILE__, __LINE__, "*** Exception Caught: StorLib::~StorLib() ***");
    }
}

void StorLib::Init() {
    pStorLibGlobalThreadLocker = &storLibGlobalLock();
    doStorDebugInitialization(storLibQor);
}

void StorLib::Finish() {
    doStorDebugCleanup(storLibQor);
    StorDebugDeleteAll();
    pStorLibGlobalThreadLocker = nullptr;
}

StorLibInit::StorLibInit() {
    if (isInstance) return;
    isInstance = initialised = true;
    StorLib::Init();
}

StorLibInit::~StorLibInit() {
    if (initialised) StorLib::Finish();
}

void StorLib::badParam(const char* check, std::source_location where) const {
    StorErrorPrintf(storLibType, where.file_name(), static_cast<int>(where.line()), "*** Bad Parameter: %s, paramValue=%d ***", check, 0);
    throw Ret(retBadParam);
}

void StorLib::noResource(const char* what, std::source_location where) const {
    StorErrorPrintf(storLibType, where.file_name(), static_cast<int>(where.line()), "*** Resource Error: %s ***", what);
    throw Ret(retResource);
}

Ret StorLib::caughtResult(std::source_location where) const {
    try {
        throw;
    } catch (const Ret& failure) {
        return failure;
    } catch (const std::bad_alloc&) {
        StorErrorPrintf(storLibType, where.file_name(), static_cast<int>(where.line()), "*** Resource Error: %s ***", "out of memory");
        return Ret(retResource);
    } catch (...) {
        StorErrorPrintf(storLibType, where.file_name(), static_cast<int>(where.line()), "*** Exception Caught ***");
        return Ret(retException);
    }
}

System* StorLib::makeSystem() {
    try {
        return newSystem();
    } catch (...) {
        return nullptr;
    }
}

// The previous snapshot stays current while the new one is built, which takes over its open controllers.
template <class Build>
void StorLib::takeSnapshot(Build&& build) {
    const RefSystem snapshot(makeSystem());
    if (!snapshot) noResource("pNewSystem = newSystem()");
    build(*snapshot.GetSystem());
    curSystem = snapshot;
}

Ret StorLib::getSystemConfig() {
    StorDebugTracer trace(storLibType, 0x20, "StorLib::getSystemConfig()");
    return guarded([&](Ret& result) { takeSnapshot([&](System& system) { system.buildChildren(this, result); }); });
}

Ret StorLib::getSystemConfigForSingleAdapter(std::uint32_t adapter) {
    StorDebugTracer trace(storLibType, 0x20, "StorLib::getSystemConfigForSingleAdapter()");
    return guarded(
        [&](Ret& result) { takeSnapshot([&](System& system) { system.buildChildrenForSingleAdapter(this, adapter, result); }); });
}

Ret StorLib::getSystemConfig(char** pXmlOUT) {
    StorDebugTracer trace(storLibType, 0x20, "StorLib::getSystemConfig(char** pXmlOUT)");
    return guarded([&](Ret& result) {
        if (!pXmlOUT) badParam("pXmlOUT==NULL");
        takeSnapshot([&](System& system) { system.buildChildren(this, result); });
        handOver(pXmlOUT, [&](XMLWriter& writer) { writer.writeTree(getSystem()); });
        StorConfigPrintf(storLibType, *pXmlOUT);
    });
}

Ret StorLib::getUserConfig(char** pXmlOUT) {
    StorDebugTracer trace(storLibType, 0x20, "StorLib::getUserConfig(char** pXmlOUT)");
    return guarded([&](Ret& result) {
        if (!pXmlOUT) badParam("pXmlOUT==NULL");
        takeSnapshot([&](System& system) { system.buildChildren(this, result); });
        // A controller that could not be opened would be saved as one without drives.
        for (const QorAdapter* controller : each<QorAdapter>(getSystem(), false))
            if (result.getReturn() == retSuccess) result = controller->getReadResult();
        handOver(pXmlOUT, [&](XMLWriter& writer) { writer.writeUserConfigTree(getSystem()); });
        StorConfigPrintf(storLibType, *pXmlOUT);
    });
}

Ret StorLib::getXmlConfig(char** pXmlOUT) {
    StorDebugTracer trace(storLibType, 0x20, "StorLib::getXmlConfig(char** pXmlOUT)");
    return guarded([&](Ret&) {
        if (!pXmlOUT) badParam("pXmlOUT==NULL");
        const RefSystem snapshot(curSystem); // another thread may take a new one meanwhile
        if (!snapshot) badParam("curSystem==NULL");
        handOver(pXmlOUT, [&](XMLWriter& writer) { writer.writeTree(snapshot.GetSystem()); });
        StorConfigPrintf(storLibType, *pXmlOUT);
    });
}

Ret StorLib::getCachedSystemConfig(char** pXmlOUT) {
    StorDebugTracer trace(storLibType, 0x20, "StorLib::getCachedSystemConfig(char** pXmlOUT)");
    return guarded([&](Ret& result) {
        if (!pXmlOUT) badParam("pXmlOUT==NULL");
        if (!curSystem || curSystem->getChildCount() == 0) takeSnapshot([&](System& system) { system.buildChildren(this, result); });
        handOver(pXmlOUT, [&](XMLWriter& writer) { writer.writeTree(getSystem()); });
    });
}

Ret StorLib::disableDebugLogs() {
    disableDebugLog = true;
    return guarded([&](Ret& result) {
        const RefSystem system(makeSystem()); // only to reach the controllers' own logs
        if (system.GetSystem()) system->disableDebugLogging(result);
    });
}

Ret StorLib::freeBuffer(void* buffer) {
    delete[] static_cast<char*>(buffer);
    return Ret();
}

Ret StorLib::getControllerCount(std::uint32_t& count) {
    return guarded([&](Ret& result) {
        if (!curSystem) badParam("curSystem==NULL");
        count = curSystem->getControllerCount(this, result);
    });
}

Adapter* StorLib::getAdapter(std::uint32_t i) const { return getSystem() ? getSystem()->getAdapter(i) : nullptr; }

std::uint32_t StorLib::getNumAdapters() const { return getSystem() ? getSystem()->getNumAdapters() : 0; }

char* StorLib::getTime(char* buffer) { return QorSystem::getTime(buffer); }

bool StorLib::isWholeConfig(std::string_view text) {
    const std::size_t root = text.find("<System"), end = text.find('>', root);
    return root != text.npos && end != text.npos && (text[end - 1] == '/' || text.find("</System>", end) != text.npos);
}

Ret StorLib::playConfig(char** pXmlIN, std::int32_t buffersize, EnumForceOption force, const char* logFile, bool slotIDFlag) {
    StorDebugTracer trace(storLibType, 0x20,
                          "StorLib::playConfig(char** pXmlIN, long buffersize, EnumForceOption force, char *logFile, bool slotIDFlag)");
    if (!logFile || HostFile::append(logFile, "")) {
        std::printf("\n %s \n", "Unable to find log file");
        return Ret(retResource);
    }
    const auto tell = [&](const char* text, const char* end = ". \n") {
        char stamp[27] = "";
        StorErrorPrintf(storLibType, __FILE__, __LINE__, "%s", text);
        HostFile::append(logFile, std::string(getTime(stamp)) + "   " + text + end);
    };
    return guarded([&](Ret& result) {
        if (!pXmlIN || !*pXmlIN) {
            tell("NULL Input XML file", ".\n");
            badParam("pXmlIN==NULL");
        }
        const RefSystem saved(makeSystem()), live(makeSystem());
        if (!saved || !live) {
            tell("Exception in creating newSystem()");
            const char* missing = saved ? "NULL currentSystem" : "NULL newParsedSystem";
            tell(missing);
            noResource(missing);
        }
        try {
            const auto length = static_cast<std::uint32_t>(std::max(buffersize, 0));
            // The reader takes a text that was cut off, or has lost an end tag, for a smaller configuration.
            if (!isWholeConfig({*pXmlIN, length}) || !hasAllEndTags({*pXmlIN, length})) throw SimpleXmlException{'\0', length};
            SimpleXmlParser parser(*pXmlIN, length);
            saved->buildChildren(parser);
            live->buildChildren(this, result);
            parsedSystem = saved;
            curSystem = live;
            // What was not read would count as not there: logical drives and spares would be made on drives that are in use.
            if (result.getReturn() != retSuccess && live->getNumAdapters()) return tell("Could not read the current configuration");
            result = static_cast<QorSystem*>(live.GetSystem())
                         ->compareConfig(this, *saved.GetSystem(), *live.GetSystem(), logFile, force, slotIDFlag);
        } catch (...) {
            tell("Exception Captured");
            throw;
        }
    });
}
