#pragma once

#include "IsdnQ931/CIsdnStep.h"

#include <variant>

namespace JxTech
{

// The state machine of a call is a table, parted by subject. A row reads as Q.931 does:
//
//     On(eISDN_MSG_ALERTING).In(U3).Stop(T310).Start(T301).Up(eISDN_ALERTING_INDICATION).To(U4)
//
// The first row that fits is taken. A row without In fits every state; one that does nothing swallows the input.
namespace Q931
{

// clang-format off
inline constexpr EIsdnState
    U0 = eU0_NULL_STATE, U1 = eU1_CALL_INITIATED, U2 = eU2_OVERLAP_SENDING,
    U3 = eU3_OUTGOING_CALL_PROCEEDING, U4 = eU4_CALL_DELIVERED, U6 = eU6_CALL_PRESENT,
    U7 = eU7_CALL_RECEIVED, U8 = eU8_CONNECT_REQUEST, U9 = eU9_INCOMING_CALL_PROCEEDING,
    U10 = eU10_ACTIVE, U11 = eU11_DISCONNECT_REQUEST, U12 = eU12_DISCONNECT_INDICATION,
    U15 = eU15_SUSPEND_REQUEST, U17 = eU17_RESUME_REQUEST, U19 = eU19_RELEASE_REQUEST,
    U25 = eU25_OVERLAP_RECEIVING, N0 = eN0_NULL_STATE, N1 = eN1_CALL_INITIATED,
    N2 = eN2_OVERLAP_SENDING, N3 = eN3_OUTGOING_CALL_PROCEEDING, N4 = eN4_CALL_DELIVERED,
    N6 = eN6_CALL_PRESENT, N7 = eN7_CALL_RECEIVED, N8 = eN8_CONNECT_REQUEST,
    N9 = eN9_INCOMING_CALL_PROCEEDING, N10 = eN10_ACTIVE, N11 = eN11_DISCONNECT_REQUEST,
    N12 = eN12_DISCONNECT_INDICATION, N15 = eN15_SUSPEND_REQUEST, N17 = eN17_RESUME_REQUEST,
    N19 = eN19_RELEASE_REQUEST, N22 = eN22_CALL_ABORT, N25 = eN25_OVERLAP_RECEIVING;
inline constexpr EIsdnL3TimerId
    T301 = eISDN_T301, T302 = eISDN_T302, T303 = eISDN_T303, T304 = eISDN_T304, T305 = eISDN_T305,
    T306 = eISDN_T306, T307 = eISDN_T307, T308 = eISDN_T308, T309 = eISDN_T309, T310 = eISDN_T310,
    T312 = eISDN_T312, T313 = eISDN_T313, T318 = eISDN_T318, T319 = eISDN_T319, T322 = eISDN_T322;
// clang-format on

// What the machine of one terminal of a bus tells its call.
struct STerminalReport
{
    bool operator==(const STerminalReport&) const = default;
    EIsdnPrimitive m_ePrimitive;
};

// A request of the service, a message of the peer, an expiry, an event of the call's link, or a terminal's report.
using TInput = std::variant<EIsdnPrimitive, EIsdnMsgType, EIsdnL3TimerId, ELapdDlPrimitive, STerminalReport>;

class CTransition
{
    // Before the table's words: a constant cannot be made of what is only defined below.
    static constexpr uint64_t Mask(auto... eValues) { return ((uint64_t{1} << eValues) | ...); }

    template <class FIELD>
    constexpr CTransition With(FIELD& rField, FIELD value)
    {
        rField = value;
        return *this;
    }

public:
    using TCondition = bool (*)(const CIsdnStep&);
    using TAction = void (*)(CIsdnStep&);

    constexpr explicit CTransition(TInput input) : m_input(input) {}

    constexpr CTransition In(std::same_as<EIsdnState> auto... eStates) { return With(m_uStates, Mask(eStates...)); }
    constexpr CTransition If(TCondition pfnCondition) { return With(m_pfnCondition, pfnCondition); }

    // What it does, in this order. Send and Up pass on the elements that came with the input.
    constexpr CTransition Stop(std::same_as<EIsdnL3TimerId> auto... eTimers) { return With(m_uStop, Mask(eTimers...)); }
    constexpr CTransition Send(EIsdnMsgType eType) { return With(m_eSend, std::optional(eType)); }
    constexpr CTransition Start(EIsdnL3TimerId eTimer) { return With(m_eStart, std::optional(eTimer)); }
    constexpr CTransition Up(EIsdnPrimitive ePrimitive, std::optional<int> nParameter = {})
    {
        m_nParameter = nParameter;
        return With(m_eUp, std::optional(ePrimitive));
    }
    constexpr CTransition Do(TAction pfnAction) { return With(m_pfnAction, pfnAction); }
    constexpr CTransition To(EIsdnState eState) { return With(m_eNext, std::optional(eState)); }

    bool Fits(const TInput& rInput, const CIsdnStep& rStep) const;
    void Run(CIsdnStep& rStep) const;

private:
    TInput m_input;
    uint64_t m_uStates = UINT64_MAX;
    TCondition m_pfnCondition = nullptr;
    uint64_t m_uStop = 0;
    std::optional<EIsdnMsgType> m_eSend;
    std::optional<EIsdnL3TimerId> m_eStart;
    std::optional<EIsdnPrimitive> m_eUp;
    std::optional<int> m_nParameter;
    TAction m_pfnAction = nullptr;
    std::optional<EIsdnState> m_eNext;
};

constexpr CTransition On(TInput input)
{
    return CTransition(input);
}

inline bool IsQsig(const CIsdnStep& rStep)
{
    return rStep.GetInfo().IsQsig();
}

template <CTransition::TCondition pfnCONDITION>
bool Not(const CIsdnStep& rStep)
{
    return !pfnCONDITION(rStep);
}

// Actions and conditions that stand in more than one part of the table.
void CompleteRelease(CIsdnStep& rStep);
void ReportDisconnect(CIsdnStep& rStep);
void KeepCauses(CIsdnStep& rStep);
bool IsPeersStateCompatible(const CIsdnStep& rStep);
bool HasPeerNoCall(const CIsdnStep& rStep);

using TTransitions = std::span<const CTransition>;

extern const TTransitions g_broadcast; // Only for a call that is offered to a bus, and then before the others.
extern const TTransitions g_establishment;
extern const TTransitions g_clearing;
extern const TTransitions g_services;
extern const TTransitions g_supervision;

// False when no row fits.
bool RunTransition(const TInput& rInput, CIsdnStep& rStep);

} // namespace Q931

} // namespace JxTech
