#include "EpServ/CCallCompletionList.h"

#include "Basic/JxAssert.h"

#include <algorithm>
#include <tuple>

namespace JxTech
{

namespace
{

using CRecord = CCallCompletionList::CCallCompletion;

constexpr unsigned uTICKS_PER_MINUTE = 60;

// By ECallCompletionKind.
constexpr SVornMsgInfo ms_astACTIVATED[] = {{"CallCompletionBusySubcriberActivated", 120, eSEV_DEBUG},
                                            {"CallCompletionNoReplyActivated", 160, eSEV_DEBUG},
                                            {"CallCompletionAutomaticReactivation", 200, eSEV_DEBUG}};
// By ECallCompletionEnd.
constexpr SVornMsgInfo ms_astCCBS_ENDED[] = {{"CallCompletionBusySubcriberDeactivated", 130, eSEV_DEBUG},
                                             {"CallCompletionBusySubscriberExpired", 150, eSEV_DEBUG},
                                             {"CallCompletionBusySubcriberCompleted", 140, eSEV_DEBUG}};
constexpr SVornMsgInfo ms_astCCNR_ENDED[] = {{"CallCompletionNoReplyDeactivated", 170, eSEV_DEBUG},
                                             {"CallCompletionNoReplyExpired", 190, eSEV_DEBUG},
                                             {"CallCompletionNoReplyCompleted", 180, eSEV_DEBUG}};
constexpr SVornMsgInfo ms_stMONITORING_FAILURE{"CallCompletionMonitoringFailure", 210, eSEV_ERROR};

CString DescribeTarget(const CCallProperties& rDestination)
{
    CString strTarget;
    if (rDestination.GetPropertyStr(uCP_URI, strTarget))
    {
        return strTarget;
    }
    const bool bUser =
        rDestination.GetPropertyStr(uCP_USER, strTarget) || rDestination.GetPropertyStr(uCP_E164, strTarget);
    if (CString strHost; rDestination.GetPropertyStr(uCP_HOST, strHost))
    {
        return bUser ? strTarget + '@' + strHost : strHost;
    }
    JX_ASSERT(bUser);
    return strTarget;
}

bool IsBefore(const CRecord& rA, const CRecord& rB)
{
    const auto key = [](const CRecord& rRecord) {
        return std::tuple<std::string_view, int32_t, const CCallProperties&>(
            rRecord.m_stCall.m_source.GetName(), rRecord.m_eType, rRecord.m_stCall.m_destinationFinal);
    };
    return key(rA) < key(rB);
}

} // namespace

void CCallCompletionList::ActivateCallCompletion(const SCallToComplete& rstCall, ECallCompletionKind eKind)
{
    IEpServProvision* const pProvision = m_rOwner.GetEpServProvision();
    if (pProvision == nullptr)
    {
        return;
    }
    JX_ASSERT(rstCall.m_source.GetType() == CCallInterfaceId::nINT_TYPE_FXS);
    JX_ASSERT(rstCall.m_destination.GetType() == CCallInterfaceId::nINT_TYPE_SIP);

    const bool bNoReply = eKind == eCC_KIND_NO_REPLY;
    const CRecord record{
        .m_uId = m_uNextId,
        .m_stCall = rstCall,
        .m_strTarget = DescribeTarget(rstCall.m_destinationFinal),
        .m_eType = bNoReply ? CRecord::eCCNR : CRecord::eCCBS,
        .m_eState = bNoReply ? CRecord::eCC_STATE_WAITING_ACTIVITY : CRecord::eCC_STATE_MONITORING,
        .m_uExpiration = pProvision->GetCallCompletionExpirationTimeout() * uTICKS_PER_MINUTE,
        .m_uRecallDelay = eKind == eCC_KIND_REACTIVATION ? pProvision->GetCallCompletionAutoReactivateDelay() : 0,
    };
    const auto equal = std::ranges::equal_range(m_vecRecords, record, IsBefore);
    if (!equal.empty())
    {
        return;
    }

    ++m_uNextId;
    m_vecRecords.insert(equal.begin(), record);
    Monitor(record);
    if (m_vecRecords.size() == 1)
    {
        m_rOwner.RequestTick();
    }
    Announce(ms_astACTIVATED[eKind], record);
}

void CCallCompletionList::RemoveCallCompletion(unsigned uId, ECallCompletionEnd eReason)
{
    EndAll(eReason, [uId](const CRecord& rRecord) { return rRecord.m_uId == uId; });
}

void CCallCompletionList::RemoveLineCallCompletions(const CCallInterfaceId& rSource, ECallCompletionEnd eReason)
{
    EndAll(eReason, [&](const CRecord& rRecord) { return rRecord.m_stCall.m_source == rSource; });
}

template <typename TPredicate>
void CCallCompletionList::EndAll(ECallCompletionEnd eReason, const TPredicate& isMeant)
{
    for (const CRecord& rRecord : m_vecRecords)
    {
        if (isMeant(rRecord))
        {
            StopMonitoring(rRecord);
            Announce((rRecord.m_eType == CRecord::eCCNR ? ms_astCCNR_ENDED : ms_astCCBS_ENDED)[eReason], rRecord);
        }
    }
    std::erase_if(m_vecRecords, isMeant);
}

void CCallCompletionList::CallCompletionPolled(unsigned uId, EPollCallCompletionResult)
{
    if (CRecord* const pRecord = Find(uId); pRecord != nullptr && pRecord->m_uNextPoll)
    {
        pRecord->m_uNextPoll = m_rOwner.GetEpServProvision()->GetCallCompletionPollingInterval();
    }
}

void CCallCompletionList::OnStatus(unsigned uId, ECallCompletionEvent eEvent)
{
    CRecord* const pRecord = Find(uId);
    if (pRecord == nullptr)
    {
        return;
    }
    if (eEvent != eCC_EVENT_TARGET_UNKNOWN)
    {
        StopPolling(*pRecord);
    }

    switch (eEvent)
    {
    case eCC_EVENT_TARGET_IDLE:
        OnTargetIdle(*pRecord);
        break;
    case eCC_EVENT_TARGET_BUSY:
    case eCC_EVENT_TARGET_ACTIVE:
        OnTargetBusy(*pRecord, eEvent == eCC_EVENT_TARGET_ACTIVE);
        break;
    case eCC_EVENT_TARGET_UNKNOWN:
        OnTargetUnknown(*pRecord);
        break;
    case eCC_EVENT_MONITORING_FAILURE:
        Announce(ms_stMONITORING_FAILURE, *pRecord);
        std::erase_if(m_vecRecords, [uId](const CRecord& rRecord) { return rRecord.m_uId == uId; });
        break;
    }
}

void CCallCompletionList::OnTargetIdle(CRecord& rRecord)
{
    rRecord.m_eTargetState = CRecord::eTARGET_IDLE;
    if (rRecord.m_eState == CRecord::eCC_STATE_MONITORING)
    {
        rRecord.m_eState = CRecord::eCC_STATE_RECALLING;
        RecallIfDue(rRecord);
    }
}

void CCallCompletionList::OnTargetBusy(CRecord& rRecord, bool bInCall)
{
    rRecord.m_eTargetState = CRecord::eTARGET_BUSY;
    const bool bWasRecalling = rRecord.m_eState == CRecord::eCC_STATE_RECALLING;
    if (bWasRecalling || bInCall)
    {
        rRecord.m_eState = CRecord::eCC_STATE_MONITORING;
    }
    if (bWasRecalling)
    {
        CancelOnLine(rRecord);
    }
}

void CCallCompletionList::OnTargetUnknown(CRecord& rRecord)
{
    rRecord.m_eTargetState = CRecord::eTARGET_UNKNOWN;
    IEpServProvision& rProvision = *m_rOwner.GetEpServProvision();
    if (!rRecord.m_uNextPoll && rRecord.m_eType == CRecord::eCCBS && rProvision.IsCallCompletionPollingEnabled())
    {
        rRecord.m_uNextPoll = rProvision.GetCallCompletionPollingInterval();
    }
}

void CCallCompletionList::Tick()
{
    for (CRecord& rRecord : m_vecRecords)
    {
        if (--rRecord.m_uExpiration == 0)
        {
            CancelOnLine(rRecord);
        }
        else
        {
            Advance(rRecord);
        }
    }
    EndAll(eCC_END_EXPIRED, [](const CRecord& rRecord) { return rRecord.m_uExpiration == 0; });

    if (!m_vecRecords.empty())
    {
        m_rOwner.RequestTick();
    }
}

void CCallCompletionList::Advance(CRecord& rRecord)
{
    if (rRecord.m_uRecallDelay > 0)
    {
        --rRecord.m_uRecallDelay;
        RecallIfDue(rRecord);
    }

    if (rRecord.m_uNextPoll > 0u)
    {
        --*rRecord.m_uNextPoll;
    }
    else if (IPotsCallCompletionCtrl* const pTelephones = m_rOwner.GetTelephones();
             rRecord.m_uNextPoll && pTelephones != nullptr)
    {
        // At every tick, until the line has answered one.
        pTelephones->PollCallCompletionA(rRecord.m_uId, rRecord.m_stCall.m_source,
                                         rRecord.m_stCall.m_destinationRequested);
    }
}

void CCallCompletionList::MonitorAll()
{
    std::ranges::for_each(m_vecRecords, [this](const CRecord& rRecord) { Monitor(rRecord); });
}

void CCallCompletionList::RecallAll()
{
    std::ranges::for_each(m_vecRecords, [this](const CRecord& rRecord) { RecallIfDue(rRecord); });
}

void CCallCompletionList::Clear()
{
    std::ranges::for_each(m_vecRecords, [this](const CRecord& rRecord) { StopMonitoring(rRecord); });
    m_vecRecords.clear();
}

CRecord* CCallCompletionList::Find(unsigned uId)
{
    const auto it = std::ranges::find(m_vecRecords, uId, &CRecord::m_uId);
    return it == m_vecRecords.end() ? nullptr : &*it;
}

void CCallCompletionList::Monitor(const CRecord& rRecord)
{
    if (ISipEpCallCompletionCtrl* const pMonitor = m_rOwner.GetMonitor())
    {
        const SCallToComplete& rstCall = rRecord.m_stCall;
        pMonitor->AddCallCompletionA(rRecord.m_uId, rstCall.m_source, rstCall.m_sourceFinal, rstCall.m_destination,
                                     rstCall.m_destinationFinal);
    }
}

void CCallCompletionList::StopMonitoring(const CRecord& rRecord)
{
    if (ISipEpCallCompletionCtrl* const pMonitor = m_rOwner.GetMonitor())
    {
        pMonitor->RemoveCallCompletionA(rRecord.m_uId);
    }
}

void CCallCompletionList::RecallIfDue(const CRecord& rRecord)
{
    IPotsCallCompletionCtrl* const pTelephones = m_rOwner.GetTelephones();
    if (pTelephones != nullptr && rRecord.m_eState == CRecord::eCC_STATE_RECALLING && rRecord.m_uRecallDelay == 0)
    {
        pTelephones->ExecuteCallCompletionA(rRecord.m_uId, rRecord.m_stCall.m_source,
                                            rRecord.m_stCall.m_destinationRequested);
    }
}

void CCallCompletionList::CancelOnLine(const CRecord& rRecord)
{
    if (IPotsCallCompletionCtrl* const pTelephones = m_rOwner.GetTelephones())
    {
        pTelephones->CancelCallCompletionA(rRecord.m_uId, rRecord.m_stCall.m_source);
    }
}

void CCallCompletionList::StopPolling(CRecord& rRecord)
{
    if (std::exchange(rRecord.m_uNextPoll, std::nullopt) == 0u)
    {
        CancelOnLine(rRecord);
    }
}

void CCallCompletionList::Announce(const SVornMsgInfo& rstMessage, const CRecord& rRecord)
{
    m_rOwner.Announce(rstMessage, rRecord.m_stCall.m_source.GetName(), rRecord.m_strTarget);
}

} // namespace JxTech
