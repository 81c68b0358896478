#include "Csb/CSynchronousCommand.h"

#include <cerrno>
#include <sys/wait.h>

namespace JxTech
{

CSynchronousCommand::CSynchronousCommand(const char* pszProgram, const CVector<CString>& rvecArguments)
    : CSubProcess(pszProgram == nullptr ? "" : pszProgram)
{
    AppendArguments(rvecArguments);
    if (pszProgram == nullptr)
    {
        Fail(resFE_PROCESS_NO_PROGRAM);
        return;
    }
    FindProgram(pszProgram, {});
    if (m_res == resFE_PROCESS_PROGRAM_NOT_FOUND)
    {
        m_res = resS_OK; // PATH may know it.
    }
}

void CSynchronousCommand::DiscardOutput()
{
    SetOutput("/dev/null");
    m_stStart.m_bErrorsToOutput = true;
}

CString CSynchronousCommand::GetCommandLine() const
{
    CString strLine = m_stStart.m_strProgram;
    for (unsigned u = 1; u < m_stStart.m_vecArguments.GetSize(); ++u)
    {
        strLine += ' ' + *m_stStart.m_vecArguments[u];
    }
    return strLine;
}

JxResult CSynchronousCommand::Execute()
{
    if (JxFailed(m_res) || JxFailed(StartChild()))
    {
        return m_res;
    }
    const int nPid = std::exchange(m_nPid, -1);
    while (waitpid(nPid, &m_nWaitStatus, 0) < 0)
    {
        if (errno != EINTR)
        {
            Report("waitpid");
            return Fail(resFE_PROCESS_WAIT);
        }
    }
    return resS_OK;
}

} // namespace JxTech
