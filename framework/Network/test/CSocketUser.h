/*
 * Gives tests of asynchronous sockets a loop and a recorder. A CSocketUser gets its socket from
 * the factory or from an accepted connection, asks it for the interfaces it has and registers
 * itself as the manager of each. Events then arrive at its callbacks, which append a word to
 * strEvents, keep the address or result that came along and, for some events, call a function that
 * the test has set. It registers by its this pointer, so it must live as long as events can
 * arrive.
 */
#pragma once

#include "Network/CAsyncSocketFactory.h"
#include "Network/IAsyncSocketOptions.h"
#include "ServicingThread/test/Loops.h"

#include <functional>
#include <string>

namespace JxTech
{

// A loop on the test's thread, on which sockets end before the test does.
struct SSocketLoop : SLoop
{
    // Messages, timers and sockets are let go first; then the loop turns until Turn returns true,
    // so that work left over from closing runs while the loop still exists.
    ~SSocketLoop()
    {
        messages.Reset();
        timers.Reset();
        sockets.Reset();
        EXPECT_TRUE(TurnUntil([this] { return Turn(); }));
    }
};

// Makes an asynchronous socket through the factory, manages it and writes down what it is told:
// "bound connected recv ".
struct CSocketUser : IAsyncSocketMgr,
                     IAsyncClientSocketMgr,
                     IAsyncIoSocketMgr,
                     IAsyncUnconnectedIoSocketMgr,
                     IAsyncServerSocketMgr
{
    // Manage needs pSocket, so the type must be one that the factory can make.
    CSocketUser(SLoop& rLoop, std::initializer_list<const char*> type)
    {
        EXPECT_EQ(resS_OK, CAsyncSocketFactory::CreateAsyncSocket(rLoop.activation.Get(), type.begin(), type.size(),
                                                                  pSocket.Receive()));
        Manage();
    }
    // Asks the accepted connection for its IAsyncSocket interface, after which it is managed like
    // a created one.
    explicit CSocketUser(IAsyncIoSocket* pAccepted)
    {
        EXPECT_EQ(resS_OK, pSocket.QueryFrom(pAccepted));
        Manage();
    }

    void Manage()
    {
        // Which of these four pointers are set depends on the type of socket. Those it lacks stay
        // null, and no manager is registered for them.
        pClient.QueryFrom(pSocket.Get());
        pIo.QueryFrom(pSocket.Get());
        pUnconnected.QueryFrom(pSocket.Get());
        pServer.QueryFrom(pSocket.Get());
        // Comes back as the first argument of the events, where Write checks it.
        pSocket->SetOpaque(this);
        pSocket->SetAsyncSocketMgr(this);
        if (pClient)
        {
            pClient->SetAsyncClientSocketMgr(this);
        }
        if (pIo)
        {
            pIo->SetAsyncIoSocketMgr(this);
        }
        if (pUnconnected)
        {
            pUnconnected->SetAsyncUnconnectedIoSocketMgr(this);
        }
        if (pServer)
        {
            pServer->SetAsyncServerSocketMgr(this);
        }
    }

    void Write(void* pOpaque, const char* pszEvent)
    {
        EXPECT_EQ(this, pOpaque);
        strEvents += pszEvent;
        strEvents += ' ';
    }
    void WriteError(void* pOpaque, JxResult resNew)
    {
        res = resNew;
        Write(pOpaque, "error");
    }

    void EvAsyncSocketMgrClosed(void* p) override { Write(p, "closed"); }
    void EvAsyncSocketMgrClosedByPeer(void* p) override { Write(p, "closedByPeer"); }
    void EvAsyncSocketMgrErrorDetected(void* p, JxResult r) override { WriteError(p, r); }
    void EvAsyncClientSocketMgrBound(void* p, const CSocketAddr* pAddress) override
    {
        // Stored before the event is written, so that a test that waits for the word finds the
        // address.
        address = *pAddress;
        Write(p, "bound");
    }
    void EvAsyncClientSocketMgrConnected(void* p) override { Write(p, "connected"); }
    void EvAsyncIoSocketMgrReadyToRecv(void* p) override
    {
        // Written before the function runs, which therefore already sees this event in strEvents.
        Write(p, "recv");
        if (fnReadyToRecv)
        {
            fnReadyToRecv();
        }
    }
    void EvAsyncIoSocketMgrReadyToSend(void* p) override
    {
        Write(p, "send");
        if (fnReadyToSend)
        {
            fnReadyToSend();
        }
    }
    void EvAsyncUnconnectedIoSocketMgrReadyToRecv(void* p) override { Write(p, "recvFrom"); }
    void EvAsyncUnconnectedIoSocketMgrReadyToSend(void* p) override { Write(p, "sendTo"); }
    void EvAsyncServerSocketMgrBound(void* p, const CSocketAddr* pAddress) override
    {
        address = *pAddress;
        Write(p, "bound");
    }
    void EvAsyncServerSocketMgrConnectionAccepted(void* p, IAsyncIoSocket* pAccepted) override
    {
        Write(p, "accepted");
        if (fnAccepted)
        {
            fnAccepted(pAccepted);
        }
    }
    void EvAsyncServerSocketMgrAcceptFailed(void* p, JxResult r) override { WriteError(p, r); }
    void EvAsyncServerSocketMgrConnectionRequested(void* p) override
    {
        Write(p, "requested");
        // Accepts every request at once. pServer is set here, because the event comes from a
        // server socket.
        pServer->AcceptA(nullptr);
    }

    CEComPtr<IAsyncSocket> pSocket;
    CEComPtr<IAsyncClientSocket> pClient;
    CEComPtr<IAsyncIoSocket> pIo;
    CEComPtr<IAsyncUnconnectedIoSocket> pUnconnected;
    CEComPtr<IAsyncServerSocket> pServer;

    std::string strEvents;
    CSocketAddr address;
    // The result of the last error event, resS_OK until there is one.
    JxResult res = resS_OK;
    // The three functions are optional: an empty one is skipped.
    std::function<void()> fnReadyToRecv;
    std::function<void()> fnReadyToSend;
    std::function<void(IAsyncIoSocket*)> fnAccepted;
};

inline const CSocketAddr g_LOOPBACK(CSocketAddr::eINET_LOOPBACK);

} // namespace JxTech
