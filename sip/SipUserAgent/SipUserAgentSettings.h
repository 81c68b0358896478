#pragma once

#include "SipCore/ISipCoreConfig.h"

namespace JxTech
{

// What ISipCoreConfig sets for the user-agent services. It belongs to the core thread, and counts for services that are
// made from then on.
struct SSipUserAgentSettings
{
    static constexpr unsigned uDEFAULT_CALL_ID_LENGTH = 16;
    static constexpr unsigned uMAX_CALL_ID_LENGTH = 32;

    // When a contact of a registration's answer is the one that was sent: bits, with at least one of the first three.
    enum EContactMatchingType : unsigned
    {
        eMATCH_URI = 1, // By the rules for SIP URIs; the others count only without it.
        eMATCH_HOST_PORT = 2,
        eMATCH_USER = 4,
        eMATCH_DEFAULT_PORT = 8 // No port is the usual port.
    };

    unsigned m_uCallIdLength = uDEFAULT_CALL_ID_LENGTH;
    unsigned m_uContactMatchingType = eMATCH_HOST_PORT | eMATCH_USER;
    ISipCoreConfig::EUnknownQopBehavior m_eUnknownQopBehavior = ISipCoreConfig::eUNKNOWN_QOP_REJECT;
};
inline SSipUserAgentSettings g_stSipUserAgentSettings;

} // namespace JxTech
