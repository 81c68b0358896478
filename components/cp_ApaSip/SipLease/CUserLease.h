#pragma once

#include "SipLease/CLease.h"

namespace JxTech
{

// A lease in the name of one user of the gateway, at a server that the operator has named. The settings are read and
// checked before every attempt.
class CUserLease : public CLease
{
public:
    struct SUserWords : SWords
    {
        const char* m_pszVerb;
        const char* m_pszServer;
    };

    // With the word that a URI has for each.
    static constexpr std::pair<ESipTransport, const char*> ms_aTRANSPORTS[] = {
        {eUDP, "udp"}, {eTCP, "tcp"}, {eTLS, "tls"}};

protected:
    // The identifier is the name of a line, or of a user of the unit.
    CUserLease(const SUserWords& rstWords, CStorage& rStorage, const CString& rstrId);

    virtual CFqdn GetServer() const = 0;
    // The host of From and To. Empty: that of the home domain's proxy.
    virtual CString GetDomainOverride() const { return m_rStorage.GetSipDomainName(); }
    // Null: it cannot be set up.
    virtual std::unique_ptr<CLeaseCx> OpenContext(CLeaseCx::SAddresses stAddresses) = 0;

    CStorage& m_rStorage;
    const CString m_strId;
    CFqdn m_server;
    ISipGatewayProvision::SRegistrationUser m_stUser;

private:
    std::unique_ptr<CLeaseCx> CreateContext() override;
    CString Describe() const override;
    bool HasNewSettings() const override;
    void ReloadSettings() override;
    void ReportFailure(SLeaseFailure stFailure) override;

    CString GetContactHost() const;
    bool CheckSettings(const CFqdn& rDomain);
    // The reason may hold one "%s" for the word.
    void Complain(EStatus eStatus, const char* pszReason, const char* pszWord);

    const SUserWords& m_rstUserWords;
    CFqdn m_localAddress;
    CString m_strContactHost;
};

} // namespace JxTech
