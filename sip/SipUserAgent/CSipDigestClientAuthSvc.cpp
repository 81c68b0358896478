#include "SipUserAgent/CSipDigestClientAuthSvc.h"

#include "Basic/JxAssert.h"
#include "Crypto/CUuidGeneratorTavikFw.h"
#include "SipCore/CSipCoreEventList.h"
#include "SipCoreSvc/SipDigest.h"
#include "SipCoreSvc/SipRequestOfSvc.h"
#include "SipUserAgent/SipUserAgentResults.h"

#include <algorithm>
#include <charconv>

namespace JxTech
{

namespace
{

constexpr uint16_t uUNAUTHORIZED = 401;
constexpr uint16_t uPROXY_AUTHENTICATION_REQUIRED = 407;
constexpr unsigned uCNONCE_LENGTH = 8;
constexpr JxResult resFE_NO_AUTHENTICATION_INFO{0x8000000C}; // None that is for this realm.

CString FormatNonceCount(uint32_t uNonceCount)
{
    CString strCount;
    strCount.Format(0, "%08x", uNonceCount);
    return strCount;
}

// As it is sent.
CBlob GetBodyBytes(const CSipPacket& rPacket)
{
    if (rPacket.GetBody() != nullptr)
    {
        return *rPacket.GetBody();
    }
    CBlob blob;
    if (CSipMessageBody* const pBody = rPacket.CreateSipMessageBody(); pBody != nullptr)
    {
        if (pBody->GetBlobBody() != nullptr)
        {
            return *pBody->GetBlobBody();
        }
        pBody->Serialize(blob);
    }
    return blob;
}

// The hash that proves the knowledge of H(A1): of a request, or with an empty method of a response.
JxResult MakeDigest(const CString& rstrHashA1, const CString& rstrNonce, uint32_t uNonceCount,
                    const CString& rstrCnonce, const CString& rstrQop, const CString& rstrMethod,
                    const CString& rstrUri, const CSipPacket& rPacket, CString& rstrDigest)
{
    const CBlob blobBody = rstrQop == "auth-int" ? GetBodyBytes(rPacket) : CBlob();
    return JxCalculateDigest(rstrHashA1, rstrNonce, FormatNonceCount(uNonceCount), rstrCnonce, rstrQop, rstrMethod,
                             rstrUri, &blobBody, rstrDigest);
}

} // namespace

// Settings

JxResult CSipDigestClientAuthSvc::SetMaxChallengeCount(unsigned uCount)
{
    if (uCount < 2)
    {
        return resFE_FAIL;
    }
    m_uMaxChallenges = uCount;
    return resS_OK;
}

JxResult CSipDigestClientAuthSvc::SetCredentials(const CString& rstrRealm, const CString& rstrUsername,
                                                 const CString& rstrHashA1)
{
    JxResult res = resFE_FAIL;
    for (const std::shared_ptr<SRealm>& rpRealm : m_vecpRealms)
    {
        SRealm& rstRealm = *rpRealm;
        if (!(rstRealm.m_strRealm == rstrRealm))
        {
            continue;
        }
        if (!rstrUsername.IsEmpty() && rstRealm.m_strUsername == rstrUsername &&
            rstRealm.m_strGivenHashA1 == rstrHashA1)
        {
            res = res == resS_OK ? res : resFE_DUPLICATE;
            continue;
        }
        rstRealm.m_strUsername = rstrUsername;
        rstRealm.m_strGivenHashA1 = rstrHashA1;
        rstRealm.m_uNonceCount = 1;
        rstRealm.m_strCnonce.EraseAll();
        MakeKey(rstRealm);
        res = resS_OK;
    }
    return res;
}

void CSipDigestClientAuthSvc::MakeKey(SRealm& rstRealm)
{
    if (!rstRealm.m_strQop.IsEmpty() && rstRealm.m_strCnonce.IsEmpty())
    {
        CUuidGeneratorTavikFw::Generate(CHash::eHASH_MD5, CString(), uCNONCE_LENGTH, rstRealm.m_strCnonce);
    }
    rstRealm.m_strHashA1 = rstRealm.m_strGivenHashA1;
    if (rstRealm.m_strAlgorithm.CaseInsCmp("MD5-sess") == 0)
    {
        JxGetMd5HashA1(rstRealm.m_strGivenHashA1, rstRealm.m_strNonce, rstRealm.m_strCnonce, rstRealm.m_strHashA1);
    }
}

void CSipDigestClientAuthSvc::ClearChallenges(bool bKeepLast)
{
    if (!bKeepLast)
    {
        m_vecpLastChallenges.clear();
        m_uChallenges = 0;
        m_bProgress = false;
    }
    std::erase_if(m_vecpRealms, [this](const std::shared_ptr<SRealm>& rpRealm) {
        return std::find(m_vecpLastChallenges.begin(), m_vecpLastChallenges.end(), rpRealm.get()) ==
               m_vecpLastChallenges.end();
    });
}

// Requests

CReqCtxCoreSvcPtr CSipDigestClientAuthSvc::GetReqCtxCoreSvc(const CSipPacket& rPacket, ESipDirection eDirection)
{
    return CReqCtxCoreSvcPtr(rPacket.IsRequest() == (eDirection == ESipDirection::eSENT) ? this : nullptr);
}

JxResult CSipDigestClientAuthSvc::Sign(CSipPacket& rRequest) const
{
    const bool bSign = m_pMgr == nullptr || m_vecpRealms.empty() || m_pMgr->MaySign(rRequest, m_bAsked);
    return bSign ? AddCredentials(m_vecpRealms, m_bUseRouteUri, rRequest) : resS_OK;
}

JxResult CSipDigestClientAuthSvc::RefreshAuthorization(CSipPacket& rRequest)
{
    rRequest.GetHeaderList().RemoveHeaderType(eHDR_AUTHORIZATION);
    rRequest.GetHeaderList().RemoveHeaderType(eHDR_PROXY_AUTHORIZATION);
    return Sign(rRequest);
}

std::function<void(CSipPacket& rRequest)> CSipDigestClientAuthSvc::GetSigner() const
{
    if (m_vecpRealms.empty())
    {
        return {};
    }
    return [vecpRealms = m_vecpRealms, bUseRouteUri = m_bUseRouteUri](CSipPacket& rRequest) {
        if (rRequest.GetMethod() != eSIP_METHOD_ACK) // The manager may be gone, who could say whether it may be signed.
        {
            AddCredentials(vecpRealms, bUseRouteUri, rRequest);
        }
    };
}

JxResult CSipDigestClientAuthSvc::AddCredentials(const CRealms& rvecpRealms, bool bUseRouteUri, CSipPacket& rRequest)
{
    if (!JX_ASSERT(rRequest.IsRequest() && rRequest.GetRequestLine()->GetRequestUri() != nullptr))
    {
        return resFE_INVALID_ARGUMENT;
    }
    const ESipMethod eMethod = rRequest.GetMethod();
    JxResult res = resS_OK;
    for (const std::shared_ptr<SRealm>& rpRealm : rvecpRealms)
    {
        if (rpRealm->m_strUsername.IsEmpty())
        {
            continue;
        }
        std::unique_ptr<CSipHeader> pCredentials;
        if (eMethod == eSIP_METHOD_ACK) // It cannot be challenged: it shows what its INVITE has shown.
        {
            if (rpRealm->m_pOfInvite == nullptr)
            {
                continue;
            }
            pCredentials = std::make_unique<CSipHeader>(*rpRealm->m_pOfInvite);
        }
        else
        {
            pCredentials = MakeCredentials(*rpRealm, bUseRouteUri, rRequest);
            if (pCredentials == nullptr)
            {
                res = resFE_FAIL;
                continue;
            }
        }
        if (eMethod == eSIP_METHOD_INVITE)
        {
            rpRealm->m_pOfInvite = std::make_unique<CSipHeader>(*pCredentials);
        }
        rRequest.GetHeaderList().Insert(std::move(pCredentials));
    }
    return res;
}

std::unique_ptr<CSipHeader> CSipDigestClientAuthSvc::MakeCredentials(SRealm& rstRealm, bool bUseRouteUri,
                                                                     const CSipPacket& rRequest)
{
    const bool bProxy = rstRealm.m_nChallengeStatus == uPROXY_AUTHENTICATION_REQUIRED;
    const IUri* pUri = rRequest.GetRequestLine()->GetRequestUri();
    if (const CSipHeader* const pRoute =
            bUseRouteUri && bProxy ? rRequest.GetHeaderList().Get(eHDR_ROUTE, nullptr, 1) : nullptr;
        pRoute != nullptr && pRoute->GetNameAddr().GetUri() != nullptr)
    {
        pUri = pRoute->GetNameAddr().GetUri();
    }
    CBlob blobUri;
    pUri->Serialize(blobUri);
    const CString strUri(blobUri.View());

    CString strResponse;
    if (JxFailed(MakeDigest(rstRealm.m_strHashA1, rstRealm.m_strNonce, rstRealm.m_uNonceCount, rstRealm.m_strCnonce,
                            rstRealm.m_strQop, rRequest.GetRequestLine()->GetMethodToken(), strUri, rRequest,
                            strResponse)))
    {
        JxTrace2(nullptr, g_stSipNode<CSipDigestClientAuthSvc>,
                 "CSipDigestClientAuthSvc(static)::UpdatePacket-Error calculating hash of A2");
        return nullptr;
    }
    CString strUsername = rstRealm.m_strUsername;
    CStringHelper::StringToQuotedString(strUsername);

    auto pCredentials = std::make_unique<CSipHeader>(bProxy ? eHDR_PROXY_AUTHORIZATION : eHDR_AUTHORIZATION);
    pCredentials->GetValue() = "Digest";
    pCredentials->SetParam("username", strUsername);
    pCredentials->SetParam("realm", AddQuotationMarks(rstRealm.m_strRealm));
    pCredentials->SetParam("nonce", AddQuotationMarks(rstRealm.m_strNonce));
    pCredentials->SetParam("uri", AddQuotationMarks(strUri));
    pCredentials->SetParam("response", AddQuotationMarks(strResponse));
    if (!rstRealm.m_strAlgorithm.IsEmpty())
    {
        pCredentials->SetParam("algorithm", rstRealm.m_strAlgorithm);
    }
    if (!rstRealm.m_strOpaque.IsEmpty())
    {
        pCredentials->SetParam("opaque", AddQuotationMarks(rstRealm.m_strOpaque));
    }
    if (!rstRealm.m_strQop.IsEmpty())
    {
        pCredentials->SetParam("qop", rstRealm.m_strQop);
        pCredentials->SetParam("cnonce", AddQuotationMarks(rstRealm.m_strCnonce));
        pCredentials->SetParam("nc", FormatNonceCount(rstRealm.m_uNonceCount++));
    }
    rstRealm.m_strLastUri = strUri;
    return pCredentials;
}

// Challenges

bool CSipDigestClientAuthSvc::ReadQop(const CSipHeader& rHeader, CString& rstrQop) const
{
    CString strOffered;
    rstrQop.EraseAll();
    if (!ReadDigestParam(rHeader, "qop", strOffered))
    {
        return true;
    }
    std::string_view rest = strOffered.View();
    while (!rest.empty())
    {
        const size_t uComma = rest.find(',');
        std::string_view option = rest.substr(0, uComma);
        rest = uComma == std::string_view::npos ? std::string_view() : rest.substr(uComma + 1);
        option.remove_prefix(std::min(option.find_first_not_of(" \t\r\n"), option.size()));
        option = option.substr(0, option.find_last_not_of(" \t\r\n") + 1);
        if (m_bQopAuthInt && IsEqualNoCase(option, "auth-int"))
        {
            rstrQop = "auth-int";
        }
        else if (rstrQop.IsEmpty() && IsEqualNoCase(option, "auth"))
        {
            rstrQop = "auth";
        }
    }
    if (rstrQop.IsEmpty() && m_eUnknownQopBehavior != ISipCoreConfig::eUNKNOWN_QOP_IGNORE)
    {
        JxTrace2(nullptr, g_stSipNode<CSipDigestClientAuthSvc>,
                 "CSipDigestClientAuthSvc(%p)::GetQop-Unsupported qop parameter %s", this, strOffered.CStr());
        return false;
    }
    return true;
}

bool CSipDigestClientAuthSvc::ReadChallenge(const CSipHeader& rHeader, SChallengeData& rstChallenge) const
{
    if (!ReadDigestParam(rHeader, "realm", rstChallenge.m_strRealm))
    {
        JxTrace2(nullptr, g_stSipNode<CSipDigestClientAuthSvc>,
                 "CSipDigestClientAuthSvc(%p)::GetRealm-Missing realm parameter", this);
        return false;
    }
    if (!ReadDigestParam(rHeader, "nonce", rstChallenge.m_strNonce))
    {
        JxTrace2(nullptr, g_stSipNode<CSipDigestClientAuthSvc>,
                 "CSipDigestClientAuthSvc(%p)::GetNonce-Nonce not present", this);
        return false;
    }
    CString& rstrAlgorithm = rstChallenge.m_strAlgorithm;
    if (ReadDigestParam(rHeader, "algorithm", rstrAlgorithm) && rstrAlgorithm.CaseInsCmp("MD5") != 0 &&
        rstrAlgorithm.CaseInsCmp("MD5-sess") != 0)
    {
        JxTrace2(nullptr, g_stSipNode<CSipDigestClientAuthSvc>,
                 "CSipDigestClientAuthSvc(%p)::GetAlgorithm-Invalid algorithm parameter %s", this,
                 rstrAlgorithm.CStr());
        return false;
    }
    ReadDigestParam(rHeader, "opaque", rstChallenge.m_strOpaque);
    return ReadQop(rHeader, rstChallenge.m_strQop);
}

CSipDigestClientAuthSvc::SRealm* CSipDigestClientAuthSvc::GetRealm(const CString& rstrRealm, uint16_t uCode)
{
    for (const std::shared_ptr<SRealm>& rpRealm : m_vecpRealms)
    {
        if (rpRealm->m_strRealm == rstrRealm && rpRealm->m_nChallengeStatus == uCode)
        {
            return rpRealm.get();
        }
    }
    if (m_vecpRealms.size() == ms_uMAX_REALMS)
    {
        JxTrace2(nullptr, g_stSipNode<CSipDigestClientAuthSvc>,
                 "CSipDigestClientAuthSvc(%p)::OnPacketReceived-Too many realms, challenge ignored", this);
        return nullptr;
    }
    return m_vecpRealms.emplace_back(std::make_shared<SRealm>()).get();
}

void CSipDigestClientAuthSvc::OnPacketReceived(ISipRequestContext& rReqCtx, const CSipPacket& rPacket,
                                               CSipCoreEventList& rEvents)
{
    if (!rPacket.IsResponse())
    {
        JxTrace2(nullptr, g_stSipNode<CSipDigestClientAuthSvc>,
                 "CSipDigestClientAuthSvc(%p)::OnPacketReceived-Incoming packet is not a response", this);
        JX_ASSERT(rPacket.IsResponse());
        return;
    }
    const uint16_t uCode = rPacket.GetStatusLine()->GetCode();
    if (uCode == uUNAUTHORIZED || uCode == uPROXY_AUTHENTICATION_REQUIRED)
    {
        const CNewSipPacketPtr request = rReqCtx.GetLastSentPacket();
        if (m_pMgr == nullptr || m_pMgr->MaySign(*request, true))
        {
            OnChallenged(*request, rPacket, rEvents);
        }
    }
    else if (uCode > 100) // Who refuses the request itself has also let its credentials pass.
    {
        for (const std::shared_ptr<SRealm>& rpRealm : m_vecpRealms)
        {
            rpRealm->m_bAccepted = true;
        }
    }
    if (uCode > 100 && uCode < 300)
    {
        // Progress counts once: a peer that rings and asks again, and again, could go on for ever.
        if (uCode >= 200 || !m_bProgress)
        {
            m_uChallenges = 0;
        }
        m_bProgress = uCode < 200;
        if (uCode >= 200 && m_bValidate && !m_vecpRealms.empty())
        {
            ValidateServer(rPacket, rEvents);
        }
    }
}

// A nonce may be too old when it has served before, and another server does not know it; not all call it stale then.
// But who has just given it, and asks again, refuses the credentials.
bool CSipDigestClientAuthSvc::IsRefusal(const SRealm& rstRealm, const CSipPacket& rRequest,
                                        const CSipHeader& rChallenge, const CSocketAddr& rServer)
{
    CString strStale;
    if (rstRealm.m_bAccepted || !rstRealm.m_server.IsEqualAddress(rServer) ||
        (ReadDigestParam(rChallenge, "stale", strStale) && strStale.CaseInsCmp("true") == 0))
    {
        return false;
    }
    const bool bProxy = rstRealm.m_nChallengeStatus == uPROXY_AUTHENTICATION_REQUIRED;
    const CSipHeader* pShown = rRequest.GetHeaderList().Get(bProxy ? eHDR_PROXY_AUTHORIZATION : eHDR_AUTHORIZATION);
    for (; pShown != nullptr; pShown = pShown->InternalGetNextHeader())
    {
        CString strRealm, strNonce;
        if (ReadDigestParam(*pShown, "realm", strRealm) && strRealm == rstRealm.m_strRealm &&
            ReadDigestParam(*pShown, "nonce", strNonce) && strNonce == rstRealm.m_strNonce)
        {
            return true;
        }
    }
    return false;
}

void CSipDigestClientAuthSvc::OnChallenged(const CSipPacket& rRequest, const CSipPacket& rResponse,
                                           CSipCoreEventList& rEvents)
{
    ++m_uChallenges;
    const CSocketAddr& rServer = rResponse.GetPeerAddr();
    const uint16_t uCode = rResponse.GetStatusLine()->GetCode();
    if (uCode == uUNAUTHORIZED) // From behind the proxies: they have let the request through.
    {
        for (const std::shared_ptr<SRealm>& rpRealm : m_vecpRealms)
        {
            rpRealm->m_bAccepted |= rpRealm->m_nChallengeStatus == uPROXY_AUTHENTICATION_REQUIRED;
        }
    }
    const CSipHeader* pHeader =
        rResponse.GetHeaderList().Get(uCode == uUNAUTHORIZED ? eHDR_WWW_AUTHENTICATE : eHDR_PROXY_AUTHENTICATE);
    std::vector<const SChallengeData*> vecpChallenges;
    bool bRequired = false;
    bool bRefused = false;
    for (; pHeader != nullptr; pHeader = pHeader->InternalGetNextHeader())
    {
        SChallengeData stChallenge;
        SRealm* const pstRealm =
            ReadChallenge(*pHeader, stChallenge) ? GetRealm(stChallenge.m_strRealm, uCode) : nullptr;
        if (pstRealm == nullptr)
        {
            continue;
        }
        const bool bRefusal = IsRefusal(*pstRealm, rRequest, *pHeader, rServer);
        if (!(pstRealm->m_strNonce == stChallenge.m_strNonce))
        {
            pstRealm->m_uNonceCount = 1;
        }
        pstRealm->m_server = rServer;
        pstRealm->m_bAccepted = false;
        stChallenge.m_strUsername = pstRealm->m_strUsername;
        stChallenge.m_nChallengeStatus = uCode;
        static_cast<SChallengeData&>(*pstRealm) = stChallenge;
        vecpChallenges.push_back(pstRealm);

        if (pstRealm->m_strGivenHashA1.IsEmpty())
        {
            bRequired = true;
            continue;
        }
        MakeKey(*pstRealm);
        if (bRefusal)
        {
            m_strRefusedRealm = pstRealm->m_strRealm;
            bRefused = true;
        }
    }
    if (vecpChallenges.empty())
    {
        return;
    }
    m_vecpLastChallenges = std::move(vecpChallenges);
    const EEvent eEvent = m_uChallenges >= m_uMaxChallenges ? EEvent::eTOO_MANY_CHALLENGES
                          : bRequired                       ? EEvent::eCREDENTIALS_REQUIRED
                          : bRefused                        ? EEvent::eCREDENTIALS_REFUSED
                                                            : EEvent::eREADY_TO_RESPOND;
    rEvents.AddEvent(reinterpret_cast<void*>(eEvent), this, false);
}

void CSipDigestClientAuthSvc::CallEvent(ISipRequestContext& rReqCtx, void* pOpaqueEvent, const CSipPacket& rPacket)
{
    const CReqCtxCoreSvcPtr pSelf(this);
    const auto control = GetSipEventControl<ISipClientEventControl>(rReqCtx);
    if (m_pMgr == nullptr)
    {
        control->CallNextClientEvent();
        return;
    }
    m_bAsked = true;
    switch (static_cast<EEvent>(reinterpret_cast<uintptr_t>(pOpaqueEvent)))
    {
    case EEvent::eCREDENTIALS_REQUIRED:
        m_pMgr->EvCredentialsRequired(*this, *control, rPacket);
        break;
    case EEvent::eREADY_TO_RESPOND:
        m_pMgr->EvReadyToRespond(*this, *control, rPacket);
        break;
    case EEvent::eCREDENTIALS_REFUSED:
        m_pMgr->EvCredentialsRefused(*this, *control, CString(m_strRefusedRealm), rPacket);
        break;
    case EEvent::eTOO_MANY_CHALLENGES:
        m_pMgr->EvTooManyChallenges(*this, *control, rPacket);
        break;
    case EEvent::eAUTHENTICATION_INFO_INVALID:
        m_pMgr->EvAuthenticationInfoInvalid(*this, *control, std::exchange(m_vecValidationResults, {}), rPacket);
        break;
    }
    m_bAsked = false;
}

// The server's own proof

void CSipDigestClientAuthSvc::ValidateServer(const CSipPacket& rResponse, CSipCoreEventList& rEvents)
{
    std::vector<bool> vecFound(m_vecpRealms.size());
    std::vector<JxResult> vecResults;
    for (const ESipHeaderType eType : {eHDR_AUTHENTICATION_INFO, eHDR_PROXY_AUTHENTICATION_INFO})
    {
        for (const CSipHeader* pInfo = rResponse.GetHeaderList().Get(eType); pInfo != nullptr;
             pInfo = pInfo->InternalGetNextHeader())
        {
            vecResults.push_back(ValidateServer(*pInfo, rResponse, vecFound));
        }
    }
    for (size_t u = 0; u < vecFound.size(); ++u)
    {
        if (!vecFound[u])
        {
            JxTrace2(nullptr, g_stSipNode<CSipDigestClientAuthSvc>,
                     "CSipDigestClientAuthSvc(%p)::OnPacketReceived-Did not find authentication info for %u.", this,
                     static_cast<unsigned>(u));
            vecResults.push_back(resFE_NO_AUTHENTICATION_INFO);
        }
    }
    if (std::any_of(vecResults.begin(), vecResults.end(), JxFailed))
    {
        m_vecValidationResults = std::move(vecResults);
        rEvents.AddEvent(reinterpret_cast<void*>(EEvent::eAUTHENTICATION_INFO_INVALID), this, false);
    }
}

JxResult CSipDigestClientAuthSvc::ValidateServer(const CSipHeader& rInfo, const CSipPacket& rResponse,
                                                 std::vector<bool>& rvecFound)
{
    const auto refuse = [this](const char* pszWhy) {
        JxTrace2(nullptr, g_stSipNode<CSipDigestClientAuthSvc>,
                 "CSipDigestClientAuthSvc(%p)::ValidateResponseCredentials-%s", this, pszWhy);
        return resFE_SIPUSERAGENT_INVALID_AUTHENTICATION_INFO;
    };
    CString strQop, strCnonce, strNonceCount, strProof;
    if (!ReadQop(rInfo, strQop) || strQop.IsEmpty())
    {
        return refuse("no qop.");
    }
    if (!ReadDigestParam(rInfo, "cnonce", strCnonce))
    {
        return refuse("CNonce not present inreceived packet");
    }
    uint32_t uNonceCount = 0;
    if (!ReadDigestParam(rInfo, "nc", strNonceCount) ||
        std::from_chars(strNonceCount.CStr(), strNonceCount.CStr() + strNonceCount.GetSize(), uNonceCount, 16).ec !=
            std::errc())
    {
        return refuse("NonceCount not present inreceived packet");
    }
    if (!ReadDigestParam(rInfo, "rspauth", strProof))
    {
        return refuse(" rspauth not present inreceived packet");
    }
    for (size_t u = 0; u < m_vecpRealms.size(); ++u)
    {
        SRealm& rstRealm = *m_vecpRealms[u];
        if (!(rstRealm.m_strQop == strQop) || !(rstRealm.m_strCnonce == strCnonce) ||
            rstRealm.m_uNonceCount != uNonceCount + 1)
        {
            continue;
        }
        rvecFound[u] = true;
        CString strExpected;
        if (!rstRealm.m_strLastUri)
        {
            return refuse(" No saved parameter for the realm!");
        }
        if (JxFailed(MakeDigest(rstRealm.m_strHashA1, rstRealm.m_strNonce, uNonceCount, strCnonce, strQop, CString(),
                                *rstRealm.m_strLastUri, rResponse, strExpected)))
        {
            return refuse("Problem computing checksum.");
        }
        if (!(strExpected == strProof))
        {
            return refuse("Invalid server response.");
        }
        CString strNextNonce;
        if (ReadDigestParam(rInfo, "nextnonce", strNextNonce) && !(strNextNonce == rstRealm.m_strNonce))
        {
            rstRealm.m_strNonce = strNextNonce;
            rstRealm.m_uNonceCount = 1;
        }
        return resS_OK;
    }
    return resSW_WARNING;
}

} // namespace JxTech
