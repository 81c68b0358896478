#pragma once

#include "SipCoreSvc/CSipServerLocationSvc.h"

namespace JxTech
{

// The registrations of a gateway, and the server that has last granted each. That server knows the user, and perhaps no
// other one of its name does: the gateway's other requests to that name try it first.
//
// REGISTER itself goes where the DNS says. As soon as one registration is with another server, or a request had to go
// to one, the others follow. What the servers answer to other requests also tells when to register sooner than planned.
//
// On the core thread. The requests share it, as they may outlive the gateway.
class CBindings final : public ISipFirstServer
{
public:
    struct SBinding
    {
        CString m_strUser;
        CString m_strContactHost;
        std::function<void()> m_renew;
        CHostPort m_name{}; // These two tell who has granted it.
        CServerLocator::STarget m_stServer{};
    };

    // It is held as long as the registration lasts. The function registers anew, soon: not each time that it is called.
    std::shared_ptr<SBinding> Add(const CString& rstrUser, const CString& rstrContactHost, std::function<void()> renew);
    // Two phones with the same number share what the server has.
    bool IsShared(const SBinding& rstBinding) const;
    void OnGranted(SBinding& rstBinding, const CSipPacket& rRegister);

    // For a registration that has failed, to be held until it is tried again: the function is called when a server of
    // that name answers anything, but not the one that has refused it.
    std::shared_ptr<void> Await(const CHostPort& rName, bool bRefused, std::function<void()> onAnswered);
    void OnRefused(const CSipPacket& rRegister);

    // A server that has lost its registrations, as in a restart, answers 403. A call to a barred number is answered so,
    // too: only the caller registers anew. All do when the keep-alive is forbidden, and was not the last time.
    void OnCallForbidden(const CSipPacket& rInvite);
    void OnKeptAlive(const CSipPacket& rOptions, bool bForbidden);

    // Somebody who is registered or about to be; empty: nobody.
    CString GetUser() const;

    std::optional<CServerLocator::STarget> FindFirst(const CSipPacket& rRequest) const override;
    void OnAnswered(const CSipPacket& rRequest) override;

private:
    struct SWaiting
    {
        CHostPort m_name;
        CServerLocator::STarget m_stRefuser;
        std::function<void()> m_onAnswered;
    };

    std::vector<std::shared_ptr<SBinding>> GetHeld() const;
    // By a server of this name.
    std::vector<std::shared_ptr<SBinding>> GetGranted(const CSipUri& rNextHop) const;
    // By the very server to whom it has gone.
    std::vector<std::shared_ptr<SBinding>> GetGrantedByPeer(const CSipPacket& rRequest) const;
    // Who is with another server than the one that has answered registers anew.
    void Gather(const CSipPacket& rAnswered) const;

    std::vector<std::weak_ptr<SBinding>> m_vecpBindings;
    std::vector<std::weak_ptr<SWaiting>> m_vecpWaiting;
    CServerLocator::STarget m_stRefuser{}; // Of the last registration that was refused.
    bool m_bWelcome = false;               // By the last answer to a keep-alive.
};

} // namespace JxTech
