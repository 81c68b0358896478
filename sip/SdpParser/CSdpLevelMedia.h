#pragma once

#include "SdpParser/CSdpFieldAttributeCrypto.h"
#include "SdpParser/CSdpFieldAttributeFmtp.h"
#include "SdpParser/CSdpLevel.h"
#include "SdpParser/SdpValueAttributes.h"

#include <map>

namespace JxTech
{

class CSdpLevelSession;

// What makes two media descriptions equal.
struct SSdpMediaContent : public CSdpLevel
{
    bool operator==(const SSdpMediaContent&) const = default;

    CSdpFieldMediaAnnouncement m_mediaAnnouncement;
    std::vector<CSdpFieldConnectionData> m_vecConnectionData;
    CSdpFieldAttributeMid m_mid;
    std::vector<CSdpFieldAttributeRtpmap> m_vecRtpmaps;
    std::vector<CSdpFieldAttributeCrypto> m_vecCryptos;
    CSdpFieldAttributePtime m_ptime;
    bool m_bRtcpMux = false;

    CSdpFieldAttributeMaxBitRate m_maxBitRate;
    CSdpFieldAttributeT38FacsimileRateMgmnt m_t38RateMgmnt;
    CSdpFieldAttributeFillBitRemoval m_fillBitRemoval;
    CSdpFieldAttributeTranscodingMMR m_transcodingMmr;
    CSdpFieldAttributeTranscodingJBIG m_transcodingJbig;
    CSdpFieldAttributeT38FacsimileMaxBuffer m_t38MaxBuffer;
    CSdpFieldAttributeMaxDatagram m_maxDatagram;
    CSdpFieldAttributeVersion m_t38Version;
    CSdpFieldAttributeT38ErrorControl m_t38ErrorControl;

    std::vector<CSdpFieldAttributePreCond> m_vecPreConds; // First a=des, then a=curr, then a=conf.
};

// One media description: the m= line and what belongs to it.
//
// It stands in a session description, from which it takes the direction and the address that it does not
// have itself; alone it is never valid.
class CSdpLevelMedia : public SSdpMediaContent
{
public:
    CSdpLevelMedia() = default;
    CSdpLevelMedia(const CSdpLevelMedia&) = default;
    CSdpLevelMedia(CSdpLevelMedia&&) noexcept = default;
    // Takes everything over but the session, which stays.
    CSdpLevelMedia& operator=(const CSdpLevelMedia& rFrom) { return *this = CSdpLevelMedia(rFrom); }
    CSdpLevelMedia& operator=(CSdpLevelMedia&& rFrom) noexcept;

    // The cursor stands in front of the "m=", and in the end in front of the first line that does not belong here.
    JxResult Parse(const char*& rpc);
    bool Validate();
    void Reset(); // The session and the user data stay.
    void Serialize(CBlob& rblob) const;

    CSdpLevelSession* GetSession() const { return m_pSession; } // Null while it stands alone.
    void SetSession(CSdpLevelSession* pSession) { m_pSession = pSession; }

    // The own direction, else that of the session, else eUNKNOWN_ATTRIBUTE_TYPE, which means both ways.
    EAttributeType GetDirection() const;
    EAttributeType GetExplicitDirection() const { return m_eDirection; }
    bool IsSendOnly() const { return GetDirection() == eSENDONLY; }
    bool IsRecvOnly() const { return GetDirection() == eRECVONLY; }
    bool IsInactive() const { return GetDirection() == eINACTIVE; }
    bool IsSendRecv() const { return GetDirection() == eSENDRECV || GetDirection() == eUNKNOWN_ATTRIBUTE_TYPE; }
    bool IsExplicitSendOnly() const { return m_eDirection == eSENDONLY; }
    bool IsExplicitRecvOnly() const { return m_eDirection == eRECVONLY; }
    bool IsExplicitInactive() const { return m_eDirection == eINACTIVE; }
    bool IsExplicitSendRecv() const { return m_eDirection == eSENDRECV; }

    // The own c= line when it is valid, else that of the session.
    const CSdpFieldConnectionData& GetConnectionData(uint16_t uIndex) const;
    // The own c= line; made when there is none, or answered empty where nothing may change.
    CSdpFieldConnectionData& GetExplicitConnectionData(uint16_t uIndex);
    const CSdpFieldConnectionData& GetExplicitConnectionData(uint16_t uIndex) const;

    // A T.38 fax line.
    bool IsT38() const;

    // By payload type or, without regard to case, by encoding name. Null when there is none.
    const CSdpFieldAttributeRtpmap* GetRtpmap(unsigned uPayloadType) const;
    const CSdpFieldAttributeRtpmap* GetRtpmap(std::string_view encodingName) const;
    CSdpFieldAttributeFmtp* GetFmtp(unsigned uPayloadType) const;
    CSdpFieldAttributeFmtp* GetFmtp(std::string_view encodingName) const;
    void AddFmtp(const CSdpFieldAttributeFmtp& rFmtp) { m_vecpFmtps.push_back(rFmtp.Clone()); }
    bool RemoveFmtp(unsigned uPayloadType); // Whether there was one.
    bool RemoveFmtp(std::string_view encodingName);

    CSdpObjectList<CSdpFieldAttributeFmtp> m_vecpFmtps;
    CSdpFieldAttributeRtcp m_rtcp;
    std::map<unsigned, void*> m_mapUserData; // The application's own, by a key of its choice.

private:
    JxResult ParseLine(EParserType eType, CSdpLine line);
    JxResult ParseAttribute(const SSdpAttribute& rstAttribute);
    JxResult SpecializeFmtps();

    CSdpLevelSession* m_pSession = nullptr;
};

} // namespace JxTech
