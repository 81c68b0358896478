#include "Csb/CSubProcess.h"

#include "Basic/JxStringFormat.h"
#include "platform/Root.h"

#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <unistd.h>

namespace JxTech
{

CSubProcess::CSubProcess(std::string_view program)
{
    AppendOneArgument(CString(BaseName(program)));
}

void CSubProcess::AppendArguments(const CVector<CString>& rvecArguments)
{
    for (const CString& rstrArgument : rvecArguments)
    {
        AppendOneArgument(rstrArgument);
    }
}

void CSubProcess::FindProgram(const char* pszProgram, const CString& rstrFolder)
{
    m_stStart.m_strProgram = RootedPath(pszProgram).c_str();
    if (pszProgram[0] == '/')
    {
        return;
    }
    constexpr char szSELF[] = "/proc/self/exe";
    std::error_code error;
    const std::filesystem::path self = std::filesystem::read_symlink(szSELF, error);
    if (error)
    {
        errno = error.value();
        Report(szSELF);
        Fail(resFE_PROCESS_NO_INFORMATION);
        return;
    }
    for (const std::string& strFolder : {self.parent_path().string(), RootedPath(rstrFolder)})
    {
        const std::string strPath = strFolder + '/' + pszProgram;
        if (!strFolder.empty() && access(strPath.c_str(), X_OK) == 0)
        {
            m_stStart.m_strProgram = strPath.c_str();
            return;
        }
    }
    Fail(resFE_PROCESS_PROGRAM_NOT_FOUND);
}

JxResult CSubProcess::StartChild()
{
    m_nPid = SpawnProcess(m_stStart);
    if (m_nPid >= 0)
    {
        return resS_OK;
    }
    const bool bNoProcess = errno == EAGAIN || errno == ENOMEM;
    Report(m_stStart.m_strProgram.CStr());
    return Fail(bNoProcess ? resFE_PROCESS_NOT_CREATED : resFE_PROCESS_NOT_EXECUTED);
}

void CSubProcess::Report(const char* pszSubject, std::source_location place)
{
    const int nError = errno;
    char szError[128];
    JxStrError(szError, sizeof szError, nError);
    fprintf(stderr, "%s:%u - \"%s\" (%d) - %s\n", place.file_name(), static_cast<unsigned>(place.line()), szError,
            nError, pszSubject);
}

} // namespace JxTech
