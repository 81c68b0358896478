#include "Csb/SpawnProcess.h"

#include "platform/Root.h"

#include <cerrno>
#include <csignal>
#include <fcntl.h>
#include <spawn.h>
#include <unistd.h>
#include <vector>

namespace JxTech
{

namespace
{

constexpr mode_t uOUTPUT_MODE = 0644;

// The null-terminated list of pointers that the system wants.
std::vector<char*> ToPointers(const CVector<CString>& rvecTexts)
{
    std::vector<char*> vecPointers;
    for (const CString& rstrText : rvecTexts)
    {
        vecPointers.push_back(const_cast<char*>(rstrText.CStr()));
    }
    vecPointers.push_back(nullptr);
    return vecPointers;
}

} // namespace

int SpawnProcess(const SProcessStart& rstStart)
{
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    if (!rstStart.m_strOutput.IsEmpty())
    {
        posix_spawn_file_actions_addopen(&actions, STDOUT_FILENO, RootedPath(rstStart.m_strOutput).c_str(),
                                         O_WRONLY | O_CREAT | O_TRUNC, uOUTPUT_MODE);
    }
    if (rstStart.m_bErrorsToOutput)
    {
        posix_spawn_file_actions_adddup2(&actions, STDOUT_FILENO, STDERR_FILENO);
    }
    if (!rstStart.m_strFolder.IsEmpty())
    {
        posix_spawn_file_actions_addchdir_np(&actions, RootedPath(rstStart.m_strFolder).c_str());
    }
    posix_spawn_file_actions_addclosefrom_np(&actions, STDERR_FILENO + 1);

    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    sigset_t none;
    sigemptyset(&none);
    posix_spawnattr_setsigmask(&attributes, &none);
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGMASK | (rstStart.m_bNewSession ? POSIX_SPAWN_SETSID : 0));

    const std::vector<char*> vecArguments = ToPointers(rstStart.m_vecArguments);
    const std::vector<char*> vecEnvironment = ToPointers(rstStart.m_vecEnvironment);
    pid_t nPid = -1;
    const int nError = posix_spawnp(&nPid, rstStart.m_strProgram.CStr(), &actions, &attributes, vecArguments.data(),
                                    rstStart.m_vecEnvironment.IsEmpty() ? environ : vecEnvironment.data());
    posix_spawnattr_destroy(&attributes);
    posix_spawn_file_actions_destroy(&actions);
    errno = nError;
    return nError == 0 ? nPid : -1;
}

std::string_view BaseName(std::string_view path)
{
    return path.substr(path.rfind('/') + 1);
}

} // namespace JxTech
