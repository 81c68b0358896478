#pragma once

#include "SipLease/CUserLease.h"

namespace JxTech
{

// Keeps one user of a gateway registered, and tells the gateway's observers of every step.
class CRegistration final : public CUserLease
{
public:
    static const SUserWords ms_stWORDS;

    CRegistration(CStorage& rStorage, const CString& rstrId);
    ~CRegistration() override;

private:
    CFqdn GetServer() const override { return m_rStorage.GetRegistrarHost(); }
    CString GetDomainOverride() const override;
    uint32_t GetMaxDelayMs() const override { return m_rStorage.GetRegistrationDelayValueS() * 1000; }
    std::unique_ptr<CLeaseCx> OpenContext(CLeaseCx::SAddresses stAddresses) override;
    void Publish(EStatus eStatus) override;
    void OnNews(CServerChooser::ENews eNews);

    CServerChooser::SPhone& m_rstPhone;
    EStatus m_eStatus = EStatus::eCREATED;
    bool m_bLeaves = false; // Its server, once another one has answered.
};

} // namespace JxTech
