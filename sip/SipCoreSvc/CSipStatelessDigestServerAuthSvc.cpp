/*
 * Challenges SIP requests with digest authentication and checks the credentials that come back,
 * without remembering any challenge. What a later check needs is in the nonce, which MakeNonce
 * builds and CheckNonce builds again to compare. A caller runs ContainsCredentials to get the user
 * name and have the nonce checked, finds that user's A1 hash and passes it to
 * VerifyAuthentication, which checks the response. ChallengeRequest and RejectRequest give the
 * negative answers, each through a request context made for that one response.
 */
#include "SipCoreSvc/CSipStatelessDigestServerAuthSvc.h"

#include "Crypto/CUuidGeneratorTavikFw.h"
#include "SipCoreSvc/SipDigest.h"
#include "SipCoreSvc/SipRequestOfSvc.h"
#include "Time/CTime.h"

#include <charconv>

namespace JxTech
{

namespace
{

// A nonce is a hash, eight random characters and the time of its end, which fill the rest.
constexpr unsigned uHASH_LENGTH = 32;
constexpr unsigned uRANDOM_LENGTH = 8;
constexpr uint64_t uMS_PER_MINUTE = 60'000;

// Joins the day and the time of day into one number, so that an expiry past midnight still
// compares correctly. The day is widened before the multiplication: 100 days are already
// 8,640,000,000 ms, more than 32 bits hold.
uint64_t GetNowMs()
{
    uint32_t uJulianDay = 0;
    uint32_t uMilliseconds = 0;
    CTime(true).GetJulianDateAndTime(uJulianDay, uMilliseconds, true);
    return uint64_t{uJulianDay} * CTime::uMS_PER_DAY + uMilliseconds;
}

} // namespace

JxResult CSipStatelessDigestServerAuthSvc::SetQopOptions(unsigned uOptions)
{
    // Both bits together are the highest value allowed, because the options later index the table
    // of qop texts in ChallengeRequestWithNonce. Zero is allowed and leaves qop out of the
    // challenge.
    if (uOptions > (eQOP_AUTH | eQOP_AUTH_INT))
    {
        return resFE_INVALID_ARGUMENT;
    }
    m_uQopOptions = uOptions;
    return resS_OK;
}

// The realm goes into the hash, so a hash that a caller has stored stops matching when the realm
// changes.
JxResult CSipStatelessDigestServerAuthSvc::CalculateHashA1(const CString& rstrUser, const CString& rstrPassword,
                                                           CString& rstrHashA1)
{
    return JxGetMd5HashA1(rstrUser, m_strRealm, rstrPassword, rstrHashA1);
}

// An ACK is refused when the request is to be answered, since SIP has no response to an ACK, but
// accepted when only its credentials are read. A CANCEL is refused in both cases, as it cannot be
// sent again with credentials. pszWhy is the result too: it stays null when nothing is wrong.
bool CSipStatelessDigestServerAuthSvc::IsValidRequest(const CSipPacket& rPacket, bool bAcceptAck)
{
    const char* pszWhy = nullptr;
    if (!rPacket.IsRequest())
    {
        pszWhy = "Packet is not a request.";
    }
    else if (rPacket.GetMethod() == eSIP_METHOD_CANCEL)
    {
        pszWhy = "CANCEL request considered invalid here";
    }
    else if (rPacket.GetMethod() == eSIP_METHOD_ACK && !bAcceptAck)
    {
        pszWhy = "ACK request considered invalid here";
    }
    if (pszWhy != nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipStatelessDigestServerAuthSvc>,
                 "CSipStatelessDigestServerAuthSvc(static)::IsValidRequest-%s", pszWhy);
    }
    return pszWhy == nullptr;
}

// Answers

JxResult CSipStatelessDigestServerAuthSvc::ChallengeRequest(const CSipPacket& rRequest, unsigned uStatusCode,
                                                            bool bStale)
{
    CString strRandom;
    CUuidGeneratorTavikFw::Generate(CHash::eHASH_MD5, CString(), uRANDOM_LENGTH, strRandom);
    CString strExpiry;
    strExpiry.Format(0, "%llX", static_cast<unsigned long long>(GetNowMs() + m_uNonceValidityMinutes * uMS_PER_MINUTE));
    return ChallengeRequestWithNonce(rRequest, uStatusCode, eMD5, MakeNonce(rRequest, strRandom, strExpiry), bStale);
}

// A nonce of the caller's own passes ContainsCredentials only if it has the form that MakeNonce
// gives, or if the validity is 0 minutes, which turns that check off.
JxResult CSipStatelessDigestServerAuthSvc::ChallengeRequestWithNonce(const CSipPacket& rRequest, unsigned uStatusCode,
                                                                     EDigestAlgorithm eAlgorithm,
                                                                     const CString& rstrNonce, bool bStale)
{
    if (!IsValidRequest(rRequest, false))
    {
        return resFE_INVALID_ARGUMENT;
    }
    // Any code but 401 is answered as 407. The header has to follow the same choice, as it decides
    // in which header the client sends its credentials; FindCredentials looks in both.
    const bool bUserAgent = uStatusCode == 401;
    auto pChallenge = std::make_unique<CSipHeader>(bUserAgent ? eHDR_WWW_AUTHENTICATE : eHDR_PROXY_AUTHENTICATE);
    pChallenge->GetValue() = "Digest";
    pChallenge->SetParam("realm", AddQuotationMarks(m_strRealm));
    if (m_uQopOptions != 0)
    {
        static constexpr const char* apszQOP[] = {"", "auth", "auth-int", "auth, auth-int"};
        pChallenge->SetParam("qop", AddQuotationMarks(apszQOP[m_uQopOptions]));
    }
    pChallenge->SetParam("nonce", AddQuotationMarks(rstrNonce));
    if (bStale)
    {
        pChallenge->SetParam("stale", "true");
    }
    pChallenge->SetParam("algorithm", eAlgorithm == eMD5_SESS ? "MD5-sess" : "MD5");

    const CNewSipPacketPtr response =
        bUserAgent
            ? CNewSipPacketPtr::Make(rRequest, 401, "Unauthorized", CSipPacket::eCOPY_RECORD_ROUTE)
            : CNewSipPacketPtr::Make(rRequest, 407, "Proxy Authentication Required", CSipPacket::eCOPY_RECORD_ROUTE);
    response->GetHeaderList().Insert(std::move(pChallenge));
    return SendStatelessly(rRequest, *response);
}

JxResult CSipStatelessDigestServerAuthSvc::RejectRequest(const CSipPacket& rRequest, unsigned uStatusCode,
                                                         const char* pszReason)
{
    if (!IsValidRequest(rRequest, false))
    {
        return resFE_INVALID_ARGUMENT;
    }
    if (uStatusCode != 403)
    {
        JxTrace2(nullptr, g_stSipNode<CSipStatelessDigestServerAuthSvc>,
                 "CSipStatelessDigestServerAuthSvc(%p)::RejectRequest(%p), not valid ResponseType %u.", this, &rRequest,
                 uStatusCode);
        return resFE_INVALID_ARGUMENT;
    }
    return SendStatelessly(rRequest,
                           *CNewSipPacketPtr::Make(rRequest, 403, pszReason != nullptr ? pszReason : "Forbidden",
                                                   CSipPacket::eCOPY_RECORD_ROUTE));
}

JxResult CSipStatelessDigestServerAuthSvc::SendStatelessly(const CSipPacket& rRequest, CSipPacket& rResponse)
{
    const CEComPtr<ISipRequestContext> reqCtx = MakeRequestOfSvc(static_cast<ISipStatelessDigestServerAuthSvc*>(this),
                                                                 this, rRequest, ESipDirection::eRECEIVED);
    if (!reqCtx)
    {
        return resFE_FAIL;
    }
    const JxResult res = reqCtx->UpdatePacket(rResponse);
    // Any result but resS_OK, a wait included, goes back to the caller with nothing sent at this
    // point.
    return res == resS_OK ? OnPacketUpdated(*reqCtx, rResponse) : res;
}

JxResult CSipStatelessDigestServerAuthSvc::OnPacketUpdated(ISipRequestContext& rReqCtx, CSipPacket& rPacket)
{
    return rReqCtx.SendPacketThroughTransport(rPacket);
}

// Credentials

JxResult CSipStatelessDigestServerAuthSvc::Refuse(const char* pszWhy, JxResult res) const
{
    JxTrace2(nullptr, g_stSipNode<CSipStatelessDigestServerAuthSvc>, "CSipStatelessDigestServerAuthSvc(%p)::%s", this,
             pszWhy);
    return res;
}

// A request can carry credentials for several realms, so headers of other realms are passed over.
// Authorization is searched first and wins if both types name this realm. The header still belongs
// to the request, and the pointer is good only as long as it does.
const CSipHeader* CSipStatelessDigestServerAuthSvc::FindCredentials(const CSipPacket& rRequest) const
{
    for (const ESipHeaderType eType : {eHDR_AUTHORIZATION, eHDR_PROXY_AUTHORIZATION})
    {
        for (const CSipHeader* pHeader = rRequest.GetHeaderList().Get(eType); pHeader != nullptr;
             pHeader = pHeader->InternalGetNextHeader())
        {
            if (CString strRealm; ReadDigestParam(*pHeader, "realm", strRealm) && strRealm == m_strRealm)
            {
                return pHeader;
            }
        }
    }
    return nullptr;
}

// The result depends on nothing but the arguments, the Call-ID and the private key, so it can be
// computed again instead of stored. With another private key or another Call-ID, an earlier nonce
// fails in CheckNonce.
CString CSipStatelessDigestServerAuthSvc::MakeNonce(const CSipPacket& rRequest, std::string_view random,
                                                    std::string_view expiry) const
{
    CString strSecret = m_strPrivateKey;
    strSecret += random;
    strSecret += expiry;
    strSecret += rRequest.GetFirstWord(eHDR_CALL_ID);
    CString strNonce;
    JxCalculateMd5Checksum(reinterpret_cast<const uint8_t*>(strSecret.CStr()), strSecret.GetSize(), strNonce);
    strNonce += random;
    strNonce += expiry;
    return strNonce;
}

JxResult CSipStatelessDigestServerAuthSvc::CheckNonce(const CSipPacket& rRequest, const CString& rstrNonce) const
{
    // Needed before the two substr calls, which throw when they start past the end. Exactly 40
    // characters pass and give an empty expiry.
    if (rstrNonce.GetSize() < uHASH_LENGTH + uRANDOM_LENGTH)
    {
        return Refuse("ContainsCredentials-Wrong nonce");
    }
    const std::string_view random = rstrNonce.View().substr(uHASH_LENGTH, uRANDOM_LENGTH);
    const std::string_view expiry = rstrNonce.View().substr(uHASH_LENGTH + uRANDOM_LENGTH);
    // Comes before the expiry is read, so the time compared below is the one that went into the
    // hash.
    if (!(MakeNonce(rRequest, random, expiry) == rstrNonce))
    {
        return Refuse("ContainsCredentials-Nonce not locally generated");
    }
    uint64_t uExpiryMs = 0;
    std::from_chars(expiry.data(), expiry.data() + expiry.size(), uExpiryMs, 16);
    // A nonce still counts in the very millisecond of its expiry. If the text is no hexadecimal
    // number, uExpiryMs stays 0 and the nonce is stale. The separate result lets a caller
    // challenge again with bStale set.
    return uExpiryMs < GetNowMs() ? Refuse("ContainsCredentials-Stale nonce", resFE_SIPCORESVC_STALE_NONCE) : resS_OK;
}

// Checks the form of the credentials and the nonce, but not the password, which is left to
// VerifyAuthentication. rstrUser is emptied first and filled before the later checks, so it can
// hold a name even when the result is a failure, for instance with a stale nonce.
JxResult CSipStatelessDigestServerAuthSvc::ContainsCredentials(const CSipPacket& rRequest, CString& rstrUser)
{
    rstrUser.EraseAll();
    if (!IsValidRequest(rRequest, true))
    {
        return resFE_INVALID_ARGUMENT;
    }
    const CSipHeader* const pCredentials = FindCredentials(rRequest);
    if (pCredentials == nullptr)
    {
        return Refuse("ContainsCredentials-Proxy-Authorization header not found", resFE_FAIL);
    }
    if (!ReadDigestParam(*pCredentials, "username", rstrUser))
    {
        return Refuse("ContainsCredentials-Username parameter not found");
    }
    CString strValue;
    // A missing algorithm passes, as MD5 is the default of digest authentication.
    if (ReadDigestParam(*pCredentials, "algorithm", strValue) && strValue.CaseInsCmp("MD5") != 0 &&
        strValue.CaseInsCmp("MD5-sess") != 0)
    {
        return Refuse("ContainsCredentials-Invalid algorithm parameter");
    }
    // With a qop, cnonce and nc enter the digest too, so both must be there. Without one the older
    // form of the digest is accepted, unless m_bQopRequired is set.
    if (ReadDigestParam(*pCredentials, "qop", strValue))
    {
        if (!(strValue == "auth") && !(strValue == "auth-int"))
        {
            return Refuse("ContainsCredentials-Invalid qop parameter");
        }
        if (pCredentials->GetParam("cnonce") == nullptr)
        {
            return Refuse("ContainsCredentials-Cnonce parameter not found");
        }
        if (pCredentials->GetParam("nc") == nullptr)
        {
            return Refuse("ContainsCredentials-Nonce-count (nc) parameter not found.");
        }
    }
    else if (m_bQopRequired)
    {
        return Refuse("ContainsCredentials-Qop parameter not found");
    }
    if (!ReadDigestParam(*pCredentials, "nonce", strValue))
    {
        return Refuse("ContainsCredentials-Nonce parameter not found");
    }
    return m_uNonceValidityMinutes == 0 ? resS_OK : CheckNonce(rRequest, strValue);
}

// Reads the parameters anew, so it shares no state with ContainsCredentials. The origin and age of
// the nonce are not looked at here, which is why ContainsCredentials has to come first.
JxResult CSipStatelessDigestServerAuthSvc::VerifyAuthentication(const CSipPacket& rRequest, const CString& rstrHashA1)
{
    if (!IsValidRequest(rRequest, true))
    {
        return resFE_INVALID_ARGUMENT;
    }
    const CSipHeader* const pCredentials = FindCredentials(rRequest);
    if (pCredentials == nullptr)
    {
        return Refuse("VerifyAuthentication-Proxy-)Authorization header not found or wrong");
    }
    if (!(pCredentials->GetValue() == "Digest"))
    {
        return Refuse("VerifyAuthentication-Unsupported authentication scheme");
    }
    CString strNonce, strUri, strResponse, strQop, strNonceCount, strCnonce;
    if (!ReadDigestParam(*pCredentials, "nonce", strNonce))
    {
        return Refuse("VerifyAuthentication-Nonce parameter not found");
    }
    if (!ReadDigestParam(*pCredentials, "uri", strUri))
    {
        return Refuse("VerifyAuthentication-Digest-uri parameter not found");
    }
    if (!ReadDigestParam(*pCredentials, "response", strResponse))
    {
        return Refuse("VerifyAuthentication-Response parameter not found");
    }
    const bool bQop = ReadDigestParam(*pCredentials, "qop", strQop);
    if (bQop && !ReadDigestParam(*pCredentials, "nc", strNonceCount))
    {
        return Refuse("VerifyAuthentication-Nonce-count (nc) parameter not found");
    }
    if (bQop && !ReadDigestParam(*pCredentials, "cnonce", strCnonce))
    {
        return Refuse("VerifyAuthentication-Client nonce (cnonce) parameter not found.");
    }
    if (!bQop && m_bQopRequired)
    {
        return Refuse("VerifyAuthentication-Quality of protection (qop) parameter not found");
    }

    if (!strQop.IsEmpty() && !(strQop == "auth") && !(strQop == "auth-int"))
    {
        return Refuse("VerifyAuthentication-Invalid quality of protection");
    }
    CString strExpected;
    // Without a qop, strQop, strNonceCount and strCnonce are empty here. The body is handed over
    // because auth-int covers it.
    if (JxFailed(JxCalculateDigest(rstrHashA1, strNonce, strNonceCount, strCnonce, strQop,
                                   rRequest.GetRequestLine()->GetMethodToken(), strUri, rRequest.GetBody(),
                                   strExpected)))
    {
        return Refuse("VerifyAuthentication-Problem computing checksum.", resFE_TIMEOUT);
    }
    return strExpected == strResponse ? resS_OK : Refuse("VerifyAuthentication-Invalid response.", resFE_FAIL);
}

} // namespace JxTech
