// A rack with two lamps: the smallest provider that has all four interfaces. Two of them come from the C++ binding.
#include <atomic>
#include <cstring>
#include <thread>

#include "platform/cmpi/Cmpi.h"

namespace {

constexpr char space[] = "root/test";

class Rack : public CmpiInstanceMI, public CmpiMethodMI {
public:
    Rack(const CmpiBroker&, const CmpiContext&) {}

    CmpiStatus enumInstanceNames(const CmpiContext&, CmpiResult& result, const CmpiObjectPath& path) override {
        if (!path.classPathIsA("CIM_Lamp")) return CMPI_RC_ERR_INVALID_CLASS;
        for (const char* id : {"red", "green"}) result.returnData(path.setKey("Id", id));
        result.returnDone();
        return CMPI_RC_OK;
    }

    CmpiStatus getInstance(const CmpiContext&, CmpiResult& result, const CmpiObjectPath& path, const char**) override {
        const std::string id = path.getKey("Id").asString();
        if (id == "undeclared") CmpiInstance(path).setProperty("Colour", "red");
        if (id == "wrong type") CmpiInstance(path).setProperty("Watts", "5");
        if (id == "crash") throw id;
        if (id != "red") return {CMPI_RC_ERR_NOT_FOUND, "no lamp " + id + ", missed " + std::to_string(++m_missed)};
        CmpiInstance lamp(path);
        lamp.setProperty("Id", id);
        lamp.setProperty("Watts", std::uint32_t(5));
        result.returnData(lamp);
        result.returnDone();
        return CMPI_RC_OK;
    }

    CmpiStatus invokeMethod(const CmpiContext&, CmpiResult& result, const CmpiObjectPath&, const char* method, const CmpiArgs& in,
                            CmpiArgs& out) override {
        if (std::strcmp(method, "blink") != 0) return CMPI_RC_ERR_METHOD_NOT_FOUND;
        std::vector<std::string> steps = in.getArg("steps").asStrings();
        steps.push_back(in.getArg("fast").asBoolean() ? "fast" : "slow");
        out.setArg("done", CmpiArray(steps));
        result.returnData(std::int32_t(-1));
        result.returnDone();
        return CMPI_RC_OK;
    }

private:
    int m_missed = 0;
};

const CMPIBroker* broker;
std::atomic<CMPIContext*> prepared;

template <class MI>
CMPIStatus cleanup(MI*, const CMPIContext*, CMPIBoolean) {
    return {CMPI_RC_OK, nullptr};
}

// Every lamp stands in the rack.
CMPIStatus referenceNames(CMPIAssociationMI*, const CMPIContext*, const CMPIResult* result, const CMPIObjectPath* source, const char*,
                          const char* role) {
    if (role && std::strcmp(role, "Dependent") != 0) return {CMPI_RC_OK, nullptr};
    CMPIObjectPath* const link = CMNewObjectPath(broker, space, "Test_InRack", nullptr);
    CMPIValue end;
    end.ref = const_cast<CMPIObjectPath*>(source);
    CMAddKey(link, "Dependent", &end, CMPI_ref);
    CMReturnObjectPath(result, link);
    CMReturnDone(result);
    return {CMPI_RC_OK, nullptr};
}

// Delivers from a thread that the object manager does not know.
void deliver() {
    CMPIContext* const context = prepared.exchange(nullptr);
    CBAttachThread(broker, context);
    CMPIObjectPath* const path = CMNewObjectPath(broker, space, "Test_LampBroken", nullptr);
    CMPIInstance* const event = CMNewInstance(broker, path, nullptr);
    CBDeliverIndication(broker, context, space, event);
    prepared = CBPrepareAttachThread(broker, context);
    CBDetachThread(broker, context);
    CMRelease(event);                             // too late: the detach ended it
    CMNewString(broker, "from nowhere", nullptr); // and the host knows this thread no more
}

CMPIStatus good() { return {CMPI_RC_OK, nullptr}; }

const CMPIAssociationMIFT associationTable = {
    CMPICurrentVersion, CMPICurrentVersion, "rack", cleanup<CMPIAssociationMI>, nullptr, nullptr, nullptr, referenceNames};
const CMPIIndicationMIFT indicationTable = {
    CMPICurrentVersion,
    CMPICurrentVersion,
    "rack",
    cleanup<CMPIIndicationMI>,
    [](CMPIIndicationMI*, const CMPIContext*, const CMPISelectExp*, const char*, const CMPIObjectPath*, const char* owner) {
        return CMPIStatus{*owner ? CMPI_RC_OK : CMPI_RC_ERR_ACCESS_DENIED, nullptr};
    },
    [](CMPIIndicationMI*, const CMPIContext*, const CMPISelectExp*, const char*, const CMPIObjectPath*) { return good(); },
    [](CMPIIndicationMI*, const CMPIContext* context, const CMPISelectExp*, const char*, const CMPIObjectPath*, CMPIBoolean) {
        prepared = CBPrepareAttachThread(broker, context);
        return good();
    },
    [](CMPIIndicationMI*, const CMPIContext*, const CMPISelectExp*, const char*, const CMPIObjectPath*, CMPIBoolean) { return good(); },
    [](CMPIIndicationMI*, const CMPIContext*) {
        std::thread(deliver).join();
        return good();
    },
    [](CMPIIndicationMI*, const CMPIContext*) { return good(); }};

} // namespace

CMPI_PROVIDER(rack, Rack)

extern "C" CMPIAssociationMI* rack_Create_AssociationMI(const CMPIBroker* given, const CMPIContext*, CMPIStatus*) {
    static CMPIAssociationMI mi{&mi, &associationTable};
    broker = given;
    return &mi;
}

extern "C" CMPIIndicationMI* rack_Create_IndicationMI(const CMPIBroker* given, const CMPIContext*, CMPIStatus*) {
    static CMPIIndicationMI mi{&mi, &indicationTable};
    broker = given;
    return &mi;
}
