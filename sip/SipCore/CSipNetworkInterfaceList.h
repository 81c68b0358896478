#pragma once

#include "SipCore/CoreThread.h"
#include "SipCore/ISipCoreConfig.h"
#include "SipTransport/ISipTransportMgr.h"

#include <memory>
#include <vector>

namespace JxTech
{

// The local addresses of the stack and the listening sockets on them: from where a peer is reached, and what Via and
// Contact say about it.
//
// It lives on the core thread. Its opaque values are looked up before they are used, so that those of things that are
// gone are refused.
class CSipNetworkInterfaceList final : private ISipTransportUser
{
public:
    static inline ISipCoreConfig::EAddressTypePreference ms_eAddressTypePreference = ISipCoreConfig::ePREFER_FQDN;

    explicit CSipNetworkInterfaceList(ISipTransportMgr& rTransportMgr) : m_rTransportMgr(rTransportMgr) {}
    ~CSipNetworkInterfaceList();

    // As in ISipCoreConfig.
    JxResult AddLocalAddress(const CSocketAddr& rAddress, CVector<CString> vecstrFqdn,
                             CVector<ISipCoreConfig::SAccessibleNetwork> vecstNetworks, void*& rpAddress);
    JxResult RemoveLocalAddress(void* pAddress);
    JxResult ListenA(void* pAddress, uint16_t uPort, ESipTransport eTransport, ISipCoreUser* pUser, void* pOpaque,
                     void*& rpListen);
    JxResult StopListeningA(void* pListen, ISipCoreUser* pUser, void* pOpaque);
    JxResult SetEntityId(void* pListen, unsigned uEntityId);
    JxResult ForceVisibleLocalAddress(void* pAddress, std::unique_ptr<CHostPort> pVisible);
    void GetNetworkInterfaceList(CVector<ISipCoreConfig::SNetworkIf>& rvecstInterfaces) const;
    void SetSocketClosureType(ISocket::ECloseMode eMode) { m_eSocketClosureType = eMode; }

    // Those to one peer, or all (null). Listening sockets stay open.
    void CloseAllConnections(const CSocketAddr* pPeer) const;

    // Removes everything. The user hears resS_OK on the core thread when nothing is left.
    JxResult ShutdownA(ISipTransportUser* pUser, void* pOpaque);

    // The address of an interface; null when it is not, or no longer, there.
    const CSocketAddr* FindNetworkInterface(const void* pAddress) const;
    JxResult GetListeningAddress(const void* pListen, CSocketAddr& rAddress) const;
    uint16_t FindFirstListeningPort(const CSocketAddr& rLocalAddr, ESipTransport eTransport) const; // 0: none.
    const CVector<CString>* GetFqdnVector(const CSocketAddr& rLocalAddr) const;                     // Null: none.

    // From where a destination is reached; false when there is no interface at all.
    bool GetLocalInterface(const CSocketAddr& rDestination, CSocketAddr& rLocalAddr) const;
    // The same with what Via and Contact say. resSW_SIPCORE_NO_LISTENING_INFO: the entity has no listening socket of
    // that transport there. The last two may be null.
    JxResult GetLocalAddress(const CSocketAddr& rDestination, ESipTransport eTransport, unsigned uEntityId,
                             CSocketAddr& rLocalAddr, CHostPort* pHostPort, bool* pbForced) const;

private:
    struct SNetworkInterface;

    struct SListeningInfo
    {
        SNetworkInterface* m_pstInterface;
        uint16_t m_uPort;
        ESipTransport m_eTransport;
        unsigned m_uEntityId;
        bool m_bBusy; // A request to listen or to stop is under way.
    };

    struct SNetworkInterface
    {
        CSocketAddr m_address;
        CVector<CString> m_vecstrFqdn;
        CVector<ISipCoreConfig::SAccessibleNetwork> m_vecstNetworks;
        std::vector<std::unique_ptr<SListeningInfo>> m_vecpstListeningInfo;
        std::unique_ptr<CHostPort> m_pForcedVisibleAddress;
        bool m_bBeingRemoved = false;
    };

    // A request to the transport, to listen or to stop. Its entry is busy, and stays until the outcome is there.
    struct SCommand
    {
        SListeningInfo* m_pstListen;
        bool m_bStop;
        ISipCoreUser* m_pUser;
        void* m_pOpaque;
    };

    void EvCommandResult(JxResult res, void* pOpaque) override; // On the transport thread.
    void OnCommandResult(const SCommand& rstCommand, JxResult res);
    void Stop(SListeningInfo& rstListen, ISipCoreUser* pUser, void* pOpaque);
    void ChangeListenAddresses(const SListeningInfo& rstListen, bool bAdd);
    void ChangeForcedAddress(const SNetworkInterface& rstInterface, bool bAdd);
    void EraseListeningInfo(const SListeningInfo& rstListen);
    void EraseIfUnused(SNetworkInterface& rstInterface);
    void CheckShutdownCompleted();
    template <typename TMatch>
    void CloseConnections(TMatch match) const;

    SNetworkInterface* FindInterface(const void* pAddress) const;
    SListeningInfo* FindListeningInfo(const void* pListen) const; // In any interface: a stale value is only compared.
    const SNetworkInterface* FindInterfaceOf(const CSocketAddr& rLocalAddr) const;
    static bool Reaches(const SNetworkInterface& rstInterface, const CSocketAddr& rDestination);

    // The first interface that reaches the destination and, if possible, has a listening socket of that kind.
    struct SChoice
    {
        const SNetworkInterface* m_pstInterface; // Null: there are none at all.
        const SListeningInfo* m_pstListen;
        bool m_bReaches; // Else it is just the first one.
    };
    SChoice Choose(const CSocketAddr& rDestination, ESipTransport eTransport, unsigned uEntityId) const;

    ISipTransportMgr& m_rTransportMgr;
    std::vector<std::unique_ptr<SNetworkInterface>> m_vecpstNetworkInterfaces;
    unsigned m_uPendingCommands = 0;
    ISocket::ECloseMode m_eSocketClosureType = ISocket::eGRACEFUL;
    ISipTransportUser* m_pShutdownUser = nullptr;
    void* m_pShutdownOpaque = nullptr;
};

} // namespace JxTech
