// The stored configuration: copies of the live objects, which write what the monitor compares and read it back. An attribute that the
// model passes over, or writes for people alone, comes ahead of the model's own, since the first of a name counts.
#include "CIM_Providers/monitor/NRMConfigBuilder.h"

#include <memory>
#include <string_view>

#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/AdapterFeatures.h"
#include "RaidModel/Interface/Attributes.h"
#include "RaidModel/Interface/Channel.h"
#include "RaidModel/Interface/ElementReader.h"
#include "RaidModel/Interface/Enclosure.h"
#include "RaidModel/Interface/FilterCollection.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "RaidModel/Interface/SES2EnclosureDevice.h"
#include "RaidModel/Interface/System.h"
#include "storlib/util/HostFile.h"
#include "storlib/util/XMLWriter.h"

namespace {

// Copies the live tree into objects of its own, writes them as XML, and builds such objects again
// from that XML. Controllers, channels, logical drives and devices each have two constructors: one
// copies a live object, the other reads an element and creates the children as their tags turn up.
// All readers share one parser, so each takes its own element from it before its parent goes on.
// Background tasks travel beside the controllers in a collection of their own. writeXML and
// readXML are the two ways in, and readXML keeps either a complete document or an empty system.
template <class Self, class Model>
class Stored : public Model {
public:
    using Model::build;
    using Model::Model;
    const ClassInfo& classInfo() const override { return Self::kClass; }

protected:
    // Ties the object to its stored controller and channel rather than the live ones. The
    // constructors that read pass null for `live`, and then no address is copied.
    void setPlace(Adapter* owner, Channel* bus, const RaidObject* live) {
        this->adapter = owner;
        this->channel = bus;
        if (live) this->getAddr() = live->getAddr();
    }
    // Reads a device, whose number the objects below it take over.
    template <class OnChild>
    void readDevice(SimpleXmlParser& parser, OnChild onChild) {
        readElement(parser, *this, this->serializedName(), idDevice, onChild);
        // Runs once the element and its children have been read, so it works on the complete
        // object.
        build();
    }
};

class NRMHardDrive : public Stored<NRMHardDrive, HardDrive> {
public:
    static constexpr ClassInfo kClass{"NRMHardDrive", "HardDrive", &HardDrive::kClass};

    NRMHardDrive(Adapter* owner, Channel* bus, const HardDrive& live) {
        // The assignments go through the two data bases alone; the parents and the address are set
        // by setPlace afterwards.
        static_cast<PhysicalDeviceData&>(*this) = live;
        static_cast<HardDriveData&>(*this) = live;
        setPlace(owner, bus, &live);
    }
    NRMHardDrive(Adapter* owner, Channel* bus, SimpleXmlParser& parser) {
        setPlace(owner, bus, nullptr);
        readDevice(parser, [](std::string_view) {});
        // Has to follow readDevice, as it turns the assigned logical drives that the read leaves
        // behind into a list of their IDs.
        for (const LogicalDrive* assigned : assignedLogicals) spareList.push_back(static_cast<std::int32_t>(assigned->getLogicalDriveID()));
    }

    void describe(Attributes& visit) override {
        visit("pmState", pmState, Full | Read);
        visit("TesselAssigned", TesselAssigned, Full | Read);
        HardDrive::describe(visit);
    }
};

class NRMLogicalDrive : public Stored<NRMLogicalDrive, LogicalDrive> {
public:
    static constexpr ClassInfo kClass{"NRMLogicalDrive", "LogicalDrive", &LogicalDrive::kClass};

    NRMLogicalDrive(Adapter* owner, const LogicalDrive& live) {
        static_cast<LogicalDriveData&>(*this) = live;
        adapter = owner;
        // The stored tree is given no arrays, so the pointer is cleared instead of being left on
        // an object of the live tree.
        array = nullptr;
        // Name and read cache mode are taken as the live getters report them, after the data copy
        // so that these values stand.
        name = live.getName();
        readCacheMode = live.getReadCacheMode();
        getAddr() = live.getAddr();
    }
    NRMLogicalDrive(Adapter* owner, SimpleXmlParser& parser) {
        adapter = owner;
        readElement(parser, *this, serializedName());
        build();
    }

    void describe(Attributes& visit) override {
        visit("blockSize", blockSize, Full | Read);
        visit("readCacheMode", readCacheMode, Full | Read);
        visit("writeCacheSetting", writeCacheSetting, Full | Read);
        visit("snapshotCapacityUsed", snapshotCapacityUsed, Full | Read);
        visit("unixmountpoint", unixMountPoint, Read);
        LogicalDrive::describe(visit);
    }
};

class NRMEnclosure : public Stored<NRMEnclosure, Enclosure> {
public:
    static constexpr ClassInfo kClass{"NRMEnclosure", "Enclosure", &Enclosure::kClass};

    NRMEnclosure(Adapter* owner, Channel* bus, const Enclosure& live) {
        static_cast<PhysicalDeviceData&>(*this) = live;
        setPlace(owner, bus, &live);
        // The data is taken only when it is marked valid and both halves exist; otherwise the
        // enclosure is stored without either.
        if (live.isSafteDataValid() && live.getSafteConfig() && live.getSafteStatus()) take(*live.getSafteConfig(), *live.getSafteStatus());
    }
    NRMEnclosure(Adapter* owner, Channel* bus, SimpleXmlParser& parser) {
        setPlace(owner, bus, nullptr);
        readDevice(parser, [&](std::string_view tag) {
            // The two parts are recognised by their tags and may come in either order. They go to
            // the members directly and are not added as children.
            if (tag == SafteConfig::kClass.element) safteConfig = std::make_unique<SafteConfig>(nullptr, parser);
            if (tag == SafteStatus::kClass.element) safteStatus = readStatus(parser);
        });
        // One half alone does not count: the data is valid only if both elements were found.
        safteDataValid = safteConfig && safteStatus;
    }

private:
    // Each part is copied twice, because it has two owners: the members delete one pair and the
    // tree deletes the other. A single shared pair would be deleted twice.
    void take(const SafteConfig& config, const SafteStatus& status) {
        safteConfig = std::make_unique<SafteConfig>(config);
        safteStatus = std::make_unique<SafteStatus>(status);
        safteDataValid = true;
        addChild(new SafteConfig(config)); // what the tree writes and deletes
        addChild(new SafteStatus(status));
    }
    // Reads the element's attributes first and then moves them into the byte arrays by name, since
    // the status keeps one numbered attribute for each byte.
    static std::unique_ptr<SafteStatus> readStatus(SimpleXmlParser& parser) {
        auto status = std::make_unique<SafteStatus>();
        readElement(parser, *status, status->serializedName());
        // Joins the name and the index: for "fan", byte 0 comes from "fan0" and byte 1 from
        // "fan1", up to the size of the array. A renamed attribute would no longer be found here.
        const auto each = [&](const std::string& name, auto& bytes) {
            for (std::size_t i = 0; i < bytes.size(); ++i)
                bytes[i] = static_cast<unsigned char>(status->attributes.GetLong((name + std::to_string(i)).c_str()));
        };
        each("fan", status->fanStatus);
        each("powerSupply", status->powerSupplyStatus);
        each("slot", status->slotDeviceID);
        status->tempFlags1 = static_cast<unsigned char>(status->attributes.GetLong("tempFlags1"));
        status->tempFlags2 = static_cast<unsigned char>(status->attributes.GetLong("tempFlags2"));
        return status;
    }
};

class NRMSESElement : public Stored<NRMSESElement, SESElement> {
public:
    static constexpr ClassInfo kClass{"NRMSESElement", "SESElement", &SESElement::kClass};
    using Stored::Stored;
    std::uint32_t getStatus() const override { return status; } // the model makes the state of an alarm of it
};

class NRMSES2Enclosure : public Stored<NRMSES2Enclosure, SES2EnclosureDevice> {
public:
    static constexpr ClassInfo kClass{"NRMSES2Enclosure", "SESEnclosureDevice", &SES2EnclosureDevice::kClass};

    NRMSES2Enclosure(Adapter* owner, Channel* bus, const SES2EnclosureDevice& live) {
        static_cast<PhysicalDeviceData&>(*this) = live;
        setPlace(owner, bus, &live);
        sesDataValid = live.isSESDataValid();
        // Stops at the first null element. The status field itself is copied, not the result of
        // getStatus, and NRMSESElement then hands it out unchanged.
        for (std::uint32_t i = 0; const SESElement* element = live.getSESElement(i); ++i)
            addChild(new NRMSESElement(element->status, element->getDescriptor(), element->getType()));
    }
    NRMSES2Enclosure(Adapter* owner, Channel* bus, SimpleXmlParser& parser) {
        setPlace(owner, bus, nullptr);
        readDevice(parser, [&](std::string_view tag) {
            // Elements come back as the model's own SESElement, so NRMSESElement serves the
            // writing side only.
            if (tag == SESElement::kClass.element) addChild(new SESElement(parser));
        });
    }

    void describe(Attributes& visit) override {
        visit("sesDataValid", sesDataValid, Full | Read);
        SES2EnclosureDevice::describe(visit);
    }
};

class NRMChannel : public Channel {
public:
    static constexpr ClassInfo kClass{"NRMChannel", "Channel", &Channel::kClass};
    const ClassInfo& classInfo() const override { return kClass; }

    // Hard drives and both kinds of enclosure are copied as children with this channel as their
    // bus, so no child points back to the live channel.
    NRMChannel(Adapter* owner, const Channel& live) : Channel(owner, live) {
        for (const HardDrive* drive : live.hardDrives) addChild(new NRMHardDrive(owner, this, *drive));
        for (const Enclosure* enclosure : live.enclosures) addChild(new NRMEnclosure(owner, this, *enclosure));
        for (const SES2EnclosureDevice* enclosure : live.ses2EnclosureDevices) addChild(new NRMSES2Enclosure(owner, this, *enclosure));
    }
    NRMChannel(Adapter* owner, SimpleXmlParser& parser) {
        adapter = owner;
        // Accepts the same three kinds of device that the copying constructor adds. A new kind has
        // to be added in both places, or it is written and then passed over on reading.
        readElement(parser, *this, serializedName(), idChannel, [&](std::string_view tag) {
            if (tag == HardDrive::kClass.element) addChild(new NRMHardDrive(owner, this, parser));
            if (tag == Enclosure::kClass.element) addChild(new NRMEnclosure(owner, this, parser));
            if (tag == SES2EnclosureDevice::kClass.element) addChild(new NRMSES2Enclosure(owner, this, parser));
        });
        build();
    }
};

class NRMAdapter : public Stored<NRMAdapter, Adapter> {
public:
    static constexpr ClassInfo kClass{"NRMAdapter", "Controller", &Adapter::kClass};

    explicit NRMAdapter(Adapter& live) {
        static_cast<AdapterData&>(*this) = live;
        controllerSASPhyInfo.clear(); // objects of the live tree
        getAddr2() = live.getAddr2();
        // Never left null here, because describe calls through the pointer without a check; a
        // controller without features gets a default set.
        features = live.features ? std::make_unique<AdapterFeatures>(*live.features) : std::make_unique<AdapterFeatures>();
        // Channels go in first and logical drives after them. The drives hang directly below the
        // controller, which is also where the reading constructor looks for them.
        for (const Channel* channel : live.channels) addChild(new NRMChannel(this, *channel));
        for (const LogicalDrive* drive : each<LogicalDrive>(&live)) addChild(new NRMLogicalDrive(this, *drive));
    }
    explicit NRMAdapter(SimpleXmlParser& parser) {
        readElement(parser, *this, serializedName(), idController, [&](std::string_view tag) {
            if (tag == Channel::kClass.element) addChild(new NRMChannel(this, parser));
            if (tag == LogicalDrive::kClass.element) addChild(new NRMLogicalDrive(this, parser));
        });
        build();
    }

    bool isLive() const override { return true; } // the monitor compares what only a controller that is present has

    void describe(Attributes& visit) override {
        visit("controllerSerial", serialNumber, Full | Read);
        visit("rescanMarker", rescanMarker, Full | Read);
        visit("superCapBUStatus", buStatus, Read);
        visit("superCapBUStorageStatus", buStorageStatus, Read);
        visit("superCapBUFuelStatus", buFuelStatus, Read);
        Adapter::describe(visit);
        // The features get no element of their own; their attributes join those of the controller.
        features->describe(visit);
    }
};

// A system that discovers nothing: it reports no controllers and builds no children from another
// system, so the tree holds just what is added by hand.
class NRMSystem : public System {
public:
    NRMSystem() : System(storLibNone) {}
    using System::buildChildren;
    void buildChildren(const System*, Ret&) override {}
    std::uint32_t getControllerCount(Ret&) override { return 0; }
};

class ProgressElement : public RaidObject {
public:
    static constexpr ClassInfo kClass{"Progress", "Progress", nullptr};
    const ClassInfo& classInfo() const override { return kClass; }

    explicit ProgressElement(const NRMProgress& progress) : progress(progress) {}
    // The names must match those that readProgress asks for, or the value is lost between writing
    // and reading.
    void writeTo(Writer* writer) const override {
        writer->writeULong("taskID", progress.taskID);
        writer->writeULong("taskType", progress.taskType);
        writer->writeULong("taskState", progress.taskState);
        writer->writeULong("percentageComplete", progress.percentageComplete);
        writer->writeAddr(progress.address);
        writer->writeString("adapterSerial", progress.adapterSerial.c_str());
        writer->writeULong("LDUniqueID", progress.LDUniqueID);
    }

private:
    // A reference, not a copy: the task must outlive the element. In writeXML it belongs to the
    // caller's collection, which outlasts the local tree.
    const NRMProgress& progress;
};

// Only groups the tasks below one element, and so writes no attributes.
class ProgressCollectionElement : public RaidObject {
public:
    static constexpr ClassInfo kClass{"ProgressCollection", "ProgressCollection", nullptr};
    const ClassInfo& classInfo() const override { return kClass; }
    void writeTo(Writer*) const override {}
};

// Reads into a plain RaidObject, which serves as a holder for the attributes and the address and
// is gone on return.
NRMProgress readProgress(SimpleXmlParser& parser) {
    RaidObject element;
    readElement(parser, element, ProgressElement::kClass.element);
    element.initBaseAttributes();
    const XmlAttributeList_C& list = element.attributes;
    // The braces fill NRMProgress by position, so this order must follow the fields in the header.
    // Four neighbours have the same type, and a swap among them would still compile.
    return {list.GetULong("taskID"),    list.GetULong("taskType"),
            list.GetULong("taskState"), list.GetULong("percentageComplete"),
            element.getAddr(),          decodeEntities(list.GetValue("adapterSerial")),
            list.GetULong("LDUniqueID")};
}

} // namespace

// Builds a full copy of the live tree, composes the document in memory and only then replaces the
// file. A null system gives a document with the tasks and no controllers.
bool NRMConfigBuilder::writeXML(const System* live, const NRMProgressCollection& progress) const {
    const RefSystem root(new NRMSystem);
    if (live)
        for (Adapter* adapter : live->getAdapters()) root->addChild(new NRMAdapter(*adapter));
    // Created even when there are no tasks. The tree takes over the collection and, through it,
    // the task elements.
    auto* tasks = new ProgressCollectionElement;
    root->addChild(tasks);
    for (const NRMProgress& task : progress) tasks->addChild(new ProgressElement(task));

    char* text = nullptr;
    XMLWriter writer(&text);
    writer.writeTree(root.GetSystem());
    return HostFile::replace(m_path, text) == 0;
}

bool NRMConfigBuilder::readXML() {
    forget();
    // In place before the file is read, so a missing file still leaves a system that callers can
    // walk.
    m_system = new NRMSystem;
    std::string text;
    if (HostFile::read(m_path, text) != 0) return false;
    try {
        SimpleXmlParser parser(text.data(), static_cast<std::uint32_t>(text.size()));
        while (parser.parseNext()) {
            // The one way to success is the end tag of the system. A text that stops earlier
            // leaves the loop, or throws, and lands in the failure path below.
            if (parser.foundEndTag() && parser.tagIs(System::kClass.element)) return true;
            if (!parser.foundStartTag()) continue;
            // The constructor reads on through the whole controller, so the loop next sees what
            // follows it.
            if (parser.tagIs(NRMAdapter::kClass.element)) m_system->addChild(new NRMAdapter(parser));
            // The tag of the collection matches neither test, so the loop simply goes on to the
            // tasks inside it.
            if (parser.tagIs(ProgressElement::kClass.element)) m_progress.push_back(readProgress(parser));
        }
    } catch (const SimpleXmlException&) {
    }
    // Drops controllers and tasks already read before the break, so that no half configuration is
    // compared with the live one.
    forget(); // the text breaks off, or is no document
    m_system = new NRMSystem;
    return false;
}
