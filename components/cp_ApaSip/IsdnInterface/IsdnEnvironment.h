/*
 * Gives the ISDN call code its common ground: trace macros that put line, channel and call
 * reference in front of a message, the numbers of the notifications, and a bundle of references to
 * the services around the calls. The macros work on whatever object offers the getters they use.
 * The bundle is complete only after the multiplexer has set its two pointers.
 */
#pragma once

#include "CallManager/CCallTable.h"
#include "CallManager/ICallInterface.h"
#include "CallManager/ReleaseCauses.h"
#include "Interfaces/EndpointAdministration.h"
#include "Interfaces/ICallServicesProvision.h"
#include "IsdnBase/IIsdnInterfaceEvent.h"
#include "IsdnInterface/IIsdnInterfaceProvision.h"
#include "LineControl/LineControls.h"
#include "NlmCore/VornDiagnosticTrace.h"

namespace JxTech
{

#define IsdnTrace(level, ...) VornDiagnosticTrace(ePACKAGE_ISDN_INTERFACE, level, __VA_ARGS__)

// With the numbers of the line, the B channel and the call reference.
#define IsdnLineTrace(rOf, level, format, ...)                                                                         \
    IsdnTrace(level, "L%d - " format, (rOf).GetLineId() __VA_OPT__(, ) __VA_ARGS__)
// The prefix is joined to the format at compile time, so the format must be a string literal. The
// first argument is evaluated more than once and should have no side effects; __VA_OPT__ drops the
// comma when no values follow.
#define IsdnCallTrace(rOf, level, format, ...)                                                                         \
    IsdnTrace(level, "L%d B%d - " format, (rOf).GetLineId(), (rOf).GetBChannel() __VA_OPT__(, ) __VA_ARGS__)
// For objects that also have GetCallRef.
#define IsdnCallRefTrace(rOf, level, format, ...)                                                                      \
    IsdnTrace(level, "L%d B%d R%d - " format, (rOf).GetLineId(), (rOf).GetBChannel(),                                  \
              (rOf).GetCallRef() __VA_OPT__(, ) __VA_ARGS__)

// The numbers of IIsdnInterfaceEvent::NotifyEvent.
enum EIsdnNotification : uint32_t
{
    // Each value is written out, so a new entry can go into a gap without shifting the others.
    eISDN_NOTE_LINK_UP = 5,
    eISDN_NOTE_SIGNALING_UP = 10,
    eISDN_NOTE_LINK_DOWN = 15,
    eISDN_NOTE_SIGNALING_DOWN = 20,
    eISDN_NOTE_CHANNEL_FREE = 30,
    eISDN_NOTE_CHANNEL_USED = 40,
    eISDN_NOTE_GRACEFUL_LOCK = 50,
    eISDN_NOTE_ABRUPT_LOCK = 60,
    eISDN_NOTE_LOCKED = 70,
    eISDN_NOTE_UNLOCKED = 80,
    eISDN_NOTE_LINE_IS_LOCKED = 90,
    eISDN_NOTE_MAX_CALLS = 100,
    eISDN_NOTE_LIMIT_REACHED = 105,
    eISDN_NOTE_INVALID_CHANNEL = 107,
    eISDN_NOTE_CHANNELS_WITHOUT_DSP = 110,
    eISDN_NOTE_TIMER_EXPIRED_ONCE = 130,
    eISDN_NOTE_TIMER_EXPIRED_TWICE = 150,
    eISDN_NOTE_AUTO_CANCEL = 155,
    eISDN_NOTE_MISSING_CAPABILITY = 160,
    eISDN_NOTE_UNIMPLEMENTED_CAPABILITY = 170,
    eISDN_NOTE_INCOMPATIBLE_CAPABILITY = 180,
    eISDN_NOTE_NO_CALLED_NUMBER = 190,
    eISDN_NOTE_NO_DIAL_MAP = 200,
    eISDN_NOTE_INVALID_CALLING_DIGITS = 210,
    eISDN_NOTE_RESTART_RELEASES_CALL = 220,
    eISDN_NOTE_CALL_DESTROYED = 240,
    eISDN_NOTE_DISCONNECT_WITHOUT_CAUSE = 250,
    eISDN_NOTE_BAD_RESTART = 300,
    eISDN_NOTE_UNHANDLED_MESSAGE = 310,
    eISDN_NOTE_HOLD_DISABLED = 320,
    eISDN_NOTE_HOLD_FAILED = 330,
    eISDN_NOTE_RETRIEVE_FAILED = 340,
    eISDN_NOTE_HOLD_DURING_TRANSFER = 350,
    eISDN_NOTE_AUTO_CONFIG_STARTED = 360,
    eISDN_NOTE_AUTO_CONFIG_CANCELLED = 370,
    eISDN_NOTE_AUTO_CONFIG_SUCCEEDED = 380,
    eISDN_NOTE_AUTO_CONFIG_FAILED = 390,
    eISDN_NOTE_LINE_FOUND = 400,
    eISDN_NOTE_LINE_NOT_FOUND = 410
};

// The neighbours of the ISDN calls, which outlive them.
struct SIsdnEnvironment
{
    // The references must be bound when the structure is created and cannot be changed later. The
    // structure owns none of its neighbours.
    IIsdnInterfaceProvision& m_rProvision;
    ICallServicesProvision& m_rCallServices;
    IIsdnInterfaceEvent& m_rEvents;
    IIsdnCtrl& m_rIsdnCtrl;
    ITelephonyLineStatusManager& m_rLineStatus;
    ICallInterface* m_pCallInterface = nullptr; // The call manager's: the multiplexer fills these two in.
    // Null until then, like the pointer above, so neither may be used before the multiplexer has
    // run.
    CCallTable* m_pCallTable = nullptr;
};

} // namespace JxTech
