#include "IsdnQ931/CIsdnSignaling.h"

#include "IsdnBase/IsdnTrace.h"
#include "IsdnL3/CIsdnMessage.h"

namespace JxTech
{

namespace
{

// A terminal on a bus has one TEI at a time, and it may change in the middle of a call.
int GetPresentTei(const CIsdnInterface& rIf, int nTei)
{
    return rIf.m_info.IsTerminalOfBus() ? rIf.m_info.m_nTei : nTei;
}

void TraceTimer(const CIsdnCall& rCall, const char* pszAction, EIsdnL3TimerId eTimer)
{
    IsdnL3StateTrace(eTRACE_DEBUG, "ISDN if %d, Call %d-%s: %s %s Timer in state %s.", rCall.m_rIf.GetIfNum(),
                     rCall.m_nCallRef, ConvertDirection2Text(rCall.m_eDirection), pszAction, ConvertTimerToText(eTimer),
                     CallStatetoText(rCall.m_eState));
}

} // namespace

CIsdnSignaling::CIsdnSignaling(IIsdnCCbMessage& rUpward, ILapdDlMessage& rDownward, CIsdnTimerMux& rMux,
                               TExpired fnExpired)
    : m_rUpward(rUpward), m_rDownward(rDownward),
      m_timers(rMux, [fnExpired](const TTimer& rTimer) { fnExpired(*rTimer.first, rTimer.second); })
{
}

void CIsdnSignaling::SendMessage(const CIsdnCall& rCall, int nTei, EIsdnMsgType eType, const CIsdnIes& rIes,
                                 bool bBroadcast)
{
    const CIsdnInterface& rIf = rCall.m_rIf;
    nTei = GetPresentTei(rIf, nTei);
    IsdnL3MsgTrace(eTRACE_DEBUG, "%d > Call %d-%s TEI %d SEND %s (%d)", rIf.GetIfNum(), rCall.m_nCallRef,
                   ConvertDirection2Text(rCall.m_eDirection), nTei, ConvertMsgType2Text(eType), eType);
    CIsdnHeader header = rIf.MakeHeader(rCall.m_nCallRef, rCall.m_eDirection);
    header.m_nCallRefLength = rCall.m_nCallRefLength;
    m_rDownward.SendDlMessage({rIf.GetIfNum(), bBroadcast ? eDL_UNIT_DATA_REQUEST : eDL_DATA_REQUEST, nTei,
                               CIsdnMessage::GenerateDlc(rIf.m_info, nTei, bBroadcast, header, eType, rIes)});
}

void CIsdnSignaling::RequestLink(const CIsdnCall& rCall)
{
    m_rDownward.SendDlMessage(
        {rCall.m_rIf.GetIfNum(), eDL_ESTABLISH_REQUEST, GetPresentTei(rCall.m_rIf, rCall.m_nTei)});
}

void CIsdnSignaling::CallPrimitive(const CIsdnCall& rCall, EIsdnPrimitive ePrimitive, CIsdnIes ies,
                                   std::optional<int> nParameter)
{
    m_rUpward.SendCCbMessage({rCall.GetCCbCall(), ePrimitive, std::move(ies), nParameter});
}

void CIsdnSignaling::TimeoutIndication(const CIsdnCall& rCall, EIsdnL3TimerId eTimer, CIsdnIes ies)
{
    m_rUpward.SendCCbMessage({.m_call = rCall.GetCCbCall(),
                              .m_ePrimitive = eISDN_TIMEOUT_INDICATION,
                              .m_ies = std::move(ies),
                              .m_eTimer = eTimer});
}

void CIsdnSignaling::StartTimer(CIsdnCall& rCall, EIsdnL3TimerId eTimer)
{
    if (m_timers.Start({&rCall, eTimer}, rCall.m_rIf.GetTimerMs(eTimer)))
    {
        TraceTimer(rCall, "Starting", eTimer);
    }
}

void CIsdnSignaling::StopTimer(CIsdnCall& rCall, EIsdnL3TimerId eTimer)
{
    if (IsTimerRunning(rCall, eTimer))
    {
        m_timers.Stop({&rCall, eTimer});
        TraceTimer(rCall, "Stopping", eTimer);
    }
}

void CIsdnSignaling::StopAllTimers(CIsdnCall& rCall)
{
    m_timers.StopIf([&](const TTimer& rTimer) {
        if (rTimer.first == &rCall)
        {
            TraceTimer(rCall, "Stopping", rTimer.second);
        }
        return rTimer.first == &rCall;
    });
}

CIsdnIes CopyCauses(const CIsdnIes& rIes)
{
    CIsdnIes causes;
    for (const CIsdnIeCause* pCause : rIes.GetIes<CIsdnIeCause>())
    {
        causes.Add(*pCause);
    }
    return causes;
}

} // namespace JxTech
