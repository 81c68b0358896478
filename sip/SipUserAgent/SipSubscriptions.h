#pragma once

#include "SipTransport/CSipPacket.h"

namespace JxTech
{

class IEComUnknown;

// What both ends of a subscription write and read (RFC 3265).

// The Event header says which subscription a message belongs to.
struct SSipSubscriptionName
{
    CToken m_tokEvent{CToken::eCS_SIP_HEADER}; // Empty: there is no such header.
    CString m_strId;                           // Often empty.
};
SSipSubscriptionName GetSipSubscriptionName(const CHeaderList& rHeaders);
// Takes the place of any other one. The parameters may be null.
void SetSipSubscriptionName(CHeaderList& rHeaders, const SSipSubscriptionName& rstName, std::unique_ptr<CGenParamList> pParams);

enum class ESipSubscriptionState { eMISSING, eINVALID, ePENDING, eACTIVE, eTERMINATED };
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
