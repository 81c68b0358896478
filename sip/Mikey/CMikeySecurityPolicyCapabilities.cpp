#include "Mikey/CMikeySecurityPolicyCapabilities.h"

#include "Mikey/MikeyResults.h"

#include <algorithm>

namespace JxTech
{

JxResult CMikeySecurityPolicyCapabilities::AddParameter(CMikeySecurityPolicy::EParameterType eType, uint32_t uMin,
                                                        uint32_t uMax)
{
    if (uMax < uMin)
    {
        JxTrace2(nullptr, g_stMikey, "CMikeySecurityPolicyCapabilities(%p)::AddParameter-invalid capability", this);
        return resFE_INVALID_ARGUMENT;
    }
    m_vecCapabilities.push_back({eType, uMin, uMax});
    return resS_OK;
}

JxResult CMikeySecurityPolicyCapabilities::IsSupportedSecurityPolicy(const CMikeySecurityPolicy& rPolicy) const
{
    if (rPolicy.m_uSecurityProtocol != CMikeySecurityPolicy::uSRTP)
    {
        JxTrace2(nullptr, g_stMikey,
                 "CMikeySecurityPolicyCapabilities (%p) - ::IsSupportedSecurityPolicy() invalid security protocol",
                 this);
        return resFE_MIKEY_INVALID_SP;
    }
    return rPolicy.ForEachParameter([this](uint8_t uType, std::span<const uint8_t> bytes) {
        uint32_t uValue = 0;
        const bool bReadable = JxSucceeded(CMikeySecurityPolicy::ReadValue(bytes, uValue));
        const auto Accepts = [=](const SParameterTypeCapabilities& rst) {
            return rst.m_uType == uType && rst.m_uMin <= uValue && uValue <= rst.m_uMax;
        };
        if (!bReadable || std::none_of(m_vecCapabilities.begin(), m_vecCapabilities.end(), Accepts))
        {
            JxTrace2(nullptr, g_stMikey,
                     "CMikeySecurityPolicyCapabilities (%p) - ::Validate() Capability to validate not found: parameter "
                     "%u with the value %u",
                     this, uType, uValue);
            return resFE_MIKEY_INVALID_SPPAR;
        }
        return resS_OK;
    });
}

CMikeySecurityPolicy CMikeySecurityPolicyCapabilities::GenerateSupportedSecurityPolicy() const
{
    using CPolicy = CMikeySecurityPolicy;

    // The order in which the policy lists them; both sides compare policies by it.
    constexpr CPolicy::EParameterType aeORDER[] = {CPolicy::eAUTHENTICATION_ALGORITHM,
                                                   CPolicy::eAUTHENTICATION_KEY_SIZE,
                                                   CPolicy::eAUTHENTICATION_SALT_SIZE,
                                                   CPolicy::eAUTHENTICATION_TAG_SIZE,
                                                   CPolicy::eENCRYPTION_ALGORITHM,
                                                   CPolicy::eENCRYPTION_KEY_SIZE,
                                                   CPolicy::eFEC_ORDER,
                                                   CPolicy::eKEY_DERIVATION_RATE,
                                                   CPolicy::ePSEUDO_RANDOM_FUNCTION,
                                                   CPolicy::eSRTCP_ENCRYPTION,
                                                   CPolicy::eSRTP_AUTHENTICATION,
                                                   CPolicy::eSRTP_ENCRYPTION,
                                                   CPolicy::eSRTP_PREFIX_SIZE};

    CMikeySecurityPolicy policy;
    for (const CPolicy::EParameterType eType : aeORDER)
    {
        bool bFound = false;
        uint32_t uHighest = 0;
        for (const SParameterTypeCapabilities& rstCapability : m_vecCapabilities)
        {
            if (rstCapability.m_uType == eType)
            {
                bFound = true;
                uHighest = std::max(uHighest, rstCapability.m_uMax);
            }
        }
        if (bFound)
        {
            policy.SetParameter(eType, uHighest);
        }
    }
    return policy;
}

} // namespace JxTech
