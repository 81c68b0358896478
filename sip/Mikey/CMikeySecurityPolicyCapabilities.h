#pragma once

#include "Mikey/CMikeySecurityPolicy.h"

#include <vector>

namespace JxTech
{

// Which values this side accepts for the parameters of a security policy.
class CMikeySecurityPolicyCapabilities
{
public:
    struct SParameterTypeCapabilities
    {
        bool Contains(uint8_t uType, uint32_t uMin, uint32_t uMax) const
        {
            return uType == m_uType && m_uMin <= uMin && uMax <= m_uMax;
        }

        uint8_t m_uType;
        uint32_t m_uMin;
        uint32_t m_uMax;
    };

    // The security protocol whose policies are accepted.
    unsigned GetProtocol() const { return m_uProtocol; }
    void SetProtocol(unsigned uProtocol) { m_uProtocol = uProtocol; }

    // Several ranges may stand for one type. One that lies within another of them adds nothing.
    JxResult AddParameter(CMikeySecurityPolicy::EParameterType eType, uint32_t uMin, uint32_t uMax);
    JxResult AddParameter(CMikeySecurityPolicy::EParameterType eType, uint32_t uValue)
    {
        return AddParameter(eType, uValue, uValue);
    }

    // What was added for the type, in that order: the ranges, or only the highest value of each, which is all there is
    // to an algorithm or a switch.
    std::vector<SParameterTypeCapabilities> GetParameter(CMikeySecurityPolicy::EParameterType eType) const;
    std::vector<uint32_t> GetValues(CMikeySecurityPolicy::EParameterType eType) const;

    // resFE_MIKEY_INVALID_SP for another protocol, resFE_MIKEY_INVALID_SPPAR for a value that is not accepted.
    // What the policy does not mention is accepted.
    JxResult IsSupportedSecurityPolicy(const CMikeySecurityPolicy& rPolicy) const;

    // The highest accepted value of every parameter. resFE_INVALID_STATE when the protocol is not SRTP.
    JxResult GenerateSupportedSecurityPolicy(CMikeySecurityPolicy& rPolicy) const;

private:
    unsigned m_uProtocol = CMikeySecurityPolicy::eSP_SRTP;
    std::vector<SParameterTypeCapabilities> m_vecCapabilities;
};

} // namespace JxTech
