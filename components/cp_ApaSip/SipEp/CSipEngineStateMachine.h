#pragma once

#include "Csb/CVornThread.h"
#include "SipBase/CFlatStateMachine.h"
#include "SipBase/ISipGatewayCtrl.h"
#include "SipEngine/CSipEngine.h"
#include "SipEp/CSipEpStatus.h"

#include <map>

namespace JxTech
{

// One run of the SIP side: its threads, its engine and its gateways, from their start to their end.
//
//     IDLE
//     STARTING      the engine runs, and not all gateways do yet
//     STARTED       all have run once; each may restart by itself
//     STOPPING_GW   the gateways end
//     STOPPING_SE   the engine ends
//     STOPPED       it may be deleted, which ends the threads
//
// On the service's thread. Every event is posted, so that no action runs within another.
class CSipEngineStateMachine final : private CFlatStateMachine,
                                     private CCallOnThread,
                                     private ISipEngineMgr,
                                     private ISipGatewayMgr
{
public:
    class IOwner
    {
    public:
        virtual SGatewayCollaborators GetGatewayCollaborators() = 0;
        virtual void OnEngineStarted() = 0;
        virtual void OnEngineStopping() = 0; // After that.
        virtual void OnEngineStopped() = 0;  // Not the place to delete the machine.
        // In this order, and again after each restart. The second only when the others run too, the third unless all is
        // being stopped.
        virtual void OnGatewayStarted(const CString& rstrGateway) = 0;
        virtual void OnAllGatewaysStarted() = 0;
        virtual void OnGatewayInService(const CString& rstrGateway) = 0;

    protected:
        ~IOwner() = default;
    };

    CSipEngineStateMachine(IOwner& rOwner, const CEventDriven& rOnThread, const ISipEngineProvision& rProvision,
                           CSipEpStatus& rStatus, std::span<const CString> gateways);
    ~CSipEngineStateMachine() override;

    void StartA() { PostEvent(eSTART); }
    void StopA(); // Whatever has been reached.
    void RestartGatewaysA();

    // Null before it is started and once it is told to end.
    CSipEngine* GetRunningEngine() const;
    // Null unless it is started.
    ISipGatewayCtrl* FindStartedGateway(const CString& rstrGateway) const;
    // Also one that is starting or stopping.
    ISipGatewayCtrl* FindGateway(const CString& rstrGateway) const;

private:
    class CGateway;

    enum EState
    {
        eIDLE,
        eSTARTING,
        eSTARTED,
        eSTOPPING_GW,
        eSTOPPING_SE,
        eSTOPPED
    };
    enum EEvent
    {
        eSTART = eEVENT_FIRST,
        eSTOP,
        eGW_STARTED,
        eGW_STOPPED,
        eSE_STOPPED
    };

    void OnEvent(int nState, int nEvent) override;
    void OnActivity(int nState);
    void PostEvent(EEvent eEvent);
    void PostGatewayEvent(const CString& rstrGateway, int nEvent);
    void PostToAllGateways(int nEvent);
    bool AreAllGatewaysIn(int nState) const;

    void EvSipEngineShutdownCompleted() override { PostEvent(eSE_STOPPED); }
    void EvGatewayStarted(const CCallInterfaceId& rGateway) override;
    void EvGatewayStopped(const CCallInterfaceId& rGateway) override;
    void EvGatewayRestartRequired(const CCallInterfaceId& rGateway) override;

    IOwner& m_rOwner;
    CSipEpStatus& m_rStatus;
    // They end the other way round, each when nobody lives on it any more.
    CVornThread m_coreThread;
    CVornThread m_transportThread;
    CVornThread m_dnsThread;
    CSipEngine* m_pSipEngine = nullptr; // Owned.
    std::map<CString, std::unique_ptr<CGateway>> m_mapGateways;
    bool m_bStopping = false;
};

} // namespace JxTech
