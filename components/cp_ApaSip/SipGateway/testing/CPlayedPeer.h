/*
 * Plays the other side of the gateway in a test: a socket at the bed's own address, told apart
 * from the gateway by its port, and on top of it a peer that writes SIP messages as plain text.
 * MakeRequest remembers the Call-ID it wrote, Ask sends the text and reads until an answer with
 * that Call-ID comes, and AskStatus joins the two and cuts out the status.
 */
#pragma once

#include "SipGateway/testing/CGatewayBed.h"

#include <arpa/inet.h>
#include <poll.h>
#include <regex>
#include <sys/socket.h>

namespace JxTech
{

// A socket at the bed's address. For tests only.
class CPeerSocket
{
public:
    // Port 0: the kernel's choice.
    CPeerSocket(int nType, uint16_t uPort) : m_nSocket(socket(AF_INET, nType | SOCK_CLOEXEC, 0))
    {
        sockaddr_in stAddress = ToSystem(uPort);
        socklen_t uSize = sizeof stAddress;
        EXPECT_EQ(0, bind(m_nSocket, reinterpret_cast<sockaddr*>(&stAddress), uSize));
        // Reads the address back, as with port 0 the real port is known only after the bind.
        getsockname(m_nSocket, reinterpret_cast<sockaddr*>(&stAddress), &uSize);
        m_uPort = ntohs(stAddress.sin_port);
        // Whole seconds only: 2500 ms would become 2 s. The patience must be at least 1000 ms,
        // since a zero timeout lets recv wait forever.
        const timeval stPatience{uPATIENCE_MS / 1000, 0};
        setsockopt(m_nSocket, SOL_SOCKET, SO_RCVTIMEO, &stPatience, sizeof stPatience);
    }
    ~CPeerSocket() { close(m_nSocket); }
    // A copy would close the same descriptor twice.
    CPeerSocket(const CPeerSocket&) = delete;
    CPeerSocket& operator=(const CPeerSocket&) = delete;

    CFqdn GetHost() const { return ToFqdn(CGatewayBed::GetAddress(m_uPort)); }
    uint16_t GetPort() const { return m_uPort; }

    // The response that a server gives.
    static std::string MakeResponse(const std::string& request, const std::string& status = "200 OK")
    {
        // Each match begins with the line break that ends the line before it, so the pieces can be
        // joined without adding any. Several Via lines are all copied, in their order, as a
        // response needs them.
        static const std::regex ms_COPIED("\r\n(Via|From|To|Call-ID|CSeq):[^\r]*");
        std::string response = "SIP/2.0 " + status;
        for (std::sregex_iterator it(request.begin(), request.end(), ms_COPIED), itEnd; it != itEnd; ++it)
        {
            response += it->str() + ((*it)[1] == "To" ? ";tag=peer" : "");
        }
        return response + "\r\nContent-Length: 0\r\n\r\n";
    }

protected:
    static sockaddr_in ToSystem(uint16_t uPort)
    {
        return {AF_INET, htons(uPort), {inet_addr(CGatewayBed::GetAddress().GetAddress(false).CStr())}, {}};
    }

    const int m_nSocket;
    uint16_t m_uPort;
};

// Somebody who speaks SIP over UDP with the gateway.
class CPlayedPeer : public CPeerSocket
{
public:
    explicit CPlayedPeer(uint16_t uPort = 0) : CPeerSocket(SOCK_DGRAM, uPort) {}

    void Send(const std::string& text, uint16_t uPort = 5060) const
    {
        const sockaddr_in stTo = ToSystem(uPort);
        sendto(m_nSocket, text.data(), text.size(), 0, reinterpret_cast<const sockaddr*>(&stTo), sizeof stTo);
    }
    // Empty when nothing comes.
    std::string Receive() const
    {
        // A timeout makes recv return -1, which the maximum turns into length 0 and so into an
        // empty string. A datagram longer than the buffer is cut off.
        char acText[8192];
        return {acText, static_cast<size_t>(std::max<ssize_t>(0, recv(m_nSocket, acText, sizeof acText, 0)))};
    }

    // Lines of headers end with "\r\n".
    std::string MakeRequest(const std::string& method, const std::string& headers = "", const std::string& toTag = "")
    {
        const std::string self = ConvertToDisplay(GetHost()).CStr();
        const std::string gateway = std::string("sip:100@") + GetHost().GetHost().CStr();
        // The second request from port 40000 gets "call40000-2". It serves as Call-ID and, after
        // the prefix, as Via branch, so no two requests of one peer share either.
        m_callId = "call" + std::to_string(m_uPort) + '-' + std::to_string(++m_uRequests);
        return method + ' ' + gateway + " SIP/2.0\r\nVia: SIP/2.0/UDP " + self + ";branch=z9hG4bK" + m_callId +
               "\r\nFrom: <sip:peer@" + self + ">;tag=peer\r\nTo: <" + gateway + '>' + toTag +
               "\r\nCall-ID: " + m_callId + "\r\nCSeq: 1 " + method + "\r\nContact: <sip:peer@" + self + ">\r\n" +
               headers + "Content-Length: 0\r\n\r\n";
    }
    // The whole final response to the request that was made last.
    std::string Ask(const std::string& request, uint16_t uPort = 5060) const
    {
        Send(request, uPort);
        std::string text;
        do
        {
            // Provisional answers and late messages of earlier calls are skipped. The colon before
            // and the '\r' after the Call-ID keep "call40000-1" from matching "call40000-12". The
            // patience starts anew with each datagram, and an empty text ends the loop.
            text = Receive();
        }
        while (!text.empty() && (text.starts_with("SIP/2.0 1") || text.find(": " + m_callId + '\r') == text.npos));
        return text;
    }
    std::string AskStatus(const std::string& method, const std::string& headers = "", const std::string& toTag = "",
                          uint16_t uPort = 5060)
    {
        const std::string response = Ask(MakeRequest(method, headers, toTag), uPort);
        // Skips the 8 characters of "SIP/2.0 " and stops at the line's end: "SIP/2.0 404 Not
        // Found" gives "404 Not Found".
        return response.empty() ? "" : response.substr(8, response.find('\r') - 8);
    }

private:
    std::string m_callId;
    unsigned m_uRequests = 0;
};

} // namespace JxTech
