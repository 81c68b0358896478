#pragma once

#include "cp_Hoc/CSntpSynchronizer.h"
#include "cp_Hoc/IHocProvision.h"

namespace JxTech
{

class CDnsResolver;
class CHocService;

// Keeps one value of the host in force, from the source that the operator has chosen.
//
//     Stopped     hears nothing; the value stays, and is compared with at the next start
//     Automatic   follows what one network has learned
//     Static      follows the setting
class CHocSourceStateMachine
{
public:
    explicit CHocSourceStateMachine(CHocService& rService) : m_rService(rService) {}

    virtual void Start() { EnterSource(); }
    virtual void Stop() { m_eState = EState::eSTOPPED; }

    void EvConfigSourceChanged();
    void EvStaticValueChanged();
    void EvAutomaticValueChanged();
    void EvAutomaticValueChanged(const CString& rstrNetwork); // Counts only when the machine follows that network.

protected:
    ~CHocSourceStateMachine() = default;

    virtual IHocProvision::EConfigSource GetSource() const = 0;
    virtual void TakeAutomaticValue(const CString& rstrNetwork) = 0;
    virtual void TakeStaticValue() = 0;

    bool IsStarted() const { return m_eState != EState::eSTOPPED; }
    const IHocProvision& GetProvision() const;

    CHocService& m_rService;

private:
    enum class EState
    {
        eSTOPPED,
        eAUTOMATIC,
        eSTATIC
    };

    void EnterSource();
    CString GetAutomaticInterface() const;

    EState m_eState = EState::eSTOPPED;
};

// Of one address family. The route outlasts a stop.
class CHocDefaultRouterStateMachine final : public CHocSourceStateMachine
{
public:
    CHocDefaultRouterStateMachine(CHocService& rService, uint8_t uFamily)
        : CHocSourceStateMachine(rService), m_uFamily(uFamily)
    {
    }

    // The kernel drops a route with the address that led to it, and refuses one before that address is there.
    void RestoreRoute(const CString& rstrNewNetwork) const;

private:
    IHocProvision::EConfigSource GetSource() const override;
    void TakeAutomaticValue(const CString& rstrNetwork) override;
    void TakeStaticValue() override;
    void ApplyDefaultRouter(const CSocketAddr& rRouter);

    const uint8_t m_uFamily;
    CString m_strNetwork; // That has told the router; empty for a static one.
    CSocketAddr m_router;
};

// Also keeps the names that the DNS daemon knows by itself. The daemon runs while the machine does.
class CHocDnsStateMachine final : public CHocSourceStateMachine
{
public:
    CHocDnsStateMachine(CHocService& rService, CDnsResolver& rResolver)
        : CHocSourceStateMachine(rService), m_rResolver(rResolver)
    {
    }

    void Start() override;
    void Stop() override;
    void KeepDaemon(); // Starts it again when it has died.
    void EvHostNameChanged(const CString& rstrName);
    void EvDomainNameChanged(const CString& rstrName);

    CDnsResolver& GetHocDnsResolver() const { return m_rResolver; }

private:
    IHocProvision::EConfigSource GetSource() const override { return GetProvision().GetDnsServersConfigSource(); }
    void TakeAutomaticValue(const CString& rstrNetwork) override;
    void TakeStaticValue() override { ApplyDnsServers(GetProvision().GetStaticDnsServers()); }
    void ApplyDnsServers(const CVector<CSocketAddr>& rvecServers);

    CDnsResolver& m_rResolver;
};

class CHocDomainNameStateMachine final : public CHocSourceStateMachine
{
public:
    using CHocSourceStateMachine::CHocSourceStateMachine;

private:
    IHocProvision::EConfigSource GetSource() const override { return GetProvision().GetDomainNameConfigSource(); }
    void TakeAutomaticValue(const CString& rstrNetwork) override;
    void TakeStaticValue() override { ApplyDomainName(GetProvision().GetStaticDomainName()); }
    void ApplyDomainName(const CString& rstrName);

    CString m_strDomainName;
};

// Also applies the time zone and the periods.
class CHocSntpStateMachine final : public CHocSourceStateMachine
{
public:
    using CHocSourceStateMachine::CHocSourceStateMachine;

    void Start() override;
    void Stop() override;
    void RestartSntpSynchronization();

    const CFqdn& GetCurrentRemoteServer() const { return m_server; }

private:
    IHocProvision::EConfigSource GetSource() const override { return GetProvision().GetSntpConfigSource(); }
    void TakeAutomaticValue(const CString& rstrNetwork) override;
    void TakeStaticValue() override { ApplySntpServer(GetProvision().GetStaticSntpServer()); }
    void ApplySntpServer(const CFqdn& rServer);
    void ConfigureSntpSynchronizer();

    CSntpSynchronizer m_synchronizer;
    CFqdn m_server;
};

} // namespace JxTech
