#include "cp_Cwmp/CCwmpDatabase.h"

#include "Config/CXmlFileText.h"
#include "Xml/CXmlParser.h"
#include "cp_Cwmp/CwmpBase.h"

#include <algorithm>

namespace JxTech
{

namespace
{

constexpr char szROOT[] = "JX_Cwmp_Database";
constexpr uint8_t uNOTIFICATION_BITS = 3;
constexpr uint32_t uLAST_REQUEST_ID = 65535;

uint32_t ToNumber(const char* pszText)
{
    return static_cast<uint32_t>(strtoul(pszText, nullptr, 10));
}

// One value that XML cannot hold must not keep all others from being saved.
std::string Storable(const CString& rstrText)
{
    std::string strText(rstrText.View());
    if (std::string strEscaped; !AppendXmlEscaped(strEscaped, strText, eXML_NON_ASCII))
    {
        std::ranges::replace_if(
            strText, [](unsigned char c) { return c < ' ' || c > '~'; }, '?');
    }
    return strText;
}

template <typename T>
T Find(const std::map<CString, T>& rmap, const CString& rstrName)
{
    const auto it = rmap.find(rstrName);
    return it == rmap.end() ? T() : it->second;
}

auto* FindDownload(auto& rvecDownloads, const auto& rWanted, auto pField)
{
    const auto it = std::ranges::find(rvecDownloads, rWanted, pField);
    return it == rvecDownloads.end() ? nullptr : &*it;
}

} // namespace

// Reading

// What stands before a fault of the structure counts; nothing behind it does.
class CCwmpDatabase::CReader final : public IXmlParserHandler
{
public:
    explicit CReader(CCwmpDatabase& rDatabase) : m_rDatabase(rDatabase) {}

private:
    void EvXmlParserHandlerStartElement(const char* pszName, const CXmlAttributes& rAttributes, size_t) override
    {
        const std::string_view name = pszName;
        if (!m_bValid)
        {
            Fail("error in XML file structure.");
        }
        else if (name == szROOT)
        {
            ReadRoot(rAttributes);
        }
        else if (name != "Scalar" && name != "Download" && name != "Attribute" && name != "Endpoint")
        {
            Fail(CString("invalid element ") + pszName + '.');
        }
        else if (!m_bBegun)
        {
            Fail("encountered Scalar element before database start tag.");
        }
        else if (name == "Download")
        {
            ReadDownload(rAttributes);
        }
        else if (name == "Scalar")
        {
            ReadPair(rAttributes, "Value", &CReader::TakeScalar);
        }
        else if (name == "Attribute")
        {
            ReadPair(rAttributes, "Notification", &CReader::TakeAttribute);
        }
        else
        {
            ReadPair(rAttributes, "URI", &CReader::TakeEndpoint);
        }
    }

    void ReadRoot(const CXmlAttributes& rAttributes)
    {
        if (std::exchange(m_bBegun, true))
        {
            Fail("duplicate start header found.");
        }
        else if (CString(rAttributes.Find("VersionNumber")) != "1" || FindStranger(rAttributes, {"VersionNumber"}))
        {
            Fail("wrong database version.");
        }
    }

    void ReadPair(const CXmlAttributes& rAttributes, const char* pszValueName,
                  void (CReader::*pfnTake)(const CString&, const char*))
    {
        const char* const pszName = rAttributes.Find("Name");
        const char* const pszValue = rAttributes.Find(pszValueName);
        if (const char* const pszStranger = FindStranger(rAttributes, {"Name", pszValueName}))
        {
            Fail(CString("invalid attribute ") + pszStranger + '.');
        }
        else if (pszName != nullptr && pszValue != nullptr)
        {
            (this->*pfnTake)(pszName, pszValue);
        }
    }

    void TakeScalar(const CString& rstrName, const char* pszValue)
    {
        const auto take = [&]<typename T>(const char* pszName, T& rValue) {
            if (rstrName != pszName)
            {
                return false;
            }
            if constexpr (std::is_same_v<T, CString>)
            {
                rValue = pszValue;
            }
            else
            {
                rValue = ToNumber(pszValue);
            }
            return true;
        };
        SSessionState& rst = m_rDatabase.m_st;
        if (!(take("ParameterKey", rst.m_strParameterKey) || take("UpgradesManaged", rst.m_bUpgradesManaged) ||
              take("ProvisioningCode", rst.m_strProvisioningCode) || take("AcsContacted", rst.m_bAcsContacted) ||
              take("FirstAcsContactUsingDhcp", rst.m_bFirstAcsContactUsingDhcp) ||
              take("NextRequestId", rst.m_uNextRequestId) || take("AcsUrl", m_rDatabase.m_strAcsUrl) ||
              take("UserAgentDomain", m_rDatabase.m_strUserAgentDomain)))
        {
            CwmpTrace(eTRACE_WARNING, "DatabaseParser: unknown Scalar %s.", rstrName.CStr());
        }
    }

    void TakeAttribute(const CString& rstrName, const char* pszValue)
    {
        m_rDatabase.m_mapAttributeOverrides[rstrName] = static_cast<uint8_t>(ToNumber(pszValue));
    }

    void TakeEndpoint(const CString& rstrName, const char* pszValue)
    {
        m_rDatabase.m_mapEndpointUris[rstrName] = pszValue;
    }

    void ReadDownload(const CXmlAttributes& rAttributes)
    {
        const std::initializer_list<std::string_view> names = {"Key",      "RequestId", "Type",   "Url",
                                                               "Username", "Password",  "Result", "State"};
        if (const char* const pszStranger = FindStranger(rAttributes, names))
        {
            CwmpTrace(eTRACE_WARNING, "DatabaseParser: invalid attribute %s.", pszStranger);
        }
        if (!std::ranges::all_of(names, [&](std::string_view name) { return rAttributes.Find(name) != nullptr; }))
        {
            Fail("Missing attribute(s).");
            return;
        }
        const auto number = [&](const char* pszName) { return ToNumber(rAttributes.Find(pszName)); };
        m_rDatabase.Append({{static_cast<ICwmpClientMgr::EFileType>(number("Type")), rAttributes.Find("Url"),
                             rAttributes.Find("Username"), m_rDatabase.m_vault.Reveal(rAttributes.Find("Password"))},
                            rAttributes.Find("Key"),
                            number("RequestId"),
                            static_cast<ICwmpClientCtrl::ECommandResult>(number("Result")),
                            static_cast<EDownloadState>(number("State"))});
    }

    // The name of the first attribute that is none of these.
    static const char* FindStranger(const CXmlAttributes& rAttributes, std::initializer_list<std::string_view> names)
    {
        for (const SXmlAttribute stAttribute : rAttributes)
        {
            if (std::ranges::count(names, stAttribute.m_pszName) == 0)
            {
                return stAttribute.m_pszName;
            }
        }
        return nullptr;
    }

    void Fail(const CString& rstrWhy)
    {
        CwmpTrace(eTRACE_ERROR, "DatabaseParser: %s", rstrWhy.CStr());
        m_bValid = false;
    }

    CCwmpDatabase& m_rDatabase;
    bool m_bValid = true;
    bool m_bBegun = false;
};

CCwmpDatabase::CCwmpDatabase(const CString& rstrPath) : m_strPath(rstrPath), m_vault(rstrPath + ".key")
{
    std::string strText;
    CReader reader(*this);
    if (!ReadWholeFile(m_strPath, strText, uMAX_FILE_SIZE))
    {
        if (!strText.empty())
        {
            CwmpTrace(eTRACE_ERROR, "DatabaseParser: Error reading file %s.", m_strPath.CStr());
        }
    }
    else if (JxFailed(CXmlParser().Parse(&reader, strText)))
    {
        CwmpTrace(eTRACE_ERROR, "DatabaseParser: Parsing error occured, reverting all data to default values.");
        m_st = {};
    }
}

// Writing

std::string CCwmpDatabase::MakeText() const
{
    using std::to_string;
    CXmlFileText text(szROOT);
    const auto addScalar = [&](const char* pszName, const std::string& rstrValue) {
        text.AddElement("Scalar", {{"Name", pszName}, {"Value", rstrValue}});
    };
    addScalar("ParameterKey", Storable(m_st.m_strParameterKey));
    addScalar("UpgradesManaged", to_string(m_st.m_bUpgradesManaged));
    addScalar("ProvisioningCode", Storable(m_st.m_strProvisioningCode));
    addScalar("AcsContacted", to_string(m_st.m_bAcsContacted));
    addScalar("FirstAcsContactUsingDhcp", to_string(m_st.m_bFirstAcsContactUsingDhcp));
    addScalar("NextRequestId", to_string(m_st.m_uNextRequestId));
    addScalar("AcsUrl", Storable(m_strAcsUrl));
    if (!m_strUserAgentDomain.IsEmpty())
    {
        addScalar("UserAgentDomain", Storable(m_strUserAgentDomain));
    }
    for (const SDownload& rst : m_st.m_vecDownloads)
    {
        text.AddElement("Download", {{"Key", Storable(rst.m_strKey)},
                                     {"RequestId", to_string(rst.m_uRequestId)},
                                     {"Type", to_string(rst.m_eType)},
                                     {"Url", Storable(rst.m_strUrl)},
                                     {"Username", Storable(rst.m_strUsername)},
                                     {"Password", m_vault.Hide(rst.m_strPassword)},
                                     {"Result", to_string(rst.m_eResult)},
                                     {"State", to_string(rst.m_eState)}});
    }
    for (const auto& [strName, uNotification] : m_mapAttributeOverrides)
    {
        text.AddElement("Attribute", {{"Name", Storable(strName)}, {"Notification", to_string(uNotification)}});
    }
    for (const auto& [strName, strUri] : m_mapEndpointUris)
    {
        text.AddElement("Endpoint", {{"Name", Storable(strName)}, {"URI", Storable(strUri)}});
    }
    return text.GetText();
}

JxResult CCwmpDatabase::Save() const
{
    const std::string strText = MakeText();
    if (strText.size() > uMAX_FILE_SIZE)
    {
        CwmpTrace(eTRACE_ERROR, "CCwmpDatabase::Save() some write operations failed.");
        return resFE_FAIL;
    }
    const JxResult res = ReplaceFile(m_strPath, strText);
    if (JxFailed(res))
    {
        CwmpTrace(eTRACE_ERROR, "CCwmpDatabase::Save() unable to create database file '%s'.", m_strPath.CStr());
    }
    return res;
}

// Values

template <typename T>
JxResult CCwmpDatabase::Change(std::map<CString, T>& rmap, const CString& rstrName, const T& rNew)
{
    if (Find(rmap, rstrName) == rNew)
    {
        return resS_OK;
    }
    rmap[rstrName] = rNew;
    if (rNew == T())
    {
        rmap.erase(rstrName);
    }
    return Save();
}

JxResult CCwmpDatabase::SetUserAgentDomain(const CString& rstrDomain)
{
    return Change(m_strUserAgentDomain, rstrDomain);
}

JxResult CCwmpDatabase::SetAcsContacted(bool bUsingDhcp, const CString& rstrUrl)
{
    if (std::exchange(m_st.m_bAcsContacted, true))
    {
        return Change(m_strAcsUrl, rstrUrl);
    }
    m_st.m_bFirstAcsContactUsingDhcp = bUsingDhcp;
    m_strAcsUrl = rstrUrl;
    return Save();
}

uint8_t CCwmpDatabase::GetParameterAttributeOverride(const CString& rstrName) const
{
    return Find(m_mapAttributeOverrides, rstrName);
}

JxResult CCwmpDatabase::SetParameterAttributeOverride(const CString& rstrName, uint8_t uNotification)
{
    return Change<uint8_t>(m_mapAttributeOverrides, rstrName, uNotification & uNOTIFICATION_BITS);
}

JxResult CCwmpDatabase::EraseAllParameterAttributeOverride()
{
    return Change(m_mapAttributeOverrides, {});
}

CString CCwmpDatabase::GetEndpointUri(const CString& rstrName) const
{
    return Find(m_mapEndpointUris, rstrName);
}

JxResult CCwmpDatabase::SetEndpointUri(const CString& rstrName, const CString& rstrUri)
{
    return Change(m_mapEndpointUris, rstrName, rstrUri);
}

JxResult CCwmpDatabase::EraseAllEndpointsUri()
{
    return Change(m_mapEndpointUris, {});
}

// Downloads

bool CCwmpDatabase::Append(SDownload stDownload)
{
    if (stDownload.m_uRequestId == 0)
    {
        stDownload.m_uRequestId = m_st.m_uNextRequestId;
        m_st.m_uNextRequestId = m_st.m_uNextRequestId % uLAST_REQUEST_ID + 1;
    }
    const SDownload* const pSameKey = GetDownload(stDownload.m_strKey);
    const SDownload* const pSameId =
        FindDownload(m_st.m_vecDownloads, stDownload.m_uRequestId, &SDownload::m_uRequestId);
    if (pSameKey != nullptr && pSameKey->m_eState != eDOWNLOAD_COMPLETED)
    {
        CwmpTrace(eTRACE_ERROR, "DatabaseParser: Duplicated KEY (%s). The download cannot be handled.",
                  stDownload.m_strKey.CStr());
        return false;
    }
    if (pSameId != nullptr && pSameId != pSameKey)
    {
        CwmpTrace(eTRACE_ERROR, "DatabaseParser: Duplicated request ID %u. The download cannot be handled.",
                  stDownload.m_uRequestId);
        return false;
    }
    if (pSameKey != nullptr)
    {
        CwmpTrace(eTRACE_WARNING, "DatabaseParser: Duplicated KEY (%s) for a completed download. Replace the download.",
                  stDownload.m_strKey.CStr());
        std::erase_if(m_st.m_vecDownloads, [&](const SDownload& rst) { return rst.m_strKey == stDownload.m_strKey; });
    }
    m_st.m_vecDownloads.push_back(std::move(stDownload));
    return true;
}

bool CCwmpDatabase::AddDownload(SDownload stDownload)
{
    if (!Append(std::move(stDownload)))
    {
        return false;
    }
    // Results that nobody has asked for give way. The rest of the file's room is for attributes and addresses.
    constexpr size_t uROOM = uMAX_FILE_SIZE * 3 / 4;
    std::vector<SDownload>& rvecDownloads = m_st.m_vecDownloads;
    while (MakeText().size() > uROOM)
    {
        const auto itEnded = std::ranges::find(rvecDownloads, eDOWNLOAD_COMPLETED, &SDownload::m_eState);
        if (itEnded == rvecDownloads.end())
        {
            CwmpTrace(eTRACE_ERROR, "CCwmpDatabase: No room for download %s.", rvecDownloads.back().m_strKey.CStr());
            rvecDownloads.pop_back();
            return false;
        }
        rvecDownloads.erase(itEnded);
    }
    Save();
    return true;
}

const CCwmpDatabase::SDownload* CCwmpDatabase::GetDownload(const CString& rstrKey) const
{
    return FindDownload(m_st.m_vecDownloads, rstrKey, &SDownload::m_strKey);
}

const CCwmpDatabase::SDownload* CCwmpDatabase::GetDownloadInProgress() const
{
    return FindDownload(m_st.m_vecDownloads, eDOWNLOAD_IN_PROGRESS, &SDownload::m_eState);
}

const CCwmpDatabase::SDownload* CCwmpDatabase::GetNextDownloadIdle()
{
    SDownload* const pDownload = FindDownload(m_st.m_vecDownloads, eDOWNLOAD_IDLE, &SDownload::m_eState);
    if (pDownload == nullptr || GetDownloadInProgress() != nullptr)
    {
        return nullptr;
    }
    Change(pDownload->m_eState, eDOWNLOAD_IN_PROGRESS);
    return pDownload;
}

void CCwmpDatabase::SetDownloadResult(uint32_t uRequestId, ICwmpClientCtrl::ECommandResult eResult)
{
    if (SDownload* const pDownload = FindDownload(m_st.m_vecDownloads, uRequestId, &SDownload::m_uRequestId))
    {
        pDownload->m_eResult = eResult;
        pDownload->m_eState = eDOWNLOAD_COMPLETED;
        Save();
    }
}

void CCwmpDatabase::RemoveDownload(const CString& rstrKey)
{
    if (std::erase_if(m_st.m_vecDownloads, [&](const SDownload& rst) { return rst.m_strKey == rstrKey; }) != 0)
    {
        Save();
    }
}

void CCwmpDatabase::RemoveAllDownloads()
{
    m_st.m_vecDownloads.clear();
    Save();
}

} // namespace JxTech
