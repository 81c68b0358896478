#pragma once

#include "SipCore/ISipRequestContext.h"

#include <algorithm>
#include <map>

namespace JxTech
{

inline constexpr const char* pszNO_ID = ""; // Of the only subscription to an event.

// Of the subscription that a REFER makes.
inline constexpr const char* pszREFER_EVENT = "refer";
inline constexpr uint32_t uREFER_EXPIRATION_SEC = 60;

// What both ends of a subscription write and read (RFC 3265).

// The Event header says which subscription a message belongs to.
struct SSipSubscriptionName
{
    CToken m_tokEvent{CToken::eCS_SIP_HEADER}; // Empty: there is no such header.
    CString m_strId;                           // Often empty.
};
SSipSubscriptionName GetSipSubscriptionName(const CHeaderList& rHeaders);
// Takes the place of any other one. The parameters may be null.
void SetSipSubscriptionName(CHeaderList& rHeaders, const SSipSubscriptionName& rstName,
                            std::unique_ptr<CGenParamList> pParams);

// The events and subscriptions of one end. A subscription has its name in m_stName, and in m_reqCtx its request that is
// under way.
template <typename TEvent, typename TSubscription>
struct SSipSubscriptions
{
    JxResult AddEvent(const CString& rstrEvent, const TEvent& rstEvent)
    {
        return m_mapEvents.emplace(CToken(CToken::eCS_SIP_HEADER, rstrEvent), rstEvent).second ? resS_OK
                                                                                               : resFE_DUPLICATE;
    }
    TEvent* FindEvent(const CString& rstrEvent)
    {
        const auto it = m_mapEvents.find(CToken(CToken::eCS_SIP_HEADER, rstrEvent));
        return it == m_mapEvents.end() ? nullptr : &it->second;
    }
    template <typename... TArguments>
    TSubscription* Add(TArguments&&... arguments)
    {
        return m_vecpSubscriptions.emplace_back(std::make_unique<TSubscription>(std::forward<TArguments>(arguments)...))
            .get();
    }
    TSubscription* Find(const CString& rstrEvent, const CString& rstrId) const
    {
        return FindIf([&](const TSubscription& rst) {
            return rst.m_stName.m_tokEvent == rstrEvent && rst.m_stName.m_strId == rstrId;
        });
    }
    TSubscription* Find(const SSipSubscriptionName& rstName) const { return Find(rstName.m_tokEvent, rstName.m_strId); }
    TSubscription* Find(const ISipRequestContext& rReqCtx) const
    {
        return FindIf([&](const TSubscription& rst) { return rst.m_reqCtx.Get() == &rReqCtx; });
    }

    std::map<CToken, TEvent> m_mapEvents;
    std::vector<std::unique_ptr<TSubscription>> m_vecpSubscriptions;

private:
    template <typename TCondition>
    TSubscription* FindIf(TCondition condition) const
    {
        const auto it = std::ranges::find_if(m_vecpSubscriptions,
                                             [&](const auto& rpSubscription) { return condition(*rpSubscription); });
        return it == m_vecpSubscriptions.end() ? nullptr : it->get();
    }
};

enum class ESipSubscriptionState
{
    eMISSING,
    eINVALID,
    ePENDING,
    eACTIVE,
    eTERMINATED
};
// Of a NOTIFY. States that are not known count as pending.
ESipSubscriptionState GetSipSubscriptionState(const CHeaderList& rNotifyHeaders);
// How long the subscription still lasts, when the NOTIFY says so.
bool GetSipSubscriptionExpires(const CHeaderList& rNotifyHeaders, uint32_t& ruSeconds);

// A header whose value is a number of seconds: false when it is missing or does not read as one.
bool GetSipSeconds(const CHeaderList& rHeaders, ESipHeaderType eType, uint32_t& ruSeconds);
void SetSipSeconds(CHeaderList& rHeaders, ESipHeaderType eType, uint32_t uSeconds);

// Whether a NOTIFY may have this body: without a Content-Type it is taken for what it should be.
bool HasSipContentType(const CSipPacket& rPacket, const char* pszType, const char* pszSubtype);
// The Accept header that says so.
std::unique_ptr<CSipHeader> MakeSipAccept(const char* pszType, const char* pszSubtype);

// resFE_FAIL: the context has no user-agent service.
JxResult ValidateSipUserAgent(IEComUnknown* pSvc);
// The subscription or the referral no longer needs the dialog.
void EndSipDialogUsage(IEComUnknown* pSvc);

} // namespace JxTech
