#pragma once

#include "SipSubscription/CSubscriberCx.h"

namespace JxTech
{

// One attempt of an endpoint's subscription for waiting messages. What the notifier tells goes to the MWI control.
class CMwiSubscriberCx final : public CSubscriberCx
{
public:
    CMwiSubscriberCx(ILeaseCxMgr& rMgr, CStorage& rStorage, const CString& rstrTracePrefix, const CString& rstrEndpoint,
                     const CString& rstrUser);

private:
    SNotifyAnswer InterpretNotify(const CSipPacket& rNotify) override;
    SLeaseFailure::ERetry ChooseRetry(const CSipPacket& rNotify) const override;
    bool WaitsForLastNotify() const override { return false; }
};

} // namespace JxTech
