// Makes or takes calls with nothing but the SIP transport and transactions, to be tried against another stack:
//
//     sip-calls call UDP 127.0.0.1:5060 1000     makes that many, 10 at a time
//     sip-calls answer TCP 127.0.0.1:5060 1000   takes that many
//
// TLS needs a PEM file as the last argument: a self-signed certificate for the address that is called, and its key.
// A call is INVITE, 200, ACK, BYE, 200. The exit status is 0 when every one went so.
#include "Basic/JxTrace.h"
#include "Kernel/CFile.h"
#include "SipTransaction/CSipTransactionMgr.h"
#include "SipTransport/CSipAsyncSocketFactoryConfigurationMgr.h"
#include "SipTransport/CSipConnectionSvc.h"
#include "SipTransport/CSipParserSvc.h"
#include "SipTransport/CSipTlsContextFactory.h"
#include "SipTransport/CSipTransportMgr.h"
#include "SipTransport/SipStackGlobals.h"
#include "Startup/CFrameworkInitializer.h"

#include <cstdio>
#include <cstdlib>

using namespace JxTech;

namespace
{

// Call starts up to this many calls, and after that a call that ends makes room for the next.
constexpr unsigned uCALLS_AT_A_TIME = 10;

// Plays one side of the calls. Answer and Call are for the main thread and block on m_semDone,
// while the calls themselves advance through events and work posted to the transaction thread. The
// caller goes from StartCall over the success responses to EndCall; the callee goes from
// EvPacketReceived over OnNewPacket to EndCall. The destructor is private, so the object goes by
// Release.
class CCalls final : public CCallOnThread, ISipTransportObserver, ISipTransactionUser, ISipTransportUser
{
public:
    // The address is the peer's for a caller, and its own for who answers.
    CCalls(ESipTransport eTransport, const CSocketAddr& rAddress, unsigned uCalls)
        : m_eTransport(eTransport), m_address(rAddress), m_uCalls(uCalls)
    {
        // g_pTransactionThread has to be set before an object is made, since the work of
        // PostToThread runs there.
        Activate(g_pTransactionThread);
        m_pTransportMgr->Initialize();
        m_pTransactionMgr->Initialize(m_pTransportMgr);
        // The transactions are added before this object, because EvPacketReceived relies on
        // bHandled to tell what they have taken.
        m_pTransportMgr->AddObserverA(m_pTransactionMgr, ISipTransportMgr::eLAST);
        m_pTransportMgr->AddObserverA(this, ISipTransportMgr::eLAST);
    }

    bool Answer()
    {
        m_pTransportMgr->ListenA(m_eTransport, m_address, this, nullptr);
        // This wait is for the result of ListenA, which EvCommandResult leaves in m_res. The wait
        // for the calls is the first one in Finish.
        m_semDone.Wait();
        return JxSucceeded(m_res) && Finish();
    }

    bool Call()
    {
        PostToThread([this] {
            // StartCall raises m_uStarted, which ends the loop: 3 calls are all started here, of
            // 1000 only the first 10.
            while (m_uStarted < std::min(m_uCalls, uCALLS_AT_A_TIME))
            {
                StartCall();
            }
        });
        return Finish();
    }

private:
    ~CCalls() override = default;

    // The one semaphore stands in turn for the last call, the end of the transactions and the end
    // of the transport. A command is sent only after the signal before it was taken, so that no
    // two signals fall together. The transactions stop first, as they send through the transport.
    bool Finish()
    {
        m_semDone.Wait();
        m_pTransactionMgr->ShutdownA(this, nullptr);
        m_semDone.Wait();
        m_pTransportMgr->ShutdownA(this, nullptr);
        m_semDone.Wait();
        m_pTransactionMgr->Release();
        m_pTransportMgr->Release();
        std::printf("%u calls, %u unexpected events\n", m_uEnded, m_uUnexpected);
        return m_uEnded == m_uCalls && m_uUnexpected == 0;
    }

    void EndCall()
    {
        // With 1000 calls, 10 run at first, and the ends 1 to 990 start one more each. The ends
        // 991 to 999 start nothing, and the 1000th signals Finish.
        if (++m_uEnded == m_uCalls)
        {
            m_semDone.Signal();
        }
        else if (m_uStarted != 0 && m_uStarted < m_uCalls)
        {
            StartCall();
        }
    }

    void Unexpected(const char* pszWhat, unsigned uDetail)
    {
        ++m_uUnexpected;
        // The detail is printed in hexadecimal, which suits results; a status code such as 404
        // shows as 194.
        std::printf("unexpected: %s %x\n", pszWhat, uDetail);
    }

    // As caller
    void StartCall()
    {
        CString strCall;
        // The running number, from 1 on, becomes the Call-ID, and SendRequest also uses it for the
        // branch and the From tag.
        strCall.Format(0, "%u", ++m_uStarted);
        SendRequest("INVITE", 1, strCall, "<sip:service@" + m_address.GetAddress(false) + ">");
    }

    // Builds a whole request from its varying parts. ACK is passed the sequence number 1 of its
    // INVITE, as SIP demands, and BYE the next one, 2. The request is addressed to m_address
    // directly, with no lookup of the name in the URI.
    void SendRequest(const CString& rstrMethod, unsigned uNumber, const CString& rstrCallId, const CString& rstrTo)
    {
        auto pHeaders = std::make_unique<CHeaderList>();
        const auto add = [&](const char* pszName, const CString& rstrValue) {
            pHeaders->Insert(std::make_unique<CSipHeader>(pszName, CRawHeader(rstrValue)));
        };
        CString strCSeq;
        strCSeq.Format(0, "%u %s", uNumber, rstrMethod.CStr());
        const CString strTransport = CSipTransportTools::ConvertTransportId(m_eTransport);
        // Method and Call-ID together make the branch, as in "z9hG4bKINVITE7" and "z9hG4bKBYE7",
        // so the requests of one call do not meet in one transaction. With rport the peer answers
        // to the port the request came from, since the Via names none.
        add("Via", "SIP/2.0/" + strTransport + " 127.0.0.1;rport;branch=z9hG4bK" + rstrMethod + rstrCallId);
        add("From", "<sip:caller@127.0.0.1>;tag=c" + rstrCallId);
        add("To", rstrTo);
        add("Call-ID", rstrCallId);
        add("CSeq", strCSeq);
        add("Contact", "<sip:caller@127.0.0.1>");
        const CNewSipPacketPtr pRequest = CNewSipPacketPtr::Make(rstrMethod, std::move(pHeaders), nullptr);
        auto pUri = std::make_unique<CSipUri>();
        pUri->Set(m_address.GetAddress(false), m_address.GetPort(), "service");
        pRequest->GetRequestLine()->SetRequestUri(std::move(pUri));
        pRequest->SetTransport(m_eTransport);
        pRequest->SetPeerAddr(m_address);
        pRequest->GetNextHopUri().Set(m_address.GetAddress(false), 0, "");
        // The ACK for a 200 belongs to no transaction in SIP and gets no response, so it goes
        // straight to the transport, and nobody is told how that went.
        if (rstrMethod == "ACK")
        {
            m_pTransportMgr->SendA(*pRequest, nullptr, nullptr);
            return;
        }
        const JxResult res = m_pTransactionMgr->CreateTransaction(ISipTransactionMgr::eCLIENT, *pRequest, this, nullptr,
                                                                  nullptr, nullptr);
        if (JxFailed(res))
        {
            Unexpected("refused request", res);
        }
    }

    void EvProvisionalResponse(const CSipPacket&, CSipTransaction*) override {}
    void EvSuccessResponse(const CSipPacket& rResponse, CSipTransaction*) override
    {
        const CHeaderList& rHeaders = rResponse.GetHeaderList();
        // INVITE and BYE both end up here, and the method in CSeq tells them apart.
        if (rHeaders.Get(eHDR_CSEQ, nullptr, 1)->GetSecondValue() == "BYE")
        {
            EndCall();
            return;
        }
        CBlob blobTo;
        // The To header is taken from the response, because the callee has added its tag there.
        // ACK and BYE need that tag to belong to the dialog.
        rHeaders.Get(eHDR_TO, nullptr, 1)->Serialize(blobTo);
        const CString strCallId = rHeaders.Get(eHDR_CALL_ID, nullptr, 1)->GetValue();
        SendRequest("ACK", 1, strCallId, CString(blobTo.View()));
        SendRequest("BYE", 2, strCallId, CString(blobTo.View()));
    }
    // A refused INVITE or BYE still counts as an ended call, so the run goes on to its end, and
    // m_uUnexpected makes it fail there.
    void EvFailureResponse(const CSipPacket& rResponse, CSipTransaction*, JxResult res) override
    {
        Unexpected("failure response", res);
        std::printf("  %u\n", rResponse.GetStatusLine()->GetCode());
        EndCall();
    }

    // As callee
    JxResult EvPacketReceived(const CSipPacket& rPacket, bool bHandled) override
    {
        if (bHandled)
        {
            return resSW_SIPTRANSPORT_NOT_HANDLED;
        }
        // The packet is shared, so that it lives until the posted work runs. Returning resS_OK
        // claims it before it has been looked at.
        PostToThread([this, pPacket = CSipPacketPtr::Share(&rPacket)] { OnNewPacket(*pPacket); });
        return resS_OK;
    }
    void OnNewPacket(const CSipPacket& rPacket)
    {
        // A response comes this far only when no transaction has taken it.
        if (rPacket.IsResponse())
        {
            Unexpected("response", rPacket.GetStatusLine()->GetCode());
            return;
        }
        const ESipMethod eMethod = rPacket.GetRequestLine()->GetMethod();
        // The ACK for the 200 arrives outside the INVITE's transaction, and there is nothing to
        // answer.
        if (eMethod == eSIP_METHOD_ACK)
        {
            return;
        }
        CSipTransaction* pTransaction = nullptr;
        const JxResult res = m_pTransactionMgr->CreateTransaction(
            ISipTransactionMgr::eSERVER_WITH_MERGED_REQUEST_DETECTION, rPacket, this, nullptr, &pTransaction, nullptr);
        if (JxFailed(res))
        {
            Unexpected("refused transaction", res);
            return;
        }
        // Whatever the method, the answer is 200 at once, with no 180 before it.
        auto pHeaders = std::make_unique<CHeaderList>();
        pHeaders->Insert(std::make_unique<CSipHeader>("Contact", CRawHeader("<sip:service@127.0.0.1>")));
        const CNewSipPacketPtr pResponse =
            CNewSipPacketPtr::Make(rPacket, 200, "OK", CSipPacket::eCOPY_RECORD_ROUTE, std::move(pHeaders));
        m_pTransactionMgr->SendResponse(*pResponse, pTransaction);
        // The callee counts a call at its BYE, and only after the answer was handed over, because
        // the last count lets Finish shut the transactions down.
        if (eMethod == eSIP_METHOD_BYE)
        {
            EndCall();
        }
    }
    // The caller in this program sends no CANCEL, so one that arrives is counted against the run.
    void EvRequestCancelled(const CSipPacket&, CSipTransaction*) override { Unexpected("CANCEL", 0); }
    void EvResponseSent(CSipTransaction*) override {}
    void EvSendFailed(CSipTransaction*, JxResult res) override { Unexpected("failed answer", res); }
    void EvTransactionTerminated(CSipTransaction*) override {}

    void EvTransportError(JxResult res, const CSocketAddr&, const CSocketAddr&, ESipTransport) override
    {
        Unexpected("transport error", res);
    }
    void EvConnectionClosed(const CSocketAddr&, const CSocketAddr&, ESipTransport, EClosureType) override {}
    void EvConnectionEstablished(const CSocketAddr&, const CSocketAddr&, ESipTransport) override {}
    void EvObserverRemoved() override {}
    // Serves ListenA and both ShutdownA calls. The result is stored before the signal, so that who
    // waits reads the new one.
    void EvCommandResult(JxResult res, void*) override
    {
        m_res = res;
        m_semDone.Signal();
    }

    const ESipTransport m_eTransport;
    const CSocketAddr m_address;
    const unsigned m_uCalls;
    // Both managers are given back by Release in Finish, after their shutdown has been reported.
    CSipTransportMgr* m_pTransportMgr = new CSipTransportMgr;
    CSipTransactionMgr* m_pTransactionMgr = new CSipTransactionMgr;
    unsigned m_uStarted = 0;
    unsigned m_uEnded = 0;
    unsigned m_uUnexpected = 0;
    JxResult m_res = resS_OK;
    // Starts at zero, so that the first wait blocks until something has happened.
    CBinarySemaphore m_semDone{0};
};

CEComPtr<IActivationService> StartThread(const char* pszName)
{
    CEComPtr<IActivationService> pThread;
    pThread.CreateInstance(CLSID_CServicingThread);
    pThread->Activate(pszName, 0, CThread::eNORMAL);
    return pThread;
}

// Who answers shows the certificate, and who calls asks for it.
bool SetTlsIdentity(const char* pszFile)
{
    CFile file;
    CBlob blob;
    CCertificate certificate;
    CPrivateKey key;
    // Certificate and key are both read from the same blob, so the file must hold the two. The
    // first step that fails ends the attempt.
    if (JxFailed(file.Open(pszFile, CFile::eREAD_ONLY, 0600)) || JxFailed(file.ReadAll(&blob)) ||
        JxFailed(certificate.RestorePem(&blob)) || JxFailed(key.RestorePem(&blob, nullptr)))
    {
        return false;
    }
    CVector<CCertificate> vecTrusted;
    // A self-signed certificate is its own issuer, so the caller has to trust this very one.
    vecTrusted.Append(certificate);
    CTlsContext callerContext;
    callerContext.SetTrustedCertificates(&vecTrusted);

    certificate.SetPrivateKey(&key);
    CCertificateChain chain;
    chain.Extend(&certificate, true);
    CTlsContext answererContext;
    // The callers here have no certificate to show, so the answering side must not ask for one.
    answererContext.SetPeerAuthentication(false);
    answererContext.SetCertificateChain(&chain);

    CEComPtr<ISipTlsContextFactory> pFactory;
    // Both defaults are set whatever the role, so the same file works at either end.
    return JxSucceeded(CSipTlsContextFactory::GetInstance(pFactory.Receive())) &&
           JxSucceeded(pFactory->SetDefaultClientTlsContext(callerContext)) &&
           JxSucceeded(pFactory->SetDefaultServerTlsContext(answererContext));
}

} // namespace

int main(int nArguments, char** ppszArguments)
{
    // With too few arguments the role stays empty and the transport invalid, which leads to the
    // usage text below.
    const bool bComplete = nArguments >= 5;
    const std::string_view role = bComplete ? ppszArguments[1] : "";
    const std::string_view address = bComplete ? ppszArguments[3] : "";
    const ESipTransport eTransport =
        bComplete ? CSipTransportTools::ConvertTransportId(ppszArguments[2]) : eINVALID_TRANSPORT;
    const size_t uColon = address.rfind(':');
    if ((role != "call" && role != "answer") || eTransport == eINVALID_TRANSPORT || uColon == std::string_view::npos)
    {
        std::fprintf(stderr, "sip-calls call|answer UDP|TCP|TLS ADDRESS:PORT COUNT [PEM-FILE]\n");
        return 2;
    }

    CFrameworkInitializer::Initialize();
    InitializeCHeaderDefinition();
    InitializeCSipPacket();
    InitializeCSipParserSvc();
    InitializeCSipTlsContextFactory();
    InitializeCSipAsyncSocketFactoryConfigurationMgr();
    InitializeCSipClientSocket();
    InitializeCSipConnectionSvc();
    JxSetDefaultHeaderOrder();
    CSipParserSvc::IgnoreTopViaSentByInReceivedResponses(true);
    bool bGood = false;
    {
        const CEComPtr<IActivationService> pTransportThread = StartThread("SipTransport");
        const CEComPtr<IActivationService> pCoreThread = StartThread("SipCore");
        CBlob principalBuffer(uPRINCIPAL_BUFFER_SIZE);
        // The global points to a local buffer and holds only within this block. CSipClientSocket
        // reads into it, and ignores readable sockets while it is null.
        g_pPrincipalBuffer = &principalBuffer;
        g_pTransportThread = pTransportThread.Get();
        g_pTransactionThread = pCoreThread.Get();

        if (nArguments > 5 && !SetTlsIdentity(ppszArguments[5]))
        {
            std::fprintf(stderr, "%s cannot be used\n", ppszArguments[5]);
            return 2;
        }
        const CSocketAddr socketAddr(std::string(address.substr(0, uColon)).c_str(),
                                     static_cast<uint16_t>(std::atoi(&address[uColon + 1])));
        // Made after the globals are set, because the constructor activates itself on
        // g_pTransactionThread.
        CCalls* pCalls = new CCalls(eTransport, socketAddr, static_cast<unsigned>(std::atoi(ppszArguments[4])));
        bGood = role == "call" ? pCalls->Call() : pCalls->Answer();
        pCalls->Release();
    }
    // The threads and the buffer are gone by now, as they belong to the block above. The services
    // end in the reverse order of their start.
    FinalizeCSipClientSocket();
    FinalizeCSipAsyncSocketFactoryConfigurationMgr();
    FinalizeCSipTlsContextFactory();
    FinalizeCSipParserSvc();
    FinalizeCSipPacket();
    CFrameworkInitializer::Finalize();
    // 1 means that calls went wrong, while 2 is kept for arguments or a PEM file that cannot be
    // used.
    return bGood ? 0 : 1;
}
