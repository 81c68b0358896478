#pragma once

namespace JxTech
{

class CFxsInterfaceContext;

// The states of a telephone. Each family has a file, and a function below that puts it into the line's tree.
// clang-format off
enum EFxsState : unsigned
{
    eFXS_ROOT,
      eFXS_STARTING,                          // Waits to learn where the handset is.
      eFXS_TRANSFERING,                       // The held party is being handed to the active one, once he answers.
      eFXS_TERM_COMPLEX,                      // Off hook, and the last call has ended.
        eFXS_TERM_SIGNAL,                     //   The line tells so by its power or its polarity,
        eFXS_TERM_TONE,                       //   then by a tone,
        eFXS_TERM_DEADLINE,                   //   and then is silent.

      eFXS_DISABLED_COMPLEX,                  // Out of service.
        eFXS_DISABLED_IDLE,
        eFXS_DISABLED_BYPASS,                 //   A relay joins the telephone to a network line.
        eFXS_DISABLED_POWERDOWN,
        eFXS_DISABLED_OFFHOOK,                //   Howler.
        eFXS_DISABLED_VOICEINFO,              //   The line tells about the unit.

      eFXS_NORESSOURCE,                       // Off hook, and waits for a DSP channel.
      eFXS_ONHOOK_COMPLEX,
        eFXS_ONHOOK_IDLE,
        eFXS_ONHOOK_RINGING,                  //   For a new call, or for one that was left on hold.
        eFXS_ONHOOK_CC_POLLING,               //   The line tries by itself whether a busy party is free.
        eFXS_ONHOOK_CC_RINGING,               //   It is: the user is rung to complete his call.

      eFXS_CONTROL_COMPLEX,                   // Off hook, without a conversation.
        eFXS_CONTROL_DIAL,
        eFXS_CONTROL_WAITRES,                 //   The call is placed.
        eFXS_CONTROL_FAILED,                  //   A tone tells why it was refused.
        eFXS_CONTROL_CONFIG,                  //   The user dials the code for call completion.
        eFXS_CONTROL_CFGTERM,                 //   A tone confirms a service code.
        eFXS_CONTROL_WAITDTMFTERMINATED,      //   The last key of the bypass code is still down.

      eFXS_CALLEE_HANGUP_SUPERVISION,         // The called user has hung up, and may still take the call back.
      eFXS_CONNECTED_COMPLEX,                 // Off hook, with a call that was answered.
        eFXS_CONNECTED_CALL,                  //   One conversation; another call may be waiting.
        eFXS_CONNECTED_HOLDING,               //   The active call is asked to hold.
        eFXS_CONNECTED_HOLD,                  //   It does, and the user may not dial another.
        eFXS_CONNECTED_UNHOLDING,             //   The first held call is asked to resume.
        eFXS_CONNECTED_SECONDCALL,            //   One active call, one held.
        eFXS_CONNECTED_TERMINATED,            //   The active one of the two has ended.
        eFXS_CONNECTED_TRANSFEREE,            //   The far end has sent the line on to somebody else.

        eFXS_CONNECTED_CONTROL_COMPLEX,       //   A second call, with the first on hold.
          eFXS_CONNECTED_CONTROL_DIAL,
          eFXS_CONNECTED_CONTROL_WAITRES,
          eFXS_CONNECTED_CONTROL_FAILED,

        eFXS_CONFERENCE_COMPLEX,              //   Three parties, mixed on a second DSP channel.
          eFXS_CONFERENCE_PREPAREACTIVE,      //     The active call joins,
          eFXS_CONFERENCE_PREPAREHOLD,        //     then the held one.
          eFXS_CONFERENCE_STARTED,
          eFXS_CONFERENCE_HOLDING,            //     The second party is asked to hold,
          eFXS_CONFERENCE_HOLDRESTORE,        //     and leaves the mix.
          eFXS_CONFERENCE_RESTORE,            //     The party that is left returns to the line's own channel.
          eFXS_CONFERENCE_TRANSFERING,        //     The second party leaves the mix, to be handed to the first.

        eFXS_EC_COMPLEX,                      //   An external conference, on a server.
          eFXS_EC_HOLD,                       //     The active call is asked to hold as well.
          eFXS_EC_CALL_SERVER,
          eFXS_EC_TRANSFER_H2,                //     The second held party is being sent to the server.
          eFXS_EC_UNHOLD_SERVER,              //     The server was the held party already.

    eFXS_STATE_NBR
};
// clang-format on

// In this order.
void AddFxsRootStates(CFxsInterfaceContext& rContext);
void AddFxsDisabledStates(CFxsInterfaceContext& rContext);
void AddFxsOnHookStates(CFxsInterfaceContext& rContext);
void AddFxsCallCompletionStates(CFxsInterfaceContext& rContext);
void AddFxsConnectedStates(CFxsInterfaceContext& rContext);
void AddFxsControlStates(CFxsInterfaceContext& rContext);
void AddFxsConferenceStates(CFxsInterfaceContext& rContext);
void AddFxsExternalConferenceStates(CFxsInterfaceContext& rContext);

} // namespace JxTech
