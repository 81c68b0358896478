#pragma once

#include "LineControl/LineManagers.h"
#include "ServicingThread/CallOnThread.h"
#include "SipBase/GatewayModules.h"
#include "SipCore/CSipDialogMatcherList.h"
#include "SipCore/CoreThread.h"
#include "SipCore/ISipCoreConfig.h"
#include "SipEngine/CConfigSockFactory.h"
#include "SipTls/CTlsHandshakeValidator.h"

#include <optional>

namespace JxTech
{

class CPacketLogger;

// A gateway, as the engine calls it on the core thread. Each answers whether it has taken what was offered.
class IPrivateSipGatewayCtrl : public ISipContextSnapshot
{
public:
    static constexpr SEComGuid ms_iid{"IPrivateSipGatewayCtrl"};

    virtual bool TakeRequestBySocket(const CSipPacket& rRequest) = 0;
    virtual bool TakeRequestByRequestUri(const CSipPacket& rRequest) = 0;
    virtual bool EvCallDiscriminatorEvent(uint32_t uCallId, const CCallDiscriminatorEvent& rEvent) = 0;
    virtual void SetEnableVoicePlayoutStat(bool bEnable) = 0;

protected:
    ~IPrivateSipGatewayCtrl() = default;
};

class ISipEngineMgr
{
public:
    // On the core thread. The engine may be released, and then its threads ended.
    virtual void EvSipEngineShutdownCompleted() = 0;

protected:
    ~ISipEngineMgr() = default;
};

// Sets up, starts and ends the one SIP stack of the unit, and finds the gateway for each request that begins something
// new.
//
// It lives on the core thread; its owner calls it from its own.
class CSipEngine final : public CCallOnThread, public IMachineDetectionMgr, private ISipCoreUser
{
public:
    enum EConfigurationItem
    {
        eSIGNALING_LOG,
        eTRANSMISSION_TIMEOUT,
        eMAX_FORWARDS,
        ePENALTY_BOX,
        eCONTEXT_SNAPSHOT,
        eDEFAULT_TLS_CONTEXTS,
        eSUPPORTED_DNS_QUERIES,
        eSOCKET_OPTIONS // For the sockets that are opened from now on.
    };

    struct SThreads
    {
        CEComPtr<IEComUnknown> m_core;
        CEComPtr<IEComUnknown> m_transport;
        CEComPtr<IEComUnknown> m_dns;
    };

    static constexpr uint32_t ms_uSIPEP_STOP_DELAY_MS = 210000; // What a gateway may need to end its connections.

    // The provisioning and the manager outlive it.
    CSipEngine(const ISipEngineProvision& rProvision, ISipEngineMgr& rMgr, SThreads stThreads);

    JxResult Start(); // Once.
    // Reads the item again from the provisioning.
    void UpdateConfigA(EConfigurationItem eItem);
    // With the certificates of this moment, on the caller's thread.
    void UpdateDefaultTlsContexts();
    void SetDspStatsEnable(bool bEnable);
    void ShutdownA(); // When all gateways are gone.

    // For the gateways. Of several that want a request, the one that was added first gets it.
    void AddSipGatewayA(IPrivateSipGatewayCtrl* pGateway);
    void RemoveSipGatewayA(IPrivateSipGatewayCtrl* pGateway);
    IEComUnknown* GetCoreThread() const { return m_stThreads.m_core.Get(); }
    CTlsHandshakeValidator& GetTlsHandshakeValidator() { return m_validator; }
    // On the core thread. Answers how many contexts the gateways know of.
    unsigned TraceContextSnapshot();

    void EvCallDiscriminatorEvent(unsigned uEndPointNumber, uint32_t uConnectionId,
                                  const CCallDiscriminatorEvent& rEvent) override;

private:
    ~CSipEngine() override;

    void EvPacketReceived(const CSipPacket& rPacket) override;
    void EvShutdownCompleted() override;
    void EvCommandResult(JxResult res, void* pOpaque) override { JX_ASSERT(false); }

    JxResult JoinThreads();
    void ConfigureSockets();
    void ConfigureConnections();
    void ConfigureMessages();
    void UpdateConfig(EConfigurationItem eItem);
    void UpdateContextSnapshot();
    void AwaitCertificateChange();
    bool OfferToGateways(const std::function<bool(IPrivateSipGatewayCtrl&)>& take) const;

    const ISipEngineProvision& m_rProvision;
    ISipEngineMgr& m_rMgr;
    SThreads m_stThreads;
    const unsigned m_uTransports;
    CEComPtr<ISipCoreConfig> m_coreConfig;
    CTlsHandshakeValidator m_validator;
    CSipDialogMatcherList m_dialogs;
    std::optional<CConfigSockFactory> m_sockFactory;
    CPacketLogger* m_pPacketLogger = nullptr; // Owned.
    std::vector<CEComPtr<IPrivateSipGatewayCtrl>> m_vecGateways;
    bool m_bDspStats = false;
    bool m_bShuttingDown = false;
    CCoreTimer m_snapshotTimer{[this] { UpdateContextSnapshot(); }};
    int64_t m_nCertificateChangeMs = 0; // By the clock.
    CCoreTimer m_certificateTimer{[this] { AwaitCertificateChange(); }};
};

} // namespace JxTech
