// The list of enclosure models, by the product identifications under which they were built.
#include "RaidModel/Interface/EnclosureModels.h"

#include <string_view>

std::uint32_t oemEnclosureModel(const char* vendor, const char* product) {
    if (std::string_view(vendor) != "ZUV") return 0;
    static constexpr struct {
        std::uint32_t model;
        std::string_view product;
    } kModels[] = {
#define ENCLOSURE_MODEL(model, product) {model, product},
#include "RaidModel/Interface/EnclosureModels.inc"
#undef ENCLOSURE_MODEL
    };
    for (const auto& row : kModels)
        if (row.product == product) return row.model;
    return 0;
}
