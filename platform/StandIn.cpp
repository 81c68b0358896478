#include "platform/StandIn.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>

namespace JxTech
{

bool RunStandIn(std::vector<std::string> vecArguments, const std::string& rstrInput)
{
    std::vector<char*> vecPointers;
    for (std::string& rstrArgument : vecArguments)
    {
        vecPointers.push_back(rstrArgument.data());
    }
    vecPointers.push_back(nullptr);

    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    const int nInput = memfd_create("input", MFD_CLOEXEC);
    posix_spawn_file_actions_adddup2(&actions, nInput, STDIN_FILENO);
    posix_spawn_file_actions_addopen(&actions, STDERR_FILENO, "/dev/null", O_WRONLY, 0);
    pid_t nChild = -1;
    int nStatus = -1;
    if (pwrite(nInput, rstrInput.data(), rstrInput.size(), 0) == std::ssize(rstrInput) &&
        posix_spawn(&nChild, vecPointers[0], &actions, nullptr, vecPointers.data(), environ) == 0)
    {
        TEMP_FAILURE_RETRY(waitpid(nChild, &nStatus, 0));
    }
    posix_spawn_file_actions_destroy(&actions);
    close(nInput);
    return nStatus == 0;
}

int Refuse(int nError)
{
    errno = nError;
    return -1;
}

} // namespace JxTech
