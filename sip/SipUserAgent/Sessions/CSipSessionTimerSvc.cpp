#include "SipUserAgent/Sessions/CSipSessionTimerSvc.h"

#include "SipCore/CSipCoreEventList.h"
#include "SipUserAgent/SipExtensions.h"
#include "SipUserAgent/SipOwnedRequests.h"

#include <algorithm>

namespace JxTech
{

namespace
{

constexpr const char* pszTIMER = "timer";
constexpr const char* pszREFRESHER = "refresher";
constexpr uint16_t uINTERVAL_TOO_SMALL = 422;
constexpr uint64_t uEXPIRATION_WARNING_MS = 32000; // Long enough for a BYE with all its repetitions (RFC 4028, 10).

bool IsSessionRequest(const CSipPacket& rPacket)
{
    const ESipMethod eMethod = rPacket.GetMethod();
    return eMethod == eSIP_METHOD_INVITE || eMethod == eSIP_METHOD_UPDATE;
}

bool IsSuccess(const CSipPacket& rResponse)
{
    return rResponse.GetStatusLine()->GetClass() == eSIP_STATUS_CLASS_SUCCESS;
}

// In seconds. False: the header is missing, or holds no number.
bool ReadInterval(const CSipHeader* pHeader, uint32_t& ruSeconds)
{
    return pHeader != nullptr && JxSucceeded(pHeader->GetValue().GetUint32(ruSeconds));
}

void SetInterval(CHeaderList& rHeaders, ESipHeaderType eType, uint32_t uSeconds, const char* pszRefresher)
{
    auto pHeader = std::make_unique<CSipHeader>(eType);
    pHeader->GetValue() = uSeconds;
    if (pszRefresher != nullptr)
    {
        pHeader->SetParam(pszREFRESHER, pszRefresher);
    }
    rHeaders.ReplaceHeaderTypeWith(std::move(pHeader));
}

} // namespace

// Settings

void CSipSessionTimerSvc::EnableSessionTimer(bool bUseSessionExpires, bool bUseMinSE)
{
    m_bUseSessionExpires = bUseSessionExpires;
    m_bUseMinSE = bUseMinSE;
}

JxResult CSipSessionTimerSvc::SetSessionExpires(uint32_t uSeconds)
{
    m_uSessionExpires = std::max(uSeconds, m_uMinSE);
    return uSeconds < m_uMinSE ? resSW_WARNING : resS_OK;
}

JxResult CSipSessionTimerSvc::SetMinSE(uint32_t uSeconds)
{
    m_uMinSE = std::max(uSeconds, ms_uGlobalMinSE);
    const JxResult res = SetSessionExpires(m_uSessionExpires);
    return uSeconds < ms_uGlobalMinSE ? resSW_WARNING : res;
}

JxResult CSipSessionTimerSvc::SetExpirationThresholds(uint32_t uRefreshSeconds, uint32_t uExpirationSeconds)
{
    if (m_pMgr == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionTimerSvc>,
                 "CSipSessionTimerSvc(%p)::SetExpirationThresholds-manager is NULL.", this);
        return resFE_INVALID_STATE;
    }
    if (uExpirationSeconds >= uRefreshSeconds)
    {
        return resFE_INVALID_ARGUMENT;
    }
    m_uRefreshThresholdMs = uint64_t{uRefreshSeconds} * 1000;
    m_uExpirationThresholdMs = uint64_t{uExpirationSeconds} * 1000;
    return resS_OK;
}

void CSipSessionTimerSvc::Reset()
{
    m_bPeerSupportsTimer = true;
    m_uSessionExpires = uDEFAULT_SESSION_EXPIRES;
    m_uMinSE = ms_uGlobalMinSE;
    m_ePreferredRefresher = m_eRefresher = eREFRESHER_NONE;
    EnableSessionTimer(false, false);
}

JxResult CSipSessionTimerSvc::ClearCoreSvc()
{
    StopTimers();
    return CSipManagedSvc::ClearCoreSvc();
}

// Outgoing packets

JxResult CSipSessionTimerSvc::UpdatePacket(ISipRequestContext&, CSipPacket& rPacket)
{
    CHeaderList& rHeaders = rPacket.GetHeaderList();
    if (rPacket.IsRequest())
    {
        const ESipMethod eMethod = rPacket.GetMethod();
        if (eMethod != eSIP_METHOD_ACK)
        {
            AddSipOptionTag(rHeaders, eHDR_SUPPORTED, pszTIMER);
        }
        if (eMethod == eSIP_METHOD_BYE)
        {
            StopTimers();
        }
        if (IsSessionRequest(rPacket) && (m_bPeerSupportsTimer || !m_bPeerSupportRequired))
        {
            const ERefresher eRefresher = m_eRefresher == eREFRESHER_NONE ? m_ePreferredRefresher : m_eRefresher;
            if (m_bUseMinSE)
            {
                AddMinSE(rHeaders);
            }
            if (m_bUseSessionExpires)
            {
                AddSessionExpires(rHeaders, eRefresher == eREFRESHER_LOCAL    ? "uac"
                                            : eRefresher == eREFRESHER_REMOTE ? "uas"
                                                                              : nullptr);
            }
        }
    }
    else if (IsSuccess(rPacket) && IsSessionRequest(rPacket))
    {
        AddSipOptionTag(rHeaders, eHDR_SUPPORTED, pszTIMER);
        if (IsActive())
        {
            if (m_eRefresher == eREFRESHER_REMOTE)
            {
                AddSipOptionTag(rHeaders, eHDR_REQUIRE, pszTIMER);
            }
            AddSessionExpires(rHeaders, m_eRefresher == eREFRESHER_LOCAL ? "uas" : "uac");
        }
        StartTimers();
    }
    return resS_OK;
}

void CSipSessionTimerSvc::AddSessionExpires(CHeaderList& rHeaders, const char* pszRefresher) const
{
    SetInterval(rHeaders, eHDR_SESSION_EXPIRES, m_uSessionExpires, pszRefresher);
}

void CSipSessionTimerSvc::AddMinSE(CHeaderList& rHeaders) const
{
    SetInterval(rHeaders, eHDR_MIN_SE, m_uMinSE, nullptr);
}

// Received packets

void CSipSessionTimerSvc::OnPacketReceived(ISipRequestContext&, const CSipPacket& rPacket, CSipCoreEventList& rEvents)
{
    const CHeaderList& rHeaders = rPacket.GetHeaderList();
    if (!IsSessionRequest(rPacket))
    {
        if (rPacket.IsRequest(eSIP_METHOD_BYE))
        {
            StopTimers();
        }
    }
    else if (rPacket.IsRequest() ? NegotiateRequest(rHeaders)
                                 : rPacket.GetStatusLine()->GetCode() == uINTERVAL_TOO_SMALL && LearnFrom422(rHeaders))
    {
        rEvents.AddEvent(nullptr, this, false);
    }
    else if (rPacket.IsResponse() && IsSuccess(rPacket))
    {
        OnSuccess(rHeaders);
    }
}

bool CSipSessionTimerSvc::NegotiateRequest(const CHeaderList& rHeaders)
{
    const bool bSupported = HasSipOptionTag(rHeaders, eHDR_SUPPORTED, pszTIMER);
    const CSipHeader* const pSessionExpires = rHeaders.Get(eHDR_SESSION_EXPIRES);
    const CToken* const ptokRefresher = pSessionExpires == nullptr ? nullptr : pSessionExpires->GetParam(pszREFRESHER);
    const bool bPeerRefreshes = ptokRefresher != nullptr && *ptokRefresher == "uac";
    if (ptokRefresher != nullptr && !bPeerRefreshes && *ptokRefresher != "uas")
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionTimerSvc>,
                 "CSipSessionTimerSvc(%p)::OnPacketReceived-Invalid refresher parameter in incoming packet.", this);
        return false;
    }

    uint32_t uMinSE = 0;
    uint32_t uInterval = 0;
    const bool bMinSE = ReadInterval(rHeaders.Get(eHDR_MIN_SE), uMinSE);
    const bool bInterval = ReadInterval(pSessionExpires, uInterval);
    m_uMinSE = std::max(m_uMinSE, uMinSE);
    m_bUseMinSE |= bMinSE;
    m_bUseSessionExpires |= bInterval;
    m_bPeerSupportsTimer = bSupported || bMinSE || bInterval;
    if (ptokRefresher != nullptr)
    {
        m_eRefresher = bPeerRefreshes ? eREFRESHER_REMOTE : eREFRESHER_LOCAL;
    }
    if (!m_bUseSessionExpires)
    {
        return false;
    }

    if (!m_bPeerSupportsTimer)
    {
        m_eRefresher = eREFRESHER_LOCAL; // Nobody else would do it.
    }
    else if (m_eRefresher == eREFRESHER_NONE)
    {
        m_eRefresher = m_ePreferredRefresher == eREFRESHER_NONE ? eREFRESHER_LOCAL : m_ePreferredRefresher;
    }
    const uint32_t uWanted = std::max(m_uSessionExpires, m_uMinSE);
    const uint32_t uAgreed = bInterval ? std::min(uWanted, uInterval) : uWanted;
    if (uAgreed < m_uMinSE && bSupported)
    {
        return true;
    }
    m_uSessionExpires = std::max(uAgreed, m_uMinSE);
    return false;
}

bool CSipSessionTimerSvc::LearnFrom422(const CHeaderList& rHeaders)
{
    uint32_t uMinSE = 0;
    if (!ReadInterval(rHeaders.Get(eHDR_MIN_SE), uMinSE))
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionTimerSvc>,
                 "CSipSessionTimerSvc(%p)::OnPacketReceived-Invalid or missing Min-SE header in incoming 422 response",
                 this);
        return false;
    }
    m_uMinSE = std::max(m_uMinSE, uMinSE);
    m_bPeerSupportsTimer = m_bUseMinSE = true;
    // Without a longer interval the next request would be refused as this one.
    const bool bLonger = m_uSessionExpires < m_uMinSE;
    m_uSessionExpires = std::max(m_uSessionExpires, m_uMinSE);
    return bLonger;
}

// A peer that keeps to no timer, or to none that we can accept, would refresh too late or never: we do it.
void CSipSessionTimerSvc::OnSuccess(const CHeaderList& rHeaders)
{
    const CSipHeader* const pSessionExpires = rHeaders.Get(eHDR_SESSION_EXPIRES);
    m_bPeerSupportsTimer = pSessionExpires != nullptr && JxSucceeded(AcceptSessionExpires(*pSessionExpires));
    m_bUseSessionExpires |= m_bPeerSupportsTimer;
    if (!m_bPeerSupportsTimer && IsActive())
    {
        m_eRefresher = eREFRESHER_LOCAL;
    }
    StartTimers();
}

JxResult CSipSessionTimerSvc::AcceptSessionExpires(const CSipHeader& rSessionExpires)
{
    const CToken* const ptokRefresher = rSessionExpires.GetParam(pszREFRESHER);
    const bool bPeerRefreshes = ptokRefresher != nullptr && *ptokRefresher == "uas";
    if (ptokRefresher != nullptr && !bPeerRefreshes && *ptokRefresher != "uac")
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionTimerSvc>,
                 "CSipSessionTimerSvc(%p)::OnPacketReceived-Missing refresher parameter in incoming response", this);
        return resFE_FAIL;
    }
    uint32_t uInterval = 0;
    if (!ReadInterval(&rSessionExpires, uInterval) || (m_bUseSessionExpires && uInterval > m_uSessionExpires))
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionTimerSvc>,
                 "CSipSessionTimerSvc(%p)::OnPacketReceived-Invalid session-timer value (%u) in incoming response",
                 this, uInterval);
        return resFE_FAIL;
    }
    m_eRefresher = bPeerRefreshes ? eREFRESHER_REMOTE : eREFRESHER_LOCAL;
    m_uSessionExpires = std::max(uInterval, ms_uGlobalMinSE);
    // A peer that keeps to less than our minimum ends the call by it, and will refresh by it too.
    m_uMinSE = std::min(m_uMinSE, m_uSessionExpires);
    return resS_OK;
}

void CSipSessionTimerSvc::CallEvent(ISipRequestContext& rReqCtx, void*, const CSipPacket& rPacket)
{
    if (rPacket.IsResponse())
    {
        const auto control = GetSipEventControl<ISipClientEventControl>(rReqCtx);
        if (m_pMgr != nullptr)
        {
            m_pMgr->EvIntervalTooSmall(*this, *control, rPacket);
        }
        else
        {
            control->CallNextClientEvent();
        }
        return;
    }

    const auto control = GetSipEventControl<ISipServerEventControl>(rReqCtx);
    auto pHeaders = std::make_unique<CHeaderList>();
    AddMinSE(*pHeaders);
    AddSipOptionTag(*pHeaders, eHDR_SUPPORTED, pszTIMER);
    control->SendResponse(uINTERVAL_TOO_SMALL, "Session Interval Too Small", std::move(pHeaders), nullptr);
    rReqCtx.FinalizeEvents();
    if (m_pMgr != nullptr)
    {
        m_pMgr->EvRequestIntervalTooSmall(*this, control->GetOpaque(), rPacket);
    }
}

// Timers

JxResult CSipSessionTimerSvc::RestartTimers()
{
    if (m_pMgr == nullptr || !m_bUseSessionExpires)
    {
        return resFE_INVALID_STATE;
    }
    if (m_eRefresher != eREFRESHER_LOCAL)
    {
        return resFE_UNEXPECTED;
    }
    StartTimers();
    return resS_OK;
}

void CSipSessionTimerSvc::StartTimers()
{
    StopTimers();
    const uint64_t uIntervalMs = uint64_t{m_uSessionExpires} * 1000;
    if (!IsActive() || uIntervalMs == 0)
    {
        return;
    }
    // A threshold that does not fit the interval would have the session end at once.
    const auto isUsable = [uIntervalMs](uint64_t uThresholdMs) {
        return uThresholdMs != 0 && uThresholdMs < uIntervalMs;
    };
    if (m_eRefresher == eREFRESHER_LOCAL)
    {
        m_refreshTimer.Start(isUsable(m_uRefreshThresholdMs) ? uIntervalMs - m_uRefreshThresholdMs : uIntervalMs / 2);
    }
    m_expirationTimer.Start(isUsable(m_uExpirationThresholdMs)         ? uIntervalMs - m_uExpirationThresholdMs
                            : uIntervalMs < 3 * uEXPIRATION_WARNING_MS ? uIntervalMs * 2 / 3
                                                                       : uIntervalMs - uEXPIRATION_WARNING_MS);
}

void CSipSessionTimerSvc::StopTimers()
{
    m_refreshTimer.Stop();
    m_expirationTimer.Stop();
}

// A refresh may come to nothing, as by a 491: then there is time for another one.
void CSipSessionTimerSvc::OnRefreshDue()
{
    m_refreshTimer.Start(uint64_t{m_uSessionExpires} * 1000 / 4);
    CallManager(&ISipSessionTimerMgr::EvRefreshNeeded);
}

void CSipSessionTimerSvc::OnExpiring()
{
    m_refreshTimer.Stop();
    CallManager(&ISipSessionTimerMgr::EvSessionExpiring);
}

void CSipSessionTimerSvc::CallManager(void (ISipSessionTimerMgr::*pfnEvent)(ISipSessionTimerSvc&))
{
    if (m_pMgr != nullptr && IsActive())
    {
        (m_pMgr->*pfnEvent)(*this);
    }
}

} // namespace JxTech
