#include "SdpParser/CSdpLevelSession.h"

namespace JxTech
{

namespace
{

JxResult AppendText(std::vector<CString>& rvecstr, CSdpLine line)
{
    const std::string_view text = line.GetText();
    if (text.empty())
    {
        return resFE_NOT_IMPLEMENTED;
    }
    rvecstr.emplace_back(text);
    return resS_OK;
}

// A line that may stand only once.
JxResult ParseText(CString& rstr, CSdpLine line)
{
    const std::string_view text = line.GetText();
    if (text.empty())
    {
        return resFE_NOT_IMPLEMENTED;
    }
    return rstr.IsEmpty() ? rstr.Assign(text) : resFE_INVALID_ARGUMENT;
}

} // namespace

CSdpLevelSession& CSdpLevelSession::operator=(const CSdpLevelSession& rFrom)
{
    SSdpSessionContent::operator=(rFrom);
    AdoptMedias();
    return *this;
}

void CSdpLevelSession::AdoptMedias()
{
    for (CSdpLevelMedia& rMedia : m_vecMedias)
    {
        rMedia.SetSession(this);
    }
}

JxResult CSdpLevelSession::Parse(const char*& rpc)
{
    Reset();
    EParserType eType = CSdpLine::PeekType(rpc);
    if (eType == eEND_OF_DESCRIPTION)
    {
        return resS_OK;
    }
    JxResult res = eType == eVERSION ? m_protocolVersion.Parse(CSdpLine::Take(rpc)) : resFE_INVALID_ARGUMENT;
    while (JxSucceeded(res))
    {
        eType = CSdpLine::PeekType(rpc);
        switch (eType)
        {
        case eEND_OF_DESCRIPTION:
        case eVERSION: // The next description.
            return resS_OK;
        case eMALFORMED_LINE:
            return resFE_INVALID_ARGUMENT;
        case eTIME:
            res = m_vecTimes.emplace_back().Parse(rpc);
            break;
        case eMEDIA:
            m_vecMedias.emplace_back().SetSession(this);
            res = m_vecMedias.back().Parse(rpc);
            break;
        case eATTRIBUTE:
        {
            SSdpAttribute stAttribute;
            res = stAttribute.Parse(CSdpLine::Take(rpc));
            // A name alone must have a line behind it.
            const bool bComplete = stAttribute.m_bHasValue || *rpc != '\0';
            res = JxSucceeded(res) && bComplete ? ParseAttribute(stAttribute) : resFE_INVALID_ARGUMENT;
            break;
        }
        default:
            res = ParseLine(eType, CSdpLine::Take(rpc));
        }
    }
    return res;
}

JxResult CSdpLevelSession::ParseLine(EParserType eType, CSdpLine line)
{
    switch (eType)
    {
    case eORIGIN:
        return m_origin.Parse(line);
    case eSESSION_NAME:
        return m_sessionName.Parse(line);
    case eCONNECTION:
        return m_connectionData.Parse(line);
    case eINFORMATION:
        return ParseText(m_strInformation, line);
    case eURI:
        return ParseText(m_strUri, line);
    case eENCRYPTION_KEY:
        return ParseText(m_strEncryptionKey, line);
    case eEMAIL:
        return AppendText(m_vecstrEmails, line);
    case eBANDWIDTH:
        return AppendText(m_vecstrBandwidths, line);
    case ePHONE:
        return ParseAndAppend(m_vecPhones, line);
    default:
        return resS_OK; // Nothing that the gateway knows.
    }
}

JxResult CSdpLevelSession::ParseAttribute(const SSdpAttribute& rstAttribute)
{
    if (IsDirection(rstAttribute.m_eType))
    {
        SetDirection(rstAttribute.m_eType);
        return rstAttribute.m_bHasValue ? resFE_INVALID_ARGUMENT : resS_OK;
    }
    switch (rstAttribute.m_eType)
    {
    case eKEY_MGMT:
        return ParseKeyMgmt(rstAttribute.m_value);
    case eGROUP:
        return ParseAndAppend(m_vecGroups, rstAttribute.m_value);
    case eUNKNOWN_ATTRIBUTE_TYPE:
        return m_vecOthers.emplace_back().Parse(rstAttribute);
    default:
        return resFE_INVALID_ARGUMENT; // Those of media descriptions.
    }
}

bool CSdpLevelSession::Validate()
{
    // Without a valid origin the description is written without it.
    m_origin.Validate();
    m_sessionName.Validate();
    const bool bConnection = !m_connectionData.Validate() || m_connectionData.m_nNbAddresses == 1;
    return m_bIsValid = m_protocolVersion.Validate() && bConnection && ValidateAll(m_vecTimes) &&
                        ValidateAll(m_vecOthers) && ValidateAll(m_vecPhones) && ValidateAll(m_vecMedias) &&
                        ValidateAll(m_vecpKeyMgmt) && ValidateAll(m_vecGroups);
}

void CSdpLevelSession::Serialize(CBlob& rblob) const
{
    JX_ASSERT(m_bIsValid);
    SerializeIfValid(rblob, m_protocolVersion);
    if (m_origin.IsValid())
    {
        m_origin.Serialize(rblob);
        m_sessionName.Serialize(rblob);
    }
    SerializeText(rblob, "i=", m_strInformation);
    SerializeText(rblob, "u=", m_strUri);
    SerializeTexts(rblob, "e=", m_vecstrEmails);
    SerializeAll(rblob, m_vecPhones);
    SerializeIfValid(rblob, m_connectionData);
    SerializeTexts(rblob, "b=", m_vecstrBandwidths);
    SerializeAll(rblob, m_vecTimes);
    SerializeText(rblob, "k=", m_strEncryptionKey);
    SerializeValid(rblob, m_vecpKeyMgmt);
    SerializeDirection(rblob);
    SerializeAll(rblob, m_vecOthers);
    SerializeValid(rblob, m_vecGroups);
    SerializeAll(rblob, m_vecMedias);
}

void CSdpLevelSession::AddMedia(const CSdpLevelMedia& rMedia)
{
    m_vecMedias.push_back(rMedia);
    m_vecMedias.back().SetSession(this);
}

void CSdpLevelSession::SetSendDirection(bool bSend)
{
    m_bSendDirection = bSend;
    for (CSdpLevelMedia& rMedia : m_vecMedias)
    {
        rMedia.m_bSendDirection = bSend;
    }
}

void CSdpLevelSession::SetT38BooleanEncoding(bool bBooleanEncoding)
{
    for (CSdpLevelMedia& rMedia : m_vecMedias)
    {
        if (rMedia.IsT38())
        {
            rMedia.m_fillBitRemoval.m_bBooleanEncoding = bBooleanEncoding;
            rMedia.m_transcodingMmr.m_bBooleanEncoding = bBooleanEncoding;
            rMedia.m_transcodingJbig.m_bBooleanEncoding = bBooleanEncoding;
        }
    }
}

const CSdpFieldAttributeGroup* CSdpLevelSession::FindGroupOfAMid(std::string_view mid) const
{
    const auto it = std::find_if(m_vecGroups.begin(), m_vecGroups.end(),
                                 [=](const CSdpFieldAttributeGroup& rGroup) { return rGroup.IsMember(mid); });
    return it == m_vecGroups.end() ? nullptr : &*it;
}

bool CSdpLevelSession::IsMidUsed(std::string_view mid, bool bIncludeDisabled) const
{
    return std::any_of(m_vecMedias.begin(), m_vecMedias.end(), [=](const CSdpLevelMedia& rMedia) {
        return rMedia.m_mid.IsValid() && rMedia.m_mid.m_strValue == mid &&
               (bIncludeDisabled || rMedia.m_mediaAnnouncement.m_nPort != 0);
    });
}

bool CSdpLevelSession::IsFirstMidOfGroup(const CSdpLevelMedia& rMedia) const
{
    const CSdpFieldAttributeGroup* const pGroup =
        rMedia.m_mid.IsValid() ? FindGroupOfAMid(rMedia.m_mid.m_strValue) : nullptr;
    return pGroup == nullptr || pGroup->m_vecstrMids.front() == rMedia.m_mid.m_strValue;
}

void CSdpLevelSession::UpdateGroupsIds()
{
    for (CSdpFieldAttributeGroup& rGroup : m_vecGroups)
    {
        std::erase_if(rGroup.m_vecstrMids, [this](const CString& rstrMid) { return !IsMidUsed(rstrMid, false); });
    }
}

void CSdpLevelSession::ValidateGrouping()
{
    const auto HasMid = [](const CSdpLevelMedia& rMedia) { return rMedia.m_mid.IsValid(); };
    const bool bAllTagged = std::all_of(m_vecMedias.begin(), m_vecMedias.end(), HasMid);
    const auto IsUsed = [this](const CString& rstrMid) { return IsMidUsed(rstrMid, true); };
    std::erase_if(m_vecGroups, [&](const CSdpFieldAttributeGroup& rGroup) {
        return !bAllTagged || !IsEqualNoCase(rGroup.m_strSemantics, ms_apszGroupingMethodMap[eANAT]) ||
               !std::all_of(rGroup.m_vecstrMids.begin(), rGroup.m_vecstrMids.end(), IsUsed);
    });
}

} // namespace JxTech
