/*
 * Encrypts and decrypts with AES through OpenSSL, in pieces of any length. Begin settles action,
 * mode, key and IV, taking defaults for what is not given, Update turns out whole blocks and keeps
 * the rest in m_auPartial, and End deals with that rest. The key last set up is remembered, so
 * that a new Begin with the same key, mode and action only sets the IV. The forms with CBlob call
 * those with pointers.
 */
#include "Crypto/CAes.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Crypto/CCrypto.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <openssl/crypto.h>
#include <openssl/evp.h>

namespace JxTech
{

namespace
{

constexpr CCipher::EMode ms_aeMODES[] = {CCipher::eMODE_CBC, CCipher::eMODE_CFB, CCipher::eMODE_ECB, CCipher::eMODE_OFB,
                                         CCipher::eMODE_CTR};

// All forms of the cipher, looked up once: that takes longer than to encrypt a packet.
class CMethods
{
public:
    CMethods()
    {
        static constexpr const char* apszMODES[uMODES] = {"CBC", "CFB", "CTR", "ECB", "OFB"}; // In the order of EMode.
        for (unsigned uMode = 0; uMode < uMODES; ++uMode)
        {
            for (unsigned uKey = 0; uKey < uKEYS; ++uKey)
            {
                char szName[16];
                std::snprintf(szName, sizeof(szName), "AES-%u-%s", 128 + 64 * uKey, apszMODES[uMode]);
                // The key lengths are 128, 192 and 256 bits. A form that OpenSSL does not offer
                // stays null, and Begin refuses it.
                m_apMethods[uMode][uKey] = EVP_CIPHER_fetch(nullptr, szName, nullptr);
            }
        }
    }

    // Null for a key of another size.
    const EVP_CIPHER* Find(CCipher::EMode eMode, unsigned uKeySize) const
    {
        const bool bKnown = eMode < uMODES && (uKeySize == 16 || uKeySize == 24 || uKeySize == 32);
        // 16, 24 and 32 bytes become index 0, 1 and 2.
        return bKnown ? m_apMethods[eMode][uKeySize / 8 - 2] : nullptr;
    }

private:
    static constexpr unsigned uMODES = 5;
    static constexpr unsigned uKEYS = 3;

    const EVP_CIPHER* m_apMethods[uMODES][uKEYS];
};

JxResult Refuse(const CAes* pThis, const char* pszText, JxResult res)
{
    return RefuseCrypto(g_stFrameworkCrypto, pThis, "CAesTavikFw", pszText, res);
}

} // namespace

bool CAes::SKey::Is(const uint8_t* puKey, unsigned uSize) const
{
    return uSize == m_uSize && std::memcmp(puKey, m_auBytes, uSize) == 0;
}

void CAes::SKey::Set(const uint8_t* puKey, unsigned uSize)
{
    // The size is not checked here: SetDefaultKey limits it, and Begin stores a key only after a
    // method was found for its size.
    std::copy_n(puKey, uSize, m_auBytes);
    m_uSize = uSize;
}

CAes::CAes() : m_pContext(EVP_CIPHER_CTX_new()) {}

CAes::~CAes()
{
    EVP_CIPHER_CTX_free(m_pContext);
    // OPENSSL_cleanse is not optimized away, as a memset on memory about to die may be.
    OPENSSL_cleanse(&m_stDefaultKey, sizeof(m_stDefaultKey));
    OPENSSL_cleanse(&m_stScheduledKey, sizeof(m_stScheduledKey));
}

std::span<const CCipher::EMode> CAes::GetSupportedModes() const
{
    return ms_aeMODES;
}

JxResult CAes::SetDefaultKey(const uint8_t* puKey, unsigned uSize)
{
    // Null with size 0 is allowed and removes the default key. Other sizes that AES does not know,
    // such as 5, are noticed only in Begin.
    if (uSize > uMAX_KEY_SIZE || (puKey == nullptr && uSize != 0))
    {
        return Refuse(this, "SetDefaultKey-Invalid argument.", resFE_INVALID_ARGUMENT);
    }
    m_stDefaultKey.Set(puKey, uSize);
    return resS_OK;
}

JxResult CAes::SetDefaultIV(const uint8_t* puIv, unsigned uSize)
{
    if (puIv == nullptr || uSize != uBLOCK_SIZE)
    {
        return Refuse(this, "SetDefaultIV-Invalid argument.", resFE_INVALID_ARGUMENT);
    }
    std::copy_n(puIv, uBLOCK_SIZE, m_auDefaultIv);
    return resS_OK;
}

JxResult CAes::Begin(EAction eAction, EMode eMode, const uint8_t* puKey, unsigned uKeySize, const uint8_t* puIv,
                     unsigned uIvSize)
{
    // Whatever fails below, the run before is over and its leftover bytes cannot get into the next
    // one.
    m_bRunning = false;
    m_uPartialSize = 0;

    eAction = eAction == eACTION_DEFAULT ? m_eDefaultAction : eAction;
    eMode = eMode == eMODE_DEFAULT ? m_eDefaultMode : eMode;
    if (puKey == nullptr)
    {
        puKey = m_stDefaultKey.m_auBytes;
        uKeySize = m_stDefaultKey.m_uSize;
    }
    if (puIv == nullptr)
    {
        puIv = m_auDefaultIv;
        uIvSize = uBLOCK_SIZE;
    }
    if (eAction == eACTION_DEFAULT || eMode == eMODE_DEFAULT || uKeySize == 0)
    {
        return Refuse(this, "Begin-Invalid state.", resFE_FAIL);
    }
    if (uIvSize != uBLOCK_SIZE)
    {
        return Refuse(this, "Begin-Invalid argument.", resFE_INVALID_ARGUMENT);
    }

    if (eAction == m_eAction && eMode == m_eMode && m_stScheduledKey.Is(puKey, uKeySize))
    {
        // The context keeps its method, key and direction (-1) and only takes the IV. It cannot be
        // null, as a key is remembered only after it was set up.
        m_bRunning = EVP_CipherInit_ex2(m_pContext, nullptr, nullptr, puIv, -1, nullptr) == 1;
    }
    else
    {
        static const CMethods methods;
        const EVP_CIPHER* const pMethod = methods.Find(eMode, uKeySize);
        // Forgets the old key before the context is touched, so after a failure no later Begin
        // takes the short way. 0 also tells the code below to store the new key.
        m_stScheduledKey.m_uSize = 0;
        // Padding is off, so OpenSSL neither adds nor holds back a whole block and the output is
        // as long as the input.
        m_bRunning = m_pContext != nullptr && pMethod != nullptr &&
                     EVP_CipherInit_ex2(m_pContext, pMethod, puKey, puIv, eAction == eACTION_ENCRYPT, nullptr) == 1 &&
                     EVP_CIPHER_CTX_set_padding(m_pContext, 0) == 1;
    }
    if (!m_bRunning)
    {
        return Refuse(this,
                      eAction == eACTION_ENCRYPT ? "Begin-Error setting encryption key."
                                                 : "Begin-Error setting decryption key.",
                      resFE_FAIL);
    }
    if (m_stScheduledKey.m_uSize == 0)
    {
        m_stScheduledKey.Set(puKey, uKeySize);
        m_eAction = eAction;
        m_eMode = eMode;
    }
    return resS_OK;
}

// Expects whole blocks, or any length in the modes that work as a stream. In a block mode OpenSSL
// would hold back an incomplete block, and the count written, being smaller, is reported as a
// failure.
JxResult CAes::Run(const uint8_t* puIn, unsigned uSize, uint8_t* puOut)
{
    int nWritten = 0;
    return EVP_CipherUpdate(m_pContext, puOut, &nWritten, puIn, static_cast<int>(uSize)) == 1 &&
                   static_cast<unsigned>(nWritten) == uSize
               ? resS_OK
               : Refuse(this, "Run-Failure.", resFE_FAIL);
}

// With 10 bytes kept and 30 given, 6 complete the first block, 16 of the other 24 follow and 8 are
// kept: 32 bytes come out. The output can exceed the input by up to 15 bytes, so puOut needs room
// for that.
JxResult CAes::Update(const uint8_t* puIn, unsigned uInSize, uint8_t* puOut, unsigned* puOutSize)
{
    if (puIn == nullptr || puOut == nullptr || puOutSize == nullptr || uInSize > INT32_MAX)
    {
        return Refuse(this, "Update-Invalid argument.", resFE_INVALID_ARGUMENT);
    }
    *puOutSize = 0;
    if (!m_bRunning)
    {
        return Refuse(this, "Update-Invalid state.", resFE_INVALID_STATE);
    }

    if (m_uPartialSize != 0)
    {
        const unsigned uTaken = std::min(uBLOCK_SIZE - m_uPartialSize, uInSize);
        std::copy_n(puIn, uTaken, m_auPartial + m_uPartialSize);
        m_uPartialSize += uTaken;
        puIn += uTaken;
        uInSize -= uTaken;
        if (m_uPartialSize < uBLOCK_SIZE)
        {
            return resS_OK;
        }
        m_uPartialSize = 0;
        const JxResult res = Run(m_auPartial, uBLOCK_SIZE, puOut);
        if (JxFailed(res))
        {
            return res;
        }
        *puOutSize = uBLOCK_SIZE;
    }

    const unsigned uWhole = uInSize - uInSize % uBLOCK_SIZE;
    m_uPartialSize = uInSize - uWhole;
    std::copy_n(puIn + uWhole, m_uPartialSize, m_auPartial);
    if (uWhole != 0)
    {
        const JxResult res = Run(puIn, uWhole, puOut + *puOutSize);
        if (JxFailed(res))
        {
            return res;
        }
        *puOutSize += uWhole;
    }
    return resS_OK;
}

JxResult CAes::End(uint8_t* puOut, unsigned* puOutSize)
{
    if (puOut == nullptr || puOutSize == nullptr)
    {
        return Refuse(this, "End-Invalid argument.", resFE_INVALID_ARGUMENT);
    }
    *puOutSize = 0;
    if (!m_bRunning)
    {
        return Refuse(this, "End-Invalid state.", resFE_INVALID_STATE);
    }

    // From here on a new Begin is needed, whether the rest can be processed or not.
    m_bRunning = false;
    if (m_uPartialSize == 0)
    {
        return resS_OK;
    }
    // These modes take whole blocks and nothing is padded, so the caller must supply a multiple of
    // 16 bytes in total. The others turn 5 leftover bytes into 5.
    if (m_eMode == eMODE_CBC || m_eMode == eMODE_ECB)
    {
        return resFE_INVALID_STATE;
    }
    const JxResult res = Run(m_auPartial, m_uPartialSize, puOut);
    if (JxSucceeded(res))
    {
        *puOutSize = m_uPartialSize;
    }
    return res;
}

JxResult CAes::Begin(EAction eAction, EMode eMode, const CBlob* pKey, const CBlob* pIv)
{
    return Begin(eAction, eMode, pKey == nullptr ? nullptr : pKey->GetFirstIndexPtr(),
                 pKey == nullptr ? 0 : pKey->GetSize(), pIv == nullptr ? nullptr : pIv->GetFirstIndexPtr(),
                 pIv == nullptr ? 0 : pIv->GetSize());
}

JxResult CAes::Update(const CBlob* pIn, CBlob* pOut, bool bAppend)
{
    // The limits keep the sum for ReserveCapacity from wrapping: it is at most twice 2147483647,
    // which is 4294967294.
    if (pIn == nullptr || pOut == nullptr || pIn->GetSize() > INT32_MAX || pOut->GetSize() > INT32_MAX - uBLOCK_SIZE)
    {
        return Refuse(this, "Update-Invalid argument.", resFE_INVALID_ARGUMENT);
    }
    const unsigned uStart = bAppend ? pOut->GetSize() : 0;
    JxResult res = pOut->ReserveCapacity(uStart + pIn->GetSize() + uBLOCK_SIZE);
    unsigned uWritten = 0;
    if (JxSucceeded(res))
    {
        res = Update(pIn->GetFirstIndexPtr(), pIn->GetSize(), pOut->GetFirstIndexPtr() + uStart, &uWritten);
    }
    // The bytes were written past uStart within the reserved capacity; Resize makes them count.
    // After a failure the size stays as it was.
    return JxFailed(res) ? res : pOut->Resize(uStart + uWritten);
}

JxResult CAes::End(CBlob* pOut, bool bAppend)
{
    uint8_t auTail[uBLOCK_SIZE];
    unsigned uSize = 0;
    // A null pOut is passed on as null, so the other End refuses it, and pOut is emptied only
    // after success.
    const JxResult res = End(pOut == nullptr ? nullptr : auTail, &uSize);
    if (JxFailed(res))
    {
        return res;
    }
    if (!bAppend)
    {
        pOut->EraseAll();
    }
    return pOut->Append(auTail, uSize);
}

} // namespace JxTech
