#pragma once

#include "Basic/CMutex.h"
#include "Cap/CString.h"

#include <functional>
#include <utility>
#include <vector>

namespace JxTech
{

// What the service remembers over a restart, in "database.cfg": how its jobs ended, which scripts have run, and the
// aliases. Any thread may use it.
class CConfDatabase
{
public:
    static constexpr int32_t nRESULT_NONE = 100;
    static constexpr int32_t nRESULT_SUCCEEDED = 200;
    static constexpr int32_t nRESULT_FAILED = 300;

    struct SAlias
    {
        CString m_strName;
        CString m_strEntity;
        CString m_strContext;
    };

    // Results are values of the status objects that show them.
    struct SValues
    {
        int32_t m_nScriptsTransferResult = nRESULT_NONE;
        CString m_strScriptsTransferDateTime;
        int32_t m_nScriptsExportResult = nRESULT_NONE;
        CString m_strScriptsExportDateTime;
        int32_t m_nImageBackupStatus = nRESULT_NONE;
        int32_t m_nImageRestoreStatus = nRESULT_NONE;
        CString m_strGenericScriptChecksum; // Of the scripts that the settings name.
        CString m_strSpecificScriptChecksum;
        CString m_strDhcpServerNameChecksum; // Of those that DHCP names in these options.
        CString m_strDhcpFileNameChecksum;
        CString m_strCommandGenericChecksum; // Of those that a command has named.
        CString m_strCommandSpecificChecksum;
        CString m_strRestartingScript; // It has restarted the unit after the scripts of the settings had run.
    };

    // Reads the file. onChange is to see to a Save; it is called on the thread that changes something.
    explicit CConfDatabase(std::function<void()> onChange);

    JxResult Save(); // Nothing happens without changes.

    SValues Get() const;

    // Set(&SValues::m_nImageBackupStatus, 200)
    template <class T>
    void Set(T SValues::*pMember, const std::type_identity_t<T>& rValue)
    {
        Change([&] { return !(std::exchange(m_stValues.*pMember, rValue) == rValue); });
    }
    // Waits for another change, or for the last Save: scripts may be fetched every minute, for years.
    void SetDateTime(CString SValues::*pMember, const CString& rstrDateTime);

    std::vector<SAlias> GetAliasTable() const;
    void AddAlias(const SAlias& rstAlias);
    void RemoveAlias(const CString& rstrName); // By its exact name.

    // The file exists while a script job waits for the unit to come back. Its folder is there afterwards.
    static CString GetScriptRestartFileFullPath();
    static void DeleteScriptRestartFile();

private:
    void Change(const std::function<bool()>& change); // It answers whether there is anything to save.

    const std::function<void()> m_onChange;
    CMutex m_mutex;
    SValues m_stValues;
    std::vector<SAlias> m_vecAliases;
    bool m_bChanged = false;
    bool m_bDateTimeChanged = false;
};

} // namespace JxTech
