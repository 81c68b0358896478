/*
 * Keeps the state of the advice of charge at the end of a call (AOC-E) and edits the facility
 * elements that pass by. HandleAocCCMsg sees requests from call control and adds elements to them,
 * while HandleAocIsdnMsg sees messages from the line and tags or adds elements for the service.
 * Both work on the call's m_aoc. Its U states belong to the side that asks for charges and its N
 * states to the side that is asked, so a call stays within one of the two groups.
 */
#include "IsdnQ931/CIsdnAocState.h"

#include "IsdnBase/IsdnTrace.h"
#include "IsdnQ931/FacilityAnswers.h"
#include "IsdnRose/EtsiAoc.h"

#include <algorithm>

namespace JxTech
{

namespace
{

using enum CIsdnAoc::EState;
using enum CIsdnInterfaceInfo::EAocESupport;

// By CIsdnAoc::EState.
constexpr const char* apszAOC_STATES[] = {"U_AOC_IDLE", "U_AOC_REQUEST", "U_AOC_ACTIVE",
                                          "N_AOC_IDLE", "N_AOC_REQUEST", "N_AOC_ACTIVE"};

// What the network sends back while a call is set up, and what it clears with.
constexpr EIsdnPrimitive aeBACKWARD_REQUESTS[] = {eISDN_ALERTING_REQUEST,   eISDN_MORE_INFO_REQUEST,
                                                  eISDN_PROCEEDING_REQUEST, eISDN_PROGRESS_REQUEST,
                                                  eISDN_SETUP_RESPONSE,     eISDN_FACILITY_REQUEST};
constexpr EIsdnMsgType aeBACKWARD_MESSAGES[] = {eISDN_MSG_ALERTING,        eISDN_MSG_SETUP_ACKNOWLEDGE,
                                                eISDN_MSG_CALL_PROCEEDING, eISDN_MSG_PROGRESS,
                                                eISDN_MSG_CONNECT,         eISDN_MSG_FACILITY};
constexpr EIsdnMsgType aeCLEARING_MESSAGES[] = {eISDN_MSG_DISCONNECT, eISDN_MSG_RELEASE, eISDN_MSG_RELEASE_COMPLETE};

CIsdnInterfaceInfo::EAocESupport GetSupport(const CIsdnCall& rCall)
{
    return rCall.m_rIf.m_info.m_eAocESupport;
}

// In these modes charges may come although nobody asked. It decides both whether the user side
// passes them on and whether the network side acts as if it had been asked.
bool ChargesWithoutRequest(const CIsdnCall& rCall)
{
    return GetSupport(rCall) == eAOC_TRANSPARENT || GetSupport(rCall) == eAOC_AUTOMATIC;
}

bool IsInvoke(const CIsdnIeFacility& rFacility, EIsdnRoseOperation eOperation)
{
    return rFacility.m_eComponentType == eROSE_INVOKE && rFacility.m_invoke.m_eOperation == eOperation;
}

// Takes a pointer so that it can serve as the predicate over GetIes, which yields pointers.
bool IsAocE(const CIsdnIeFacility* pFacility)
{
    return IsInvoke(*pFacility, eROSE_AOC_E_CURRENCY) || IsInvoke(*pFacility, eROSE_AOC_E_CHARGING_UNIT);
}

void SetState(CIsdnCall& rCall, CIsdnAoc::EState eState)
{
    IsdnL3StateTrace(eTRACE_DEBUG, "If %d Call %#02x changed AOC-E state from %s to %s", rCall.m_rIf.GetIfNum(),
                     rCall.m_nCallRef, apszAOC_STATES[rCall.m_aoc.m_eState], apszAOC_STATES[eState]);
    rCall.m_aoc.m_eState = eState;
}

// Traces why not.
bool Fits(const CIsdnCall& rCall, const char* pszHandler, bool bStateFits, bool bMessageFits)
{
    // The state is judged first: when neither fits, the trace speaks of an unexpected event and
    // not of the message.
    if (!bStateFits || !bMessageFits)
    {
        IsdnL3StateTrace(eTRACE_ERROR, "ISDN if %d: %s %s in state %s", rCall.m_rIf.GetIfNum(),
                         bStateFits ? "Message Incompatible AOC" : "Unexpected AOC event", pszHandler,
                         apszAOC_STATES[rCall.m_aoc.m_eState]);
    }
    return bStateFits && bMessageFits;
}

// The answer is only prepared here. It waits in m_aoc until call control sends something back to
// the caller, and HandleAocCCMsg puts it into that. A second request in the meantime no longer
// finds the idle state, so it cannot replace the waiting answer.
void HandleChargingRequestInvoke(CIsdnCall& rCall, EIsdnMsgType eType, CIsdnIeFacility& rFacility)
{
    CIsdnAoc& rAoc = rCall.m_aoc;
    if (!Fits(rCall, __func__, rAoc.m_eState == eN_AOC_IDLE, true))
    {
        return;
    }
    const int nInvokeId = rFacility.m_invoke.m_nInvokeId;
    rAoc.m_bAccepted = eType == eISDN_MSG_SETUP && GetSupport(rCall) != eAOC_NO;
    if (rAoc.m_bAccepted)
    {
        rAoc.m_pChargingRequestRespIe = MakeReturnResult<CIsdnEtsiAocChargingRequest>(nInvokeId).Clone();
    }
    else
    {
        // A request in a later message than SETUP is refused for the call state, even when the
        // service is supported. One in the SETUP is refused only when there is no support.
        const int nError =
            eType == eISDN_MSG_SETUP ? CIsdnRoseError::nNOT_AVAILABLE : CIsdnRoseError::nINVALID_CALL_STATE;
        rAoc.m_pChargingRequestRespIe = MakeReturnError(nInvokeId, nError).Clone();
        // A refused request is marked as consumed, as it is answered here. An accepted one keeps
        // its tag.
        rFacility.m_eTag = eFACILITY_CONSUMED;
    }
    SetState(rCall, eN_AOC_REQUEST);
}

void HandleAocEInvoke(CIsdnCall& rCall, EIsdnMsgType eType, CIsdnIeFacility& rFacility)
{
    const bool bAsked = rCall.m_aoc.m_eState == eU_AOC_ACTIVE;
    const bool bMessageFits =
        std::ranges::count(aeBACKWARD_MESSAGES, eType) + std::ranges::count(aeCLEARING_MESSAGES, eType) > 0;
    // After an accepted request charges are wanted only in explicit mode, and without one only in
    // the modes that need none. So when the network has refused, the state is idle again, and
    // charges that arrive in explicit mode are consumed.
    const bool bWanted = bAsked ? GetSupport(rCall) == eAOC_EXPLICIT : ChargesWithoutRequest(rCall);
    // Fits comes first so that a misplaced invoke is traced in any mode. Such an invoke keeps its
    // tag.
    if (Fits(rCall, __func__, bAsked || rCall.m_aoc.m_eState == eU_AOC_IDLE, bMessageFits) && !bWanted)
    {
        rFacility.m_eTag = eFACILITY_CONSUMED;
    }
}

void HandleChargingRequestAnswer(CIsdnCall& rCall, EIsdnMsgType eType, CIsdnIeFacility& rFacility)
{
    // Whatever else counts as an answer to the request is taken as a refusal.
    const bool bAccepted = rFacility.m_eComponentType == eROSE_RETURN_RESULT;
    if (Fits(rCall, bAccepted ? "HandleChargingRequestResult" : "HandleChargingRequestError",
             rCall.m_aoc.m_eState == eU_AOC_REQUEST, std::ranges::count(aeBACKWARD_MESSAGES, eType) > 0))
    {
        rFacility.m_eTag = bAccepted ? eFACILITY_CHARGING_ACCEPTED : eFACILITY_CHARGING_REFUSED;
        SetState(rCall, bAccepted ? eU_AOC_ACTIVE : eU_AOC_IDLE);
    }
}

} // namespace

void CIsdnAocState::HandleAocCCMsg(CIsdnCall& rCall, EIsdnPrimitive ePrimitive, CIsdnIes& rIes)
{
    CIsdnAoc& rAoc = rCall.m_aoc;
    if (rAoc.m_eState == eU_AOC_IDLE && ePrimitive == eISDN_SETUP_REQUEST && GetSupport(rCall) == eAOC_EXPLICIT)
    {
        CIsdnRoseInvoke& rInvoke = rIes.Add<CIsdnIeFacility>().m_invoke;
        // The ID is kept with the call, since HandleAocIsdnMsg recognizes the answer by it.
        rInvoke.m_nInvokeId = rAoc.m_nInvokeId = CIsdnIeFacility::GetNextInvokeId();
        rInvoke.SetOperation<CIsdnEtsiAocChargingRequest>();
        SetState(rCall, eU_AOC_REQUEST);
    }
    else if (rAoc.m_eState == eN_AOC_REQUEST && std::ranges::count(aeBACKWARD_REQUESTS, ePrimitive) > 0)
    {
        // This moves the answer out of the call, so it can be sent only once. The change of state
        // below keeps the next request from coming here again.
        rIes.Add(std::move(rAoc.m_pChargingRequestRespIe));
        SetState(rCall, rAoc.m_bAccepted ? eN_AOC_ACTIVE : eN_AOC_IDLE);
    }
    else if (rAoc.m_eState == eN_AOC_ACTIVE &&
             (ePrimitive == eISDN_DISCONNECT_REQUEST || ePrimitive == eISDN_RELEASE_REQUEST))
    {
        // In transparent mode nothing is added, and the elements go out as call control gave them.
        // In the other two the caller is told at least that no charge is available, unless an
        // AOC-E element is already there.
        const bool bPromised = GetSupport(rCall) == eAOC_AUTOMATIC || GetSupport(rCall) == eAOC_EXPLICIT;
        if (bPromised && std::ranges::none_of(rIes.GetIes<CIsdnIeFacility>(), IsAocE))
        {
            CIsdnRoseInvoke& rInvoke = rIes.Add<CIsdnIeFacility>().m_invoke;
            rInvoke.m_nInvokeId = CIsdnIeFacility::GetNextInvokeId();
            rInvoke.SetOperation<CIsdnEtsiAocECurrency>().m_bChargeNotAvailable = true;
        }
        // A release request that follows a disconnect request finds the idle state and so adds no
        // second charge.
        SetState(rCall, eN_AOC_IDLE);
    }
}

void CIsdnAocState::HandleAocIsdnMsg(CIsdnCall& rCall, EIsdnMsgType eType, CIsdnIes& rIes)
{
    for (CIsdnIeFacility* pFacility : rIes.GetIes<CIsdnIeFacility>())
    {
        if (IsInvoke(*pFacility, eROSE_CHARGING_REQUEST))
        {
            HandleChargingRequestInvoke(rCall, eType, *pFacility);
        }
        else if (IsAocE(pFacility))
        {
            HandleAocEInvoke(rCall, eType, *pFacility);
        }
        else if (IsAnswerTo(*pFacility, rCall.m_aoc.m_nInvokeId))
        {
            HandleChargingRequestAnswer(rCall, eType, *pFacility);
        }
    }

    // To the service it looks as if the user had asked.
    if (eType == eISDN_MSG_SETUP && rCall.m_aoc.m_eState == eN_AOC_IDLE && ChargesWithoutRequest(rCall))
    {
        // This comes after the loop on purpose. A real request in the same SETUP has already left
        // the idle state, so the service never sees two. No answer is owed to the caller here, and
        // the state goes straight to active.
        CIsdnIeFacility& rRequest = rIes.Add<CIsdnIeFacility>();
        rRequest.m_eTag = eFACILITY_CHARGING_REQUEST_IND;
        rRequest.m_invoke.SetOperation<CIsdnEtsiAocChargingRequest>();
        SetState(rCall, eN_AOC_ACTIVE);
    }
}

} // namespace JxTech
