#pragma once

#include <cstdint>
#include <utility>

namespace JxTech
{

enum EIsdnProtocolDiscriminator : uint8_t
{
    eISDN_PD_MAINTENANCE = 0x03,
    eISDN_PD_Q931 = 0x08,
    eISDN_PD_MAINTENANCE_NI2 = 0x43
};

enum EIsdnMsgType : uint8_t
{
    eISDN_MSG_ALERTING = 0x01,
    eISDN_MSG_CALL_PROCEEDING = 0x02,
    eISDN_MSG_PROGRESS = 0x03,
    eISDN_MSG_SETUP = 0x05,
    eISDN_MSG_CONNECT = 0x07,
    eISDN_MSG_SETUP_ACKNOWLEDGE = 0x0D,
    eISDN_MSG_CONNECT_ACKNOWLEDGE = 0x0F,
    eISDN_MSG_USER_INFORMATION = 0x20,
    eISDN_MSG_SUSPEND_REJECT = 0x21,
    eISDN_MSG_RESUME_REJECT = 0x22,
    eISDN_MSG_HOLD = 0x24,
    eISDN_MSG_SUSPEND = 0x25,
    eISDN_MSG_RESUME = 0x26,
    eISDN_MSG_HOLD_ACKNOWLEDGE = 0x28,
    eISDN_MSG_SUSPEND_ACKNOWLEDGE = 0x2D,
    eISDN_MSG_RESUME_ACKNOWLEDGE = 0x2E,
    eISDN_MSG_HOLD_REJECT = 0x30,
    eISDN_MSG_RETRIEVE = 0x31,
    eISDN_MSG_RETRIEVE_ACKNOWLEDGE = 0x33,
    eISDN_MSG_RETRIEVE_REJECT = 0x37,
    eISDN_MSG_DISCONNECT = 0x45,
    eISDN_MSG_RESTART = 0x46,
    eISDN_MSG_RELEASE = 0x4D,
    eISDN_MSG_RESTART_ACKNOWLEDGE = 0x4E,
    eISDN_MSG_RELEASE_COMPLETE = 0x5A,
    eISDN_MSG_SEGMENT = 0x60,
    eISDN_MSG_FACILITY = 0x62,
    eISDN_MSG_NOTIFY = 0x6E,
    eISDN_MSG_STATUS_ENQUIRY = 0x75,
    eISDN_MSG_CONGESTION_CONTROL = 0x79,
    eISDN_MSG_INFORMATION = 0x7B,
    eISDN_MSG_STATUS = 0x7D,

    // Under a maintenance discriminator.
    eISDN_MSG_SERVICE_ACKNOWLEDGE = 0x07,
    eISDN_MSG_SERVICE = 0x0F
};

bool IsKnownMsgType(EIsdnMsgType eType); // Of call control.
const char* ConvertMsgType2Text(EIsdnMsgType eType, EIsdnProtocolDiscriminator ePd = eISDN_PD_Q931);

// Which side chose the call reference: this one, or the peer.
enum EIsdnCallDirection
{
    eISDN_OUTBOUND,
    eISDN_INBOUND
};

const char* ConvertDirection2Text(EIsdnCallDirection eDirection);

// The reference for a new outbound call: the next, from rnNext on and round again, that no call holds; when all are
// held, the next.
template <typename TPredicate>
int TakeCallRef(int& rnNext, bool bBasicRate, const TPredicate& isHeld)
{
    const int nHighest = bBasicRate ? 0x7F : 0x7FFF;
    int nTries = nHighest;
    int nCallRef = 0;
    do
    {
        nCallRef = std::exchange(rnNext, rnNext % nHighest + 1);
    }
    while (--nTries > 0 && isHeld(nCallRef));
    return nCallRef;
}

// The states of a call, on the user side and on the network side.
enum EIsdnState
{
    eU0_NULL_STATE = 1,
    eU1_CALL_INITIATED,
    eU2_OVERLAP_SENDING,
    eU3_OUTGOING_CALL_PROCEEDING,
    eU4_CALL_DELIVERED,
    eU6_CALL_PRESENT,
    eU7_CALL_RECEIVED,
    eU8_CONNECT_REQUEST,
    eU9_INCOMING_CALL_PROCEEDING,
    eU10_ACTIVE,
    eU11_DISCONNECT_REQUEST,
    eU12_DISCONNECT_INDICATION,
    eU15_SUSPEND_REQUEST,
    eU17_RESUME_REQUEST,
    eU19_RELEASE_REQUEST,
    eU25_OVERLAP_RECEIVING,
    eN0_NULL_STATE,
    eN1_CALL_INITIATED,
    eN2_OVERLAP_SENDING,
    eN3_OUTGOING_CALL_PROCEEDING,
    eN4_CALL_DELIVERED,
    eN6_CALL_PRESENT,
    eN7_CALL_RECEIVED,
    eN8_CONNECT_REQUEST,
    eN9_INCOMING_CALL_PROCEEDING,
    eN10_ACTIVE,
    eN11_DISCONNECT_REQUEST,
    eN12_DISCONNECT_INDICATION,
    eN15_SUSPEND_REQUEST,
    eN17_RESUME_REQUEST,
    eN19_RELEASE_REQUEST,
    eN22_CALL_ABORT,
    eN25_OVERLAP_RECEIVING
};

const char* CallStatetoText(EIsdnState eState);
uint8_t GetCallStateValue(EIsdnState eState); // The number in its name.

enum EIsdnL3TimerId
{
    eISDN_T301,
    eISDN_T302,
    eISDN_T303,
    eISDN_T304,
    eISDN_T305,
    eISDN_T306,
    eISDN_T307,
    eISDN_T308,
    eISDN_T309,
    eISDN_T310,
    eISDN_T312,
    eISDN_T313,
    eISDN_T314,
    eISDN_T316,
    eISDN_T317,
    eISDN_T318,
    eISDN_T319,
    eISDN_T320,
    eISDN_T321,
    eISDN_T322,
    eISDN_THLD,
    eISDN_TRET,
    eISDN_DIV_T1,
    eISDN_TIMER_NONE
};

const char* ConvertTimerToText(EIsdnL3TimerId eTimer);
int GetL3TimerMs(EIsdnL3TimerId eTimer, bool bNetworkSide); // -1 for one that this side does not run.

} // namespace JxTech
