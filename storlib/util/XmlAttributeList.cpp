// Filling an attribute list, which first gets a table of its own.
#include "storlib/util/XmlAttributeList.h"

#include <utility>

void XmlAttributeList_C::Append(const char* name, const char* value) {
    if (!name) return;
    if (table.use_count() != 1 || table->lastRow()) {
        const auto shared = std::exchange(table, std::make_shared<XmlAttributeTable>());
        for (std::uint32_t i = 0; shared && i < shared->columnCount(); ++i) table->addColumn(shared->name(i), shared->value(row, i).text);
        row = 0;
    }
    table->addColumn(name, value ? value : "");
}
