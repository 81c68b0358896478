#pragma once

namespace JxTech
{

class CFxoInterfaceContext;

// The states of a line to the telephone network (PSTN). Each family has a file, and a function below that puts it into
// the line's tree.
// clang-format off
enum EFxoState : unsigned
{
    eFXO_ROOT,
      eFXO_LINE_DEACTIVATED,                  // Disabled, locked, being stopped, or lent to a telephone by the relay.
      eFXO_VERIFYING_LINE,                    // Seized, to see whether current flows.
      eFXO_ON_HOOK_IDLE,
      eFXO_DO_NOT_ANSWER,                     // A call that it cannot take rings out.
      eFXO_RELEASE_BLOCKING,                  // Rests after a call, as some countries demand.

      eFXO_WAIT_BEFORE_ANSWERING,             // A call from the PSTN rings, and may tell who it is.
      eFXO_TAKING_LINE_FROM_PSTN,
      eFXO_CONTROL_COMPLEX,                   // Its caller is to be led on.
        eFXO_CONTROL_DIAL,
        eFXO_CONTROL_PROGRESSING,             //   His call is placed.
        eFXO_CONTROL_STATUS_ERROR,            //   A tone tells why it was refused.

      eFXO_UNAVAILABLE_COMPLEX,               // A call that it cannot take is answered, to say so.
        eFXO_UNAVAILABLE_WAIT_BEFORE_ANSWERING,
        eFXO_UNAVAILABLE_TAKING_LINE,
        eFXO_UNAVAILABLE_PLAY_ERROR_TONE,
        eFXO_UNAVAILABLE_VOICE_INFO,          //   The line tells about the unit.

      eFXO_TAKING_LINE_ON_PSTN,               // A call to the PSTN waits for current and for dial tone.
      eFXO_DIAL_ON_PSTN_COMPLEX,
        eFXO_WAIT_BEFORE_DIALING_ON_PSTN,
        eFXO_DIALING_ON_PSTN,                 //   No answer can be seen: the call is connected with the last digit.
      eFXO_IN_PROGRESS,                       // Conversation, whichever side has called.
      eFXO_TRANSFERING,                       // The far end has sent the line on to somebody else.

    eFXO_STATE_NBR
};
// clang-format on

// The first one first.
void AddFxoIdleStates(CFxoInterfaceContext& rContext);
void AddFxoIncomingStates(CFxoInterfaceContext& rContext);
void AddFxoCallStates(CFxoInterfaceContext& rContext);

} // namespace JxTech
