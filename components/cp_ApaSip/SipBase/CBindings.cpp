/*
 * Chooses which servers a gateway's requests try first, from what earlier requests have met. Each
 * phone keeps the server that granted its registration, and one list for all phones, oldest first,
 * holds the servers that failed lately. Grants, refusals, failures and answers update these and
 * reach the phones as news through m_onNews; Arrange reads both to order the targets of a request
 * in place. Much of the news is given from within loops over the phones, so its receiver must not
 * remove a phone there and then.
 */
#include "SipBase/CBindings.h"

#include "SipBase/SipText.h"

#include <algorithm>

namespace JxTech
{

namespace
{

// Five minutes, counted anew from each failure of the same server.
constexpr uint64_t uFAILURE_MS = 300'000;
// A name may lead elsewhere at each look-up.
constexpr uint64_t uFRESH_MS = 10'000;

// A caller who hides his number is still known to his server.
CString GetSender(const CSipPacket& rRequest)
{
    for (const ESipHeaderType eType : {eHDR_P_ASSERTED_IDENTITY, eHDR_P_PREFERRED_IDENTITY, eHDR_FROM})
    {
        // A header without a SIP URI is passed over for the next one; if none has any, the sender
        // is empty.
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
    // A port left out equals the default one written out, so both spellings find the same phone.
    return CHostPort(rA.GetHost(), OrDefaultSipPort(rA.GetPort(), false)) ==
           CHostPort(rB.GetHost(), OrDefaultSipPort(rB.GetPort(), false));
}

// Targets for other transports say nothing of it.
bool IsAmong(const std::vector<CServerLocator::STarget>& rvecstTargets, const CServerLocator::STarget& rstServer)
{
    // With only TCP targets found, a UDP server still counts as among them; with another UDP
    // target found, it does not.
    return std::ranges::count(rvecstTargets, rstServer) != 0 ||
           std::ranges::count(rvecstTargets, rstServer.m_eTransport, &CServerLocator::STarget::m_eTransport) == 0;
}

} // namespace

// Phones

CBindings::SPhone& CBindings::AddPhone(std::function<void(ENews)> onNews)
{
    return m_lststPhones.emplace_back(std::move(onNews));
}

void CBindings::RemovePhone(const SPhone& rstPhone)
{
    // By address, as two phones may have the same user and host. The reference is dead afterwards.
    std::erase_if(m_lststPhones, [&](const SPhone& rst) { return &rst == &rstPhone; });
}

bool CBindings::IsShared(const SPhone& rstPhone) const
{
    // Phones that are leaving do not count: of two that leave together, neither finds the number
    // shared.
    return std::ranges::any_of(m_lststPhones, [&](const SPhone& rst) {
        return &rst != &rstPhone && !rst.m_bLeaving && rst.m_strUser == rstPhone.m_strUser &&
               rst.m_strContactHost == rstPhone.m_strContactHost;
    });
}

CString CBindings::GetUser() const
{
    const auto it = std::ranges::find_if(m_lststPhones, &SPhone::IsRegistered);
    return it != m_lststPhones.end() ? it->m_strUser : CString();
}

// Prefers the sender's own phone, but falls back to the first other one that is wanted; a caller
// who needs the sender itself must compare the user. Null if none is wanted.
const CBindings::SPhone* CBindings::FindPhone(const CSipPacket& rRequest,
                                              const std::function<bool(const SPhone&)>& isWanted) const
{
    auto it = std::ranges::find_if(m_lststPhones, [&, strSender = GetSender(rRequest)](const SPhone& rst) {
        return rst.m_strUser == strSender && isWanted(rst);
    });
    it = it != m_lststPhones.end() ? it : std::ranges::find_if(m_lststPhones, isWanted);
    return it != m_lststPhones.end() ? &*it : nullptr;
}

// Servers

std::list<CBindings::SFailure>::iterator CBindings::FindFailure(const STarget& rstServer)
{
    // Failures that have run out are dropped at each look-up, so an iterator from an earlier one
    // may be dead.
    std::erase_if(m_lststFailures, [](const SFailure& rst) { return !rst.m_end.IsRunning(); });
    return std::ranges::find(m_lststFailures, rstServer, &SFailure::m_stServer);
}

// Zero without a recent failure, else the place in the list from 1: with A failed before B, A has
// 1 and B has 2, so the one that failed last is tried last.
size_t CBindings::GetRank(const STarget& rstServer)
{
    const auto it = FindFailure(rstServer);
    return it != m_lststFailures.end() ? 1 + std::distance(m_lststFailures.begin(), it) : 0;
}

void CBindings::OnFailed(const CSipPacket& rRequest, bool bSilent)
{
    const STarget stServer = GetServer(rRequest);
    if (rRequest.IsNextHopOfPeer() || !stServer.m_address.IsValidAddress())
    {
        return;
    }
    // Taken out and put in at the end, so each server is listed once and the list stays in the
    // order of the latest failures.
    std::erase_if(m_lststFailures, [&](const SFailure& rst) { return rst.m_stServer == stServer; });
    m_lststFailures.emplace_back(stServer, bSilent).m_end.Start(uFAILURE_MS);
    // An attempt to register goes on by itself.
    const SPhone* const pSender = FindPhone(rRequest, &SPhone::IsRegistered);
    if (pSender != nullptr && pSender->m_stServer == stServer && !rRequest.IsRequest(eSIP_METHOD_REGISTER))
    {
        pSender->m_onNews(bSilent ? eLEFT : eIN_TROUBLE);
    }
}

void CBindings::OnAnswered(const CSipPacket& rRequest)
{
    // It may have been started anew, and so may the router in front of the unit.
    const STarget stServer = GetServer(rRequest);
    const auto it = FindFailure(stServer);
    // The exchange makes this true for the first answer after a silence only. The failure itself
    // stays listed, so the server keeps its rank until the time is over.
    const bool bBack = it != m_lststFailures.end() && std::exchange(it->m_bSilent, false);
    for (const SPhone& rst : m_lststPhones)
    {
        rst.m_onNews(bBack && rst.m_stServer == stServer ? eFORGOTTEN : eANSWERED);
    }
}

void CBindings::OnGranted(SPhone& rstPhone, const CSipPacket& rRegister)
{
    rstPhone.m_name = rRegister.GetNextHopUri().GetHostPort();
    rstPhone.m_stServer = GetServer(rRegister);
    rstPhone.m_fresh.Start(uFRESH_MS);
    // The latest grant goes to the end, so searches from the front meet the oldest first. Splicing
    // moves the node without a copy, which keeps references to the phone valid.
    m_lststPhones.splice(m_lststPhones.end(), m_lststPhones,
                         std::ranges::find(m_lststPhones, &rstPhone, [](const SPhone& rst) { return &rst; }));

    if (GetRank(rstPhone.m_stServer) != 0)
    {
        return; // From one bad server to another the phones might chase each other.
    }
    for (const SPhone& rst : m_lststPhones)
    {
        if (GetRank(rst.m_stServer) != 0)
        {
            rst.m_onNews(eLEFT);
        }
    }
}

void CBindings::OnRefused(SPhone& rstPhone, const CSipPacket& rRegister, uint16_t uStatus)
{
    // A 5xx tells of trouble in the server, not of the phone, so the binding is kept; any other
    // refusal by the granting server ends it.
    if (uStatus / 100 != 5 && rstPhone.m_stServer == GetServer(rRegister))
    {
        rstPhone.m_stServer = {};
    }
    // These two ask for credentials, so the server works and gets no failure. A 403 does count as
    // one, and so does a 503.
    if (uStatus != 401 && uStatus != 407)
    {
        OnFailed(rRegister, false);
    }
}

void CBindings::OnCallRefused(const CSipPacket& rInvite, uint16_t uStatus)
{
    if (uStatus / 100 == 5)
    {
        OnFailed(rInvite, false);
        return;
    }
    // As long as nobody is registered, any phone will do, so that a refused call can still prompt
    // a registration.
    const SPhone* const pSender = FindPhone(rInvite, [&](const SPhone& rst) {
        return rst.IsRegistered() || rst.m_strUser == GetSender(rInvite) || GetUser().IsEmpty();
    });
    // Over another transport it may have met a server that never knew the phone.
    if (uStatus == 403 && pSender != nullptr &&
        (!pSender->IsRegistered() || pSender->m_stServer.m_eTransport == rInvite.GetTransport() ||
         pSender->m_stServer.IsSameServer(GetServer(rInvite))))
    {
        pSender->m_onNews(eFORGOTTEN);
    }
}

void CBindings::OnKeptAlive(const CSipPacket& rOptions, bool bForbidden)
{
    for (SPhone& rst : m_lststPhones)
    {
        // The exchange notes the latest answer for each phone of this server, so a row of
        // forbidden answers gives the news once, and again only after a good one.
        if (rst.m_stServer == GetServer(rOptions) && std::exchange(rst.m_bWelcome, !bForbidden) && bForbidden)
        {
            rst.m_onNews(eFORGOTTEN);
        }
    }
}

// The order

void CBindings::Sort(std::vector<STarget>& rvecstTargets, const STarget* pstFirst)
{
    for (auto itBegin = rvecstTargets.begin(); itBegin != rvecstTargets.end();)
    {
        const auto itEnd = std::find_if(itBegin, rvecstTargets.end(),
                                        [&](const STarget& rst) { return rst.m_eTransport != itBegin->m_eTransport; });
        // Sorts only within a run of equal transport, so the order of transports stays as it came.
        // The preferred server gets 0 even if it has failed, one without failures 1, and failed
        // ones 2 and up; equal ones keep their order.
        std::ranges::stable_sort(itBegin, itEnd, {}, [&](const STarget& rst) {
            return pstFirst != nullptr && rst.IsSameServer(*pstFirst) ? 0 : 1 + GetRank(rst);
        });
        itBegin = itEnd;
    }
}

// Returns true if the targets, now in order, can be used as they are, and false if the sender's
// server is lost to it; the phone has then been told eLEFT. The targets are sorted in either case.
bool CBindings::Arrange(const CSipPacket& rRequest, const std::vector<STarget>& rvecstFound,
                        std::vector<STarget>& rvecstTargets)
{
    const CHostPort& rName = rRequest.GetNextHopUri().GetHostPort();
    const CToken* const ptokMaddr = rRequest.GetNextHopUri().GetParam("maddr");
    // A numeric maddr names the address itself, so no phone's server is put before it and no phone
    // is held to have left.
    const bool bNumeric = ptokMaddr != nullptr && IsAnIpAddress(*ptokMaddr);
    const SPhone* const pSender = FindPhone(
        rRequest, [&](const SPhone& rst) { return !bNumeric && rst.IsRegistered() && IsSameName(rst.m_name, rName); });

    // The provider has moved, and his old address may be a stranger's. But who is all that is left still serves.
    const bool bAnyGood = std::ranges::any_of(rvecstFound, [&](const STarget& rst) { return GetRank(rst) == 0; });
    // A phone has left only if its grant is no longer fresh and the look-up offers a server
    // without a recent failure, but not its own.
    const auto isLeft = [&](const SPhone& rst) {
        return !bNumeric && rst.IsRegistered() && rst.m_name == rName && !rst.m_fresh.IsRunning() && bAnyGood &&
               !IsAmong(rvecstFound, rst.m_stServer);
    };
    for (const SPhone& rst : m_lststPhones)
    {
        if (isLeft(rst))
        {
            rst.m_onNews(eLEFT);
        }
    }

    const bool bRegister = rRequest.IsRequest(eSIP_METHOD_REGISTER);
    // A registration goes by the look-up and the failures alone. One that is leaving must reach
    // the server that holds it, so it goes on below like a call.
    if (pSender == nullptr || (bRegister && !pSender->m_bLeaving))
    {
        Sort(rvecstTargets, nullptr);
        if (pSender != nullptr && pSender->m_strUser == GetSender(rRequest) &&
            !IsAmong(rvecstFound, pSender->m_stServer))
        {
            // Added after the sorting, so the old server is the last resort.
            rvecstTargets.push_back(pSender->m_stServer);
        }
        return true;
    }
    const STarget& rstServer = pSender->m_stServer;
    const auto itFailure = FindFailure(rstServer);
    // A server that answered with an error stays first; one that was silent does not.
    const bool bLost = isLeft(*pSender) || (itFailure != m_lststFailures.end() && itFailure->m_bSilent);
    if (!bLost && !IsAmong(rvecstFound, rstServer))
    {
        // Goes before the first target of its transport, or to the end if there is none, so the
        // sorting finds it in the right run.
        rvecstTargets.insert(std::ranges::find(rvecstTargets, rstServer.m_eTransport, &STarget::m_eTransport),
                             rstServer);
    }
    Sort(rvecstTargets, bLost ? nullptr : &rstServer);
    if (!bLost && IsAmong(rvecstTargets, rstServer))
    {
        return true;
    }
    pSender->m_onNews(eLEFT);
    return false;
}

} // namespace JxTech
