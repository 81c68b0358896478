#pragma once

#include "SipLease/CLease.h"
#include "SipSubscription/CBasicSubscriberCx.h"

namespace JxTech
{

// Keeps the subscription of one package alive.
class CSubscription final : public CLease
{
public:
    static constexpr uint32_t ms_uCANCEL_LIMIT_MS = 45000;

    CSubscription(CStorage& rStorage, std::unique_ptr<ISubscriberPackage> pPackage);

private:
    std::unique_ptr<CLeaseCx> CreateContext() override;
    void OnWaiting() override { m_pPackage->ReportUnknownState(); }
    void OnReleasedWhileWaiting() override {} // The next attempt is made all the same.
    uint32_t GetCancelLimitMs() const override { return ms_uCANCEL_LIMIT_MS; }

    CStorage& m_rStorage;
    const std::unique_ptr<ISubscriberPackage> m_pPackage;
};

} // namespace JxTech
