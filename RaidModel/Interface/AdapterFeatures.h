// What one controller is capable of: a number for each named capability, 0 for "cannot".
#pragma once

#include <array>

#include "RaidModel/Interface/RaidObject.h"
#include "storlib/util/Features.h"

class AdapterFeatures : public RaidObject {
public:
    static constexpr ClassInfo kClass{"AdapterFeatures", "AdapterFeatures", &RaidObject::kClass};
    const ClassInfo& classInfo() const override { return kClass; }

    AdapterFeatures();
    AdapterFeatures(const AdapterFeatures& other);
    ~AdapterFeatures() override;
    void writeTo(Writer* writer) const override { Serializable::writeTo(writer); } // without type and address
    void describe(Attributes& visit) override;
    virtual void setFeature(FeatureEnum feature, int value);
    virtual int getFeature(FeatureEnum feature) const;
    virtual void setAll(int value);
    virtual void initFromXML(XmlAttributeList_C& list);

private:
    std::array<std::int32_t, featMaxIndex> values{};
};
