#include "SipBase/CServerChooser.h"

#include "SipBase/SipText.h"

#include <algorithm>

namespace JxTech
{

namespace
{

constexpr uint64_t uFAILURE_MS = 300'000;
constexpr uint64_t uTURN_MS = 1000; // So far apart the phones register anew.
// A name may lead elsewhere at each look-up.
constexpr uint64_t uFRESH_MS = 10'000;
constexpr size_t uMAX_KEPT_ALIVE = 16;

// A caller who hides his number is still known to his server.
CString GetSender(const CSipPacket& rRequest)
{
    for (const ESipHeaderType eType : {eHDR_P_ASSERTED_IDENTITY, eHDR_P_PREFERRED_IDENTITY, eHDR_FROM})
    {
        const CSipHeader* const pHeader = rRequest.GetHeaderList().Get(eType);
        if (const CSipUri* const pUri = pHeader != nullptr ? pHeader->GetNameAddr().GetSipUri() : nullptr)
        {
            return CString(pUri->GetUser());
        }
    }
    return {};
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

// Targets for other transports say nothing of it.
bool IsAmong(const std::vector<CServerLocator::STarget>& rvecstTargets, const CServerLocator::STarget& rstServer)
{
    return std::ranges::count(rvecstTargets, rstServer) != 0 ||
           std::ranges::count(rvecstTargets, rstServer.m_eTransport, &CServerLocator::STarget::m_eTransport) == 0;
}

} // namespace

// Phones

CServerChooser::SPhone& CServerChooser::AddPhone(std::function<void(ENews)> onNews)
{
    return m_lststPhones.emplace_back(std::move(onNews));
}

void CServerChooser::RemovePhone(const SPhone& rstPhone)
{
    std::erase_if(m_lststPhones, [&](const SPhone& rst) { return &rst == &rstPhone; });
}

bool CServerChooser::Leave(SPhone& rstPhone)
{
    rstPhone.m_stServer = {};
    const CString strContactHost = std::exchange(rstPhone.m_strContactHost, {});
    return std::ranges::none_of(m_lststPhones, [&](const SPhone& rst) {
        return rst.m_strUser == rstPhone.m_strUser && rst.m_strContactHost == strContactHost;
    });
}

CString CServerChooser::GetUser() const
{
    const auto it = std::ranges::find_if(m_lststPhones, &SPhone::HasServer);
    return it != m_lststPhones.end() ? it->m_strUser : CString();
}

const CServerChooser::SPhone* CServerChooser::FindPhone(const CSipPacket& rRequest,
                                                        const std::function<bool(const SPhone&)>& isWanted) const
{
    auto it = std::ranges::find_if(m_lststPhones, [&, strSender = GetSender(rRequest)](const SPhone& rst) {
        return rst.m_strUser == strSender && isWanted(rst);
    });
    it = it != m_lststPhones.end() ? it : std::ranges::find_if(m_lststPhones, isWanted);
    return it != m_lststPhones.end() ? &*it : nullptr;
}

bool CServerChooser::HasPhones(const CHostPort& rName) const
{
    return std::ranges::any_of(m_lststPhones, [&](const SPhone& rst) {
        return !rst.m_strContactHost.IsEmpty() && (rst.m_name.GetHost().IsEmpty() || IsSameName(rst.m_name, rName));
    });
}

void CServerChooser::Tell(ENews eNews, const std::function<bool(SPhone&)>& isConcerned)
{
    for (SPhone& rst : m_lststPhones)
    {
        if (isConcerned(rst))
        {
            rst.m_onNews(eNews);
        }
    }
}

void CServerChooser::ReturnAll()
{
    uint64_t uDelayMs = 0;
    for (SPhone& rst : m_lststPhones)
    {
        if (rst.HasServer())
        {
            rst.m_turn.Start(uDelayMs);
            uDelayMs += uTURN_MS;
        }
    }
}

// Servers

std::list<CServerChooser::SFailure>::iterator CServerChooser::FindFailure(const STarget& rstServer)
{
    std::erase_if(m_lststFailures, [](const SFailure& rst) { return !rst.m_end.IsRunning(); });
    return std::ranges::find(m_lststFailures, rstServer, &SFailure::m_stServer);
}

size_t CServerChooser::GetRank(const STarget& rstServer)
{
    const auto it = FindFailure(rstServer);
    return it != m_lststFailures.end() ? 1 + std::distance(m_lststFailures.begin(), it) : 0;
}

bool CServerChooser::IsSilent(const STarget& rstServer)
{
    const auto it = FindFailure(rstServer);
    return it != m_lststFailures.end() && it->m_bSilent;
}

bool CServerChooser::IsUsualSilence(const CSipPacket& rRequest)
{
    if (!rRequest.IsRequest(eSIP_METHOD_OPTIONS))
    {
        return rRequest.IsRequest(eSIP_METHOD_SUBSCRIBE);
    }
    // Phones leave their server once for it: it may have ceased to answer no more than these.
    const STarget stServer = GetServer(rRequest);
    const bool bHasPhones = std::ranges::count(m_lststPhones, stServer, &SPhone::m_stServer) != 0;
    return (bHasPhones ? std::erase(m_vecstKeptAlive, stServer) : std::ranges::count(m_vecstKeptAlive, stServer)) == 0;
}

void CServerChooser::OnFailed(const CSipPacket& rRequest, bool bSilent)
{
    const STarget stServer = GetServer(rRequest);
    if (rRequest.IsNextHopOfPeer() || !stServer.m_address.IsValidAddress() || (bSilent && IsUsualSilence(rRequest)))
    {
        return;
    }
    if (!bSilent)
    {
        OnAnswered(rRequest);
    }
    std::erase_if(m_lststFailures, [&](const SFailure& rst) { return rst.m_stServer == stServer; });
    m_lststFailures.emplace_back(stServer, bSilent).m_end.Start(uFAILURE_MS);
    m_return.Start(uFAILURE_MS);
    for (SPhone& rst : m_lststPhones)
    {
        // Its own server stays noted while the others keep silent, too.
        if (bSilent && rst.m_strUser == GetSender(rRequest) && !(rst.HasServer() && rst.m_stUnheard == rst.m_stServer))
        {
            rst.m_stUnheard = stServer;
        }
    }
    // An attempt to register goes on by itself.
    const SPhone* const pSender = FindPhone(rRequest, &SPhone::HasServer);
    if (pSender != nullptr && pSender->m_stServer == stServer && !rRequest.IsRequest(eSIP_METHOD_REGISTER))
    {
        pSender->m_onNews(bSilent ? eLEFT : eIN_TROUBLE);
    }
}

void CServerChooser::OnAnswered(const CSipPacket& rRequest)
{
    if (const auto it = FindFailure(GetServer(rRequest)); it != m_lststFailures.end())
    {
        it->m_bSilent = false;
    }
    Tell(eANSWERED, [](const SPhone&) { return true; });
}

void CServerChooser::OnGranted(SPhone& rstPhone, const CSipPacket& rRegister)
{
    const STarget stServer = GetServer(rRegister);
    const bool bMoved = rstPhone.HasServer() && !(rstPhone.m_stServer == stServer) && GetRank(rstPhone.m_stServer) == 0;
    rstPhone.m_uFreshMs = bMoved ? std::min(2 * rstPhone.m_uFreshMs, uFAILURE_MS) : uFRESH_MS;
    rstPhone.m_fresh.Start(rstPhone.m_uFreshMs);
    rstPhone.m_name = rRegister.GetNextHopUri().GetHostPort();
    rstPhone.m_stServer = stServer;
    rstPhone.m_uGrant = ++m_uGrants;
    m_lststPhones.splice(m_lststPhones.end(), m_lststPhones,
                         std::ranges::find(m_lststPhones, &rstPhone, [](const SPhone& rst) { return &rst; }));

    // A server that is back may have been started anew, and so may the router in front of the unit. But where it has
    // taken others meanwhile, it only drops what is too much at once.
    if (std::exchange(rstPhone.m_stUnheard, {}) == stServer)
    {
        Tell(eFORGOTTEN,
             [&](const SPhone& rst) { return rst.m_stServer == stServer && rst.m_uGrant <= rstPhone.m_uGrantBefore; });
    }
    // The others follow. But from one that only refuses to another they might chase each other.
    const bool bGood = GetRank(stServer) == 0;
    Tell(eUNKNOWN, [&](const SPhone& rst) {
        return !(rst.m_stServer == stServer) && std::ranges::count(rst.m_vecstRefusers, stServer) == 0 &&
               (bGood ? GetRank(rst.m_stServer) != 0 : IsSilent(rst.m_stServer));
    });
}

void CServerChooser::OnRefused(SPhone& rstPhone, const CSipPacket& rRegister, uint16_t uStatus)
{
    const STarget stServer = GetServer(rRegister);
    rstPhone.m_name = rRegister.GetNextHopUri().GetHostPort();
    if (uStatus / 100 != 5)
    {
        rstPhone.m_vecstRefusers.push_back(stServer);
        rstPhone.m_stServer = rstPhone.m_stServer == stServer ? STarget{} : rstPhone.m_stServer;
    }
    if (uStatus != 401 && uStatus != 407)
    {
        OnFailed(rRegister, false);
    }
}

void CServerChooser::OnCallRefused(const CSipPacket& rInvite, uint16_t uStatus)
{
    if (uStatus == 500 || uStatus == 503) // The others speak of the called party.
    {
        OnFailed(rInvite, false);
        return;
    }
    const bool bHelps = uStatus == 403 && RegisterAnew(rInvite);
    if (bHelps || uStatus == 486 || uStatus == 487) // The called party is busy, or the caller has hung up.
    {
        return;
    }
    // Or it is a standby, which takes phones at best: whoever has failed gets another chance.
    const STarget stServer = GetServer(rInvite);
    if (std::erase_if(m_lststFailures, [&](const SFailure& rst) { return !(rst.m_stServer == stServer); }) != 0)
    {
        Tell(eUNKNOWN, [&](const SPhone& rst) { return rst.m_stServer == stServer; });
    }
}

bool CServerChooser::RegisterAnew(const CSipPacket& rForbidden)
{
    // Somebody else registers only for a caller who has no phone here: a PBX has many numbers.
    const CString strSender = GetSender(rForbidden);
    const bool bOwn = std::ranges::count(m_lststPhones, strSender, &SPhone::m_strUser) != 0;
    const SPhone* const pOther = FindPhone(rForbidden, &SPhone::HasServer);
    const STarget stServer = GetServer(rForbidden);
    const bool bRegistrar = std::ranges::count(m_lststPhones, stServer, &SPhone::m_stServer) != 0;
    bool bHelps = false;
    for (SPhone& rst : m_lststPhones)
    {
        // Over another transport it may have met a server that never knew the phone.
        const bool bKnown = !rst.HasServer() || rst.m_stServer.m_eTransport == stServer.m_eTransport ||
                            rst.m_stServer.IsSameServer(stServer);
        if (bKnown && (bOwn ? rst.m_strUser == strSender : pOther == nullptr || pOther == &rst))
        {
            // Where the registrar has another name than the proxy, it need not be asked at all.
            const bool bOther = !bRegistrar && !rst.m_name.GetHost().IsEmpty() &&
                                !IsSameName(rst.m_name, rForbidden.GetNextHopUri().GetHostPort());
            const bool bSilent = rst.m_stUnheard.m_address.IsValidAddress();
            const bool bAsked = bOther || (bSilent ? rst.m_stUnheard : rst.m_stServer).IsSameServer(stServer) ||
                                std::ranges::count(rst.m_vecstRefusers, stServer) != 0;
            rst.m_onNews(bAsked ? eFORGOTTEN : eUNKNOWN);
            // A server that has taken it anew since it last said so means the call.
            const bool bMeant = rst.m_stServer == stServer && std::exchange(rst.m_uForbidden, m_uGrants) < rst.m_uGrant;
            bHelps |= !bOther && !bMeant && !rst.m_strContactHost.IsEmpty();
        }
    }
    return bHelps;
}

void CServerChooser::OnKeptAlive(const CSipPacket& rOptions, bool bForbidden)
{
    const STarget stServer = GetServer(rOptions);
    std::erase(m_vecstKeptAlive, stServer);
    m_vecstKeptAlive.push_back(stServer);
    if (m_vecstKeptAlive.size() > uMAX_KEPT_ALIVE)
    {
        m_vecstKeptAlive.erase(m_vecstKeptAlive.begin());
    }
    Tell(eFORGOTTEN, [&](SPhone& rst) {
        return rst.m_stServer == stServer && std::exchange(rst.m_bWelcome, !bForbidden) && bForbidden;
    });
}

// The order

void CServerChooser::Sort(std::vector<STarget>& rvecstTargets, const STarget& rstFirst, bool bOnlySilent)
{
    const std::vector<STarget> vecstGiven = rvecstTargets;
    std::ranges::stable_sort(rvecstTargets, {}, [&](const STarget& rst) {
        return std::pair(std::ranges::find(vecstGiven, rst.m_eTransport, &STarget::m_eTransport),
                         (bOnlySilent || rst.IsSameServer(rstFirst)) && !IsSilent(rst) ? 0 : 1 + GetRank(rst));
    });
}

// The provider has moved, and his old address may be a stranger's. But who is all that is left still serves.
bool CServerChooser::IsLeft(const SPhone& rstPhone, const CHostPort& rName, const std::vector<STarget>& rvecstFound)
{
    return rstPhone.HasServer() && rstPhone.m_name == rName && !rstPhone.m_fresh.IsRunning() &&
           !IsAmong(rvecstFound, rstPhone.m_stServer) &&
           std::ranges::any_of(rvecstFound, [&](const STarget& rst) { return GetRank(rst) == 0; });
}

bool CServerChooser::Arrange(const CSipPacket& rRequest, const std::vector<STarget>& rvecstFound,
                             std::vector<STarget>& rvecstTargets)
{
    const CString strSender = GetSender(rRequest);
    for (SPhone& rst : m_lststPhones)
    {
        if (rst.m_strUser == strSender && !rst.m_stUnheard.m_address.IsValidAddress())
        {
            rst.m_uGrantBefore = m_uGrants;
        }
    }
    const bool bRegisters = rRequest.IsRequest(eSIP_METHOD_REGISTER);
    if (bRegisters && rvecstFound.empty())
    {
        return true; // The attempt has its order, and what it was granted is given back where it was.
    }
    // The penalty box may have left only one that has failed, and for longer than all others.
    if (std::ranges::none_of(rvecstTargets, [&](const STarget& rst) { return GetRank(rst) == 0; }))
    {
        std::ranges::copy_if(rvecstFound, std::back_inserter(rvecstTargets),
                             [&](const STarget& rst) { return !IsAmong(rvecstTargets, rst); });
    }
    const CToken* const ptokMaddr = rRequest.GetNextHopUri().GetParam("maddr");
    const bool bNumeric = ptokMaddr != nullptr && IsAnIpAddress(*ptokMaddr);
    const CHostPort name = bNumeric ? CHostPort() : rRequest.GetNextHopUri().GetHostPort();
    Tell(eLEFT, [&](const SPhone& rst) { return IsLeft(rst, name, rvecstFound); });

    const SPhone* const pSender =
        FindPhone(rRequest, [&](const SPhone& rst) { return rst.HasServer() && IsSameName(rst.m_name, name); });
    if (pSender == nullptr || bRegisters)
    {
        // Its registrar may be one of them, under a name of its own. Where nobody registers, a standby may refuse all
        // calls: it gets none as long as the first one answers.
        const SPhone* const pNear = FindPhone(
            rRequest, [&](const SPhone& rst) { return std::ranges::count(rvecstTargets, rst.m_stServer) != 0; });
        Sort(rvecstTargets, pNear != nullptr && !bRegisters ? pNear->m_stServer : STarget{},
             pNear == nullptr && !HasPhones(name));
        if (pSender != nullptr && !IsAmong(rvecstFound, pSender->m_stServer))
        {
            rvecstTargets.push_back(pSender->m_stServer);
        }
        return true;
    }
    const STarget& rstServer = pSender->m_stServer;
    const bool bLost = IsLeft(*pSender, name, rvecstFound) || IsSilent(rstServer);
    if (!bLost && !IsAmong(rvecstFound, rstServer))
    {
        rvecstTargets.push_back(rstServer);
    }
    Sort(rvecstTargets, rstServer);
    if (bLost || !IsAmong(rvecstTargets, rstServer))
    {
        pSender->m_onNews(eLEFT);
        return false;
    }
    return true;
}

} // namespace JxTech
