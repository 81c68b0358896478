#pragma once

#include "Cap/CBlob.h"

#include <span>
#include <vector>

namespace JxTech
{

class CString;

// A key of a crypto session bundle, or the one that a crypto session derived from it.
class CMikeyKey
{
public:
    // A TEK encrypts; from a TGK each crypto session derives its own TEK.
    enum EKeyType : uint32_t
    {
        eTGK = 0,
        eTGK_SALT = 1,
        eTEK = 2,
        eTEK_SALT = 3,
        // What a session derives for a protocol that wants its keys one by one. They never travel.
        eAUTHENTICATION = 0xFFFF,
        eENCRYPTION = 0x10000,
        eSALTING = 0x10001
    };
    enum EKeyValidityType : uint8_t
    {
        eKVT_NULL = 0,
        eKVT_SPI = 1,
        eKVT_INTERVAL = 2
    };

    bool HasSalt() const { return m_eKeyType == eTGK_SALT || m_eKeyType == eTEK_SALT; }
    bool IsTek() const { return m_eKeyType == eTEK || m_eKeyType == eTEK_SALT; }

    static bool IsTgkOrTek(EKeyType eType) { return eType <= eTEK_SALT; }

    bool operator==(const CMikeyKey&) const = default;

    void DumpToString(CString& rstrText, bool bIndent) const; // Without the key.

    // The keys in the form in which a message carries them, not yet encrypted.
    static JxResult Generate(std::span<const CMikeyKey> keys, CBlob& rblobKeyData);
    static JxResult Parse(std::span<const uint8_t> keyData, std::vector<CMikeyKey>& rvecKeys);

    EKeyType m_eKeyType = eTGK;
    EKeyValidityType m_eKeyValidityType = eKVT_NULL;
    CBlob m_blobKey;
    CBlob m_blobSalt;
    CBlob m_blobSpi;       // eKVT_SPI.
    CBlob m_blobValidFrom; // eKVT_INTERVAL.
    CBlob m_blobValidTo;
};

} // namespace JxTech
