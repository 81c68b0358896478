/*
 * Keeps ranges of accepted values by parameter type and uses them in two directions:
 * IsSupportedSecurityPolicy() tests a given policy against them, and
 * GenerateSupportedSecurityPolicy() makes a policy from their highest values. Both look at the
 * protocol before any parameter. Ranges stay as they were added, neither merged nor sorted, so a
 * value is accepted when one of them holds it.
 */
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
    // Only a single range that covers the new one makes it superfluous. After 128 to 256, adding
    // 192 changes nothing; after 128 to 192, adding 160 to 256 puts a second range beside the
    // first.
    const auto Contains = [=](const SParameterTypeCapabilities& rst) { return rst.Contains(eType, uMin, uMax); };
    if (std::ranges::none_of(m_vecCapabilities, Contains))
    {
        m_vecCapabilities.push_back({eType, uMin, uMax});
    }
    return resS_OK;
}

auto CMikeySecurityPolicyCapabilities::GetParameter(CMikeySecurityPolicy::EParameterType eType) const
    -> std::vector<SParameterTypeCapabilities>
{
    std::vector<SParameterTypeCapabilities> vecCapabilities = m_vecCapabilities;
    std::erase_if(vecCapabilities, [=](const SParameterTypeCapabilities& rst) { return rst.m_uType != eType; });
    return vecCapabilities;
}

std::vector<uint32_t> CMikeySecurityPolicyCapabilities::GetValues(CMikeySecurityPolicy::EParameterType eType) const
{
    std::vector<uint32_t> vecuValues;
    // A value can come twice: 3 to 5 followed by 1 to 5 gives 5 and 5.
    std::ranges::transform(GetParameter(eType), std::back_inserter(vecuValues), &SParameterTypeCapabilities::m_uMax);
    return vecuValues;
}

JxResult CMikeySecurityPolicyCapabilities::IsSupportedSecurityPolicy(const CMikeySecurityPolicy& rPolicy) const
{
    if (rPolicy.m_uSecurityProtocol != m_uProtocol)
    {
        JxTrace2(nullptr, g_stMikey,
                 "CMikeySecurityPolicyCapabilities (%p) - ::IsSupportedSecurityPolicy() invalid security protocol",
                 this);
        return resFE_MIKEY_INVALID_SP;
    }
    // Ends at the first parameter that is refused and answers its code. A type for which no range
    // was added is refused as well.
    return rPolicy.ForEachParameter([this](uint8_t uType, std::span<const uint8_t> bytes) {
        uint32_t uValue = 0;
        const bool bReadable = JxSucceeded(CMikeySecurityPolicy::ReadValue(bytes, uValue));
        const auto Accepts = [=](const SParameterTypeCapabilities& rst) { return rst.Contains(uType, uValue, uValue); };
        // A number too large leaves uValue at 0, which a range might contain, so bReadable has to
        // count too.
        if (!bReadable || std::ranges::none_of(m_vecCapabilities, Accepts))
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

JxResult CMikeySecurityPolicyCapabilities::GenerateSupportedSecurityPolicy(CMikeySecurityPolicy& rPolicy) const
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

    // Tested before rPolicy is touched, so a failure leaves it as it was.
    if (m_uProtocol != CPolicy::eSP_SRTP)
    {
        JxTrace2(
            nullptr, g_stMikey,
            "CMikeySecurityPolicyCapabilities (%p) - ::GenerateSupportedSecurityPolicy() invalid security protocol",
            this);
        return resFE_INVALID_STATE;
    }
    // Parameters already there would keep their old places in SetParameter(), so the list starts
    // empty. This also sets m_uNumber back to 0.
    rPolicy = CPolicy();
    for (const CPolicy::EParameterType eType : aeORDER)
    {
        // SetParameter() appends a type that is new to the list, so the order of the loop becomes
        // that of the policy. A type without a range is left out, as max() needs at least one
        // value. With 128 and 256 added singly, 256 is set.
        if (const std::vector<uint32_t> vecuValues = GetValues(eType); !vecuValues.empty())
        {
            rPolicy.SetParameter(eType, std::ranges::max(vecuValues));
        }
    }
    return resS_OK;
}

} // namespace JxTech
