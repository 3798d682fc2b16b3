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

constexpr std::uint32_t kUsualAttributes = 32;

} // namespace

void readElement(SimpleXmlParser& parser, RaidObject& self, const char* element, const std::function<void(const char* name)>& onAttribute,
                 const std::function<void(const char* tag)>& onChild) {
    try {
        const Nesting nesting(element);
        self.attributes.setInitElements(kUsualAttributes, kUsualAttributes);
        bool first = true, ownTag = true; // ownTag: still inside the start tag of the element itself
        do {
            ownTag = ownTag && (first || !parser.foundStartTag());
            first = false;
            if (parser.tagIs(element) && (ownTag || !parser.foundStartTag())) {
                if (parser.foundEndTag()) return;
                if (!ownTag || !parser.getName()) continue;
                self.attributes.Append(parser.getName(), parser.getValue());
                if (onAttribute) onAttribute(parser.getName());
            } else if (onChild && parser.getTag() && (parser.foundStartTag() || !parser.foundEndTag())) {
                onChild(parser.getTag());
            }
        } while (parser.parseNext());
    } catch (...) {
        self.deleteAllChildren();
        throw;
    }
}
