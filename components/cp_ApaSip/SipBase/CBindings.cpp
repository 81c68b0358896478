#include "SipBase/CBindings.h"

#include "SipBase/SipText.h"

#include <algorithm>

namespace JxTech
{

namespace
{

CString GetSender(const CSipPacket& rRequest)
{
    const CSipHeader* const pFrom = rRequest.GetHeaderList().Get(eHDR_FROM);
    const CSipUri* const pUri = pFrom != nullptr ? pFrom->GetNameAddr().GetSipUri() : nullptr;
    return pUri != nullptr ? CString(pUri->GetUser()) : CString();
}

// Who is not registered himself goes with the others.
std::shared_ptr<CBindings::SBinding> FindUser(const std::vector<std::shared_ptr<CBindings::SBinding>>& rvecpBindings,
                                              const CSipPacket& rRequest)
{
    const auto it = std::ranges::find(rvecpBindings, GetSender(rRequest), &CBindings::SBinding::m_strUser);
    return it != rvecpBindings.end() ? *it : rvecpBindings.front();
}

// Where it has gone.
CServerLocator::STarget GetServer(const CSipPacket& rRequest)
{
    return {rRequest.GetPeerAddr(), rRequest.GetTransport()};
}

bool IsSameName(const CHostPort& rA, const CHostPort& rB)
{
    return CHostPort(rA.GetHost(), OrDefaultSipPort(rA.GetPort(), false)) ==
           CHostPort(rB.GetHost(), OrDefaultSipPort(rB.GetPort(), false));
}

template <typename T>
std::shared_ptr<T> Keep(std::vector<std::weak_ptr<T>>& rvecp, T stNew)
{
    std::erase_if(rvecp, [](const std::weak_ptr<T>& rp) { return rp.expired(); });
    const auto pNew = std::make_shared<T>(std::move(stNew));
    rvecp.push_back(pNew);
    return pNew;
}

template <typename T>
std::vector<std::shared_ptr<T>> LockAll(const std::vector<std::weak_ptr<T>>& rvecp)
{
    std::vector<std::shared_ptr<T>> vecpHeld;
    for (const std::weak_ptr<T>& rp : rvecp)
    {
        if (std::shared_ptr<T> p = rp.lock())
        {
            vecpHeld.push_back(std::move(p));
        }
    }
    return vecpHeld;
}

} // namespace

std::shared_ptr<CBindings::SBinding> CBindings::Add(const CString& rstrUser, const CString& rstrContactHost,
                                                    std::function<void()> renew)
{
    return Keep(m_vecpBindings, SBinding{rstrUser, rstrContactHost, std::move(renew)});
}

std::shared_ptr<void> CBindings::Await(const CHostPort& rName, bool bRefused, std::function<void()> onAnswered)
{
    return Keep(m_vecpWaiting,
                SWaiting{rName, bRefused ? m_stRefuser : CServerLocator::STarget{}, std::move(onAnswered)});
}

void CBindings::OnRefused(const CSipPacket& rRegister)
{
    m_stRefuser = GetServer(rRegister);
}

std::vector<std::shared_ptr<CBindings::SBinding>> CBindings::GetHeld() const
{
    return LockAll(m_vecpBindings);
}

std::vector<std::shared_ptr<CBindings::SBinding>> CBindings::GetGranted(const CSipUri& rNextHop) const
{
    std::vector<std::shared_ptr<SBinding>> vecpGranted = GetHeld();
    const CToken* const ptokMaddr = rNextHop.GetParam("maddr");
    const bool bNumeric = ptokMaddr != nullptr && IsAnIpAddress(*ptokMaddr);
    std::erase_if(vecpGranted, [&](const std::shared_ptr<SBinding>& rpBinding) {
        return bNumeric || !rpBinding->m_stServer.m_address.IsValidAddress() ||
               !IsSameName(rpBinding->m_name, rNextHop.GetHostPort());
    });
    return vecpGranted;
}

bool CBindings::IsShared(const SBinding& rstBinding) const
{
    return std::ranges::any_of(GetHeld(), [&](const std::shared_ptr<SBinding>& rpOther) {
        return rpOther.get() != &rstBinding && rpOther->m_strUser == rstBinding.m_strUser &&
               rpOther->m_strContactHost == rstBinding.m_strContactHost;
    });
}

CString CBindings::GetUser() const
{
    const auto vecpHeld = GetHeld();
    return vecpHeld.empty() ? CString() : vecpHeld.front()->m_strUser;
}

void CBindings::OnGranted(SBinding& rstBinding, const CSipPacket& rRegister)
{
    rstBinding.m_name = rRegister.GetNextHopUri().GetHostPort();
    if (!std::exchange(rstBinding.m_stServer, GetServer(rRegister)).IsSameServer(GetServer(rRegister)))
    {
        Gather(rRegister);
    }
}

void CBindings::Gather(const CSipPacket& rAnswered) const
{
    for (const std::shared_ptr<SBinding>& rpBinding : GetGranted(rAnswered.GetNextHopUri()))
    {
        if (!rpBinding->m_stServer.IsSameServer(GetServer(rAnswered)))
        {
            rpBinding->m_renew();
        }
    }
}

std::vector<std::shared_ptr<CBindings::SBinding>> CBindings::GetGrantedByPeer(const CSipPacket& rRequest) const
{
    std::vector<std::shared_ptr<SBinding>> vecpGranted = GetHeld();
    std::erase_if(vecpGranted, [&](const std::shared_ptr<SBinding>& rpBinding) {
        return !rpBinding->m_stServer.IsSameServer(GetServer(rRequest));
    });
    return vecpGranted;
}

void CBindings::OnCallForbidden(const CSipPacket& rInvite)
{
    if (const auto vecpGranted = GetGrantedByPeer(rInvite); !vecpGranted.empty())
    {
        FindUser(vecpGranted, rInvite)->m_renew();
    }
}

void CBindings::OnKeptAlive(const CSipPacket& rOptions, bool bForbidden)
{
    const auto vecpGranted = GetGrantedByPeer(rOptions);
    if (!vecpGranted.empty() && std::exchange(m_bWelcome, !bForbidden) && bForbidden)
    {
        for (const std::shared_ptr<SBinding>& rpBinding : vecpGranted)
        {
            rpBinding->m_renew();
        }
    }
}

std::optional<CServerLocator::STarget> CBindings::FindFirst(const CSipPacket& rRequest) const
{
    const auto vecpGranted = GetGranted(rRequest.GetNextHopUri());
    if (vecpGranted.empty() || !rRequest.IsRequest() || rRequest.IsRequest(eSIP_METHOD_REGISTER))
    {
        return std::nullopt;
    }
    return FindUser(vecpGranted, rRequest)->m_stServer;
}

void CBindings::OnAnswered(const CSipPacket& rRequest)
{
    for (const std::shared_ptr<SWaiting>& rpWaiting : LockAll(m_vecpWaiting))
    {
        if (rRequest.IsRequest() && IsSameName(rpWaiting->m_name, rRequest.GetNextHopUri().GetHostPort()) &&
            !rpWaiting->m_stRefuser.IsSameServer(GetServer(rRequest)))
        {
            rpWaiting->m_onAnswered();
        }
    }
    if (const auto first = FindFirst(rRequest); first && !first->IsSameServer(GetServer(rRequest)))
    {
        Gather(rRequest);
    }
}

} // namespace JxTech
