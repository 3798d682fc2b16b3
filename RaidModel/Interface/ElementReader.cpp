// Reads one element of a configuration document.
#include "RaidModel/Interface/ElementReader.h"

#include <cstring>

namespace {

// The elements that are being read by this thread, innermost first: a text from outside must not decide how deep the stack grows.
struct Nesting {
    explicit Nesting(const char* element) : element(element), outer(innermost), depth(outer ? outer->depth + 1 : 0) {
        if (depth >= kDeepest && outerOfSameName() >= kDeepest) throw SimpleXmlException{'<', 0};
        innermost = this;
    }
    ~Nesting() { innermost = outer; }
    int outerOfSameName() const {
        int same = 0;
        for (const Nesting* other = outer; other; other = other->outer) same += !std::strcmp(other->element, element);
        return same;
    }

    static constexpr int kDeepest = 16;
    static thread_local const Nesting* innermost;
    const char* element;
    const Nesting* outer;
    int depth;
};

thread_local const Nesting* Nesting::innermost = nullptr;

} // namespace

void readElement(SimpleXmlParser& parser, RaidObject& self, const char* element, unsigned ids,
                 const std::function<void(std::string_view tag)>& onChild) {
    const Nesting nesting(element);
    const bool goesOn = parser.readAttributes(self.attributes);
    if (ids) self.initBaseAttributes(ids);
    if (!goesOn) return;
    try {
        do {
            if (!parser.foundStartTag() && parser.tagIs(element)) {
                if (parser.foundEndTag()) return;
            } else if (onChild && parser.getTag() && (parser.foundStartTag() || !parser.foundEndTag())) {
                onChild(parser.tagText());
            }
        } while (parser.parseNext());
    } catch (...) {
        self.deleteAllChildren();
        throw;
    }
}
