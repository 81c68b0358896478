/*
 * Runs the gateway program as a child process on a copy of the board and judges it by its output,
 * its exit status and the files it leaves. A test makes the board first and the gateway second, so
 * the child gets that board's root and is gone before the board is. It then waits for a text,
 * interrupts, and collects the rest with GetAll, which expects the program to end by itself.
 */
#include "platform/Root.h"
#include "platform/testing/CBoardCopy.h"

#include <gtest/gtest.h>

#include <csignal>
#include <fcntl.h>
#include <filesystem>
#include <poll.h>
#include <regex>
#include <sys/wait.h>
#include <unistd.h>

namespace JxTech
{

namespace
{

// The longest silence that ReadMore bears, not the length of a test: each piece of output starts
// the time anew.
constexpr int nPATIENCE_MS = 60'000;

// The whole gateway on the played board.
class CGateway
{
public:
    // pszCommand starts the program "$0".
    explicit CGateway(const char* pszCommand = "exec \"$0\"")
    {
        int anPipe[2];
        // O_CLOEXEC keeps both ends out of the program. Only the copy that dup2 makes stays open
        // there, so the pipe ends when the program and its children have let go of their output.
        EXPECT_EQ(0, pipe2(anPipe, O_CLOEXEC));
        m_nOutput = anPipe[0];
        m_nProcess = fork();
        if (m_nProcess == 0)
        {
            dup2(anPipe[1], STDOUT_FILENO);
            // The shell gets the program as $0, the root as $1 and the command as $2. Through eval
            // the command can itself name "$0".
            execl("/bin/sh", "sh", "-c", R"(export VORN_ROOT="$1" TSAN_OPTIONS=report_thread_leaks=0; eval "$2")",
                  VORN_PROGRAM, GetRoot().c_str(), pszCommand, nullptr);
            // Reached only when the shell cannot be started. _exit leaves out the exit handlers
            // and buffers that fork copied from the test.
            _exit(127);
        }
        // With this end left open here, read would not report the end after the child has gone.
        close(anPipe[1]);
    }
    ~CGateway()
    {
        // The number is -1 after GetAll has waited for the child or when fork failed, and kill
        // with -1 would signal every process it may reach.
        if (m_nProcess > 0)
        {
            kill(m_nProcess, SIGKILL);
            waitpid(m_nProcess, nullptr, 0);
        }
        close(m_nOutput);
    }

    // Searches everything said so far, so a text that has already passed is found at once.
    void WaitFor(std::string_view text)
    {
        while (m_strOutput.find(text) == std::string::npos)
        {
            ASSERT_TRUE(ReadMore()) << "no \"" << text << "\" in " << m_strOutput;
        }
    }
    // The commands that get interrupted start with exec, so this number belongs to the program or
    // script itself and no shell stands between.
    void Interrupt() const { kill(m_nProcess, SIGINT); }

    // What it has said, once it has ended by itself in order.
    std::string GetAll()
    {
        while (ReadMore())
        {
        }
        // Either the pipe has ended, which poll reports at once, or the patience ran out. In the
        // second case nobody waits for the child, the status stays -1, and the test fails instead
        // of hanging.
        int nStatus = -1;
        pollfd end{m_nOutput, POLLIN, 0};
        if (poll(&end, 1, 0) == 1)
        {
            // The number is given up here, for once waited for it may belong to another process,
            // which the destructor must not kill.
            waitpid(std::exchange(m_nProcess, -1), &nStatus, 0);
        }
        EXPECT_EQ(0, nStatus) << m_strOutput;
        return m_strOutput;
    }

private:
    // False at the end, and when nothing comes.
    bool ReadMore()
    {
        char acText[4096];
        pollfd output{m_nOutput, POLLIN, 0};
        const ssize_t nSize = poll(&output, 1, nPATIENCE_MS) == 1 ? read(m_nOutput, acText, sizeof acText) : 0;
        m_strOutput.append(acText, std::max<ssize_t>(nSize, 0));
        return nSize > 0;
    }

    pid_t m_nProcess = -1;
    int m_nOutput = -1;
    std::string m_strOutput;
};

bool Matches(const std::string& rstrText, const char* pszPattern)
{
    // The pattern may match anywhere in the text. [^]* also runs over line breaks, which a dot
    // does not.
    return std::regex_search(rstrText, std::regex(pszPattern));
}

bool Exists(const char* pszPath)
{
    return std::filesystem::exists(RootedPath(pszPath));
}

} // namespace

TEST(Gateway, StartsAndEndsInOrder)
{
    const CBoardCopy board;
    CGateway gateway;
    gateway.WaitFor("Boot up completed");
    EXPECT_TRUE(Exists("/dev/log"));
    gateway.Interrupt();
    const std::string strOutput = gateway.GetAll();
    EXPECT_TRUE(Matches(strOutput, "VORN application[^]*Booting up![^]*Mainboard: MbPlk[^]*Boot up "
                                   "completed[^]*Shutdown initiated[^]*Shutdown completed"))
        << strOutput;
    // The whole record is compared: any number of resets may stand in the middle, even none, but
    // one after the last 30000 would fail.
    EXPECT_TRUE(Matches(board.Read("/dev/watchdog"), "^30000\n10000\n(reset\n)*30000\n$"));
    EXPECT_TRUE(Exists("/vorn/persistent/Services/Scm/var"));
}

TEST(Gateway, StartsAndEndsOnABoardWithoutLines)
{
    const CBoardCopy board;
    const char* const pszBoard = "/dev/userport/userport0";
    // The dot stops at a line break, so each match ends with its own line and the other entries
    // stay.
    board.Write(pszBoard, std::regex_replace(board.Read(pszBoard), std::regex("fxx.*\n"), ""));
    CGateway gateway;
    gateway.WaitFor("Boot up completed");
    gateway.Interrupt();
    const std::string strOutput = gateway.GetAll();
    EXPECT_TRUE(Matches(strOutput, "Shutdown completed") && !Matches(strOutput, "Assertion")) << strOutput;
}

TEST(Gateway, HasItsBoardForItself)
{
    const CBoardCopy board;
    CGateway first;
    first.WaitFor("Boot up completed");
    // A witness: it is still there at the end only if neither refused start has cleared it away.
    board.Write("/vorn/volatile/kept", "");
    // 2>&1 brings the refusal into the pipe, and || true gives the status 0 that GetAll expects.
    for (const char* pszCommand : {"\"$0\" 2>&1 || true", "bash " VORN_SCRIPTS "/on-board \"$0\" 2>&1 || true"})
    {
        EXPECT_TRUE(Matches(CGateway(pszCommand).GetAll(), "^Not started: another gateway"));
    }
    EXPECT_TRUE(Exists("/vorn/volatile/kept"));
    first.Interrupt();
    first.GetAll();
}

TEST(Gateway, EndsInOrderWhileItStarts)
{
    const CBoardCopy board;
    // Both texts come before "Boot up completed", so the signal can arrive in the middle of the
    // start.
    for (const char* pszMoment : {"VORN application", "Mainboard"})
    {
        CGateway gateway;
        gateway.WaitFor(pszMoment);
        gateway.Interrupt();
        EXPECT_TRUE(Matches(gateway.GetAll(), "Shutdown initiated[^]*Shutdown completed"));
    }
}

TEST(Gateway, RestoresTheFactorySettingsWhenTheButtonIsHeldAtBoot)
{
    const CBoardCopy board;
    for (const char* pszFolder : {"/vorn/persistent/Services/Bni/var/old", "/vorn/persistent/Users/admin/usr/old"})
    {
        std::filesystem::create_directories(RootedPath(pszFolder));
    }
    board.Write("/dev/reset_button", "state=on\nboot_state=on\npoll=disable\n");
    // Nobody interrupts this one. It has to shut down by itself after the restore, or GetAll
    // fails.
    CGateway gateway;
    const std::string strOutput = gateway.GetAll();
    EXPECT_TRUE(Matches(strOutput, "Mainboard[^]*Shutdown completed")) << strOutput;
    EXPECT_EQ(std::string::npos, strOutput.find("Boot up completed"));
    EXPECT_FALSE(Exists("/vorn/persistent/Services/Bni/var/old"));
    EXPECT_FALSE(Exists("/vorn/persistent/Services/Scm")); // No component has started.
    EXPECT_FALSE(Exists("/vorn/persistent/Users/admin/usr/old"));
    EXPECT_TRUE(Exists("/vorn/persistent/Libraries/Csb/bin/Csb.cat"));
    EXPECT_TRUE(Exists("/vorn/persistent/profile/DefaultSettings/application.mds"));
}

TEST(Gateway, StartsAgainAfterItsFactorySettings)
{
    const CBoardCopy board;
    board.Write("/dev/reset_button", "state=on\nboot_state=on\npoll=enable\n");
    // The script starts the program again, so a single output holds both runs and the pattern can
    // check their order.
    CGateway gateway("exec bash " VORN_SCRIPTS "/on-board \"$0\"");
    gateway.WaitFor("Boot up completed");
    gateway.Interrupt();
    EXPECT_TRUE(Matches(gateway.GetAll(),
                        "Shutdown completed[^]*asked for a restart[^]*Boot up completed[^]*Shutdown completed"));
}

} // namespace JxTech
