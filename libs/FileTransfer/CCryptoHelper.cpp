/*
 * Enciphers and deciphers whole files in memory with Blowfish, by way of OpenSSL. An enciphered
 * file is one mark byte followed by the cipher's output. Encrypt finds the algorithm by its
 * enumerator and writes the mark; Decrypt finds it again by that mark. Both then turn the
 * configured key into bytes with DeriveKey and leave the rest to RunCipher, which appends to
 * whatever the output holds already.
 */
#include "FileTransfer/CCryptoHelper.h"

#include "Basic/JxStringFormat.h"
#include "Crypto/COwned.h"

#include <algorithm>
#include <climits>
#include <openssl/err.h>
#include <openssl/evp.h>
#include <span>

namespace JxTech
{

namespace
{

// One row ties together all that differs between the algorithms. The marks must differ from each
// other, and a changed mark would make existing files unreadable.
struct SAlgorithm
{
    CTransferConfiguration::EEncryptionAlgo m_eAlgo;
    uint8_t m_uMark; // The first byte of a file.
    const EVP_CIPHER* (*m_pfnGetCipher)();
    bool m_bHexadecimalKey;
};

constexpr SAlgorithm ms_astALGORITHMS[] = {{CTransferConfiguration::eENCRYPTION_BLOWFISH_CBC, 201, &EVP_bf_cbc, false},
                                           {CTransferConfiguration::eENCRYPTION_BLOWFISH_ECB, 1, &EVP_bf_ecb, true}};

// As long as one block of Blowfish, 8 bytes. Files can be read only with the value that they were
// written with; ECB makes no use of it.
constexpr uint8_t ms_auIV[] = {0x4A, 0x91, 0x2E, 0xD7, 0x60, 0xBC, 0x15, 0xF8};
constexpr unsigned uMAX_HEXADECIMAL_KEY = 112; // Digits; what follows plays no part.

// The blob holds the key's bytes afterwards. The cipher repeats a short key by itself.
JxResult DeriveKey(const SAlgorithm& rstAlgorithm, const CString& rstrKey, CBlob& rblobKey)
{
    if (rstrKey.IsEmpty())
    {
        return resFE_INVALID_ARGUMENT;
    }
    if (!rstAlgorithm.m_bHexadecimalKey)
    {
        return rblobKey.Append(rstrKey);
    }
    // 112 digits make 56 bytes, the 448 bits that are the longest key of Blowfish.
    CString strDigits(rstrKey.View().substr(0, uMAX_HEXADECIMAL_KEY));
    if (strDigits.GetSize() % 2 != 0)
    {
        // An odd number of digits is filled up at the end: "ABC" becomes "ABC0" and gives the two
        // bytes AB and C0.
        strDigits += '0';
    }
    uint8_t auKey[uMAX_HEXADECIMAL_KEY / 2];
    JxResult res = resS_OK;
    const size_t uSize = JxHexStringToByteArray(strDigits.CStr(), strDigits.GetSize(), auKey, sizeof(auKey), &res);
    // Each byte takes two digits. If fewer bytes come out than the digits call for, the key is
    // refused rather than used in part.
    return JxFailed(res) || uSize * 2 != strDigits.GetSize() ? resFE_INVALID_ARGUMENT : rblobKey.Append(auKey, uSize);
}

// Appends the output.
JxResult RunCipher(const SAlgorithm& rstAlgorithm, bool bEncrypt, const CBlob& rblobKey, std::span<const uint8_t> input,
                   CBlob& rblobOutput)
{
    const unsigned uStart = rblobOutput.GetSize();
    // The cipher counts in int, and padding may add up to a block. With the room reserved
    // beforehand, puOutput stays valid through all the calls.
    if (input.size() > INT_MAX - EVP_MAX_BLOCK_LENGTH - uStart ||
        JxFailed(rblobOutput.ReserveCapacity(uStart + input.size() + EVP_MAX_BLOCK_LENGTH)))
    {
        return resFE_FAIL;
    }
    uint8_t* const puOutput = rblobOutput.GetFirstIndexPtr() + uStart;
    const COwned<EVP_CIPHER_CTX, EVP_CIPHER_CTX_free> spContext(EVP_CIPHER_CTX_new());
    int nUpdated = 0;
    int nFinal = 0;
    // The key's length has to be set between the two initialisations: the first selects the
    // cipher, the second takes as many key bytes as were set. When deciphering, the final call
    // also fails if the padding does not fit, as it mostly does with a wrong key.
    if (spContext == nullptr ||
        EVP_CipherInit_ex(spContext.get(), rstAlgorithm.m_pfnGetCipher(), nullptr, nullptr, nullptr, bEncrypt) != 1 ||
        EVP_CIPHER_CTX_set_key_length(spContext.get(), rblobKey.GetSize()) != 1 ||
        EVP_CipherInit_ex(spContext.get(), nullptr, nullptr, rblobKey.GetFirstIndexPtr(), ms_auIV, bEncrypt) != 1 ||
        EVP_CipherUpdate(spContext.get(), puOutput, &nUpdated, input.data(), input.size()) != 1 ||
        EVP_CipherFinal_ex(spContext.get(), puOutput + nUpdated, &nFinal) != 1)
    {
        ERR_clear_error(); // A later TLS call on this thread would take it for its own.
        return resFE_FAIL;
    }
    // The padding always adds something: 10 bytes of plain text become 16, and 17 with the mark;
    // 16 bytes become 24, and 25 with the mark.
    return rblobOutput.Resize(uStart + nUpdated + nFinal);
}

} // namespace

JxResult CCryptoHelper::Encrypt(CTransferConfiguration::EEncryptionAlgo eAlgo, const CString& rstrKey,
                                const CBlob& rblobPlain, CBlob& rblobCipher)
{
    // The output is emptied first, so it must not be the same object as the input.
    rblobCipher.EraseAll();
    const auto pstAlgorithm = std::ranges::find(ms_astALGORITHMS, eAlgo, &SAlgorithm::m_eAlgo);
    // Without a known algorithm, or without content, the copy goes out as it is and carries no
    // mark.
    if (pstAlgorithm == std::end(ms_astALGORITHMS) || rblobPlain.IsEmpty())
    {
        rblobCipher = rblobPlain;
        return resS_OK;
    }
    CBlob blobKey;
    const JxResult res = DeriveKey(*pstAlgorithm, rstrKey, blobKey);
    if (JxFailed(res))
    {
        return res;
    }
    rblobCipher.Append(&pstAlgorithm->m_uMark, 1);
    return RunCipher(*pstAlgorithm, true, blobKey, rblobPlain.Span(), rblobCipher);
}

JxResult CCryptoHelper::Decrypt(const CString& rstrKey, const uint8_t* puData, unsigned uSize, CBlob& rblobPlain)
{
    rblobPlain.EraseAll();
    if (uSize == 0)
    {
        return resS_OK;
    }
    const auto pstAlgorithm = std::ranges::find(ms_astALGORITHMS, puData[0], &SAlgorithm::m_uMark);
    if (pstAlgorithm == std::end(ms_astALGORITHMS))
    {
        // No mark: a plain file. If a key is configured an enciphered one was expected, and the
        // plain one is refused.
        return rstrKey.IsEmpty() ? rblobPlain.Append(puData, uSize) : resFE_FAIL;
    }
    CBlob blobKey;
    JxResult res = DeriveKey(*pstAlgorithm, rstrKey, blobKey);
    if (JxSucceeded(res))
    {
        // The mark is not part of the cipher's input. A file of the mark alone fails, since even
        // an empty text has one block of padding.
        res = RunCipher(*pstAlgorithm, false, blobKey, {puData + 1, uSize - 1}, rblobPlain);
    }
    return res;
}

} // namespace JxTech
