#pragma once

#include "Interfaces/IAnalogInterface.h"

namespace JxTech
{

class IPstnCtrl;
class IPstnMgr;

class IFxoProvision : public virtual IAnalogProvision
{
public:
    enum ETimeout : unsigned
    {
        eTIMEOUT_LINE_VERIFICATION = 0,
        eTIMEOUT_DIAL_TONE_DETECTION = 1,
        eTIMEOUT_PRE_DIAL = 2, // The operator's wish; the longer of this and the country's counts.
        eTIMEOUT_PRE_DIAL_COUNTRY = 3,
        eTIMEOUT_CONNECTION_GUARD = 4, // Between the connection of the line and that of the other side.
        eTIMEOUT_BEFORE_ANSWERING_COUNTRY = 5,
        eTIMEOUT_BEFORE_ANSWERING = 6,
        eTIMEOUT_END_ON_CALL_FAILURE = 7,
        // The country's three times for blocking outgoing calls after a call.
        eTIMEOUT_BLOCKING_FIRST = 8,
        eTIMEOUT_BLOCKING_SECOND = 9,
        eTIMEOUT_BLOCKING_THIRD = 10,
        eTIMEOUT_END_ON_SILENCE = 11
    };

    enum EFeature : unsigned
    {
        eFEATURE_LINE_VERIFICATION = 0,
        eFEATURE_DIAL_TONE_DETECTION = 1,
        eFEATURE_ANSWER_ON_CALLER_ID = 2,
        eFEATURE_INCOMING_CALLS = 3,
        eFEATURE_WAIT_FOR_CALLEE = 4, // Only with an automatic call.
        eFEATURE_END_ON_CALL_FAILURE = 5,
        eFEATURE_BLOCKING_AFTER_CALL = 6
    };

    enum ENotAllowedBehavior : unsigned
    {
        eNOT_ALLOWED_DO_NOT_ANSWER = 0,
        eNOT_ALLOWED_PLAY_CONGESTION_TONE = 1,
        eNOT_ALLOWED_UNKNOWN = 2 // No such line.
    };

    // Which sides must be silent for a call to be ended.
    enum ESilenceDetectionMode : unsigned
    {
        eSILENCE_DISABLED = 0,
        eSILENCE_LOCAL = 1,
        eSILENCE_NETWORK = 2,
        eSILENCE_BOTH = 3,
        eSILENCE_EITHER = 4
    };

    virtual unsigned GetFxoTimeoutMs(const CCallInterfaceId& rId, ETimeout eTimeout) = 0;
    virtual bool IsFxoFeatureEnabled(const CCallInterfaceId& rId, EFeature eFeature) = 0;
    virtual ENotAllowedBehavior GetIncomingCallNotAllowedBehavior(const CCallInterfaceId& rId) = 0;
    virtual ESilenceDetectionMode GetSilenceDetectionMode() = 0;

protected:
    ~IFxoProvision() = default;
};

class IFxoInterfaceMgr : public virtual IAnalogInterfaceMgr
{
public:
    enum ELineStatus : unsigned
    {
        eLINK_DOWN = 0,
        eLINK_UP = 1,
        eLINK_UNKNOWN = 2
    };

    virtual void SetLinkStatusA(const CCallInterfaceId& rId, ELineStatus eStatus) = 0;

protected:
    ~IFxoInterfaceMgr() = default;
};

// The call control of one line to the telephone network.
class IFxoInterface : public IAnalogInterface
{
public:
    static constexpr SEComGuid ms_iid{"IFxoInterface"};
    static constexpr SEComGuid ms_clsid{"CFxoInterface"};

    virtual void Initialize(const SAnalogLine& rstLine, IPstnCtrl* pPstnCtrl, IFxoProvision* pFxoProvision,
                            IFxoInterfaceMgr* pFxoMgr) = 0;

    virtual IPstnMgr* GetPstnMgr() = 0;

protected:
    ~IFxoInterface() = default;
};

} // namespace JxTech
