#include "IsdnBase/Q931.h"

#include "IsdnBase/IsdnTrace.h"

#include <algorithm>

namespace JxTech
{

namespace
{

constexpr SIsdnText astCALL_MESSAGES[] = {
    {eISDN_MSG_ALERTING, "Alerting"},
    {eISDN_MSG_CALL_PROCEEDING, "Call Proceeding"},
    {eISDN_MSG_PROGRESS, "Progress"},
    {eISDN_MSG_SETUP, "Setup"},
    {eISDN_MSG_CONNECT, "Connect"},
    {eISDN_MSG_SETUP_ACKNOWLEDGE, "Setup Acknowledge"},
    {eISDN_MSG_CONNECT_ACKNOWLEDGE, "Connect Acknowledge"},
    {eISDN_MSG_USER_INFORMATION, "User Information"},
    {eISDN_MSG_SUSPEND_REJECT, "Suspend Reject"},
    {eISDN_MSG_RESUME_REJECT, "Resume Reject"},
    {eISDN_MSG_HOLD, "Hold"},
    {eISDN_MSG_SUSPEND, "Suspend"},
    {eISDN_MSG_RESUME, "Resume"},
    {eISDN_MSG_HOLD_ACKNOWLEDGE, "Hold Acknowledge"},
    {eISDN_MSG_SUSPEND_ACKNOWLEDGE, "Suspend Acknowledge"},
    {eISDN_MSG_RESUME_ACKNOWLEDGE, "Resume Acknowledge"},
    {eISDN_MSG_HOLD_REJECT, "Hold Reject"},
    {eISDN_MSG_RETRIEVE, "Retrieve"},
    {eISDN_MSG_RETRIEVE_ACKNOWLEDGE, "Retrieve Acknowledge"},
    {eISDN_MSG_RETRIEVE_REJECT, "Retrieve Reject"},
    {eISDN_MSG_DISCONNECT, "Disconnect"},
    {eISDN_MSG_RESTART, "Restart"},
    {eISDN_MSG_RELEASE, "Release"},
    {eISDN_MSG_RESTART_ACKNOWLEDGE, "Restart Acknowledge"},
    {eISDN_MSG_RELEASE_COMPLETE, "Release Complete"},
    {eISDN_MSG_SEGMENT, "Segment"},
    {eISDN_MSG_FACILITY, "Facility"},
    {eISDN_MSG_NOTIFY, "Notify"},
    {eISDN_MSG_STATUS_ENQUIRY, "Status Enquiry"},
    {eISDN_MSG_CONGESTION_CONTROL, "Congestion Control"},
    {eISDN_MSG_INFORMATION, "Information"},
    {eISDN_MSG_STATUS, "Status"},
};

constexpr SIsdnText astMAINTENANCE_MESSAGES[] = {
    {eISDN_MSG_SERVICE_ACKNOWLEDGE, "Service Acknowledge"},
    {eISDN_MSG_SERVICE, "Service"},
};

// By EIsdnState: the value for a Call State element, and the name.
constexpr SIsdnText astSTATES[] = {
    {0, "Unknown State !!!"},
    {0, "U0_NULL_STATE"},
    {1, "U1_CALL_INITIATED"},
    {2, "U2_OVERLAP_SENDING"},
    {3, "U3_OUTGOING_CALL_PROCEEDING"},
    {4, "U4_CALL_DELIVERED"},
    {6, "U6_CALL_PRESENT"},
    {7, "U7_CALL_RECEIVED"},
    {8, "U8_CONNECT_REQUEST"},
    {9, "U9_INCOMING_CALL_PROCEEDING"},
    {10, "U10_ACTIVE"},
    {11, "U11_DISCONNECT_REQUEST"},
    {12, "U12_DISCONNECT_INDICATION"},
    {15, "U15_SUSPEND_REQUEST"},
    {17, "U17_RESUME_REQUEST"},
    {19, "U19_RELEASE_REQUEST"},
    {25, "U25_OVERLAP_RECEIVING"},
    {0, "N0_NULL_STATE"},
    {1, "N1_CALL_INITIATED"},
    {2, "N2_OVERLAP_SENDING"},
    {3, "N3_OUTGOING_CALL_PROCEEDING"},
    {4, "N4_CALL_DELIVERED"},
    {6, "N6_CALL_PRESENT"},
    {7, "N7_CALL_RECEIVED"},
    {8, "N8_CONNECT_REQUEST"},
    {9, "N9_INCOMING_CALL_PROCEEDING"},
    {10, "N10_ACTIVE"},
    {11, "N11_DISCONNECT_REQUEST"},
    {12, "N12_DISCONNECT_INDICATION"},
    {15, "N15_SUSPEND_REQUEST"},
    {17, "N17_RESUME_REQUEST"},
    {19, "N19_RELEASE_REQUEST"},
    {22, "N22_CALL_ABORT"},
    {25, "N25_OVERLAP_RECEIVING"},
};

const SIsdnText& GetState(size_t uState)
{
    return astSTATES[uState < std::size(astSTATES) ? uState : 0];
}

struct STimerRow
{
    const char* m_pszName;
    int m_nNetworkMs;
    int m_nUserMs;
};

// By EIsdnL3TimerId.
constexpr STimerRow astTIMERS[eISDN_TIMER_NONE + 1] = {
    {"T301", 180000, 180000}, {"T302", 15000, 15000},   {"T303", 4000, 4000},   {"T304", -1, -1},
    {"T305", 30000, 30000},   {"T306", 30000, -1},      {"T307", -1, -1},       {"T308", 4000, 4000},
    {"T309", 30000, 30000},   {"T310", 10000, 120000},  {"T312", 6000, -1},     {"T313", 4000, 4000},
    {"T314", -1, -1},         {"T316", 120000, 120000}, {"T317", 90000, 90000}, {"T318", -1, -1},
    {"T319", -1, -1},         {"T320", -1, -1},         {"T321", -1, -1},       {"T322", -1, -1},
    {"THld", 4000, 4000},     {"TRet", 3999, 4000},     {"Div-T1", -1, 10000},  {"invalid", -1, -1},
};

const STimerRow& GetTimer(size_t uTimer)
{
    return astTIMERS[std::min<size_t>(uTimer, eISDN_TIMER_NONE)];
}

} // namespace

bool IsKnownMsgType(EIsdnMsgType eType)
{
    return FindIsdnText(astCALL_MESSAGES, eType, nullptr) != nullptr;
}

const char* ConvertMsgType2Text(EIsdnMsgType eType, EIsdnProtocolDiscriminator ePd)
{
    std::span<const SIsdnText> texts;
    if (ePd == eISDN_PD_Q931)
    {
        texts = astCALL_MESSAGES;
    }
    else if (ePd == eISDN_PD_MAINTENANCE || ePd == eISDN_PD_MAINTENANCE_NI2)
    {
        texts = astMAINTENANCE_MESSAGES;
    }
    return FindIsdnText(texts, eType, "Unknown message type !");
}

const char* ConvertDirection2Text(EIsdnCallDirection eDirection)
{
    return eDirection == eISDN_OUTBOUND ? "Outbound" : eDirection == eISDN_INBOUND ? "Inbound" : "Error";
}

const char* CallStatetoText(EIsdnState eState)
{
    return GetState(eState).m_pszText;
}

uint8_t GetCallStateValue(EIsdnState eState)
{
    return static_cast<uint8_t>(GetState(eState).m_nValue);
}

const char* ConvertTimerToText(EIsdnL3TimerId eTimer)
{
    return GetTimer(eTimer).m_pszName;
}

int GetL3TimerMs(EIsdnL3TimerId eTimer, bool bNetworkSide)
{
    return bNetworkSide ? GetTimer(eTimer).m_nNetworkMs : GetTimer(eTimer).m_nUserMs;
}

} // namespace JxTech
