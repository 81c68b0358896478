#include "SipTransaction/CSipTransaction.h"

#include "Basic/JxAssert.h"
#include "SipTransaction/CSipTransactionMgr.h"
#include "SipTransaction/SipTransactionTraceNodes.h"

#include <algorithm>

namespace JxTech
{

namespace
{

// What a key is made of.
constexpr char cSENT_BRANCH = '<';
constexpr char cRECEIVED_BRANCH = '>';
constexpr char cRECEIVED_HEADERS = '?';
constexpr char cMERGED_REQUEST = '=';

// One text of several, without regard to case. Only the last part may hold line ends.
std::string Join(char cKind, std::initializer_list<std::string_view> parts)
{
    constexpr size_t uUSUAL_SIZE = 80;
    std::string text(1, cKind);
    text.reserve(uUSUAL_SIZE);
    for (const std::string_view part : parts)
    {
        text.append(part).push_back('\n');
    }
    std::ranges::transform(text, text.begin(), [](char c) { return CStringHelper::ToLower(c); });
    return text;
}

// Before RFC 3261 a branch told nothing, and the headers had to.
std::string CreateRfc2543Key(const CSipPacket& rPacket, const CSipHeader& rVia, ESipMethod eMethod)
{
    CBlob blobUri;
    if (rPacket.IsRequest() && rPacket.GetRequestLine()->GetRequestUri() != nullptr)
    {
        rPacket.GetRequestLine()->GetRequestUri()->Serialize(blobUri);
    }
    CBlob blobVia;
    rVia.Serialize(blobVia);
    // The tag of our final response comes back in the ACK, but not in a late copy of the INVITE.
    const bool bOfInvite = eMethod == eSIP_METHOD_INVITE || eMethod == eSIP_METHOD_ACK || eMethod == eSIP_METHOD_CANCEL;
    return Join(cRECEIVED_HEADERS,
                {rPacket.GetTag(eHDR_FROM).value_or(""), bOfInvite ? "" : rPacket.GetTag(eHDR_TO).value_or(""),
                 rPacket.GetFirstWord(eHDR_CALL_ID), rPacket.GetFirstWord(eHDR_CSEQ), blobUri.View(), blobVia.View()});
}

} // namespace

std::string CSipTransaction::CreateKey(const CSipPacket& rPacket, ISipTransactionMgr::ETransactionRole eRole,
                                       ESipMethod eMethod)
{
    const bool bClient = eRole == ISipTransactionMgr::eCLIENT;
    JxResult res = resS_OK;
    const CSipHeader* pVia = rPacket.GetHeaderList().Get(eHDR_VIA, &res, 1);
    if (pVia != nullptr && JxSucceeded(res))
    {
        const CGenParamList* pParams = pVia->InternalGetParamList();
        const CGenericParam* pBranch = pParams != nullptr ? (*pParams)["branch"] : nullptr;
        if (pBranch != nullptr && pBranch->ViaBranchStartsWithMagicCookie())
        {
            const std::string_view branch = pBranch->GetValue().View();
            const CHostPort& rSentBy = pVia->GetSentBy();
            return bClient
                       ? Join(cSENT_BRANCH, {branch})
                       : Join(cRECEIVED_BRANCH, {branch, std::to_string(rSentBy.GetPort()), rSentBy.GetHost().View()});
        }
        if (!bClient)
        {
            return CreateRfc2543Key(rPacket, *pVia, eMethod);
        }
    }
    JxTrace2(nullptr, g_stSipStackSipTransactionCSipTransaction,
             "CSipTransaction(static)::CreateKey-Erroneous Via header in %s Request.", bClient ? "Client" : "Server");
    return {};
}

std::string CSipTransaction::CreateMergedRequestKey(const CSipPacket& rRequest)
{
    const CSipUri* pUri = rRequest.GetRequestLine()->InternalGetSipUri();
    const CSipHeader* pCSeq = rRequest.GetHeaderList().Get(eHDR_CSEQ, nullptr, 1);
    if (pUri == nullptr || pCSeq == nullptr || !rRequest.GetHeaderList().Has(eHDR_TO) ||
        !rRequest.GetTag(eHDR_TO).value_or("").empty())
    {
        return {};
    }
    return Join(cMERGED_REQUEST, {rRequest.GetTag(eHDR_FROM).value_or(""), rRequest.GetFirstWord(eHDR_CALL_ID),
                                  pCSeq->GetValue().View(), pCSeq->GetSecondValue().View()})
        .append(pUri->GetUser().View());
}

CSipTransaction::CSipTransaction(const SCreation& rstCreation, EState eState, const char* pszClass,
                                 SJxTraceNode& rstTraceNode)
    : m_eState(eState), m_pTransactionUser(rstCreation.m_pUser), m_eMethod(rstCreation.m_rRequest.GetMethod()),
      m_eTransport(rstCreation.m_rRequest.GetTransport()),
      m_stTimers(rstCreation.m_pstTimers != nullptr
                     ? *rstCreation.m_pstTimers
                     : ISipTransactionMgr::STransactionsTimers{ms_uGlobalT1Ms, ms_uGlobalT2Ms, ms_uGlobalT4Ms, 0, 0}),
      m_pszClass(pszClass), m_rstTraceNode(rstTraceNode),
      m_strKey(CreateKey(rstCreation.m_rRequest, rstCreation.m_eRole, m_eMethod)),
      m_strMergedRequestKey(rstCreation.m_eRole == ISipTransactionMgr::eSERVER_WITH_MERGED_REQUEST_DETECTION
                                ? CreateMergedRequestKey(rstCreation.m_rRequest)
                                : std::string())
{
    SetTransactionStatistics(rstCreation.m_pStatistics);
}

CSipTransaction::~CSipTransaction()
{
    if (m_statistics)
    {
        m_statistics->EvTransactionDestroyed();
    }
}

void CSipTransaction::SetTransactionStatistics(ISipTransactionStatistics* pStatistics)
{
    if (!m_statistics && pStatistics != nullptr)
    {
        pStatistics->EvTransactionCreated();
    }
    m_statistics = CEComPtr<ISipTransactionStatistics>::Share(pStatistics);
}

bool CSipTransaction::IsRfc2543() const
{
    return m_strKey.starts_with(cRECEIVED_HEADERS);
}

bool CSipTransaction::IsTalkingTo(const CSocketAddr& rLocalAddr, const CSocketAddr& rPeerAddr,
                                  ESipTransport eTransport) const
{
    if (m_eTransport != eTransport || !m_pLastSentPacket || m_pLastSentPacket->GetPeerAddr() != rPeerAddr)
    {
        return false;
    }
    const uint16_t uLocalPort = m_pLastSentPacket->GetLocalAddr().GetPort(); // 0: over whichever there was.
    return !IsReliable() || uLocalPort == 0 || uLocalPort == rLocalAddr.GetPort();
}

bool CSipTransaction::IsLostWith(const CSocketAddr& rLocalAddr, const CSocketAddr& rPeerAddr,
                                 ESipTransport eTransport) const
{
    return m_eState < ePROCEEDING && IsReliable() && IsTalkingTo(rLocalAddr, rPeerAddr, eTransport) &&
           m_pLastSentPacket->IsRequest() && m_pLastSentPacket->GetLocalAddr().GetPort() != 0;
}

bool CSipTransaction::TakeRoom(CSipRoom& rRoom, const CSipPacket& rRequest)
{
    // The response copies much of the request, and the user has a context with its services.
    return m_room.Take(rRoom, rRequest.GetPeerAddr(), rRequest.GetWeight() * 3 / 2);
}

bool CSipTransaction::Shrink()
{
    if (m_eState < eSUCCEEDED || !m_pLastSentPacket || !m_pLastSentPacket->IsResponse())
    {
        return true; // Another transaction, at the address of one that has ended.
    }
    if (AreSendsPending() || (m_pTransactionUser != nullptr && !m_pTransactionUser->EvLeaveAnswered(this)))
    {
        return false;
    }
    ForgetUser();
    if (m_eState == eCOMPLETED) // The others repeat nothing.
    {
        m_pPackedResponse = std::make_unique<CPackedResponse>(*m_pLastSentPacket);
    }
    m_pLastSentPacket.Reset();

    constexpr size_t uOWN_WEIGHT = 1000; // With its timer and its places in the tables.
    m_room.ShrinkTo(uOWN_WEIGHT + m_strKey.capacity() + m_strMergedRequestKey.capacity() +
                    (m_pPackedResponse ? m_pPackedResponse->GetTextSize() : 0));
    return true;
}

JxResult CSipTransaction::Send(const CSipPacket&, bool)
{
    return resFE_INVALID_ARGUMENT;
}

JxResult CSipTransaction::StopRetransmission()
{
    JX_ASSERT(false);
    return resFE_FAIL;
}

void CSipTransaction::EvProcessPacketA(const CSipPacket& rPacket)
{
    PostToThread([this, pPacket = CSipPacketPtr::Share(&rPacket)] {
        pPacket->EndWaiting();
        const bool bRetransmission = InternalEvProcessPacketA(*pPacket);
        if (m_statistics)
        {
            m_statistics->EvPacketReceived(*pPacket, bRetransmission);
        }
    });
}

void CSipTransaction::EvRequestCancelledA(const CSipPacket& rCancel)
{
    PostToThread([this, pCancel = CSipPacketPtr::Share(&rCancel)] {
        pCancel->EndWaiting();
        InternalEvRequestCancelledA(*pCancel);
    });
}

void CSipTransaction::SendAndKeep(const CSipPacket& rPacket, ESendReason eReason)
{
    m_pLastSentPacket = CSipPacketPtr::Share(&rPacket);
    m_pPackedResponse.reset();
    StatelessSend(rPacket, eReason);
}

void CSipTransaction::Retransmit()
{
    if (const CSipPacketPtr pPacket = m_pPackedResponse ? m_pPackedResponse->Unpack() : m_pLastSentPacket)
    {
        StatelessSend(*pPacket, eRETRANSMISSION);
    }
}

void CSipTransaction::StatelessSend(const CSipPacket& rPacket, ESendReason eReason)
{
    if (m_statistics && eReason != eFOR_USER)
    {
        m_statistics->EvPacketSent(rPacket, eReason == eRETRANSMISSION);
    }
    ++m_uPendingResults;
    ms_pTransportMgr->SendA(rPacket, this, reinterpret_cast<void*>(eReason));
}

void CSipTransaction::EvCommandResult(JxResult res, void* pOpaque)
{
    PostToThread([this, res, bForUser = reinterpret_cast<uintptr_t>(pOpaque) == eFOR_USER] {
        --m_uPendingResults;
        InternalEvCommandResultA(res, bForUser);
        if (m_bDeletionDeferred && m_uPendingResults == 0)
        {
            delete this;
        }
    });
}

void CSipTransaction::DeleteThis()
{
    if (m_uPendingResults != 0)
    {
        m_bDeletionDeferred = true;
        return;
    }
    delete this;
}

void CSipTransaction::StartTimer(unsigned uTimer, uint32_t uMs)
{
    m_pITimerService->StartTimer(this, uTimer, uMs, nullptr, ITimerService::eONCE);
}

void CSipTransaction::StartRetransmissionTimer(unsigned uTimer, uint64_t uFirstMs, uint64_t uCeilingMs, void* pOpaque)
{
    // A time of 0 would never grow.
    uFirstMs = std::max<uint64_t>(uFirstMs, 1);
    m_pITimerService->StartTimer(this, uTimer, uFirstMs, std::max(uFirstMs, uCeilingMs), 2, 1, false, pOpaque,
                                 ITimerService::eAFTER_DEADLINE);
}

void CSipTransaction::EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque)
{
    if (!bStopped && !IsReleasing())
    {
        OnTimer(uTimer, pOpaque);
    }
}

void CSipTransaction::TerminateTransaction()
{
    m_eState = eTERMINATED;
    StopAllTimers();
    if (!IsReleasing())
    {
        ms_pTransactionMgr->RemoveTransaction(*this);
    }
}

JxResult InitializeCSipTransaction()
{
    CSipTransaction::ms_uGlobalT1Ms = 500;
    CSipTransaction::ms_uGlobalT2Ms = 4000;
    CSipTransaction::ms_uGlobalT4Ms = 5000;
    CSipTransaction::ms_uTimeoutTimerMs = 32000;
    CSipTransaction::ms_bEnableServerInviteSameBranchAck = true;
    CSipTransaction::ms_pTransportMgr = nullptr;
    CSipTransaction::ms_pTransactionMgr = nullptr;
    return resS_OK;
}

} // namespace JxTech
