#pragma once

#include "MediaTransport/CConnectionOptions.h"
#include "MediaTransport/ConnectionDescriptors.h"
#include "SdpTools/CSessionManager.h"
#include "SipBase/CStorage.h"
#include "SipConversions/Codecs.h"
#include "SipMedia/SipCallTrace.h"

namespace JxTech
{

class CRtpConnectionStatistics;

inline constexpr JxResult resFE_SIPENGINE_SRTP_REQUIRED{0x800E0403};
inline constexpr JxResult resFE_SIPENGINE_RTP_REQUIRED{0x800E0404};

// The media of one SIP call: what the line can offer, what was agreed with the peer, and the RTP connection, the T.38
// session and the voice path of the DSP that carry it. On the core thread.
//
//     RTP    IDLE -SetupLocalCaps-> INACTIVE -StartRtp-> OPEN <-> PAUSED        Stop: INITIALIZED, for good
//     T.38   NONE -SetupLocalCaps-> CLOSED -OpenT38Port-> OPEN_IN_ADVANCE -StartT38-> IN_USE        StopT38: CLOSED
//
// A line that may be secure or plain begins with a connection for each; the first answer closes one of them for good,
// and the voice goes over the other. Until then the secure one counts as the voice's.
// The operations answer false when they have failed, and trace why.
class CStream final : private ISdpObserver
{
public:
    enum EAnatSupport
    {
        eANAT_UNKNOWN,
        eANAT_REFUSED,
        eANAT_SUPPORTED
    };

    // What an answer, of either side, has done to the session.
    struct SChange
    {
        bool m_bMedia = false;
        bool m_bPath = false; // The codec, the peer's address or the keys.
    };

    CStream(CStorage& rStorage, unsigned uCallId);
    ~CStream() { Stop(); } // Once it is stopped, it needs the storage no more.

    void ReportCallEvent(ISipCallObserver::ECallEvent eEvent, const CString& rstrFirst = {},
                         const CString& rstrSecond = {}) const;
    bool IsMediaNetworkAvailable() const;

    // CStream.cpp: what the next offer or answer is to say.
    bool SetupLocalCaps(const CCallProperties& rCaller); // Opens the connections too.
    bool SetupSdpForAudioCall(const CCallProperties& rCaller);
    bool SetupSdpForImageCall();
    bool SetupSdpForHold(bool bHold);
    bool SetupSdpForClearChannelFax();
    void UpdateStreamSupport(); // All that the stream can do, for an offer of the peer.

    // StreamNegotiation.cpp
    JxResult GenerateOffer(ESdpToolsOfferType eType, CBlob& rblobSdp, bool bKeepKey = false);
    JxResult InterpretAnswer(std::string_view sdp, SChange& rstChange);
    // When either of these fails, the session is as it was before the offer.
    JxResult InterpretOffer(std::string_view sdp, bool& rbChanged, bool& rbImage);
    // Whether our answer can accept any line of that offer.
    bool CanAnswer() const;
    // The same before the line is known: whether it makes sense to look for one.
    bool CanAnyLineAnswer(std::string_view offer) const;
    JxResult GenerateAnswer(CBlob& rblobSdp, SChange& rstChange);
    JxResult GetLastSentSdp(CBlob& rblobSdp) { return m_sesMgr.GetLastSentSdp(rblobSdp); }
    void OfferRefused() { m_sesMgr.OfferRefused(); }
    bool RestoreNegotiationBackup() { return m_sesMgr.RestoreNegotiationBackup(); }

    bool IsHeldInSdp() const { return !m_sesMgr.GetConfiguration().IsReadyToReceive(Audio()); }
    bool IsLocallyPaused() const { return m_eRtpState == ePAUSED || IsHeldInSdp(); }
    bool IsRemotelyPaused() const;      // We are not to send, for whichever side's sake.
    bool IsTrulyRemotelyPaused() const; // The peer itself wants neither audio nor fax.
    bool IsAnatEnabled() const;
    bool IsAudioNegotiated(ETransportProtocol eTransport) const { return FindNegotiatedCodec(eTransport) != nullptr; }
    bool IsAudioNegotiated() const { return IsAudioNegotiated(eTRANSPORT_RTP) || IsAudioNegotiated(eTRANSPORT_SRTP); }
    bool IsAudioCcNegotiated() const { return FindNegotiatedCodec(m_eVoiceTransport, true) != nullptr; }
    bool IsImageNegotiated() const { return Result().GetFirstEnabled(stT38_IMAGE) != nullptr; }
    bool IsImageOffered() const { return m_sesMgr.GetConfiguration().GetFirstEnabled(stT38_IMAGE) != nullptr; }
    bool IsAudioAndImageAllowed() const { return m_bAllowAudioAndImage; }
    bool MayUseT38() const; // A held call and those of a conference do not have the line's channel to themselves.
    bool IsT38InUse() const { return m_eT38State == eT38_IN_USE; }
    bool IsSrtpOpen() const { return m_abOpen[eTRANSPORT_SRTP]; }
    bool IsStarted() const { return m_eRtpState == eOPEN || m_eRtpState == ePAUSED; }
    // The two ways in which digits travel by INFO.
    bool IsDtmfRelayInfoReqNegotiated() const;
    bool IsInfoRequestPayloadSent() const;

    // StreamRtp.cpp
    bool StartRtp(); // Resumes when paused, updates when open.
    bool UpdateRtp(bool bVoiceToo);
    bool PauseRtpAndVoice(bool bVoiceToo);
    bool UnPauseRtpAndVoice(bool bWithoutT38);
    bool RestartInRtp(bool bWithoutT38);
    bool SetNewChannelId(unsigned uChannelId);
    bool HasLostPeer() const; // A secure peer is heard again when it changes its key, as it may when we change ours.
    void Stop();              // Everything. The figures of the connection go into the call's properties.

    // StreamT38.cpp
    bool OpenT38Port();
    bool TransitToT38(bool bStart);
    void ContinueT38() const; // With the next fax, when nobody has asked for voice after the last one.
    bool StopT38(bool bStopVoice);

    CStorage* const m_pStorage;
    unsigned m_uLineId = 0;
    unsigned m_uChannelId = 0;
    unsigned m_uCallId; // Names the connections: it changes only while none is open.
    EAnatSupport m_eAnatSupport = eANAT_UNKNOWN;
    bool m_bDspEnableCdis = true;
    bool m_bInConference = false;

private:
    enum ERtpState
    {
        eIDLE,
        eINITIALIZED,
        eINACTIVE,
        eOPEN,
        ePAUSED
    };

    enum ET38State
    {
        eT38_NONE,
        eT38_CLOSED,
        eT38_OPEN_IN_ADVANCE,
        eT38_IN_USE
    };

    using Codecs = std::vector<ECompressionAlgorithm>;
    static constexpr ETransportProtocol ms_aeAUDIO_TRANSPORTS[] = {eTRANSPORT_RTP, eTRANSPORT_SRTP};

    ICapsProvision& Caps() const { return *m_pStorage->GetCapsProv(); }
    CSessionConfiguration& Configuration() { return m_sesMgr.GetConfiguration(); }
    const CNegotiationResult& Result() const { return m_sesMgr.GetNegotiationResult(); }
    SMediaKind Audio() const { return AudioOver(m_eVoiceTransport); }
    bool HasConnection() const { return m_abOpen[eTRANSPORT_RTP] || m_abOpen[eTRANSPORT_SRTP]; }
    uint16_t Channel() const { return static_cast<uint16_t>(m_uChannelId); }
    uint32_t GetConnectionId(ETransportProtocol eTransport) const;
    uint32_t GetVoiceConnectionId() const { return GetConnectionId(m_eVoiceTransport); }

    void EvMikeyProtocolError() override;
    void EvSdesProtocolError() override;
    void EvWrongKeyManagementProtocol() override;

    bool SetupSdpAddresses();
    void SetupSessionManager();
    bool IsTransportOffered(ETransportProtocol eTransport) const;
    std::optional<ECompressionAlgorithm> FindFirstG711DataCodec() const;
    void ApplyCodecVsBearerCapsMapping(int nCapability, Codecs& rvecCodecs) const;
    PayloadTypes ToPayloads(const Codecs& rvecCodecs);
    PayloadTypes SetupVoiceCaps(const Codecs& rvecCodecs);
    PayloadTypes SetupDigitalDataCaps();
    void SetupT38Caps();

    void PrepareSrtp(bool bKeepKeys);
    void ExtendCodecsForOffer();
    void SettleTransport(const char* pszOperation);
    const SCodec* FindNegotiatedCodec(ETransportProtocol eTransport, bool bForData = false) const;
    CSocketAddr GetRemoteAddress(SMediaKind stKind) const;
    std::tuple<const SCodec*, CSocketAddr, std::optional<SSrtpKeys>> GetPath() const
    {
        return {FindNegotiatedCodec(m_eVoiceTransport), GetRemoteAddress(Audio()), Result().GetSrtpKeys()};
    }
    uint8_t GetPeerEventNumber() const
    {
        return m_sesMgr.GetRemoteDescription().GetDynamicPayloadNumber(m_eVoiceTransport, ePAYLOAD_TELEPHONE_EVENT);
    }

    void SetRtpState(ERtpState eState);
    bool OpenRtpConnections();
    bool OpenRtpConnection(ETransportProtocol eTransport);
    bool CloseRtpConnection(ETransportProtocol eTransport);
    void PublishRtpStatistics(const CRtpConnectionStatistics& rStatistics) const;
    EConnectionMode GetActiveMode() const { return IsRemotelyPaused() ? MODE_RECV_ONLY : MODE_SEND_RECV; }
    bool ModifyVoiceConnection(EConnectionMode eMode);
    std::optional<CRtpLocalConnectionDescriptor> BuildLocalDescriptor(EConnectionMode eMode) const;
    const SCodec& GetCarrier(const SCodec& rstCodec) const;
    void SetPayloadType(EEncodingName eEncoding, uint8_t uNumber) const;
    void ConfigureDtmf();
    void ConfigureComfortNoise();

    // StreamVoice.cpp
    HSEVOICECODE GetVoiceCode(const SCodec& rstCodec) const;
    bool CanSwitchToT38() const;
    void BuildConnectionOptions(bool bWithoutT38);
    void ConfigureMachineOptions(const SCodec& rstCodec, bool bWithoutT38);
    void ConfigureSrtpKeys();
    void StartVoice(bool bWithoutT38 = false);
    void UpdateVoice(bool bWithoutT38 = false);
    void StopVoice();

    bool OpenT38Session();
    bool StartT38();

    CSessionManager m_sesMgr;
    const bool m_bAllowAudioAndImage;
    std::vector<CSocketAddr> m_vecMediaAddr;
    bool m_bDigitalData = false;
    ECompressionAlgorithm m_eClearChannelLaw = eALGORITHM_PCMA;

    ERtpState m_eRtpState = eIDLE;
    std::array<bool, std::size(ms_aeAUDIO_TRANSPORTS)> m_abOpen{}; // By transport.
    ETransportProtocol m_eVoiceTransport = eTRANSPORT_RTP;
    bool m_bTransportSettled = false; // By an answer that had both to choose from.
    uint16_t m_uUsedPTime = 0;

    bool m_bVoiceStarted = false;
    CConnectionOptions m_options;
    std::optional<SSrtpKeys> m_keysOfVoice; // While it runs.

    bool m_bT38Configured = false;
    ET38State m_eT38State = eT38_NONE;
};

} // namespace JxTech
