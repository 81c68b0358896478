#include "Mikey/CMikeySecurityPolicy.h"

#include "Cap/ByteCursor.h"
#include "Mikey/MikeyResults.h"

#include <array>

namespace JxTech
{

namespace
{

struct SParameterForm
{
    uint8_t m_uSize; // In bytes: 1 or 4.
    uint32_t m_uMax;
};

// By parameter type.
constexpr SParameterForm astFORMS[] = {
    {1, CMikeySecurityPolicy::eEA_AES_F8},
    {4, 0xFFFFFFFF},
    {1, CMikeySecurityPolicy::eAA_HMAC_SHA_1},
    {4, 0xFFFFFFFF},
    {4, 0xFFFFFFFF},
    {1, 0},
    {1, 0xFF},
    {1, 1},
    {1, 1},
    {1, 0},
    {1, 1},
    {4, 0xFFFFFFFF},
    {4, 0xFFFFFFFF},
};
static_assert(std::size(astFORMS) == CMikeySecurityPolicy::eNUMBER_OF_PARAMETER_TYPES);

} // namespace

JxResult CMikeySecurityPolicy::GetParameter(EParameterType eType, uint32_t& ruValue) const
{
    bool bFound = false;
    std::span<const uint8_t> value;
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
    if (const JxResult res = ReadValue(value, uValue); JxFailed(res) || uValue > rstForm.m_uMax)
    {
        JxTrace2(nullptr, g_stMikey, "CMikeySecurityPolicy(%p)::GetParameter-parameter %u has an invalid value", this,
                 eType);
        return resFE_FAIL;
    }
    ruValue = uValue;
    return resS_OK;
}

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
        return blobParameters.Append(bytes.data() - uHEADER_SIZE, static_cast<unsigned>(bytes.size() + uHEADER_SIZE));
    });
    if (!bWritten)
    {
        WriteParameter();
    }
    m_blobParameters = std::move(blobParameters);
}

JxResult CMikeySecurityPolicy::ParseParameters(std::span<const uint8_t> parameters)
{
    m_blobParameters.EraseAll();
    CByteReader reader(parameters);
    while (reader.GetRemaining() != 0)
    {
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

} // namespace JxTech
