#include "DcmCore/RunTool.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Csb/CSynchronousCommand.h"

#include <sys/wait.h>

namespace JxTech
{

namespace
{

constexpr int nNO_SUCH_PROGRAM = W_EXITCODE(127, 0); // As a shell tells it.

} // namespace

void RunTool(const char* pszProgram, const CVector<CString>& rvecArguments)
{
    CSynchronousCommand command(pszProgram, rvecArguments);
    const int nStatus = JxSucceeded(command.Execute()) ? command.GetWaitStatus() : nNO_SUCH_PROGRAM;
    if (nStatus == 0)
    {
        return;
    }
    CString strCommand = pszProgram;
    for (const CString& rstrArgument : rvecArguments)
    {
        strCommand += ' ' + rstrArgument;
    }
    JxTrace1(nullptr, g_stAllTracesNode, "Failed to execute \"%s\". Return code:%d", strCommand.CStr(), nStatus);
}

} // namespace JxTech
