/*
 * Declares the contracts between the call control of one telephone and the service that runs it.
 * Requests go in through the line object: Initialize first, then message waiting and call
 * completion work. Settings are pulled through the provision interface whenever the line needs
 * them. What happens on the line goes back through the manager, which takes the line's id with
 * nearly every call because it is written to serve several lines. A call completion makes a round
 * trip: the line asks for one, is later told to execute or poll it under an id, and reports the
 * outcome with that same id.
 */
#pragma once

#include "Interfaces/CallCompletion.h"
#include "Interfaces/IAnalogInterface.h"
#include "Interfaces/IEpServProvision.h"

namespace JxTech
{

class IPotsCtrl;
class IPotsMgr;

// The base is virtual here and in IFxoProvision, so an object that implements both holds a single
// IAnalogProvision and a single GetCallerIdentityProperties.
class IFxsProvision : public virtual IAnalogProvision
{
public:
    // IFxoProvision has an ETimeout of its own that also starts at 0, so a bare number means
    // nothing without its interface.
    enum ETimeout : unsigned
    {
        eTIMEOUT_DISCONNECT_DELAY = 0,
        eTIMEOUT_BYPASS_DEACTIVATION = 1,
        eTIMEOUT_POWER_DROP_ON_DISCONNECT = 2,
        eTIMEOUT_AUTO_CANCEL = 3
    };

    enum EFeature : unsigned
    {
        eFEATURE_MWI_TONE = 0,
        eFEATURE_MWI_VISUAL = 1,
        eFEATURE_INBAND_RINGBACK = 2,
        eFEATURE_POWER_DROP_AT_SHUTDOWN = 3,
        eFEATURE_FLASH_AND_DIGIT = 4 // Services are chosen by a digit after the hook flash.
    };

    enum ELineSupervisionMode : unsigned
    {
        eSUPERVISION_NONE = 0,
        eSUPERVISION_DROP_ON_DISCONNECT = 1,
        eSUPERVISION_REVERSAL_ON_IDLE = 2,
        eSUPERVISION_REVERSAL_ON_ESTABLISHED = 3
    };

    virtual unsigned GetFxsTimeoutMs(const CCallInterfaceId& rId, ETimeout eTimeout) = 0;
    virtual bool IsFxsFeatureEnabled(const CCallInterfaceId& rId, EFeature eFeature) = 0;
    // Takes no line id, unlike its neighbours: one mode holds for all telephones, and the modes
    // exclude each other.
    virtual ELineSupervisionMode GetLineSupervisionMode() = 0;
    virtual CString GetPrivateCallingPartyName(const CCallInterfaceId& rId) = 0; // Shown for who hides his own.

protected:
    ~IFxsProvision() = default;
};

class IFxsInterfaceMgr : public virtual IAnalogInterfaceMgr
{
public:
    // What the operator is told.
    enum ENotification : unsigned
    {
        // With one call id.
        eNOTIFY_CALL_HOLD = 0,
        eNOTIFY_CALL_UNHOLD = 1,
        // The values are grouped by the arguments they need, not by number, and together they fill
        // 0 to 17 without a gap. A new one needs an explicit value from 18 on.
        eNOTIFY_CALL_WAITING = 7,
        // With two.
        eNOTIFY_ATTENDED_TRANSFER = 2,
        eNOTIFY_BLIND_TRANSFER = 3,
        eNOTIFY_CONFERENCE_START = 4,
        eNOTIFY_CONFERENCE_END = 6,
        // With the destination.
        eNOTIFY_FORWARD_UNCONDITIONAL = 9,
        eNOTIFY_FORWARD_NO_ANSWER = 10,
        eNOTIFY_FORWARD_ON_BUSY = 11,
        // With nothing.
        eNOTIFY_CONFERENCE_NO_RESOURCE = 5,
        eNOTIFY_SECOND_CALL = 8,
        eNOTIFY_MESSAGE_WAITING = 15,
        eNOTIFY_NO_MESSAGE_WAITING = 16,
        eNOTIFY_AUTO_CANCEL_TIMEOUT = 17,
        // For PowerProtectionEventA, and only these.
        eNOTIFY_POWER_PROTECTION_START = 12,
        eNOTIFY_POWER_PROTECTION_END = 13,
        eNOTIFY_POWER_PROTECTION_LOWER_LOOP_CURRENT = 14
    };

    // The defaults fit the groups of ENotification: a hold passes uFirst alone, a transfer both
    // ids, and a forwarding must write out two zeros to reach pDestination.
    virtual void ServiceNotificationA(const CCallInterfaceId& rId, ENotification eNotification, unsigned uFirst = 0,
                                      unsigned uSecond = 0, const CCallProperties* pDestination = nullptr) = 0;
    virtual void PowerProtectionEventA(const CCallInterfaceId& rId, ENotification eNotification, int nValue) = 0;

    virtual void ActivateForwardA(const CCallInterfaceId& rId, IEpServProvision::EForwardType eType,
                                  const CCallProperties& rTarget) = 0;
    virtual void DeactivateForwardA(const CCallInterfaceId& rId, IEpServProvision::EForwardType eType) = 0;

    // No id is passed, since the line has none yet; it first meets one in ExecuteCallCompletionA
    // or PollCallCompletionA.
    virtual void AddCallCompletionA(const SCallToComplete& rstCall, ECallCompletionKind eKind) = 0;
    virtual void CallCompletionResultA(const CCallInterfaceId& rId, unsigned uCallCompletionId,
                                       ECallCompletionEnd eResult) = 0;
    virtual void RemoveCallCompletionsA(const CCallInterfaceId& rId,
                                        ECallCompletionEnd eResult) = 0; // All of the line.
    virtual void PollCallCompletionResultA(const CCallInterfaceId& rId, unsigned uCallCompletionId,
                                           EPollCallCompletionResult eResult) = 0;

protected:
    ~IFxsInterfaceMgr() = default;
};

// The call control of one telephone.
class IFxsInterface : public IAnalogInterface
{
public:
    static constexpr SEComGuid ms_iid{"IFxsInterface"};
    static constexpr SEComGuid ms_clsid{"CFxsInterface"};

    virtual void Initialize(const SAnalogLine& rstLine, IPotsCtrl* pPotsCtrl, IFxsProvision* pFxsProvision,
                            IFxsInterfaceMgr* pFxsMgr) = 0;

    virtual void SetMessageIsWaitingA(bool bWaiting) = 0;

    // The source that IPotsCallCompletionCtrl names is dropped here, because this object is the
    // source.
    virtual void ExecuteCallCompletionA(unsigned uId, const CCallProperties& rDestination) = 0;
    virtual void PollCallCompletionA(unsigned uId, const CCallProperties& rDestination) = 0;
    virtual void CancelCallCompletionA(unsigned uId) = 0;

    virtual IPotsMgr* GetPotsMgr() = 0;
    virtual unsigned GetChannelId() = 0;

protected:
    ~IFxsInterface() = default;
};

} // namespace JxTech
