#pragma once

#include "ECom/CEComPtr.h"
#include "Interfaces/ISipEpCallCompletionCtrl.h"
#include "SipBase/GatewayModules.h"
#include "SipBase/SipObservers.h"

#include <map>

namespace JxTech
{

// Watches the parties that somebody waits for, each by a subscription to its dialogs, and tells "EpServ" what they do.
//
// On the service's thread. A watch outlasts a restart of its gateway, but not one of the service.
class CCallCompletionMonitor final : public ISipEpCallCompletionCtrl
{
public:
    class IGateways
    {
    public:
        virtual bool HasGateway(const CString& rstrGateway) = 0;
        virtual CEComPtr<ISubscriptionListCtrl> GetSubscriptions(
            const CString& rstrGateway) = 0; // Null unless it is started.

    protected:
        ~IGateways() = default;
    };

    explicit CCallCompletionMonitor(IGateways& rGateways) : m_rGateways(rGateways) {}

    void SetCallCompletionMgr(ISipEpCallCompletionMgr* pMgr) override { m_pCallCompletionMgr = pMgr; }
    void AddCallCompletionA(unsigned uId, const CCallInterfaceId& rSource, const CCallProperties& rSourceProperties,
                            const CCallInterfaceId& rDestination,
                            const CCallProperties& rDestinationProperties) override;
    void RemoveCallCompletionA(unsigned uId) override;

    void OnGatewayStarted(const CString& rstrGateway);
    void OnDialogState(uint32_t uSubscriptionId, IDialogSubscriptionObserver::EDialogState eState) const;
    void Clear() { m_mapWatches.clear(); }

private:
    struct SCallCompletionMonitoring
    {
        CString m_strSource;
        CString m_strGateway;
        CCallProperties m_srcProperties;
        CCallProperties m_dstProperties;
        uint32_t m_uSubscriptionId;
    };

    void Subscribe(const SCallCompletionMonitoring& rst) const;
    void Report(unsigned uId, ECallCompletionEvent eEvent) const;

    IGateways& m_rGateways;
    ISipEpCallCompletionMgr* m_pCallCompletionMgr = nullptr;
    std::map<unsigned, SCallCompletionMonitoring> m_mapWatches;
    uint32_t m_uNextSubscriptionId = 0;
};

} // namespace JxTech
