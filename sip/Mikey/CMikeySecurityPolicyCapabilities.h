#pragma once

#include "Mikey/CMikeySecurityPolicy.h"

#include <vector>

namespace JxTech
{

// Which values this side accepts for the parameters of a security policy.
class CMikeySecurityPolicyCapabilities
{
public:
    // Several ranges may stand for one type.
    JxResult AddParameter(CMikeySecurityPolicy::EParameterType eType, uint32_t uMin, uint32_t uMax);
    JxResult AddParameter(CMikeySecurityPolicy::EParameterType eType, uint32_t uValue)
    {
        return AddParameter(eType, uValue, uValue);
    }

    // resFE_MIKEY_INVALID_SP for another protocol, resFE_MIKEY_INVALID_SPPAR for a value that is not accepted.
    // What the policy does not mention is accepted.
    JxResult IsSupportedSecurityPolicy(const CMikeySecurityPolicy& rPolicy) const;

    // The highest accepted value of every parameter.
    CMikeySecurityPolicy GenerateSupportedSecurityPolicy() const;

private:
    struct SParameterTypeCapabilities
    {
        uint8_t m_uType;
        uint32_t m_uMin;
        uint32_t m_uMax;
    };

    std::vector<SParameterTypeCapabilities> m_vecCapabilities;
};

} // namespace JxTech
