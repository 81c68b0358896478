#pragma once

#include "SipCoreSvc/CSipServerLocationSvc.h"

namespace JxTech
{

// The registrations of a gateway, and the server that has last granted each. He knows the user, and perhaps no other
// server of his name does: the gateway's other requests to that name try him first.
//
// REGISTER itself goes where the DNS says. As soon as one registration is with another server, or a request had to go
// to one, the others follow.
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

    // It is held as long as the registration lasts. The function registers anew.
    std::shared_ptr<SBinding> Add(const CString& rstrUser, const CString& rstrContactHost, std::function<void()> renew);
    // Two phones with the same number share what the server has.
    bool IsShared(const SBinding& rstBinding) const;
    void OnGranted(SBinding& rstBinding, const CSipPacket& rRegister);

    // Somebody who is registered or about to be; empty: nobody.
    CString GetUser() const;

    std::optional<CServerLocator::STarget> FindFirst(const CSipPacket& rRequest) const override;
    void OnAnswered(const CSipPacket& rRequest) override;

private:
    std::vector<std::shared_ptr<SBinding>> GetHeld() const;
    // By a server of this name.
    std::vector<std::shared_ptr<SBinding>> GetGranted(const CSipUri& rNextHop) const;
    // Who is with another server than the one that has answered registers anew.
    void Gather(const CSipPacket& rAnswered) const;

    std::vector<std::weak_ptr<SBinding>> m_vecpBindings;
};

} // namespace JxTech
