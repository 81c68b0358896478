#pragma once

#include "SipCore/testing/SListeningBed.h"
#include "SipCoreSvc/CSipPersistentConnectionList.h"
#include "SipTransport/SipTransportResults.h"

#include <set>

namespace JxTech
{

// The bed with the persistent connection list, whose transport connects to every peer that is not dead. The log says
// what was asked of the transport, and what the manager of a connection hears.
struct SConnectionBed : SListeningBed, ISipPersistentConnectionMgr
{
    SConnectionBed() { g_pSipPersistentConnectionList = pList = new CSipPersistentConnectionList(*this); }
    ~SConnectionBed() override
    {
        pList->Shutdown();
        Run();
        EXPECT_TRUE(setOpen.empty());
        g_pSipPersistentConnectionList = nullptr;
        pList->Release();
        Run();
    }

    // On success the connection is vecpConnections.back().
    JxResult Establish(const char* pszPeer, uint16_t uPeerPort = 0,
                       CSipPersistentConnectionList::ERetryMode eMode = CSipPersistentConnectionList::eRETRY_DEFAULT,
                       const char* pszName = nullptr, uint16_t uLocalPort = 0, unsigned uConnectionId = 0)
    {
        void* pConnection = nullptr;
        const CString strName(pszName);
        const JxResult res =
            pList->Establish(eTransport, pLocalAddress, uLocalPort, CSocketAddr(pszPeer, uPeerPort), this, pConnection,
                             pszName != nullptr ? &strName : nullptr, eMode, uConnectionId);
        EXPECT_EQ(JxSucceeded(res), pConnection != nullptr);
        if (pConnection != nullptr)
        {
            vecpConnections.push_back(pConnection);
        }
        return res;
    }
    // The transport has lost the connection to a peer.
    void Lose(const char* pszPeer)
    {
        for (const auto& [local, remote] : std::set(setOpen))
        {
            if (remote.GetAddress(false) == pszPeer)
            {
                Close(local, remote);
            }
        }
    }

    // The transport
    void AddObserverA(ISipTransportObserver* p, unsigned) override { pObserver = p; }
    void RemoveObserverA(ISipTransportObserver* p) override { p->EvObserverRemoved(); }
    void ConnectA(const CSocketAddr& rLocalAddr, const CSocketAddr& rPeerAddr, ESipTransport, const CString& rstrName,
                  JxTech::ISipTransportUser* pUser, void* pOpaque, unsigned) override
    {
        log << "connect:" << rPeerAddr.GetAddress(false).CStr() << ':' << rPeerAddr.GetPort();
        log << (rstrName == rPeerAddr.GetAddress(false) ? "" : std::string("(") + rstrName.CStr() + ")") << ' ';
        CSocketAddr localAddr = rLocalAddr;
        if (JxSucceeded(GetLocalPortS(localAddr, rPeerAddr, eTransport, 0)))
        {
            TellUser(pUser, resFE_UNEXPECTED, pOpaque);
            return;
        }
        TellUser(pUser, resS_SIPTRANSPORT_CONNECTION_PENDING, pOpaque);
        localAddr.SetPort(rLocalAddr.GetPort() != 0 ? rLocalAddr.GetPort() : ++uLastPort);
        connecting = {localAddr, rPeerAddr};
        if (!bSlow)
        {
            FinishConnecting(!setDead.contains(rPeerAddr.GetAddress(false).CStr()));
        }
    }
    void FinishConnecting(bool bOpen)
    {
        const auto& [localAddr, peerAddr] = connecting;
        if (bOpen)
        {
            setOpen.insert(connecting);
            pObserver->EvConnectionEstablished(localAddr, peerAddr, eTransport);
            return;
        }
        pObserver->EvTransportError(resFE_TIMEOUT, localAddr, peerAddr, eTransport);
        pObserver->EvConnectionClosed(localAddr, peerAddr, eTransport, ISipTransportObserver::eCLOSURE_PEER);
    }
    JxResult GetLocalPortS(CSocketAddr& rLocalAddr, const CSocketAddr& rPeerAddr, ESipTransport, unsigned) override
    {
        for (const auto& [local, remote] : setOpen)
        {
            if (remote == rPeerAddr && (rLocalAddr.GetPort() == 0 || rLocalAddr == local))
            {
                rLocalAddr = local;
                return resS_OK;
            }
        }
        return resFE_FAIL;
    }
    void DisconnectA(const CSocketAddr& rLocalAddr, const CSocketAddr& rPeerAddr, ESipTransport,
                     JxTech::ISipTransportUser* pUser, void* pOpaque, unsigned) override
    {
        log << "disconnect ";
        TellUser(pUser, resS_OK, pOpaque);
        Close(rLocalAddr, rPeerAddr);
    }

    // The manager
    void EvConnectionEstablished(void*, const CSocketAddr&, const CSocketAddr&) override { log << "up "; }
    void EvConnectionTerminated(void*) override { log << "gone "; }
    void EvErrorOnConnection(void* pConnection, JxResult res) override
    {
        log << "error:" << std::hex << res << std::dec << ' ';
        if (onError)
        {
            onError(pConnection);
        }
    }
    void EvSipErrorOnConnection(void* pConnection, const CSipPacket&, JxResult) override
    {
        log << "sip-error:" << (pConnection != nullptr) << ' ';
    }

    ESipTransport eTransport = eTLS;
    void* pLocalAddress = AddInterface("192.0.2.100");
    CSipPersistentConnectionList* pList;
    std::vector<void*> vecpConnections;
    std::set<std::string> setDead; // Peers.
    bool bSlow = false;            // Connecting takes until FinishConnecting().
    std::function<void(void*)> onError;

    ISipTransportObserver* pObserver = nullptr;

private:
    void Close(const CSocketAddr& rLocalAddr, const CSocketAddr& rPeerAddr)
    {
        if (setOpen.erase({rLocalAddr, rPeerAddr}) != 0)
        {
            pObserver->EvConnectionClosed(rLocalAddr, rPeerAddr, eTransport, ISipTransportObserver::eCLOSURE_LOCAL);
        }
    }

    std::pair<CSocketAddr, CSocketAddr> connecting; // From where to where.
    std::set<std::pair<CSocketAddr, CSocketAddr>> setOpen;
    uint16_t uLastPort = 40000;
};

} // namespace JxTech
