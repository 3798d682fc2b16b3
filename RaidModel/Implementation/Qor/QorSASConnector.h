// One lane of a connector of a controller.
#pragma once

#include "Command/Qor/common/rir_types.h"
#include "RaidModel/Interface/SASConnector.h"

// Offers one connector lane through the SASConnector interface. The constructor sets its values,
// and kClass ties it to the base class for checks of the type by name.
class QorSASConnector : public SASConnector {
public:
    static constexpr ClassInfo kClass{"QorSASConnector", "SASConnector", &SASConnector::kClass};
    const ClassInfo& classInfo() const override { return kClass; }

    QorSASConnector(const rir_dev_info_struct* device, const rir_connector_info_struct* connector,
                    const _CONNECTOR_VANTIX_INFO_STRUCT* modes);
    ~QorSASConnector() override;
};
