#include "IsdnQ931/CIsdnDiversionState.h"

#include "IsdnBase/IsdnTrace.h"
#include "IsdnQ931/FacilityAnswers.h"
#include "IsdnRose/EtsiDiversion.h"

namespace JxTech
{

namespace
{

using enum CIsdnDiversion::EState;

constexpr int nMAX_DIVERSIONS = 5;

// By CIsdnDiversion::EState.
constexpr const char* apszDIVERSION_STATES[] = {
    "U_DIV_IDLE", "U_DIV_WAIT_ROUTE", "U_PRIVATE_NET_DIVERTING", "U_PUBLIC_NET_DIVERTING",
    "N_DIV_IDLE", "N_DIV_WAIT_ROUTE", "N_PRIVATE_NET_DIVERTING", "N_PUBLIC_NET_DIVERTING"};

void SetState(CIsdnCall& rCall, CIsdnDiversion::EState eState)
{
    if (eState != rCall.m_diversion.m_eState)
    {
        IsdnL3StateTrace(eTRACE_DEBUG, "If %d Call %#02x changed Diversion state from %s to %s", rCall.m_rIf.GetIfNum(),
                         rCall.m_nCallRef, apszDIVERSION_STATES[rCall.m_diversion.m_eState],
                         apszDIVERSION_STATES[eState]);
        rCall.m_diversion.m_eState = eState;
    }
}

// Traces the event as unexpected when the state is none of these.
bool Expect(const CIsdnCall& rCall, const char* pszHandler, std::initializer_list<CIsdnDiversion::EState> states)
{
    const bool bExpected = std::ranges::count(states, rCall.m_diversion.m_eState) > 0;
    if (!bExpected)
    {
        IsdnL3StateTrace(eTRACE_ERROR, "ISDN if %d: Unexpected Diversion event %s in state %s", rCall.m_rIf.GetIfNum(),
                         pszHandler, apszDIVERSION_STATES[rCall.m_diversion.m_eState]);
    }
    return bExpected;
}

void NoteDivertedCall(CIsdnCall& rCall, const CIsdnRoseInvoke& rInvoke)
{
    if (!Expect(rCall, "HandleDiversionRequest", {eU_DIV_IDLE, eN_DIV_IDLE}))
    {
        return;
    }
    rCall.m_diversion.m_nInvokeId = rInvoke.m_nInvokeId;
    if (const auto* pLeg = rInvoke.GetOperation<CIsdnEtsiDivertingLegInfo2>())
    {
        rCall.m_diversion.m_nRerouteingCounter = pLeg->m_nCounter;
    }
    SetState(rCall, rCall.m_diversion.m_eState == eU_DIV_IDLE ? eU_PRIVATE_NET_DIVERTING : eN_PUBLIC_NET_DIVERTING);
}

// The error with which the request is refused, or none.
std::optional<int> JudgeRerouteing(const CIsdnCall& rCall, CIsdnEtsiCallRerouteing* pRequest)
{
    if (pRequest == nullptr || rCall.m_rIf.m_info.m_eCallRerouting == CIsdnInterfaceInfo::eREROUTING_UNSUPPORTED)
    {
        return CIsdnRoseError::nNOT_AVAILABLE;
    }

    // The user has not counted this diversion.
    const CIsdnDiversion& rDiversion = rCall.m_diversion;
    if (rDiversion.m_eState == eN_PUBLIC_NET_DIVERTING &&
        pRequest->m_nCounter <= std::min(rDiversion.m_nRerouteingCounter, nMAX_DIVERSIONS))
    {
        ++pRequest->m_nCounter;
    }
    return pRequest->m_nCounter > nMAX_DIVERSIONS ? std::optional(CIsdnRoseError::nTOO_MANY_DIVERSIONS) : std::nullopt;
}

} // namespace

void CIsdnDiversionState::HandleDiversionRequest(CIsdnCall& rCall, EIsdnPrimitive ePrimitive, CIsdnIes& rIes)
{
    if (ePrimitive == eISDN_DISCONNECT_REQUEST || ePrimitive == eISDN_RELEASE_REQUEST)
    {
        return EndWithCall(rCall, rIes);
    }
    for (const CIsdnIeFacility* pFacility : rIes.GetIes<CIsdnIeFacility>())
    {
        if (ePrimitive == eISDN_SETUP_REQUEST && pFacility->m_eTag == eFACILITY_DIVERTING_LEG_INFO2_REQ)
        {
            return NoteDivertedCall(rCall, pFacility->m_invoke);
        }
        if (ePrimitive == eISDN_FACILITY_REQUEST && pFacility->m_eTag == eFACILITY_CALL_REROUTEING_REQ)
        {
            return AskForRerouteing(rCall, pFacility->m_invoke);
        }
    }
}

void CIsdnDiversionState::AskForRerouteing(CIsdnCall& rCall, const CIsdnRoseInvoke& rInvoke)
{
    if (Expect(rCall, "HandleDiversionRequest", {eU_DIV_IDLE, eU_PUBLIC_NET_DIVERTING}))
    {
        rCall.m_diversion.m_nInvokeId = rInvoke.m_nInvokeId;
        m_rSignaling.StartTimer(rCall, eISDN_DIV_T1);
        SetState(rCall, eU_DIV_WAIT_ROUTE);
    }
}

void CIsdnDiversionState::EndWithCall(CIsdnCall& rCall, CIsdnIes& rIes)
{
    m_rSignaling.StopTimer(rCall, eISDN_DIV_T1);
    if (rCall.m_diversion.m_eState == eN_DIV_WAIT_ROUTE)
    {
        rIes.Add(std::move(rCall.m_diversion.m_pRerouteingRequestResIe));
    }
    SetState(rCall, rCall.m_rIf.m_info.IsNetworkSide() ? eN_DIV_IDLE : eU_DIV_IDLE);
}

void CIsdnDiversionState::HandleDiversion(CIsdnCall& rCall, int nSenderTei, EIsdnMsgType eType, CIsdnIes& rIes)
{
    if (eType == eISDN_MSG_RELEASE || eType == eISDN_MSG_RELEASE_COMPLETE)
    {
        return m_rSignaling.StopTimer(rCall, eISDN_DIV_T1);
    }
    if (eType == eISDN_MSG_DISCONNECT)
    {
        m_rSignaling.StopTimer(rCall, eISDN_DIV_T1);
    }
    for (CIsdnIeFacility* pFacility : rIes.GetIes<CIsdnIeFacility>())
    {
        if (pFacility->m_eTag == eFACILITY_CALL_REROUTEING_IND)
        {
            HandleRerouteingRequestInvoke(rCall, nSenderTei, *pFacility);
        }
        else if (pFacility->m_eTag == eFACILITY_DIVERTING_LEG_INFO2_IND)
        {
            Expect(rCall, "HandleDivertingLeg2RequestInvoke", {});
        }
        else if (IsAnswerTo(*pFacility, rCall.m_diversion.m_nInvokeId) && rCall.m_rIf.m_info.m_bHandleReroutingAnswer)
        {
            HandleRerouteingAnswer(rCall, *pFacility);
        }
    }
}

void CIsdnDiversionState::HandleRerouteingRequestInvoke(CIsdnCall& rCall, int nSenderTei, CIsdnIeFacility& rFacility)
{
    if (!Expect(rCall, __func__, {eN_DIV_IDLE, eN_PUBLIC_NET_DIVERTING}))
    {
        return;
    }
    const int nInvokeId = rFacility.m_invoke.m_nInvokeId;
    if (const std::optional<int> nError =
            JudgeRerouteing(rCall, rFacility.m_invoke.GetOperation<CIsdnEtsiCallRerouteing>()))
    {
        rFacility.m_eTag = eFACILITY_CONSUMED;
        return m_rSignaling.SendMessage(rCall, nSenderTei, eISDN_MSG_FACILITY,
                                        CIsdnIes(MakeReturnError(nInvokeId, *nError)));
    }
    rCall.m_diversion.m_pRerouteingRequestResIe = MakeReturnResult<CIsdnEtsiCallRerouteing>(nInvokeId).Clone();
    SetState(rCall, eN_DIV_WAIT_ROUTE);
}

void CIsdnDiversionState::HandleRerouteingAnswer(CIsdnCall& rCall, CIsdnIeFacility& rFacility)
{
    constexpr const char* apszHANDLERS[] = {"HandleRerouteingRequestResult", "HandleRerouteingRequestError",
                                            "HandleRerouteingRequestReject"};
    if (Expect(rCall, apszHANDLERS[rFacility.m_eComponentType - eROSE_RETURN_RESULT], {eU_DIV_WAIT_ROUTE}))
    {
        m_rSignaling.StopTimer(rCall, eISDN_DIV_T1);
        rFacility.m_eTag = rFacility.m_eComponentType == eROSE_RETURN_RESULT ? eFACILITY_REROUTEING_ACCEPTED
                                                                             : eFACILITY_REROUTEING_REFUSED;
        SetState(rCall, eU_DIV_IDLE);
    }
}

// It runs only in U_DIV_WAIT_ROUTE.
void CIsdnDiversionState::OnTimerEvent(CIsdnCall& rCall)
{
    IsdnL3StateTrace(eTRACE_DEBUG, "ISDN if %d: Timer Div-T1 expired in state(%s)", rCall.m_rIf.GetIfNum(),
                     apszDIVERSION_STATES[rCall.m_diversion.m_eState]);
    if (rCall.m_rIf.m_info.m_bHandleReroutingAnswer)
    {
        CIsdnIeFacility refusal;
        refusal.m_eTag = eFACILITY_REROUTEING_REFUSED;
        refusal.m_eComponentType = eROSE_REJECT;
        refusal.m_reject.m_nInvokeId = rCall.m_diversion.m_nInvokeId;
        m_rSignaling.CallPrimitive(rCall, eISDN_FACILITY_INDICATION, CIsdnIes(std::move(refusal)));
    }
    SetState(rCall, eU_DIV_IDLE);
}

} // namespace JxTech
