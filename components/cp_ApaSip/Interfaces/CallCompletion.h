#pragma once

#include "CallManager/CCallInterfaceId.h"
#include "CallManager/CCallProperties.h"

// A telephone asks to be rung when a destination that was busy (CCBS) or did not answer (CCNR) is free. "EpServ" keeps
// the request, "SipEp" watches the destination, and "Pots" leads to the telephone.
namespace JxTech
{

enum ECallCompletionKind : unsigned
{
    eCC_KIND_BUSY_SUBSCRIBER = 0,
    eCC_KIND_NO_REPLY = 1,
    eCC_KIND_REACTIVATION = 2 // The recall found the destination busy again.
};

enum ECallCompletionEnd : unsigned
{
    eCC_END_DEACTIVATED = 0,
    eCC_END_EXPIRED = 1,
    eCC_END_COMPLETED = 2
};

enum EPollCallCompletionResult : unsigned
{
    eCC_POLL_ABANDONED = 0, // The line had something else to do.
    eCC_POLL_BUSY = 1,
    eCC_POLL_NO_ANSWER = 2,
    eCC_POLL_CANCELLED = 3
};

enum ECallCompletionEvent : unsigned
{
    eCC_EVENT_TARGET_IDLE = 0,
    eCC_EVENT_TARGET_BUSY = 1,
    eCC_EVENT_TARGET_ACTIVE = 2, // Busy, and seen in a call.
    eCC_EVENT_TARGET_UNKNOWN = 3,
    eCC_EVENT_MONITORING_FAILURE = 4
};

// The call that is to be completed. Final properties are those that the routing has left: by them the destination is
// watched, while the new call is routed again, from what was requested.
struct SCallToComplete
{
    CCallInterfaceId m_source;
    CCallProperties m_sourceFinal;
    CCallInterfaceId m_destination;
    CCallProperties m_destinationRequested;
    CCallProperties m_destinationFinal;
};

// "EpServ", for "Pots" on the component's thread. Unknown ids are ignored.
class IEpServCallCompletionCtrl
{
public:
    virtual void ActivateCallCompletion(const SCallToComplete& rstCall, ECallCompletionKind eKind) = 0;
    virtual void RemoveCallCompletion(unsigned uId, ECallCompletionEnd eReason) = 0;
    virtual void RemoveLineCallCompletions(const CCallInterfaceId& rSource, ECallCompletionEnd eReason) = 0;
    virtual void CallCompletionPolled(unsigned uId, EPollCallCompletionResult eResult) = 0;

protected:
    ~IEpServCallCompletionCtrl() = default;
};

// "EpServ", for "SipEp" on any thread.
class ISipEpCallCompletionMgr
{
public:
    virtual void EvCallCompletionStatusA(unsigned uId, ECallCompletionEvent eEvent) = 0;

protected:
    ~ISipEpCallCompletionMgr() = default;
};

// "Pots", for "EpServ" on the component's thread.
class IPotsCallCompletionCtrl
{
public:
    // Rings the telephone, and calls the destination when it is lifted.
    virtual void ExecuteCallCompletionA(unsigned uId, const CCallInterfaceId& rSource,
                                        const CCallProperties& rDestination) = 0;
    // Tries the destination without disturbing the user.
    virtual void PollCallCompletionA(unsigned uId, const CCallInterfaceId& rSource,
                                     const CCallProperties& rDestination) = 0;
    virtual void CancelCallCompletionA(unsigned uId, const CCallInterfaceId& rSource) = 0; // Either of the two.

protected:
    ~IPotsCallCompletionCtrl() = default;
};

} // namespace JxTech
