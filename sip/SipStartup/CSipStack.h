#pragma once

#include "ECom/CEComPtr.h"
#include "SipCore/CSipEntity.h"
#include "SipCore/CSipNetworkInterfaceList.h"
#include "SipCoreSvc/CLookupThreads.h"
#include "SipCoreSvc/CSipPersistentConnectionManagement.h"

namespace JxTech
{

class CSipTransactionMgr;
class CSipTransportMgr;

// The running stack: its central objects, from their start to their end. On the core thread.
class CSipStack final : private ISipTransportUser
{
public:
    static CSipStack* Get() { return ms_pStack; } // Null: it does not run.

    // With the three threads set.
    static JxResult Start();
    // Goes in stages, each when the former one has ended. The function is called when the stack is gone.
    JxResult ShutdownA(std::function<void()> onEnded);

    ISipTransportMgr& GetTransportMgr();
    CSipNetworkInterfaceList& GetNetworkInterfaceList() { return m_networkInterfaceList; }

    // The caller receives a reference.
    JxResult AddSwitchbackPersistentConnection(ISipSwitchbackPersistentConnection** ppConnection);
    void RemoveSwitchbackPersistentConnection(ISipSwitchbackPersistentConnection& rConnection);

    // Where the transport receives; on its thread. The buffer grows, or is replaced when it holds more than that.
    static JxResult ReservePrincipalBuffer(unsigned uSize);

private:
    enum EStage : uintptr_t
    {
        eNETWORK_INTERFACES,
        eTRANSPORT,
        eTRANSACTIONS
    };

    // Until all requests have ended, the stack looks again after this time.
    static constexpr uint64_t uREQUEST_CONTEXTS_PERIOD_MS = 1000;

    CSipStack(CSipTransactionMgr& rTransactionMgr, CSipTransportMgr& rTransportMgr);
    ~CSipStack();

    void EvCommandResult(JxResult res, void* pOpaque) override;
    void OnStageEnded(EStage eStage);
    void EndWhenIdle();
    void End();

    static inline CSipStack* ms_pStack = nullptr;

    CSipTransactionMgr& m_rTransactionMgr;
    CSipTransportMgr& m_rTransportMgr;
    CLookupThreads m_lookupThreads;
    CSipEntity m_entity;
    CSipNetworkInterfaceList m_networkInterfaceList;
    std::vector<CEComPtr<ISipSwitchbackPersistentConnection>> m_vecSwitchbackConnections;
    CCoreTimer m_requestContextsTimer{[this] { EndWhenIdle(); }};
    std::function<void()> m_onEnded; // Null: it was not told to go.
};

} // namespace JxTech
