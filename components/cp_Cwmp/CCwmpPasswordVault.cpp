#include "cp_Cwmp/CCwmpPasswordVault.h"

#include "Config/ReplaceFile.h"
#include "Crypto/CAes.h"
#include "Crypto/CBase64.h"
#include "Crypto/CSecurePrng.h"

namespace JxTech
{

namespace
{

// Behind it, in Base64: the first counter block, and the password under AES in counter mode.
constexpr std::string_view MARK = "{AES}";
constexpr unsigned uKEY_SIZE = 32;

// Empty when it fails.
CBlob Transform(CCipher&& rCipher, CCipher::EAction eAction, std::string_view input, const CBlob* pKey = nullptr,
                const CBlob* pCounter = nullptr)
{
    const CBlob blobInput(input.data(), input.size());
    CBlob blobOutput;
    const bool bDone = JxSucceeded(rCipher.Begin(eAction, CCipher::eMODE_CTR, pKey, pCounter)) &&
                       JxSucceeded(rCipher.Update(&blobInput, &blobOutput, true)) &&
                       JxSucceeded(rCipher.End(&blobOutput, true));
    return bDone ? blobOutput : CBlob();
}

} // namespace

CString CCwmpPasswordVault::Hide(const CString& rstrPassword) const
{
    if (rstrPassword.IsEmpty())
    {
        return {};
    }
    CBlob blobKey = ReadKey();
    CBlob blobHidden;
    if ((blobKey.IsEmpty() && (blobKey = MakeKey()).IsEmpty()) ||
        JxFailed(CSecurePrng::Generate(CAes::uBLOCK_SIZE, &blobHidden)))
    {
        return {};
    }
    blobHidden.Append(Transform(CAes(), CCipher::eACTION_ENCRYPT, rstrPassword, &blobKey, &blobHidden).View());
    return CString(MARK) + CString(Transform(CBase64(), CCipher::eACTION_ENCRYPT, blobHidden.View()).View());
}

CString CCwmpPasswordVault::Reveal(const CString& rstrStored) const
{
    if (!rstrStored.View().starts_with(MARK))
    {
        return rstrStored;
    }
    const CBlob blobKey = ReadKey();
    const CBlob blobHidden = Transform(CBase64(), CCipher::eACTION_DECRYPT, rstrStored.View().substr(MARK.size()));
    if (blobKey.IsEmpty() || blobHidden.GetSize() <= CAes::uBLOCK_SIZE)
    {
        return {};
    }
    const CBlob blobCounter(blobHidden.GetFirstIndexPtr(), CAes::uBLOCK_SIZE);
    const std::string_view hidden = blobHidden.View().substr(CAes::uBLOCK_SIZE);
    return CString(Transform(CAes(), CCipher::eACTION_DECRYPT, hidden, &blobKey, &blobCounter).View());
}

CBlob CCwmpPasswordVault::ReadKey() const
{
    std::string strKey;
    const bool bRead = ReadWholeFile(m_strKeyPath, strKey, uKEY_SIZE) && strKey.size() == uKEY_SIZE;
    return bRead ? CBlob(strKey.data(), uKEY_SIZE) : CBlob();
}

CBlob CCwmpPasswordVault::MakeKey() const
{
    CBlob blobKey;
    const bool bMade = JxSucceeded(CSecurePrng::Generate(uKEY_SIZE, &blobKey)) &&
                       JxSucceeded(ReplaceFile(m_strKeyPath, blobKey.View()));
    return bMade ? blobKey : CBlob();
}

} // namespace JxTech
