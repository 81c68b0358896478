/*
 * Opens the played board to several clients at once. The first uses the standard input and output;
 * the others come through a Unix socket, where a thread accepts them. Events of the board go to
 * the clients in the list, which the mutex guards because the accepting thread changes it.
 */
#include "main/played/CConsole.h"

#include "main/played/ConsoleSocket.h"
#include "platform/Root.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace JxTech
{

CConsole::CConsole(CPlayedBoard& rBoard)
    : m_rBoard(rBoard), m_nFolder(open(GetRoot().c_str(), O_PATH | O_CLOEXEC)),
      m_nListener(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0))
{
    Add(STDIN_FILENO, STDOUT_FILENO);
    Listen();
    rBoard.SetListener([this](std::string_view event) {
        const std::lock_guard lock(m_mutex);
        for (CConsoleClient& rClient : m_lstClients)
        {
            rClient.Tell(event);
        }
    });
}

CConsole::~CConsole()
{
    // The listener captures this object, so it goes before the members that it uses.
    m_rBoard.SetListener({});
    unlinkat(m_nFolder, "console", 0);
    // Shutting the socket down makes accept4 fail with EINVAL, which ends the thread. The
    // descriptor is closed after the join, or its number could be reused while the thread still
    // accepts on it.
    shutdown(m_nListener, SHUT_RDWR);
    if (m_acceptor.joinable())
    {
        m_acceptor.join();
    }
    close(m_nListener);
    close(m_nFolder);
}

void CConsole::Listen()
{
    const sockaddr_un stAddress = GetConsoleAddress(m_nFolder);
    unlink(stAddress.sun_path); // What a killed gateway has left.
    // Nobody can connect before it listens.
    if (bind(m_nListener, reinterpret_cast<const sockaddr*>(&stAddress), sizeof stAddress) != 0 ||
        chmod(stAddress.sun_path, S_IRUSR | S_IWUSR) != 0 || listen(m_nListener, SOMAXCONN) != 0)
    {
        // The client on the standard input works without the socket. No thread is started then,
        // which is why the destructor asks whether it is joinable.
        perror("The console has no socket");
        return;
    }
    m_acceptor = std::thread(&CConsole::Accept, this);
}

void CConsole::Accept()
{
    pthread_setname_np(pthread_self(), "Console");
    for (;;)
    {
        const int nClient = accept4(m_nListener, nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK);
        if (nClient >= 0)
        {
            Add(nClient, nClient);
        }
        else if (errno == EINVAL) // It is shut down.
        {
            return;
        }
        else
        {
            std::this_thread::sleep_for(std::chrono::milliseconds(100)); // Out of descriptors, most likely.
        }
    }
}

void CConsole::Add(int nInput, int nOutput)
{
    const std::lock_guard lock(m_mutex);
    // Clients that have left stay in the list until the next one comes. Their destructor joins a
    // thread that is already at its end.
    m_lstClients.remove_if([](const CConsoleClient& rClient) { return rClient.HasLeft(); });
    // A list never moves its elements, and the thread of the client keeps a pointer to it. It
    // starts once the client is in its place.
    m_lstClients.emplace_back(m_rBoard, nInput, nOutput).Start();
}

} // namespace JxTech
