/*
 * Carries datagrams between the opener of the signalling device and the analog lines. Open makes a
 * pair of connected sockets, keeps one end and hands out the other. In a step, TakeOrders passes
 * what has arrived to the line it names, and SendReports sends what the lines have gathered;
 * neither takes the mutex itself.
 */
#include "platform/played/Dsp/CPlayedSignaling.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/socket.h>
#include <unistd.h>

namespace JxTech
{

void CPlayedSignaling::DetachLines()
{
    const std::lock_guard lock(m_spBus->m_mutex);
    m_mapLines.clear();
}

std::optional<int> CPlayedSignaling::Open(int nFlags)
{
    // Datagrams: at the end of a stream of packets its reader would spin.
    int anEnds[2];
    if (socketpair(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC | (nFlags & O_NONBLOCK ? SOCK_NONBLOCK : 0), 0, anEnds) != 0)
    {
        return -errno;
    }
    const std::lock_guard lock(m_spBus->m_mutex);
    // Only now, so that a failed open leaves the former connection as it was.
    Close();
    m_nOwnEnd = anEnds[0];
    for (const auto& [uId, pLine] : m_mapLines)
    {
        pLine->GetReports().clear();
        pLine->BeginAnew();
    }
    return anEnds[1];
}

void CPlayedSignaling::Close()
{
    if (m_nOwnEnd >= 0)
    {
        close(m_nOwnEnd);
    }
}

void CPlayedSignaling::TakeOrders()
{
    while (m_nOwnEnd >= 0)
    {
        uint32_t auMessage[5] = {}; // The line, the type, its values.
        if (recv(m_nOwnEnd, auMessage, sizeof auMessage, MSG_DONTWAIT) < 0)
        {
            return;
        }
        if (const auto it = m_mapLines.find(auMessage[0]); it != m_mapLines.end())
        {
            it->second->Obey(auMessage[1], auMessage[2]);
        }
    }
}

void CPlayedSignaling::SendReports()
{
    for (const auto& [uId, pLine] : m_mapLines)
    {
        for (std::vector<uint32_t>& rvecReports = pLine->GetReports(); !rvecReports.empty();)
        {
            const uint32_t auMessage[] = {uId, rvecReports.front()};
            // A full socket keeps the report for the next step. After any other failure, such as
            // nobody having opened the device yet, it is dropped.
            if (send(m_nOwnEnd, auMessage, sizeof auMessage, MSG_DONTWAIT | MSG_NOSIGNAL) < 0 && errno == EAGAIN)
            {
                return;
            }
            rvecReports.erase(rvecReports.begin());
        }
    }
}

} // namespace JxTech
