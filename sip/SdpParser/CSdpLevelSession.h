#pragma once

#include "SdpParser/CSdpLevelMedia.h"

#include <deque>

namespace JxTech
{

struct SSdpSessionContent : public CSdpLevel
{
    bool operator==(const SSdpSessionContent&) const = default;

    CSdpFieldProtocolVersion m_protocolVersion;
    CSdpFieldOrigin m_origin;
    CSdpFieldSessionName m_sessionName;
    CString m_strUri;
    std::vector<CString> m_vecstrEmails;
    std::vector<CSdpFieldPhone> m_vecPhones;
    CSdpFieldConnectionData m_connectionData;
    std::vector<CSdpFieldTime> m_vecTimes;
    std::vector<CSdpFieldAttributeGroup> m_vecGroups;
    std::deque<CSdpLevelMedia> m_vecMedias; // AddMedia() makes a new one part of the session. Others stay in place.
};

// A whole session description: what holds for the session, and its media descriptions.
class CSdpLevelSession : public SSdpSessionContent
{
public:
    CSdpLevelSession() = default;
    CSdpLevelSession(const CSdpLevelSession& rFrom) : SSdpSessionContent(rFrom) { AdoptMedias(); }
    CSdpLevelSession& operator=(const CSdpLevelSession& rFrom);

    // An empty text is success, and leaves a session that is not valid.
    JxResult Parse(const char*& rpc);
    bool Validate();
    void Reset() { SSdpSessionContent::operator=(SSdpSessionContent()); }
    void Serialize(CBlob& rblob) const;

    unsigned GetNbMedias() const { return static_cast<unsigned>(m_vecMedias.size()); }
    void AddMedia(const CSdpLevelMedia& rMedia);

    // Whether the session and its media write their directions.
    void SetSendDirection(bool bSend);
    // How fax lines write what is on or off: true as a name alone, false with ":0" or ":1".
    void SetT38BooleanEncoding(bool bBooleanEncoding);

    // Media descriptions grouped by their a=mid tags. Media with port 0 are disabled.
    const CSdpFieldAttributeGroup* FindGroupOfAMid(std::string_view mid) const; // Null when there is none.
    bool IsMidUsed(std::string_view mid, bool bIncludeDisabled) const;
    bool IsFirstMidOfGroup(const CSdpLevelMedia& rMedia) const; // Also true outside any group.
    void UpdateGroupsIds();  // Takes the tags that no enabled media has out of the groups.
    void ValidateGrouping(); // Removes the groups that are not ANAT or name missing media.

private:
    void AdoptMedias();
    JxResult ParseLine(EParserType eType, CSdpLine line);
    JxResult ParseAttribute(const SSdpAttribute& rstAttribute);
};

} // namespace JxTech
