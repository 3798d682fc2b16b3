// A SAS PHY of a controller or of one of its drives.
#pragma once

#include "Command/Qor/common/rir_types.h"
#include "RaidModel/Interface/SASPhy.h"

class QorSASPhy : public SASPhy {
public:
    static constexpr ClassInfo kClass{"QorSASPhy", "SASPhy", &SASPhy::kClass};
    const ClassInfo& classInfo() const override { return kClass; }

    explicit QorSASPhy(const _RIR_SAS_PHY_ENTITY* info);    // of a controller
    explicit QorSASPhy(const _RIR_SAS_DISK_PHY_INFO* info); // of a drive
    ~QorSASPhy() override;

    void updateSASPhyErrorLogs(const _RIR_SAS_PHY_ENTITY* info);
    Ret getPhySASDfeInfo(_DFE_RESP_STRUCT& response) override;
};
