/*
 * Reads, changes and prints a list of parameters that stays in its encoded form: type, length and
 * value bytes, one record after another. ParseParameters() admits only lists whose lengths add up,
 * and ForEachParameter(), on which lookup, change and dump are built, relies on that and walks the
 * bytes without checks. Whether a value makes sense is decided later, in GetParameter(), by the
 * table astFORMS.
 */
#include "Mikey/CMikeySecurityPolicy.h"

#include "Cap/ByteCursor.h"
#include "Mikey/CMikeyMessage.h"
#include "Mikey/CMikeyText.h"

#include <array>

namespace JxTech
{

namespace
{

using CPolicy = CMikeySecurityPolicy;
using CValueNames = std::array<const char*, 3>; // All null when the values have none.

// Where the first name is set there must be m_uMax + 1 of them, since a value up to m_uMax serves
// as their index.
struct SParameterForm
{
    uint8_t m_uSize; // In bytes: 1 or 4.
    uint32_t m_uMax;
    const char* m_pszLabel;
    CValueNames m_apszNames{};
};

// By parameter type.
constexpr SParameterForm astFORMS[] = {
    {1, CPolicy::eEA_AES_F8, "Encryption algorithm, Encrypt=", {"NULL", "AES-CM", "AES-F8"}},
    {4, 0xFFFFFFFF, "Session Encr. key length"},
    {1, CPolicy::eAA_HMAC_SHA_1, "Authentication algorithm=", {"NULL", "HMAC-SHA-1"}},
    {4, 0xFFFFFFFF, "Session Auth. key length"},
    {4, 0xFFFFFFFF, "Session Salt key length"},
    {1, 0, "SRTP Pseudo Random Function=", {"AES-CM"}},
    {1, 0xFF, "Key derivation rate"},
    {1, 1, "SRTP encryption off/on=", {"OFF", "ON"}},
    {1, 1, "SRTCP encryption off/on=", {"OFF", "ON"}},
    {1, 0, "sender's FEC order=", {"FEC-SRTP"}},
    {1, 1, "SRTP authentication off/on=", {"OFF", "ON"}},
    {4, 0xFFFFFFFF, "Authentication tag length"},
    {4, 0xFFFFFFFF, "SRTP prefix length"},
};
// The table is indexed by type, so a new type needs its row in the same place. This checks the
// number of rows, not their order.
static_assert(std::size(astFORMS) == CPolicy::eNUMBER_OF_PARAMETER_TYPES);

// One of the list, as it describes itself.
struct SParameter
{
    void DumpToString(CString& rstrText, bool bIndent) const
    {
        constexpr SParameterForm stUNKNOWN = {0, 0, "Unknown"};

        const SParameterForm& rstForm = m_uType < std::size(astFORMS) ? astFORMS[m_uType] : stUNKNOWN;
        const char* pszValue = "";
        // An empty value has no first byte to look up. Types from 13 on come with stUNKNOWN, which
        // has no names.
        if (rstForm.m_apszNames[0] != nullptr && !m_value.empty())
        {
            pszValue = m_value[0] <= rstForm.m_uMax ? rstForm.m_apszNames[m_value[0]] : "Unknown";
        }
        CMikeyText text(rstrText, "IMikeySecurityPolicyParameter", this, bIndent);
        text.Add("Type = %u, %s%s\n", m_uType, rstForm.m_pszLabel, pszValue);
        text.AddBytes("Value:Data", CBlob(m_value.data(), static_cast<unsigned>(m_value.size())));
    }

    uint8_t m_uType;
    // Points into the policy's own bytes, so it must not outlive them.
    std::span<const uint8_t> m_value;
};

// What the parameters mean for SRTP.
struct SSrtpValue
{
    CPolicy::EParameterType m_eType;
    const char* m_pszName;
    CValueNames m_apszNames{};
};
constexpr SSrtpValue astSRTP_VALUES[] = {
    {CPolicy::eAUTHENTICATION_ALGORITHM, "Authentication Algorithm", {"eAA_NULL (0)", "eAA_HMAC_SHA_1 (1)"}},
    {CPolicy::eAUTHENTICATION_KEY_SIZE, "Authentication Key Size"},
    {CPolicy::eAUTHENTICATION_SALT_SIZE, "Authentication Salt Size"},
    {CPolicy::eAUTHENTICATION_TAG_SIZE, "Authentication Tag Size"},
    {CPolicy::eENCRYPTION_ALGORITHM, "Encryption Algorithm", {"eEA_NULL (0)", "eEA_AES_CM (1)", "eEA_AES_F8 (2)"}},
    {CPolicy::eENCRYPTION_KEY_SIZE, "Encrytion Key Size"},
    {CPolicy::eFEC_ORDER, "FEC order", {"eFO_FEC_SRTP (0)"}},
    {CPolicy::eKEY_DERIVATION_RATE, "Key Derivation Rate"},
    {CPolicy::ePSEUDO_RANDOM_FUNCTION, "Pseudo Random Function", {"ePRF_AES_CM (0)"}},
    {CPolicy::eSRTCP_ENCRYPTION, "Srtcp Encryption", {"inactive.", "active."}},
    {CPolicy::eSRTP_AUTHENTICATION, "Srtp Authentication", {"inactive.", "active."}},
    {CPolicy::eSRTP_ENCRYPTION, "Srtp Encryption", {"inactive.", "active."}},
    {CPolicy::eSRTP_PREFIX_SIZE, "Srtp Prefix Size"},
};

} // namespace

JxResult CMikeySecurityPolicy::GetParameter(EParameterType eType, uint32_t& ruValue) const
{
    bool bFound = false;
    std::span<const uint8_t> value;
    // Only a failure would end the walk early, so bFound keeps a second parameter of the type from
    // replacing the first.
    ForEachParameter([&](uint8_t uType, std::span<const uint8_t> bytes) {
        if (!bFound && uType == eType)
        {
            bFound = true;
            value = bytes;
        }
        return resS_OK;
    });
    if (!bFound)
    {
        return resS_NOT_FOUND;
    }

    uint32_t uValue = 0;
    const SParameterForm& rstForm = astFORMS[eType];
    // ruValue is written only after both checks. An encryption algorithm of 3 is readable but
    // above the maximum of 2, so it fails here, as does an empty value.
    if (const JxResult res = ReadValue(value, uValue); JxFailed(res) || uValue > rstForm.m_uMax)
    {
        JxTrace2(nullptr, g_stMikey, "CMikeySecurityPolicy(%p)::GetParameter-parameter %u has an invalid value", this,
                 eType);
        return resFE_FAIL;
    }
    ruValue = uValue;
    return resS_OK;
}

// Reads the highest byte first. The 64 bits have room for one byte beyond the limit, so the test
// after each byte comes before anything is lost: 00 00 00 00 80 is 128, while 01 00 00 00 00 fails
// at its fifth byte. Empty input fails with ruValue set to 0; a number too large leaves it alone.
JxResult CMikeySecurityPolicy::ReadValue(std::span<const uint8_t> bytes, uint32_t& ruValue)
{
    uint64_t uValue = 0;
    for (const uint8_t uByte : bytes)
    {
        uValue = uValue << 8 | uByte;
        if (uValue > 0xFFFFFFFF)
        {
            return resFE_INVALID_ARGUMENT;
        }
    }
    ruValue = static_cast<uint32_t>(uValue);
    return bytes.empty() ? resFE_INVALID_ARGUMENT : resS_OK;
}

// Builds the list anew: the first parameter of the type is replaced where it stands, the others
// are copied as they are, and a type not yet there goes to the end. The places matter because
// Match() compares the order too. For types of one byte only the low 8 bits of uValue are written.
void CMikeySecurityPolicy::SetParameter(EParameterType eType, uint32_t uValue)
{
    CBlob blobParameters;
    CByteWriter writer(blobParameters);
    const auto WriteParameter = [&] {
        writer.Write<uint8_t>(eType);
        writer.Write(astFORMS[eType].m_uSize);
        if (astFORMS[eType].m_uSize == 1)
        {
            writer.Write(static_cast<uint8_t>(uValue));
        }
        else
        {
            writer.Write(uValue);
        }
    };

    bool bWritten = false;
    ForEachParameter([&](uint8_t uType, std::span<const uint8_t> bytes) {
        if (uType == eType && !bWritten)
        {
            bWritten = true;
            WriteParameter();
            return resS_OK;
        }
        // The span starts behind type and length, so going back by uHEADER_SIZE copies the whole
        // record.
        return blobParameters.Append(bytes.data() - uHEADER_SIZE, static_cast<unsigned>(bytes.size() + uHEADER_SIZE));
    });
    if (!bWritten)
    {
        WriteParameter();
    }
    // Not before the walk is over, since its spans point into the old list.
    m_blobParameters = std::move(blobParameters);
}

JxResult CMikeySecurityPolicy::ParseParameters(std::span<const uint8_t> parameters)
{
    // A refused list thus leaves the policy without parameters rather than with its former ones.
    m_blobParameters.EraseAll();
    CByteReader reader(parameters);
    while (reader.GetRemaining() != 0)
    {
        // The type, then the length, which says how many value bytes to skip. 00 01 01 passes; 00
        // 04 01 fails, as one byte is left where four are announced.
        reader.Read();
        reader.ReadBytes(reader.Read());
    }
    if (reader.HasFailed())
    {
        JxTrace2(nullptr, g_stMikey,
                 "CMikeySecurityPolicy (%p) - ::Parse() parameter length smaller than parameter size", this);
        return resFE_INVALID_ARGUMENT;
    }
    m_blobParameters = CBlob(parameters.data(), static_cast<unsigned>(parameters.size()));
    return resS_OK;
}

void CMikeySecurityPolicy::DumpToString(CString& rstrText, bool bIndent) const
{
    constexpr unsigned uHEADER_SIZE_OF_PAYLOAD = 4; // Number, protocol and length.

    std::vector<SParameter> vecParameters;
    ForEachParameter([&](uint8_t uType, std::span<const uint8_t> bytes) {
        vecParameters.push_back({uType, bytes});
        return resS_OK;
    });

    CMikeyText text(rstrText, "IMikeySecurityPolicy", this, bIndent);
    text.Add("Security Protocol = %u\n", m_uSecurityProtocol);
    text.AddPart(CMikeyMessage::ePT_SP, uHEADER_SIZE_OF_PAYLOAD + m_blobParameters.GetSize());
    text.AddObjects("Parameter", vecParameters, "No Parameters.\n");
    for (const auto& [eType, pszName, apszNames] : astSRTP_VALUES)
    {
        uint32_t uValue = 0;
        const JxResult res = GetParameter(eType, uValue);
        if (JxFailed(res))
        {
            text.Add("An error occured getting %s: error %0x\n", pszName, res);
        }
        else if (res == resS_OK && apszNames[0] != nullptr)
        {
            // The index is within the names: GetParameter() lets nothing above m_uMax through, and
            // the named rows go up to that value.
            text.Add("%s is %s\n", pszName, apszNames[uValue]);
        }
        else if (res == resS_OK)
        {
            text.Add("%s = %u\n", pszName, uValue);
        }
    }
    text.Add("Security Policy Number = %u\n", m_uNumber);
}

} // namespace JxTech
