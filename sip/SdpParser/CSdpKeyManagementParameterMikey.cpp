/*
 * Keeps the MIKEY objects of a media line in two slots and passes questions about keys and SSRCs
 * on to the session in the slot. The SSRC of slot 1 is also held here, so that it can come before
 * its session: SetSsrc and SetCryptoSession hand it over in whichever order they are called.
 * HasContentOf compares what the objects hold, not which objects they are.
 */
#include "SdpParser/CSdpKeyManagementParameterMikey.h"

namespace JxTech
{

void CSdpKeyManagementParameterMikey::Reset()
{
    m_apCryptoSessions = {};
    m_apCapabilities = {};
    m_apPolicies = {};
    m_uSsrc = 0;
}

JxResult CSdpKeyManagementParameterMikey::GetTek(unsigned uIndex, unsigned uKeyLength, CMikeyKey& rTek) const
{
    // Emptied first, so that without a session no old key stays with the caller next to resS_OK.
    rTek = {};
    return m_apCryptoSessions[uIndex] == nullptr ? resS_OK : m_apCryptoSessions[uIndex]->GetTek(uKeyLength, rTek);
}

JxResult CSdpKeyManagementParameterMikey::GetSsrc(unsigned uIndex, uint32_t& ruSsrc) const
{
    const std::shared_ptr<CMikeyCryptoSession>& rpSession = m_apCryptoSessions[uIndex];
    // A session answers for itself. Without one, slot 1 gives the stored value, and slot 0 gives 0
    // and resFE_INVALID_STATE.
    ruSsrc = rpSession != nullptr ? rpSession->GetSsrc() : uIndex == 1 ? m_uSsrc : 0;
    return rpSession != nullptr || uIndex == 1 ? resS_OK : resFE_INVALID_STATE;
}

void CSdpKeyManagementParameterMikey::SetSsrc(uint32_t uSsrc)
{
    m_uSsrc = uSsrc;
    if (m_apCryptoSessions[1] != nullptr)
    {
        m_apCryptoSessions[1]->SetSsrc(uSsrc);
    }
}

JxResult CSdpKeyManagementParameterMikey::SetCryptoSession(unsigned uIndex,
                                                           std::shared_ptr<CMikeyCryptoSession> pSession)
{
    if (pSession == nullptr)
    {
        return resFE_INVALID_ARGUMENT;
    }
    m_apCryptoSessions[uIndex] = std::move(pSession);
    if (uIndex == 1)
    {
        SetSsrc(m_uSsrc);
    }
    return resS_OK;
}

JxResult CSdpKeyManagementParameterMikey::SetSecurityPolicyCapabilities(
    unsigned uIndex, std::shared_ptr<CMikeySecurityPolicyCapabilities> pCapabilities)
{
    if (pCapabilities == nullptr)
    {
        return resFE_INVALID_ARGUMENT;
    }
    m_apCapabilities[uIndex] = std::move(pCapabilities);
    return resS_OK;
}

void CSdpKeyManagementParameterMikey::SetSecurityPolicy(unsigned uIndex, const CMikeySecurityPolicy& rPolicy)
{
    m_apPolicies[uIndex] = std::make_shared<CMikeySecurityPolicy>(rPolicy);
}

bool CSdpKeyManagementParameterMikey::HasContentOf(const CSdpKeyManagementParameter& rOther) const
{
    const auto AreEqual = [](const auto& rapA, const auto& rapB, auto match) {
        return std::equal(rapA.begin(), rapA.end(), rapB.begin(), [=](const auto& rpA, const auto& rpB) {
            // Null equals only null, so match gets two objects at each call.
            return rpA == nullptr || rpB == nullptr ? rpA == rpB : match(*rpA, *rpB);
        });
    };
    const auto Match = [](const auto& rA, const auto& rB) { return rA.Match(rB); };
    const auto Accepts = [](const CMikeySecurityPolicyCapabilities& rA, const CMikeySecurityPolicyCapabilities& rB) {
        // Capabilities are compared by effect: the policy that rA generates has to be one that rB
        // supports.
        CMikeySecurityPolicy policy;
        return JxSucceeded(rA.GenerateSupportedSecurityPolicy(policy)) &&
               JxSucceeded(rB.IsSupportedSecurityPolicy(policy));
    };

    // The cast is unchecked, so rOther has to be of this class already.
    const auto& rMikey = static_cast<const CSdpKeyManagementParameterMikey&>(rOther);
    return AreEqual(m_apCryptoSessions, rMikey.m_apCryptoSessions, Match) &&
           AreEqual(m_apCapabilities, rMikey.m_apCapabilities, Accepts) &&
           AreEqual(m_apPolicies, rMikey.m_apPolicies, Match) && m_uSsrc == rMikey.m_uSsrc;
}

} // namespace JxTech
