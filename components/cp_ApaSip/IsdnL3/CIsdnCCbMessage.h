#pragma once

#include "IsdnBase/Q931.h"
#include "IsdnIe/CIsdnIes.h"

#include <optional>

namespace JxTech
{

enum EIsdnPrimitive
{
    eISDN_ABORT_INDICATION = 1,
    eISDN_ALERTING_INDICATION,
    eISDN_CONNECT_INDICATION,
    eISDN_DISCONNECT_INDICATION,
    eISDN_ERROR_INDICATION,
    eISDN_HOLD_INDICATION,
    eISDN_INFO_INDICATION,
    eISDN_MORE_INFO_INDICATION,
    eISDN_NOTIFY_INDICATION,
    eISDN_PROCEEDING_INDICATION,
    eISDN_PROGRESS_INDICATION,
    eISDN_REJECT_INDICATION,
    eISDN_RELEASE_CONFIRM,
    eISDN_RELEASE_INDICATION,
    eISDN_RESUME_CONFIRM,
    eISDN_RESUME_INDICATION,
    eISDN_RETRIEVE_INDICATION,
    eISDN_SETUP_CONFIRM,
    eISDN_SETUP_COMPLETE_INDICATION,
    eISDN_SETUP_INDICATION,
    eISDN_STATUS_INDICATION,
    eISDN_SUSPEND_CONFIRM,
    eISDN_SUSPEND_INDICATION,
    eISDN_TIMEOUT_INDICATION,
    eISDN_TIMEOUT_MANAGEMENT_INDICATION,
    eISDN_STATUS_MANAGEMENT_INDICATION,
    eISDN_MANAGEMENT_RESTART_CONFIRM,
    eISDN_MANAGEMENT_SERVICE_CONFIRM,
    eISDN_GLOBAL_RESTART_CONFIRM,
    eISDN_CONNECT_B_CHANNEL,
    eISDN_DISCONNECT_B_CHANNEL,
    eISDN_START_TONE,
    eISDN_STOP_TONE,
    eISDN_ALERTING_REQUEST,
    eISDN_DISCONNECT_REQUEST,
    eISDN_HOLD_REQUEST,
    eISDN_HOLD_CONFIRM,
    eISDN_HOLD_REJECT,
    eISDN_INFO_REQUEST,
    eISDN_MORE_INFO_REQUEST,
    eISDN_NOTIFY_REQUEST,
    eISDN_PROCEEDING_REQUEST,
    eISDN_PROGRESS_REQUEST,
    eISDN_REJECT_REQUEST,
    eISDN_RELEASE_REQUEST,
    eISDN_RESUME_REQUEST,
    eISDN_RESUME_REJECT_REQUEST,
    eISDN_RESUME_RESPONSE,
    eISDN_RETRIEVE_REQUEST,
    eISDN_RETRIEVE_CONFIRM,
    eISDN_RETRIEVE_REJECT,
    eISDN_SETUP_COMPLETE_REQUEST,
    eISDN_SETUP_REQUEST,
    eISDN_SETUP_RESPONSE,
    eISDN_STATUS_ENQUIRY_REQUEST,
    eISDN_SUSPEND_REJECT_REQUEST,
    eISDN_SUSPEND_RESPONSE,
    eISDN_SUSPEND_REQUEST,
    eISDN_MANAGEMENT_RESTART_REQUEST,
    eISDN_MANAGEMENT_SERVICE_REQUEST,
    eISDN_Q931_RESTART_REQUEST,
    eISDN_DATA_LINK_UP,
    eISDN_DATA_LINK_DOWN,
    eISDN_PHYSICAL_LINK_UP,
    eISDN_PHYSICAL_LINK_DOWN,
    eISDN_FACILITY_INDICATION,
    eISDN_FACILITY_REQUEST
};

// Names a call between the stack and the service.
class CIsdnCCbCall
{
public:
    static constexpr int nGLOBAL_CALL_REF = 0;
    static constexpr int nNEXT_CALL_REF = -1; // In a Setup Request: the stack chooses.

    bool operator==(const CIsdnCCbCall&) const = default;

    int m_nIfNum = 0;
    int m_nCallRef = nGLOBAL_CALL_REF;
    EIsdnCallDirection m_eDirection = eISDN_OUTBOUND;
    bool m_bBroadcast = false; // Only in a Setup Request: the call is offered to every terminal of the bus.
    int m_nTei = 0;
};

// One primitive of call control, on its way up or down.
class CIsdnCCbMessage
{
public:
    static const char* ConvertPrimitiveToText(EIsdnPrimitive ePrimitive);

    CIsdnCCbCall m_call;
    EIsdnPrimitive m_ePrimitive;
    CIsdnIes m_ies{};
    std::optional<int> m_nFirst{};              // In a Global Restart Confirm: that no more follow.
    EIsdnL3TimerId m_eTimer = eISDN_TIMER_NONE; // Of a Timeout Indication.
    CIsdnIes m_channelIes{}; // Of a Management Restart Request on its way down: all channels of the interface.
};

// Takes a message over to the thread of the other side. Any thread may call it.
class IIsdnCCbMessage
{
public:
    virtual void SendCCbMessage(CIsdnCCbMessage message) = 0;

protected:
    ~IIsdnCCbMessage() = default;
};

} // namespace JxTech
