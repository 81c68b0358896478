#pragma once

#include "SipLease/CUserLease.h"

namespace JxTech
{

// Keeps one user of a gateway registered, and tells the gateway's observers of every step.
class CRegistration final : public CUserLease
{
public:
    static const SUserWords ms_stWORDS;

    CRegistration(CStorage& rStorage, const CString& rstrId) : CUserLease(ms_stWORDS, rStorage, rstrId) {}

private:
    CFqdn GetServer() const override { return m_rStorage.GetRegistrarHost(); }
    CString GetDomainOverride() const override;
    uint32_t GetMaxDelayMs() const override { return m_rStorage.GetRegistrationDelayValueS() * 1000; }
    std::unique_ptr<CLeaseCx> OpenContext(CLeaseCx::SAddresses stAddresses) override;
    void Publish(EStatus eStatus) override;
    void RetryEarly();

    std::shared_ptr<void> m_pWaiting; // For a server that answers somebody else.
    CCoreTimer m_noEarlyRetry{[] {}};
};

} // namespace JxTech
