#include "SipTransport/CSipTlsLink.h"

#include "ServicingThread/IServicingThread.h"
#include "SipParser/CHostPort.h"
#include "SipTransport/CSipClientSocket.h"
#include "SipTransport/CSipTlsContextFactory.h"
#include "SipTransport/CSipTlsSessionCache.h"
#include "SipTransport/SipStackGlobals.h"

namespace JxTech
{

namespace
{

CSipTlsSessionCache s_sessionCache; // Belongs to the transport thread.

// Runs a function once on a servicing thread.
class CJob : private IMessageServiceMgr
{
public:
    template <typename TCall>
    static JxResult Post(IEComUnknown* pServicingThread, TCall call)
    {
        struct SCall : CJob
        {
            explicit SCall(TCall&& rCall) : m_call(std::move(rCall)) {}
            void Run() override { m_call(); }
            TCall m_call;
        };
        CEComPtr<IMessageService> pMessageService;
        if (pServicingThread == nullptr || JxFailed(pMessageService.QueryFrom(pServicingThread)))
        {
            return resFE_INVALID_STATE;
        }
        std::unique_ptr<CJob> pJob = std::make_unique<SCall>(std::move(call));
        const JxResult res = pMessageService->PostMessage(pJob.get(), false, 0, nullptr);
        if (JxSucceeded(res))
        {
            pJob.release(); // Deletes itself.
        }
        return res;
    }
    virtual ~CJob() = default;

private:
    virtual void Run() = 0;
    void EvMessageServiceMgrAwaken(bool, unsigned, CMarshaler*) override
    {
        const std::unique_ptr<CJob> pThis(this);
        Run();
    }
};

bool IsMatchingHostName(const CString& rstrName, const CString& rstrHostName)
{
    // Behind a NUL byte a certificate could hide that the name is another one.
    if (rstrName.IsEmpty() || rstrName.View().find('\0') != std::string_view::npos)
    {
        return false;
    }
    if (IsEqualNoCase(rstrName.View(), rstrHostName.View()))
    {
        return true;
    }
    CSocketAddr name;
    CSocketAddr host;
    return JxSucceeded(name.SetAddress(rstrName.CStr(), 0, EJxBase::eDECIMAL, true)) &&
           JxSucceeded(host.SetAddress(rstrHostName.CStr(), 0, EJxBase::eDECIMAL, true)) && name == host;
}

bool HasMatchingAlternateName(const CCertificate& rCertificate, const CString& rstrHostName)
{
    CSubjectAlternateName names;
    unsigned uCount = 0;
    const JxResult res = rCertificate.GetSubjectAlternateNameExtension(&names);
    if (JxFailed(res) || res == resS_FALSE || JxFailed(names.GetNameCount(&uCount)))
    {
        return false;
    }
    for (unsigned u = 0; u < uCount; ++u)
    {
        CCertificateExtension::ENameType eType = CCertificateExtension::eNAME_TYPE_OTHER;
        CString strName;
        names.GetNameType(u, &eType);
        if (eType == CCertificateExtension::eNAME_TYPE_DNS)
        {
            names.GetDnsName(u, &strName);
        }
        else if (eType == CCertificateExtension::eNAME_TYPE_IP_ADDRESS)
        {
            names.GetIpAddress(u, &strName);
        }
        if (IsMatchingHostName(strName, rstrHostName))
        {
            return true;
        }
    }
    return false;
}

} // namespace

// Whom the handshake was with: all that the verdict needs, on whatever thread it is found.
struct CSipTlsLink::SPeer
{
    bool m_bClientSide;
    bool m_bPeerAuthentication;
    CCertificateChain m_chain;
    CString m_strHostName;
    CSocketAddr m_address;

    JxResult Judge(CSipClientSocket::HandshakeValidator pfnValidator, bool bOverride) const
    {
        JxResult res = resS_OK;
        if (pfnValidator != nullptr)
        {
            res = pfnValidator(m_bClientSide, m_bPeerAuthentication, m_chain, m_strHostName, m_address);
        }
        if (JxSucceeded(res) && m_bPeerAuthentication && (pfnValidator == nullptr || !bOverride))
        {
            res = ValidateTlsPersonalCertificateHelper(m_chain, m_strHostName);
        }
        if (JxFailed(res))
        {
            JxTrace2(nullptr, g_stSipStackSipTransportCSipClientSocket,
                     "CSipClientSocket(%p)::EvAsyncTlsSocketMgrTlsHandshakingCompletedAwaitingApproval-Handshaking "
                     "Approval Failed",
                     this);
        }
        return res;
    }
};

JxResult CSipTlsLink::ValidateTlsPersonalCertificateHelper(const CCertificateChain& rPeerChain,
                                                           const CString& rstrHostName)
{
    CCertificate certificate;
    if (JxFailed(rPeerChain.GetEndEntityCertificate(&certificate)) || certificate.IsEmpty())
    {
        JxTrace2(nullptr, g_stSipStackSipTransportCSipClientSocket,
                 "CSipClientSocket(static)::ValidateTlsPersonalCertificateHelper-Not Approved: no personal certificate "
                 "found.");
        return resFE_FAIL;
    }
    CString strHostName = rstrHostName;
    CHostPort::Ipv6ReferenceToIpv6Address(strHostName);
    if (HasMatchingAlternateName(certificate, strHostName))
    {
        return resS_OK;
    }
    CCertificateSubject subject;
    CVector<CString> vecstrNames;
    if (JxSucceeded(certificate.GetSubject(&subject)) &&
        JxSucceeded(subject.GetNames(CCertificateName::eCOMMON_NAME, &vecstrNames)))
    {
        for (const CString& rstrName : vecstrNames)
        {
            if (IsMatchingHostName(rstrName, strHostName))
            {
                return resS_OK;
            }
        }
    }
    JxTrace2(nullptr, g_stSipStackSipTransportCSipClientSocket,
             "CSipClientSocket(static)::ValidateTlsPersonalCertificateHelper-Not Approved: hostname does not match "
             "CommonName or SubjectAltName.");
    return resFE_FAIL;
}

CSipTlsLink::~CSipTlsLink()
{
    // Whoever still looks for the verdict keeps the socket alive.
    if (m_pTlsSocket)
    {
        m_pTlsSocket->SetAsyncTlsSocketMgr(nullptr);
    }
}

JxResult CSipTlsLink::SetServerContext(IAsyncSocket* pServerSocket, const CSocketAddr& rLocalAddr)
{
    CEComPtr<IAsyncTlsServerSocket> pTlsSocket;
    CTlsContext context;
    JxResult res = pTlsSocket.QueryFrom(pServerSocket);
    if (JxSucceeded(res))
    {
        res = CSipTlsContextFactory::FindServerTlsContext(rLocalAddr, context);
    }
    return JxSucceeded(res) ? pTlsSocket->SetAcceptedTlsContext(&context) : res;
}

JxResult CSipTlsLink::OpenToConnect(IAsyncSocket* pSocket, const CSocketAddr& rPeerAddr,
                                    const CString& rstrPeerHostName)
{
    m_bClientSide = true;
    m_uCacheTimesCleared = s_sessionCache.GetTimesCleared();
    m_peerAddr = rPeerAddr;
    m_strPeerHostName = rstrPeerHostName;

    const CBlob blobHostName(rstrPeerHostName.CStr(), rstrPeerHostName.GetSize());
    CTlsContext context;
    JxResult res = pSocket->InsertUserInfo(CSipTlsContextFactory::ms_szPEER_HOST_NAME, &blobHostName);
    if (JxSucceeded(res))
    {
        res = m_pTlsSocket.QueryFrom(pSocket);
    }
    if (JxSucceeded(res))
    {
        res = m_pTlsSocket->SetAsyncTlsSocketMgr(this);
    }
    if (JxSucceeded(res))
    {
        res = CSipTlsContextFactory::FindClientTlsContext(rstrPeerHostName, context);
    }
    if (JxSucceeded(res))
    {
        res = m_pTlsSocket->SetTlsContext(&context);
        m_pTlsSocket->SetServerName(rstrPeerHostName);
    }
    if (const CTlsSession* pSession = JxSucceeded(res) ? s_sessionCache.Find(rPeerAddr, rstrPeerHostName) : nullptr;
        pSession != nullptr)
    {
        m_pTlsSocket->SetTlsSession(pSession);
    }
    return res;
}

JxResult CSipTlsLink::OpenAccepted(IAsyncSocket* pSocket, const CSocketAddr& rPeerAddr)
{
    m_peerAddr = rPeerAddr;
    const JxResult res = m_pTlsSocket.QueryFrom(pSocket);
    return JxSucceeded(res) ? m_pTlsSocket->SetAsyncTlsSocketMgr(this) : res;
}

bool CSipTlsLink::IsPeerAuthenticated()
{
    if (!m_bPeerAuthentication)
    {
        CTlsContext context;
        bool bAuthenticated = false;
        if (m_pTlsSocket && JxSucceeded(m_pTlsSocket->GetTlsContext(&context)))
        {
            context.GetPeerAuthentication(&bAuthenticated);
        }
        m_bPeerAuthentication = bAuthenticated;
    }
    return *m_bPeerAuthentication;
}

void CSipTlsLink::EvAsyncTlsSocketMgrTlsHandshakingCompletedAwaitingApproval(void*, CCertificateChain* pPeerChain,
                                                                             IAsyncTlsSocket*)
{
    const SPeer stPeer{m_bClientSide, IsPeerAuthenticated(), pPeerChain != nullptr ? *pPeerChain : CCertificateChain(),
                       m_strPeerHostName, m_peerAddr};
    const CSipClientSocket::HandshakeValidator pfnValidator = CSipClientSocket::ms_pfnHandshakeValidator;
    const bool bOverride = CSipClientSocket::ms_bOverrideDefaultBehaviour;

    // A validator may ask the authority of the certificate and wait long for an answer.
    const auto judge = [stPeer, pfnValidator, bOverride, pSocket = m_pTlsSocket] {
        pSocket->TlsHandshakingApprovalCompletedA(stPeer.Judge(pfnValidator, bOverride));
    };
    if (pfnValidator == nullptr || JxFailed(CJob::Post(g_pResolverThread, judge)))
    {
        judge();
    }
}

void CSipTlsLink::EvAsyncTlsSocketMgrTlsSessionUpdated(void*, CTlsSession* pSession)
{
    // Its handshake may have outlasted the certificates that it began with.
    if (pSession != nullptr && m_bClientSide && m_uCacheTimesCleared == s_sessionCache.GetTimesCleared())
    {
        s_sessionCache.Store(m_peerAddr, m_strPeerHostName, *pSession);
    }
}

JxResult CSipClientSocket::SetTlsSessionCacheMaxSize(unsigned uMaxSize)
{
    return s_sessionCache.SetMaxSize(uMaxSize);
}

JxResult CSipClientSocket::ClearSessionCache()
{
    s_sessionCache.Clear();
    return resS_OK;
}

} // namespace JxTech
