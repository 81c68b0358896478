#pragma once

#include "SipSubscription/CSubscriberCx.h"

namespace JxTech
{

// All that depends on the event of a subscription.
class ISubscriberPackage
{
public:
    virtual ~ISubscriberPackage() = default;

    virtual const char* GetEventName() const = 0;
    virtual uint32_t GetId() const = 0;
    virtual const CString& GetTraceId() const = 0;
    // The endpoint whose credentials answer a challenge.
    virtual const CString& GetEndpoint() const = 0;
    // None: the settings give no way to the notifier.
    virtual std::optional<CLeaseCx::SAddresses> GetRequestAddresses() const = 0;
    virtual void AddExtraHeaders(CHeaderList& rHeaders) const = 0;
    virtual SNotifyAnswer InterpretNotify(const CSipPacket& rNotify) = 0;
    // Nobody notifies for a while.
    virtual void ReportUnknownState() = 0;
};

// One attempt of a subscription to the event of a package, which outlives it. It ends with the last NOTIFY.
class CBasicSubscriberCx final : public CSubscriberCx
{
public:
    // The user is the one who subscribes.
    CBasicSubscriberCx(ILeaseCxMgr& rMgr, CStorage& rStorage, ISubscriberPackage& rPackage, const CString& rstrUser);

private:
    SNotifyAnswer InterpretNotify(const CSipPacket& rNotify) override { return m_rPackage.InterpretNotify(rNotify); }
    std::unique_ptr<CHeaderList> CreateHeaders() const override;
    bool WaitsForLastNotify() const override { return true; }

    ISubscriberPackage& m_rPackage;
};

} // namespace JxTech
