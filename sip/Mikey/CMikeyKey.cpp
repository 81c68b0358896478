/*
 * Packs keys into the data that a message carries, reads them back, and describes a key by its
 * types and sizes without printing its value. Generate and Parse mirror each other: a byte that
 * says whether another key follows, a byte with both types, the key, then the salt, SPI or
 * interval that the types call for. The fields have lengths but no tags, so a change to the order
 * in one method needs the same change in the other.
 */
#include "Mikey/CMikeyKey.h"

#include "Cap/ByteCursor.h"
#include "Mikey/CMikeyText.h"
#include "Mikey/MikeyResults.h"

#include <algorithm>

namespace JxTech
{

namespace
{

// The byte in front of a key: whether another one follows.
constexpr uint8_t uPT_LAST = 0;
constexpr uint8_t uPT_KEY_DATA = 20;

constexpr std::pair<CMikeyKey::EKeyType, const char*> aKEY_TYPE_NAMES[] = {
    {CMikeyKey::eTGK, "eTGK"},
    {CMikeyKey::eTGK_SALT, "eTGK_SALT"},
    {CMikeyKey::eTEK, "eTEK"},
    {CMikeyKey::eTEK_SALT, "eTEK_SALT"},
    {CMikeyKey::eAUTHENTICATION, "eAUTHENTICATION"},
    {CMikeyKey::eENCRYPTION, "eENCRYPTION"},
    {CMikeyKey::eSALTING, "eSALTING"}};

} // namespace

JxResult CMikeyKey::Generate(std::span<const CMikeyKey> keys, CBlob& rblobKeyData)
{
    CByteWriter writer(rblobKeyData);
    for (const CMikeyKey& rKey : keys)
    {
        // Compares addresses, not contents, so two equal keys in a row do not end the chain early.
        writer.Write(&rKey == &keys.back() ? uPT_LAST : uPT_KEY_DATA);
        // The key type takes the high four bits, the validity type the low four: eTEK_SALT with
        // eKVT_SPI gives 3 << 4 | 1 = 0x31. The types that a session derives are too big for this.
        writer.Write(static_cast<uint8_t>(rKey.m_eKeyType << 4 | rKey.m_eKeyValidityType));
        writer.WriteBlob<uint16_t>(rKey.m_blobKey);
        if (rKey.HasSalt())
        {
            writer.WriteBlob<uint16_t>(rKey.m_blobSalt);
        }
        if (rKey.m_eKeyValidityType == eKVT_SPI)
        {
            writer.WriteBlob<uint8_t>(rKey.m_blobSpi);
        }
        else if (rKey.m_eKeyValidityType == eKVT_INTERVAL)
        {
            writer.WriteBlob<uint8_t>(rKey.m_blobValidFrom);
            writer.WriteBlob<uint8_t>(rKey.m_blobValidTo);
        }
    }
    return writer.HasFailed() ? resFE_INVALID_ARGUMENT : resS_OK;
}

// Appends to rvecKeys without clearing it, and keys read before a failure stay in it. Empty data
// succeeds and adds no key.
JxResult CMikeyKey::Parse(std::span<const uint8_t> keyData, std::vector<CMikeyKey>& rvecKeys)
{
    CByteReader reader(keyData);
    bool bLast = false;
    while (!bLast && reader.GetRemaining() != 0)
    {
        bLast = reader.Read() == uPT_LAST;
        const uint8_t uTypes = reader.Read();
        const uint8_t uKeyType = uTypes >> 4;
        const uint8_t uKeyValidityType = uTypes & 0x0F;
        // Keeps the casts below within the enums, and the validity type within the three names
        // that DumpToString indexes without a check.
        if (uKeyType > eTEK_SALT || uKeyValidityType > eKVT_INTERVAL)
        {
            JxTrace2(nullptr, g_stMikey, "CMikeyKey(static)::Parse-unknown key type %u or key validity type %u",
                     uKeyType, uKeyValidityType);
            return resFE_FAIL;
        }

        CMikeyKey& rKey = rvecKeys.emplace_back();
        rKey.m_eKeyType = static_cast<EKeyType>(uKeyType);
        rKey.m_eKeyValidityType = static_cast<EKeyValidityType>(uKeyValidityType);
        rKey.m_blobKey = reader.ReadBlob<uint16_t>();
        if (rKey.HasSalt())
        {
            rKey.m_blobSalt = reader.ReadBlob<uint16_t>();
        }
        if (rKey.m_eKeyValidityType == eKVT_SPI)
        {
            rKey.m_blobSpi = reader.ReadBlob<uint8_t>();
        }
        else if (rKey.m_eKeyValidityType == eKVT_INTERVAL)
        {
            rKey.m_blobValidFrom = reader.ReadBlob<uint8_t>();
            rKey.m_blobValidTo = reader.ReadBlob<uint8_t>();
        }
    }
    // One check covers the reads of all keys, so the last key in rvecKeys may be incomplete when
    // this fails.
    if (reader.HasFailed())
    {
        JxTrace2(nullptr, g_stMikey, "CMikeyKey(static)::Parse-a key is longer than the key data");
        return resFE_MIKEY_UNSPECIFIED_ERROR;
    }
    return resS_OK;
}

void CMikeyKey::DumpToString(CString& rstrText, bool bIndent) const
{
    constexpr const char* apszVALIDITY_TYPES[] = {"eKVT_NULL", "eKVT_SPI", "eKVT_INTERVAL"};

    // Searched and not indexed, because the derived types start at 0xFFFF.
    const auto it = std::ranges::find(aKEY_TYPE_NAMES, m_eKeyType, &std::pair<EKeyType, const char*>::first);
    CMikeyText text(rstrText, "IMikeyKey", this, bIndent);
    text.Add("Key type = %s (%u)\n", it == std::end(aKEY_TYPE_NAMES) ? "Unknown key type" : it->second, m_eKeyType);
    text.Add("Key validity type = %s (%u)\n", apszVALIDITY_TYPES[m_eKeyValidityType], m_eKeyValidityType);
    // For a type with salt the size of the salt is given, not that of the key.
    if (HasSalt() || m_eKeyType == eSALTING)
    {
        text.Add("GetSalt:Data size = %u\n", m_blobSalt.GetSize());
    }
    else
    {
        text.Add("GetKey:Data size = %u\n", m_blobKey.GetSize());
    }
    if (m_eKeyValidityType == eKVT_SPI)
    {
        text.AddBytes("GetSpi:Data", m_blobSpi);
    }
    else if (m_eKeyValidityType == eKVT_INTERVAL)
    {
        text.AddBytes("GetInterval:from", m_blobValidFrom);
        text.AddBytes("GetInterval:to", m_blobValidTo);
    }
}

} // namespace JxTech
