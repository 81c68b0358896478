/*
 * Negotiates SRTP keys with crypto attributes, which carry the master key and salt as Base64 text
 * in the SDP. An offer holds one attribute, kept as m_localCrypto; an answer picks a usable
 * attribute from those offered, keeps it as m_remoteCrypto and replies with one of its own under
 * the same tag. These two members are what ExtractSdesKeys() later decodes, the local one for
 * sending and the remote one for receiving. When m_keysToKeep is set, a repeated exchange can go
 * on with the same sending key.
 */
#include "Crypto/CBase64.h"
#include "Crypto/CSecurePrng.h"
#include "SdpTools/CSrtpNegotiationHelper.h"
#include "SdpTools/SdpToolsResults.h"

namespace JxTech
{

namespace
{

constexpr char szSUITE[] = "AES_CM_128_HMAC_SHA1_80";
constexpr char szKEY_METHOD[] = "inline";
constexpr unsigned uKEY_BYTES = sizeof(SSrtpMasterKey);
// Thirty bytes give 30 / 3 * 4 = 40 characters, and no padding because 30 is a multiple of 3.
constexpr unsigned uKEY_TEXT_LENGTH = uKEY_BYTES / 3 * 4;
static_assert(uKEY_BYTES == 30);

// Empty on failure.
CBlob Transcode(CCipher::EAction eAction, const CBlob& rblobIn)
{
    CBase64 base64;
    CBlob blobOut;
    const bool bDone = JxSucceeded(base64.Begin(eAction)) && JxSucceeded(base64.Update(&rblobIn, &blobOut, false)) &&
                       JxSucceeded(base64.End(&blobOut, true));
    // Partial output of a failed run is dropped.
    return bDone ? blobOut : CBlob();
}

CBlob DecodeKeyText(const CString& rstrKey)
{
    return Transcode(CCipher::eACTION_DECRYPT, CBlob(rstrKey.CStr(), rstrKey.GetSize()));
}

bool DecodeSdesKey(const CSdpFieldAttributeCrypto& rCrypto, SSrtpMasterKey& rstKey)
{
    // Validity comes first because front() needs a key parameter to be there. An attribute that
    // was not filled in yet therefore gives false.
    const CBlob blob = rCrypto.IsValid() ? DecodeKeyText(rCrypto.m_vecKeyParams.front().m_strKeyInfo) : CBlob();
    if (blob.GetSize() != uKEY_BYTES)
    {
        return false;
    }
    // The key stands in front and the salt behind it, the same layout that GenerateCrypto()
    // encodes.
    std::ranges::copy(blob.Span().first(rstKey.m_auKey.size()), rstKey.m_auKey.begin());
    std::ranges::copy(blob.Span().last(rstKey.m_auSalt.size()), rstKey.m_auSalt.begin());
    return true;
}

// With that key or else a fresh one, and neither lifetime, identifier nor session parameters. Not valid on failure.
CSdpFieldAttributeCrypto GenerateCrypto(const CString& rstrTag, const SSrtpMasterKey* pstKey)
{
    CSdpFieldAttributeCrypto crypto;
    // Reads the struct as plain bytes, key first. This needs a struct without padding, which the
    // assertion on its size of 30 guards.
    CBlob blobKey = pstKey == nullptr ? CBlob() : CBlob(reinterpret_cast<const uint8_t*>(pstKey), uKEY_BYTES);
    if (pstKey != nullptr || JxSucceeded(CSecurePrng::Generate(uKEY_BYTES, &blobKey)))
    {
        crypto.m_strTag = rstrTag;
        crypto.m_strCryptoSuite = szSUITE;
        CCryptoKeyParam& rKey = crypto.m_vecKeyParams.emplace_back();
        rKey.m_strKeyMethod = szKEY_METHOD;
        rKey.m_strKeyInfo.Assign(Transcode(CCipher::eACTION_ENCRYPT, blobKey).View());
        crypto.Validate();
    }
    return crypto;
}

// Takes the tag from a variable that must be called rCrypto where the macro is used. The format
// has to be a string literal, since it is joined to the prefix.
#define SdesTrace(level, format, ...)                                                                                  \
    SdpToolsTrace(level, "SDES:%s - " format, rCrypto.m_strTag.CStr() __VA_OPT__(, ) __VA_ARGS__)

bool CheckSdesCrypto(const CSdpFieldAttributeCrypto& rCrypto)
{
    if (!rCrypto.IsValid())
    {
        SdesTrace(eTRACE_WARNING, "Received invalid Crypto Attribute.");
        return false;
    }
    if (rCrypto.m_strCryptoSuite != szSUITE)
    {
        SdesTrace(eTRACE_ERROR, "Invalid Crypto Suite (%s). Only %s is supported.", rCrypto.m_strCryptoSuite.CStr(),
                  szSUITE);
        return false;
    }
    return true;
}

// Needs at least one key parameter, so the size check in CheckSdesKeyParams() has to come first.
bool HasMki(const CSdpFieldAttributeCrypto& rCrypto)
{
    return rCrypto.m_vecKeyParams.front().m_uMkiLength != 0;
}

bool CheckSdesKeyParams(const CSdpFieldAttributeCrypto& rCrypto)
{
    if (rCrypto.m_vecKeyParams.size() != 1)
    {
        SdesTrace(eTRACE_WARNING, "Invalid number of Crypto Key Params (%zu instead of 1).",
                  rCrypto.m_vecKeyParams.size());
        return false;
    }
    const CCryptoKeyParam& rKey = rCrypto.m_vecKeyParams.front();
    if (rKey.m_strKeyMethod != szKEY_METHOD)
    {
        SdesTrace(eTRACE_WARNING, "Unsupported Crypto Key Method (should be 'inline').");
        return false;
    }
    if (rKey.m_strKeyInfo.GetSize() != uKEY_TEXT_LENGTH)
    {
        SdesTrace(eTRACE_WARNING, "Invalid Crypto Key Length %u (should be 40).", rKey.m_strKeyInfo.GetSize());
        return false;
    }
    // The right number of characters is not enough: 40 that end in "==" decode to 28 bytes.
    if (const unsigned uDecoded = DecodeKeyText(rKey.m_strKeyInfo).GetSize(); uDecoded != uKEY_BYTES)
    {
        SdesTrace(eTRACE_WARNING, "Invalid Crypto Key. Decoded length is %u (should be %u).", uDecoded, uKEY_BYTES);
        return false;
    }

    // Neither an identifier nor a lifetime leads to a refusal here. ChooseCrypto() merely ranks
    // attributes with an identifier last.
    if (HasMki(rCrypto))
    {
        SdesTrace(eTRACE_INFO, "Ignoring unsupported MKI parameter.");
    }
    else if (rKey.m_uLifetime != 0)
    {
        SdesTrace(eTRACE_INFO, "Ignoring the received Key Lifetime.");
    }
    return true;
}

bool CheckSdesSessionParams(const CSdpFieldAttributeCrypto& rCrypto)
{
    const auto IsNegotiable = [](const CCryptoSessionParam& rParam) {
        return rParam.m_strName == "UNENCRYPTED_SRTP" || rParam.m_strName == "UNENCRYPTED_SRTCP" ||
               rParam.m_strName == "UNAUTHENTICATED_SRTP";
    };
    const size_t uCount = rCrypto.m_vecSessionParams.size();
    // An empty list passes. One parameter outside the three names refuses the whole attribute.
    if (!std::ranges::all_of(rCrypto.m_vecSessionParams, IsNegotiable))
    {
        SdesTrace(eTRACE_WARNING, "Crypto Session Parameters not supported (%zu).", uCount);
        return false;
    }
    if (uCount != 0)
    {
        SdesTrace(eTRACE_DEBUG,
                  "Received negotiable Crypto Session Parameters (%zu). Replying back with none of them, since they "
                  "are not supported.",
                  uCount);
    }
    return true;
}

// The first that the gateway can use; one with a key identifier only when there is no other.
const CSdpFieldAttributeCrypto* ChooseCrypto(const std::vector<CSdpFieldAttributeCrypto>& rvecOffered)
{
    const CSdpFieldAttributeCrypto* pWithMki = nullptr;
    for (const CSdpFieldAttributeCrypto& rCrypto : rvecOffered)
    {
        if (CheckSdesCrypto(rCrypto) && CheckSdesKeyParams(rCrypto) && CheckSdesSessionParams(rCrypto))
        {
            // If the first attribute has an identifier and the second has none, the second is
            // chosen. Among those with an identifier the first stays.
            if (!HasMki(rCrypto))
            {
                return &rCrypto;
            }
            SdesTrace(eTRACE_WARNING, "Unsupported MKI parameter.");
            pWithMki = pWithMki == nullptr ? &rCrypto : pWithMki;
        }
    }
    return pWithMki;
}

void RemoveKeyMgmt(CSdpLevelMedia& rMedia)
{
    rMedia.RemoveAllKeyMgmt();
    rMedia.GetSession()->RemoveAllKeyMgmt();
}

} // namespace

bool CSrtpNegotiationHelper::CreateSdesOffer(CSdpLevelMedia& rMedia)
{
    // The tag of an earlier offer or answer is used again, and "1" stands in when there is none.
    m_localCrypto = GenerateCrypto(m_localCrypto.IsValid() ? m_localCrypto.m_strTag : "1",
                                   m_keysToKeep ? &m_keysToKeep->m_stTx : nullptr);
    // On failure the count is 0, which empties the list and does not leave an old key on the line.
    rMedia.m_vecCryptos.assign(m_localCrypto.IsValid() ? 1 : 0, m_localCrypto);
    return m_localCrypto.IsValid();
}

bool CSrtpNegotiationHelper::CreateSdesAnswer(CSdpLevelMedia& rMedia)
{
    RemoveKeyMgmt(rMedia);
    const CSdpFieldAttributeCrypto* const pChosen = ChooseCrypto(rMedia.m_vecCryptos);
    if (pChosen == nullptr)
    {
        SdpToolsTrace(eTRACE_WARNING, "SDES: Unsupported crypto attributes received.");
        return false;
    }

    SdpToolsTrace(eTRACE_DEBUG, "SDES:%s - Crypto Suite %s chosen.", pChosen->m_strTag.CStr(), szSUITE);
    // Copied because pChosen points into the vector that is overwritten below.
    m_remoteCrypto = *pChosen;
    SSrtpMasterKey stOffered{};
    // The sending key is kept just when the peer offers the same key as before; a new key from the
    // peer is met with a new one.
    const bool bKeep = m_keysToKeep && DecodeSdesKey(m_remoteCrypto, stOffered) && stOffered == m_keysToKeep->m_stRx;
    m_localCrypto = GenerateCrypto(pChosen->m_strTag, bKeep ? &m_keysToKeep->m_stTx : nullptr);
    rMedia.m_vecCryptos = {m_localCrypto};
    return m_localCrypto.IsValid();
}

bool CSrtpNegotiationHelper::HandleSdesAnswer(CSdpLevelMedia& rMedia)
{
    RemoveKeyMgmt(rMedia);
    if (rMedia.m_vecCryptos.size() != 1)
    {
        SdpToolsTrace(eTRACE_WARNING, "SDES: Invalid or unsupported crypto attributes received (%zu).",
                      rMedia.m_vecCryptos.size());
        return false;
    }

    const CSdpFieldAttributeCrypto& rCrypto = rMedia.m_vecCryptos.front();
    // Faults are gathered and not returned at once, so that the trace shows the later ones too.
    bool bAccepted = CheckSdesCrypto(rCrypto) && CheckSdesKeyParams(rCrypto);
    // GenerateCrypto() offers no session parameters, so an answer has none to accept.
    if (!rCrypto.m_vecSessionParams.empty())
    {
        SdesTrace(eTRACE_WARNING, "Unsupported crypto session params received (%zu).",
                  rCrypto.m_vecSessionParams.size());
        bAccepted = false;
    }
    if (rCrypto.m_strCryptoSuite != m_localCrypto.m_strCryptoSuite)
    {
        SdesTrace(eTRACE_ERROR, "Received crypto suite is different than the one offered.");
        bAccepted = false;
    }
    if (rCrypto.m_strTag != m_localCrypto.m_strTag)
    {
        SdesTrace(eTRACE_ERROR, "Received crypto tag is different than the one offered.");
        bAccepted = false;
    }
    // A refused answer leaves the remote key as it was.
    if (bAccepted)
    {
        m_remoteCrypto = rCrypto;
    }
    return bAccepted;
}

std::optional<SSrtpKeys> CSrtpNegotiationHelper::ExtractSdesKeys() const
{
    SSrtpKeys stKeys{};
    const bool bDecoded = DecodeSdesKey(m_localCrypto, stKeys.m_stTx) && DecodeSdesKey(m_remoteCrypto, stKeys.m_stRx);
    return bDecoded ? std::optional(stKeys) : std::nullopt;
}

} // namespace JxTech
