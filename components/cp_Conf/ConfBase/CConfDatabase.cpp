/*
 * Keeps the results, checksums and aliases of the service in memory and writes them to an XML
 * file. The constructor parses the file with CReader; afterwards one mutex guards values, aliases
 * and both change flags. Set, AddAlias and RemoveAlias go through Change, which marks the data as
 * changed and calls m_onChange, whose owner is to call Save later. One table of scalars drives
 * both reading and writing, so a new value needs a member and a line there.
 */
#include "ConfBase/CConfDatabase.h"

#include "Basic/JxAssert.h"
#include "Config/CXmlFileText.h"
#include "Csb/VornStorage.h"
#include "Kernel/CFile.h"
#include "Xml/CXmlParser.h"

#include <algorithm>
#include <charconv>
#include <span>

namespace JxTech
{

namespace
{

using SValues = CConfDatabase::SValues;

constexpr char szROOT[] = "JX_Conf_Database";

// Exactly one of the two member pointers is set and tells whether the value is a number or a text.
// With m_bOnlyIfSet an empty value is left out of the file.
struct SScalar
{
    std::string_view m_name;
    int32_t SValues::*m_pNumber;
    CString SValues::*m_pText;
    bool m_bOnlyIfSet = false;
};

// In the order of the file, whose table also holds those behind the first four.
constexpr SScalar astSCALARS[] = {
    {"ScriptsTransferResult", &SValues::m_nScriptsTransferResult, nullptr},
    {"ScriptsTransferDateTime", nullptr, &SValues::m_strScriptsTransferDateTime},
    {"ImageBackupStatus", &SValues::m_nImageBackupStatus, nullptr},
    {"ImageRestoreStatus", &SValues::m_nImageRestoreStatus, nullptr},
    {"ScriptsExportResult", &SValues::m_nScriptsExportResult, nullptr},
    {"ScriptsExportDateTime", nullptr, &SValues::m_strScriptsExportDateTime},
    {"ScriptsGenericChecksum", nullptr, &SValues::m_strGenericScriptChecksum},
    {"ScriptsSpecificChecksum", nullptr, &SValues::m_strSpecificScriptChecksum},
    {"ScriptsDhcpServerNameChecksum", nullptr, &SValues::m_strDhcpServerNameChecksum, true},
    {"ScriptsDhcpFileNameChecksum", nullptr, &SValues::m_strDhcpFileNameChecksum, true},
    {"ScriptsCommandGenericChecksum", nullptr, &SValues::m_strCommandGenericChecksum, true},
    {"ScriptsCommandSpecificChecksum", nullptr, &SValues::m_strCommandSpecificChecksum, true},
    {"ScriptsRestartingScript", nullptr, &SValues::m_strRestartingScript, true},
};
// Save splits the table here: the first 4 entries go in front of <Table>, the other 9 inside it
// after the aliases. An entry added among the first ones has to raise this number.
constexpr size_t uSCALARS_BEFORE_TABLE = 4;

CString GetPath()
{
    return VornGetRepositoryPath(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_VARIABLE, eSTORAGE_ENTITY_SERVICES, "Conf",
                                 "database.cfg");
}

// Checks only for attributes that are not expected; a missing one is left to the caller.
bool HasOnly(const CXmlAttributes& rAttributes, std::initializer_list<std::string_view> names)
{
    for (const SXmlAttribute& rstAttribute : rAttributes)
    {
        if (std::ranges::find(names, rstAttribute.m_pszName) == names.end())
        {
            return false;
        }
    }
    return true;
}

// Takes what stands before the first thing that it does not know.
class CReader final : public IXmlParserHandler
{
public:
    SValues m_stValues;
    std::vector<CConfDatabase::SAlias> m_vecAliases;

private:
    void EvXmlParserHandlerStartElement(const char* pszName, const CXmlAttributes& rAttributes, size_t) override
    {
        // Once false, m_bValid stays false and Read is not called again. The parser itself goes
        // on, so such a file still counts as parsed and the values read so far are kept.
        m_bValid = m_bValid && Read(pszName, rAttributes);
    }

    void EvXmlParserHandlerEndElement(const char* pszName, size_t) override
    {
        m_bTableClosed |= std::string_view(pszName) == "Table";
    }

    bool Read(std::string_view element, const CXmlAttributes& rAttributes)
    {
        // The first element must be the root with version "1". Otherwise nothing is taken from the
        // file.
        if (!std::exchange(m_bRootSeen, true))
        {
            const char* const pszVersion = rAttributes.Find("VersionNumber");
            return element == szROOT && pszVersion != nullptr && std::string_view(pszVersion) == "1";
        }
        if (element == "Table")
        {
            // A second table ends the reading.
            return !std::exchange(m_bTableSeen, true);
        }
        if (element == "Alias")
        {
            return m_bTableSeen && !m_bTableClosed && ReadAlias(rAttributes);
        }
        return element == "Scalar" && ReadScalar(rAttributes);
    }

    bool ReadAlias(const CXmlAttributes& rAttributes)
    {
        if (!HasOnly(rAttributes, {"Name", "Entity", "Context"}))
        {
            return false;
        }
        const char* const pszName = rAttributes.Find("Name");
        const char* const pszEntity = rAttributes.Find("Entity");
        const char* const pszContext = rAttributes.Find("Context");
        // An alias with a missing attribute is skipped, but does not end the reading, unlike an
        // unknown attribute.
        if (pszName != nullptr && pszEntity != nullptr && pszContext != nullptr)
        {
            m_vecAliases.push_back({pszName, pszEntity, pszContext});
        }
        return true;
    }

    bool ReadScalar(const CXmlAttributes& rAttributes)
    {
        if (!HasOnly(rAttributes, {"Name", "Value"}))
        {
            return false;
        }
        const char* const pszName = rAttributes.Find("Name");
        const char* const pszValue = rAttributes.Find("Value");
        if (pszName == nullptr || pszValue == nullptr)
        {
            return true;
        }
        const SScalar* const pstScalar = std::ranges::find(astSCALARS, pszName, &SScalar::m_name);
        if (pstScalar == std::end(astSCALARS))
        {
            return false;
        }
        if (pstScalar->m_pText != nullptr)
        {
            m_stValues.*pstScalar->m_pText = pszValue;
        }
        else
        {
            // Without digits, or with a number out of range, the member keeps its value: "abc"
            // leaves the default of 100, while "300" sets 300.
            std::from_chars(pszValue, pszValue + std::strlen(pszValue), m_stValues.*pstScalar->m_pNumber);
        }
        return true;
    }

    bool m_bValid = true;
    bool m_bRootSeen = false;
    bool m_bTableSeen = false;
    bool m_bTableClosed = false;
};

void AddScalars(CXmlFileText& rText, std::span<const SScalar> scalars, const SValues& rstValues)
{
    for (const SScalar& rst : scalars)
    {
        const std::string strValue =
            rst.m_pText != nullptr ? (rstValues.*rst.m_pText).CStr() : std::to_string(rstValues.*rst.m_pNumber);
        if (!rst.m_bOnlyIfSet || !strValue.empty())
        {
            rText.AddElement("Scalar", {{"Name", rst.m_name}, {"Value", strValue}});
        }
    }
}

} // namespace

CConfDatabase::CConfDatabase(std::function<void()> onChange) : m_onChange(std::move(onChange))
{
    std::string strText;
    CReader reader;
    // The values are taken only if the whole file parses; else the defaults stay. The aliases read
    // before an error are kept in either case.
    if (ReadWholeFile(GetPath(), strText) && JxSucceeded(CXmlParser().Parse(&reader, strText)))
    {
        m_stValues = reader.m_stValues;
    }
    m_vecAliases = std::move(reader.m_vecAliases);
}

JxResult CConfDatabase::Save()
{
    // Held while the file is written, so that no change can come between the writing and the
    // resetting of the flags and be lost.
    CMutexLock lock(m_mutex);
    if (!m_bChanged && !m_bDateTimeChanged)
    {
        return resS_OK;
    }

    CXmlFileText text(szROOT);
    AddScalars(text, std::span(astSCALARS).first(uSCALARS_BEFORE_TABLE), m_stValues);
    text.AddLine("<Table>");
    for (const SAlias& rst : m_vecAliases)
    {
        text.AddElement("Alias", {{"Name", rst.m_strName}, {"Entity", rst.m_strEntity}, {"Context", rst.m_strContext}});
    }
    AddScalars(text, std::span(astSCALARS).subspan(uSCALARS_BEFORE_TABLE), m_stValues);
    text.AddLine("</Table>");

    VornMakeRepositoryDir(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_VARIABLE, eSTORAGE_ENTITY_SERVICES, "Conf");
    const JxResult res = text.Save(GetPath());
    // After a failure the flag is set, even if only a date had changed, so the next Save writes
    // everything again, dates included.
    m_bChanged = JxFailed(res);
    m_bDateTimeChanged = false;
    return res;
}

void CConfDatabase::SetDateTime(CString SValues::*pMember, const CString& rstrDateTime)
{
    CMutexLock lock(m_mutex);
    m_stValues.*pMember = rstrDateTime;
    // Does not call m_onChange: the date alone causes no writing, but it makes a Save that comes
    // anyway write the file.
    m_bDateTimeChanged = true;
}

CConfDatabase::SValues CConfDatabase::Get() const
{
    CMutexLock lock(m_mutex);
    return m_stValues;
}

std::vector<CConfDatabase::SAlias> CConfDatabase::GetAliasTable() const
{
    CMutexLock lock(m_mutex);
    return m_vecAliases;
}

void CConfDatabase::AddAlias(const SAlias& rstAlias)
{
    // Names are not compared, so a second alias of the same name is added as well. RemoveAlias
    // then removes both.
    Change([&] {
        m_vecAliases.push_back(rstAlias);
        return true;
    });
}

void CConfDatabase::RemoveAlias(const CString& rstrName)
{
    Change(
        [&] { return std::erase_if(m_vecAliases, [&](const SAlias& rst) { return rst.m_strName == rstrName; }) != 0; });
}

CString CConfDatabase::GetScriptRestartFileFullPath()
{
    VornMakeRepositoryDir(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_INSTALL, eSTORAGE_ENTITY_COMPONENTS, "CP_Conf");
    return VornGetRepositoryPath(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_INSTALL, eSTORAGE_ENTITY_COMPONENTS,
                                 "CP_Conf", ".conf_scripts_restart");
}

void CConfDatabase::DeleteScriptRestartFile()
{
    const CString strPath = GetScriptRestartFileFullPath();
    std::string strText;
    // A failed removal matters only if the file can still be read; one that was not there is fine.
    // The text read is not used.
    JX_ASSERT_MSG(JxRemove(strPath.CStr()) || !ReadWholeFile(strPath, strText),
                  "Cannot delete CONF script restart file.");
}

void CConfDatabase::Change(const std::function<bool()>& change)
{
    {
        CMutexLock lock(m_mutex);
        // Setting a status of 200 to 200 again is no change and ends here. If an earlier change is
        // still unsaved, for example after a failed Save, the flag is already set and m_onChange
        // is called all the same.
        m_bChanged |= change();
        if (!m_bChanged)
        {
            return;
        }
    }
    // Called after the lock is released, so that the handler may itself call Save or Get, which
    // take the same mutex.
    m_onChange();
}

} // namespace JxTech
