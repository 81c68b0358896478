#pragma once

#include "CallManager/CCallProperties.h"
#include "SipSubscription/CBasicSubscriberCx.h"

namespace JxTech
{

// The event "dialog" (RFC 4235), by which call completion watches the party that it waits for. What that party does
// goes to the gateway's observer.
class CSubscriberDialogPackage final : public ISubscriberPackage
{
public:
    // The properties are those of the call that the endpoint wants to make.
    CSubscriberDialogPackage(uint32_t uId, const CString& rstrEndpoint, const CStorage& rStorage,
                             const CCallProperties& rSource, const CCallProperties& rDestination);

    const char* GetEventName() const override { return "dialog"; }
    uint32_t GetId() const override { return m_uId; }
    const CString& GetTraceId() const override { return m_strTraceId; }
    const CString& GetEndpoint() const override { return m_strEndpoint; }
    std::optional<CLeaseCx::SAddresses> GetRequestAddresses() const override;
    void AddExtraHeaders(CHeaderList& rHeaders) const override;
    SNotifyAnswer InterpretNotify(const CSipPacket& rNotify) override;
    void ReportUnknownState() override { Report(IDialogSubscriptionObserver::eDLGSUB_UNKNOWN); }

private:
    void Report(IDialogSubscriptionObserver::EDialogState eState) const;

    const uint32_t m_uId;
    const CString m_strEndpoint;
    const CStorage& m_rStorage;
    const CCallProperties m_srcCallProperties;
    const CCallProperties m_dstCallProperties;
    CString m_strTraceId;
};

} // namespace JxTech
