/*
 * Feeds scripts to the script program and looks for the numbered replies in its output. RunScript
 * hands over the current root, so two runs within one test share a board, and the second can read
 * what the first has left there.
 */
#include "platform/Root.h"
#include "platform/testing/CBoardCopy.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <memory>
#include <unistd.h>

namespace JxTech
{

// What the gateway says while it runs a script.
std::string RunScript(const std::string& rstrScript)
{
    // The quotes around END keep the shell from expanding anything in the script. A script line
    // that is just END would cut it short.
    const std::string strCommand = "TSAN_OPTIONS=report_thread_leaks=0 VORN_ROOT=" + GetRoot() +
                                   " " VORN_SCRIPT_PROGRAM " <<'END'\n" + rstrScript + "\nEND";
    // pclose waits for the program, so it has ended before RunScript returns and the next run
    // finds the board free.
    const std::unique_ptr<FILE, int (*)(FILE*)> spOutput(popen(strCommand.c_str(), "r"), pclose);
    std::string strOutput;
    for (int c; (c = fgetc(spOutput.get())) != EOF;)
    {
        strOutput += static_cast<char>(c);
    }
    return strOutput;
}

TEST(Script, SetsWhatTheGatewayKeepsOverARestart)
{
    const CBoardCopy board;
    const std::string strFirst =
        RunScript("Nlm.SyslogRemoteHost=10.0.0.9\nNlm.MinSeverity=Loud\nReboot\nNlm.SyslogRemoteHost=10.0.0.8");
    EXPECT_NE(strFirst.find("\n1: Written."), std::string::npos) << strFirst;
    EXPECT_NE(strFirst.find("\n2: This is not understood."), std::string::npos) << strFirst;
    EXPECT_NE(strFirst.find("Shutdown completed"), std::string::npos) << strFirst;

    const std::string strSecond = RunScript("Nlm.SyslogRemoteHost\nNlm.MinSeverity");
    EXPECT_NE(strSecond.find("\n1: Done.\t10.0.0.9\n2: Done.\tWarning\n"), std::string::npos) << strSecond;
}

TEST(Script, RootReachesABoardThatIsNotItsOwn)
{
    if (geteuid() != 0)
    {
        GTEST_SKIP() << "This is no root.";
    }
    const CBoardCopy board;
    // Now only the new owner or a privileged root can enter the folder, so the program has to take
    // the owner's ids before it gives up root's rights.
    ASSERT_EQ(system(("chmod 700 " + GetRoot() + " && chown -R 65534:65534 " + GetRoot()).c_str()), 0);
    const std::string strOutput = RunScript("Dcm.UnitInfoSerialNumber");
    EXPECT_NE(strOutput.find("\n1: Done.\tVG00000001\n"), std::string::npos) << strOutput;
}

} // namespace JxTech
