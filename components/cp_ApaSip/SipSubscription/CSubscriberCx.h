#pragma once

#include "SipLease/CLeaseCx.h"
#include "SipUserAgent/Subscriptions/ISipSubscriberSvc.h"

namespace JxTech
{

struct SNotifyAnswer
{
    uint16_t m_uStatusCode = 200;
    const char* m_pszReason = nullptr; // Null: the usual one.
};

// One attempt of a subscription, whatever its event: a SUBSCRIBE dialog with its refreshes, its NOTIFYs and its end.
class CSubscriberCx : public CLeaseCx, private ISipSubscriberMgr
{
public:
    static constexpr uint32_t ms_uEXPIRATION_S = 3600;

    static constexpr const char* ms_apszSTATES[] = {"ROOT",       "IDLE",          "SUBSCRIBING",
                                                    "SUBSCRIBED", "UNSUBSCRIBING", "TERMINATED"};
    static constexpr const char* ms_apszEVENTS[] = {"SUBSCRIBE", "TERMINATE", "SUCCESS", "FAILURE",
                                                    "EXPIRING",  "EXPIRED",   "SRVTERM"};

    JxResult Initialize(const SAddresses& rstAddresses);

protected:
    CSubscriberCx(ILeaseCxMgr& rMgr, CStorage& rStorage, const SNames& rstNames, SIdentity stIdentity,
                  const char* pszEvent);

    virtual SNotifyAnswer InterpretNotify(const CSipPacket& rNotify) = 0;
    virtual std::unique_ptr<CHeaderList> CreateHeaders() const { return nullptr; }
    // The NOTIFY is the one that ends the subscription.
    virtual SLeaseFailure::ERetry ChooseRetry(const CSipPacket& rNotify) const { return SLeaseFailure::eRETRY_LATER; }
    // Else the 2xx to the last SUBSCRIBE ends it.
    virtual bool WaitsForLastNotify() const = 0;

private:
    std::optional<SLeaseFailure::EReason> Send(int nState) override;
    bool AcceptAbort() const override;
    void OnServerTerminated(SLeaseFailure::ERetry eRetry) override;
    void OnReleased() override;
    void EndIfUnsubscribed();
    void Answer(ISipServerEventControl& rControl, const CSipPacket& rNotify);
    void OnRefused(ISipClientEventControl& rControl, const CSipPacket& rResponse);

    void EvProgress(ISipSubscriberSvc&, ISipClientEventControl& rControl, const CString&, const CString&,
                    const CSipPacket&) override;
    void EvSuccess(ISipSubscriberSvc&, ISipClientEventControl& rControl, const CString&, const CString&,
                   const CSipPacket&) override;
    void EvIntervalTooSmall(ISipSubscriberSvc&, ISipClientEventControl& rControl, uint32_t, const CString&,
                            const CString&, const CSipPacket& rResponse) override;
    void EvFailure(ISipSubscriberSvc&, ISipClientEventControl& rControl, const CString&, const CString&,
                   const CSipPacket& rResponse) override;
    void EvNotified(ISipSubscriberSvc&, ISipServerEventControl& rControl, const CString&, const CString&,
                    const CSipPacket& rNotify) override;
    void EvTerminated(ISipSubscriberSvc&, ISipServerEventControl& rControl, const CString&, const CString&,
                      const CSipPacket& rNotify) override;
    void EvInvalidNotify(ISipSubscriberSvc&, void*, const CSipPacket&, JxResult) override;
    void EvExpiring(ISipSubscriberSvc&, const CString&, const CString&) override;
    void EvExpired(ISipSubscriberSvc&, const CString&, const CString&) override;

    const CString m_strEvent;
    CCoreTimer m_justGranted{[] {}};
    std::optional<SLeaseFailure::ERetry> m_eServerEnd; // What the NOTIFY said that has ended the subscription.
    unsigned m_uRaises = 0;                            // Of the expiration, since the last 2xx.
    bool m_bSubscribed = false;                        // The next SUBSCRIBE is a refresh.
    bool m_bUnsubscribeCompleted = false;
};

} // namespace JxTech
