#include "Lldp/CLldpSocket.h"

#include "Lldp/LldpFrames.h"
#include "NetLink/CNetLinkManager.h"

#include <linux/if_ether.h>
#include <net/if.h>
#include <netpacket/packet.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

namespace JxTech
{

CString GetBaseLinkName(int nIfIndex)
{
    CString strLink;
    CNetLinkManager::Instance()->GetLinkName(nIfIndex, strLink);
    return CString(strLink.View().substr(0, strLink.View().find('.')));
}

bool CLldpSocket::Open()
{
    if (m_rLocal.m_nIfIndex < 1)
    {
        LldpTrace(m_rLocal, eTRACE_ERROR, "Invalid interface index");
        return false;
    }
    LldpTrace(m_rLocal, eTRACE_DEBUG, "Creating LLDP socket");
    if (const char* const pszStep = Attach())
    {
        LldpTrace(m_rLocal, eTRACE_ERROR, "Failed to %s", pszStep);
        Close();
        return false;
    }
    return true;
}

const char* CLldpSocket::Attach()
{
    // The protocol comes with the link: until then it would hear all links.
    m_nSocket = socket(AF_PACKET, SOCK_RAW | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    if (m_nSocket < 0)
    {
        return "create raw socket";
    }

    const CString strLink = GetBaseLinkName(m_rLocal.m_nIfIndex);
    sockaddr_ll stLink{};
    stLink.sll_family = AF_PACKET;
    stLink.sll_protocol = htons(uLLDP_ETHER_TYPE);
    if (!CNetLinkManager::Instance()->GetLinkIfIndex(strLink, stLink.sll_ifindex) ||
        bind(m_nSocket, reinterpret_cast<const sockaddr*>(&stLink), sizeof stLink) != 0)
    {
        return "bind raw socket";
    }

    packet_mreq stGroup{stLink.sll_ifindex, PACKET_MR_MULTICAST, auLLDP_GROUP.size(), {}};
    std::ranges::copy(auLLDP_GROUP, stGroup.mr_address);
    if (setsockopt(m_nSocket, SOL_PACKET, PACKET_ADD_MEMBERSHIP, &stGroup, sizeof stGroup) != 0)
    {
        return "set socket options";
    }

    ifreq stRequest{};
    strLink.View().copy(stRequest.ifr_name, sizeof stRequest.ifr_name - 1);
    if (ioctl(m_nSocket, SIOCGIFMTU, &stRequest) == 0)
    {
        LldpTrace(m_rLocal, eTRACE_DEBUG, "MTU %d", stRequest.ifr_mtu);
    }
    else
    {
        LldpTrace(m_rLocal, eTRACE_DEBUG, "Failed to discover MTU");
        stRequest.ifr_mtu = ETH_DATA_LEN;
    }
    m_vecBuffer.resize(stRequest.ifr_mtu);
    return nullptr;
}

void CLldpSocket::Close()
{
    if (m_nSocket >= 0)
    {
        close(m_nSocket);
        m_nSocket = -1;
    }
}

void CLldpSocket::Send(std::span<const uint8_t> frame) const
{
    send(m_nSocket, frame.data(), frame.size(), 0); // Another one follows.
}

std::span<const uint8_t> CLldpSocket::Receive()
{
    // One that fills the buffer may have been cut.
    const ssize_t nSize = recv(m_nSocket, m_vecBuffer.data(), m_vecBuffer.size(), 0);
    if (nSize <= 0 || nSize == std::ssize(m_vecBuffer))
    {
        const int nError = nSize < 0 ? errno : EMSGSIZE;
        LldpTrace(m_rLocal, eTRACE_DEBUG, "Socket Error (%d) : %s", nError, strerror(nError));
        return {};
    }
    return std::span(m_vecBuffer).first(nSize);
}

} // namespace JxTech
