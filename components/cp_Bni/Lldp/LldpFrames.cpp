#include "Lldp/LldpFrames.h"

#include "Cap/ByteCursor.h"

#include <algorithm>

namespace JxTech
{

namespace
{

using CBytes = std::span<const uint8_t>;

enum ETlvType : uint16_t
{
    eTLV_END = 0,
    eTLV_CHASSIS_ID = 1,
    eTLV_PORT_ID = 2,
    eTLV_TTL = 3,
    eTLV_PORT_DESCRIPTION = 4,
    eTLV_SYSTEM_NAME = 5,
    eTLV_SYSTEM_DESCRIPTION = 6,
    eTLV_SYSTEM_CAPABILITIES = 7,
    eTLV_ORGANIZATION = 127
};

constexpr size_t uTLV_HEADER_SIZE = 2;
constexpr unsigned uTLV_TYPE_SHIFT = 9;
constexpr size_t uMAX_TLV_LENGTH = (1 << uTLV_TYPE_SHIFT) - 1;
constexpr size_t uMAX_TEXT_LENGTH = 255;

using COui = std::array<uint8_t, 3>;
constexpr COui auOUI_802_3 = {0x00, 0x12, 0x0F};
constexpr COui auOUI_TIA = {0x00, 0x12, 0xBB};
constexpr uint8_t uSUBTYPE_MAC_PHY = 1;
constexpr uint8_t uSUBTYPE_MED_CAPABILITIES = 1;
constexpr uint8_t uSUBTYPE_MED_POLICY = 2;

// Application (8 bits), unknown, tagged, reserved, VLAN (12), priority (3), DSCP (6).
uint32_t Pack(const SLldpMedNetPolicy& rst)
{
    return uint32_t{rst.m_uAppType} << 24 | rst.m_bUnknownPolicy << 23 | rst.m_bTagged << 22 |
           (rst.m_uVlanId & 0xFFF) << 9 | (rst.m_uL2Priority & 7) << 6 | (rst.m_uDscp & 0x3F);
}

SLldpMedNetPolicy Unpack(uint32_t uWord)
{
    return {.m_uAppType = static_cast<uint8_t>(uWord >> 24),
            .m_bUnknownPolicy = (uWord >> 23 & 1) != 0,
            .m_bTagged = (uWord >> 22 & 1) != 0,
            .m_uVlanId = static_cast<uint16_t>(uWord >> 9 & 0xFFF),
            .m_uL2Priority = static_cast<uint8_t>(uWord >> 6 & 7),
            .m_uDscp = static_cast<uint8_t>(uWord & 0x3F)};
}

class CLldpduWriter
{
public:
    explicit CLldpduWriter(size_t uMaxSize) : m_uMaxSize(uMaxSize) {}

    // Each part is a range of bytes.
    void Append(const auto&... rParts)
    {
        (m_vecFrame.insert(m_vecFrame.end(), std::begin(rParts), std::end(rParts)), ...);
    }

    void AppendTlv(ETlvType eType, const auto&... rParts)
    {
        const size_t uLength = (std::size(rParts) + ...);
        if (uLength > 0 && uLength <= uMAX_TLV_LENGTH &&
            m_vecFrame.size() + uLength + 2 * uTLV_HEADER_SIZE <= m_uMaxSize)
        {
            Append(ToBigEndian<uint16_t>(eType << uTLV_TYPE_SHIFT | uLength), rParts...);
        }
    }

    CLldpBytes Finish()
    {
        Append(ToBigEndian<uint16_t>(eTLV_END));
        return std::move(m_vecFrame);
    }

private:
    const size_t m_uMaxSize;
    CLldpBytes m_vecFrame;
};

// Each of its readers answers whether the frame is still good.
class CLldpduParser
{
public:
    CLldpduParser(const CLldpPortProvision& rLocal, CBytes frame) : m_rLocal(rLocal), m_in(frame) {}

    std::optional<CLldpMsap> Parse();

private:
    bool ReadEthernetHeader();
    bool ReadTlvHeader();
    bool Expect(ETlvType eType, const char* pszName);
    CBytes TakeValue(size_t uLength);
    bool Refuse(const char* pszName) const;

    bool ReadId(ETlvType eType, const char* pszName, SLldpId& rId);
    bool ReadTtl();
    bool ReadOptionalTlv();
    bool ReadText(const char* pszName, CString& rstrText);
    bool ReadSystemCapabilities();
    bool ReadOrganizationTlv();
    bool ReadMedCapabilities();
    bool ReadMedPolicy();
    void TraceMed(const char* pszName, const CString& rstrValue) const;

    const CLldpPortProvision& m_rLocal;
    CByteReader m_in;
    uint16_t m_uType = 0; // Of the TLV at hand.
    size_t m_uLength = 0;
    CLldpMsap m_msap;
};

std::optional<CLldpMsap> CLldpduParser::Parse()
{
    if (!ReadEthernetHeader() || !ReadId(eTLV_CHASSIS_ID, "Chassis Id", m_msap.m_chassis.m_id) ||
        !ReadId(eTLV_PORT_ID, "Port Id", m_msap.m_port.m_id) || !ReadTtl())
    {
        return {};
    }
    while (m_uType != eTLV_END && m_in.GetRemaining() > 0)
    {
        if (!ReadTlvHeader() || !ReadOptionalTlv())
        {
            return {};
        }
    }
    return std::move(m_msap);
}

bool CLldpduParser::ReadEthernetHeader()
{
    if (!std::ranges::equal(m_in.ReadBytes(auLLDP_GROUP.size()), auLLDP_GROUP))
    {
        LldpTrace(m_rLocal, eTRACE_ERROR, "Frame not target for LLDP multicast address");
        return false;
    }
    m_in.ReadBytes(sizeof(CMac::Bytes));
    if (m_in.Read<uint16_t>() != uLLDP_ETHER_TYPE)
    {
        LldpTrace(m_rLocal, eTRACE_ERROR, "No LLDP valid frame");
        return false;
    }
    return true;
}

bool CLldpduParser::ReadTlvHeader()
{
    const uint16_t uHeader = m_in.Read<uint16_t>();
    m_uType = uHeader >> uTLV_TYPE_SHIFT;
    m_uLength = uHeader & uMAX_TLV_LENGTH;
    return !m_in.HasFailed();
}

bool CLldpduParser::Expect(ETlvType eType, const char* pszName)
{
    if (!ReadTlvHeader() || m_uType != eType)
    {
        LldpTrace(m_rLocal, eTRACE_ERROR, "Invalid LLDP frame missing %s", pszName);
        return false;
    }
    return true;
}

// A value that would pass the end of the frame counts as empty.
CBytes CLldpduParser::TakeValue(size_t uLength)
{
    return m_in.ReadBytes(uLength <= m_in.GetRemaining() ? uLength : 0);
}

bool CLldpduParser::Refuse(const char* pszName) const
{
    LldpTrace(m_rLocal, eTRACE_ERROR, "Invalid %s", pszName);
    return false;
}

bool CLldpduParser::ReadId(ETlvType eType, const char* pszName, SLldpId& rId)
{
    if (!Expect(eType, pszName))
    {
        return false;
    }
    CByteReader value(TakeValue(m_uLength));
    rId.m_uSubType = value.Read();
    rId.m_vecBytes.assign(value.GetRest().begin(), value.GetRest().end());
    if (!rId.HasKnownSubType())
    {
        LldpTrace(m_rLocal, eTRACE_DEBUG, "Unknown %s Subtype (%d)", pszName, rId.m_uSubType);
    }
    if (!rId.IsValid())
    {
        return Refuse(pszName);
    }
    LldpTrace(m_rLocal, eTRACE_DEBUG, "%s (%s) Subtype (%d)", pszName, rId.ToStr().CStr(), rId.m_uSubType);
    return true;
}

bool CLldpduParser::ReadTtl()
{
    if (!Expect(eTLV_TTL, "TTL"))
    {
        return false;
    }
    if (m_uLength != sizeof m_msap.m_uRxInfoTtl || !m_in.ReadInto(m_msap.m_uRxInfoTtl))
    {
        return Refuse("TTL");
    }
    LldpTrace(m_rLocal, eTRACE_DEBUG, "TTL (%d)", m_msap.m_uRxInfoTtl);
    return true;
}

bool CLldpduParser::ReadOptionalTlv()
{
    switch (m_uType)
    {
    case eTLV_END:
        if (m_uLength != 0)
        {
            LldpTrace(m_rLocal, eTRACE_DEBUG, "End of TLV with size not null");
        }
        return m_uLength == 0;
    case eTLV_PORT_DESCRIPTION:
        return ReadText("Port description", m_msap.m_port.m_strDescription);
    case eTLV_SYSTEM_NAME:
        return ReadText("System name", m_msap.m_chassis.m_strSysName);
    case eTLV_SYSTEM_DESCRIPTION:
        return ReadText("System description", m_msap.m_chassis.m_strSysDescription);
    case eTLV_SYSTEM_CAPABILITIES:
        return ReadSystemCapabilities();
    case eTLV_ORGANIZATION:
        return ReadOrganizationTlv();
    default:
        TakeValue(m_uLength);
        return true;
    }
}

bool CLldpduParser::ReadText(const char* pszName, CString& rstrText)
{
    if (m_uLength > uMAX_TEXT_LENGTH)
    {
        return Refuse(pszName);
    }
    const CBytes value = TakeValue(m_uLength);
    rstrText = CString(std::string_view(reinterpret_cast<const char*>(value.data()), value.size()));
    LldpTrace(m_rLocal, eTRACE_DEBUG, "%s (%s)", pszName, rstrText.CStr());
    return true;
}

bool CLldpduParser::ReadSystemCapabilities()
{
    constexpr size_t uLENGTH = 4;
    if (m_uLength != uLENGTH)
    {
        return Refuse("System capabilities");
    }
    CLldpChassis& rChassis = m_msap.m_chassis;
    CByteReader(TakeValue(m_uLength)).ReadInto(rChassis.m_uSysCapabilities, rChassis.m_uEnabledCapabilities);
    LldpTrace(m_rLocal, eTRACE_DEBUG, "System capabilities (%s)",
              CLldpChassis::SysCaptoText(rChassis.m_uSysCapabilities, rChassis.m_uEnabledCapabilities).CStr());
    return true;
}

bool CLldpduParser::ReadOrganizationTlv()
{
    const bool bTia = std::ranges::equal(m_in.ReadBytes(sizeof(COui)), auOUI_TIA);
    const uint8_t uSubType = bTia ? m_in.Read() : 0;
    const size_t uRead = sizeof(COui) + (bTia ? sizeof uSubType : 0);
    if (m_in.HasFailed() || m_uLength < uRead)
    {
        return false;
    }
    switch (uSubType)
    {
    case uSUBTYPE_MED_CAPABILITIES:
        return ReadMedCapabilities();
    case uSUBTYPE_MED_POLICY:
        return ReadMedPolicy();
    default:
        TakeValue(m_uLength - uRead);
        return true;
    }
}

bool CLldpduParser::ReadMedCapabilities()
{
    constexpr size_t uLENGTH = 7;
    CLldpChassis& rChassis = m_msap.m_chassis;
    if (m_uLength != uLENGTH || !m_in.ReadInto(rChassis.m_uMedCapabilities, rChassis.m_uMedDeviceType))
    {
        return Refuse("Med Capabilities");
    }
    TraceMed("Capabilities", CLldpChassis::MedCaptoText(rChassis.m_uMedCapabilities));
    TraceMed("Device type", CLldpChassis::MedTypetoText(rChassis.m_uMedDeviceType));
    return true;
}

bool CLldpduParser::ReadMedPolicy()
{
    constexpr size_t uLENGTH = 8;
    uint32_t uWord = 0;
    if (m_uLength != uLENGTH || !m_in.ReadInto(uWord))
    {
        return Refuse("Med NetPolicy");
    }
    TraceMed("Network policy", CLldpPort::MedNetPolicytoText(m_msap.m_port.m_vecPolicies.emplace_back(Unpack(uWord))));
    return true;
}

void CLldpduParser::TraceMed(const char* pszName, const CString& rstrValue) const
{
    VornDiagnosticTrace(ePACKAGE_NETWORK, eTRACE_DEBUG, "LLDP-MED (%d - %s): %s (%s)", m_rLocal.m_nIfIndex,
                        m_rLocal.m_strIfName.CStr(), pszName, rstrValue.CStr());
}

} // namespace

CLldpBytes MibConstrInfoLldpdu(const CLldpPortProvision& rLocal, uint16_t uTtl, size_t uMaxSize)
{
    const CLldpChassis& rChassis = rLocal.m_msap.m_chassis;
    const CLldpPort& rPort = rLocal.m_msap.m_port;
    CLldpduWriter out(uMaxSize);
    out.Append(auLLDP_GROUP, rLocal.m_mac.GetMac(), ToBigEndian(uLLDP_ETHER_TYPE));
    out.AppendTlv(eTLV_CHASSIS_ID, ToBigEndian(rChassis.m_id.m_uSubType), rChassis.m_id.m_vecBytes);
    out.AppendTlv(eTLV_PORT_ID, ToBigEndian(rPort.m_id.m_uSubType), rPort.m_id.m_vecBytes);
    out.AppendTlv(eTLV_TTL, ToBigEndian(uTtl));
    out.AppendTlv(eTLV_PORT_DESCRIPTION, rPort.m_strDescription.View());
    out.AppendTlv(eTLV_SYSTEM_NAME, rChassis.m_strSysName.View());
    out.AppendTlv(eTLV_SYSTEM_DESCRIPTION, rChassis.m_strSysDescription.View());
    out.AppendTlv(eTLV_ORGANIZATION, auOUI_802_3, ToBigEndian(uSUBTYPE_MAC_PHY),
                  ToBigEndian<uint8_t>(rPort.m_bAutoNegStatus << 1 | rPort.m_bAutoNegSupport),
                  ToBigEndian(rPort.m_uAutoNegAdvertised), ToBigEndian(rPort.m_uMauType));
    out.AppendTlv(eTLV_ORGANIZATION, auOUI_TIA, ToBigEndian(uSUBTYPE_MED_CAPABILITIES),
                  ToBigEndian(rChassis.m_uMedCapabilities), ToBigEndian(rChassis.m_uMedDeviceType));
    for (const SLldpMedNetPolicy& rstPolicy : rPort.m_vecPolicies)
    {
        out.AppendTlv(eTLV_ORGANIZATION, auOUI_TIA, ToBigEndian(uSUBTYPE_MED_POLICY), ToBigEndian(Pack(rstPolicy)));
    }
    return out.Finish();
}

std::optional<CLldpMsap> ParseLldpdu(const CLldpPortProvision& rLocal, std::span<const uint8_t> frame)
{
    return CLldpduParser(rLocal, frame).Parse();
}

} // namespace JxTech
