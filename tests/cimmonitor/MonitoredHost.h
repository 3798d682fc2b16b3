// A simulated host with the provider's folder, and a library whose snapshots a test can change.
#pragma once

#include <chrono>
#include <cstring>
#include <filesystem>
#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "CIM_Providers/monitor/RirRaidMonitor.h"
#include "RaidLib/QorLib.h"
#include "RaidModel/Implementation/Qor/QorSystem.h"
#include "RaidModel/Interface/Adapter.h"
#include "tests/api/SimulatedHost.h"

class ChangeableLib : public QorLib {
public:
    using Change = std::function<void(Adapter&)>;
    System* newSystem() override { return new Changed(change); }
    using QorLib::getEvents;
    Ret getEvents(const Addr& controller, std::uint32_t start, char** xml) override {
        if (told.empty()) return QorLib::getEvents(controller, start, xml);
        *xml = new char[told.size() + 1];
        std::strcpy(*xml, std::exchange(told, "").c_str());
        return Ret();
    }
    Change change = [](Adapter&) {}; // done to every controller of a new snapshot
    std::string told;                // in place of what the next controller that is asked has to tell

private:
    struct Changed : QorSystem {
        explicit Changed(const Change& change) : change(change) {}
        using QorSystem::buildChildren;
        void buildChildren(const System* open, Ret& result) override {
            QorSystem::buildChildren(open, result);
            for (Adapter* adapter : getAdapters()) change(*adapter);
        }
        void buildChildrenForSingleAdapter(const System* open, std::uint32_t adapter, Ret& result) override {
            QorSystem::buildChildrenForSingleAdapter(open, adapter, result);
            for (Adapter* one : getAdapters()) change(*one);
        }
        const Change& change;
    };
};

class AgingMonitor : public RirRaidMonitor {
public:
    using RirRaidMonitor::RirRaidMonitor;
    void pass(std::chrono::seconds time) { startTime -= time; }
};

class MonitoredHost : public SimulatedHost {
protected:
    explicit MonitoredHost(const std::string& preset = "modern") : SimulatedHost(preset, false) {
        std::filesystem::copy_file(SOURCE_DIR "/CIM_Providers/monitor/RaidNLS.properties", folder + home + "RaidNLS.properties");
        restart();
    }

    // The texts of the events without the objects that they name.
    std::vector<std::string> news() {
        events = monitor->getEvents(1000);
        std::vector<std::string> texts;
        for (const NRMEvent& event : events) texts.push_back(event.description.substr(0, event.description.find(": ")));
        return texts;
    }
    // As the provider does when it starts.
    std::vector<std::string> restart() {
        monitor = nullptr;
        monitor = std::make_unique<AgingMonitor>(library);
        monitor->getCurrentEvents();
        return news();
    }
    std::vector<std::string> cycle() {
        monitor->poll(RirRaidMonitor::COMPARE_CONFIG);
        return news();
    }
    // What becomes of one event, with its attributes as a controller's text has them.
    std::vector<std::string> newsOf(const std::string& attributes) {
        library->told = "<eventlog><event " + attributes + "/></eventlog>";
        return cycle();
    }

    using Texts = std::vector<std::string>;
    const std::string home = "/usr/lib/cim/velmora/";
    std::shared_ptr<ChangeableLib> library = std::make_shared<ChangeableLib>();
    std::unique_ptr<AgingMonitor> monitor;
    std::vector<NRMEvent> events; // behind the last news
};
