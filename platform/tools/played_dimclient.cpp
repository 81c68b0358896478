// Plays the board's TR-069 daemon, without any server: dimclient ROOT VOLATILE PERSISTENT ADDRESS PORT LEVEL STRICT.
//
// Who connects to the stream socket "orders" in the persistent folder takes the server's place, one order a line:
//
//     0004050a       a record in hexadecimal, which goes to the gateway as it is
//     die            the daemon ends without a word
//     ignore quit    it no longer ends when the gateway tells it to
//
// Every response and control record of the gateway comes back as a line in hexadecimal.

#include <fcntl.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <map>
#include <string>
#include <vector>

namespace
{

constexpr char cQUIT = 14;
constexpr char cSTOPPING = 15;
constexpr size_t uHEADER_SIZE = 4;

// Appends what has come. False at the end.
bool Receive(int nFrom, std::string& rstrReceived)
{
    char acPiece[4096];
    const ssize_t nRead = read(nFrom, acPiece, sizeof acPiece);
    rstrReceived.append(acPiece, nRead > 0 ? nRead : 0);
    return nRead > 0;
}

std::string TakeFront(std::string& rstrText, size_t uSize)
{
    const std::string strFront = rstrText.substr(0, uSize);
    rstrText.erase(0, uSize);
    return strFront;
}

// Empty until a whole one has come.
std::string TakeRecord(std::string& rstr)
{
    const size_t uSize = rstr.size() < uHEADER_SIZE ? 0 : uint8_t(rstr[0]) << 8 | uint8_t(rstr[1]);
    return TakeFront(rstr, uSize >= uHEADER_SIZE && uSize <= rstr.size() ? uSize : 0);
}

class CPlayedClient
{
public:
    CPlayedClient(const std::string& rstrVolatile, const char* pszPersistent)
        : m_nRequests(open((rstrVolatile + "/event.request.fifo").c_str(), O_RDWR)),
          m_nResponses(open((rstrVolatile + "/event.response.fifo").c_str(), O_RDWR)),
          m_nControl(open((rstrVolatile + "/control.request.fifo").c_str(), O_RDWR))
    {
        // By its bare name: the whole path may be too long for a socket.
        const sockaddr_un address{AF_UNIX, "orders"};
        if (m_nRequests < 0 || m_nResponses < 0 || m_nControl < 0 || chdir(pszPersistent) != 0 ||
            (unlink(address.sun_path) != 0 && errno != ENOENT) || fchmod(m_nOrders, 0600) != 0 ||
            bind(m_nOrders, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
            listen(m_nOrders, SOMAXCONN) != 0)
        {
            perror("dimclient");
            exit(1);
        }
    }

    void ServeOnce()
    {
        std::vector<pollfd> vecWatched = {{m_nOrders, POLLIN, 0}, {m_nResponses, POLLIN, 0}, {m_nControl, POLLIN, 0}};
        for (const auto& [nClient, strTyped] : m_mapClients)
        {
            vecWatched.push_back({nClient, POLLIN, 0});
        }
        poll(vecWatched.data(), vecWatched.size(), -1);
        for (const pollfd& rst : vecWatched)
        {
            if (rst.revents == 0)
            {
                continue;
            }
            if (rst.fd == m_nOrders)
            {
                m_mapClients[accept(m_nOrders, nullptr, nullptr)];
            }
            else
            {
                rst.fd == m_nResponses || rst.fd == m_nControl ? HearGateway(rst.fd) : HearClient(rst.fd);
            }
        }
    }

private:
    void HearClient(int nClient)
    {
        std::string& rstrTyped = m_mapClients[nClient];
        if (!Receive(nClient, rstrTyped))
        {
            m_mapClients.erase(nClient);
            close(nClient);
            return;
        }
        for (size_t uEnd; (uEnd = rstrTyped.find('\n')) != std::string::npos;)
        {
            Obey(TakeFront(rstrTyped, uEnd + 1));
        }
    }

    void Obey(const std::string& rstrLine)
    {
        if (rstrLine == "die\n")
        {
            _exit(1);
        }
        if (rstrLine == "ignore quit\n")
        {
            m_bIgnoresQuit = true;
            return;
        }
        std::string strRecord;
        unsigned char uByte = 0;
        for (const char* pc = rstrLine.c_str(); isxdigit(pc[0]) && sscanf(pc, "%2hhx", &uByte) == 1; pc += 2)
        {
            strRecord += static_cast<char>(uByte);
        }
        Request(strRecord);
    }

    void Request(const std::string& rstrRecord) const
    {
        if (write(m_nRequests, rstrRecord.data(), rstrRecord.size()) < 0)
        {
            perror("dimclient");
        }
    }

    void HearGateway(int nFifo)
    {
        std::string& rstrReceived = m_mapReceived[nFifo];
        Receive(nFifo, rstrReceived);
        for (std::string strRecord; !(strRecord = TakeRecord(rstrReceived)).empty();)
        {
            Tell(strRecord);
            if (nFifo == m_nControl && strRecord[2] == cQUIT && !m_bIgnoresQuit)
            {
                Request({0, uHEADER_SIZE, cSTOPPING, 0});
            }
            else if (nFifo == m_nResponses && strRecord[2] == cSTOPPING + 1)
            {
                exit(0);
            }
        }
    }

    void Tell(const std::string& rstrRecord) const
    {
        constexpr char szDIGITS[] = "0123456789abcdef";
        std::string strLine;
        for (const unsigned char uByte : rstrRecord)
        {
            strLine += {szDIGITS[uByte >> 4], szDIGITS[uByte & 15]};
        }
        strLine += '\n';
        for (const auto& [nClient, strTyped] : m_mapClients)
        {
            send(nClient, strLine.data(), strLine.size(), MSG_NOSIGNAL | MSG_DONTWAIT);
        }
    }

    const int m_nRequests;
    const int m_nResponses;
    const int m_nControl;
    const int m_nOrders = socket(AF_UNIX, SOCK_STREAM, 0);
    std::map<int, std::string> m_mapClients;  // With what each has typed of its next line.
    std::map<int, std::string> m_mapReceived; // By FIFO.
    bool m_bIgnoresQuit = false;
};

} // namespace

int main(int nCount, char** ppszArguments)
{
    if (nCount != 8)
    {
        fputs("usage: dimclient gateway|device VOLATILE PERSISTENT ADDRESS PORT LEVEL STRICT\n", stderr);
        return 2;
    }
    CPlayedClient client(ppszArguments[2], ppszArguments[3]);
    for (;;)
    {
        client.ServeOnce();
    }
}
