#pragma once

#include "SipCore/ISipClientTransaction.h"

namespace JxTech
{

class ISipSessionTimerSvc;

inline constexpr SEComGuid CLSID_CSipSessionTimerSvc{"CSipSessionTimerSvc"};

class ISipSessionTimerMgr
{
public:
    // A received INVITE or UPDATE was answered with 422.
    virtual void EvRequestIntervalTooSmall(ISipSessionTimerSvc& rSvc, void* pOpaque, const CSipPacket& rRequest) = 0;
    // The peer wants a longer interval, which the next request has: it may be sent again as it is.
    virtual void EvIntervalTooSmall(ISipSessionTimerSvc& rSvc, ISipClientEventControl& rControl,
                                    const CSipPacket& rResponse) = 0;
    // By an INVITE or an UPDATE, now. It comes once more when that was in vain.
    virtual void EvRefreshNeeded(ISipSessionTimerSvc& rSvc) = 0;
    virtual void EvSessionExpiring(ISipSessionTimerSvc& rSvc) = 0; // Nobody has refreshed it: time to hang up.

protected:
    ~ISipSessionTimerMgr() = default;
};

// Agrees with the peer how often a session is refreshed, and who does it (RFC 4028). It only tells when; the
// application sends the requests.
class ISipSessionTimerSvc : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipSessionTimerSvc"};

    enum ERefresher : unsigned
    {
        eREFRESHER_NONE = 0,
        eREFRESHER_LOCAL = 1,
        eREFRESHER_REMOTE = 2
    };

    virtual JxResult SetManager(ISipSessionTimerMgr* pMgr) = 0;

    virtual void EnableSessionTimer(bool bUseSessionExpires, bool bUseMinSE) = 0;
    // Both answer resSW_WARNING when a minimum has raised the value, or the interval.
    virtual JxResult SetSessionExpires(uint32_t uSeconds) = 0;
    virtual JxResult SetMinSE(uint32_t uSeconds) = 0;
    virtual void SetPreferredRefresher(ERefresher eRefresher) = 0;
    virtual uint32_t GetSessionExpires() const = 0;
    virtual uint32_t GetMinSE() const = 0;
    // How long before the end of the interval the events come; 0: by the usual rules.
    virtual JxResult SetExpirationThresholds(uint32_t uRefreshSeconds, uint32_t uExpirationSeconds) = 0;
    virtual void Reset() = 0;
    // resFE_UNEXPECTED: it is the peer who refreshes.
    virtual JxResult RestartTimers() = 0;
    // With a peer that does not know session timers there is then none.
    virtual void SetPeerSupportRequired(bool bRequired) = 0;

protected:
    ~ISipSessionTimerSvc() = default;
};

} // namespace JxTech
