// A storage tree made from a configuration text, for tests of whatever reads or shows one.
#pragma once

#include <memory>
#include <string>

#include "RaidModel/Interface/System.h"
#include "storlib/util/SimpleXmlParser.h"

class TextSystem : public System {
public:
    explicit TextSystem(EnumStorLibType type = storLibQor) : System(type) {}
    using System::buildChildren;
    void buildChildren(const System*, Ret&) override {}
    std::uint32_t getControllerCount(Ret& result) override { return System::getControllerCount(result); }
};

inline std::unique_ptr<System> treeFrom(std::string text) {
    auto system = std::make_unique<TextSystem>();
    SimpleXmlParser parser(text.data(), static_cast<std::uint32_t>(text.size()));
    system->buildChildren(parser);
    return system;
}
