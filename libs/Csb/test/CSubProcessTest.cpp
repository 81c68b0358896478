#include "Csb/CDaemon.h"
#include "Csb/CKernelModule.h"
#include "Csb/CSynchronousCommand.h"
#include "Csb/CVornThread.h"
#include "Kernel/CTimer.h"
#include "platform/Root.h"
#include "platform/testing/CBoardCopy.h"

#include <gtest/gtest.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <sys/resource.h>
#include <sys/wait.h>

namespace JxTech
{

namespace
{

TEST(CSynchronousCommand, HandsOverItsArgumentsAsTheyAre)
{
    CBoardCopy board;
    CSynchronousCommand command("printf", {"%s|", "a b"});
    command.AppendArguments({"$HOME;", ""});
    command.SetOutput("/tmp/output");
    EXPECT_EQ(resS_OK, command.Execute());
    EXPECT_EQ(0, command.GetWaitStatus());
    EXPECT_EQ("a b|$HOME;||", board.Read("/tmp/output"));
}

TEST(CSynchronousCommand, TellsAFailureToStartFromAFailureOfTheProgram)
{
    CSynchronousCommand failing("false");
    EXPECT_EQ(resS_OK, failing.Execute());
    EXPECT_TRUE(WIFEXITED(failing.GetWaitStatus()) && WEXITSTATUS(failing.GetWaitStatus()) == 1);

    CSynchronousCommand missing("/no/such/program");
    EXPECT_EQ(resFE_PROCESS_NOT_EXECUTED, missing.Execute());
    EXPECT_EQ(resFE_PROCESS_NOT_EXECUTED, missing.Execute());
    EXPECT_EQ(resFE_PROCESS_NO_PROGRAM, CSynchronousCommand(nullptr).Execute());
}

// The descriptors of this process would keep its sockets open, and a blocked SIGINT could not stop the program.
TEST(CSynchronousCommand, InheritsNeitherDescriptorsNorBlockedSignals)
{
    sigset_t all;
    sigset_t before;
    sigfillset(&all);
    pthread_sigmask(SIG_BLOCK, &all, &before);
    const int nFd = dup(STDERR_FILENO);
    CSynchronousCommand command("sh", {"-c", "grep -q 'SigBlk:.0*$' /proc/self/status && test ! -e /proc/$$/fd/$0",
                                       std::to_string(nFd).c_str()});
    EXPECT_EQ(resS_OK, command.Execute());
    EXPECT_EQ(0, command.GetWaitStatus());
    close(nFd);
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
}

TEST(CKernelModule, CallsTheModuleTools)
{
    CBoardCopy board;
    board.Write("/sbin/modprobe", "#!/bin/sh\necho -n \"$@\" > $(dirname $0)/../tmp/called\n");
    board.Write("/sbin/rmmod", "#!/bin/sh\nexit 1\n");
    CKernelModule module("pppoe");
    EXPECT_EQ(resS_OK, module.Load({"debug=1"}));
    EXPECT_EQ("pppoe debug=1", board.Read("/tmp/called"));
    EXPECT_EQ(resFE_MODULE_NOT_UNLOADED, module.Unload());
    EXPECT_EQ(resFE_MODULE_NOT_UNLOADED, module.Load());
}

class CDaemonTest : public testing::Test
{
protected:
    // A real program under a name of its own: the folder of a script's process would be the shell's.
    CDaemonTest() { std::filesystem::copy_file("/bin/sh", RootedPath("/vorn/test_daemon")); }

    CVector<CString> Arguments(const char* pszScript)
    {
        return {"-c", pszScript, RootedPath("/var/run/test.pid").c_str()};
    }

    CBoardCopy m_board;
};

constexpr char szWELL_BEHAVED[] = "trap 'rm $0; exit' TERM; echo $$ > $0; while :; do sleep 0.01; done";

TEST_F(CDaemonTest, StartsFindsAndStopsADaemon)
{
    const CVector<CString> vecArguments = Arguments(szWELL_BEHAVED);
    bool bAttached = true;
    {
        CDaemon daemon("test_daemon", "/vorn");
        daemon.SetPidFile("test.pid");
        EXPECT_EQ(resS_OK, daemon.TryToAttach(bAttached, false));
        EXPECT_FALSE(bAttached);
        EXPECT_FALSE(daemon.IsAlive());
        EXPECT_EQ(resS_OK, daemon.Start(vecArguments));
        EXPECT_TRUE(daemon.IsAlive());
    }
    CDaemon other("test_daemon", "/vorn");
    other.AppendOneArgument("other");
    EXPECT_EQ(resS_OK, other.TryToAttach(bAttached, true));
    EXPECT_FALSE(bAttached);

    CDaemon daemon("test_daemon", "/vorn");
    daemon.SetPidFile("test.pid");
    daemon.AppendArguments(vecArguments);
    EXPECT_EQ(resS_OK, daemon.TryToAttach(bAttached, true));
    EXPECT_TRUE(bAttached);
    EXPECT_TRUE(daemon.IsAlive());
    EXPECT_EQ(resS_OK, daemon.Stop());
    EXPECT_FALSE(daemon.IsAlive());
    EXPECT_EQ(-1, daemon.GetProcessId());

    EXPECT_EQ(resS_OK, daemon.Start());
    EXPECT_EQ(resS_OK, daemon.Stop());
    EXPECT_EQ(-1, waitpid(-1, nullptr, WNOHANG)) << "a child is left";
}

TEST_F(CDaemonTest, KillsOneThatHangsBeforeTheWatchdogMissesItsOwner)
{
    constexpr uint64_t uSHORTEST_DEADLINE_MS = CVornThread::uDEFAULT_WATCHDOG_MS / 2;
    CDaemon daemon("test_daemon", "/vorn");
    daemon.SetPidFile("test.pid");
    EXPECT_EQ(resS_OK, daemon.Start(Arguments("trap '' TERM; echo $$ > $0; while :; do sleep 0.01; done")));
    const uint64_t uBeginMs = CTimer::GetSystemUpTimeMs();
    EXPECT_EQ(resS_OK, daemon.Stop());
    EXPECT_LT(CTimer::GetSystemUpTimeMs() - uBeginMs, uSHORTEST_DEADLINE_MS);
}

TEST_F(CDaemonTest, DoesNotWaitForThePidOfOneThatHasEnded)
{
    constexpr uint64_t uWAIT_MS = 5000; // For one that lives.
    CDaemon daemon("test_daemon", "/vorn");
    daemon.SetPidFile("test.pid");
    const uint64_t uBeginMs = CTimer::GetSystemUpTimeMs();
    EXPECT_EQ(resFE_DAEMON_NO_PID_FILE, daemon.Start({"-c", "exit 1"}));
    EXPECT_LT(CTimer::GetSystemUpTimeMs() - uBeginMs, uWAIT_MS);
}

TEST_F(CDaemonTest, TakesNoneForDeadBecauseThereAreNoDescriptorsLeft)
{
    CDaemon daemon("test_daemon", "/vorn");
    daemon.SetPidFile("test.pid");
    EXPECT_EQ(resS_OK, daemon.Start(Arguments(szWELL_BEHAVED)));
    EXPECT_TRUE(daemon.IsAlive()); // A sanitizer needs descriptors for the first look at each kind of object.
    rlimit stFormer;
    getrlimit(RLIMIT_NOFILE, &stFormer);
    const rlimit stNone{0, stFormer.rlim_max};
    setrlimit(RLIMIT_NOFILE, &stNone);
    const bool bAlive = daemon.IsAlive();
    setrlimit(RLIMIT_NOFILE, &stFormer);
    EXPECT_TRUE(bAlive);
    EXPECT_EQ(resS_OK, daemon.Stop());
}

TEST_F(CDaemonTest, NoticesOneThatEndsByItself)
{
    CDaemon daemon("test_daemon", "/vorn");
    EXPECT_EQ(resS_OK, daemon.Start({"-c", "exit"}));
    while (daemon.IsAlive())
    {
    }
    EXPECT_EQ(resS_OK, daemon.Stop());
    EXPECT_EQ(resFE_DAEMON_UNKNOWN, daemon.Stop());
    EXPECT_EQ(resFE_DAEMON_UNKNOWN, daemon.Start());
}

TEST_F(CDaemonTest, RefusesWhatItCannotFind)
{
    CDaemon missing("no_such_daemon", "/vorn");
    EXPECT_EQ(resFE_PROCESS_PROGRAM_NOT_FOUND, missing.Start());

    m_board.Write("/var/run/test.pid", "1");
    CDaemon daemon("test_daemon", "/vorn");
    daemon.SetPidFile("test.pid");
    EXPECT_EQ(resFE_DAEMON_OTHER_PID, daemon.Start({"-c", "exit"}));
}

} // namespace

} // namespace JxTech
