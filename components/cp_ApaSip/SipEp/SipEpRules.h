#pragma once

#include "Config/SVornMsgInfo.h"
#include "SipEngine/CSipEngine.h"

#include <span>

namespace JxTech
{

// What a change of an object needs, and when it takes effect.
struct SSipEpRule
{
    enum EEffect
    {
        eLIVE,
        eRESTART
    };
    using Check = bool (*)(const CString& rstrText);

    uint16_t m_uObject;
    EEffect m_eEffect = eLIVE;
    Check m_pfnCheck = nullptr;                                   // Beyond its range. What was saved is not checked.
    std::optional<CSipEngine::EConfigurationItem> m_engineItem{}; // What the engine has to read again.
};

// Every scalar that the supplier owns.
std::span<const SSipEpRule> GetSipEpScalarRules();
// Of a scalar or a column. A column without one is live, and takes what its range allows.
SSipEpRule FindSipEpRule(uint16_t uObject);

inline constexpr SVornMsgInfo g_stNO_TLS_VALIDATION{"NoTlsValidation", 40020, eSEV_WARNING};

} // namespace JxTech
