// CCertificate's question to an OCSP responder.

#include "Pki/CCertificate.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Crypto/OpenSslBio.h"
#include "Kernel/CTimer.h"
#include "Resolver/DnsLookups.h"

#include <algorithm>
#include <cstring>
#include <openssl/err.h>
#include <openssl/http.h>
#include <openssl/ocsp.h>
#include <poll.h>

namespace JxTech
{

namespace
{

using COwnedRequest = COwned<OCSP_REQUEST, OCSP_REQUEST_free>;
using COwnedResponse = COwned<OCSP_RESPONSE, OCSP_RESPONSE_free>;
using COwnedBasicResponse = COwned<OCSP_BASICRESP, OCSP_BASICRESP_free>;
using COwnedCertificateId = COwned<OCSP_CERTID, OCSP_CERTID_free>;
using COwnedHttpRequest = COwned<OSSL_HTTP_REQ_CTX, OSSL_HTTP_REQ_CTX_free>;
using COwnedStore = COwned<X509_STORE, X509_STORE_free>;
// The list, not what stands in it.
using COwnedCertificates = COwned<STACK_OF(X509), [](STACK_OF(X509) * p) { sk_X509_free(p); }>;

// Tolerance of the validity check in both directions: an answer dated up to 5000 s ahead of this
// clock, or whose next update passed up to 5000 s ago, still counts. That is a little over 83
// minutes.
constexpr long nMAX_CLOCK_DIFFERENCE_S = 5000;
// A negative age switches off the library's limit on how long ago the answer was issued.
constexpr long nANY_AGE = -1;

struct SResponder
{
    // Reads a URL; false when the library cannot.
    bool Set(const char* pszUrl);

    CString strHost; // An IPv6 address stands without brackets.
    CString strPort;
    CString strPath;
};

// Serves both the connection and the Host header. A colon in the host marks an IPv6 address, whose
// last part could not be told from the port without brackets; a host named pki with port 80 gives
// pki:80.
CString GetAuthority(const CString& rstrHost, const CString& rstrPort)
{
    CString strAuthority;
    strAuthority.Format(0, std::strchr(rstrHost.CStr(), ':') != nullptr ? "[%s]:%s" : "%s:%s", rstrHost.CStr(),
                        rstrPort.CStr());
    return strAuthority;
}

// One question and its answer. The traces name the certificate that it is about.
class COcspQuery
{
public:
    // The timeout is widened before the multiplication: 5000000 s make 5000000000 ms, which no
    // longer fits into 32 bits.
    COcspQuery(const CCertificate* pCertificate, unsigned uTimeoutS)
        : m_pCertificate(pCertificate), m_uTimeoutMs(uint64_t{uTimeoutS} * 1000)
    {
    }

    JxResult Refuse(const char* pszText, JxResult res) const
    {
        return RefuseCrypto(g_stFrameworkPki, m_pCertificate, "CCertificateOpenSsl", pszText, res);
    }

    COwnedRequest CreateRequest(const OCSP_CERTID* pId) const;
    COwnedBio Connect(const SResponder& rstResponder) const;
    COwnedResponse Exchange(BIO* pBio, const SResponder& rstResponder, const OCSP_REQUEST* pRequest) const;
    JxResult Judge(OCSP_RESPONSE* pResponse, OCSP_CERTID* pId, X509* pIssuer,
                   const CVector<CCertificate>& rvecTrusted) const;

private:
    // Gives 0 once the deadline has passed, where the plain unsigned difference would wrap to a
    // huge wait.
    static uint64_t GetLeftMs(uint64_t uDeadlineMs)
    {
        const uint64_t uNowMs = CTimer::GetSystemUpTimeMs();
        return uNowMs < uDeadlineMs ? uDeadlineMs - uNowMs : 0;
    }

    // Takes the host as an address where that works, then asks for an IPv4 address and, when that
    // fails, for an IPv6 one. The lookups share one deadline, so a slow first one shortens the
    // second.
    static bool FindAddress(const CString& rstrHost, CSocketAddr& rAddress, uint64_t uDeadlineMs)
    {
        return JxSucceeded(rAddress.SetAddress(rstrHost.CStr())) ||
               GetHostByName(rstrHost.CStr(), rAddress, CSocketAddr::eINET, GetLeftMs(uDeadlineMs)) ||
               GetHostByName(rstrHost.CStr(), rAddress, CSocketAddr::eINET6, GetLeftMs(uDeadlineMs));
    }

    // Waits until the connection can go on; false when the deadline has come.
    static bool Wait(BIO* pBio, short nEvents, uint64_t uDeadlineMs)
    {
        const uint64_t uLeftMs = GetLeftMs(uDeadlineMs);
        pollfd stPoll{static_cast<int>(BIO_get_fd(pBio, nullptr)), nEvents, 0};
        // The cap keeps the cast from turning a long wait negative, which poll takes as no limit
        // at all. An error on the socket also ends the wait with true, so the caller's next call
        // on the connection meets it.
        return uLeftMs != 0 && poll(&stPoll, 1, static_cast<int>(std::min<uint64_t>(uLeftMs, INT32_MAX))) > 0;
    }

    const CCertificate* const m_pCertificate;
    const uint64_t m_uTimeoutMs;
};

COwnedRequest COcspQuery::CreateRequest(const OCSP_CERTID* pId) const
{
    COwnedRequest pRequest(OCSP_REQUEST_new());
    if (pRequest == nullptr)
    {
        Refuse("CreateOcspRequest-Failed to create OCSP request.", resFE_FAIL);
        return nullptr;
    }
    // The request takes over the id it is given, so it gets a duplicate; the caller needs its own
    // later to find the answer in Judge.
    COwnedCertificateId pOwnId(OCSP_CERTID_dup(pId));
    if (pOwnId == nullptr || OCSP_request_add0_id(pRequest.get(), pOwnId.get()) == nullptr)
    {
        Refuse("CreateOcspRequest-Failed to add cert id to OCSP request.", resFE_FAIL);
        return nullptr;
    }
    // Given up only after the request has accepted it: earlier, a failure would leak it, and
    // without this line it would be freed twice.
    pOwnId.release();

    char szBasicResponse[] = "1.3.6.1.5.5.7.48.1.1";
    char* apszAccepted[] = {szBasicResponse, nullptr};
    X509_EXTENSION* const pAccepted = OCSP_accept_responses_new(apszAccepted);
    OCSP_REQUEST_add_ext(pRequest.get(), pAccepted, -1);
    // The request holds a copy of the extension, so this one is still ours to free.
    X509_EXTENSION_free(pAccepted);
    return pRequest;
}

COwnedBio COcspQuery::Connect(const SResponder& rstResponder) const
{
    // The lookup and the connection share this deadline, and Exchange starts a fresh one. A
    // timeout of 10 s can thus make the whole query last about 20 s.
    const uint64_t uDeadlineMs = CTimer::GetSystemUpTimeMs() + m_uTimeoutMs;
    CSocketAddr address;
    if (!FindAddress(rstResponder.strHost, address, uDeadlineMs))
    {
        Refuse("CreateOcspBioAndConnect-Failed to connect to OCSP responder.", resFE_FAIL);
        return nullptr;
    }
    // The library itself would look up a name without a time limit.
    COwnedBio pBio(BIO_new_connect(GetAuthority(address.GetAddress(true), rstResponder.strPort).CStr()));
    if (pBio == nullptr)
    {
        Refuse("CreateOcspBioAndConnect-Failed to create BIO.", resFE_FAIL);
        return nullptr;
    }
    // Must be set before the first attempt to connect, which would otherwise block beyond the
    // deadline.
    BIO_set_nbio(pBio.get(), 1);
    // Each round takes the connection one step further. The retry flag means that it is still
    // under way; without the flag it has failed for good.
    while (BIO_do_connect(pBio.get()) != 1)
    {
        if (!BIO_should_retry(pBio.get()))
        {
            Refuse("CreateOcspBioAndConnect-Failed to connect to OCSP responder.", resFE_FAIL);
            return nullptr;
        }
        if (!Wait(pBio.get(), POLLOUT, uDeadlineMs))
        {
            Refuse("CreateOcspBioAndConnect-Timeout while connecting with OCSP responder.", resFE_FAIL);
            return nullptr;
        }
    }
    return pBio;
}

COwnedResponse COcspQuery::Exchange(BIO* pBio, const SResponder& rstResponder, const OCSP_REQUEST* pRequest) const
{
    const CString strAuthority = GetAuthority(rstResponder.strHost, rstResponder.strPort);
    // Responders that share a server need the host's name, which must come before the request.
    const COwnedHttpRequest pHttp(OCSP_sendreq_new(pBio, rstResponder.strPath.CStr(), nullptr, 0));
    if (pHttp == nullptr || OSSL_HTTP_REQ_CTX_add1_header(pHttp.get(), "Host", strAuthority.CStr()) != 1 ||
        OSSL_HTTP_REQ_CTX_set1_req(pHttp.get(), "application/ocsp-request", ASN1_ITEM_rptr(OCSP_REQUEST),
                                   reinterpret_cast<const ASN1_VALUE*>(pRequest)) != 1)
    {
        Refuse("SendOcspRequestAndWaitResponse-Failed to create OCSP request context.", resFE_FAIL);
        return nullptr;
    }

    // One deadline for all of it: a responder that trickles bytes gains no time.
    const uint64_t uDeadlineMs = CTimer::GetSystemUpTimeMs() + m_uTimeoutMs;
    OCSP_RESPONSE* pResponse = nullptr;
    // The library returns -1 while it has to wait, 1 with an answer and 0 on failure. After a
    // failure the pointer is still null, so the caller gets an empty owner.
    while (OCSP_sendreq_nbio(&pResponse, pHttp.get()) == -1)
    {
        // The exchange first writes and then reads, so the connection is asked which of the two it
        // waits for.
        if (!Wait(pBio, BIO_should_write(pBio) ? POLLOUT : POLLIN, uDeadlineMs))
        {
            Refuse("SendOcspRequestAndWaitResponse-Timeout while waiting for OCSP response.", resFE_FAIL);
            return nullptr;
        }
    }
    return COwnedResponse(pResponse);
}

// The order matters: the responder must report success, the signature must lead to a trusted
// certificate, and the answer must cover pId and be current. Only then does the status decide, so
// nothing unsigned or outdated can. pId must be the id that was asked about.
JxResult COcspQuery::Judge(OCSP_RESPONSE* pResponse, OCSP_CERTID* pId, X509* pIssuer,
                           const CVector<CCertificate>& rvecTrusted) const
{
    if (OCSP_response_status(pResponse) != OCSP_RESPONSE_STATUS_SUCCESSFUL)
    {
        return resFE_TAVIKFW_OCSP_INVALIDRESPONSE;
    }
    const COwnedBasicResponse pBasic(OCSP_response_get1_basic(pResponse));
    if (pBasic == nullptr)
    {
        return Refuse("VerifyOcspResponse-Failed to parse OCSP response.", resFE_TAVIKFW_OCSP_INVALIDRESPONSE);
    }

    // Whoever is trusted may vouch for the answer, and not only a root.
    const COwnedStore pStore(X509_STORE_new());
    X509_STORE_set_flags(pStore.get(), X509_V_FLAG_PARTIAL_CHAIN);
    for (const CCertificate& rCertificate : rvecTrusted)
    {
        if (rCertificate.IsEmpty() || X509_STORE_add_cert(pStore.get(), rCertificate.GetX509()) != 1)
        {
            JxTrace2(nullptr, g_stFrameworkPki, "CCertificateOpenSsl(%p)::VerifyOcspResponse-ERROR: (%x) \"%s\"",
                     static_cast<const void*>(m_pCertificate), resFE_INVALID_ARGUMENT,
                     JxResultGetMsgStr(resFE_INVALID_ARGUMENT));
            break;
        }
    }
    // An authority that signs its answers itself need not send its certificate along, or sends its renewed one.
    const COwnedCertificates pSigners(sk_X509_new_null());
    // The issuer is only offered as a possible signer here. With the flags at 0 the library still
    // demands a chain to the store, so an empty rvecTrusted lets no answer pass. The library
    // reports errors with 0 or a negative number, hence the comparisons.
    if (sk_X509_push(pSigners.get(), pIssuer) <= 0 ||
        OCSP_basic_verify(pBasic.get(), pSigners.get(), pStore.get(), 0) <= 0)
    {
        return resFE_TAVIKFW_OCSP_INVALIDRESPONSE;
    }

    int nStatus = V_OCSP_CERTSTATUS_UNKNOWN;
    ASN1_GENERALIZEDTIME* pThisUpdate = nullptr;
    ASN1_GENERALIZEDTIME* pNextUpdate = nullptr;
    if (OCSP_resp_find_status(pBasic.get(), pId, &nStatus, nullptr, nullptr, &pThisUpdate, &pNextUpdate) != 1)
    {
        return Refuse("VerifyOcspResponse - OCSP responder did not reply to our request",
                      resFE_TAVIKFW_OCSP_NOVALIDSTATUS);
    }
    // This applies to revoked answers too: an outdated one yields no valid status instead of
    // revoked.
    if (OCSP_check_validity(pThisUpdate, pNextUpdate, nMAX_CLOCK_DIFFERENCE_S, nANY_AGE) != 1)
    {
        return Refuse("VerifyOcspResponse - OCSP Response is no longer valid", resFE_TAVIKFW_OCSP_NOVALIDSTATUS);
    }
    return nStatus == V_OCSP_CERTSTATUS_GOOD      ? resS_OK
           : nStatus == V_OCSP_CERTSTATUS_REVOKED ? resFE_TAVIKFW_OCSP_REVOKED
                                                  : resFE_TAVIKFW_OCSP_STATUSUNKNOWN;
}

bool SResponder::Set(const char* pszUrl)
{
    char* pszHost = nullptr;
    char* pszPort = nullptr;
    char* pszPath = nullptr;
    const bool bValid =
        OSSL_HTTP_parse_url(pszUrl, nullptr, nullptr, &pszHost, &pszPort, nullptr, &pszPath, nullptr, nullptr) == 1;
    strHost = pszHost;
    strPort = pszPort;
    strPath = pszPath;
    OPENSSL_free(pszHost);
    OPENSSL_free(pszPort);
    OPENSSL_free(pszPath);
    return bValid;
}

} // namespace

// Blocks the calling thread until the responder has answered, a step has failed or a deadline has
// passed. pstrResponderUrl works both ways: a URL in it wins over the one in the certificate, and
// afterwards it holds the one used, even when that cannot be parsed.
JxResult CCertificate::VerifyRevocationWithOcsp(const CCertificate* pIssuer, const CVector<CCertificate>& rvecTrusted,
                                                CString* pstrResponderUrl, unsigned uTimeoutS) const
{
    const COcspQuery query(this, uTimeoutS);
    if (pIssuer == nullptr)
    {
        return query.Refuse("VerifyRevocationWithOcsp-Invalid argument.", resFE_INVALID_ARGUMENT);
    }
    const CX509Ref x509 = m_x509;
    const CX509Ref issuer = pIssuer->m_x509;

    CString strUrl = pstrResponderUrl == nullptr ? CString() : *pstrResponderUrl;
    CAuthorityInformationAccess access;
    if (strUrl.IsEmpty() && GetAuthorityInformationAccess(&access) == resS_TRUE)
    {
        access.GetOcspAccessLocationUri(&strUrl);
    }
    // Also catches a certificate whose extension names no responder, so the result of the call
    // above is not needed.
    if (strUrl.IsEmpty())
    {
        return query.Refuse("VerifyRevocationWithOcsp-Missing OCSP responders' URL.", resFE_TAVIKFW_OCSP_INVALIDURL);
    }
    if (pstrResponderUrl != nullptr)
    {
        *pstrResponderUrl = strUrl;
    }
    SResponder stResponder;
    if (!stResponder.Set(strUrl.CStr()))
    {
        return query.Refuse("VerifyRevocationWithOcsp-Failed to parse OCSP responder's URL.",
                            resFE_TAVIKFW_OCSP_INVALIDURL);
    }
    // The id is made of hashes of the issuer's name and key and of the certificate's serial
    // number, hence the need for the issuer. The first null argument leaves the hash to the
    // library's default.
    const COwnedCertificateId pId(x509 && issuer ? OCSP_cert_to_id(nullptr, x509.Get(), issuer.Get()) : nullptr);
    if (pId == nullptr)
    {
        return query.Refuse("VerifyRevocationWithOcsp-Failed to convert cert to id.", resFE_TAVIKFW_OCSP_INVALIDURL);
    }
    const COwnedRequest pRequest = query.CreateRequest(pId.get());
    if (pRequest == nullptr)
    {
        return resFE_INVALID_ARGUMENT;
    }
    const COwnedBio pBio = query.Connect(stResponder);
    const COwnedResponse pResponse =
        pBio == nullptr ? nullptr : query.Exchange(pBio.get(), stResponder, pRequest.get());
    // A failed lookup or connection, a timeout and an undecodable reply all leave pResponse null
    // and so count as unreachable.
    const JxResult res = pResponse == nullptr ? resFE_TAVIKFW_OCSP_UNREACHABLE
                                              : query.Judge(pResponse.get(), pId.get(), issuer.Get(), rvecTrusted);
    // The library's error queue belongs to the thread, and entries left over could be taken for
    // errors of a later call.
    ERR_clear_error();
    return res;
}

} // namespace JxTech
