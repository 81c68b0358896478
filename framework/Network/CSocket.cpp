/*
 * Wraps one system socket and its life: Create opens it, Bind gives it a local address, and Close
 * brings it back to a state in which Create works again. A handle of -1 means that there is no
 * socket, and the setters for TOS, traffic class and broadcast then succeed without doing
 * anything. Failures go through Refuse, which traces them and returns the code, with texts that
 * come partly from m_rstKind.
 */
#include "Network/CSocket.h"

#include <sys/socket.h>
#include <unistd.h>
#include <utility>

namespace JxTech
{

JxResult CSocket::Refuse(JxResult res, const char* pszText, const SJxTraceNode& rstNode) const
{
    // Skips the formatting when this trace level is off. The text is itself a format that may take
    // the code and its message, so it is expanded into a buffer before the class and address are
    // put in front.
    if (rstNode.IsOn(1u << 2))
    {
        char szText[128];
        JxSnprintf(szText, sizeof szText, pszText, res, JxResultGetMsgStr(res));
        JxTrace2(nullptr, rstNode, "%s(%p)::%s", m_rstKind.m_pszClass, static_cast<const void*>(this), szText);
    }
    return res;
}

// A second call without Close in between is refused, as it would lose the open handle.
// SOCK_CLOEXEC keeps the handle out of programs started with exec.
JxResult CSocket::Create(CSocketAddr::EAddressFamily eFamily)
{
    if (m_nSocket != -1)
    {
        return Refuse(resFE_INVALID_STATE, m_rstKind.m_pszCreatedTwice);
    }
    if (eFamily != CSocketAddr::eINET && eFamily != CSocketAddr::eINET6)
    {
        return Refuse(resFE_NOT_IMPLEMENTED, m_rstKind.m_pszFamily);
    }
    // An IPv6 socket also serves IPv4 peers: IPV6_V6ONLY stays off.
    m_nSocket = socket(eFamily == CSocketAddr::eINET6 ? AF_INET6 : AF_INET,
                       (m_rstKind.m_eType == eSTREAM ? SOCK_STREAM : SOCK_DGRAM) | SOCK_CLOEXEC, 0);
    if (m_nSocket == -1)
    {
        return Refuse(GetSocketErrorId(), m_rstKind.m_pszCreate);
    }
    // Stored after success alone; Bind and the options for one family rely on it.
    m_eFamily = eFamily;
    return resS_OK;
}

JxResult CSocket::Bind(const CSocketAddr* pLocalAddress, CSocketAddr* pEffective)
{
    // Without an address, the socket is bound to any address of the family it was created with.
    const CSocketAddr& rAddress = pLocalAddress != nullptr ? *pLocalAddress : CSocketAddr::AnyAddress(m_eFamily);
    if (bind(m_nSocket, rAddress.GetSockAddr(), rAddress.GetSockAddrLength()) != 0)
    {
        return Refuse(GetSocketErrorId(), m_rstKind.m_pszBind);
    }
    // Must come before GetLocalAddress, which refuses an unbound socket. Asking the system there
    // matters when port 0 was bound: it gives the port that was really chosen.
    m_bBound = true;
    return pEffective != nullptr ? GetLocalAddress(pEffective) : resS_OK;
}

JxResult CSocket::Close(unsigned uCloseMode)
{
    // The handle is forgotten before close() is called, so a failure cannot lead to a second close
    // of a number that may by then belong to another file. Closing twice is harmless: the second
    // call finds -1 and succeeds.
    const int nSocket = std::exchange(m_nSocket, -1);
    m_bBound = false;
    m_bBackgroundVoip = false;
    if (nSocket != -1 && close(nSocket) != 0)
    {
        return Refuse(GetSocketErrorId(), "Close-Cannot close the socket.");
    }
    return resS_OK;
}

JxResult CSocket::GetLocalAddress(CSocketAddr* pLocalAddress)
{
    if (pLocalAddress == nullptr)
    {
        return Refuse(resFE_INVALID_ARGUMENT, "GetLocalAddress-Invalid parameter.");
    }
    if (!m_bBound)
    {
        return Refuse(resFE_INVALID_STATE, m_rstKind.m_pszNotBound);
    }
    // In and out: the capacity goes in, and the length of the address comes back.
    socklen_t uSize = CSocketAddr::uSOCK_ADDR_CAPACITY;
    if (getsockname(m_nSocket, pLocalAddress->GetSockAddr(), &uSize) != 0)
    {
        return Refuse(GetSocketErrorId(), m_rstKind.m_pszLocalAddress);
    }
    return resS_OK;
}

JxResult CSocket::GetAddressFamily(CSocketAddr::EAddressFamily* peFamily)
{
    if (peFamily == nullptr)
    {
        return Refuse(resFE_INVALID_ARGUMENT, "GetAddressFamily-Invalid parameter. [(%x) \"%s\"]");
    }
    // Without a socket the call fails but still stores eINET, so a caller that ignores the result
    // reads a defined value.
    if (m_nSocket == -1)
    {
        *peFamily = CSocketAddr::eINET;
        return Refuse(resFE_FAIL, "GetAddressFamily-Cannot determine address family. [(%x) \"%s\"]");
    }
    *peFamily = m_eFamily;
    return resS_OK;
}

JxResult CSocket::GetSocketType(ESocketType* peType)
{
    if (peType == nullptr)
    {
        return Refuse(resFE_INVALID_ARGUMENT, "GetSocketType-Invalid parameter.");
    }
    *peType = m_rstKind.m_eType;
    return resS_OK;
}

JxResult CSocket::Set8021QUserPriority(bool bEnable, uint8_t uPriority)
{
    return SetSockOpt8021QUserPriority(m_nSocket, bEnable, uPriority);
}

JxResult CSocket::SetTos(uint8_t uTos)
{
    return m_nSocket != -1 ? SetSockOptTos(m_nSocket, uTos) : resS_OK;
}

JxResult CSocket::SetTrafficClass(uint8_t uTrafficClass)
{
    // The traffic class exists in IPv6 only. For an IPv4 socket the call succeeds without effect,
    // so callers need not ask for the family first.
    return m_nSocket != -1 && m_eFamily == CSocketAddr::eINET6 ? SetSockOptTrafficClass(m_nSocket, uTrafficClass)
                                                               : resS_OK;
}

JxResult CSocket::SetBroadcast(bool bEnable)
{
    // The reverse case: IPv6 has no broadcast, so the option is set on IPv4 sockets alone.
    return m_nSocket != -1 && m_eFamily == CSocketAddr::eINET ? SetSockOptBroadcast(m_nSocket, bEnable) : resS_OK;
}

} // namespace JxTech
