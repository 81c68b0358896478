/*
 * Remembers INVITEs whose calls are over and answers by itself whatever still responds to them.
 * Expect stores a CANCEL made from the INVITE under the key of its transaction, and
 * OnPacketReceived looks up a response by the same key. While nobody had made the call, a
 * provisional response gets the CANCEL and a failure an ACK; a tagged 2xx gets an ACK in any case,
 * and a BYE unless its dialog has an end of its own. Entries leave when their time is up or when
 * newer ones need the room.
 */
#include "SipCore/CSipLateAnswers.h"

#include "Kernel/CTimer.h"
#include "SipTransaction/CSipTransactionMgr.h"
#include "SipTransaction/SipFollowUps.h"

#include <algorithm>

namespace JxTech
{

namespace
{

constexpr uint64_t uMEMORY_MS = 180000; // As long as a phone may ring.
constexpr size_t uMAX_INVITES = 500;    // A stranger may have the unit call, and give up, as often as he likes.

std::string GetKey(const CSipPacket& rPacket)
{
    // Used for the stored INVITE and for the received response alike; the lookup depends on both
    // giving the same key.
    return CSipTransaction::CreateKey(rPacket, ISipTransactionMgr::eCLIENT, eSIP_METHOD_INVITE);
}

// To whoever has sent the response.
CNewSipPacketPtr MakeRequest(const char* pszMethod, const CSipPacket& rCancel, const CSipPacket& rResponse)
{
    CNewSipPacketPtr request = MakeFollowUp(rCancel, pszMethod);
    if (const CSipHeader* const pTo = rResponse.GetHeaderList().Get(eHDR_TO, nullptr, 1))
    {
        request->GetHeaderList().ReplaceHeaderTypeWith(std::make_unique<CSipHeader>(*pTo));
    }
    return request;
}

// The answer has made a dialog: from there on the request goes the way that it tells (RFC 3261, 12.1.2).
void LeadToPeer(CSipPacket& rRequest, const CSipPacket& rAnswer)
{
    CHeaderList& rHeaders = rRequest.GetHeaderList();
    const CSipHeader* const pContact = rAnswer.GetHeaderList().Get(eHDR_CONTACT);
    // Without a usable Contact the request keeps the URI that it was made with.
    if (const IUri* const pTarget = pContact == nullptr ? nullptr : pContact->GetNameAddr().GetUri())
    {
        rRequest.GetRequestLine()->SetRequestUri(pTarget->GenerateCopy());
    }

    // Removed even if the answer has no Record-Route: the route set of the dialog is then empty.
    rHeaders.RemoveHeaderType(eHDR_ROUTE);
    std::unique_ptr<CSipHeader> pRoute;
    // Each entry is put before the earlier ones, which reverses the order: Record-Route p1, p2, p3
    // becomes Route p3, p2, p1.
    for (const CSipHeader* p = rAnswer.GetHeaderList().Get(eHDR_RECORD_ROUTE); p != nullptr;
         p = p->InternalGetNextHeader())
    {
        auto pNearer = std::make_unique<CSipHeader>(eHDR_ROUTE);
        pNearer->GetNameAddr() = p->GetNameAddr();
        if (pRoute != nullptr)
        {
            pNearer->AppendNextHeader(std::move(pRoute));
        }
        pRoute = std::move(pNearer);
    }
    if (pRoute != nullptr)
    {
        rHeaders.ReplaceHeaderTypeWith(std::move(pRoute));
    }

    // A transaction of its own, but the same one for each copy of the answer.
    CSipHeader& rVia = *rHeaders.Get(eHDR_VIA);
    // Branch "z9hG4bKx" and tag "7f" give "z9hG4bKx.ACK7f" and "z9hG4bKx.BYE7f". The tag must
    // exist, which OnPacketReceived checks before EndCall.
    std::string branch(rVia.GetParam("branch")->View());
    branch.append(".").append(rRequest.GetRequestLine()->GetMethodToken().View()).append(*rAnswer.GetTag(eHDR_TO));
    rVia.SetParam("branch", CString(branch));
    rVia.RemoveRawHeader();
}

void Send(CSipPacket& rRequest)
{
    rRequest.GetHeaderList().Sort();
    // An ACK gets no response, so it needs no transaction and goes straight to the transport.
    if (rRequest.GetMethod() == eSIP_METHOD_ACK)
    {
        CSipTransaction::ms_pTransportMgr->SendA(rRequest, nullptr, nullptr);
        return;
    }
    // Refused while the same one is under way.
    CSipTransaction::ms_pTransactionMgr->CreateTransaction(ISipTransactionMgr::eCLIENT, rRequest, nullptr, nullptr,
                                                           nullptr, nullptr);
}

} // namespace

void CSipLateAnswers::EndCall(const SInvite& rstInvite, const CSipPacket& rAnswer)
{
    const CSipPacket& rCancel = *rstInvite.m_cancel;
    const auto send = [&](CSipPacket& rRequest) {
        LeadToPeer(rRequest, rAnswer);
        // Signed after LeadToPeer, because digest credentials cover the Request-URI that is set
        // there.
        if (rstInvite.m_sign)
        {
            rstInvite.m_sign(rRequest);
        }
        Send(rRequest);
    };
    send(*MakeRequest("ACK", rCancel, rAnswer));
    // A To tag in the CANCEL means that the INVITE was sent within an existing dialog. An equal
    // peer tag means that this is a repeated 2xx of the call that was made. Both get their ACK,
    // but a BYE would hang up a living call.
    if (rCancel.GetTag(eHDR_TO) || IsEqualNoCase(*rAnswer.GetTag(eHDR_TO), rstInvite.m_strPeerTag.View()))
    {
        return; // Of a call that has its own end.
    }

    const CNewSipPacketPtr bye = MakeRequest("BYE", rCancel, rAnswer);
    uint32_t uCSeq = 0;
    CSipHeader& rCSeq = *bye->GetHeaderList().Get(eHDR_CSEQ);
    rCSeq.GetValue().GetUint32(uCSeq);
    // A new request in the dialog needs a higher number than the INVITE: 5 becomes 6. The ACK
    // above keeps the 5.
    rCSeq.GetValue() = uCSeq + 1;
    send(*bye);
}

void CSipLateAnswers::Expect(const CSipPacket& rInvite, const CSipPacket* p2xx, CSigner sign)
{
    DropOld();
    // If no CANCEL can be made, nothing is remembered.
    if (CNewSipPacketPtr cancel = MakeFollowUp(rInvite, "CANCEL"))
    {
        if (m_dqstInvites.size() == uMAX_INVITES)
        {
            m_dqstInvites.pop_front();
        }
        m_dqstInvites.push_back({CTimer::GetSystemUpTimeMs() + uMEMORY_MS, GetKey(rInvite), std::move(cancel),
                                 std::move(sign), CString(p2xx == nullptr ? "" : p2xx->GetTag(eHDR_TO).value_or(""))});
    }
}

void CSipLateAnswers::DropOld()
{
    // All entries live equally long, so the front one expires first and the loop may stop at the
    // first that is still valid.
    while (!m_dqstInvites.empty() && m_dqstInvites.front().m_uUntilMs <= CTimer::GetSystemUpTimeMs())
    {
        m_dqstInvites.pop_front();
    }
}

bool CSipLateAnswers::OnPacketReceived(const CSipPacket& rPacket)
{
    DropOld();
    if (m_dqstInvites.empty() || !rPacket.IsResponse() || rPacket.GetMethod() != eSIP_METHOD_INVITE)
    {
        return false;
    }
    // The entry is kept after a match, because further phones may answer and responses may be
    // repeated.
    const auto it = std::ranges::find(m_dqstInvites, GetKey(rPacket), &SInvite::m_key);
    if (it == m_dqstInvites.end())
    {
        return false;
    }

    const ESipStatusClass eClass = rPacket.GetStatusLine()->GetClass();
    if (eClass == eSIP_STATUS_CLASS_SUCCESS)
    {
        if (rPacket.GetTag(eHDR_TO))
        {
            EndCall(*it, rPacket);
        }
    }
    else if (it->m_strPeerTag.IsEmpty()) // Else the proxy has ended the others.
    {
        // Neither goes through LeadToPeer: a CANCEL and the ACK to a failure belong to the
        // INVITE's transaction and must take its way with its branch.
        Send(eClass == eSIP_STATUS_CLASS_PROVISIONAL ? *MakeFollowUp(*it->m_cancel, "CANCEL")
                                                     : *MakeRequest("ACK", *it->m_cancel, rPacket));
    }
    return true;
}

} // namespace JxTech
