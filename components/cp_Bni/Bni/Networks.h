#pragma once

#include "Network/CSocketAddr.h"

// The words of the service. A network interface is a row of the configuration; a network is one address under a name,
// which is that of its interface, with "-GU-1" or the like behind it where there are several.
namespace JxTech
{

enum EConnType
{
    eCONN_TYPE_DHCP,
    eCONN_TYPE_STATIC,
    eCONN_TYPE_IP6_STATIC,
    eCONN_TYPE_IP6_AUTOCONF,
    eCONN_TYPE_PPP
};

constexpr bool IsDynamic(EConnType eType)
{
    return eType != eCONN_TYPE_STATIC && eType != eCONN_TYPE_IP6_STATIC;
}

inline constexpr char szNETWORK_LOOP[] = "Loop";
inline constexpr char szNETWORK_LOOP_V6[] = "LoopV6";
inline constexpr char szNETWORK_UPLINK[] = "Uplink"; // An NFS root is reached by it.
inline constexpr char szNETWORK_RESCUE[] = "Rescue";

struct SPrefixedAddress
{
    CSocketAddr m_address;
    uint8_t m_uPrefixLength = 0;

    static SPrefixedAddress Parse(const CString& rstrText); // "10.0.0.1/8"; the any address when it is none.
    CString ToString() const;
    bool IsValid(bool bIpv6) const;

    bool operator==(const SPrefixedAddress&) const = default;
};

// 24 for "255.255.255.0"; 0 for what is no IPv4 address.
uint8_t GetMaskPrefixLength(const CString& rstrMask);

// From the kernel: -1, or the empty text, when there is no such link.
int GetLinkIfIndex(const CString& rstrLink);
CString GetLinkName(int nIfIndex);

} // namespace JxTech
