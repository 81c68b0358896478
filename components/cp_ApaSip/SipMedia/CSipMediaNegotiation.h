#pragma once

#include "SipMedia/CStream.h"
#include "SipParser/CSipMessageBody.h"

namespace JxTech
{

inline constexpr JxResult resFE_SIPENGINE_MEDIA_OPERATION_FAILED{0x800E0406};
inline constexpr JxResult resFE_SIPENGINE_SDP_SETUP_FAILED{0x800E0407};
inline constexpr JxResult resFE_SIPENGINE_OFFER_FAILED{0x800E0408};
inline constexpr JxResult resFE_SIPENGINE_ANSWER_NOT_ACCEPTED{0x800E0409};
inline constexpr JxResult resFE_SIPENGINE_OFFER_NOT_ACCEPTED{0x800E040A};
inline constexpr JxResult resFE_SIPENGINE_INVALID_NEGOTIATION_STATE{0x800E040B};
inline constexpr JxResult resFE_SIPENGINE_NO_COMMON_MEDIA{0x800E040C};

// Knows which SIP message of a call carries an offer or an answer, and sets the stream to what they agree on.
//
// The call asks it about every message that it sends and receives. All are reliable but the provisional responses
// without PRACK; what one of those has said is said again in the next that is reliable.
//
//     IDLE, COMPLETE            no exchange is under way
//     SENT_UNRELIABLE_OFFER     our offer has yet to be repeated
//     WAIT_ANSWER               it has been
//     WAIT_RELIABLE_ANSWER      the answer is in use, but may still change
//     RECEIVED_OFFER            our answer is due
//     SENT_UNRELIABLE_ANSWER    it is in use, and has yet to be repeated
//
// What is refused leaves the state as it was.
class CSipMediaNegotiation
{
public:
    // Which offer a message is to make.
    enum ENegotiationType
    {
        eNT_NONE, // None but what the state requires.
        eNT_FULL,
        eNT_NOREGEN, // The last description once more.
        eNT_HOLD,
        eNT_UNHOLD,
        eNT_CC, // Clear channel.
        eNT_T38
    };

    explicit CSipMediaNegotiation(CStream& rStream) : m_rStream(rStream) {}

    // The body is null when the message has nothing to say. bMustAnswer: even before the stream is ready.
    JxResult Send(bool bReliable, ENegotiationType eType, bool bMustAnswer, std::unique_ptr<CSipMessageBody>& rpBody);
    JxResult Receive(bool bReliable, std::optional<std::string_view> sdp);
    // The offer that is under way has been refused.
    void Cancel();
    // True when the peer has not answered the offer that ends the hold of the initial one: it is to be made again.
    bool WithdrawInitialResume();
    bool RestorePreviousNegotiation();

    // Pause and resume without a word to the peer.
    JxResult ActivateMedia() { return ApplyMediaNegotiation({}, eRESUME); }
    JxResult DeactivateMedia() { return ApplyMediaNegotiation({}, ePAUSE); }

    // Until then no sound is started.
    void SetStreamReady();
    // The next answer restarts the sound: only then the DSP can learn that there is no T.38.
    void SetT38InviteNotAcceptedFallback();

    void SetAudioSession() { SetSessionType(eST_AUDIO); }
    void SetT38Session() { SetSessionType(eST_T38); }
    bool IsAudioSession() const { return m_eSessionType == eST_AUDIO; }
    bool IsT38Session() const { return m_eSessionType == eST_T38; }
    bool IsAudioCcSession() const { return m_eSessionType == eST_AUDIO_CC; }

    bool IsT38Offered() const { return m_bT38Offered; }
    bool IsMediaNegotiated() const
    {
        return m_eState == eNS_WAIT_RELIABLE_ANSWER || m_eState >= eNS_SENT_UNRELIABLE_ANSWER;
    }
    bool IsMediaStreamEstablished() const { return m_bEverCompleted || IsMediaNegotiated(); }
    bool IsReadyToInitiateNewNegotiation() const { return m_eState == eNS_IDLE || m_eState == eNS_COMPLETE; }
    bool IsOfferReceived() const { return m_eState == eNS_RECEIVED_OFFER; }
    bool IsNegotiationCompleted() const { return m_eState == eNS_COMPLETE; }
    bool IsAnswerNotReceived() const
    {
        return m_eState >= eNS_SENT_UNRELIABLE_OFFER && m_eState <= eNS_WAIT_RELIABLE_ANSWER;
    }
    bool IsSecureAndUnsecureSupported() const;
    const char* GetCurrentStateName() const;

private:
    enum ENegotiationState
    {
        eNS_IDLE,
        eNS_SENT_UNRELIABLE_OFFER,
        eNS_WAIT_ANSWER,
        eNS_WAIT_RELIABLE_ANSWER,
        eNS_RECEIVED_OFFER,
        eNS_SENT_UNRELIABLE_ANSWER,
        eNS_COMPLETE
    };

    enum ESessionType
    {
        eST_AUDIO,
        eST_T38,
        eST_AUDIO_CC
    };

    // What an exchange does to the sound, besides what it agrees on.
    enum EHoldAction
    {
        eKEEP,
        ePAUSE,
        eRESUME
    };

    void SetState(ENegotiationState eState);
    void SetSessionType(ESessionType eType);

    ENegotiationType ChooseUnaskedOffer(bool bReliable);
    JxResult SendOffer(bool bReliable, ENegotiationType eType);
    bool SetupOffer(ENegotiationType eType);
    bool SetupFullOffer();
    bool SetupAudioOffer();
    JxResult SendAnswer(bool bReliable);
    JxResult RefuseNewOffer() const;
    JxResult ReceiveOffer(std::string_view sdp);
    JxResult ReceiveAnswer(bool bReliable, std::string_view sdp);

    JxResult ApplyMediaNegotiation(CStream::SChange stChange, EHoldAction eHold);
    JxResult ApplyAudio(CStream::SChange stChange, EHoldAction eHold);
    JxResult ApplyWithoutAudio(EHoldAction eHold);
    JxResult Check(bool bDone, const char* pszOperation, int nLine = __builtin_LINE()) const;

    CStream& m_rStream;
    ENegotiationState m_eState = eNS_IDLE;
    ESessionType m_eSessionType = eST_AUDIO;
    bool m_bEverCompleted = false;
    bool m_bStreamReady = false;
    bool m_bInitialOfferOnHold = false; // An offer was due before the stream was ready, and none since has ended it.
    bool m_bT38NotAcceptedFallback = false;
    CBlob m_blobSdp; // What was sent last.

    // Of the offer that is under way.
    EHoldAction m_eOfferedHold = eKEEP;
    bool m_bHeldBeforeOffer = false;
    bool m_bT38Offered = false;
    bool m_bRegenerateAnswer = false;
};

} // namespace JxTech
