/*
 * Runs one TLS 1.2 connection with OpenSSL over a socket that may take or give fewer bytes than
 * asked. Open builds the SSL object, joins it to the socket through a BIO of its own and applies
 * the context; the other operations need that object. Handshake, Peek and Write pass the library's
 * result to Judge, whose outcome tells the caller to go on, to wait or to give up. Encrypted bytes
 * that the socket does not take yet are kept in m_blobUnsent until Flush has sent them. The
 * library's callbacks leave the last alert and the end of a handshake in members.
 */
#include "Tls/CTlsConnection.h"

#include "Basic/FrameworkTraceNodes.h"

#include <algorithm>
#include <openssl/err.h>

namespace JxTech
{

namespace
{

struct SAlert
{
    uint8_t m_uDescription;
    JxResult m_resIncoming;
};

// An alert that is not listed here becomes the unknown result.
constexpr SAlert ms_astALERTS[] = {
    {SSL3_AD_UNEXPECTED_MESSAGE, resFE_TAVIKFW_TLS_SOCK_INCOMINGUNEXPECTEDMESSAGE},
    {SSL3_AD_BAD_RECORD_MAC, resFE_TAVIKFW_TLS_SOCK_INCOMINGBADRECORDMAC},
    {TLS1_AD_DECRYPTION_FAILED, resFE_TAVIKFW_TLS_SOCK_INCOMINGDECRYPTIONFAILED},
    {TLS1_AD_RECORD_OVERFLOW, resFE_TAVIKFW_TLS_SOCK_INCOMINGRECORDOVERFLOW},
    {SSL3_AD_DECOMPRESSION_FAILURE, resFE_TAVIKFW_TLS_SOCK_INCOMINGDECOMPRESSIONFAILED},
    {SSL3_AD_HANDSHAKE_FAILURE, resFE_TAVIKFW_TLS_SOCK_INCOMINGHANDSHAKEFAILURE},
    {SSL3_AD_BAD_CERTIFICATE, resFE_TAVIKFW_TLS_SOCK_INCOMINGBADCERTIFICATE},
    {SSL3_AD_UNSUPPORTED_CERTIFICATE, resFE_TAVIKFW_TLS_SOCK_INCOMINGUNSUPPORTEDCERTIFICATE},
    {SSL3_AD_CERTIFICATE_REVOKED, resFE_TAVIKFW_TLS_SOCK_INCOMINGCERTIFICATEREVOKED},
    {SSL3_AD_CERTIFICATE_EXPIRED, resFE_TAVIKFW_TLS_SOCK_INCOMINGCERTIFICATEEXPIRED},
    {SSL3_AD_CERTIFICATE_UNKNOWN, resFE_TAVIKFW_TLS_SOCK_INCOMINGCERTIFICATEUNKNOWN},
    {SSL3_AD_ILLEGAL_PARAMETER, resFE_TAVIKFW_TLS_SOCK_INCOMINGILLEGALPARAMETER},
    {TLS1_AD_UNKNOWN_CA, resFE_TAVIKFW_TLS_SOCK_INCOMINGUNKNOWNCA},
    {TLS1_AD_ACCESS_DENIED, resFE_TAVIKFW_TLS_SOCK_INCOMINGACCESSDENIED},
    {TLS1_AD_DECODE_ERROR, resFE_TAVIKFW_TLS_SOCK_INCOMINGDECODEERROR},
    {TLS1_AD_DECRYPT_ERROR, resFE_TAVIKFW_TLS_SOCK_INCOMINGDECRYPTERROR},
    {TLS1_AD_EXPORT_RESTRICTION, resFE_TAVIKFW_TLS_SOCK_INCOMINGEXPORTRESTRICTION},
    {TLS1_AD_PROTOCOL_VERSION, resFE_TAVIKFW_TLS_SOCK_INCOMINGPROTOCOLVERSION},
    {TLS1_AD_INSUFFICIENT_SECURITY, resFE_TAVIKFW_TLS_SOCK_INCOMINGINSUFFICIENTSECURITY},
    {TLS1_AD_INTERNAL_ERROR, resFE_TAVIKFW_TLS_SOCK_INCOMINGINTERNALERROR},
};

// Relies on the numbering of the results: the one for an alert that was sent is the incoming one
// plus 1, for the unknown alert as well. A new entry needs such a pair.
JxResult GetAlertResult(uint8_t uDescription, bool bOutgoing)
{
    const SAlert* pstAlert = std::ranges::find(ms_astALERTS, uDescription, &SAlert::m_uDescription);
    const JxResult resIncoming =
        pstAlert != std::end(ms_astALERTS) ? pstAlert->m_resIncoming : resFE_TAVIKFW_TLS_SOCK_INCOMINGUNKNOWN;
    return JxResult{resIncoming + (bOutgoing ? 1u : 0u)};
}

// What all clients of the process share: everything that tells them apart is set on their connections.
SSL_CTX* GetClientContext()
{
    // Made at the first use and kept for the whole process. Should that fail, the null stays too,
    // and each later Open of a client fails with it.
    static SSL_CTX* const s_pContext = SSL_CTX_new(TLS_method());
    return s_pContext;
}

// The settings of a context, each applied to a connection. False: refused.

bool ApplyVersions(SSL* pSsl, const CTlsContext& rContext)
{
    CVector<ETlsVersion> veceVersions;
    rContext.GetProtocolVersions(&veceVersions);
    bool bTls = false;
    // SSLv3 is accepted in the list but enables nothing: with it alone the handshake fails, and
    // together with eTLS_VERSION_TLSV1 the connection uses TLS 1.2. An unknown version refuses the
    // whole context.
    for (const ETlsVersion eVersion : veceVersions)
    {
        if (eVersion != eTLS_VERSION_SSLV3 && eVersion != eTLS_VERSION_TLSV1)
        {
            return false;
        }
        bTls |= eVersion == eTLS_VERSION_TLSV1;
    }
    // TLS 1.3 has neither renegotiation nor a session right after the handshake. Without any version the
    // handshake fails.
    bTls ? SSL_clear_options(pSsl, SSL_OP_NO_TLSv1_2) : SSL_set_options(pSsl, SSL_OP_NO_TLSv1_2);
    return SSL_set_min_proto_version(pSsl, TLS1_2_VERSION) == 1 && SSL_set_max_proto_version(pSsl, TLS1_2_VERSION) == 1;
}

bool ApplyCompression(SSL* pSsl, const CTlsContext& rContext)
{
    // Both directions are set explicitly, because a context can be applied again to a connection
    // that still has the option from the last one.
    rContext.IsCompressionEnabled() ? SSL_clear_options(pSsl, SSL_OP_NO_COMPRESSION)
                                    : SSL_set_options(pSsl, SSL_OP_NO_COMPRESSION);
    return true;
}

bool ApplyCiphers(SSL* pSsl, const CTlsContext& rContext)
{
    CString strCiphers;
    rContext.GetCiphers(&strCiphers);
    // The library refuses a list from which it can select no cipher at all.
    return SSL_set_cipher_list(pSsl, strCiphers.CStr()) == 1;
}

bool ApplyPeerAuthentication(SSL* pSsl, const CTlsContext& rContext)
{
    // Starts as true, so that the peer is checked unless the context says otherwise.
    bool bAuthenticate = true;
    rContext.GetPeerAuthentication(&bAuthenticate);
    // Not only once: a client that a renegotiation does not ask would have no name after it.
    SSL_set_verify(pSsl, bAuthenticate ? SSL_VERIFY_PEER | SSL_VERIFY_FAIL_IF_NO_PEER_CERT : SSL_VERIFY_NONE, nullptr);
    return true;
}

// The peer's chain up to a trusted root, which belongs to the check; null when there is none.
const STACK_OF(X509) * Verify(SSL* pSsl, X509_STORE_CTX* pCheck)
{
    X509_STORE* pTrusted = nullptr;
    SSL_get0_verify_cert_store(pSsl, &pTrusted);
    // Uses the connection's own trusted store and check parameters, so the answer follows the
    // context applied last. The parameters can be copied only into a check that has been
    // initialized. The caller must keep pCheck as long as it uses the chain.
    const bool bGood =
        pCheck != nullptr &&
        X509_STORE_CTX_init(pCheck, pTrusted, SSL_get0_peer_certificate(pSsl), SSL_get_peer_cert_chain(pSsl)) == 1 &&
        X509_VERIFY_PARAM_set1(X509_STORE_CTX_get0_param(pCheck), SSL_get0_param(pSsl)) == 1 &&
        X509_verify_cert(pCheck) == 1;
    return bGood ? X509_STORE_CTX_get0_chain(pCheck) : nullptr;
}

bool ApplyDiffieHellman(SSL* pSsl, const CTlsContext& rContext)
{
    CDiffieHellman parameters;
    rContext.GetEphemeralDiffieHellman(&parameters);
    if (!parameters.HasParameters())
    {
        return true;
    }
    // The library takes over one reference when it accepts the key. The extra one is for it, so
    // that the context's object keeps its own; after a refusal it is still ours and is given back
    // below.
    EVP_PKEY_up_ref(parameters.GetKey());
    if (SSL_set0_tmp_dh_pkey(pSsl, parameters.GetKey()) == 1)
    {
        return true;
    }
    EVP_PKEY_free(parameters.GetKey());
    return false;
}

bool ApplyCertificates(SSL* pSsl, const CTlsContext& rContext)
{
    // Issuers are appended further down, so those of an earlier context would otherwise stay and
    // pile up. With an empty chain the connection is left without a certificate.
    SSL_certs_clear(pSsl);

    CCertificateChain chain;
    CVector<CCertificate> vecCertificates;
    rContext.GetCertificateChain(&chain);
    chain.GetCertificates(&vecCertificates);
    if (vecCertificates.IsEmpty())
    {
        return true;
    }

    // The first certificate is the connection's own, the following ones are its issuers. It is set
    // before the key, because the library then checks that the two belong together.
    const CCertificate& rOwn = *vecCertificates[0];
    if (rOwn.IsEmpty() || SSL_use_certificate(pSsl, rOwn.GetX509()) != 1)
    {
        return false;
    }
    // A certificate that comes without a private key is let through; only a key that is there and
    // does not fit is refused.
    CPrivateKey privateKey;
    EVP_PKEY* pKey = nullptr;
    if (JxSucceeded(rOwn.GetPrivateKey(&privateKey)) && JxSucceeded(privateKey.GetKey(&pKey)) &&
        SSL_use_PrivateKey(pSsl, pKey) != 1)
    {
        return false;
    }
    for (unsigned u = 1; u < vecCertificates.GetSize(); ++u)
    {
        if (vecCertificates[u]->IsEmpty() || SSL_add1_chain_cert(pSsl, vecCertificates[u]->GetX509()) != 1)
        {
            return false;
        }
    }
    return true;
}

bool ApplyTrustedCertificates(SSL* pSsl, const CTlsContext& rContext)
{
    // A new store each time, so that roots missing from the new context are no longer trusted. The
    // connection takes references of its own, and ours ends with this function. The same store
    // serves to check the peer and to complete the own chain.
    const COwned<X509_STORE, &X509_STORE_free> pStore(X509_STORE_new());
    CVector<CCertificate> vecTrusted;
    rContext.GetTrustedCertificates(&vecTrusted);
    for (const CCertificate& rTrusted : vecTrusted)
    {
        if (rTrusted.IsEmpty() || X509_STORE_add_cert(pStore.get(), rTrusted.GetX509()) != 1)
        {
            return false;
        }
    }
    return SSL_set1_verify_cert_store(pSsl, pStore.get()) == 1 && SSL_set1_chain_cert_store(pSsl, pStore.get()) == 1;
}

// SetContext goes through this table in order. A new setting needs its function here, and that
// function must also undo what an earlier context has set.
constexpr bool (*ms_apfnAPPLY[])(SSL*, const CTlsContext&) = {
    &ApplyVersions,     &ApplyCompression,        &ApplyCiphers, &ApplyPeerAuthentication, &ApplyDiffieHellman,
    &ApplyCertificates, &ApplyTrustedCertificates};

} // namespace

// Hands the result back unchanged, so that a caller can trace and return in one statement.
JxResult CTlsConnection::Refuse(const char* pszOperation, JxResult res) const
{
    DisplayErrors();
    JxTrace2(nullptr, g_stFrameworkTlsCAsyncTlsSocket, "CAsyncTlsSocket(%p)::%s-ERROR: (%x) \"%s\"",
             static_cast<const void*>(this), pszOperation, res, JxResultGetMsgStr(res));
    return res;
}

// Also empties the thread's error queue, which the next call would take for its own.
void CTlsConnection::DisplayErrors() const
{
    const char* pszFile = nullptr;
    int nLine = 0;
    while (const unsigned long uError = ERR_get_error_all(&pszFile, &nLine, nullptr, nullptr, nullptr))
    {
        char szText[512];
        ERR_error_string_n(uError, szText, sizeof szText);
        JxTrace2(nullptr, g_stFrameworkTlsCAsyncTlsSocket,
                 "CAsyncTlsSocket(%p)::DisplayErrors-OpenSSL Error %u in %s:%d is \"%s\"",
                 static_cast<const void*>(this), static_cast<unsigned>(uError), pszFile, nLine, szText);
    }
}

CTlsConnection::~CTlsConnection()
{
    // The library would forget the session of a connection that was merely cut. After a failure it has done so.
    if (m_pSsl != nullptr)
    {
        SSL_set_shutdown(m_pSsl.get(), SSL_SENT_SHUTDOWN | SSL_RECEIVED_SHUTDOWN);
    }
}

JxResult CTlsConnection::Open(SSL_CTX* pServerContext, const CTlsContext& rContext, const CTlsSession* pSession,
                              IAsyncIoSocket* pSocket)
{
    ERR_clear_error();
    SSL_CTX* const pLibraryContext = pServerContext != nullptr ? pServerContext : GetClientContext();
    m_pSsl.reset(pLibraryContext != nullptr ? SSL_new(pLibraryContext) : nullptr);
    BIO* const pBio = m_pSsl != nullptr ? BIO_new(GetBioMethod()) : nullptr;
    // Covers three failures at once: no library context, no SSL object and no BIO.
    if (pBio == nullptr)
    {
        return Refuse("CreateTls-SSL_new", resFE_TAVIKFW_NET_SOCK_RESOURCES);
    }
    m_pSocket = pSocket;
    // The BIO and the callbacks keep the address of this object, so it must stay where it is while
    // the SSL object lives.
    BIO_set_data(pBio, this);
    SSL* const pSsl = m_pSsl.get();
    // The SSL object owns the BIO from here on; given for both directions, it is still freed once.
    SSL_set_bio(pSsl, pBio, pBio);

    SSL_set_app_data(pSsl, this);
    SSL_set_info_callback(pSsl, &OnInfo);
    SSL_set_msg_callback(pSsl, &OnMessage);
    SSL_set_msg_callback_arg(pSsl, this);
    SSL_set_options(pSsl, SSL_OP_ALL | SSL_OP_NO_TICKET);
    // Write may thus take only a part, and may be repeated with the same bytes at another address.
    // Idle connections give their buffers back.
    SSL_set_mode(pSsl, SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER | SSL_MODE_RELEASE_BUFFERS);
    if (pServerContext != nullptr)
    {
        // A renegotiation shows who the peers are now, which a resumed session would not.
        SSL_set_options(pSsl, SSL_OP_ALLOW_CLIENT_RENEGOTIATION | SSL_OP_NO_SESSION_RESUMPTION_ON_RENEGOTIATION);
        SSL_set_accept_state(pSsl);
    }
    else
    {
        SSL_set_connect_state(pSsl);
    }

    // Not the caller's own: should the connection end badly, the library spoils the object that it used.
    const auto pOffered = pSession != nullptr ? pSession->Duplicate() : nullptr;
    if (pOffered != nullptr)
    {
        SSL_set_session(pSsl, pOffered.get());
    }
    // Comes after the session is set and before the check below, which needs the verify mode and
    // the trusted store from the context. A refusal is returned only at the end.
    const JxResult res = SetContext(rContext);

    // A session that was stored has lost the peer's intermediate certificates: a whole handshake brings them again.
    if (pOffered != nullptr && SSL_get_verify_mode(pSsl) != SSL_VERIFY_NONE && SSL_get_peer_cert_chain(pSsl) == nullptr)
    {
        const COwned<X509_STORE_CTX, &X509_STORE_CTX_free> pCheck(X509_STORE_CTX_new());
        // The session is offered only if its peer's certificate leads to a trusted root without
        // the missing ones. Otherwise null takes it away again, and the handshake is a full one.
        SSL_set_session(pSsl, Verify(pSsl, pCheck.get()) != nullptr ? pOffered.get() : nullptr);
    }
    return res;
}

// Needs the SSL object of Open, and has an effect only before the handshake. A name that cannot be
// sent is left out without an error.
void CTlsConnection::SetServerName(const CString& rstrHost)
{
    std::string name(rstrHost.View());
    // The name is sent without the dot that ends a fully qualified one: "host." becomes "host".
    if (name.ends_with('.'))
    {
        name.pop_back();
    }
    // The extension is for names only, not for literal addresses. A colon marks IPv6, and what
    // SetAddress can parse is an address too.
    const bool bAddress = name.find(':') != name.npos || JxSucceeded(CSocketAddr().SetAddress(name.c_str()));
    if (!name.empty() && name.size() <= TLSEXT_MAXLEN_host_name && !bAddress)
    {
        SSL_set_tlsext_host_name(m_pSsl.get(), name.c_str());
    }
}

// Stops at the first setting that is refused. Those before it stay applied, so after a failure the
// connection has a mixture of the old context and the new.
JxResult CTlsConnection::SetContext(const CTlsContext& rContext)
{
    for (const auto pfnApply : ms_apfnAPPLY)
    {
        if (!pfnApply(m_pSsl.get(), rContext))
        {
            return Refuse("SetTlsContext", resFE_INVALID_ARGUMENT);
        }
    }
    return resS_OK;
}

// Must follow the library call directly, on the same thread and with its result. SSL_get_error
// also looks at the error queue, which is why the callers clear it first and DisplayErrors empties
// it only afterwards.
CTlsConnection::EOutcome CTlsConnection::Judge(int nResult)
{
    if (nResult > 0)
    {
        return eDONE;
    }
    const int nError = SSL_get_error(m_pSsl.get(), nResult);
    DisplayErrors();
    switch (nError)
    {
    case SSL_ERROR_WANT_READ:
    case SSL_ERROR_WANT_WRITE:
        return eWAITS;
    case SSL_ERROR_ZERO_RETURN:
        return eCLOSED_BY_PEER;
    // BioRead or BioWrite has answered -1 without asking for a retry: the TCP socket has failed.
    case SSL_ERROR_SYSCALL:
        return eLOST;
    default:
        // A closure in the middle of a renegotiation is an error to the library.
        return (SSL_get_shutdown(m_pSsl.get()) & SSL_RECEIVED_SHUTDOWN) != 0 && m_resAlert == resS_OK ? eCLOSED_BY_PEER
                                                                                                      : eFAILED;
    }
}

CTlsConnection::EOutcome CTlsConnection::Handshake()
{
    ERR_clear_error();
    return Judge(SSL_do_handshake(m_pSsl.get()));
}

CTlsConnection::EOutcome CTlsConnection::Peek()
{
    // The library may stop after a message of its own, but only a socket without data reports the next.
    EOutcome eOutcome;
    do
    {
        // BioRead sets this to false when it gets bytes. If a peek takes in 300 bytes of a
        // handshake message and yields no data, the loop runs again; the next Recv gives 0 bytes,
        // the flag stays true and the loop ends. It also ends when the library did not ask the
        // socket at all.
        m_bSocketDrained = true;
        uint8_t uFirst;
        ERR_clear_error();
        eOutcome = Judge(SSL_peek(m_pSsl.get(), &uFirst, sizeof uFirst));
    }
    while (eOutcome == eWAITS && !m_bSocketDrained);
    return eOutcome;
}

// Gives at most one record's worth. 0 does not say whether the data has run out or the connection
// has failed; Peek does.
unsigned CTlsConnection::Read(uint8_t* puData, unsigned uSize)
{
    ERR_clear_error();
    const int nRead =
        SSL_read(m_pSsl.get(), puData, static_cast<int>(std::min<unsigned>(uSize, SSL3_RT_MAX_PLAIN_LENGTH)));
    return nRead > 0 ? static_cast<unsigned>(nRead) : 0;
}

// Takes at most one record, 16384 bytes, so the caller repeats it with the rest: 40000 bytes go as
// 16384, 16384 and 7232. The count is 0 unless something was taken.
CTlsConnection::EOutcome CTlsConnection::Write(const uint8_t* puData, unsigned uSize, unsigned* puWritten)
{
    ERR_clear_error();
    const int nWritten =
        SSL_write(m_pSsl.get(), puData, static_cast<int>(std::min<unsigned>(uSize, SSL3_RT_MAX_PLAIN_LENGTH)));
    *puWritten = nWritten > 0 ? static_cast<unsigned>(nWritten) : 0;
    return Judge(nWritten);
}

CTlsConnection::EOutcome CTlsConnection::Flush()
{
    const unsigned uSize = m_blobUnsent.GetSize() - m_blobUnsent.GetReadIndex();
    if (uSize == 0)
    {
        return eDONE;
    }
    unsigned uSent = 0;
    if (JxFailed(m_pSocket->Send(m_blobUnsent.GetFirstIndexPtr() + m_blobUnsent.GetReadIndex(), uSize, &uSent)))
    {
        return eLOST;
    }
    if (uSent < uSize)
    {
        // Of 1000 bytes left the socket may take 600: the index moves on by 600, and the next call
        // offers the other 400.
        m_blobUnsent.SetReadIndex(m_blobUnsent.GetReadIndex() + uSent);
        return eWAITS;
    }
    // Only an empty blob lets BioWrite go straight to the socket again.
    m_blobUnsent = CBlob();
    return eDONE;
}

void CTlsConnection::SendClosure()
{
    ERR_clear_error();
    // Called once, this sends our closure and does not wait for the peer's. The bytes may end up
    // in m_blobUnsent, so Flush has to follow before TCP is closed.
    SSL_shutdown(m_pSsl.get());
    DisplayErrors();
}

void CTlsConnection::Renegotiate()
{
    ERR_clear_error();
    // Only schedules the renegotiation; its messages go out with a later handshake, read or write.
    SSL_renegotiate(m_pSsl.get());
    DisplayErrors();
}

// A peer sends what it likes. Only the certificate whose key it has proved counts, and above it those that were
// verified.
JxResult CTlsConnection::GetPeerChain(CCertificateChain* pChain) const
{
    X509* const pEndEntity = SSL_get0_peer_certificate(m_pSsl.get());
    const STACK_OF(X509)* pVerified = nullptr;
    const COwned<X509_STORE_CTX, &X509_STORE_CTX_free> pCheck(X509_STORE_CTX_new());
    JxResult res = resS_OK;
    // Without a certificate the result is an empty chain, and without verification it is the
    // peer's certificate alone. Both count as success.
    if (pEndEntity != nullptr && SSL_get_verify_mode(m_pSsl.get()) != SSL_VERIFY_NONE)
    {
        // A session that is resumed has not kept them.
        pVerified = IsResumed() ? Verify(m_pSsl.get(), pCheck.get()) : SSL_get0_verified_chain(m_pSsl.get());
        res = pVerified != nullptr ? resS_OK : resFE_FAIL;
    }

    // Built aside, so that the caller's chain stays untouched on failure.
    CCertificateChain chain;
    if (JxSucceeded(res) && pEndEntity != nullptr)
    {
        const CCertificate endEntity(pEndEntity);
        res = chain.Extend(&endEntity, true);
    }
    // Index 0 is the peer's own certificate, which is in the chain already. With one intermediate
    // and a root the count is 3, and 1 and 2 are added. For a null stack the count is -1 and
    // nothing happens.
    for (int n = 1; JxSucceeded(res) && n < sk_X509_num(pVerified); ++n)
    {
        const CCertificate issuer(sk_X509_value(pVerified, n));
        res = chain.Extend(&issuer, true);
    }
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stFrameworkTlsCAsyncTlsSocket,
                 "CAsyncTlsSocket(%p)::GetPeerCertificateChain-ERROR: invalid certificate chain.",
                 static_cast<const void*>(this));
        return resFE_TAVIKFW_TLS_SOCK_INCOMINGBADCERTIFICATE;
    }
    *pChain = chain;
    return resS_OK;
}

// What the library tells

void CTlsConnection::OnMessage(int nWritten, int, int nContentType, const void* pData, size_t uSize, SSL* pSsl,
                               void* pThis)
{
    const uint8_t* puAlert = static_cast<const uint8_t*>(pData);
    // An alert has two bytes, the level and then the description.
    if (nContentType == SSL3_RT_ALERT && uSize >= 2 && puAlert[1] != SSL3_AD_CLOSE_NOTIFY)
    {
        // We refused the peer's certificate because its time has not begun, which the number of
        // the alert would not show.
        const bool bTooYoung = nWritten != 0 && SSL_get_verify_result(pSsl) == X509_V_ERR_CERT_NOT_YET_VALID;
        static_cast<CTlsConnection*>(pThis)->m_resAlert =
            bTooYoung ? resFE_TAVIKFW_TLS_SOCK_CERTIFICATENOTYETVALID : GetAlertResult(puAlert[1], nWritten != 0);
    }
}

// Comes after a renegotiation too. That one can finish inside a read or a write, whose result does
// not tell it.
void CTlsConnection::OnInfo(const SSL* pSsl, int nWhere, int)
{
    if ((nWhere & SSL_CB_HANDSHAKE_DONE) != 0)
    {
        static_cast<CTlsConnection*>(SSL_get_app_data(pSsl))->m_bHandshakeDone = true;
    }
}

// The library's way to the socket

const BIO_METHOD* CTlsConnection::GetBioMethod()
{
    static BIO_METHOD* const s_pMethod = [] {
        BIO_METHOD* pMethod = BIO_meth_new(BIO_get_new_index() | BIO_TYPE_SOURCE_SINK, "socket");
        BIO_meth_set_read(pMethod, &BioRead);
        BIO_meth_set_write(pMethod, &BioWrite);
        // The library flushes at the end of its handshake messages and goes on only after a
        // positive answer. Other commands get 0.
        BIO_meth_set_ctrl(pMethod, [](BIO*, int nCommand, long, void*) -> long { return nCommand == BIO_CTRL_FLUSH; });
        return pMethod;
    }();
    return s_pMethod;
}

int CTlsConnection::BioRead(BIO* pBio, char* pcData, int nSize)
{
    CTlsConnection& rThis = *static_cast<CTlsConnection*>(BIO_get_data(pBio));
    // A flag left from an earlier call would make a failure look like waiting.
    BIO_clear_retry_flags(pBio);
    unsigned uReceived = 0;
    const JxResult res =
        rThis.m_pSocket->Recv(reinterpret_cast<uint8_t*>(pcData), static_cast<unsigned>(nSize), &uReceived);
    // Also true after a failure, so that Peek does not go round again.
    rThis.m_bSocketDrained = uReceived == 0;
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stFrameworkTlsCAsyncTlsSocket,
                 "CAsyncTlsSocket(static)::BioRead-TCP Recv ERROR: (%x) \"%s\"", res, JxResultGetMsgStr(res));
        return -1;
    }
    if (uReceived == 0)
    {
        // Makes Judge answer eWAITS instead of eLOST.
        BIO_set_retry_read(pBio);
        return -1;
    }
    return static_cast<int>(uReceived);
}

int CTlsConnection::BioWrite(BIO* pBio, const char* pcData, int nSize)
{
    CTlsConnection& rThis = *static_cast<CTlsConnection*>(BIO_get_data(pBio));
    BIO_clear_retry_flags(pBio);
    unsigned uSent = 0;
    // While older bytes wait, new ones must queue behind them, or the peer would get the records
    // out of order.
    if (rThis.m_blobUnsent.IsEmpty())
    {
        const JxResult res =
            rThis.m_pSocket->Send(reinterpret_cast<const uint8_t*>(pcData), static_cast<unsigned>(nSize), &uSent);
        if (JxFailed(res))
        {
            JxTrace2(nullptr, g_stFrameworkTlsCAsyncTlsSocket,
                     "CAsyncTlsSocket(static)::BioWrite-TCP Send ERROR: (%x) \"%s\"", res, JxResultGetMsgStr(res));
            return -1;
        }
    }
    const unsigned uUnsent = static_cast<unsigned>(nSize) - uSent;
    // The library is told that all was taken, so it never has to repeat a write. Of 1000 bytes
    // with 600 sent, 400 go to the blob and 1000 is returned; only a failed Append gives -1 here.
    return uUnsent == 0 || JxSucceeded(rThis.m_blobUnsent.Append(pcData + uSent, uUnsent)) ? nSize : -1;
}

} // namespace JxTech
