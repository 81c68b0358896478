/*
 * Builds the messages that the stack itself makes, requests from a method and responses from the
 * request they answer, and copies, weighs and releases packets of every kind. A response takes its
 * identifying headers, its Via and its addressing from the request, then gets a To tag unless it
 * is a 100, and last whatever the caller adds. The settings that new packets draw on sit in one
 * static record that is touched only under its mutex. InitializeCSipPacket() resets this record
 * and refuses a second call until FinalizeCSipPacket() has run.
 */
#include "SipTransport/CSipPacket.h"

#include "SipTransport/CountCharacters.h"
#include "SipTransport/SipTransportResults.h"

namespace JxTech
{

namespace
{

constexpr uint16_t uSTATUS_TRYING = 100;

// What every packet that the stack makes says about it.
struct SEntity
{
    bool m_bInitialized = false;
    bool m_bAddUserAgent = true;
    bool m_bAddServer = true;
    CString m_strUserAgent;
    CString m_strServer;
    unsigned m_uMaxForwards = 70;
};

CMutex s_mutexEntity;
SEntity& Entity() // Under the mutex.
{
    // Built at the first call, so its strings do not depend on the order in which static objects
    // are constructed.
    static SEntity s_stEntity;
    return s_stEntity;
}

// A missing header counts as 0 and so adds nothing to the caller's sum. The blob is scratch space:
// what it held before is lost.
uint32_t HashHeader(const CHeaderList& rHeaders, ESipHeaderType eType, CBlob& rblob)
{
    const CSipHeader* pHeader = rHeaders.Get(eType, nullptr, 1);
    if (pHeader == nullptr)
    {
        return 0;
    }
    rblob.EraseAll();
    pHeader->Serialize(rblob);
    return CSipTransportTools::Hash(rblob.View());
}

} // namespace

CSipPacket::CSipPacket(const CString& rstrMethod, std::unique_ptr<CHeaderList> pExtraHeaders,
                       std::unique_ptr<CSipMessageBody> pBody)
{
    SetRequestLine(std::make_unique<CRequestLine>(rstrMethod));
    // This must come before TakeOver(), which moves the extra headers away; afterwards a
    // User-Agent of the caller would go unnoticed and the packet would get two.
    InsertEntityHeader(eHDR_USER_AGENT, pExtraHeaders.get());
    TakeOver(std::move(pExtraHeaders), std::move(pBody));

    auto pMaxForwards = std::make_unique<CSipHeader>(eHDR_MAX_FORWARDS);
    {
        CMutexLock lock(s_mutexEntity);
        pMaxForwards->GetValue() = Entity().m_uMaxForwards;
    }
    GetHeaderList().Insert(std::move(pMaxForwards));
}

// The initializers keep the response on the transport, local address and persistent connection of
// the request, and forbid that a new connection is opened for it.
CSipPacket::CSipPacket(const CSipPacket& rRequest, uint16_t uStatusCode, const CString& rstrReason,
                       ERecordRouteProcessing eRecordRoute, std::unique_ptr<CHeaderList> pExtraHeaders,
                       std::unique_ptr<CSipMessageBody> pBody, bool bDropViaRawText)
    : m_localAddr(rRequest.m_localAddr), m_eTransport(rRequest.m_eTransport),
      m_bAuthenticatedConnection(rRequest.m_bAuthenticatedConnection), m_bNewConnectionsAllowed(false),
      m_uPersistentConnectionId(rRequest.m_uPersistentConnectionId), m_nQualityOfService(rRequest.m_nQualityOfService)
{
    SetStatusLine(std::make_unique<CSipStatusLine>(uStatusCode, rstrReason));
    // A header that the request lacks is skipped, so even a request that was refused for a missing
    // header can be answered.
    for (const ESipHeaderType eType : {eHDR_FROM, eHDR_TO, eHDR_CALL_ID, eHDR_CSEQ, eHDR_VIA})
    {
        CopyHeader(rRequest, eType);
    }
    if (bDropViaRawText)
    {
        // A value that cannot be parsed has nothing but its text.
        JxResult res = resS_OK;
        CSipHeader* pVia = GetHeaderList().Get(eHDR_VIA, &res, 1);
        if (pVia != nullptr && JxSucceeded(res))
        {
            pVia->RemoveRawHeader();
        }
    }
    // A 100 repeats the Timestamp of the request and gets no tag; with every other status it is
    // the other way round.
    if (uStatusCode == uSTATUS_TRYING)
    {
        CopyHeader(rRequest, eHDR_TIMESTAMP);
    }
    else
    {
        AddToTag();
    }
    if (eRecordRoute == eCOPY_RECORD_ROUTE)
    {
        CopyHeader(rRequest, eHDR_RECORD_ROUTE);
    }
    InsertEntityHeader(eHDR_SERVER, pExtraHeaders.get());
    TakeOver(std::move(pExtraHeaders), std::move(pBody));
    SetResponseAddress(rRequest);
}

// The base starts out empty and the rest is assigned, so the copy has its own count of one
// reference.
CSipPacket::CSipPacket(const CSipPacket& rFrom) : CSipPacketParser()
{
    *this = rFrom;
    // The assignment has just copied the limit of the source, so this has to come after it.
    m_uMaxSize = uNO_SIZE_LIMIT;
}

// The reference count, the weight, the claim on the waiting room, the send deadline and the
// expected mark are not assigned: they belong to the object and not to its message.
CSipPacket& CSipPacket::operator=(const CSipPacket& rFrom)
{
    if (this != &rFrom)
    {
        CSipPacketParser::operator=(rFrom);
        m_localAddr = rFrom.m_localAddr;
        m_peerAddr = rFrom.m_peerAddr;
        m_eTransport = rFrom.m_eTransport;
        m_nextHopUri = rFrom.m_nextHopUri;
        m_bNextHopOfPeer = rFrom.m_bNextHopOfPeer;
        m_bAuthenticatedConnection = rFrom.m_bAuthenticatedConnection;
        m_bFromServer = rFrom.m_bFromServer;
        m_bNewConnectionsAllowed = rFrom.m_bNewConnectionsAllowed;
        m_uMaxSize = rFrom.m_uMaxSize;
        m_uPersistentConnectionId = rFrom.m_uPersistentConnectionId;
        m_uOpener = rFrom.m_uOpener;
        m_nQualityOfService = rFrom.m_nQualityOfService;
    }
    return *this;
}

// The weight adds up over the calls, and the claim is made for the total and not for the new
// piece. The 21 bytes of "To: <sip:a@b>;tag=1" with its line end hold one semicolon and one line
// feed: 2 * 21 + 2 * 150 = 342, which takes a new packet from 2000 to 2342. An empty piece
// succeeds without a claim.
bool CSipPacket::Weigh(std::string_view text)
{
    // Each line, value and parameter becomes an object; behind an escape one may hide in the header of a URI.
    constexpr size_t uOBJECT_WEIGHT = 150;
    const size_t uObjects = CountCharacters(text, "\n,;&%");
    m_uWeight += 2 * text.size() + uObjects * uOBJECT_WEIGHT;
    return text.empty() || m_waiting.Take(ms_waitingRoom, m_peerAddr, m_uWeight);
}

// The release order makes what other threads did with the packet visible to the one that deletes
// it. The count is kept in a local variable because the member is gone after the deletion.
int CSipPacket::Release() const
{
    const int nLeft = m_nReferences.fetch_sub(1, std::memory_order_acq_rel) - 1;
    if (nLeft == 0)
    {
        delete this;
    }
    return nLeft;
}

// A header of this type among the extra ones wins over the setting. The text is copied under the
// lock, and the header is made after the lock is gone.
void CSipPacket::InsertEntityHeader(ESipHeaderType eType, const CHeaderList* pExtraHeaders)
{
    if (pExtraHeaders != nullptr && pExtraHeaders->Has(eType))
    {
        return;
    }
    CString strValue;
    {
        CMutexLock lock(s_mutexEntity);
        const SEntity& rstEntity = Entity();
        const bool bUserAgent = eType == eHDR_USER_AGENT;
        if (!(bUserAgent ? rstEntity.m_bAddUserAgent : rstEntity.m_bAddServer))
        {
            return;
        }
        strValue = bUserAgent ? rstEntity.m_strUserAgent : rstEntity.m_strServer;
    }
    if (!strValue.IsEmpty())
    {
        auto pHeader = std::make_unique<CSipHeader>(eType);
        pHeader->GetValue() = strValue;
        GetHeaderList().Insert(std::move(pHeader));
    }
}

void CSipPacket::TakeOver(std::unique_ptr<CHeaderList> pExtraHeaders, std::unique_ptr<CSipMessageBody> pBody)
{
    if (pExtraHeaders)
    {
        GetHeaderList().Append(std::move(pExtraHeaders));
    }
    if (pBody)
    {
        SetSipMessageBody(std::move(pBody));
    }
}

void CSipPacket::CopyHeader(const CSipPacket& rRequest, ESipHeaderType eType)
{
    if (const CSipHeader* pHeader = rRequest.GetHeaderList().Get(eType, nullptr, 1); pHeader != nullptr)
    {
        GetHeaderList().Insert(std::make_unique<CSipHeader>(*pHeader));
    }
}

void CSipPacket::AddToTag()
{
    JxResult res = resS_OK;
    CSipHeader* pTo = GetHeaderList().Get(eHDR_TO, &res, 1);
    // A tag that is there already, as in a request within a dialog, must stay, since the peer
    // recognizes the dialog by it.
    if (pTo == nullptr || JxFailed(res) || pTo->GetParam("tag") != nullptr)
    {
        return;
    }

    // The tag depends on the request alone: its retransmissions get the same one.
    constexpr unsigned uUSUAL_HEADER_SIZE = 256;
    CBlob blob(uUSUAL_HEADER_SIZE);
    uint32_t uHash = 0;
    for (const ESipHeaderType eType : {eHDR_FROM, eHDR_TO, eHDR_CALL_ID})
    {
        uHash += HashHeader(GetHeaderList(), eType, blob);
    }
    // The branch tells apart requests that agree in the three headers above, such as forked copies
    // that arrive by different ways.
    const CSipHeader* pVia = std::as_const(GetHeaderList()).Get(eHDR_VIA, nullptr, 1);
    if (const CToken* ptokBranch = pVia != nullptr ? pVia->GetParam("branch") : nullptr; ptokBranch != nullptr)
    {
        uHash += CSipTransportTools::Hash(ptokBranch->View());
    }

    *pTo->GetParam("tag", CSipHeader::eCREATE_IF_NOT_FOUND) = uHash;
    // The raw text was received without the tag and must not be what is written.
    pTo->RemoveRawHeader();
}

// Over anything but UDP the response goes back to where the request came from. Over UDP the port
// is that of the sent-by unless the Via has rport: a request from port 40000 with sent-by port
// 5070 is answered to 5070, with rport to 40000.
void CSipPacket::SetResponseAddress(const CSipPacket& rRequest)
{
    m_peerAddr = rRequest.m_peerAddr;
    JxResult res = resS_OK;
    const CSipHeader* pVia = rRequest.GetHeaderList().Get(eHDR_VIA, &res, 1);
    if (m_eTransport != eUDP || JxFailed(res))
    {
        return;
    }
    if (const CToken* ptokMaddr = pVia->GetParam("maddr"); ptokMaddr != nullptr)
    {
        CString strAddress = *ptokMaddr;
        CHostPort::Ipv6ReferenceToIpv6Address(strAddress);
        // The address is set in a copy, so a maddr that is refused leaves the peer's address as it
        // was.
        CSocketAddr address = m_peerAddr;
        if (JxSucceeded(address.SetAddress(strAddress.CStr(), 0, EJxBase::eDECIMAL, true)))
        {
            m_peerAddr = address;
        }
    }
    if (pVia->GetParam("rport") == nullptr)
    {
        m_peerAddr.SetPort(OrDefaultSipPort(pVia->GetSentBy().GetPort(), false));
    }
}

void CSipPacket::SetMaxForwards(unsigned uMaxForwards)
{
    CMutexLock lock(s_mutexEntity);
    Entity().m_uMaxForwards = uMaxForwards;
}

void CSipPacket::AddUserAgentToRequests(bool bAdd)
{
    CMutexLock lock(s_mutexEntity);
    Entity().m_bAddUserAgent = bAdd;
}

void CSipPacket::AddServerToResponses(bool bAdd)
{
    CMutexLock lock(s_mutexEntity);
    Entity().m_bAddServer = bAdd;
}

void CSipPacket::SetEntityId(const CString& rstrUserAgent, const CString& rstrServer)
{
    CMutexLock lock(s_mutexEntity);
    Entity().m_strUserAgent = rstrUserAgent;
    Entity().m_strServer = rstrServer;
}

JxResult InitializeCSipPacket()
{
    CMutexLock lock(s_mutexEntity);
    if (Entity().m_bInitialized)
    {
        JxTrace2(nullptr, g_stSipStackSipTransportCSipPacket,
                 "CSipPacket(static)::InitializeCSipPacket-already initialized");
        return resFE_INVALID_STATE;
    }
    Entity() = SEntity{};
    Entity().m_bInitialized = true;
    return resS_OK;
}

void FinalizeCSipPacket()
{
    CMutexLock lock(s_mutexEntity);
    Entity() = SEntity{};
}

} // namespace JxTech
