// vorn-console FOLDER: the console of the gateway that runs on the played board in that folder, for a second terminal
// and for scripts. The line "wait TEXT" goes on when an event that begins with TEXT has come since the line before it
// was sent. It ends with its input; its status is 1 when a line was refused or a wait has failed.

#include "main/played/ConsoleSocket.h"

#include <algorithm>
#include <chrono>
#include <deque>
#include <fcntl.h>
#include <optional>
#include <poll.h>
#include <string>
#include <unistd.h>

namespace JxTech
{

namespace
{

using TClock = std::chrono::steady_clock;

// Cuts what a descriptor gives into lines.
class CLineReader
{
public:
    explicit CLineReader(int nFd) : m_nFd(nFd) {}

    // poll passes over a negative descriptor and sets its revents to 0, so a source that is
    // unwanted or has ended does not wake it.
    pollfd GetPoll(bool bWanted) const { return {bWanted && !m_bEnded ? m_nFd : -1, POLLIN, 0}; }
    bool HasEnded() const { return m_bEnded; }

    void Read()
    {
        char acBytes[4096];
        const ssize_t nSize = read(m_nFd, acBytes, sizeof acBytes);
        // A failed read ends the source just as the end of file does. A last line without a line
        // break gets one here, so that TakeLine still hands it out: a left "help" becomes
        // "help\n".
        m_bEnded = nSize <= 0;
        m_strText += !m_bEnded ? std::string_view(acBytes, nSize) : m_strText.empty() ? "" : "\n";
    }

    std::optional<std::string> TakeLine()
    {
        const size_t uEnd = m_strText.find('\n');
        if (uEnd == m_strText.npos)
        {
            return std::nullopt;
        }
        std::string strLine = m_strText.substr(0, uEnd);
        m_strText.erase(0, uEnd + 1);
        return strLine;
    }

private:
    const int m_nFd;
    std::string m_strText;
    bool m_bEnded = false;
};

// Does the input line by line. Send holds the next line back until the mark has returned, and Wait
// looks through what was heard since. Both take in the gateway's words through Listen on this one
// thread, so nothing here needs a lock.
class CSession
{
public:
    explicit CSession(int nSocket) : m_nSocket(nSocket), m_gateway(nSocket) {}

    bool Run()
    {
        for (;;)
        {
            // Lines that were read already come before the look at the end, so those that arrived
            // together with it are still done.
            if (std::optional<std::string> strLine = m_input.TakeLine())
            {
                Do(*strLine);
            }
            else if (m_input.HasEnded() || m_gateway.HasEnded())
            {
                return !m_bFailed;
            }
            else
            {
                // With nothing to do, both sides are awaited without a limit, so events are shown
                // while the user is idle.
                Listen(true, -1);
            }
        }
    }

private:
    void Do(std::string_view line)
    {
        constexpr std::string_view blanks = " \t\r";
        constexpr std::string_view wait = "wait ";
        // A line of blanks gives npos, which min turns into the line's length, so nothing is left
        // of it.
        line.remove_prefix(std::min(line.find_first_not_of(blanks), line.size()));
        // For an empty line npos + 1 wraps round to 0, and it stays empty.
        line = line.substr(0, line.find_last_not_of(blanks) + 1);
        if (line.starts_with(wait))
        {
            // The blanks at the end are gone, so a line that still begins with "wait " has some
            // text behind it and the search cannot give npos. A bare "wait" goes to the gateway
            // like other lines.
            Wait(line.substr(line.find_first_not_of(blanks, wait.size())));
        }
        else if (!line.empty() && !line.starts_with('#'))
        {
            // Comments stay here, so a "#done" in the input brings no mark of its own.
            Send(line);
        }
    }

    // Returns when the gateway has done it.
    void Send(std::string_view line)
    {
        // What has already come is shown and then forgotten, so that a later wait is met just by
        // what follows this line.
        while (Listen(false, 0))
        {
        }
        m_deqHeard.clear();
        const std::string strText = std::string(line) + '\n' + std::string(strCONSOLE_MARK) + '\n';
        if (m_gateway.HasEnded() || send(m_nSocket, strText.data(), strText.size(), MSG_NOSIGNAL) < 0)
        {
            return Fail("the gateway has ended before \"" + std::string(line) + '"');
        }
        // The end of the gateway must end this loop too: both descriptors would then be negative,
        // and poll without a limit would not return.
        for (m_bDone = false; !m_bDone && !m_gateway.HasEnded();)
        {
            Listen(false, -1);
        }
    }

    // Looks at the lines already heard before it listens, so an event that came during Send
    // counts. It takes nothing out, so one event can satisfy two waits in a row.
    void Wait(std::string_view text)
    {
        const TClock::time_point end = TClock::now() + std::chrono::seconds(30);
        while (std::ranges::none_of(m_deqHeard, [&](const std::string& r) { return r.starts_with(text); }))
        {
            // Rounded up, for 0.4 ms left would otherwise become 0 and end the wait early.
            const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - TClock::now());
            if (left.count() <= 0 || m_gateway.HasEnded())
            {
                return Fail("\"" + std::string(text) + "\" has not come");
            }
            Listen(false, static_cast<int>(left.count()));
        }
    }

    // Shows what the gateway says. False when nothing has come.
    bool Listen(bool bToInputToo, int nWaitMs)
    {
        constexpr size_t uMOST_KEPT = 100'000;
        pollfd astPoll[] = {m_gateway.GetPoll(true), m_input.GetPoll(bToInputToo)};
        const int nReady = poll(astPoll, std::size(astPoll), nWaitMs);
        // Any event counts, not just POLLIN: a hang-up or an error is reported by itself, and the
        // read then finds the end.
        if (astPoll[1].revents != 0)
        {
            m_input.Read();
        }
        if (astPoll[0].revents != 0)
        {
            m_gateway.Read();
        }
        while (std::optional<std::string> strLine = m_gateway.TakeLine())
        {
            if (*strLine == strCONSOLE_MARK)
            {
                m_bDone = true;
                continue;
            }
            puts(strLine->c_str());
            // One such line makes the exit status 1, though the session goes on.
            m_bFailed = m_bFailed || strLine->starts_with("error: ");
            m_deqHeard.push_back(std::move(*strLine));
            if (m_deqHeard.size() > uMOST_KEPT)
            {
                m_deqHeard.pop_front();
            }
        }
        return nReady > 0;
    }

    void Fail(const std::string& rstrWhy)
    {
        printf("error: %s\n", rstrWhy.c_str());
        m_bFailed = true;
    }

    const int m_nSocket;
    CLineReader m_gateway;
    CLineReader m_input{STDIN_FILENO};
    std::deque<std::string> m_deqHeard; // Since the last line was sent.
    bool m_bDone = false;
    bool m_bFailed = false;
};

} // namespace

} // namespace JxTech

int main(int nArguments, char** ppszArguments)
{
    if (nArguments != 2 || ppszArguments[1][0] == '-')
    {
        fputs("usage: vorn-console FOLDER\n  FOLDER is the board's, which ./run names. Type \"help\" there.\n", stderr);
        return 2;
    }
    // The descriptor has to stay open, since the address leads through it. If the folder cannot be
    // opened the number is -1, no such path exists, and connect reports the failure.
    const sockaddr_un stAddress = JxTech::GetConsoleAddress(open(ppszArguments[1], O_PATH | O_DIRECTORY));
    const int nSocket = socket(AF_UNIX, SOCK_STREAM, 0);
    if (connect(nSocket, reinterpret_cast<const sockaddr*>(&stAddress), sizeof stAddress) != 0)
    {
        fprintf(stderr, errno == EACCES ? "The gateway in %s is somebody else's.\n" : "No gateway runs in %s.\n",
                ppszArguments[1]);
        return 1;
    }
    // Into a pipe stdout would be fully buffered, and a script that reads along would get its
    // lines late.
    setvbuf(stdout, nullptr, _IOLBF, 0);
    return JxTech::CSession(nSocket).Run() ? 0 : 1;
}
