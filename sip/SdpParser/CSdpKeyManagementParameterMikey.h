#pragma once

#include "Mikey/CMikeyCryptoSession.h"
#include "Mikey/CMikeySecurityPolicyCapabilities.h"
#include "SdpParser/CSdpFieldAttributeKeyMgmt.h"

#include <array>

namespace JxTech
{

// What an application keeps for a=key-mgmt:mikey: the two crypto sessions of a media line, what it accepts for them and
// what was agreed on.
//
// Every index is 0 or 1, and what was not set is null. Copies share the objects, so a key that one takes from a session
// is used up for all.
class CSdpKeyManagementParameterMikey final : public CSdpKeyManagementParameter
{
public:
    CSdpKeyManagementParameterMikey() : CSdpKeyManagementParameter(uKIND_MIKEY) {}
    CSdpKeyManagementParameterMikey(const CSdpKeyManagementParameterMikey&) = default;

    std::unique_ptr<CSdpKeyManagementParameter> Clone() const override
    {
        return std::make_unique<CSdpKeyManagementParameterMikey>(*this);
    }
    void Reset();

    // As the session answers. Without a session resS_OK and an empty key.
    JxResult GetTek(unsigned uIndex, unsigned uKeyLength, CMikeyKey& rTek) const;

    // The SSRC of the second session can be set before the session.
    JxResult GetSsrc(unsigned uIndex, uint32_t& ruSsrc) const;
    void SetSsrc(uint32_t uSsrc);

    // The setters refuse null. The second session takes over the SSRC that was set.
    const std::shared_ptr<CMikeyCryptoSession>& GetCryptoSession(unsigned uIndex) const
    {
        return m_apCryptoSessions[uIndex];
    }
    JxResult SetCryptoSession(unsigned uIndex, std::shared_ptr<CMikeyCryptoSession> pSession);
    const std::shared_ptr<CMikeySecurityPolicyCapabilities>& GetSecurityPolicyCapabilities(unsigned uIndex) const
    {
        return m_apCapabilities[uIndex];
    }
    JxResult SetSecurityPolicyCapabilities(unsigned uIndex,
                                           std::shared_ptr<CMikeySecurityPolicyCapabilities> pCapabilities);
    const std::shared_ptr<CMikeySecurityPolicy>& GetSecurityPolicy(unsigned uIndex) const
    {
        return m_apPolicies[uIndex];
    }
    void SetSecurityPolicy(unsigned uIndex, const CMikeySecurityPolicy& rPolicy); // Keeps a copy.

private:
    template <typename T>
    using CBoth = std::array<std::shared_ptr<T>, 2>;

    bool HasContentOf(const CSdpKeyManagementParameter& rOther) const override;

    CBoth<CMikeyCryptoSession> m_apCryptoSessions;
    CBoth<CMikeySecurityPolicyCapabilities> m_apCapabilities;
    CBoth<CMikeySecurityPolicy> m_apPolicies;
    uint32_t m_uSsrc = 0; // Of the second session.
};

} // namespace JxTech
