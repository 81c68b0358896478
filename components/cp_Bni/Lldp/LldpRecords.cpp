/*
 * Puts the advertised records into words for traces and displays, and finds the policy for a kind
 * of application. Numbers and bits are looked up in tables whose order is their meaning. A number
 * beyond its table becomes "Unknown", and a bit beyond its table is left out.
 */
#include "Lldp/LldpRecords.h"

#include <algorithm>
#include <span>
#include <utility>

namespace JxTech
{

namespace
{

// By number.
constexpr const char* ms_apszAPPLICATIONS[] = {
    "Unknown",          "Voice",        "Voice Signaling", "Guest Voice", "Guest Voice Signaling", "SoftPhone",
    "Video Conference", "Stream Video", "Video Signal"};
constexpr const char* ms_apszDEVICES[] = {"UNDEFINED", "CLASSI", "CLASSII", "CLASSIII", "NET_CONNECTIVITY"};

// By bit.
constexpr const char* ms_apszMED_CAPABILITIES[] = {"Capabilities ", "NetworkPolicy ", "Location ",
                                                   "ExtendedPSE ",  "ExtendedPD ",    "Inventory "};
constexpr const char* ms_apszSYSTEM_CAPABILITIES[] = {"Other ",  "Repeater ",  "Bridge ", "WLan ",
                                                      "Router ", "Telephone ", "Docsis ", "Station "};

// Received numbers may lie past the end: device type 4 is "NET_CONNECTIVITY", 5 is "Unknown".
const char* GetName(std::span<const char* const> names, uint8_t uNumber)
{
    return uNumber < names.size() ? names[uNumber] : "Unknown";
}

} // namespace

// The bytes come first and the subtype last, after a second colon: subtype 7 with the single byte
// 1 gives "01::07".
CString SLldpId::ToStr() const
{
    CString strText;
    for (const uint8_t uByte : m_vecBytes)
    {
        strText.Format(strText.GetSize(), "%02x:", uByte);
    }
    strText.Format(strText.GetSize(), ":%02x", m_uSubType);
    return strText;
}

const char* CLldpChassis::MedTypetoText(uint8_t uType)
{
    return GetName(ms_apszDEVICES, uType);
}

// Bit 0 is the first name, so 0x0003 gives "Capabilities NetworkPolicy ", with the space at the
// end.
CString CLldpChassis::MedCaptoText(uint16_t uCapabilities)
{
    CString strText;
    for (size_t uBit = 0; uBit < std::size(ms_apszMED_CAPABILITIES); ++uBit)
    {
        strText += (uCapabilities >> uBit & 1) != 0 ? ms_apszMED_CAPABILITIES[uBit] : "";
    }
    return strText;
}

// Only bits set in uSystem are listed; one set in uEnabled alone does not appear. With 0x14 and
// 0x04 the text is "Bridge enable, Router disable, ".
CString CLldpChassis::SysCaptoText(uint16_t uSystem, uint16_t uEnabled)
{
    CString strText;
    for (size_t uBit = 0; uBit < std::size(ms_apszSYSTEM_CAPABILITIES); ++uBit)
    {
        if ((uSystem >> uBit & 1) != 0)
        {
            strText += ms_apszSYSTEM_CAPABILITIES[uBit];
            strText += (uEnabled >> uBit & 1) != 0 ? "enable, " : uBit == 0 ? "disable ," : "disable, ";
        }
    }
    return strText;
}

// Points into m_vecPolicies, so the result is good only until that vector is changed.
const SLldpMedNetPolicy* CLldpPort::GetMedNetPolicy(uint8_t uAppType) const
{
    const auto it = std::ranges::find(m_vecPolicies, uAppType, &SLldpMedNetPolicy::m_uAppType);
    return it != m_vecPolicies.end() ? &*it : nullptr;
}

SLldpMedNetPolicy* CLldpPort::GetMedNetPolicy(uint8_t uAppType)
{
    // std::as_const selects the other overload; without it this one would call itself for ever.
    // Casting const away is allowed, as the object is not const here.
    return const_cast<SLldpMedNetPolicy*>(std::as_const(*this).GetMedNetPolicy(uAppType));
}

// The first policy of each type decides: a defined one behind an unknown one of the same type does
// not count.
bool CLldpPort::HasDefinedVoicePolicy() const
{
    const auto isDefined = [this](uint8_t uAppType) {
        const SLldpMedNetPolicy* const pst = GetMedNetPolicy(uAppType);
        return pst != nullptr && !pst->m_bUnknownPolicy;
    };
    return isDefined(SLldpMedNetPolicy::uVOICE) || isDefined(SLldpMedNetPolicy::uVOICE_SIGNALING);
}

CString CLldpPort::MedNetPolicytoText(const SLldpMedNetPolicy& rstPolicy)
{
    CString strText;
    strText.Format(0, "%s %s %s VLanId %d L2 Priority %d Dscp %d", GetName(ms_apszAPPLICATIONS, rstPolicy.m_uAppType),
                   rstPolicy.m_bUnknownPolicy ? "Unknown" : "Defined", rstPolicy.m_bTagged ? "Tagged" : "Untagged",
                   rstPolicy.m_uVlanId, rstPolicy.m_uL2Priority, rstPolicy.m_uDscp);
    return strText;
}

} // namespace JxTech
