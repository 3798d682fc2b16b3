// Task records as XML elements.
#include "storlib/util/Progress.h"

#include "storlib/util/XMLWriter.h"

std::string Progress::toXML() const {
    char* text = nullptr;
    XMLWriter writer(&text);
    writer.addTag("<Progress ");
    writer.writeULong("type", type);
    if (logicalDrive != kUnset)
        writer.writeULong("logicalDrive", logicalDrive);
    else
        writer.writeAddr(device);
    writer.writeULong("status", status);
    writer.writeULong("percent", percent);
    writer.writeULong("furtherInformation", explanation);
    writer.writeInt("priority", priority);
    writer.writeInt("taskID", taskID);
    writer.addTag(" />");
    return text;
}

std::string ProgressCollection::toXML() const {
    char* text = nullptr;
    XMLWriter writer(&text);
    writer.addTag("<ProgressCollection> ");
    writeTo(&writer);
    writer.addTag(" </ProgressCollection>");
    return text;
}

void ProgressCollection::writeTo(Writer* writer) const {
    for (const Progress& record : records) writer->addTag(record.toXML().c_str());
}
