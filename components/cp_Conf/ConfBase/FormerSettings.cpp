/*
 * Packs the present settings into an archive before a restore and unpacks them at the next start
 * if the archive is still there. KeepFormerSettings writes it, and a restore that gets through
 * must remove it with ForgetFormerSettings or the shell line. Bringing back renames it to a second
 * file, whose removal tells once that this has happened.
 */
#include "ConfBase/FormerSettings.h"

#include "Csb/CSynchronousCommand.h"
#include "Csb/VornStorage.h"
#include "Kernel/CFile.h"
#include "platform/Root.h"

#include <unistd.h>

namespace JxTech
{

namespace
{

constexpr char szCOMPONENT[] = "CP_Conf";
constexpr char szFILE[] = "former_settings.tar";
constexpr char szUSED_FILE[] = "former_settings.used";

constexpr char szREPLACED_BY_RESTORE[] = "Services/*/var/mix.cfg HwComponents/*/var/mix.cfg Services/Cert/var";

// Each ends with one step that makes it count; cut off before that, it begins anew. The file holds passwords.
// A damaged one is thrown away, and the present settings stay.
constexpr char szKEEP[] = "umask 077; cd \"$0\" && ls -d $3 2>/dev/null | tar -cf \"$1.new\" -T - && "
                          "sync \"$1.new\" && mv \"$1.new\" \"$1\" && sync \"${1%/*}\" || ! rm -f \"$1.new\" \"$1\"";
// The present files are deleted before unpacking, so that none that only the restore has brought
// stays behind.
constexpr char szBRING_BACK[] = "cd \"$0\" && { tar -tf \"$1\" >/dev/null || ! rm -f \"$1\"; } && "
                                "rm -rf $3 && tar -xf \"$1\" && "
                                "{ find $3 -exec sync {} + 2>/dev/null; mv \"$1\" \"$2\"; }";

CString GetPath(const char* pszFile)
{
    return VornGetRepositoryPath(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_VARIABLE, eSTORAGE_ENTITY_COMPONENTS,
                                 szCOMPONENT, pszFile);
}

bool Run(const char* pszScript)
{
    const auto root = [](const CString& rstrPath) { return CString(RootedPath(rstrPath)); };
    // After -c the arguments count from $0: the persistent folder, the archive, its used name and
    // the patterns. The scripts leave $3 unquoted, so the shell splits and expands it after the
    // change of folder.
    return CSynchronousCommand("sh", {"-c", pszScript, root("/vorn/persistent"), root(GetPath(szFILE)),
                                      root(GetPath(szUSED_FILE)), szREPLACED_BY_RESTORE})
        .Succeeds();
}

} // namespace

bool KeepFormerSettings()
{
    VornMakeRepositoryDir(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_VARIABLE, eSTORAGE_ENTITY_COMPONENTS, szCOMPONENT);
    return Run(szKEEP);
}

bool ForgetFormerSettings()
{
    return JxRemove(GetPath(szFILE).CStr());
}

CString GetForgettingCommand()
{
    return "rm -f '" + CString(RootedPath(GetPath(szFILE))) + "'\n";
}

void BringBackFormerSettings()
{
    // No archive is the usual case, and then no shell is started.
    if (access(RootedPath(GetPath(szFILE)).c_str(), F_OK) == 0)
    {
        JX_ASSERT_MSG(Run(szBRING_BACK), "The settings of before the restore cannot be brought back.");
    }
}

bool WereFormerSettingsBroughtBack()
{
    return JxRemove(GetPath(szUSED_FILE).CStr());
}

} // namespace JxTech
