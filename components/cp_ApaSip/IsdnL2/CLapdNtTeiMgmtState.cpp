#include "IsdnL2/CLapdNtTeiMgmtState.h"

#include "IsdnBase/IsdnTrace.h"

namespace JxTech
{

namespace
{

constexpr int nFIRST_AUTOMATIC_TEI = CLapdNtMgmtEntity::nFIRST_AUTOMATIC_TEI;
constexpr int nDUPLICATE = 2; // Responses to one check request.

// In turn, so that a TEI which has just become free rests for a while.
std::optional<int> TakeFreeTei(CLapdNtMgmtEntity& rEntity)
{
    for (int nTried = 0; nTried < nGROUP_TEI - nFIRST_AUTOMATIC_TEI; ++nTried)
    {
        const int nTei = rEntity.m_nNextTei < nGROUP_TEI ? rEntity.m_nNextTei : nFIRST_AUTOMATIC_TEI;
        rEntity.m_nNextTei = nTei + 1;
        if (!rEntity.m_assignedTeis[nTei])
        {
            rEntity.m_assignedTeis.set(nTei);
            return nTei;
        }
    }
    return std::nullopt;
}

} // namespace

CLapdNtTeiMgmtState::CLapdNtTeiMgmtState(IIsdnPhMessage& rPh, CIsdnTimerMux& rMux)
    : m_rPh(rPh), m_timers(rMux, [this](const TTimer& rTimer) { HandleT201Expiry(*rTimer.first, rTimer.second); })
{
}

void CLapdNtTeiMgmtState::MdlAssignIndication(CIsdnDevice& rDevice)
{
    IsdnL2StateTrace(eTRACE_DEBUG, "CLapdNtTeiMgmtState::MdlAssignIndication - %d)\n", rDevice.GetIfNum());
    rDevice.m_ntEntity.m_bRunning = true;
}

void CLapdNtTeiMgmtState::PhDeactivateIndication(CIsdnDevice& rDevice)
{
    IsdnL2StateTrace(eTRACE_DEBUG, "CLapdNtTeiMgmtState::PhDeactivateIndication - %d)", rDevice.GetIfNum());
    for (const auto& [nTei, rCheck] : rDevice.m_ntEntity.m_mapChecks)
    {
        IsdnL2StateTrace(eTRACE_DEBUG, "%d) Stopping T201 Timer TEI %d", rDevice.GetIfNum(), nTei);
        m_timers.Stop({&rDevice, nTei});
    }
    rDevice.m_ntEntity.m_mapChecks.clear();
}

void CLapdNtTeiMgmtState::HandleFrame(CIsdnDevice& rDevice, const CLapdDlc& rDlc)
{
    if (!rDevice.m_ntEntity.m_bRunning)
    {
        IsdnL2StateTrace(eTRACE_WARNING, "CLapdNtTeiMgmtState::HandleFrame - If(%d) Not assigned yet, dropping frame !",
                         rDevice.GetIfNum());
        return;
    }
    const std::optional<CLapdTeiMgmtHdr> message = CLapdTeiMgmtHdr::Receive(rDevice, rDlc);
    switch (message ? message->m_eType : ELapdTeiMgmtMsg{})
    {
    case eTEI_IDENTITY_REQUEST:
        return HandleTeiRequest(rDevice, *message);
    case eTEI_IDENTITY_CHECK_RESPONSE:
        return HandleTeiCheckResp(rDevice, message->m_nAi);
    case eTEI_IDENTITY_VERIFY:
        return HandleTeiVerify(rDevice, message->m_nAi);
    default:
        return;
    }
}

void CLapdNtTeiMgmtState::HandleTeiRequest(CIsdnDevice& rDevice, const CLapdTeiMgmtHdr& rRequest)
{
    const CLapdTeiMgmtHdr denial{eTEI_IDENTITY_DENIED, rRequest.m_uRi, rRequest.m_nAi};
    if (!rDevice.m_info.IsMultipoint())
    {
        IsdnL2StateTrace(
            eTRACE_DEBUG,
            "CLapdNtTeiMgmtState::HandleTeiRequest - %d) Rejecting TEI request -Not on a multi-point link!",
            rDevice.GetIfNum());
        return denial.Send(rDevice, m_rPh);
    }
    if (rRequest.m_nAi < nFIRST_AUTOMATIC_TEI)
    {
        return;
    }
    if (rRequest.m_nAi != nGROUP_TEI)
    {
        return denial.Send(rDevice, m_rPh);
    }

    if (const std::optional<int> nTei = TakeFreeTei(rDevice.m_ntEntity))
    {
        IsdnL2StateTrace(eTRACE_DEBUG, "CLapdNtTeiMgmtState::HandleTeiRequest - %d) Assigning TEI %d",
                         rDevice.GetIfNum(), *nTei);
        return CLapdTeiMgmtHdr{eTEI_IDENTITY_ASSIGN, rRequest.m_uRi, *nTei}.Send(rDevice, m_rPh);
    }
    IsdnL2StateTrace(eTRACE_ERROR,
                     "CLapdNtTeiMgmtState::HandleTeiRequest - %d) No more available TEIs, starting check procedure!",
                     rDevice.GetIfNum());
    denial.Send(rDevice, m_rPh);
    for (int nTei = nFIRST_AUTOMATIC_TEI; nTei < nGROUP_TEI; ++nTei)
    {
        StartTeiCheck(rDevice, nTei);
    }
}

void CLapdNtTeiMgmtState::HandleTeiCheckResp(CIsdnDevice& rDevice, int nTei)
{
    for (auto& [nCheckedTei, rCheck] : rDevice.m_ntEntity.m_mapChecks)
    {
        if (nCheckedTei == nTei || nCheckedTei == nGROUP_TEI)
        {
            uint8_t& ruResponses = rCheck.m_aauResponses[nTei][rCheck.m_uRequest];
            ruResponses = static_cast<uint8_t>(std::min(ruResponses + 1, nDUPLICATE));
            IsdnL2StateTrace(eTRACE_DEBUG,
                             "CLapdNtTeiMgmtState::HandleTeiCheckResp - %d) Check Response for TEI %d Count %zu",
                             rDevice.GetIfNum(), nTei, rCheck.m_uRequest);
        }
    }
}

void CLapdNtTeiMgmtState::HandleTeiVerify(CIsdnDevice& rDevice, int nTei)
{
    IsdnL2StateTrace(eTRACE_DEBUG, "CLapdNtTeiMgmtState::HandleTeiVerify - %d) Verifying TEI %d", rDevice.GetIfNum(),
                     nTei);
    if (nTei == nGROUP_TEI)
    {
        IsdnL2StateTrace(eTRACE_ERROR, "CLapdNtTeiMgmtState::HandleTeiVerify - %d) Invalid Verify with TEI %d",
                         rDevice.GetIfNum(), nTei);
        return;
    }
    IsdnL2StateTrace(eTRACE_DEBUG, "CLapdNtTeiMgmtState::HandleTeiVerify - %d) Starting TEI check !",
                     rDevice.GetIfNum());
    StartTeiCheck(rDevice, nTei);
}

void CLapdNtTeiMgmtState::RemoveTei(CIsdnDevice& rDevice, int nTei)
{
    CLapdTeiMgmtHdr{eTEI_IDENTITY_REMOVE, 0, nTei}.Send(rDevice, m_rPh);
}

void CLapdNtTeiMgmtState::StartTeiCheck(CIsdnDevice& rDevice, int nTei)
{
    if (!rDevice.m_ntEntity.m_mapChecks.try_emplace(nTei).second)
    {
        IsdnL2StateTrace(eTRACE_DEBUG,
                         "CLapdNtTeiMgmtState::StartTeiCheck - %d) Already Checking TEI %d, skipping check",
                         rDevice.GetIfNum(), nTei);
        return;
    }
    IsdnL2StateTrace(eTRACE_DEBUG, "CLapdNtTeiMgmtState::StartTeiCheck - %d) Checking TEI %d", rDevice.GetIfNum(),
                     nTei);
    SendIdentityCheckRequest(rDevice, nTei);
}

void CLapdNtTeiMgmtState::SendIdentityCheckRequest(CIsdnDevice& rDevice, int nTei)
{
    IsdnL2StateTrace(eTRACE_DEBUG, "%d) Starting T201 Timer TEI %d", rDevice.GetIfNum(), nTei);
    m_timers.Start({&rDevice, nTei}, CLapdInterface::GetTimerValueMs(eLAPD_T201));
    CLapdTeiMgmtHdr{eTEI_IDENTITY_CHECK_REQUEST, 0, nTei}.Send(rDevice, m_rPh);
}

void CLapdNtTeiMgmtState::HandleT201Expiry(CIsdnDevice& rDevice, int nCheckedTei)
{
    IsdnL2StateTrace(eTRACE_DEBUG, "LAPD if %d: Timer T201 expired TEI %d", rDevice.GetIfNum(), nCheckedTei);
    CLapdNtMgmtCheckTei& rCheck = rDevice.m_ntEntity.m_mapChecks[nCheckedTei];
    const bool bAskAgain = rCheck.m_uRequest++ == 0;
    for (int nTei = nCheckedTei == nGROUP_TEI ? 0 : nCheckedTei; nTei <= nCheckedTei; ++nTei)
    {
        const int nResponses = std::ranges::max(rCheck.m_aauResponses[nTei]);
        if (!bAskAgain)
        {
            JudgeTei(rDevice, nTei, nResponses);
        }
        else if (nResponses == nDUPLICATE)
        {
            RemoveTei(rDevice, nTei);
        }
    }

    if (bAskAgain)
    {
        SendIdentityCheckRequest(rDevice, nCheckedTei);
    }
    else
    {
        rDevice.m_ntEntity.m_mapChecks.erase(nCheckedTei);
    }
}

void CLapdNtTeiMgmtState::JudgeTei(CIsdnDevice& rDevice, int nTei, int nResponses)
{
    if (nResponses == 0)
    {
        rDevice.m_ntEntity.m_assignedTeis.reset(nTei);
    }
    else if (nResponses == nDUPLICATE)
    {
        // It stays marked until a later check hears nobody.
        IsdnL2StateTrace(eTRACE_DEBUG, "%d) TEI %d Duplicate Removing!", rDevice.GetIfNum(), nTei);
        RemoveTei(rDevice, nTei);
    }
    else
    {
        IsdnL2StateTrace(eTRACE_DEBUG, "%d) TEI %d already in use!", rDevice.GetIfNum(), nTei);
    }
}

} // namespace JxTech
