// A logical drive whose data the controller keeps in its preserved cache.
#pragma once

#include "Command/Qor/common/rir_types.h"
#include "RaidModel/Interface/Array.h"

class QorAdapter;

class QorPreservedLogicalDrive : public PreservedLogicalDrive {
public:
    static constexpr ClassInfo kClass{"QorPreservedLogicalDrive", "QorPreservedLogicalDrive", &PreservedLogicalDrive::kClass};
    const ClassInfo& classInfo() const override { return kClass; }

    QorPreservedLogicalDrive(const _RIR_PRESERVED_CACHE_INFO_ENTRIES_V1& entry, QorAdapter* adapter);
    ~QorPreservedLogicalDrive() override;

    Ret clearPreservedLogicalDriveCache() override;

private:
    // Not owned: the destructor does not delete it. The adapter must live as long as this object,
    // since clearing the cache reads its handle.
    QorAdapter* qorAdapter;
};
