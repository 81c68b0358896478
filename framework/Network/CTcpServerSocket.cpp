#include "Network/CTcpServerSocket.h"

#include "Network/CTcpSocket.h"

#include <memory>
#include <sys/socket.h>

namespace JxTech
{

CTcpServerSocket::CTcpServerSocket()
    : CSocket([]() -> const SKind& {
          static constexpr SKind s_stKIND = {"CTcpServerSocket",
                                             g_stFrameworkNetworkCTcpServerSocket,
                                             eSTREAM,
                                             "Create-Cannot be created twice.",
                                             "Create-Protocol family other than IPv4 or IPv6 not currently supported.",
                                             "Create-Error creating the socket.",
                                             "Bind-Cannot bind the socket to local address.",
                                             "GetLocalAddress-Socket is not binded.",
                                             "GetLocalAddress-Cannot retrieve the local name for the socket."};
          return s_stKIND;
      }())
{
}

JxResult CTcpServerSocket::Listen(int nBacklog)
{
    if (!m_bBound)
    {
        return Refuse(resFE_INVALID_STATE, "Listen-Socket is not binded.");
    }
    return listen(m_nSocket, nBacklog) == 0
               ? resS_OK
               : Refuse(GetSocketErrorId(), "Listen-Cannot listen to an incoming connection.");
}

JxResult CTcpServerSocket::Accept(IIoSocket** ppAccepted)
{
    CTcpSocket* pAccepted = nullptr;
    const JxResult res = Accept(&pAccepted);
    *ppAccepted = pAccepted;
    return res;
}

JxResult CTcpServerSocket::Accept(CTcpSocket** ppAccepted)
{
    *ppAccepted = nullptr;
    std::unique_ptr<CTcpSocket> pAccepted(new (std::nothrow) CTcpSocket);
    if (pAccepted == nullptr)
    {
        return Refuse(resFE_TAVIKFW_NET_SOCK_RESOURCES, "Accept-Error instantiating a new TCP socket.");
    }
    CSocketAddr peerAddress;
    socklen_t uSize = CSocketAddr::uSOCK_ADDR_CAPACITY;
    const int nSocket = accept4(m_nSocket, peerAddress.GetSockAddr(), &uSize, SOCK_CLOEXEC);
    if (nSocket == -1)
    {
        return Refuse(GetSocketErrorId(), "Accept-Cannot accept an incoming connection.");
    }
    JxResult res = pAccepted->Create(m_eFamily, nSocket, peerAddress);

    const auto inherit = [&](const auto& roValue, const auto& set) {
        if (JxSucceeded(res) && roValue)
        {
            res = set(*roValue);
        }
    };
    inherit(m_stInherited.m_obBlocking, [&](bool bBlocking) { return pAccepted->SetBlocking(bBlocking); });
    inherit(m_stInherited.m_ostUserPriority,
            [&](const SUserPriority& rst) { return pAccepted->Set8021QUserPriority(rst.m_bEnable, rst.m_uPriority); });
    inherit(m_stInherited.m_ouTos, [&](uint8_t uTos) { return pAccepted->SetTos(uTos); });
    inherit(m_stInherited.m_ouTrafficClass,
            [&](uint8_t uTrafficClass) { return pAccepted->SetTrafficClass(uTrafficClass); });
    pAccepted->SetBackgroundVoipSocket(m_bBackgroundVoip);

    if (JxSucceeded(res))
    {
        *ppAccepted = pAccepted.release();
    }
    return res;
}

JxResult CTcpServerSocket::Close(unsigned uCloseMode)
{
    m_stInherited = {};
    return CSocket::Close(uCloseMode);
}

JxResult CTcpServerSocket::SetBlocking(bool bBlocking)
{
    return Inherit(CSocket::SetBlocking(bBlocking), m_stInherited.m_obBlocking, bBlocking);
}

JxResult CTcpServerSocket::SetTrafficClass(uint8_t uTrafficClass)
{
    return Inherit(CSocket::SetTrafficClass(uTrafficClass), m_stInherited.m_ouTrafficClass, uTrafficClass);
}

JxResult CTcpServerSocket::Set8021QUserPriority(bool bEnable, uint8_t uPriority)
{
    return Inherit(CSocket::Set8021QUserPriority(bEnable, uPriority), m_stInherited.m_ostUserPriority,
                   SUserPriority{bEnable, uPriority});
}

JxResult CTcpServerSocket::SetTos(uint8_t uTos)
{
    return Inherit(CSocket::SetTos(uTos), m_stInherited.m_ouTos, uTos);
}

} // namespace JxTech
