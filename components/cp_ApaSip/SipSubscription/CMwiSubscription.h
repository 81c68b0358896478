#pragma once

#include "SipLease/CUserLease.h"

namespace JxTech
{

// Keeps one endpoint subscribed for waiting messages, and tells the gateway's observer of every step.
class CMwiSubscription final : public CUserLease
{
public:
    static const SUserWords ms_stWORDS;

    CMwiSubscription(CStorage& rStorage, const CString& rstrEndpoint) : CUserLease(ms_stWORDS, rStorage, rstrEndpoint)
    {
    }

private:
    CFqdn GetServer() const override { return m_rStorage.GetMwiNotifierHost(); }
    std::unique_ptr<CLeaseCx> OpenContext(CLeaseCx::SAddresses stAddresses) override;
    void Publish(EStatus eStatus) override;
};

} // namespace JxTech
