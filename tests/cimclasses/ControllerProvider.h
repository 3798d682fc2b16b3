// The whole provider behind the strict object manager, on a host with a simulated controller. It starts once in a test program, so all
// tests of a program share one controller.
#pragma once

#include <gtest/gtest.h>

#include "platform/uvosim/uvosim.h"
#include "tests/cimadapter/ProviderProgram.h"

class ControllerProvider : public testing::Test {
protected:
    static void SetUpTestSuite() {
        for (const auto& entry : std::filesystem::directory_iterator(hostFolder.root)) std::filesystem::remove_all(entry);
        uvosim::control({"new", hostFolder.root});
        uvosim::useRoot(hostFolder.root);
        program = new ProviderProgram;
    }
    static void TearDownTestSuite() { delete program; }

    // One call of the control program on the controller: does({"pull", "10"}).
    static std::string does(std::vector<std::string> words) {
        words.insert(words.begin() + 1, hostFolder.root);
        return uvosim::control(words);
    }

    static std::string names(const CimAnswer& answer) {
        std::string all;
        for (const CimObject& object : answer.objects) all += object.path() + "\n";
        return all;
    }
    static std::string valueOf(const CimObject& instance, const char* name) {
        const CimValue* value = find(instance.properties, name);
        return value ? value->text() : "absent";
    }

    static inline ProviderProgram* program;
    CimProvider& provider = program->provider;
};
