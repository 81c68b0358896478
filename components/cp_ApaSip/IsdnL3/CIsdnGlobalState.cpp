/*
 * Drives the RESTART and maintenance exchanges between the peer, reached through m_rDownward, and
 * the service, reached through m_rUpward. Primitives and messages enter through the two dispatch
 * methods, which first set the link for answers in m_nTei; the state kept in the CIsdnGlobalCall
 * then selects the reaction. A restart starts in BeginRestart, gathers answers in m_progress until
 * they suffice or a timer, a STATUS or a link change ends it, and finishes in Reset. Further
 * restarts from the peer wait in m_dequePending and are run one after the other.
 */
#include "IsdnL3/CIsdnGlobalState.h"

#include "Basic/JxAssert.h"
#include "IsdnBase/IsdnTrace.h"
#include "IsdnIe/CIsdnIeChannelIdentification.h"
#include "IsdnIe/IndicatorIes.h"

namespace JxTech
{

namespace
{

using CChannels = CIsdnIeChannelIdentification;

const char* GetStateText(const CIsdnGlobalCall& rCall)
{
    return CIsdnGlobalCall::ConvertStateToText(rCall.m_eState);
}

void SetState(CIsdnGlobalCall& rCall, EIsdnRestartState eState)
{
    // The trace reads the old state from the call, so it has to come before the assignment.
    IsdnL3StateTrace(eTRACE_DEBUG, "CIsdnGlobalState::SetState - If %d Call 00 changed from %s to %s",
                     rCall.m_rIf.GetIfNum(), GetStateText(rCall), CIsdnGlobalCall::ConvertStateToText(eState));
    rCall.m_eState = eState;
}

// Of a RESTART or its acknowledgement.
bool IsValid(const CIsdnGlobalCall& rCall, const CIsdnIes& rIes)
{
    const auto* pIndicator = rIes.GetIe<CIsdnIeRestartIndicator>();
    const auto* pChannels = rIes.GetIe<CChannels>();
    if (pIndicator == nullptr)
    {
        return false;
    }
    if (pChannels == nullptr)
    {
        // Without a channel list only a class that covers whole interfaces makes sense; "indicated
        // channels" would point at nothing.
        return pIndicator->m_eClass != eRESTART_INDICATED;
    }
    // Nobody would confirm such channels, and the line would take no call until T317 has expired.
    if (rCall.m_rIf.m_info.IsBasicRate() && pChannels->m_eInterfaceType != eCHANNEL_ID_BASIC)
    {
        return false;
    }
    // A channel list contradicts a restart of all interfaces, and "any channel" names none that
    // could be restarted or compared with the answers.
    return pIndicator->m_eClass != eRESTART_ALL_INTERFACES && !pChannels->m_bAnyChannel;
}

// A restart may be answered channel by channel.
void Merge(std::optional<CIsdnIes>& rAnswers, const CIsdnIes& rAnswer)
{
    if (!rAnswers)
    {
        rAnswers = rAnswer;
        return;
    }
    const auto* pIndicator = rAnswer.GetIe<CIsdnIeRestartIndicator>();
    auto* pMergedIndicator = rAnswers->GetIe<CIsdnIeRestartIndicator>();
    // The wider class wins and stays: once one answer speaks for a whole interface, a later one
    // for single channels does not narrow the merged class again.
    if (JX_ASSERT(pIndicator != nullptr && pMergedIndicator != nullptr) && pIndicator->m_eClass != eRESTART_INDICATED)
    {
        pMergedIndicator->m_eClass = pIndicator->m_eClass;
    }

    if (const auto* pChannels = rAnswer.GetIe<CChannels>())
    {
        auto* pMerged = rAnswers->GetIe<CChannels>();
        // Earlier answers may have come without a channel list, in which case this one's becomes
        // the start of the merged list. Acknowledgements for channel 1 and then channel 2 end up
        // as one list with both.
        CChannels& rMerged = pMerged != nullptr ? *pMerged : rAnswers->Add(*pChannels);
        for (const int nChannel : pChannels->GetChannelSet())
        {
            rMerged.AddChannelSet(nChannel);
        }
    }
}

bool CoversRestart(const CIsdnGlobalCall& rCall, const CIsdnIes& rAnswers)
{
    const CIsdnIes& rRestart = rCall.m_restart.m_ies;
    const auto* pIndicator = rAnswers.GetIe<CIsdnIeRestartIndicator>();
    if (pIndicator == nullptr || rRestart.GetIe<CIsdnIeRestartIndicator>() == nullptr)
    {
        IsdnL3MsgTrace(eTRACE_ERROR, "ISDN : Unexpected Restart Indicator Restart Class, ignoring...");
        return false;
    }
    // An answer for a whole interface covers whatever was asked, so its channels need no
    // comparison.
    if (pIndicator->m_eClass != eRESTART_INDICATED)
    {
        return true;
    }

    const auto* pAsked = rRestart.GetIe<CChannels>();
    if (pAsked == nullptr)
    {
        // The restart named no channels and so means the whole interface: single answers must then
        // add up to all of its channels, as the service listed them with its request.
        pAsked = rCall.m_progress.m_channelIes.GetIe<CChannels>();
    }
    const auto* pAnswered = rAnswers.GetIe<CChannels>();
    if (pAsked == nullptr || pAnswered == nullptr)
    {
        IsdnL3MsgTrace(eTRACE_ERROR, "ISDN : Mandatory Channel Identification Channel Id missing, ignoring...");
        return false;
    }
    // If channels 1, 2 and 3 were asked for, answers for 1 and 3 do not suffice until 2 has come
    // too. Answered channels that nobody asked for do no harm.
    return std::ranges::all_of(pAsked->GetChannelSet(), [&](int nChannel) { return pAnswered->HasChannel(nChannel); });
}

} // namespace

// A timer's key holds a plain pointer to its call, so a call must outlive the timers that run for
// it.
CIsdnGlobalState::CIsdnGlobalState(IIsdnCCbMessage& rUpward, ILapdDlMessage& rDownward, CIsdnTimerMux& rMux)
    : m_rUpward(rUpward), m_rDownward(rDownward),
      m_timers(rMux, [this](const TTimer& rTimer) { OnTimer(*rTimer.first, rTimer.second); })
{
}

bool CIsdnGlobalState::IsClassIndChanRestartIndPresent(const CIsdnIes& rIes)
{
    // Reset empties m_restart, so the answer is also false when no restart is under way.
    const auto* pIndicator = rIes.GetIe<CIsdnIeRestartIndicator>();
    return pIndicator != nullptr && pIndicator->m_eClass == eRESTART_INDICATED;
}

void CIsdnGlobalState::DispatchCCbMsg(CIsdnGlobalCall& rCall, const CIsdnCCbMessage& rMessage)
{
    // The last message may have left another link here, and a primitive names none.
    rCall.m_nTei = rCall.m_rIf.m_info.m_nTei;
    switch (rMessage.m_ePrimitive)
    {
    case eISDN_MANAGEMENT_RESTART_REQUEST:
        return ManagementRestartRequest(rCall, rMessage.m_ies, rMessage.m_channelIes);
    case eISDN_GLOBAL_RESTART_CONFIRM:
        // It is the presence of the number that marks the last confirmation, not its value: 0
        // counts as well.
        return RestartConfirm(rCall, rMessage.m_ies, rMessage.m_nFirst.has_value());
    case eISDN_MANAGEMENT_SERVICE_CONFIRM:
        // The type and the discriminator are those that HandleMaintenance stored for the peer's
        // last maintenance message, so that the answer matches what was asked.
        return SendMessage(rCall, rCall.m_nTei, rCall.m_rIf.m_eServiceAcknowledge, rMessage.m_ies,
                           rCall.m_rIf.m_eMaintenancePd);
    default:
        return IsdnL3StateTrace(eTRACE_ERROR, "ISDN if %d: Unexpected primitive %s in state %s", rCall.m_rIf.GetIfNum(),
                                CIsdnCCbMessage::ConvertPrimitiveToText(rMessage.m_ePrimitive), GetStateText(rCall));
    }
}

void CIsdnGlobalState::ManagementRestartRequest(CIsdnGlobalCall& rCall, const CIsdnIes& rRestartIes,
                                                const CIsdnIes& rChannelIes)
{
    // One restart runs at a time: a request during another one, whichever side began that, has no
    // effect.
    if (!rCall.IsRestarting())
    {
        SendMessage(rCall, rCall.m_nTei, eISDN_MSG_RESTART, rRestartIes);
        StartTimer(rCall, eISDN_T316);
        // CoversRestart falls back on this list when the RESTART itself names no channels.
        rCall.m_progress.m_channelIes = rChannelIes;
        BeginRestart(rCall, {rRestartIes, rCall.m_nTei}, eREST1_RESTART_REQ);
    }
}

void CIsdnGlobalState::RestartConfirm(CIsdnGlobalCall& rCall, const CIsdnIes& rIes, bool bLast)
{
    if (!rCall.IsRestarting())
    {
        return SendStatus(rCall, eISDN_CAUSE_INVALID_CALL_REFERENCE);
    }
    std::optional<CIsdnIes>& rConfIes = rCall.m_progress.m_confIes;
    Merge(rConfIes, rIes);
    // The sum of all confirmations so far is judged, not just the newest one. The last
    // confirmation ends the wait even if channels are still missing.
    if (!CoversRestart(rCall, *rConfIes) && !bLast)
    {
        return;
    }

    if (rCall.m_eState == eREST1_RESTART_REQ)
    {
        // Only the service's half is done. T316 goes on if the peer has not acknowledged yet, and
        // the restart stays in REST1 until it has.
        m_timers.Stop({&rCall, eISDN_T317});
        rCall.m_progress.m_bOwnSideDone = true;
        EndOwnRestartIfDone(rCall);
    }
    else
    {
        // This has to precede EndPeersRestart, whose Reset destroys the confirmations that
        // rConfIes refers to.
        m_rUpward.SendCCbMessage({rCall.GetCCbCall(), eISDN_MANAGEMENT_RESTART_CONFIRM, *rConfIes, 1});
        EndPeersRestart(rCall);
    }
}

void CIsdnGlobalState::DispatchIsdnMsg(CIsdnGlobalCall& rCall, const CIsdnMessage& rMessage)
{
    // What came to the whole bus is answered on the own link.
    rCall.m_nTei = rMessage.IsBroadcast() ? rCall.m_rIf.m_info.m_nTei : rMessage.m_nTei;
    if (rMessage.m_header.m_ePd != eISDN_PD_Q931)
    {
        return HandleMaintenance(rCall, rMessage);
    }
    switch (rMessage.m_eType)
    {
    case eISDN_MSG_RESTART:
        return HandleRestart(rCall, rMessage.m_ies);
    case eISDN_MSG_RESTART_ACKNOWLEDGE:
        return HandleRestartAck(rCall, rMessage.m_ies);
    case eISDN_MSG_STATUS:
        return HandleStatus(rCall, rMessage.m_ies);
    default:
        if (rMessage.m_header.m_nCallRefLength > 0) // Without a call reference it is for a service that is not here.
        {
            SendStatus(rCall, eISDN_CAUSE_INVALID_CALL_REFERENCE);
        }
    }
}

void CIsdnGlobalState::HandleMaintenance(CIsdnGlobalCall& rCall, const CIsdnMessage& rMessage)
{
    const CIsdnIes& rIes = rMessage.m_ies;
    // Kept on the interface because the service's confirmation comes later and does not tell which
    // discriminator the peer used.
    rCall.m_rIf.m_eMaintenancePd = rMessage.m_header.m_ePd;

    // Some exchanges number the two messages the other way round under this discriminator. This side never begins, so
    // what the peer begins is a SERVICE.
    const bool bReversed = rMessage.m_header.m_ePd == eISDN_PD_MAINTENANCE_NI2 &&
                           rMessage.m_eType == eISDN_MSG_SERVICE_ACKNOWLEDGE && rCall.m_eDirection == eISDN_INBOUND;
    // In the reversed case the peer opens with SERVICE ACKNOWLEDGE, and the service's confirmation
    // then goes out as SERVICE.
    rCall.m_rIf.m_eServiceAcknowledge = bReversed ? eISDN_MSG_SERVICE : eISDN_MSG_SERVICE_ACKNOWLEDGE;

    if (rMessage.m_eType == eISDN_MSG_SERVICE_ACKNOWLEDGE && !bReversed)
    {
        IsdnL3MsgTrace(eTRACE_ERROR, "ISDN if %d: Unhandled Service Ack MSG, ignoring...", rCall.m_rIf.GetIfNum());
    }
    else if (rMessage.m_eType != eISDN_MSG_SERVICE && !bReversed)
    {
        SendStatus(rCall, eISDN_CAUSE_INVALID_CALL_REFERENCE);
    }
    else if (rIes.GetIe<CIsdnIeChangeStatus>() == nullptr || rIes.GetIe<CChannels>() == nullptr)
    {
        SendStatus(rCall, eISDN_CAUSE_INVALID_IE_CONTENTS);
    }
    else
    {
        m_rUpward.SendCCbMessage({rCall.GetCCbCall(), eISDN_MANAGEMENT_SERVICE_REQUEST, rIes});
    }
}

void CIsdnGlobalState::HandleRestart(CIsdnGlobalCall& rCall, const CIsdnIes& rIes)
{
    if (!IsValid(rCall, rIes))
    {
        SendStatus(rCall, eISDN_CAUSE_INVALID_IE_CONTENTS);
    }
    else if (rCall.m_eState == eREST0_RESTART_NULL)
    {
        BeginRestart(rCall, {rIes, rCall.m_nTei}, eREST2_RESTART);
    }
    else if (rCall.m_eState == eREST1_RESTART_REQ)
    {
        // When both sides start a restart, this side carries on with its own; the peer's is
        // refused and not queued.
        SendStatus(rCall, eISDN_CAUSE_INVALID_CALL_REFERENCE);
    }
    else if (rCall.m_dequePending.size() == uMAX_PENDING_RESTARTS)
    {
        // The queue is bounded: with 30 restarts waiting, the next one is traced and dropped.
        IsdnL3StateTrace(eTRACE_ERROR, "ISDN if %d: Unhandled Restart MSG in state %s.", rCall.m_rIf.GetIfNum(),
                         GetStateText(rCall));
    }
    else
    {
        IsdnL3StateTrace(eTRACE_WARNING, "ISDN if %d: Multiple Restart MSG in state %s.", rCall.m_rIf.GetIfNum(),
                         GetStateText(rCall));
        // The link is stored along with the restart, since m_nTei will have changed with later
        // messages by the time this one is run and acknowledged.
        rCall.m_dequePending.push_back({rIes, rCall.m_nTei});
    }
}

void CIsdnGlobalState::HandleRestartAck(CIsdnGlobalCall& rCall, const CIsdnIes& rIes)
{
    if (!IsValid(rCall, rIes))
    {
        return SendStatus(rCall, eISDN_CAUSE_INVALID_IE_CONTENTS);
    }
    if (rCall.m_eState != eREST1_RESTART_REQ)
    {
        return SendStatus(rCall, eISDN_CAUSE_INVALID_CALL_REFERENCE);
    }
    // The first valid acknowledgement stops T316, even if it covers only some of the channels.
    // More can be merged as long as the service is not done; after that the restart ends with
    // whatever has been acknowledged.
    m_timers.Stop({&rCall, eISDN_T316});
    Merge(rCall.m_progress.m_ackIes, rIes);
    EndOwnRestartIfDone(rCall);
}

void CIsdnGlobalState::HandleStatus(CIsdnGlobalCall& rCall, const CIsdnIes& rIes)
{
    // In REST0 a STATUS is ignored and, above all, not answered with another STATUS, which could
    // go back and forth without end.
    if (rCall.IsRestarting())
    {
        const auto* pState = rIes.GetIe<CIsdnIeCallState>();
        const bool bCompatible =
            pState != nullptr && CIsdnIeCallState::IsCompatibleCallState(rCall.GetCallStateValue(), pState->m_eValue,
                                                                         rCall.m_rIf.m_info.m_eSwitchType);
        // Here 0 stands for compatible and 1 for incompatible, the reverse of a restart
        // confirmation, where 1 is success.
        m_rUpward.SendCCbMessage({rCall.GetCCbCall(), eISDN_STATUS_MANAGEMENT_INDICATION, rIes, bCompatible ? 0 : 1});

        // A peer that does not know RESTART says so, and will never acknowledge it.
        if (rCall.m_eState == eREST1_RESTART_REQ && pState != nullptr && pState->m_eValue == eCALL_STATE_NULL)
        {
            GiveUpRestart(rCall);
        }
    }
}

void CIsdnGlobalState::OnDataLinkChanged(CIsdnGlobalCall& rCall)
{
    if (rCall.IsRestarting())
    {
        GiveUpRestart(rCall);
    }
}

// A restart's timers run only while it does, T316 only in REST1.
void CIsdnGlobalState::OnTimer(CIsdnGlobalCall& rCall, EIsdnL3TimerId eTimer)
{
    IsdnL3StateTrace(eTRACE_DEBUG, "ISDN if %d: Timer %s expired in state %s", rCall.m_rIf.GetIfNum(),
                     ConvertTimerToText(eTimer), GetStateText(rCall));
    if (eTimer == eISDN_T316)
    {
        HandleT316(rCall);
    }
    else if (rCall.m_eState == eREST1_RESTART_REQ)
    {
        // The service's time is up, which counts as done. Without an acknowledgement from the peer
        // the restart still goes on under T316.
        rCall.m_progress.m_bOwnSideDone = true;
        EndOwnRestartIfDone(rCall);
    }
    else
    {
        // After the timeout report EndPeersRestart still acknowledges those channels that the
        // service has confirmed in time.
        m_rUpward.SendCCbMessage(
            {.m_call = rCall.GetCCbCall(), .m_ePrimitive = eISDN_TIMEOUT_INDICATION, .m_eTimer = eTimer});
        EndPeersRestart(rCall);
    }
}

// A repetition would end the calls that the line has taken meanwhile.
void CIsdnGlobalState::HandleT316(CIsdnGlobalCall& rCall)
{
    // The exchange returns the old flag and sets it. On the first expiry it yields false and
    // RESTART is repeated, unless the interface has a call; on the second it yields true and the
    // restart is given up. RESTART is thus sent twice at most.
    if (std::exchange(rCall.m_progress.m_bRepeated, true) || rCall.m_rIf.GetIsdnCall(0) != nullptr)
    {
        return GiveUpRestart(rCall);
    }
    // The interface's own link is used because a message received since then may have changed
    // m_nTei.
    SendMessage(rCall, rCall.m_rIf.m_info.m_nTei, eISDN_MSG_RESTART, rCall.m_restart.m_ies);
    StartTimer(rCall, eISDN_T316);
}

void CIsdnGlobalState::StartTimer(CIsdnGlobalCall& rCall, EIsdnL3TimerId eTimer)
{
    m_timers.Start({&rCall, eTimer}, rCall.m_rIf.GetTimerMs(eTimer));
}

// Whoever has asked for it, the service restarts its channels and confirms.
void CIsdnGlobalState::BeginRestart(CIsdnGlobalCall& rCall, CIsdnGlobalCall::SRestart restart, EIsdnRestartState eState)
{
    rCall.m_restart = std::move(restart);
    StartTimer(rCall, eISDN_T317);
    m_rUpward.SendCCbMessage({rCall.GetCCbCall(), eISDN_MANAGEMENT_RESTART_REQUEST, rCall.m_restart.m_ies});
    SetState(rCall, eState);
}

void CIsdnGlobalState::EndOwnRestartIfDone(CIsdnGlobalCall& rCall)
{
    const std::optional<CIsdnIes>& rAckIes = rCall.m_progress.m_ackIes;
    // The acknowledgement and the service's half may come in either order, so each of them calls
    // this method and the later one ends the restart.
    if (rAckIes && rCall.m_progress.m_bOwnSideDone)
    {
        // The result is 1 only if the acknowledgements cover the restart: channels 1 to 3 asked
        // for and only 1 and 2 acknowledged give 0.
        m_rUpward.SendCCbMessage(
            {rCall.GetCCbCall(), eISDN_MANAGEMENT_RESTART_CONFIRM, *rAckIes, CoversRestart(rCall, *rAckIes) ? 1 : 0});
        Reset(rCall);
    }
}

void CIsdnGlobalState::EndPeersRestart(CIsdnGlobalCall& rCall)
{
    // If T317 has expired before any confirmation, there is nothing to acknowledge and the peer
    // gets no answer.
    if (const std::optional<CIsdnIes>& rConfIes = rCall.m_progress.m_confIes)
    {
        const auto* pChannels = rConfIes->GetIe<CChannels>();
        // A list that is there but empty means that none of the channels exists here. No list at
        // all is a confirmation for the whole interface and is acknowledged.
        pChannels != nullptr && pChannels->GetChannelSet().empty()
            ? SendStatus(rCall, eISDN_CAUSE_NO_SUCH_CHANNEL)
            : SendMessage(rCall, rCall.m_restart.m_nTei, eISDN_MSG_RESTART_ACKNOWLEDGE, *rConfIes);
    }
    // Only now, because the answer above still needs the confirmations, the sender's link and, in
    // a STATUS, the state REST2. The queue survives the reset.
    Reset(rCall);
    if (!rCall.m_dequePending.empty())
    {
        // The argument is taken by value, so the restart has been moved out of the queue before
        // its emptied element is removed.
        BeginRestart(rCall, std::move(rCall.m_dequePending.front()), eREST2_RESTART);
        rCall.m_dequePending.pop_front();
    }
}

// The service keeps its channels closed until it hears how the restart has ended.
void CIsdnGlobalState::GiveUpRestart(CIsdnGlobalCall& rCall)
{
    // The 0 reports failure. The restart's own elements go along, so this must come before Reset.
    m_rUpward.SendCCbMessage({rCall.GetCCbCall(), eISDN_MANAGEMENT_RESTART_CONFIRM, rCall.m_restart.m_ies, 0});
    Reset(rCall);
}

void CIsdnGlobalState::Reset(CIsdnGlobalCall& rCall)
{
    // The timers of all global calls share this container; only those of this call may be stopped.
    m_timers.StopIf([&](const TTimer& rTimer) { return rTimer.first == &rCall; });
    rCall.m_restart = {};
    rCall.m_progress = {};
    SetState(rCall, eREST0_RESTART_NULL);
}

void CIsdnGlobalState::SendMessage(CIsdnGlobalCall& rCall, int nTei, EIsdnMsgType eType, const CIsdnIes& rIes,
                                   EIsdnProtocolDiscriminator ePd)
{
    const CIsdnInterface& rIf = rCall.m_rIf;
    IsdnL3MsgTrace(eTRACE_DEBUG, "%d > Call 0-%s SEND %s (%d)", rIf.GetIfNum(),
                   ConvertDirection2Text(rCall.m_eDirection), ConvertMsgType2Text(eType, ePd), eType);
    const CIsdnHeader header = rIf.MakeHeader(CIsdnCCbCall::nGLOBAL_CALL_REF, rCall.m_eDirection, ePd);
    m_rDownward.SendDlMessage({rIf.GetIfNum(), eDL_DATA_REQUEST, nTei,
                               CIsdnMessage::GenerateDlc(rIf.m_info, nTei, false, header, eType, rIes)});
}

void CIsdnGlobalState::SendStatus(CIsdnGlobalCall& rCall, EIsdnIeCauseValue eCause)
{
    CIsdnIes ies = rCall.m_rIf.MakeCause(eCause);
    // The state is read at this moment, so a STATUS about a restart must be sent before Reset.
    ies.Add(CIsdnIeCallState(rCall.GetCallStateValue()));
    SendMessage(rCall, rCall.m_nTei, eISDN_MSG_STATUS, ies);
}

} // namespace JxTech
