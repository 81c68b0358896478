#pragma once

#include "Basic/FrameworkTraceNodes.h"
#include "Network/SocketOptions.h"

namespace JxTech
{

// What the synchronous sockets share: the descriptor, its options and its name.
//
// Options are for a created socket. SetTos, SetTrafficClass and SetBroadcast succeed without doing anything
// on a socket whose family does not know them.
class CSocket : public virtual ISocket
{
public:
    CSocket(const CSocket&) = delete;
    CSocket& operator=(const CSocket&) = delete;

    // The descriptor is not inherited by programs that the process starts.
    JxResult Create(CSocketAddr::EAddressFamily eFamily);

    // The descriptor; -1 while there is none.
    int GetHandle() const { return m_nSocket; }
    bool IsBound() const { return m_bBound; }

    JxResult SetReuseAddress(bool bEnable) { return SetSockOptReuseAddress(m_nSocket, bEnable); }
    JxResult SetNagle(bool bEnable) { return SetSockOptNagle(m_nSocket, bEnable); }
    JxResult SetKeepAlive(bool bEnable) { return SetSockOptKeepAliveEnable(m_nSocket, bEnable); }
    JxResult SetUdpChecksum(bool bEnable) { return SetSockOptUdpChecksum(m_nSocket, bEnable); }
    JxResult SetTransmitBufferSize(unsigned uSize) { return SetSockOptTransmitBufferSize(m_nSocket, uSize); }
    JxResult SetReceiveBufferSize(unsigned uSize) { return SetSockOptReceiveBufferSize(m_nSocket, uSize); }
    virtual JxResult SetBlocking(bool bBlocking) { return SetSockOptBlocking(m_nSocket, bBlocking); }
    JxResult SetAllowAnySource(bool bEnable) { return SetSockOptAllowAnySource(m_nSocket, bEnable); }
    JxResult SetIpv6UnicastHops(int nHops) { return SetSockOptIpv6UnicastHops(m_nSocket, nHops); }
    virtual JxResult SetTrafficClass(uint8_t uTrafficClass);
    JxResult SetBroadcast(bool bEnable);
    // A mark for the traffic of calls that run in the background; accepted connections inherit it.
    JxResult SetBackgroundVoipSocket(bool bEnable)
    {
        m_bBackgroundVoip = bEnable;
        return resS_OK;
    }
    bool IsBackgroundVoipSocket() const { return m_bBackgroundVoip; }

    JxResult Set8021QUserPriority(bool bEnable, uint8_t uPriority) override;
    JxResult SetTos(uint8_t uTos) override;
    JxResult Bind(const CSocketAddr* pLocalAddress, CSocketAddr* pEffective = nullptr) override;
    JxResult Close(unsigned uCloseMode = eGRACEFUL) override;
    JxResult GetLocalAddress(CSocketAddr* pLocalAddress) override;
    JxResult GetAddressFamily(CSocketAddr::EAddressFamily* peFamily) override;
    JxResult GetSocketType(ESocketType* peType) override;

protected:
    // What one kind of socket is, and what its trace lines say where the kinds differ.
    struct SKind
    {
        const char* m_pszClass;
        const SJxTraceNode& m_rstNode;
        ESocketType m_eType;
        const char* m_pszCreatedTwice;
        const char* m_pszFamily;
        const char* m_pszCreate;
        const char* m_pszBind;
        const char* m_pszNotBound;
        const char* m_pszLocalAddress;
    };

    explicit CSocket(const SKind& rstKind) : m_rstKind(rstKind) {}
    ~CSocket() = default; // The derived class closes.

    // Traces "Class(%p)::" and the text, which may show the code and its message ("(%x) %s"), and answers res.
    JxResult Refuse(JxResult res, const char* pszText) const { return Refuse(res, pszText, m_rstKind.m_rstNode); }
    JxResult Refuse(JxResult res, const char* pszText, const SJxTraceNode& rstNode) const;

    const SKind& m_rstKind;
    int m_nSocket = -1;
    CSocketAddr::EAddressFamily m_eFamily = CSocketAddr::eINET;
    bool m_bBound = false;
    bool m_bBackgroundVoip = false;
};

} // namespace JxTech
