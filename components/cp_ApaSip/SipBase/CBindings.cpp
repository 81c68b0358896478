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

} // namespace

std::shared_ptr<CBindings::SBinding> CBindings::Add(const CString& rstrUser, const CString& rstrContactHost,
                                                    std::function<void()> renew)
{
    std::erase_if(m_vecpBindings, [](const auto& rpBinding) { return rpBinding.expired(); });
    const auto pBinding = std::make_shared<SBinding>(SBinding{rstrUser, rstrContactHost, std::move(renew)});
    m_vecpBindings.push_back(pBinding);
    return pBinding;
}

std::vector<std::shared_ptr<CBindings::SBinding>> CBindings::GetHeld() const
{
    std::vector<std::shared_ptr<SBinding>> vecpHeld;
    for (const std::weak_ptr<SBinding>& rpBinding : m_vecpBindings)
    {
        if (std::shared_ptr<SBinding> pBinding = rpBinding.lock())
        {
            vecpHeld.push_back(std::move(pBinding));
        }
    }
    return vecpHeld;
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

std::optional<CServerLocator::STarget> CBindings::FindFirst(const CSipPacket& rRequest) const
{
    const auto vecpGranted = GetGranted(rRequest.GetNextHopUri());
    if (vecpGranted.empty() || !rRequest.IsRequest() || rRequest.IsRequest(eSIP_METHOD_REGISTER))
    {
        return std::nullopt;
    }
    // Who is not registered himself goes with the others.
    const auto it = std::ranges::find(vecpGranted, GetSender(rRequest), &SBinding::m_strUser);
    return (it != vecpGranted.end() ? *it : vecpGranted.front())->m_stServer;
}

void CBindings::OnAnswered(const CSipPacket& rRequest)
{
    if (const auto first = FindFirst(rRequest); first && !first->IsSameServer(GetServer(rRequest)))
    {
        Gather(rRequest);
    }
}

} // namespace JxTech
