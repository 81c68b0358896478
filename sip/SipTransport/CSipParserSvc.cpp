/*
 * Turns the bytes that the sockets receive into checked packets, and writes outgoing packets as
 * bytes to their socket. Received bytes lie in g_pPrincipalBuffer and not in an argument. A
 * datagram must hold a whole message, while a stream works through a state kept at its socket,
 * from start to headers to body, over as many calls as it takes. Both ways share the header
 * checks, the marking of the top Via and Deliver(); a message that fails the checks may be
 * answered with an error. Unless that check is switched off, responses pass only if their sent-by
 * was registered with AddListenAddress() before.
 */
#include "SipTransport/CSipParserSvc.h"

#include "Basic/JxAssert.h"
#include "SipTransport/CSipClientSocket.h"
#include "SipTransport/CSipServers.h"
#include "SipTransport/CountCharacters.h"
#include "SipTransport/SSipStreamState.h"
#include "SipTransport/SipStackGlobals.h"

#include <algorithm>

namespace JxTech
{

namespace
{

#define TRACE_PARSER(...) JxTrace2(nullptr, g_stSipStackSipTransportCSipParserSvc, __VA_ARGS__)

// The peer is the last source that the socket has heard, since a datagram socket can hear many.
CNewSipPacketPtr MakeReceivedPacket(const CSipClientSocket& rSocket)
{
    CNewSipPacketPtr pPacket = CNewSipPacketPtr::Make();
    pPacket->SetLocalAddr(rSocket.GetLocalAddr());
    pPacket->SetPeerAddr(rSocket.GetLastSourceAddr());
    pPacket->SetTransport(rSocket.GetTransport());
    pPacket->SetOpener(rSocket.m_uOpener);
    return pPacket;
}

// Counts separators in the raw text and not parsed parameters, so a semicolon within quotes counts
// too. The ampersand stands between the headers of a URI.
size_t CountParameters(const char* pc, const char* pcEnd)
{
    return CountCharacters({pc, pcEnd}, ";&");
}

// The failure that it answers makes HandleStreamReception() drop the state and close the
// connection.
JxResult RefuseStream(const void* pvThis)
{
    TRACE_PARSER("CSipParserSvc(%p)::HandleStreamReception-Too many packets in progress.", pvThis);
    return resFE_FAIL;
}

// Tells the sender of a request, and everybody behind, where it really came from (RFC 3261, 18.2.1; RFC 3581).
void MarkTopVia(CSipPacket& rPacket)
{
    CSipHeader* pVia = rPacket.IsRequest() ? rPacket.GetHeaderList().Get(eHDR_VIA, nullptr, 1) : nullptr;
    if (pVia == nullptr)
    {
        return;
    }
    const CSocketAddr& rPeerAddr = rPacket.GetPeerAddr();
    const bool bHasRport = pVia->GetParam("rport") != nullptr;
    // The sent-by already tells the truth here, so nothing has to be added. A "received" that the
    // sender has written himself is taken out, or those behind would believe it. The raw text is
    // dropped only if something was removed.
    if (!bHasRport && pVia->GetSentBy().IsHostEquivalent(rPeerAddr))
    {
        if (CGenParamList* pParams = pVia->InternalGetParamList(); pParams != nullptr && pParams->Remove("received"))
        {
            pVia->RemoveRawHeader();
        }
        return;
    }
    // With rport this is set even if the sent-by host equals the source, as RFC 3581 demands. A
    // request from port 40000 then leaves here with rport=40000.
    pVia->SetParam("received", rPeerAddr.GetAddress(false));
    if (bHasRport)
    {
        CString strPort;
        strPort.Format(0, "%u", rPeerAddr.GetPort());
        pVia->SetParam("rport", strPort);
    }
    pVia->RemoveRawHeader();
}

} // namespace

// The keys replace the former ones. If the check is on and the pointer is null, every response
// with more than one Via is refused.
JxResult CSipParserSvc::SetUaResponseMultipleViasCheck(bool bEnable,
                                                       std::unique_ptr<CVector<CString>> pvecstrServerKeys)
{
    ms_bUaResponseMultipleViasCheck = bEnable;
    ms_pvecstrServerKeys = std::move(pvecstrServerKeys);
    return resS_OK;
}

// An entry that is left means that an AddListenAddress() was not matched by its
// RemoveListenAddress(). The map frees its memory by itself.
CSipParserSvc::~CSipParserSvc()
{
    if (!m_mapListenAddresses.empty())
    {
        TRACE_PARSER(
            "CSipParserSvc(%p)::~CSipParserSvc() - There are listening addresses remaining.Cleaning the list to "
            "avoid leaks.",
            this);
    }
}

// Receiving

void CSipParserSvc::ReceivedFromNetwork(const CSipPacket* pPacket, CSipClientSocket* pSource)
{
    // Packets are made only in this service, so none may come from below. An empty buffer ends
    // here, which lets the handlers read the first byte without a test.
    if (!JX_ASSERT(pPacket == nullptr && pSource != nullptr) || g_pPrincipalBuffer == nullptr ||
        g_pPrincipalBuffer->IsEmpty())
    {
        return;
    }
    const std::string_view bytes = g_pPrincipalBuffer->View();
    const char* const pcEnd = bytes.data() + bytes.size();
    if (CSipTransportTools::IsStreaming(pSource->GetTransport()))
    {
        HandleStreamReception(*pSource, bytes.data(), pcEnd);
    }
    else
    {
        HandleDatagramReception(*pSource, bytes.data(), pcEnd);
    }
    // The handlers work with pointers into the buffer, so it is emptied only after they are done.
    g_pPrincipalBuffer->EraseAll();
}

// Until the headers are complete, a bad datagram is dropped without an answer, as there is no
// request yet to answer. After that, a fault goes to SendErrorResponse().
void CSipParserSvc::HandleDatagramReception(CSipClientSocket& rSocket, const char* pc, const char* pcEnd)
{
    if (!CToken::IsMember(*pc, CToken::eCS_SIP_HEADER))
    {
        TRACE_PARSER("CSipParserSvc(%p)::HandleDatagramReception-Invalid first character (%x); ignoring datagram.",
                     this, static_cast<uint8_t>(*pc));
        return;
    }
    // AppendRawData() moves pc behind the headers; the start is kept to count the parameters of
    // the header part alone.
    const char* const pcBegin = pc;
    const CNewSipPacketPtr pPacket = MakeReceivedPacket(rSocket);
    // The whole datagram is weighed with its body before any parsing, so one that finds no room
    // costs little.
    if (!pPacket->Weigh({pc, pcEnd}))
    {
        TRACE_PARSER("CSipParserSvc(%p)::HandleDatagramReception-Too many packets in progress; ignoring datagram.",
                     this);
        return;
    }
    // Nothing can follow a datagram, so headers without an end are final here, whereas a stream
    // would wait for more.
    if (pPacket->AppendRawData(pc, pcEnd) != resS_SIPPARSER_HEADERS_COMPLETE)
    {
        TRACE_PARSER("CSipParserSvc(%p)::HandleDatagramReception- Unable to find end of packet; ignoring datagram.",
                     this);
        return;
    }

    CString strReason;
    unsigned uLength = 0;
    JxResult res = ValidateHeaders(*pPacket, CountParameters(pcBegin, pc), strReason);
    if (JxSucceeded(res))
    {
        res = VerifyContentLength(*pPacket, static_cast<unsigned>(pcEnd - pc), uLength);
        if (JxFailed(res))
        {
            strReason = "Invalid header(s): Content-Length";
        }
    }
    if (JxFailed(res))
    {
        SendErrorResponse(*pPacket, rSocket, strReason, res);
        return;
    }
    if (uLength != 0)
    {
        pPacket->SetBody(CBlob(pc, uLength));
    }
    MarkTopVia(*pPacket);
    Deliver(*pPacket, rSocket);
}

// One read may end in the middle of a message or hold several. Each pass goes on in the stored
// state and moves pc forward by what it has used; a finished message removes the state, and the
// next pass starts a new one. The closing test is repeated because delivering a message may close
// the socket.
void CSipParserSvc::HandleStreamReception(CSipClientSocket& rSocket, const char* pc, const char* pcEnd)
{
    while (pc != pcEnd && !rSocket.IsClosing())
    {
        if (!rSocket.m_pStreamState)
        {
            rSocket.m_pStreamState = std::make_unique<SSipStreamState>();
        }
        JxResult res = resS_OK;
        switch (rSocket.m_pStreamState->m_eState)
        {
        case SSipStreamState::eSTREAM_WAIT_START:
            res = ReceiveStart(rSocket, pc, pcEnd);
            break;
        case SSipStreamState::eSTREAM_HEADERS:
            res = ReceiveHeaders(rSocket, pc, pcEnd);
            break;
        case SSipStreamState::eSTREAM_BODY:
        case SSipStreamState::eSTREAM_SKIP_BODY:
            res = ReceiveBody(rSocket, pc, pcEnd);
            break;
        }
        // The bytes are used up but a state is left, so it has to wait for the next read. If
        // AwaitRest() does not permit that, the connection ends as it does after a parse error.
        if (JxSucceeded(res) && pc == pcEnd && rSocket.m_pStreamState && !rSocket.m_pStreamState->AwaitRest())
        {
            res = RefuseStream(this);
        }
        if (JxFailed(res))
        {
            TRACE_PARSER("CSipParserSvc(%p)::HandleStreamReception-Error in streamed data.", this);
            rSocket.m_pStreamState.reset();
            // The socket may have begun to close while the message was handled, and must not be
            // closed twice.
            if (!rSocket.IsClosing())
            {
                rSocket.Close();
            }
            return;
        }
    }
}

// Skips the pairs of CR and LF that may stand between messages. The flag lives in the state, so a
// CR at the end of one read matches an LF at the start of the next. With two pairs before "INVITE"
// it turns true, false, true, false, and the "I" is accepted; a letter right after a lone CR is an
// error.
JxResult CSipParserSvc::ReceiveStart(CSipClientSocket& rSocket, const char*& rpc, const char* pcEnd)
{
    SSipStreamState& rstState = *rSocket.m_pStreamState;
    while (rpc != pcEnd && (rstState.m_bAfterCr ? *rpc == '\n' : *rpc == '\r'))
    {
        rstState.m_bAfterCr = !rstState.m_bAfterCr;
        ++rpc;
    }
    if (rpc == pcEnd)
    {
        return resS_OK;
    }
    if (rstState.m_bAfterCr || !CToken::IsMember(*rpc, CToken::eCS_SIP_HEADER))
    {
        TRACE_PARSER("CSipParserSvc(%p)::HandleStreamReception- Invalid first character (%x); ignoring packet.", this,
                     static_cast<uint8_t>(*rpc));
        return resFE_INVALID_ARGUMENT;
    }
    rstState.m_pPacket = MakeReceivedPacket(rSocket);
    rstState.m_eState = SSipStreamState::eSTREAM_HEADERS;
    return resS_OK;
}

JxResult CSipParserSvc::ReceiveHeaders(CSipClientSocket& rSocket, const char*& rpc, const char* pcEnd)
{
    SSipStreamState& rstState = *rSocket.m_pStreamState;
    CSipPacket& rPacket = *rstState.m_pPacket;

    // The parser moves rpc, and the distance from here is what this call has used. Size,
    // parameters and weight are summed up over all reads of the message.
    const char* const pcBegin = rpc;
    const JxResult resAppend = rPacket.AppendRawData(rpc, pcEnd);
    rstState.m_uHeaderBytes += static_cast<unsigned>(rpc - pcBegin);
    rstState.m_uParameters += CountParameters(pcBegin, rpc);
    if (!rPacket.Weigh({pcBegin, rpc}))
    {
        return RefuseStream(this);
    }
    // Reaching the limit is already too much: with a limit of 1000, at most 999 header bytes pass.
    // The test comes before the one for completeness, so it also holds for headers that end in
    // this read.
    if (rstState.m_uHeaderBytes >= ms_uMaxReceivePacketSize)
    {
        TRACE_PARSER("CSipParserSvc(%p)::HandleStreamReception-SIP Packet is too big %u received %u allowed.", this,
                     rstState.m_uHeaderBytes, ms_uMaxReceivePacketSize);
        return resFE_FAIL;
    }
    // More headers may still come only if the parser is content and has used all bytes; anything
    // else cannot be continued.
    if (resAppend != resS_SIPPARSER_HEADERS_COMPLETE)
    {
        if (JxSucceeded(resAppend) && rpc == pcEnd)
        {
            return resS_OK;
        }
        TRACE_PARSER("CSipParserSvc(%p)::HandleStreamReception-While accumulating SIP headers.", this);
        return resFE_FAIL;
    }

    CString strReason;
    const JxResult resHeaders = ValidateHeaders(rPacket, rstState.m_uParameters, strReason);
    // The length is determined even if the headers are bad, because it tells how many bytes to
    // skip up to the next message. The bytes at hand are no limit for a stream.
    const JxResult resLength = VerifyContentLength(rPacket, static_cast<unsigned>(pcEnd - rpc), rstState.m_uRemaining);
    if (resHeaders == resFE_SIPTRANSPORT_INVALID_CONTENT_LENGTH ||
        resLength == resFE_SIPTRANSPORT_INVALID_CONTENT_LENGTH)
    {
        return resFE_SIPTRANSPORT_INVALID_CONTENT_LENGTH; // Nobody knows where the next message begins.
    }
    if (const JxResult res = JxRGetWorstOf(resHeaders, resLength); JxFailed(res))
    {
        // The body of the refused message is still read and thrown away, so the connection can
        // serve the next message. The state is changed before the answer goes out, because
        // rstState may be dangling afterwards.
        rstState.m_eState = SSipStreamState::eSTREAM_SKIP_BODY;
        // A failed send drops the state.
        const CNewSipPacketPtr pPacket = std::move(rstState.m_pPacket);
        SendErrorResponse(*pPacket, rSocket, strReason, res);
    }
    else
    {
        MarkTopVia(rPacket);
        rPacket.SetAuthenticatedConnection(rSocket.IsAuthenticatedConnection());
        rstState.m_eState = SSipStreamState::eSTREAM_BODY;
    }
    // A message without a body must be finished now: if its headers end the read, the loop stops,
    // and it would wait for bytes that belong to the next message. The state is taken from the
    // socket again, since sending the answer may have dropped it.
    const bool bWhole = rSocket.m_pStreamState && rSocket.m_pStreamState->m_uRemaining == 0;
    return bWhole ? ReceiveBody(rSocket, rpc, pcEnd) : resS_OK;
}

// With 100 bytes remaining and 60 at hand, all 60 are taken and 40 remain. If the next read brings
// 70, it gives 40 to this body and leaves 30 for the next message.
JxResult CSipParserSvc::ReceiveBody(CSipClientSocket& rSocket, const char*& rpc, const char* pcEnd)
{
    SSipStreamState& rstState = *rSocket.m_pStreamState;
    const unsigned uSize = std::min(rstState.m_uRemaining, static_cast<unsigned>(pcEnd - rpc));
    // A body that is skipped is only counted down, neither stored nor weighed, so its length costs
    // no memory.
    if (rstState.m_eState == SSipStreamState::eSTREAM_BODY && uSize != 0)
    {
        if (!rstState.m_pPacket->Weigh({rpc, uSize}))
        {
            return RefuseStream(this);
        }
        rstState.m_blobBody.Append(rpc, uSize);
    }
    rpc += uSize;
    rstState.m_uRemaining -= uSize;
    if (rstState.m_uRemaining != 0)
    {
        return resS_OK;
    }
    // The state leaves the socket before the delivery. The next message thus finds a fresh start,
    // and the packet survives even if the socket is closed meanwhile, which resets the socket's
    // state.
    const std::unique_ptr<SSipStreamState> pDone = std::move(rSocket.m_pStreamState);
    if (pDone->m_eState == SSipStreamState::eSTREAM_BODY)
    {
        if (!pDone->m_blobBody.IsEmpty())
        {
            pDone->m_pPacket->SetBody(std::move(pDone->m_blobBody));
        }
        Deliver(*pDone->m_pPacket, rSocket);
    }
    return resS_OK;
}

void CSipParserSvc::Deliver(CSipPacket& rPacket, CSipClientSocket& rSocket)
{
    const bool bPersistent = rSocket.GetConnectionId() != 0;
    // A connection with an identifier counts as one to a server; for others it matters whether
    // NoteServer() has noted the address.
    rPacket.SetFromServer(bPersistent || CSipServers::Instance()->Contains(rPacket.GetPeerAddr()));
    // The logger comes before the modifier and so sees the packet as it was received. The modifier
    // has the last chance to change it before it is handed on.
    if (g_pSipDataLogger != nullptr)
    {
        g_pSipDataLogger->LogPacket(false, rPacket);
    }
    if (ms_pfnTransportPacketModifier != nullptr)
    {
        ms_pfnTransportPacketModifier(rPacket);
    }
    CSipTransportSvc::ReceivedFromNetwork(&rPacket, &rSocket);
}

// Validation. The reason collects the names of the headers that are wrong, each with a blank behind it.

JxResult CSipParserSvc::ValidateHeaders(CSipPacket& rPacket, size_t uParameters, CString& rstrReason) const
{
    JxResult res = CommitHeaders(rPacket, rstrReason);
    // Going by separators, this bounds the parameters of the whole message. The result is the one
    // that SendErrorResponse() turns into a 513.
    if (JxSucceeded(res) && uParameters > uMAX_MESSAGE_PARAMETERS)
    {
        res = resFE_SIPTRANSPORT_PAYLOAD_TOO_LARGE;
        rstrReason = "Too many parameters.";
    }
    if (JxSucceeded(res))
    {
        // The loop goes on after a failure, so that the reason can name several headers. With a
        // bad From and a bad CSeq it collects "From CSeq ", and the last blank is cut off below.
        for (const ESipHeaderType eType : {eHDR_FROM, eHDR_TO, eHDR_CSEQ, eHDR_CALL_ID, eHDR_VIA})
        {
            res = JxRGetWorstOf(res, ValidateHeader(rPacket, eType, rstrReason));
        }
        if (!rstrReason.IsEmpty())
        {
            rstrReason.Erase(rstrReason.GetSize() - 1, 1);
            rstrReason = "Invalid header(s): " + rstrReason;
        }
    }
    if (res == resFE_SIPPARSER_INVALID_REQUEST_LINE)
    {
        rstrReason = "Invalid request line.";
    }
    if (JxFailed(res))
    {
        TRACE_PARSER("CSipParserSvc(%p)::ValidateHeaders-Error %d: %s.", this, static_cast<int>(res),
                     rstrReason.CStr());
    }
    return res;
}

JxResult CSipParserSvc::CommitHeaders(CSipPacket& rPacket, CString& rstrReason) const
{
    // The inspector runs before the raw headers are committed, so it can still act on what the
    // parser is going to see.
    if (ms_pfnTransportPacketInspector != nullptr)
    {
        ms_pfnTransportPacketInspector(rPacket);
    }
    std::vector<std::unique_ptr<CSipHeader>> vecRefused;
    const JxResult res = rPacket.CommitRawDataList(&vecRefused);
    // An extension header that cannot be kept is no reason to refuse a message.
    std::erase_if(vecRefused, [](const auto& rpHeader) { return rpHeader->GetType() == eHDR_EXTENSION; });
    if (JxFailed(res) || vecRefused.empty())
    {
        // Success codes other than resS_OK are levelled here; callers get either a failure or
        // resS_OK.
        return JxFailed(res) ? res : resS_OK;
    }
    // This header has a result of its own because ReceiveHeaders() gives up the connection for it,
    // while for other refused headers it only skips the message.
    if (std::ranges::any_of(vecRefused,
                            [](const auto& rpHeader) { return rpHeader->GetType() == eHDR_CONTENT_LENGTH; }))
    {
        rstrReason = "Content-Length header has been refused.";
        return resFE_SIPTRANSPORT_INVALID_CONTENT_LENGTH;
    }
    rstrReason.Format(0, "%d headers have been refused.", static_cast<int>(vecRefused.size()));
    return resFE_FAIL;
}

JxResult CSipParserSvc::ValidateHeader(CSipPacket& rPacket, ESipHeaderType eType, CString& rstrReason) const
{
    JxResult res = resS_OK;
    // Only the result matters here. Its success is what allows ValidateCSeq() and ValidateVia() to
    // use the header without a test for null.
    rPacket.GetHeaderList().Get(eType, &res, 1);
    if (eType == eHDR_VIA)
    {
        if (JxSucceeded(res))
        {
            return ValidateVia(rPacket, rstrReason);
        }
        if (rPacket.IsResponse())
        {
            TRACE_PARSER("CSipParserSvc(%p)::ValidateViaSentBy()-pHeader is NULL", this);
        }
        rstrReason += "top-most ";
    }
    else if (eType == eHDR_CSEQ && JxSucceeded(res))
    {
        res = ValidateCSeq(rPacket);
    }
    if (JxFailed(res))
    {
        rstrReason += g_astHeaderDescriptor[eType].m_longName;
        rstrReason += ' ';
        return resFE_FAIL;
    }
    return resS_OK;
}

JxResult CSipParserSvc::ValidateCSeq(CSipPacket& rPacket) const
{
    const CSipHeader& rCSeq = *rPacket.GetHeaderList().Get(eHDR_CSEQ, nullptr, 1);
    uint32_t u32 = 0;
    uint64_t u64 = 0;
    // The number itself is not used; it only has to be convertible in the width that is
    // configured.
    const JxResult res =
        ms_b64bitsSequenceNumberSupported ? rCSeq.GetValue().GetUint64(u64) : rCSeq.GetValue().GetUint32(u32);
    // Letter by letter: the transactions go by this name, and the services by the other one.
    const bool bOtherMethod =
        rPacket.IsRequest() && rCSeq.GetSecondValue().View() != rPacket.GetRequestLine()->GetMethodToken().View();
    return JxFailed(res) || bOtherMethod ? resFE_FAIL : resS_OK;
}

// A response is first checked for whether it is meant for this unit, by its sent-by and by the
// number of its Vias. Transport and protocol are then checked for requests as well.
JxResult CSipParserSvc::ValidateVia(CSipPacket& rPacket, CString& rstrReason) const
{
    const CSipHeader& rVia = *rPacket.GetHeaderList().Get(eHDR_VIA, nullptr, 1);
    // The response came over this transport whatever its branch tells about the request.
    const ESipTransport eTransport = rPacket.GetTransport();
    if (rPacket.IsResponse())
    {
        if (JxFailed(ValidateViaSentBy(rVia)))
        {
            rstrReason += "top-most Via ";
            return resFE_FAIL;
        }
        if (const JxResult res = ValidateMultipleVias(rPacket, rVia, rstrReason); JxFailed(res))
        {
            return res;
        }
    }
    // In "SIP/2.0/UDP" the third value is "UDP" and the first is "SIP". A Via that names TCP is
    // refused when the message came over UDP.
    if (CSipTransportTools::ConvertTransportId(rVia.GetThirdValue().View()) != eTransport)
    {
        rstrReason = "top-most Via transport parameter ";
        return resFE_FAIL;
    }
    if (!IsEqualNoCase(rVia.GetValue().View(), "SIP"))
    {
        rstrReason = "top-most Via protocol parameter ";
        return resFE_FAIL;
    }
    return resS_OK;
}

JxResult CSipParserSvc::ValidateViaSentBy(const CSipHeader& rVia) const
{
    if (ms_bIgnoreTopViaSentBy)
    {
        return resS_OK;
    }
    // Brackets and upper case are removed to match the keys that AddListenAddress() stores. It
    // lowers the case but strips no brackets, so an IPv6 address has to be registered without
    // them. The port is looked up as it stands, with no default put in.
    CString strHost = rVia.GetSentBy().GetHost();
    CHostPort::Ipv6ReferenceToIpv6Address(strHost);
    strHost.ToLowerCase();
    const uint16_t uPort = rVia.GetSentBy().GetPort();
    if (!m_mapListenAddresses.contains({strHost, uPort}))
    {
        TRACE_PARSER("CSipParserSvc(%p)::ValidateViaSentBy()-Could not find sent-by %s:%u", this, strHost.CStr(),
                     uPort);
        return resFE_FAIL;
    }
    return resS_OK;
}

// A response to a request of our own normally carries a single Via. With more of them, the top one
// must have a branch that fits one of the server keys; the first key that fits ends the search,
// and an empty list refuses like a wrong key.
JxResult CSipParserSvc::ValidateMultipleVias(CSipPacket& rPacket, const CSipHeader& rVia, CString& rstrReason) const
{
    if (!ms_bUaResponseMultipleViasCheck || rVia.GetNbNextHeaders() == 0)
    {
        return resS_OK;
    }
    if (!ms_pvecstrServerKeys)
    {
        rstrReason = "multiple Via headers in response ";
        return resFE_FAIL;
    }
    for (const CString& rstrKey : *ms_pvecstrServerKeys)
    {
        if (JxSucceeded(UpdatePacketInfoFromViaBranch(rstrKey, rPacket, false)))
        {
            return resS_OK;
        }
    }
    rstrReason = "top-most Via not generated by proxy ";
    return resFE_FAIL;
}

// If a datagram has 120 bytes behind its headers, a Content-Length of 100 gives a body of 100 and
// the last 20 are ignored, 130 is an incomplete datagram, and without the header all 120 are the
// body. A stream needs the header, since nothing else marks the end of its body.
JxResult CSipParserSvc::VerifyContentLength(CSipPacket& rPacket, unsigned uAvailable, unsigned& ruLength) const
{
    const bool bStreaming = CSipTransportTools::IsStreaming(rPacket.GetTransport());
    JxResult res = resS_OK;
    const CSipHeader* pHeader = rPacket.GetHeaderList().Get(eHDR_CONTENT_LENGTH, &res, 1);
    ruLength = 0;
    if (pHeader == nullptr)
    {
        if (bStreaming)
        {
            TRACE_PARSER("CSipParserSvc(%p)::VerifyContentLength-Streaming protocol requires a Content-Length header.",
                         this);
            return resFE_SIPTRANSPORT_INVALID_CONTENT_LENGTH;
        }
        ruLength = uAvailable;
    }
    else if (JxFailed(res) || JxFailed(pHeader->GetValue().GetUint32(ruLength)))
    {
        TRACE_PARSER("CSipParserSvc(%p)::VerifyContentLength-Content-Length is not an uint32.", this);
        return resFE_SIPTRANSPORT_INVALID_CONTENT_LENGTH;
    }
    if (!bStreaming && uAvailable < ruLength)
    {
        TRACE_PARSER("CSipParserSvc(%p)::VerifyContentLength-Incomplete datagram: received %u while expecting %u.",
                     this, uAvailable, ruLength);
        return resFE_SIPTRANSPORT_INCOMPLETE_DATAGRAM;
    }
    // A length equal to the maximum passes. ruLength keeps its value in spite of the failure,
    // because ReceiveHeaders() needs it to skip the body.
    if (ruLength > ms_uMaxPayloadSize)
    {
        TRACE_PARSER("CSipParserSvc(%p)::VerifyContentLength-Content is larger than the specified maximum (%u).", this,
                     ms_uMaxPayloadSize);
        return resFE_SIPTRANSPORT_PAYLOAD_TOO_LARGE;
    }
    return resS_OK;
}

void CSipParserSvc::SendErrorResponse(const CSipPacket& rPacket, CSipClientSocket& rSocket, const CString& rstrReason,
                                      JxResult res)
{
    const bool bUnreadableRequest =
        res == resFE_SIPPARSER_VERSION_NOT_SUPPORTED || res == resFE_SIPPARSER_INVALID_REQUEST_LINE;
    // An ACK is never answered, and neither is a response. The exception is a message with a bad
    // version or request line: it may not count as a request, but its sender still gets an answer.
    if (rPacket.IsRequest() ? rPacket.GetMethod() == eSIP_METHOD_ACK : !bUnreadableRequest)
    {
        return;
    }

    struct SStatus
    {
        uint16_t m_uCode;
        const char* m_pszPhrase;
    };
    const SStatus stStatus = res == resFE_SIPPARSER_VERSION_NOT_SUPPORTED  ? SStatus{505, "SIP Version not supported"}
                             : res == resFE_SIPTRANSPORT_PAYLOAD_TOO_LARGE ? SStatus{513, "Message Too Large"}
                                                                           : SStatus{400, "Bad Request"};
    std::unique_ptr<CSipMessageBody> pBody;
    if (!rstrReason.IsEmpty())
    {
        pBody = std::make_unique<CSipMessageBody>();
        pBody->AddBody(CBlob(rstrReason.CStr(), rstrReason.GetSize()),
                       CSipMessageBody::MakeContentType("text", "plain"));
    }
    // With a 400 the Via itself may be what is wrong, so its raw text goes back as it was
    // received. With the other codes it is written from its parsed value.
    const CNewSipPacketPtr pResponse =
        CNewSipPacketPtr::Make(rPacket, stStatus.m_uCode, stStatus.m_pszPhrase, CSipPacket::eDONT_COPY_RECORD_ROUTE,
                               nullptr, std::move(pBody), stStatus.m_uCode != 400);
    pResponse->GetHeaderList().Sort();
    // The answer leaves by the socket that brought the message, and without a user nobody is told
    // how the sending ends.
    SendToNetwork(*pResponse, &rSocket, nullptr, nullptr);
}

// Sending

JxResult CSipParserSvc::SendToNetwork(const CSipPacket& rPacket, CSipClientSocket* pSocket, ISipTransportUser* pUser,
                                      void* pOpaque)
{
    if (!JX_ASSERT(pSocket != nullptr))
    {
        return resFE_INVALID_ARGUMENT;
    }
    m_blobOut.EraseAll();
    rPacket.Serialize(m_blobOut);
    // The size is known only after serializing. A packet that is too large is given up before it
    // is logged, noted or sent, and the caller learns it from the result and not through pUser.
    if (m_blobOut.GetSize() > rPacket.GetMaxSize())
    {
        return resFE_SIPTRANSPORT_PACKET_TOO_LARGE;
    }
    if (g_pSipDataLogger != nullptr)
    {
        g_pSipDataLogger->LogPacket(true, rPacket);
    }
    NoteServer(rPacket);
    pSocket->Send(rPacket, m_blobOut, pUser, pOpaque);
    // This says only that the socket has been given the packet, not that it was sent.
    return resS_OK;
}

// Calls go to anybody, and what a peer has asked for goes where he wants it.
void CSipParserSvc::NoteServer(const CSipPacket& rSent)
{
    const ESipMethod eMethod = rSent.GetMethod();
    const bool bByItself =
        eMethod == eSIP_METHOD_REGISTER || eMethod == eSIP_METHOD_OPTIONS || eMethod == eSIP_METHOD_SUBSCRIBE;
    if (rSent.IsRequest() && bByItself && !rSent.IsNextHopOfPeer())
    {
        // This is what lets Deliver() mark later packets from the same address as coming from a
        // server.
        CSipServers::Instance()->Note(rSent.GetPeerAddr());
    }
}

void CSipParserSvc::SocketError(CSipClientSocket& rSocket, JxResult res)
{
    rSocket.m_pStreamState.reset();
    CSipTransportSvc::SocketError(rSocket, res);
}

void CSipParserSvc::SocketClosed(CSipClientSocket& rSocket, ISipTransportObserver::EClosureType eClosureType)
{
    // A message that was received in part can never be completed now. It is dropped before the
    // event is passed on, since whoever hears of it may destroy the socket.
    rSocket.m_pStreamState.reset();
    CSipTransportSvc::SocketClosed(rSocket, eClosureType);
}

JxResult CSipParserSvc::SpecificShutdown(ISipTransportUser* pUser, void* pOpaque)
{
    // There is nothing to wait for here, so the user is told before the call returns.
    TellUser(pUser, resS_OK, pOpaque);
    return resS_OK;
}

// Listening addresses

void CSipParserSvc::AddListenAddress(const CString& rstrAddress, uint16_t uPort, const CVector<CString>* pvecstrAliases)
{
    // The map counts how often an address and port were added, so listeners may share one. After
    // two additions and one removal it still passes ValidateViaSentBy(); the second removal erases
    // it. The parameter is a copy because its case is changed.
    const auto add = [&](CString strAddress) {
        strAddress.ToLowerCase();
        ++m_mapListenAddresses[{strAddress, uPort}];
    };
    add(rstrAddress);
    if (pvecstrAliases != nullptr)
    {
        std::ranges::for_each(*pvecstrAliases, add);
    }
}

void CSipParserSvc::RemoveListenAddress(const CString& rstrAddress, uint16_t uPort,
                                        const CVector<CString>* pvecstrAliases)
{
    // An unknown address is ignored. The aliases must be the same as at the addition, or their
    // counts never return to 0.
    const auto remove = [&](CString strAddress) {
        strAddress.ToLowerCase();
        const auto it = m_mapListenAddresses.find({strAddress, uPort});
        if (it != m_mapListenAddresses.end() && --it->second == 0)
        {
            m_mapListenAddresses.erase(it);
        }
    };
    remove(rstrAddress);
    if (pvecstrAliases != nullptr)
    {
        std::ranges::for_each(*pvecstrAliases, remove);
    }
}

JxResult InitializeCSipParserSvc()
{
    CSipParserSvc::ms_uMaxPayloadSize = CSipParserSvc::uDEFAULT_MAX_PAYLOAD_SIZE;
    CSipParserSvc::ms_uMaxReceivePacketSize = CSipParserSvc::uDEFAULT_MAX_RECEIVE_PACKET_SIZE;
    // Used here to clear what an earlier run has left. Hooks and server keys must therefore be set
    // after the initialization, or they are lost.
    FinalizeCSipParserSvc();
    return resS_OK;
}

void FinalizeCSipParserSvc()
{
    CSipParserSvc::ms_pfnTransportPacketInspector = nullptr;
    CSipParserSvc::ms_pfnTransportPacketModifier = nullptr;
    CSipParserSvc::ms_pvecstrServerKeys.reset();
    CSipServers::Instance()->Forget();
}

} // namespace JxTech
