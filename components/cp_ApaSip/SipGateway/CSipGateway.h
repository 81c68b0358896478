#pragma once

#include "CallManager/ICallManager.h"
#include "Interfaces/IMwiCtrl.h"
#include "SipBase/ISipGatewayCtrl.h"
#include "SipCalls/ISipCallsCtrl.h"
#include "SipEngine/CSipEngine.h"
#include "SipGateway/COodCx.h"
#include "SipGateway/CSipListeningSocket.h"
#include "SipTls/CTlsConnectivityCtrl.h"

namespace JxTech
{

class CSipCallInterfaceRelay;

// One SIP identity of the unit: its sockets, and the modules that make its calls, registrations and subscriptions.
//
// It ends from the top down, because each needs those below it to say goodbye: the modules, then the TLS connections,
// then the sockets. On the core thread; what its modules tell it is posted.
class CSipGateway final : public CSipModule<ISipGatewayCtrl, IPrivateSipGatewayCtrl>,
                          private ISipListeningSocketMgr,
                          private ISipCallsMgr,
                          private IRegistrandMgr,
                          private ISubscriptionListMgr,
                          private IMwiSubscriptionListMgr,
                          private IKeepAliveMgr,
                          private IKeepAliveObserver,
                          private ITlsConnectivityMgr
{
public:
    static JxResult InitializeCSipGateway() { return RegisterECom(CLSID_CSipGateway, &CreateEComObject<CSipGateway>); }
    static void FinalizeCSipGateway() { UnregisterECom(CLSID_CSipGateway); }

    using CSipModule::CSipModule;
    // From any thread, until ShutdownA is called.
    JxResult NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface) override;

    void Initialize(const CCallInterfaceId& rId, CSipEngine& rEngine, ISipGatewayMgr& rMgr,
                    const SGatewayCollaborators& rstCollaborators) override;
    JxResult Start() override;
    void UpdateConfig() override;
    void SetTlsReady(bool bReady) override;
    void ShutdownA() override;

private:
    bool TakeRequestBySocket(const CSipPacket& rRequest) override;
    bool TakeRequestByRequestUri(const CSipPacket& rRequest) override;
    bool EvCallDiscriminatorEvent(uint32_t uCallId, const CCallDiscriminatorEvent& rEvent) override;
    void SetEnableVoicePlayoutStat(bool bEnable) override { m_storage.SetEnableVoicePlayoutStat(bEnable); }
    unsigned TraceContexts() override;

    void EvListeningSocketUp(const CStorage::SContact& rstContact) override;
    void EvListeningSocketDown() override;
    void EvListeningAddressChanged() override { m_pMgr->EvGatewayRestartRequired(m_storage.GetCallInterfaceId()); }
    void EvListeningSocketStopped() override;

    void EvTlsLayerReady(uint16_t uLocalPort) override;
    void EvTlsRegistrarReady() override;
    void EvTlsKeepAliveDestination(const CSocketAddr& rPeer) override;
    void EvKeepAliveStatus(const CFqdn& rDestination, EStatus eStatus) override;

    void EvTerminated() override;
    void EvRegistrandTerminated() override;
    void EvSubscriptionListTerminated() override;
    void EvMwiSubscriptionListTerminated() override;
    void EvKeepAliveShutdownCompleted() override;
    void EvTlsShutdownCompleted() override;

    template <typename TCtrl, typename TMgr>
    void CreateModule(CEComPtr<TCtrl>& rModule, const SEComGuid& rclsid, TMgr* pMgr);
    template <typename TCall>
    void PostUnlessShuttingDown(TCall call);
    template <typename TCall>
    void OnModuleEnded(const char* pszName, TCall release);

    void StartModules();
    void OnNetworkUp();
    std::optional<CFqdn> ChooseKeepAliveDestination() const;
    void StartRegistrationsAndSubscriptions(bool bUnregisterFirst);
    bool TakeRequest(const CSipPacket& rRequest, bool bOnOwnSocket);
    void OnKeepAliveStatus(const CFqdn& rDestination, EStatus eStatus);
    void Shutdown();
    void OnShutdownOverdue();

    CSipEngine* m_pSipEngine = nullptr;
    ISipGatewayMgr* m_pMgr = nullptr;
    CEComPtr<ICallManager> m_pCallManager;
    CEComPtr<IMwiCtrl> m_pMwiCtrl;
    CStorage m_storage;

    // Each is null once it has ended.
    std::unique_ptr<CSipListeningSocket> m_pListeningSocket;
    std::unique_ptr<CTlsConnectivityCtrl> m_pTlsConnectivityCtrl;
    std::unique_ptr<CKeepAliveCtrl> m_pKeepAliveCtrl;
    CSipCallInterfaceRelay* m_pSipCallInterfaceRelay = nullptr; // Owned; it ends with the calls.
    CEComPtr<ISipCallsCtrl> m_pSipCalls;
    CEComPtr<IRegistrandCtrl> m_pRegistrand;
    CEComPtr<ISubscriptionListCtrl> m_pSubscriptionListCtrl;
    CEComPtr<IMwiSubscriptionListCtrl> m_pMwiSubscriptionListCtrl;
    // These two only while the network is up.
    CEComPtr<IBlindNotifyCtrl> m_pBlindNotifyCtrl;
    std::unique_ptr<COodCx> m_pOodCtrl;

    CFqdn m_keepAliveDestination;                // The server without which the gateway is of no use.
    bool m_bKeepAliveDestinationChanged = false; // The next status is told, even if it is no news.
    bool m_bServerAnswers = false;               // It has, to the keep-alive, at least once.
    std::map<std::pair<CString, uint16_t>, bool> m_mapReachable;
    bool m_bTlsReady = false;
    bool m_bShuttingDown = false;
    CCoreTimer m_shutdownWatchdog{[this] { OnShutdownOverdue(); }};
};

} // namespace JxTech
