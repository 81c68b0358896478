#pragma once

#include "Services/CVornService.h"
#include "cp_Ntc/CNtcProvisionSupplier.h"

namespace JxTech
{

// "Ntc": caps the rate at which the unit sends on each Ethernet link, by a queueing discipline of the kernel.
class CNtcService final : public CVornService
{
public:
    JxResult Initialize(CVornComponent* pComponent);

    JxResult SetEgressBandwidthLimit(const CString& rstrLink, int32_t nRate); // 0: no limit.

private:
    void OnServiceStarting() override;
    void StartServiceA() override;
    void StopServiceA() override;
    void OnServiceStopped() override { m_pProvision.reset(); }

    std::unique_ptr<CNtcProvisionSupplier> m_pProvision;
    CVector<CString> m_vecLinks;
};

} // namespace JxTech
