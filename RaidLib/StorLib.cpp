// Snapshots of the controllers, and the texts that clients get of them.
#include "RaidLib/StorLib.h"

#include <algorithm>
#include <cstdio>
#include <string>
#include <string_view>

#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "RaidModel/Implementation/Qor/QorFrame.h"
#include "RaidModel/Implementation/Qor/QorSystem.h"
#include "RaidModel/Interface/FilterCollection.h"
#include "RaidModel/Interface/System.h"
#include "storlib/util/HostFile.h"
#include "storlib/util/SimpleXmlParser.h"
#include "storlib/util/StorDebug.h"
#include "storlib/util/XMLWriter.h"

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

System* StorLib::makeSystem() {
    try {
        return newSystem();
    } catch (...) {
        return nullptr;
    }
}

// The previous snapshot stays current while the new one is built, which takes over its open controllers.
Ret StorLib::takeSnapshot(std::optional<std::uint32_t> adapter) {
    const RefSystem present(curSystem), snapshot(makeSystem());
    if (!snapshot) noResource("pNewSystem = newSystem()");
    Ret result;
    adapter ? snapshot->buildChildrenForSingleAdapter(present, *adapter, result) : snapshot->buildChildren(present, result);
    curSystem = snapshot;
    return result;
}

void StorLib::handOver(char** to, const std::function<void(XMLWriter&)>& write) {
    char* text = nullptr;
    XMLWriter writer(&text);
    write(writer);
    char* copy = new char[writer.getStrSize() + 1]{};
    std::copy_n(text, writer.getStrSize(), copy);
    delete[] * to;
    *to = copy;
}

Ret StorLib::getSystemConfig() {
    return guarded("StorLib::getSystemConfig()", [&] { return takeSnapshot(); });
}

Ret StorLib::getSystemConfigForSingleAdapter(std::uint32_t adapter) {
    return guarded("StorLib::getSystemConfigForSingleAdapter()", [&] { return takeSnapshot(adapter); });
}

Ret StorLib::getSystemConfig(char** pXmlOUT) {
    return guarded("StorLib::getSystemConfig(char** pXmlOUT)", [&] {
        if (!pXmlOUT) badParam("pXmlOUT==NULL", 0);
        const Ret result = takeSnapshot();
        handOver(pXmlOUT, [&](XMLWriter& writer) { writer.writeTree(getSystem()); });
        StorConfigPrintf(storLibType, *pXmlOUT);
        return result;
    });
}

Ret StorLib::getUserConfig(char** pXmlOUT) {
    return guarded("StorLib::getUserConfig(char** pXmlOUT)", [&] {
        if (!pXmlOUT) badParam("pXmlOUT==NULL", 0);
        Ret result = takeSnapshot();
        // A controller that could not be opened, or does not tell its drives, would be saved as one without any.
        for (const QorAdapter* controller : each<QorAdapter>(getSystem()))
            for (const Ret& read : {controller->getReadResult(), controller->getReadResult(QorAdapter::Unread::logicalDrives)})
                result.keepFirst(read);
        handOver(pXmlOUT, [&](XMLWriter& writer) { writer.writeUserConfigTree(getSystem()); });
        StorConfigPrintf(storLibType, *pXmlOUT);
        return result;
    });
}

Ret StorLib::getXmlConfig(char** pXmlOUT) {
    return guarded("StorLib::getXmlConfig(char** pXmlOUT)", [&] {
        if (!pXmlOUT) badParam("pXmlOUT==NULL", 0);
        const RefSystem snapshot(curSystem); // another thread may take a new one meanwhile
        if (!snapshot) badParam("curSystem==NULL", 0);
        handOver(pXmlOUT, [&](XMLWriter& writer) { writer.writeTree(snapshot.GetSystem()); });
        StorConfigPrintf(storLibType, *pXmlOUT);
    });
}

Ret StorLib::getCachedSystemConfig(char** pXmlOUT) {
    return guarded("StorLib::getCachedSystemConfig(char** pXmlOUT)", [&] {
        if (!pXmlOUT) badParam("pXmlOUT==NULL", 0);
        const Ret result = curSystem && curSystem->getChildCount() ? Ret() : takeSnapshot();
        handOver(pXmlOUT, [&](XMLWriter& writer) { writer.writeTree(getSystem()); });
        return result;
    });
}

Ret StorLib::disableDebugLogs() {
    disableDebugLog = true;
    return guarded("StorLib::disableDebugLogs()", [&] {
        Ret result;
        const RefSystem system(makeSystem()); // only to reach the controllers' own logs
        if (system) system->disableDebugLogging(result);
        return result;
    });
}

Ret StorLib::freeBuffer(void* buffer) {
    delete[] static_cast<char*>(buffer);
    return Ret();
}

Ret StorLib::getControllerCount(std::uint32_t& count) {
    return guarded("StorLib::getControllerCount()", [&] {
        if (!curSystem) badParam("curSystem==NULL", 0);
        Ret result;
        count = curSystem->getControllerCount(result);
        return result;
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
    const char* const scope = "StorLib::playConfig(char** pXmlIN, long buffersize, EnumForceOption force, char *logFile, bool slotIDFlag)";
    if (!logFile || HostFile::append(logFile, "")) {
        std::printf("\n %s \n", "Unable to find log file");
        return Ret(retResource);
    }
    const auto tell = [&](const char* text, const char* end = ". \n") {
        char stamp[27] = "";
        StorErrorPrintf(storLibType, __FILE__, __LINE__, "%s", text);
        HostFile::append(logFile, std::string(getTime(stamp)) + "   " + text + end);
    };
    return guarded(scope, [&] {
        if (!pXmlIN || !*pXmlIN) {
            tell("NULL Input XML file", ".\n");
            badParam("pXmlIN==NULL", 0);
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
            Ret result;
            live->buildChildren(curSystem, result);
            parsedSystem = saved;
            curSystem = live;
            if (slotIDFlag) // which the enclosures tell
                for (const QorAdapter* controller : each<QorAdapter>(live.GetSystem()))
                    result.keepFirst(controller->getReadResult(QorAdapter::Unread::enclosures));
            // What was not read would count as not there: logical drives and spares would be made on drives that are in use.
            if (result.getReturn() != retSuccess && live->getNumAdapters()) {
                tell("Could not read the current configuration");
                return result;
            }
            return static_cast<QorSystem*>(live.GetSystem())->compareConfig(*saved, *live, logFile, force, slotIDFlag);
        } catch (...) {
            tell("Exception Captured");
            throw;
        }
    });
}
