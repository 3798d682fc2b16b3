// Shows XML documents as an indented outline: a heading for each element, a line of dots for each attribute.
#include <algorithm>
#include <cstdlib>
#include <string>

#include "cli/TextTools.h"
#include "cli/display/Show.h"

namespace {

#include "cli/display/StatLabels.inc"

constexpr std::size_t labelLength = 49, valueLength = 79;

// One pass over the text. The depth follows the slashes, wherever they stand.
class Outline {
public:
    Outline(Out& out, const std::string& xml, bool statistics) : out(out), xml(xml), statistics(statistics) {}

    void print() {
        while (isLegal(xml[at]) || (xml[at] >= 9 && xml[at] <= 15)) {
            const char c = xml[at++];
            if (c == '/') --depth;
            if (c != '<' || xml[at] == '/') continue;
            ++depth;
            element();
        }
    }

private:
    void element() {
        const std::size_t end = std::min(xml.find_first_of("</> ", at), xml.size());
        name = xml.substr(at, end - at);
        at = end;
        std::string heading = name;
        if (statistics) {
            const auto* known = std::ranges::find(sectionLabels, name, [](const auto& row) { return row.element; });
            if (known != std::end(sectionLabels)) heading = known->label;
        }
        const unsigned width = statistics ? 50 : 40;
        out.write("\n" + getFormattedString(level(depth), heading.substr(0, width - 1), width) + "\n");
        if (xml[at] == ' ') attributes();
    }

    void attributes() {
        for (;;) {
            while (xml[at] && !isLegal(xml[at])) ++at;
            const std::size_t equals = std::min(xml.find_first_of("=/>", at), xml.size());
            if (xml[equals] != '=') { // the end of the element, or of the text
                at = equals;
                return;
            }
            const std::size_t open = xml.find('"', equals), close = open == std::string::npos ? open : xml.find('"', open + 1);
            if (close == std::string::npos) {
                at = xml.size();
                return;
            }
            attribute(xml.substr(at, std::min(equals - at, labelLength)), xml.substr(open + 1, std::min(close - open - 1, valueLength)));
            at = close + 1;
        }
    }

    // The name comes with the blank in front of it.
    void attribute(const std::string& typed, std::string value) {
        const std::string bare = trim(typed);
        std::string label = typed.size() < labelLength - 1 ? append_str(typed + " ") : append_str(typed);
        if (statistics) {
            rename(typed, bare, label, value);
        } else if (same(bare, "deviceID")) {
            std::int32_t lun = 0;
            const auto id = static_cast<std::uint32_t>(std::strtoll(value.c_str(), nullptr, 10));
            const std::uint32_t target = devID2TL(id, lun);
            value = formatted("%d(%u:%d)", static_cast<std::int32_t>(id), target, lun);
            label = "deviceID(T:L) " + std::string(28, '.');
        }
        out.write(std::string(3 * level(depth + 1), ' ') + getFormattedString(0, label, labelLength + 1) + " " + value + "\n");
    }

    void rename(const std::string& typed, const std::string& bare, std::string& label, std::string& value) const {
        const auto ofElement = [&](const Label& row) { return name == row.element; };
        for (const Label& row : counterLabels) {
            if (!ofElement(row)) continue;
            label = append_str(replace_str(typed, row.name, row.label));
            if (typed.find(row.name) != std::string::npos) return;
        }
        if (std::ranges::none_of(attributeLabels, ofElement)) return;
        for (const Label& row : attributeLabels)
            if (ofElement(row) && bare == row.name) label = append_str(row.label);
        if (same(bare, "handle")) label = value = "";
    }

    static unsigned level(int depth) { return static_cast<unsigned>(std::max(depth, 0)); }

    Out& out;
    const std::string& xml;
    const bool statistics;
    std::size_t at = 0;
    int depth = 0;
    std::string name; // of the element
};

} // namespace

void printXML(Out& out, const std::string& xml) { Outline(out, xml, false).print(); }
void printStatisticsData(Out& out, const std::string& xml) { Outline(out, xml, true).print(); }
