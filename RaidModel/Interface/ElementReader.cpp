// Reads one element of a configuration document.
#include "RaidModel/Interface/ElementReader.h"

#include <cstring>

namespace {

// The elements that are being read by this thread, innermost first: a text from outside must not decide how deep the stack grows.
struct Nesting {
    explicit Nesting(const char* element) : element(element), outer(innermost) {
        int same = 0;
        for (const Nesting* other = outer; other; other = other->outer) same += !std::strcmp(other->element, element);
        if (same >= kDeepest) throw SimpleXmlException{'<', 0};
        innermost = this;
    }
    ~Nesting() { innermost = outer; }

    static constexpr int kDeepest = 16;
    static thread_local const Nesting* innermost;
    const char* element;
    const Nesting* outer;
};

thread_local const Nesting* Nesting::innermost = nullptr;

} // namespace

void readElement(SimpleXmlParser& parser, RaidObject& self, const char* element,
                 const std::function<void(std::string_view name)>& onAttribute, const std::function<void(std::string_view tag)>& onChild) {
    try {
        const Nesting nesting(element);
        self.attributes.reserve(24, 500); // enough for most elements
        do {                              // the start tag of the element itself
            if (parser.getName()) self.attributes.Append(parser.nameText(), parser.valueText());
            if (parser.getName() && onAttribute) onAttribute(parser.nameText());
            if (parser.foundEndTag() || !parser.parseNext()) return;
        } while (!parser.foundStartTag() && !parser.foundEndTag());
        do {
            if (parser.tagIs(element) && !parser.foundStartTag()) {
                if (parser.foundEndTag()) return;
            } else if (onChild && parser.getTag() && (parser.foundStartTag() || !parser.foundEndTag())) {
                onChild(parser.getTag());
            }
        } while (parser.parseNext());
    } catch (...) {
        self.deleteAllChildren();
        throw;
    }
}
