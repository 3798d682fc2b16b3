// The operations of the XML writer that walk the object tree.
#include <algorithm>
#include <string>
#include <string_view>

#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "storlib/util/XMLWriter.h"

namespace {

void writeLineStart(XMLWriter& writer, std::uint32_t blanks, const char* mark, const char* element) {
    static const std::string kBlanks(62, ' '); // the deepest indentation
    writer.append(kBlanks.data(), blanks);
    writer.append(mark);
    writer.append(element);
}

// While it reconfigures a logical drive the controller keeps another for itself, which a replay would create for the user.
bool isHidden(const RaidObject& object) {
    const RaidObject* parent = object.getParent();
    return object.isInstanceOf("LogicalDrive") && parent && parent->isInstanceOf("Adapter") &&
           static_cast<const Adapter*>(parent)->isHidden(static_cast<const LogicalDrive&>(object));
}

// In place of a lost drive whose address another one has: that one is written.
bool standsForLost(const RaidObject& object) {
    return object.isInstanceOf("HardDrive") && !static_cast<const HardDrive&>(object).hasPlace();
}

// `indentation` is that of the writer, `step` what a level adds to it.
void writeNested(XMLWriter& writer, const RaidObject& object, std::uint32_t& indentation, std::uint32_t step, bool userConfig) {
    const char* element = object.serializedName();
    for (const std::string_view leftOut : {"SESEnclosureDevice", "SASPhy", "SASConnector"})
        if (userConfig && leftOut == element) return;
    if (userConfig && (isHidden(object) || standsForLost(object))) return;
    writeLineStart(writer, std::min(indentation, 62u), "<", element);
    userConfig ? object.writeToXML(&writer) : object.writeTo(&writer);
    if (!object.getChildCount()) return writer.append("/>\n");
    writer.append(">\n");
    indentation += step;
    for (int i = 0; i < object.getChildCount(); ++i) writeNested(writer, *object.getChild(i), indentation, step, userConfig);
    indentation -= step;
    writeLineStart(writer, std::min(indentation, 61u), "</", element);
    writer.append(">\n");
}

} // namespace

void XMLWriter::writeObject(const RaidObject* object) {
    append('<');
    append(object->serializedName());
    object->writeTo(this);
    append("/>");
}

void XMLWriter::writeTree(const RaidObject* root) { writeNested(*this, *root, indentation, indentationStep, false); }

void XMLWriter::writeUserConfigTree(const RaidObject* root) { writeNested(*this, *root, indentation, indentationStep, true); }
