#pragma once

#include "SdpParser/CSdpPacket.h"
#include "SdpTools/SdpMedia.h"
#include "SdpTools/SdpToolsResults.h"

namespace JxTech
{

class CSessionConfiguration;

// One SDP description, as the offer/answer model sees it. It is empty until it has been parsed or built.
//
// Offers are built in SessionOffer.cpp; answers are built and checked in SessionAnswer.cpp.
class CSessionDescription
{
public:
    // The digits of the session id and version of the o= line.
    enum ESessionIDAndVersionMaxLength
    {
        eID_ZERO,
        eID_MAX_32_BITS,
        eID_MAX_64_BITS
    };

    struct SAnswerRules
    {
        bool m_bHoldInactive = false;        // Being held is answered with "inactive".
        bool m_bZeroAddressHold = false;     // The pause address is answered with the pause address.
        bool m_bAllowMultipleActive = false; // Otherwise only the first enabled line of the offer is looked at.
        bool m_bLocalPriority = true;        // Our order of codecs, else that of the offer.
        bool m_bFirstCodecOnly = false;
    };

    static constexpr CSdpParser::EAddressType eANY_ADDRESS_TYPE = CSdpParser::eUNKNOWN_ADDRESS_TYPE;

    // A description that cannot be used is a failure and leaves this one empty.
    JxResult Parse(std::string_view sdp, bool bIgnoreDirections = false);
    // bItuT38Format: T.38 switches are written as a name alone, else with ":0" or ":1".
    JxResult Output(bool bItuT38Format, CBlob& rblobSdp) const;
    void Reset() { m_packet.Reset(); }

    bool IsValid() const { return m_packet.IsValid(); }
    bool Equals(const CSessionDescription& rOther) const; // Whatever their versions.
    CSdpLevelSession& GetSession() { return m_packet.m_session; }
    const CSdpLevelSession& GetSession() const { return m_packet.m_session; }

    // The first usable line of the kind, or null. The queries below are about that line.
    const CSdpLevelMedia* GetFirstEnabled(SMediaKind stKind,
                                          CSdpParser::EAddressType eAddressType = eANY_ADDRESS_TYPE) const;
    uint16_t GetPort(SMediaKind stKind) const; // 0 without a line.
    CString GetAddr(SMediaKind stKind) const;  // Empty without a line.
    PayloadTypes GetSupportedAudioCodecs(ETransportProtocol eTransport) const;
    bool IsEnabledAudioPayload(ETransportProtocol eTransport, EPayloadType eType) const;
    uint8_t GetDynamicPayloadNumber(ETransportProtocol eTransport, EPayloadType eType) const; // 0: not there.

    bool IsReadyToReceive(SMediaKind stKind) const;
    bool IsAnatEnabled() const;
    bool HasDirection() const;
    bool IsIPv4PauseAddressPresent() const;

    void SetAllIpv4Addr(const CString& rstrAddress);
    void CountVersionFrom(const CSessionDescription& rLastSent, ESessionIDAndVersionMaxLength eForm);
    void UseMostSecureStream();
    void RemoveUnsupportedCodecs(const CSessionConfiguration& rConfiguration);

    // Makes the description that was sent last the next offer: its lines keep their places.
    // bKeepMediaLevel: a direction that all lines share stays in them, besides being that of the session.
    JxResult UpdateOfferWithConfiguration(CSessionConfiguration& rConfiguration, ESessionIDAndVersionMaxLength eForm,
                                          bool bKeepMediaLevel, bool bSendDirection);

    // Makes the description that was sent last the answer to an offer. Lines that the gateway cannot serve are refused.
    JxResult UpdateAnswerWithConfiguration(CSessionConfiguration& rConfiguration, const CSessionDescription& rOffer,
                                           const SAnswerRules& rstRules, ESessionIDAndVersionMaxLength eForm,
                                           bool bKeepMediaLevel);

    // On our offer. The answer may be completed or trimmed first.
    // bEnforced: no surplus lines, and a common codec. bCompleteMissing: lines that are left out count as refused.
    JxResult ValidateAnswer(CSessionDescription& rAnswer, bool bEnforced, bool bCompleteMissing,
                            bool bAllowReactivation) const;

protected:
    std::deque<CSdpLevelMedia>& Medias() { return GetSession().m_vecMedias; }
    const std::deque<CSdpLevelMedia>& Medias() const { return GetSession().m_vecMedias; }

    void UpdateGroups();
    void RemoveGroupingAttributes(bool bAlsoMids);
    void CopyGroupAttribute(const CSdpLevelSession& rSource);

    CSdpPacket m_packet;

private:
    using FreePlaces = std::vector<size_t>;

    void CreateSessionLevel(ESessionIDAndVersionMaxLength eForm, const CString& rstrAddress);
    void FactorCommonAttributes(bool bKeepMediaLevel);

    void AddMediaToOffer(CSessionConfiguration& rConfiguration, SMediaKind stKind, FreePlaces& rvecuFree);

    void UpdateAnswerWithNewOffer(const CSessionDescription& rOffer, bool bHoldInactive);
    void DisableOtherGroupMembers(const CSdpLevelMedia& rAccepted);
    void RemoveUnansweredKeys(const CSessionDescription& rOffer);
};

} // namespace JxTech
