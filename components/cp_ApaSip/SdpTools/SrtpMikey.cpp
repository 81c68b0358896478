/*
 * Negotiates SRTP keys with MIKEY messages carried in key-mgmt attributes. The shared state is a
 * bundle of crypto sessions, two for an SRTP line, which is attached to an attribute before it is
 * serialized or parsed. An offer needs the bundle to exist beforehand, whereas an answer makes it
 * if need be, parses the offer, checks the policies and claims a session by setting the local
 * SSRC. That SSRC later tells ExtractMikeyKeys() which session of the pair is for sending and
 * which for receiving.
 */
#include "Crypto/CSecurePrng.h"
#include "Mikey/MikeyResults.h"
#include "SdpTools/CSrtpNegotiationHelper.h"
#include "SdpTools/SdpToolsResults.h"

#include <functional>

namespace JxTech
{

namespace
{

using CPolicy = CMikeySecurityPolicy;

constexpr unsigned uKEY_SIZE = sizeof(SSrtpMasterKey::m_auKey);
constexpr unsigned uSALT_SIZE = sizeof(SSrtpMasterKey::m_auSalt);
constexpr unsigned uREPLAY_CACHE_BYTES = 512 * 32;

// Each line has two crypto sessions: first for what the offerer sends, then for what it receives.
constexpr size_t uSESSIONS_PER_LINE = 2;

// Goes by the type of the attribute and not by its protocol id. A null pointer gives false.
bool IsMikey(const std::unique_ptr<CSdpFieldAttributeKeyMgmt>& rpAttribute)
{
    return dynamic_cast<CSdpFieldAttributeKeyMgmtMikey*>(rpAttribute.get()) != nullptr;
}

// Where the MIKEY attribute of a line stands, if it has one.
const CSdpLevel& GetMikeyLevel(const CSdpLevelMedia& rMedia)
{
    // A MIKEY attribute on the line wins over one at session level. The session is also the result
    // when neither has one, so callers still have to search what they get.
    return std::ranges::any_of(rMedia.m_vecpKeyMgmt, IsMikey) ? static_cast<const CSdpLevel&>(rMedia)
                                                              : *rMedia.GetSession();
}

// Joins the protocol ids in the order of the attributes, so that "mikey" and "x" give "mikey;x".
// ParseMikeyKeyMgmt() has the message checked against this list.
CBlob GetKeyMgmtIds(const CSdpLevel& rLevel)
{
    CBlob blobIds;
    for (const auto& rpAttribute : rLevel.m_vecpKeyMgmt)
    {
        blobIds.Append(blobIds.IsEmpty() ? "" : ";");
        blobIds.Append(rpAttribute->m_strProtocolId);
    }
    return blobIds;
}

void KeepOnlyMikey(CSdpLevelMedia& rMedia)
{
    CSdpLevel& rLevel = rMedia.m_vecpKeyMgmt.empty() ? static_cast<CSdpLevel&>(*rMedia.GetSession()) : rMedia;
    rLevel.RemoveKeyMgmtIf(std::not_fn(IsMikey));
}

// The first crypto session of the SRTP line that is in use.
size_t GetMikeyCryptoBaseIndex(const CSdpLevelSession& rSession)
{
    size_t uBase = 0;
    for (const CSdpLevelMedia& rMedia : rSession.m_vecMedias)
    {
        if (IsMediaEnabled(rMedia) && GetMediaKind(rMedia) == stSRTP_AUDIO)
        {
            break;
        }
        // An SRTP line that is disabled or is not audio still takes up its two sessions, while RTP
        // and T.38 lines take none. With four lines, the first a disabled SRTP line and the second
        // the one in use, the result is 2.
        uBase += GetMediaKind(rMedia).m_eTransport == eTRANSPORT_SRTP ? uSESSIONS_PER_LINE : 0;
    }

    const size_t uLines = rSession.m_vecMedias.size();
    if (uLines != 1 && uBase + uSESSIONS_PER_LINE > uLines)
    {
        SdpToolsTrace(eTRACE_ERROR, "MIKEY: GetMikeyCryptoBaseIndex failed uMikeyCryptoBaseIndex(%zu) uNbMedias(%zu)!",
                      uBase, uLines);
        return 0;
    }
    return uBase;
}

const char* GetReason(JxResult res)
{
    constexpr std::pair<JxResult, const char*> aREASONS[] = {
        {resFE_MIKEY_INVALID_TS, "invalid timestamp."},
        {resFE_MIKEY_INVALID_PRF, "invalid pseudo-random function."},
        {resFE_MIKEY_INVALID_EA, "invalid encryption algorithm."},
        {resFE_MIKEY_INVALID_ID, "invalid identifier."},
        {resFE_MIKEY_INVALID_SP, "invalid security protocol."},
        {resFE_MIKEY_INVALID_SPPAR, "invalid security protocol parameter."},
        {resFE_MIKEY_INVALID_DT, "invalid data type."},
        {resFE_DUPLICATE, "duplicate message (replay)."}};
    const auto it = std::ranges::find(aREASONS, res, &std::pair<JxResult, const char*>::first);
    return it == std::end(aREASONS) ? "unspecified error." : it->second;
}

bool GetMasterKey(CMikeyCryptoSession& rSession, SSrtpMasterKey& rstKey)
{
    CMikeyKey tek;
    if (rSession.GetTek(uKEY_SIZE, tek) != resS_OK)
    {
        return false;
    }
    // A salt that had to be derived comes in the length of the key.
    const unsigned uSaltSize = tek.m_blobSalt.GetSize();
    // The sizes are checked before the copies, as these write to arrays of fixed size and first()
    // needs at least uSALT_SIZE bytes. A refused key leaves rstKey as it was.
    if (tek.m_blobKey.GetSize() != uKEY_SIZE || (uSaltSize != uSALT_SIZE && uSaltSize != uKEY_SIZE))
    {
        return false;
    }
    std::ranges::copy(tek.m_blobKey.Span(), rstKey.m_auKey.begin());
    std::ranges::copy(tek.m_blobSalt.Span().first(uSALT_SIZE), rstKey.m_auSalt.begin());
    return true;
}

} // namespace

CSdpFieldAttributeKeyMgmtMikey* CSrtpNegotiationHelper::FindMikeyKeyMgmt(const CSdpLevelMedia& rMedia)
{
    const auto& rvecpAttributes = GetMikeyLevel(rMedia).m_vecpKeyMgmt;
    const auto it = std::ranges::find_if(rvecpAttributes, IsMikey);
    return it == rvecpAttributes.end() ? nullptr : static_cast<CMikeyAttribute*>(it->get());
}

void CSrtpNegotiationHelper::CreateSecurityPolicyCapabilities(ESrtpEncryptionAlgorithm eAlgorithm)
{
    // Null encryption also switches off SRTP authentication, as both follow uOn. The SRTCP
    // encryption flag and the sizes do not depend on it.
    const uint32_t uOn = eAlgorithm == eENCRYPTION_NULL ? 0 : 1;
    const std::pair<CPolicy::EParameterType, uint32_t> aPARAMETERS[] = {
        {CPolicy::eENCRYPTION_ALGORITHM, uOn},
        {CPolicy::eENCRYPTION_KEY_SIZE, uKEY_SIZE * 8},
        {CPolicy::eAUTHENTICATION_ALGORITHM, uOn},
        {CPolicy::eAUTHENTICATION_KEY_SIZE, 160},
        {CPolicy::eAUTHENTICATION_SALT_SIZE, uSALT_SIZE * 8},
        {CPolicy::ePSEUDO_RANDOM_FUNCTION, 0},
        {CPolicy::eKEY_DERIVATION_RATE, 0},
        {CPolicy::eSRTP_ENCRYPTION, uOn},
        {CPolicy::eSRTCP_ENCRYPTION, 1},
        {CPolicy::eFEC_ORDER, 0},
        {CPolicy::eSRTP_AUTHENTICATION, uOn},
        {CPolicy::eAUTHENTICATION_TAG_SIZE, 80},
        {CPolicy::eSRTP_PREFIX_SIZE, 0}};

    // Starts from an empty set, so that a second call does not add to the parameters of the first.
    m_mikeySecurityPolicyCaps = {};
    for (const auto& [eType, uValue] : aPARAMETERS)
    {
        m_mikeySecurityPolicyCaps.AddParameter(eType, uValue);
    }
}

// Makes the bundle when there is none.
bool CSrtpNegotiationHelper::InitializeMikey()
{
    // A bundle that exists is kept together with its sessions and keys, so calling this again does
    // not change them.
    if (m_pMikeyCryptoSessionBundle == nullptr)
    {
        SMikeySettings stSettings;
        stSettings.m_uReplayCacheSize = uREPLAY_CACHE_BYTES;
        m_pMikeyCryptoSessionBundle = CMikeyCryptoSessionBundle::Create(std::make_shared<CMikey>(stSettings));
    }
    return m_pMikeyCryptoSessionBundle != nullptr;
}

bool CSrtpNegotiationHelper::CreateMikeyCryptoSessions(unsigned uPairs)
{
    CPolicy policy;
    if (JxFailed(m_mikeySecurityPolicyCaps.GenerateSupportedSecurityPolicy(policy)))
    {
        return false;
    }
    for (unsigned uPair = 0; uPair < uPairs; ++uPair)
    {
        // The order within a pair is fixed: first the session for sending, marked with the local
        // SSRC, then the one for receiving. Its SSRC is 0 because the peer fills in its own, as
        // CheckMikeyPolicies() does on the answering side.
        m_pMikeyCryptoSessionBundle->CreateCryptoSession(policy, m_uLocalSsrc);
        m_pMikeyCryptoSessionBundle->CreateCryptoSession(policy, 0);
    }

    // One random key and salt serve the whole bundle; MIKEY derives the keys of the single
    // sessions from them.
    CMikeyKey key;
    key.m_eKeyType = CMikeyKey::eTGK_SALT;
    if (JxFailed(CSecurePrng::Generate(uKEY_SIZE, &key.m_blobKey)) ||
        JxFailed(CSecurePrng::Generate(uSALT_SIZE, &key.m_blobSalt)))
    {
        return false;
    }
    m_pMikeyCryptoSessionBundle->AddKeys({key});
    return true;
}

bool CSrtpNegotiationHelper::CreateMikeyOffer(CSdpLevelMedia& rMedia)
{
    if (m_pMikeyCryptoSessionBundle == nullptr)
    {
        return false;
    }
    // One message describes the whole bundle, so a further line has nothing to add and succeeds at
    // once.
    if (m_bMikeyInitiateGenerated)
    {
        return true;
    }

    CMikeyAttribute* const pPresent = FindMikeyKeyMgmt(rMedia);
    SdpToolsTrace(eTRACE_DEBUG, "MIKEY: generate initiate message present(%p).", pPresent);

    // Built apart from the line, so that a failure to serialize leaves an attribute already there
    // untouched.
    CMikeyAttribute initiate;
    const std::string_view ids = CMikeyAttribute::pszPROTOCOL_ID;
    initiate.SetMikeyCryptoSessionBundle(m_pMikeyCryptoSessionBundle);
    initiate.SetSdpKeyMgmtIds(CBlob(ids.data(), static_cast<unsigned>(ids.size())));
    initiate.m_eRole = CMikeyAttribute::eROLE_OFFER;
    if (JxFailed(initiate.Serialize()))
    {
        return false;
    }

    if (pPresent != nullptr)
    {
        *pPresent = initiate;
    }
    else
    {
        rMedia.GetSession()->AddKeyMgmt(initiate, CMikeyAttribute::eROLE_OFFER);
        rMedia.GetSession()->AddKeyMgmtParam(*initiate.CreateKeyManagementParameter());
    }
    // Set after success, so that a failed attempt can be repeated.
    return m_bMikeyInitiateGenerated = true;
}

bool CSrtpNegotiationHelper::CreateMikeyAnswer(CSdpLevelMedia& rMedia)
{
    rMedia.m_vecCryptos.clear();
    CMikeyAttribute* const pAttribute = FindMikeyKeyMgmt(rMedia);
    if (pAttribute == nullptr || !InitializeMikey())
    {
        return false;
    }

    // Must be set ahead of both calls of Serialize() below, because the error message is an answer
    // too.
    pAttribute->m_eRole = CMikeyAttribute::eROLE_ANSWER;
    if (!ParseMikeyKeyMgmt(*pAttribute, rMedia))
    {
        SdpToolsTrace(eTRACE_DEBUG, "MIKEY: ignoring SRTP stream from the received offer because MIKEY key-mgmt "
                                    "attribute parsing failed. Generating error response message.");
        pAttribute->Serialize();
        return false;
    }

    // Without this ExtractMikeyKeys() would go on returning the keys cached from an earlier
    // exchange.
    m_mapMikeyKeys.clear();
    const bool bSupported = CheckMikeyPolicies(GetMikeyCryptoBaseIndex(*rMedia.GetSession()), *pAttribute);
    SdpToolsTrace(eTRACE_DEBUG, "MIKEY: generate response message.");
    // Runs even when the policies do not fit, since the attribute may then hold error data that
    // the peer is to get.
    const bool bAnswered = JxSucceeded(pAttribute->Serialize());
    KeepOnlyMikey(rMedia);
    return bSupported && bAnswered;
}

bool CSrtpNegotiationHelper::HandleMikeyAnswer(CSdpLevelMedia& rMedia)
{
    rMedia.m_vecCryptos.clear();
    if (m_pMikeyCryptoSessionBundle == nullptr)
    {
        SdpToolsTrace(eTRACE_WARNING, "MIKEY: Invalid MIKEY configuration.");
        return false;
    }
    CMikeyAttribute* const pAttribute = FindMikeyKeyMgmt(rMedia);
    if (pAttribute == nullptr || !ParseMikeyKeyMgmt(*pAttribute, rMedia))
    {
        SdpToolsTrace(eTRACE_WARNING, "MIKEY: key-mgmt attribute parsing failed.");
        return false;
    }
    KeepOnlyMikey(rMedia);
    return true;
}

bool CSrtpNegotiationHelper::ParseMikeyKeyMgmt(CMikeyAttribute& rAttribute, const CSdpLevelMedia& rMedia)
{
    // Attached before parsing, since callers look into this bundle for the sessions of the message
    // afterwards.
    rAttribute.SetMikeyCryptoSessionBundle(m_pMikeyCryptoSessionBundle);
    if (const JxResult res = rAttribute.ParseMikey(); JxFailed(res))
    {
        SdpToolsTrace(eTRACE_WARNING, "MIKEY: failed to parse message. Reason: %s", GetReason(res));
        return false;
    }

    if (JxFailed(rAttribute.ValidateSdpKeyMgmtIds(GetKeyMgmtIds(GetMikeyLevel(rMedia)))))
    {
        SdpToolsTrace(eTRACE_WARNING, "MIKEY: invalid key-management ids.");
    }
    else
    {
        SdpToolsTrace(eTRACE_DEBUG, "MIKEY: key-management ids ok.");
    }
    SdpToolsTrace(eTRACE_DEBUG, "MIKEY: message parsed successfully.");
    return true;
}

bool CSrtpNegotiationHelper::CheckMikeyPolicies(size_t uBase, CMikeyAttribute& rAttribute)
{
    const std::span<CMikeyCryptoSession> sessions = m_pMikeyCryptoSessionBundle->GetCryptoSessions();
    // A base of 2 needs four sessions, numbers 2 and 3 being the pair.
    if (sessions.size() < uBase + uSESSIONS_PER_LINE)
    {
        SdpToolsTrace(eTRACE_DEBUG, "MIKEY: Crypto sessions #%zu-%zu are missing.", uBase, uBase + 1);
        return false;
    }

    for (size_t uIndex = uBase; uIndex < uBase + uSESSIONS_PER_LINE; ++uIndex)
    {
        CMikeyCryptoSession& rSession = sessions[uIndex];
        if (const JxResult res = m_mikeySecurityPolicyCaps.IsSupportedSecurityPolicy(rSession.GetSecurityPolicy());
            JxFailed(res))
        {
            SdpToolsTrace(eTRACE_WARNING, "MIKEY: incompatible security policies in crypto session #%zu.", uIndex);
            rAttribute.SetErrorData(res);
            return false;
        }
        SdpToolsTrace(eTRACE_DEBUG, "MIKEY: security policies of crypto session #%zu ok.", uIndex);
        // An SSRC of 0 is a place that the offerer left for the answering side. The value in
        // m_uFormerSsrc is replaced as well, or ExtractMikeyKeys() would not recognise the session
        // as ours.
        if (rSession.GetSsrc() == 0 || rSession.GetSsrc() == m_uFormerSsrc)
        {
            SdpToolsTrace(eTRACE_DEBUG, "MIKEY: setting local SSRC in crypto session #%zu.", uIndex);
            rSession.SetSsrc(m_uLocalSsrc);
        }
    }
    return true;
}

std::optional<SSrtpKeys> CSrtpNegotiationHelper::ExtractMikeyKeys(const CSdpLevelMedia& rMedia)
{
    const size_t uBase = GetMikeyCryptoBaseIndex(*rMedia.GetSession());
    // Keys are cached by the base index. A failed extraction stores nothing, so a later call tries
    // again.
    if (const auto it = m_mapMikeyKeys.find(uBase); it != m_mapMikeyKeys.end())
    {
        return it->second;
    }
    if (m_pMikeyCryptoSessionBundle == nullptr ||
        m_pMikeyCryptoSessionBundle->GetCryptoSessions().size() < uBase + uSESSIONS_PER_LINE)
    {
        return std::nullopt;
    }

    // Exactly one of the two is ours.
    const std::span<CMikeyCryptoSession> pair = m_pMikeyCryptoSessionBundle->GetCryptoSessions().subspan(uBase);
    // The offerer finds its SSRC in the first session and the answering side in the second, so the
    // same code serves both roles.
    const bool bFirstIsOurs = pair[0].GetSsrc() == m_uLocalSsrc;
    CMikeyCryptoSession& rTx = pair[bFirstIsOurs ? 0 : 1];
    CMikeyCryptoSession& rRx = pair[bFirstIsOurs ? 1 : 0];
    SSrtpKeys stKeys{};
    // Refuses a pair in which neither session or both carry the local SSRC, as the directions
    // would then be unknown.
    if (rTx.GetSsrc() != m_uLocalSsrc || rRx.GetSsrc() == m_uLocalSsrc || !GetMasterKey(rTx, stKeys.m_stTx) ||
        !GetMasterKey(rRx, stKeys.m_stRx))
    {
        return std::nullopt;
    }

    uint32_t uAlgorithm = CPolicy::eEA_AES_CM;
    rTx.GetSecurityPolicy().GetParameter(CPolicy::eENCRYPTION_ALGORITHM, uAlgorithm);
    stKeys.m_eAlgorithm = uAlgorithm == CPolicy::eEA_NULL ? eENCRYPTION_NULL : eENCRYPTION_AES_CM;
    return m_mapMikeyKeys[uBase] = stKeys;
}

} // namespace JxTech
