// The list of enclosure models, by the product identifications under which they were built.
#include "RaidModel/Interface/EnclosureModels.h"

#include <string_view>

std::uint32_t oemEnclosureModel(const char* vendor, const char* product) {
    if (std::string_view(vendor) != "ZUV") return 0;
    static constexpr struct {
        std::uint32_t model;
        std::string_view product;
    } kModels[] = {
        {1, "ZUV JBOD 1"}, {1, "ZUV-JBOD-1"}, {2, "ZUV JBOD 2"}, {2, "ZUV-JBOD-2"}, {3, "ZUV JBOD 3"}, {3, "ZUV-JBOD-3"}, {3, "ZUVJBOD3"},
    };
    for (const auto& row : kModels)
        if (row.product == product) return row.model;
    return 0;
}
