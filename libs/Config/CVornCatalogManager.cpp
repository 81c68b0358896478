/*
 * Looks up display names, messages and other texts in catalog files and sends finished messages to
 * syslog. A catalog is read at its first use, split into a map whose keys are the section and the
 * name, and kept under its path. Lookups go through Find, which holds the mutex, and fall back to
 * the name, key or number asked for, so a missing text still gives something to show. Placeholders
 * in a message are filled in by hand.
 */
#include "Config/CVornCatalogManager.h"

#include "Config/ReplaceFile.h"
#include "NlmCore/NlmCoreSyslog.h"

#include <algorithm>
#include <string>

namespace JxTech
{

namespace
{

constexpr char szFRAMEWORK[] = "Csb"; // The catalog of the configuration's own messages.

std::string_view TrimBlanks(std::string_view text)
{
    return Trim(text, " \t\r");
}

CString Unescape(std::string_view text)
{
    std::string strText(text);
    // Removing the backslash moves the n to its place, where the line feed overwrites it. The
    // search goes on behind it.
    for (size_t u = 0; (u = strText.find("\\n", u)) != strText.npos; ++u)
    {
        strText.erase(u, 1);
        strText[u] = '\n';
    }
    return CString(strText);
}

// The section keeps its brackets in the key: "Bni = Network" below "[Names]" is stored as
// "[Names]Bni" with the value "Network". Lines without an equals sign are skipped, as are those
// that start with "#".
void Read(std::string_view text, CMap<CString, CString>& rmapCatalog)
{
    CString strSection;
    while (!text.empty())
    {
        const size_t uEnd = std::min(text.find('\n'), text.size());
        const std::string_view line = TrimBlanks(text.substr(0, uEnd));
        // The last line may lack its line feed; the limit keeps the step within the text and ends
        // the loop.
        text.remove_prefix(std::min(uEnd + 1, text.size()));

        const size_t uEquals = line.find('=');
        if (line.starts_with('['))
        {
            strSection = CString(line);
        }
        else if (!line.starts_with('#') && uEquals != line.npos)
        {
            // Split at the first equals sign, so a value may contain more of them.
            rmapCatalog.Insert(strSection + CString(TrimBlanks(line.substr(0, uEquals))),
                               Unescape(TrimBlanks(line.substr(uEquals + 1))));
        }
    }
}

// The text comes from a file: it never reaches a function of the printf family.
CString Format(std::string_view text, CVornMsgArguments arguments)
{
    std::string strText;
    const CVornMsgArgument* pArgument = arguments.begin();
    for (size_t u = 0; u < text.size(); ++u)
    {
        // A percent sign at the very end has no next character and is copied as it is.
        const char cNext = text[u] == '%' && u + 1 < text.size() ? text[u + 1] : '\0';
        if (cNext == '%')
        {
            strText += '%';
            // Skips the second character of the pair; the loop itself steps over the first.
            ++u;
        }
        else if ((cNext == 's' || cNext == 'd' || cNext == 'u') && pArgument != arguments.end())
        {
            strText += pArgument->View();
            ++pArgument;
            ++u;
        }
        else
        {
            strText += text[u];
        }
    }
    return CString(std::string_view(strText).substr(0, CString::uCSTRING_MAX_VALID_SIZE));
}

ESyslogTracesLevel GetLevel(EVornMessageSeverity eSeverity)
{
    switch (eSeverity)
    {
    case eSEV_CRITICAL:
        return eTRACE_CRITICAL;
    case eSEV_ERROR:
        return eTRACE_ERROR;
    case eSEV_WARNING:
        return eTRACE_WARNING;
    case eSEV_INFO:
        return eTRACE_INFO;
    default:
        JX_ASSERT(eSeverity == eSEV_DEBUG);
        return eTRACE_DEBUG;
    }
}

} // namespace

bool CVornCatalogManager::Find(const char* pszComponent, const char* pszService, EVornStorageEntity eEntity,
                               const CString& rstrKey, CString& rstrText)
{
    const CString strPath =
        VornGetRepositoryPath(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_INSTALL, eEntity, pszComponent) + pszService +
        ".cat";
    // Held while the file is read as well, so another thread cannot find a catalog that is only
    // half filled.
    const CMutexLock lock(m_mutex);
    CCatalog* pmapCatalog = m_mapCatalogs.FindPtr(strPath);
    if (pmapCatalog == nullptr)
    {
        if (JxFailed(m_mapCatalogs.InsertKey(strPath, &pmapCatalog)))
        {
            return false;
        }
        std::string strContent;
        // The entry is already in the map, so even if nothing can be read, the file is not tried
        // again for this path.
        ReadWholeFile(strPath, strContent);
        Read(strContent, *pmapCatalog);
    }
    const CString* const pstrText = pmapCatalog->FindPtr(rstrKey);
    // Without a hit the caller's text is left alone; callers put their fallback there beforehand.
    if (pstrText != nullptr)
    {
        rstrText = *pstrText;
    }
    return pstrText != nullptr;
}

CString CVornCatalogManager::GetConfigObjDisplayName(const char* pszComponent, const char* pszService,
                                                     const char* pszName, EVornStorageEntity eEntity)
{
    CString strText(pszName);
    Find(pszComponent, pszService, eEntity, CString("[Names]") + pszName, strText);
    return strText;
}

CString CVornCatalogManager::GetMessageDisplayText(const char* pszComponent, const char* pszService,
                                                   const SVornMsgInfo& rstMessage, EVornStorageEntity eEntity,
                                                   CVornMsgArguments arguments)
{
    const CString strKey = CString("[Messages]") + rstMessage.m_pszKey;
    CString strText;
    // The service's own catalog comes first and can override a text of the common one. If neither
    // has the key, the key itself is returned and the arguments are not shown.
    const bool bFound = Find(pszComponent, pszService, eEntity, strKey, strText) ||
                        Find(szFRAMEWORK, szFRAMEWORK, eSTORAGE_ENTITY_LIBRARIES, strKey, strText);
    return bFound ? Format(strText, arguments) : CString(rstMessage.m_pszKey);
}

CString CVornCatalogManager::GetUiDisplayText(const char* pszComponent, const char* pszService, uint16_t uTextId,
                                              EVornStorageEntity eEntity)
{
    CString strText;
    strText.Format(0, "%u", uTextId);
    // The number serves as key and as fallback: for 7 the key is "[Texts]7", and "7" is returned
    // if it is not found.
    Find(pszComponent, pszService, eEntity, CString("[Texts]") + strText, strText);
    return strText;
}

void VornSendMessage(const char* pszComponent, EVornStorageEntity eEntity, uint16_t uService, const char* pszService,
                     const SVornMsgInfo& rstMessage, CVornMsgArguments arguments)
{
    CVornCatalogManager& rCatalogs = *CVornCatalogManager::Instance();
    // The service's own name is looked up as an object name, and stands for itself when the
    // catalog has none.
    const CString strName = rCatalogs.GetConfigObjDisplayName(pszComponent, pszService, pszService, eEntity);
    const CString strText = rCatalogs.GetMessageDisplayText(pszComponent, pszService, rstMessage, eEntity, arguments);
    constexpr int nLONGEST_TEXT = 900; // Syslog drops a line above 1024: a long name or value would hide the message.
    // The precision cuts the text at 900 bytes. It is passed as an argument, so percent signs in
    // it are not interpreted.
    NlmCoreSendSyslog(pszService, GetLevel(rstMessage.m_eSeverity), eLOG_NOTIFICATION, "%u-%s: %u-%.*s", uService,
                      strName.CStr(), rstMessage.m_uId, nLONGEST_TEXT, strText.CStr());
}

} // namespace JxTech
