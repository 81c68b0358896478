#pragma once

#include "Config/CVornProvisionSupplier.h"
#include "GeneratedDefs/Ntc.h"

namespace JxTech
{

class CNtcService;

// The group "Ntc": a row for each Ethernet link.
class CNtcProvisionSupplier final : public CVornProvisionSupplier
{
public:
    explicit CNtcProvisionSupplier(CNtcService& rService) : m_rService(rService) {}

    int32_t GetEgressLimit(const CString& rstrLink) const; // 0: none.
    void UpdateLinks(const CVector<CString>& rvecLinks);   // Links that stay keep their limits.

private:
    void InitializeObjects() override { Add(m_links); }
    void ApplyColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16 uColumnar, const CMixValue& rOld,
                       const CMixValue& rNew, CVornConfigRequestInfo& rReply, bool bRegistering,
                       bool bInitializing) override;

    CNtcService& m_rService;
    CMixOwnerTable_Ntc_LinkBandwidthControl m_links;
};

} // namespace JxTech
