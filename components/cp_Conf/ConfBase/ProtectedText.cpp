/*
 * Seals a secret with AES in counter mode and a MAC, and opens it again. Run drives both the
 * cipher and Base64, and GetKeys supplies the two keys that ProtectText and UnprotectText need.
 * The key file is their shared state: the first call that needs it creates it, and text opens
 * again only under the key that sealed it.
 */
#include "ConfBase/ProtectedText.h"

#include "Config/ReplaceFile.h"
#include "Crypto/CAes.h"
#include "Crypto/CBase64.h"
#include "Crypto/CHMac.h"
#include "Crypto/CSecurePrng.h"
#include "Csb/VornStorage.h"

#include <openssl/crypto.h>

namespace JxTech
{

namespace
{

// Behind the mark stands, in Base64: the counter's start, the enciphered text, the MAC of both.
constexpr std::string_view MARK = "{protected}";
constexpr unsigned uKEY_SIZE = 32;
constexpr unsigned uMAC_SIZE = 32;

CBlob ToBlob(std::string_view bytes)
{
    return CBlob(bytes.data(), static_cast<unsigned>(bytes.size()));
}

CBlob Mac(const CBlob& rblobKey, std::string_view bytes)
{
    const CBlob blobBytes = ToBlob(bytes);
    CBlob blobMac;
    CSha2Mac mac;
    mac.Begin(&rblobKey);
    mac.Update(&blobBytes);
    mac.End(&blobMac);
    return blobMac;
}

// Appends to the output.
bool Run(CCipher&& rCipher, CCipher::EAction eAction, const CBlob* pKey, const CBlob* pIv, std::string_view in,
         CBlob& rblobOut)
{
    // Base64 takes the same path as AES, with null for the key and the counter's start.
    const CBlob blobIn = ToBlob(in);
    return JxSucceeded(rCipher.Begin(eAction, CCipher::eMODE_CTR, pKey, pIv)) &&
           JxSucceeded(rCipher.Update(&blobIn, &rblobOut, true)) && JxSucceeded(rCipher.End(&rblobOut, true));
}

// Both come from the unit's one key, which is made at its first use.
bool GetKeys(CBlob& rblobCipherKey, CBlob& rblobMacKey)
{
    const CString strPath = VornGetRepositoryPath(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_VARIABLE,
                                                  eSTORAGE_ENTITY_SERVICES, "Conf", "scripts_restart.key");
    std::string strKey;
    CBlob blobKey;
    // A file that cannot be read or is not 32 bytes long gives way to a new key. Text sealed
    // before that then fails the MAC check.
    if (ReadWholeFile(strPath, strKey, uKEY_SIZE) && strKey.size() == uKEY_SIZE)
    {
        blobKey = ToBlob(strKey);
    }
    else
    {
        VornMakeRepositoryDir(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_VARIABLE, eSTORAGE_ENTITY_SERVICES, "Conf");
        // The key must be stored before use: text sealed with a lost key could not be opened
        // again.
        if (JxFailed(CSecurePrng::Generate(uKEY_SIZE, &blobKey)) || JxFailed(ReplaceFile(strPath, blobKey.View())))
        {
            return false;
        }
    }
    // Two labels turn the one key into two, so that cipher and MAC do not share a key.
    rblobCipherKey = Mac(blobKey, "cipher");
    rblobMacKey = Mac(blobKey, "mac");
    return true;
}

} // namespace

bool ProtectText(CString& rstrText)
{
    if (rstrText.IsEmpty())
    {
        return true;
    }
    CBlob blobCipherKey;
    CBlob blobMacKey;
    CBlob blobIv;
    if (!GetKeys(blobCipherKey, blobMacKey) || JxFailed(CSecurePrng::Generate(CAes::uBLOCK_SIZE, &blobIv)))
    {
        return false;
    }
    CBlob blobSealed = blobIv;
    CBlob blobText = ToBlob(MARK);
    // Ten bytes of text make 16 + 10 + 32 = 58 bytes before Base64. The argument is assigned in
    // the last step, so an earlier failure leaves it as it was.
    return Run(CAes(), CCipher::eACTION_ENCRYPT, &blobCipherKey, &blobIv, rstrText, blobSealed) &&
           JxSucceeded(blobSealed.Append(Mac(blobMacKey, blobSealed.View()).View())) &&
           Run(CBase64(), CCipher::eACTION_ENCRYPT, nullptr, nullptr, blobSealed.View(), blobText) &&
           JxSucceeded(rstrText.Assign(blobText.View()));
}

bool UnprotectText(CString& rstrText)
{
    if (!rstrText.View().starts_with(MARK))
    {
        return true;
    }
    CBlob blobCipherKey;
    CBlob blobMacKey;
    CBlob blobSealed;
    // 16 bytes of counter start and 32 of MAC leave no text in 48 bytes. The check also keeps the
    // subtraction below from wrapping.
    if (!GetKeys(blobCipherKey, blobMacKey) ||
        !Run(CBase64(), CCipher::eACTION_DECRYPT, nullptr, nullptr, rstrText.View().substr(MARK.size()), blobSealed) ||
        blobSealed.GetSize() <= CAes::uBLOCK_SIZE + uMAC_SIZE)
    {
        return false;
    }
    const std::string_view body = blobSealed.View().substr(0, blobSealed.GetSize() - uMAC_SIZE);
    const CBlob blobMac = Mac(blobMacKey, body);
    const CBlob blobIv = ToBlob(body.substr(0, CAes::uBLOCK_SIZE));
    CBlob blobText;
    // The MAC, which stands right behind the body, is compared in constant time and before
    // anything is deciphered, so changed text yields no output.
    return blobMac.GetSize() == uMAC_SIZE &&
           CRYPTO_memcmp(blobMac.GetFirstIndexPtr(), body.data() + body.size(), uMAC_SIZE) == 0 &&
           Run(CAes(), CCipher::eACTION_DECRYPT, &blobCipherKey, &blobIv, body.substr(CAes::uBLOCK_SIZE), blobText) &&
           JxSucceeded(rstrText.Assign(blobText.View()));
}

} // namespace JxTech
