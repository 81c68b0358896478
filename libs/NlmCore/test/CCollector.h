/*
 * Receives syslog lines on a UDP socket of its own, so that tests can compare them as text.
 * GetServer gives the address that the client under test has to send to.
 */
#pragma once

#include "Network/CFqdn.h"
#include "Network/CUdpSocket.h"

#include <gtest/gtest.h>

#include <string>
#include <sys/socket.h>

namespace JxTech
{

// A syslog server.
class CCollector
{
public:
    explicit CCollector(const char* pszAddress = "127.0.0.1")
    {
        const CSocketAddr address(pszAddress);
        EXPECT_EQ(resS_OK, m_socket.Create(CSocketAddr::eINET));
        // Bind reports the bound address in m_address, from which GetServer takes the port.
        EXPECT_EQ(resS_OK, m_socket.Bind(&address, &m_address));
        // Ends a blocking Receive after 20 s, so that a missing line fails the test and does not
        // hang it.
        constexpr timeval stPATIENCE{20, 0};
        setsockopt(m_socket.GetHandle(), SOL_SOCKET, SO_RCVTIMEO, &stPATIENCE, sizeof stPATIENCE);
    }

    CFqdn GetServer() const { return {m_address.GetAddress(false), m_address.GetPort()}; }

    std::string Receive() { return Receive(0); } // Waits for it.
    // What is there already; the loopback loses no time.
    std::string Peek() { return Receive(MSG_DONTWAIT); }

private:
    std::string Receive(int nFlags)
    {
        char acLine[2048];
        const ssize_t nLength = recv(m_socket.GetHandle(), acLine, sizeof acLine, nFlags);
        // A timeout and an empty socket both read as "(nothing)"; an empty datagram is an empty
        // string.
        return nLength < 0 ? "(nothing)" : std::string(acLine, nLength);
    }

    CUdpSocket m_socket;
    CSocketAddr m_address;
};

} // namespace JxTech
