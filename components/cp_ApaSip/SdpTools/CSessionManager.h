#pragma once

#include "SdpTools/CNegotiationResult.h"

namespace JxTech
{

enum ESdpToolsOfferType
{
    eOFFER_FROM_CONFIGURATION,
    eOFFER_LAST_SENT
};

// Runs the offers and answers of one media stream (RFC 3264).
//
//     idle --GenerateOffer--> our offer is pending --InterpretAnswer, OfferRefused--> idle
//     idle --InterpretOffer--> the peer's offer is pending --GenerateAnswer, GetLastSentSdp--> idle
//
// An operation that does not fit the state changes nothing. An answer that fails ends the exchange, and what the last
// one agreed on still holds.
class CSessionManager
{
public:
    // bDetectPeerDirectionSupport: directions are written only while the peer writes some.
    CSessionManager(bool bUseDirections, bool bDetectPeerDirectionSupport, ISdpObserver* pObserver);

    JxResult GenerateOffer(CBlob& rblobSdp, ESdpToolsOfferType eType);
    // rbChanged: it needs an answer of its own, else GetLastSentSdp has it.
    JxResult InterpretOffer(std::string_view sdp, bool& rbChanged);
    // rbChanged, in both: the result has changed.
    JxResult GenerateAnswer(CBlob& rblobSdp, bool& rbChanged, const CSessionDescription::SAnswerRules& rstRules);
    JxResult InterpretAnswer(std::string_view sdp, bool& rbChanged, bool bAllowReactivation);

    JxResult OfferRefused();
    // The answer to an offer that has not changed.
    JxResult GetLastSentSdp(CBlob& rblobSdp);
    // Back to before the last offer, of either side.
    bool RestoreNegotiationBackup();

    CSessionConfiguration& GetConfiguration() { return m_configuration; }
    const CSessionConfiguration& GetConfiguration() const { return m_configuration; }
    const CSessionDescription& GetPendingOffer() const { return m_pendingOffer; }
    const CSessionDescription& GetLocalDescription() const { return m_stAgreed.m_localDescription; }
    const CSessionDescription& GetRemoteDescription() const { return m_stAgreed.m_remoteDescription; }
    const CNegotiationResult& GetNegotiationResult() const { return m_stAgreed.m_negotiationResult; }

    bool m_bAllowLessMedia = false;
    bool m_bOfferAnswerModelEnforced = true;
    bool m_bItuT38ParametersFormat = false;
    bool m_bAnatEnabled = false; // Follows each answer that is built here.
    bool m_bDirectionAtMediaAndSessionLevel = true;
    CSessionDescription::ESessionIDAndVersionMaxLength m_eOriginForm = CSessionDescription::eID_MAX_64_BITS;

private:
    struct SAgreed
    {
        CSessionDescription m_localDescription;
        CSessionDescription m_remoteDescription;
        CNegotiationResult m_negotiationResult;
        bool m_bLocalIsAnswer = false;
        CSessionDescription m_lastSent; // Also an offer that the peer has refused.
    };

    JxResult BuildOffer(CBlob& rblobSdp, ESdpToolsOfferType eType);
    JxResult TakeOffer(std::string_view sdp, bool& rbChanged);
    JxResult BuildAnswer(CBlob& rblobSdp, bool& rbChanged, const CSessionDescription::SAnswerRules& rstRules);
    JxResult TakeAnswer(std::string_view sdp, bool& rbChanged, bool bAllowReactivation);
    JxResult HandleSrtpAnswer(CSessionDescription& rAnswer, const CSessionDescription& rOffer);

    void CountVersion(CSessionDescription& rNext);
    JxResult GetPendingOfferResult() const;
    void FollowPeerDirectionSupport(const CSessionDescription& rRemote);
    bool UpdateResult(const CSessionDescription& rRemote, bool bLocalIsAnswer);
    JxResult TraceResult(const char* pszOperation, JxResult res) const;

    CSessionConfiguration m_configuration;
    CSessionDescription m_pendingOffer; // Empty while there is none.
    bool m_bLocalOfferPending = false;
    SAgreed m_stAgreed;
    std::optional<SAgreed> m_backup;

    const bool m_bUseDirections;
    const bool m_bDetectPeerDirectionSupport;
    bool m_bSendDirectionAttribute;
};

} // namespace JxTech
