#include "FileTransfer/CTransferConfiguration.h"

#include "Basic/JxAssert.h"

#include <algorithm>
#include <array>
#include <regex.h>
#include <string>

namespace JxTech
{

namespace
{

constexpr struct
{
    const char* m_pszScheme;
    CTransferConfiguration::EProtocol m_eProtocol;
} ms_astSCHEMES[] = {{"http", CTransferConfiguration::ePROTOCOL_HTTP},
                     {"https", CTransferConfiguration::ePROTOCOL_HTTPS},
                     {"ftp", CTransferConfiguration::ePROTOCOL_FTP},
                     {"tftp", CTransferConfiguration::ePROTOCOL_TFTP},
                     {"file", CTransferConfiguration::ePROTOCOL_FILE}};

// Nothing else: other percent signs in a login have always been its own.
constexpr std::pair<char, std::string_view> ms_aLOGIN_ESCAPES[] = {{'/', "%2F"}, {':', "%3A"}, {'%', "%25"}};

// The groups of a POSIX expression; those that took no part are empty.
using TGroups = std::array<std::string_view, 9>;

bool Match(const std::string& expression, const CString& rstrText, TGroups& rGroups)
{
    regex_t compiled;
    if (!JX_ASSERT_MSG(regcomp(&compiled, expression.c_str(), REG_EXTENDED) == 0, expression.c_str()))
    {
        return false;
    }
    std::array<regmatch_t, std::tuple_size_v<TGroups>> aMatches;
    const bool bMatches = regexec(&compiled, rstrText.CStr(), aMatches.size(), aMatches.data(), 0) == 0;
    regfree(&compiled);
    for (size_t u = 0; bMatches && u < aMatches.size(); ++u)
    {
        const auto [nStart, nEnd] = aMatches[u];
        rGroups[u] = nStart < 0 ? std::string_view() : rstrText.View().substr(nStart, nEnd - nStart);
    }
    return bMatches;
}

} // namespace

void CTransferConfiguration::Clear()
{
    CVector<CString> vecOcspUrls = std::move(m_vecOcspUrls);
    *this = CTransferConfiguration();
    m_vecOcspUrls = std::move(vecOcspUrls);
}

JxResult CTransferConfiguration::ParseUrl(const CString& rstrUrl, bool bAllowIpv6)
{
    if (rstrUrl.IsEmpty())
    {
        return resFE_FAIL;
    }
    const CString strUrl = rstrUrl; // It may be one of the fields.
    Clear();
    return strUrl.View().find("file://") != std::string_view::npos ? ParseAsFileProto(strUrl)
                                                                   : ExtractInfo(strUrl, bAllowIpv6);
}

JxResult CTransferConfiguration::SetDownload(const CString& rstrUrl, const CString& rstrUser,
                                             const CString& rstrPassword)
{
    if (JxFailed(ParseUrl(rstrUrl, true)) || m_eProtocol == ePROTOCOL_FILE)
    {
        return resFE_FAIL;
    }
    if (!rstrUser.IsEmpty() || !rstrPassword.IsEmpty())
    {
        m_strUserName = rstrUser;
        m_strPassword = rstrPassword;
    }
    return resS_OK;
}

CString CTransferConfiguration::EscapeLogin(std::string_view text)
{
    std::string strEscaped;
    for (const char c : text)
    {
        const auto pEscape = std::ranges::find(ms_aLOGIN_ESCAPES, c, &std::pair<char, std::string_view>::first);
        strEscaped += pEscape == std::end(ms_aLOGIN_ESCAPES) ? std::string_view(&c, 1) : pEscape->second;
    }
    return CString(strEscaped);
}

CString CTransferConfiguration::UnescapeLogin(std::string_view text)
{
    std::string strPlain;
    while (!text.empty())
    {
        const auto pEscape = std::ranges::find_if(
            ms_aLOGIN_ESCAPES, [&](const auto& r) { return IsEqualNoCase(text.substr(0, r.second.size()), r.second); });
        const bool bEscape = pEscape != std::end(ms_aLOGIN_ESCAPES);
        strPlain += bEscape ? pEscape->first : text.front();
        text.remove_prefix(bEscape ? pEscape->second.size() : 1);
    }
    return CString(strPlain);
}

JxResult CTransferConfiguration::ExtractInfo(const CString& rstrUrl, bool bAllowIpv6)
{
    // Scheme 1, credentials 2, host 3, port 7, path 8.
    const std::string host = bAllowIpv6 ? R"((([a-zA-Z0-9.-]+)|(\[[0-9a-fA-F:]+(%[^:]+)?\])))" : "((([a-zA-Z0-9.-]+)))";
    const auto match = [&](const char* pszCredentials, TGroups& rGroups) {
        return Match(R"(^\s*(\w+)://)" + std::string(pszCredentials) + host + R"((:[0-9]+)?/(.+)\s*$)", rstrUrl,
                     rGroups);
    };
    // An "@" in the path is none of the credentials. Only when the URL makes no sense otherwise, a password may hold a
    // "/".
    TGroups groups;
    if (!match("([^/]*@)?", groups) && !match("(.*@)?", groups))
    {
        return ParseAsFileProto(rstrUrl);
    }

    if (std::string_view credentials = groups[2]; !credentials.empty())
    {
        credentials.remove_suffix(1);
        const size_t uColon = credentials.find(':');
        m_strUserName = UnescapeLogin(credentials.substr(0, uColon));
        m_strPassword = uColon == std::string_view::npos ? CString() : UnescapeLogin(credentials.substr(uColon + 1));
    }
    m_strHost = CString(groups[3]);
    m_strPort = groups[7].empty() ? CString("0") : CString(groups[7].substr(1));
    SeparateFileNameAndPath(groups[8]);
    return SetProtocol(groups[1]);
}

JxResult CTransferConfiguration::ParseAsFileProto(const CString& rstrUrl)
{
    TGroups groups;
    if (!Match(R"(^\s*(\w+)://(.+)\s*$)", rstrUrl, groups))
    {
        return resFE_FAIL;
    }
    SeparateFileNameAndPath(groups[2]);
    const JxResult res = SetProtocol(groups[1]);
    return m_eProtocol == ePROTOCOL_FILE ? res : resFE_FAIL;
}

JxResult CTransferConfiguration::SetProtocol(std::string_view scheme)
{
    for (const auto& [pszScheme, eProtocol] : ms_astSCHEMES)
    {
        if (CString(scheme).CaseInsCmp(pszScheme) == 0)
        {
            m_eProtocol = eProtocol;
            return resS_OK;
        }
    }
    return resFE_FAIL;
}

void CTransferConfiguration::SeparateFileNameAndPath(std::string_view path)
{
    if (path.find('/') == std::string_view::npos)
    {
        m_strFileName = CString(path);
        return;
    }
    // The last "/" that has something on both sides. Without one the URL names no file.
    const size_t uSlash = path.substr(0, path.size() - 1).rfind('/');
    if (uSlash != std::string_view::npos && uSlash > 0)
    {
        m_strPath = CString(path.substr(0, uSlash));
        m_strFileName = CString(path.substr(uSlash + 1));
    }
}

} // namespace JxTech
