#include "SipCoreSvc/SipDigest.h"

#include "Basic/JxStringFormat.h"
#include "Crypto/CHash.h"

namespace JxTech
{

namespace
{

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
    rstrHash.EraseAll();
    return JxCalculateMd5Checksum(reinterpret_cast<const uint8_t*>(rstrData.CStr()), rstrData.GetSize(), rstrHash);
}

} // namespace

void RemoveQuotationMarks(CString& rstrText)
{
    if (rstrText.GetSize() < 2 || rstrText[0] != '"')
    {
        return;
    }
    rstrText.Erase(0, 1);
    if (rstrText[rstrText.GetSize() - 1] == '"')
    {
        rstrText.Erase(rstrText.GetSize() - 1, 1);
    }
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
    const CBlob& rBody = pBody != nullptr ? *pBody : empty;
    const JxResult res = JxCalculateMd5Checksum(rBody.GetFirstIndexPtr(), rBody.GetSize(), strHash);
    if (JxSucceeded(res))
    {
        rstrA2 = Join({rstrMethod, rstrUri, strHash});
    }
    return res;
}

JxResult JxCreateMd5SessA1(const CString& rstrUser, const CString& rstrRealm, const CString& rstrPassword, const CString& rstrNonce,
                           const CString& rstrCnonce, CString& rstrA1)
{
    rstrA1.EraseAll();
    CString strHash;
    const JxResult res = Hash(Join({rstrUser, rstrRealm, rstrPassword}), strHash);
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
    if (JxSucceeded(res) && uSize > 0)
    {
        res = md5.Update(puData, uSize);
    }
    uint8_t auDigest[CHash::uMAX_DIGEST_SIZE];
    res = JxSucceeded(res) ? md5.End(auDigest) : res;
    if (JxSucceeded(res))
    {
        char szHex[2 * CHash::uMAX_DIGEST_SIZE + 1];
        JxByteArrayToHexString(false, auDigest, md5.GetDigestSize(), szHex, sizeof szHex);
        rstrText += szHex;
    }
    return res;
}

JxResult JxGetMd5HashA1(const CString& rstrUser, const CString& rstrRealm, const CString& rstrPassword, CString& rstrHashA1)
{
    return JxSucceeded(Hash(Join({rstrUser, rstrRealm, rstrPassword}), rstrHashA1)) ? resS_OK : resFE_FAIL;
}

JxResult JxCalculateDigestResponse(const CString& rstrMethod, const CString& rstrUser, const CString& rstrRealm, const CString& rstrPassword,
                                   const CString& rstrUri, const CString& rstrQop, const CString& rstrAlgorithm, CString& rstrResponse,
                                   const CString& rstrNonce, const CString& rstrNonceCount, const CString& rstrCnonce, const CBlob* pBody)
{
    const bool bSession = rstrAlgorithm.CaseInsCmp("MD5-sess") == 0;
    if (rstrMethod.IsEmpty() || rstrUser.IsEmpty() || rstrRealm.IsEmpty() || rstrPassword.IsEmpty() || rstrUri.IsEmpty()
        || (bSession ? rstrNonce.IsEmpty() || rstrCnonce.IsEmpty() : !rstrAlgorithm.IsEmpty() && rstrAlgorithm.CaseInsCmp("MD5") != 0))
    {
        return resFE_INVALID_ARGUMENT;
    }
    rstrResponse.EraseAll();

    CString strHashA1;
    JxResult res = Hash(Join({rstrUser, rstrRealm, rstrPassword}), strHashA1);
    if (bSession && JxSucceeded(res))
    {
        res = Hash(Join({strHashA1, rstrNonce, rstrCnonce}), strHashA1);
    }
    const bool bAuthInt = rstrQop.CaseInsCmp("auth-int") == 0;
    CString strA2 = Join({rstrMethod, rstrUri});
    if (bAuthInt && JxSucceeded(res))
    {
        res = JxCalculateAuthIntA2(rstrMethod, rstrUri, pBody, strA2);
    }
    CString strHashA2;
    res = JxSucceeded(res) ? Hash(strA2, strHashA2) : res;
    if (JxFailed(res))
    {
        return res;
    }

    const bool bWithQop = bAuthInt || rstrQop.CaseInsCmp("auth") == 0;
    CString strHash;
    res = Hash(bWithQop ? Join({strHashA1, rstrNonce, rstrNonceCount, rstrCnonce, rstrQop, strHashA2})
                        : Join({strHashA1, rstrNonce, strHashA2}), strHash);
    if (JxSucceeded(res))
    {
        rstrResponse = '"' + strHash + '"';
    }
    return res;
}

} // namespace JxTech
