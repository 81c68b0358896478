#pragma once

#include "Cap/CString.h"
#include "Network/CMac.h"
#include "NlmCore/VornDiagnosticTrace.h"

#include <vector>

// What the two ends of a cable tell each other: IEEE 802.1AB, with the extensions for media of ANSI/TIA-1057.
namespace JxTech
{

using CLldpBytes = std::vector<uint8_t>;

// How the packets of one kind of application shall be marked.
struct SLldpMedNetPolicy
{
    static constexpr uint8_t uVOICE = 1;
    static constexpr uint8_t uVOICE_SIGNALING = 2;

    uint8_t m_uAppType = 0;
    bool m_bUnknownPolicy = false; // The sender asks the network for one.
    bool m_bTagged = false;
    uint16_t m_uVlanId = 0; // 0: a tag bears only the priority.
    uint8_t m_uL2Priority = 0;
    uint8_t m_uDscp = 0;
};

// Names a chassis or a port.
struct SLldpId
{
    static constexpr uint8_t uLAST_SUBTYPE = 7;
    static constexpr size_t uMAX_SIZE = 255;

    uint8_t m_uSubType = 0;
    CLldpBytes m_vecBytes;

    bool HasKnownSubType() const { return m_uSubType >= 1 && m_uSubType <= uLAST_SUBTYPE; }
    bool IsValid() const { return HasKnownSubType() && !m_vecBytes.empty() && m_vecBytes.size() <= uMAX_SIZE; }
    CString ToStr() const;
    bool operator==(const SLldpId&) const = default;
};

struct CLldpChassis
{
    SLldpId m_id;
    CString m_strSysName;
    CString m_strSysDescription;
    uint16_t m_uSysCapabilities = 0;
    uint16_t m_uEnabledCapabilities = 0;
    uint16_t m_uMedCapabilities = 0;
    uint8_t m_uMedDeviceType = 0;

    static const char* MedTypetoText(uint8_t uType);
    static CString MedCaptoText(uint16_t uCapabilities);
    static CString SysCaptoText(uint16_t uSystem, uint16_t uEnabled);
};

struct CLldpPort
{
    SLldpId m_id;
    CString m_strDescription;
    std::vector<SLldpMedNetPolicy> m_vecPolicies;
    bool m_bAutoNegSupport = false;
    bool m_bAutoNegStatus = false;
    uint16_t m_uAutoNegAdvertised = 0x8000; // "Other".
    uint16_t m_uMauType = 0;

    // The first of the type, or null.
    const SLldpMedNetPolicy* GetMedNetPolicy(uint8_t uAppType) const;
    SLldpMedNetPolicy* GetMedNetPolicy(uint8_t uAppType);
    bool HasDefinedVoicePolicy() const; // For the voice, or for its signaling.

    static CString MedNetPolicytoText(const SLldpMedNetPolicy& rstPolicy);
};

// One port of one chassis.
struct CLldpMsap
{
    CLldpPort m_port;
    CLldpChassis m_chassis;
    CLldpBytes m_vecLastRxFrame; // Of a neighbour.
    uint16_t m_uRxInfoTtl = 0;   // Seconds.

    bool IsEqual(const CLldpMsap& rOther) const
    {
        return m_port.m_id == rOther.m_port.m_id && m_chassis.m_id == rOther.m_chassis.m_id;
    }
    CString MsapIdToStr() const { return m_port.m_id.ToStr() + m_chassis.m_id.ToStr(); }
};

// A network interface of the unit, and what it advertises.
struct CLldpPortProvision
{
    int m_nIfIndex = -1;
    CString m_strIfName;
    CMac m_mac;
    CLldpMsap m_msap;

    bool IsValid() const
    {
        return m_nIfIndex > 0 && !m_strIfName.IsEmpty() && m_msap.m_port.m_id.IsValid() &&
               m_msap.m_chassis.m_id.IsValid();
    }
};

// A line about the interface of a CLldpPortProvision.
#define LldpTrace(rLocal, level, pszFormat, ...)                                                                       \
    VornDiagnosticTrace(ePACKAGE_NETWORK, level, "LLDP (%d - %s): " pszFormat, (rLocal).m_nIfIndex,                    \
                        (rLocal).m_strIfName.CStr() __VA_OPT__(, ) __VA_ARGS__)

} // namespace JxTech
