/*
 * Builds digest values in layers: the texts A1 and A2 are joined with colons, hashed with MD5 into
 * hexadecimal, then joined with the nonce values and hashed once more. JxCalculateDigestResponse
 * goes the whole way from the password to the quoted response, while JxCalculateDigest starts from
 * a hash of A1 that the caller already has. No state is kept between calls. A failed hash skips
 * the steps after it, and its result goes back to the caller.
 */
#include "SipCoreSvc/SipDigest.h"

#include "Basic/JxStringFormat.h"
#include "Crypto/CHash.h"

namespace JxTech
{

namespace
{

// Puts a colon after each part and then takes the last one off, so an empty part still keeps its
// place: "a", "" and "b" give "a::b". The list must have at least one part.
CString Join(std::initializer_list<std::string_view> parts)
{
    CString strAll;
    for (const std::string_view part : parts)
    {
        strAll += part;
        strAll += ':';
    }
    strAll.Erase(strAll.GetSize() - 1, 1);
    return strAll;
}

JxResult Hash(const CString& rstrData, CString& rstrHash)
{
    // JxCalculateMd5Checksum appends, so old text would otherwise stay in front of the hash.
    rstrHash.EraseAll();
    return JxCalculateMd5Checksum(reinterpret_cast<const uint8_t*>(rstrData.CStr()), rstrData.GetSize(), rstrHash);
}

} // namespace

void RemoveQuotationMarks(CString& rstrText)
{
    // A lone quotation mark is too short to be a pair and stays.
    if (rstrText.GetSize() < 2 || rstrText[0] != '"')
    {
        return;
    }
    rstrText.Erase(0, 1);
    // The text still has at least one character here, so the index is valid. A missing closing
    // mark is tolerated: "abc with only the opening mark becomes abc.
    if (rstrText[rstrText.GetSize() - 1] == '"')
    {
        rstrText.Erase(rstrText.GetSize() - 1, 1);
    }
}

CString AddQuotationMarks(std::string_view text)
{
    CString strQuoted("\"");
    strQuoted += text;
    strQuoted += '"';
    return strQuoted;
}

bool ReadDigestParam(const CSipHeader& rHeader, const char* pszName, CString& rstrValue)
{
    const CToken* const ptokValue = rHeader.GetParam(pszName);
    // Without the parameter, rstrValue keeps what the caller had in it.
    if (ptokValue == nullptr)
    {
        return false;
    }
    rstrValue = *ptokValue;
    RemoveQuotationMarks(rstrValue);
    return true;
}

void JxCreateAuthA1(const CString& rstrUser, const CString& rstrRealm, const CString& rstrPassword, CString& rstrA1)
{
    rstrA1 = Join({rstrUser, rstrRealm, rstrPassword});
}

void JxCreateAuthA2(const CString& rstrMethod, const CString& rstrUri, CString& rstrA2)
{
    rstrA2 = Join({rstrMethod, rstrUri});
}

JxResult JxCalculateAuthIntA2(const CString& rstrMethod, const CString& rstrUri, const CBlob* pBody, CString& rstrA2)
{
    rstrA2.EraseAll();
    CString strHash;
    const CBlob empty;
    // A null body is hashed like an empty one, so "auth-int" also works for messages without a
    // body.
    const CBlob& rBody = pBody != nullptr ? *pBody : empty;
    const JxResult res = JxCalculateMd5Checksum(rBody.GetFirstIndexPtr(), rBody.GetSize(), strHash);
    if (JxSucceeded(res))
    {
        rstrA2 = Join({rstrMethod, rstrUri, strHash});
    }
    return res;
}

JxResult JxCreateMd5SessA1(const CString& rstrUser, const CString& rstrRealm, const CString& rstrPassword,
                           const CString& rstrNonce, const CString& rstrCnonce, CString& rstrA1)
{
    rstrA1.EraseAll();
    CString strHash;
    // The session form starts from the hash of the plain A1, not from its text; the two nonces are
    // then added to that hash.
    const JxResult res = JxGetMd5HashA1(rstrUser, rstrRealm, rstrPassword, strHash);
    if (JxSucceeded(res))
    {
        rstrA1 = Join({strHash, rstrNonce, rstrCnonce});
    }
    return res;
}

JxResult JxCalculateMd5Checksum(const uint8_t* puData, unsigned uSize, CString& rstrText)
{
    CMd5 md5;
    JxResult res = md5.Begin();
    // With no data puData is not touched, so it may be null; the result is then the hash of
    // nothing.
    if (JxSucceeded(res) && uSize > 0)
    {
        res = md5.Update(puData, uSize);
    }
    uint8_t auDigest[CHash::uMAX_DIGEST_SIZE];
    res = JxSucceeded(res) ? md5.End(auDigest) : res;
    if (JxSucceeded(res))
    {
        // Two characters for each byte and one for the terminator: the 16 bytes of MD5 take 33.
        char szHex[2 * CHash::uMAX_DIGEST_SIZE + 1];
        JxByteArrayToHexString(false, auDigest, md5.GetDigestSize(), szHex, sizeof szHex);
        rstrText += szHex;
    }
    return res;
}

JxResult JxGetMd5HashA1(const CString& rstrUser, const CString& rstrRealm, const CString& rstrPassword,
                        CString& rstrHashA1)
{
    // Whatever the hash reports as a failure, callers get resFE_FAIL.
    return JxSucceeded(Hash(Join({rstrUser, rstrRealm, rstrPassword}), rstrHashA1)) ? resS_OK : resFE_FAIL;
}

JxResult JxCalculateDigest(const CString& rstrHashA1, const CString& rstrNonce, const CString& rstrNonceCount,
                           const CString& rstrCnonce, const CString& rstrQop, const CString& rstrMethod,
                           const CString& rstrUri, const CBlob* pBody, CString& rstrDigest)
{
    rstrDigest.EraseAll();
    CString strA2;
    JxResult res = resS_OK;
    if (rstrQop.CaseInsCmp("auth-int") == 0)
    {
        res = JxCalculateAuthIntA2(rstrMethod, rstrUri, pBody, strA2);
    }
    else
    {
        JxCreateAuthA2(rstrMethod, rstrUri, strA2);
    }
    CString strHashA2;
    res = JxSucceeded(res) ? Hash(strA2, strHashA2) : res;
    if (JxFailed(res))
    {
        return res;
    }
    // Without a quality of protection three parts are hashed, otherwise six. Any text that is not
    // empty selects the long form here, so callers must filter values they do not support.
    return Hash(rstrQop.IsEmpty() ? Join({rstrHashA1, rstrNonce, strHashA2})
                                  : Join({rstrHashA1, rstrNonce, rstrNonceCount, rstrCnonce, rstrQop, strHashA2}),
                rstrDigest);
}

JxResult JxCalculateDigestResponse(const CString& rstrMethod, const CString& rstrUser, const CString& rstrRealm,
                                   const CString& rstrPassword, const CString& rstrUri, const CString& rstrQop,
                                   const CString& rstrAlgorithm, CString& rstrResponse, const CString& rstrNonce,
                                   const CString& rstrNonceCount, const CString& rstrCnonce, const CBlob* pBody)
{
    const bool bSession = rstrAlgorithm.CaseInsCmp("MD5-sess") == 0;
    // MD5-sess needs both nonces because they become part of A1. Otherwise the algorithm must be
    // empty or MD5, in any case of letters.
    if (rstrMethod.IsEmpty() || rstrUser.IsEmpty() || rstrRealm.IsEmpty() || rstrPassword.IsEmpty() ||
        rstrUri.IsEmpty() ||
        (bSession ? rstrNonce.IsEmpty() || rstrCnonce.IsEmpty()
                  : !rstrAlgorithm.IsEmpty() && rstrAlgorithm.CaseInsCmp("MD5") != 0))
    {
        return resFE_INVALID_ARGUMENT;
    }
    rstrResponse.EraseAll();

    CString strA1;
    JxResult res = resS_OK;
    if (bSession)
    {
        res = JxCreateMd5SessA1(rstrUser, rstrRealm, rstrPassword, rstrNonce, rstrCnonce, strA1);
    }
    else
    {
        JxCreateAuthA1(rstrUser, rstrRealm, rstrPassword, strA1);
    }
    CString strHashA1;
    CString strDigest;
    // An unknown quality of protection is replaced by an empty one, which leads JxCalculateDigest
    // to the form with three parts.
    const bool bWithQop = rstrQop.CaseInsCmp("auth") == 0 || rstrQop.CaseInsCmp("auth-int") == 0;
    res = JxSucceeded(res) ? Hash(strA1, strHashA1) : res;
    res = JxFailed(res) ? res
                        : JxCalculateDigest(strHashA1, rstrNonce, rstrNonceCount, rstrCnonce,
                                            bWithQop ? rstrQop : CString(), rstrMethod, rstrUri, pBody, strDigest);
    if (JxSucceeded(res))
    {
        rstrResponse = AddQuotationMarks(strDigest);
    }
    return res;
}

} // namespace JxTech
