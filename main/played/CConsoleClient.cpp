/*
 * Serves one console user: it collects input, runs the lines one by one and sends back replies and
 * events. Serve alternates between Exchange, which polls the input, the output and an eventfd, and
 * Do, which passes a line to the board or to the script language. While a line has to wait,
 * WaitUntil keeps calling Exchange without reading, so output still flows and further input stays
 * where it is. Other threads enter through Tell, which appends to the output under the mutex and
 * wakes the poll.
 */
#include "main/played/CConsoleClient.h"

#include "Events/IServiceEvents.h"
#include "Services/IScmCtrl.h"
#include "main/played/CScriptLine.h"
#include "main/played/ConsoleSocket.h"

#include <climits>
#include <csignal>
#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

namespace JxTech
{

namespace
{

constexpr size_t uLONGEST_LINE = 60'000;
// A threshold, not a hard limit: the line that crosses it is still taken whole.
constexpr size_t uMOST_UNREAD = 1 << 20;

constexpr char szHELP[] =
    R"(Port1 lift | hangup | flash     the handset; on a network line that of the subscriber behind the exchange
Port1 dial 1002                 the keys: 0-9 * # A-D
Port1 tone 1000                 speaks a sine into the handset; 0 ends it
Port1 play FILE.wav             speaks a file of 8 kHz, mono
Port1 record FILE.wav | off     keeps what the ear hears
Port1 fax send FILE.tif         the fax machine on that line takes over the call
Port1 fax receive FILE.tif
Port3 call 5551234              network line: the subscriber with this number calls, or private, or unknown
Port3 dialtone 425              network line: in place of the country's dial tone; 0 is none
Port3 busytone 480+620 500      network line: the subscriber hangs up, and only this tone says so, for 500 ms at a time
Port3 unplug | plug             the cable of a network line, or of an ISDN port: Bri1 unplug
Dsp0 halt | alarm | garble      the DSP fails, and the watchdog ends the gateway
Files are named from the board's folder. Anything else is a line of the script language, run as "admin":
Scm.ServicesInfo                shows a table, here the services; Pots.Line shows the lines
Nlm.SyslogRemoteHost            shows a setting
Nlm.SyslogRemoteHost=10.0.0.9   changes it
Scm.ServicesConfig[Name=Nlm].StartupType=Auto
                                changes a cell
Restart                         restarts the services whose changes wait for it)";

bool IsPortName(std::string_view word)
{
    // Splits the word at its first digit: "Bri1" gives "Bri" and "1". Without a digit the whole
    // word is the kind, so "Scm.ServicesInfo" is no port.
    const size_t uNumber = std::min(word.find_first_of("0123456789"), word.size());
    const std::string_view kind = word.substr(0, uNumber);
    return (kind == "Port" || kind == "Bri" || kind == "Pri" || kind == "Dsp") && ToNumber(word.substr(uNumber));
}

} // namespace

CConsoleClient::CConsoleClient(CPlayedBoard& rBoard, int nInput, int nOutput)
    : m_rBoard(rBoard), m_nInput(nInput), m_nOutput(nOutput), m_nWake(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK))
{
}

CConsoleClient::~CConsoleClient()
{
    // The flag comes before the wake, so that a poll without a time limit returns and finds it
    // set. Start must have been called, or the join would throw.
    m_bStop = true;
    {
        const std::lock_guard lock(m_mutex);
        Wake();
    }
    m_thread.join();
}

void CConsoleClient::Tell(std::string_view line)
{
    const std::lock_guard lock(m_mutex);
    if (m_bLeft || (m_bOverflow && m_strOutput.size() >= uMOST_UNREAD))
    {
        return;
    }
    // The first line that finds 1 MiB unread is replaced by the error, and those after it are
    // dropped silently. Once the buffer is below the limit again, the next line is taken and
    // clears the flag.
    m_bOverflow = m_strOutput.size() >= uMOST_UNREAD;
    m_strOutput += m_bOverflow ? "error: lines are lost, because they were not read" : line;
    m_strOutput += '\n';
    Wake();
}

void CConsoleClient::Wake() const
{
    // Serve has closed the eventfd by then, and its number may already belong to another file.
    if (!m_bLeft)
    {
        eventfd_write(m_nWake, 1);
    }
}

void CConsoleClient::Serve()
{
    pthread_setname_np(pthread_self(), "Console client");
    // A reader that has gone, and a terminal that belongs to somebody else, are errors like any other.
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGPIPE);
    sigaddset(&signals, SIGTTIN);
    // A write to a closed pipe now fails with EPIPE, and a background read from the terminal with
    // EIO, instead of a signal stopping or ending the process.
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);

    // The end of the input alone does not end the client: it still gets events as long as its
    // output works.
    while (!m_bStop && !(m_bInputEnded && m_bOutputEnded))
    {
        Exchange(true, -1);
        for (size_t uEnd; !m_bStop && (uEnd = m_strInput.find('\n')) != m_strInput.npos; m_strInput.erase(0, uEnd + 1))
        {
            // Do works on a view into m_strInput. That holds because the waits inside it do not
            // read, and because the line is erased after Do has returned.
            Do(Trim(std::string_view(m_strInput).substr(0, uEnd), " \t\r"));
        }
    }
    // A last round without waiting, for a piece of the output that is still there.
    Exchange(false, 0);

    const std::lock_guard lock(m_mutex);
    close(m_nWake);
    // Equal descriptors mean a socket; the standard input and output stay open. The eventfd is
    // closed and m_bLeft set under one lock, so no Wake can come between them.
    if (m_nInput == m_nOutput)
    {
        close(m_nInput);
    }
    m_bLeft = true;
}

void CConsoleClient::Exchange(bool bRead, int nWaitMs)
{
    std::unique_lock lock(m_mutex);
    if (m_bOutputEnded)
    {
        // Nobody will read it any more, and it would grow with every event.
        m_strOutput.clear();
    }
    // Poll skips negative descriptors. It reports a hangup or an error even when no event is asked
    // for, so a lost reader is noticed while there is nothing to write.
    pollfd astPoll[] = {{m_nWake, POLLIN, 0},
                        {bRead && !m_bInputEnded ? m_nInput : -1, POLLIN, 0},
                        {m_bOutputEnded ? -1 : m_nOutput, static_cast<short>(m_strOutput.empty() ? 0 : POLLOUT), 0}};
    lock.unlock();

    // The mutex is free here, so Tell never waits for a poll. If a signal interrupts it, the flags
    // keep their zeros and the round does nothing.
    poll(astPoll, std::size(astPoll), nWaitMs);
    if (eventfd_t uCount; astPoll[0].revents != 0)
    {
        // Sets the counter back to zero, however many wakes came together; otherwise the next poll
        // would return at once.
        eventfd_read(m_nWake, &uCount);
    }
    if (astPoll[1].revents != 0)
    {
        Read();
    }
    m_bOutputEnded = m_bOutputEnded || (astPoll[2].revents & ~POLLOUT) != 0;
    if (astPoll[2].revents == POLLOUT)
    {
        Write();
    }
}

void CConsoleClient::Read()
{
    char acBytes[4096];
    const ssize_t nSize = read(m_nInput, acBytes, sizeof acBytes);
    if (nSize < 0 && (errno == EAGAIN || errno == EINTR))
    {
        return;
    }
    m_bInputEnded = nSize <= 0;
    // The added newline completes a last line that had none: "help" and then the end of the input
    // still runs as "help".
    std::string_view bytes = m_bInputEnded ? "\n" : std::string_view(acBytes, nSize);
    if (m_bSkipping)
    {
        m_bSkipping = bytes.find('\n') == bytes.npos;
        // Drops the bytes up to the newline but keeps the newline: "xx\nhelp\n" leaves "\nhelp\n",
        // and Do ignores the empty line.
        bytes.remove_prefix(std::min(bytes.find('\n'), bytes.size()));
    }
    m_strInput += bytes;
    if (m_strInput.size() > uLONGEST_LINE && m_strInput.find('\n') == m_strInput.npos)
    {
        Tell("error: the line is too long");
        m_strInput.clear();
        m_bSkipping = true;
    }
}

// No more than a pipe takes without making its writer wait, and whole lines: the gateway prints there too.
void CConsoleClient::Write()
{
    std::unique_lock lock(m_mutex);
    // A newline at index PIPE_BUF - 1 still fits, as the piece then has exactly PIPE_BUF bytes. A
    // line longer than that goes out in several pieces.
    const size_t uLastEnd = m_strOutput.rfind('\n', PIPE_BUF - 1);
    const std::string strPiece = m_strOutput.substr(0, uLastEnd == std::string::npos ? PIPE_BUF : uLastEnd + 1);
    lock.unlock();

    const ssize_t nWritten = write(m_nOutput, strPiece.data(), strPiece.size());
    m_bOutputEnded = nWritten < 0 && errno != EAGAIN && errno != EINTR;

    lock.lock();
    // Tell only appends, so the piece is still at the front although the lock was released. A
    // partial write leaves its rest for the next round, and a failed one erases nothing.
    m_strOutput.erase(0, std::max<ssize_t>(nWritten, 0));
}

void CConsoleClient::Do(std::string_view line)
{
    if (line.empty())
    {
        return;
    }
    // Lines typed while the unit starts wait here until its services have had their first start.
    WaitUntil([] { return GetEventDispatcher<CServiceEventDispatcher>().IsServicesInitialStartCompleted(); });
    const std::string_view port = line.substr(0, line.find(' '));
    if (line == strCONSOLE_MARK || line == "help")
    {
        // The mark comes back unchanged. As lines run in order, whoever sent it knows that the
        // lines before it are done.
        Tell(line == "help" ? szHELP : line);
    }
    else
    {
        IsPortName(port) ? DoAtPort(port, line) : RunScriptLine(line);
    }
}

void CConsoleClient::DoAtPort(std::string_view port, std::string_view line)
{
    // An analog line begins to serve two seconds after its service, and a script that begins with the unit would lose
    // its first keys. One that is down for longer has another reason.
    using CClock = std::chrono::steady_clock;
    // Set once, by the first port line of any client, and shared by all of them: after those three
    // seconds no port line waits here again.
    static const CClock::time_point s_linesServeAt = CClock::now() + std::chrono::seconds(3);
    WaitUntil([&] {
        return CClock::now() >= s_linesServeAt ||
               !CScriptLine("Pots.Line[Id=" + std::string(port) + "].State").GetReply().ends_with("\tDown");
    });

    // An empty answer means success, and the user is told nothing.
    if (const std::string strWhy = m_rBoard.Do(line); !strWhy.empty())
    {
        Tell("error: " + strWhy);
    }
}

void CConsoleClient::RunScriptLine(std::string_view line)
{
    const CScriptLine scriptLine(line);
    if (!scriptLine.GetReply().empty())
    {
        Tell(scriptLine.GetReply());
    }
    if (scriptLine.MovesServices())
    {
        // The next line then meets the services in their new state. Without the service control
        // there is nothing to wait for.
        WaitUntil([] {
            const auto spScm = QueryCtrl<IScmCtrl>("Scm");
            return spScm == nullptr || spScm->IsSettled();
        });
    }
    // What follows is for the unit that comes after this one.
    WaitUntil([&] { return !scriptLine.EndsTheProcess(); });
}

void CConsoleClient::WaitUntil(const std::function<bool()>& rfnHolds)
{
    constexpr int nLOOK_AGAIN_MS = 10;
    // The condition is checked about every 10 ms, or sooner when there is output; the destructor's
    // flag ends any wait.
    while (!m_bStop && !rfnHolds())
    {
        Exchange(false, nLOOK_AGAIN_MS);
    }
}

} // namespace JxTech
