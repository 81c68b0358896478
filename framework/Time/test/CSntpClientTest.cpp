/*
 * Tests CSntpClient against a small time server on the loopback address. CTimeServer receives on a
 * thread of its own, checks the form of each request and passes its number to the test's function,
 * which returns the datagrams to send back. Each test thus decides what the client gets to see:
 * wrong answers, late ones or none. What the function captures by reference is declared before the
 * server, because the thread uses it until the server's destructor has joined it.
 */
#include "Time/CSntpClient.h"

#include "Kernel/CTimer.h"
#include "Resolver/test/CNameServer.h"

#include <cstring>
#include <functional>
#include <gtest/gtest.h>
#include <random>
#include <string>
#include <thread>

using namespace JxTech;

namespace
{

constexpr uint64_t uPATIENCE_MS = 20'000;

// An answer as it travels: the query's number and the time since 1900.
std::string Answer(uint32_t uQuery, uint32_t uSeconds, uint32_t uFraction)
{
    std::string str(48, '\0');
    // In network byte order, the number goes to byte 24 and the time to byte 40, seconds first and
    // then the fraction in units of 1/2^32 second. The other bytes stay zero.
    const uint32_t au[] = {htonl(uQuery), htonl(uSeconds), htonl(uFraction)};
    std::memcpy(&str[24], &au[0], 4);
    std::memcpy(&str[40], &au[1], 8);
    return str;
}

// Gives each request, with its number, to the test, and sends what that wants to answer.
class CTimeServer
{
public:
    explicit CTimeServer(std::function<std::vector<std::string>(uint32_t uQuery)> fnAnswer)
    {
        EXPECT_EQ(resS_OK, m_socket.Create(CSocketAddr::eINET));
        const CSocketAddr loopback(CSocketAddr::eINET_LOOPBACK);
        EXPECT_EQ(resS_OK, m_socket.Bind(&loopback, &m_address));
        // Started last, when the socket is bound. The function is captured by copy, as the
        // parameter is gone once the constructor returns.
        m_thread = std::thread([this, fnAnswer] { Serve(fnAnswer); });
    }
    ~CTimeServer()
    {
        CUdpSocket socket;
        EXPECT_EQ(resS_OK, socket.Create(CSocketAddr::eINET));
        EXPECT_EQ(resS_OK, socket.Bind(nullptr));
        unsigned uSent = 0;
        // Serve waits in RecvFrom without a time limit, so it takes a datagram to wake it. This
        // one is not 48 bytes long, which ends the loop and lets the join return.
        EXPECT_EQ(resS_OK, socket.SendTo(reinterpret_cast<const uint8_t*>("end"), 3, &uSent, &m_address));
        m_thread.join();
    }

    CFqdn GetName() const { return {"127.0.0.1", m_address.GetPort()}; }

private:
    void Serve(const std::function<std::vector<std::string>(uint32_t)>& fnAnswer)
    {
        uint8_t auRequest[100];
        unsigned uSize = 0;
        CSocketAddr peer;
        while (JxSucceeded(m_socket.RecvFrom(auRequest, sizeof auRequest, &uSize, &peer)) && uSize == 48)
        {
            std::string strRequest(auRequest, auRequest + uSize);
            // The number differs from query to query, so it is taken out and its place zeroed; the
            // rest of the request must then match byte for byte.
            uint32_t uQuery;
            std::memcpy(&uQuery, &strRequest[40], 4);
            std::memset(&strRequest[40], 0, 4);
            std::string strExpected(48, '\0');
            strExpected[0] = '\x1B';
            strExpected[2] = '\6';
            EXPECT_EQ(strExpected, strRequest);
            for (const std::string& rstr : fnAnswer(ntohl(uQuery)))
            {
                unsigned uSent = 0;
                EXPECT_EQ(resS_OK,
                          m_socket.SendTo(reinterpret_cast<const uint8_t*>(rstr.data()), rstr.size(), &uSent, &peer));
            }
        }
    }

    CUdpSocket m_socket;
    CSocketAddr m_address;
    std::thread m_thread;
};

// 1 January 2012 in the seconds of the protocol.
constexpr uint32_t uNEW_YEAR_2012 = 3'534'364'800;

// Gives the Julian day and the milliseconds in UTC, such as "2451545+500", or "none" for a time
// that was never set.
std::string TextOf(const CTime& rTime)
{
    uint32_t uDay = 0;
    uint32_t uMilliseconds = 0;
    const bool bSet = rTime.GetJulianDateAndTime(uDay, uMilliseconds, true);
    return bSet ? std::to_string(uDay) + "+" + std::to_string(uMilliseconds) : "none";
}

TEST(CSntpClient, UnderstandsTheAnswerAmongOthers)
{
    struct SCase
    {
        uint32_t uSeconds;
        uint32_t uFraction;
        std::string strTime;
    };
    // A fraction of 0x80000000 is half a second. The 32-bit seconds run out on 7 February 2036 at
    // 06:28:16, which is 23,296,000 ms into the day: the second case lies just before that and the
    // third, with a count of 1, a second after it.
    const SCase astCASES[] = {
        {uNEW_YEAR_2012, 0x80000000, std::to_string(CTime::GetJulianDate(2012, 1, 1)) + "+500"},
        {0xFFFFFFFF, 0xFFFFFFFF, std::to_string(CTime::GetJulianDate(2036, 2, 7)) + "+23295999"},
        {1, 0, std::to_string(CTime::GetJulianDate(2036, 2, 7)) + "+23297000"},
    };
    for (const SCase& rstCase : astCASES)
    {
        CTimeServer server([&](uint32_t uQuery) -> std::vector<std::string> {
            const std::string strRight = Answer(uQuery, rstCase.uSeconds, rstCase.uFraction);
            // The right answer comes last, so the client must pass over the others: among them one
            // with the previous number, one whose time is zero and one that is a byte short. Extra
            // bytes behind the 48 do no harm.
            return {"", Answer(uQuery - 1, 5, 0), Answer(uQuery, 0, 0), strRight.substr(0, 47),
                    strRight + "and a signature"};
        });
        CSntpClient client;
        client.SetTimeoutMs(uPATIENCE_MS);
        client.InsertServer(server.GetName());
        CTime time(false);
        EXPECT_EQ(resS_OK, client.GetExternalTime(time));
        EXPECT_EQ(rstCase.strTime, TextOf(time));
        EXPECT_EQ(resS_OK, client.GetExternalTime(time)); // Under the next number.

        uint32_t uDay = 0, uMilliseconds = 0;
        EXPECT_EQ(resS_OK, client.QueryServer(uDay, uMilliseconds, CSntpClient::uUSUAL_TIMEOUT));
        EXPECT_EQ(rstCase.strTime, std::to_string(uDay) + "+" + std::to_string(uMilliseconds));
        uint16_t au[7] = {};
        EXPECT_EQ(resS_OK,
                  client.QueryServer(au[0], au[1], au[2], au[3], au[4], au[5], au[6], CSntpClient::uUSUAL_TIMEOUT));
        // The seven fields are put together again, so the comparison covers each of them, down to
        // the milliseconds.
        time.SetDateAndTime(au[0], au[1], au[2], au[3], au[4], au[5], au[6], true);
        EXPECT_EQ(rstCase.strTime, TextOf(time));
    }
}

TEST(CSntpClient, BelievesAServerThatIsNotSynchronisedUntilItOnceIs)
{
    constexpr uint32_t uYEAR_1970 = 2'208'988'800;
    const auto notSynchronized = [](uint32_t uQuery, uint32_t uSeconds) {
        // Only the first byte differs from that of a synchronised answer.
        return '\xDC' + Answer(uQuery, uSeconds, 0).substr(1);
    };
    CTimeServer server([&](uint32_t uQuery) -> std::vector<std::string> {
        std::vector vecAnswers{notSynchronized(uQuery, uYEAR_1970), // Nobody has set its clock.
                               notSynchronized(uQuery, uQuery)};    // It refuses to serve.
        // In the first query this is the best answer there is, so it is taken with a warning. In
        // the third it arrives ahead of the synchronised one and must be ignored, because the
        // second query has found the server synchronised.
        if (uQuery != 2)
        {
            vecAnswers.push_back(notSynchronized(uQuery, uNEW_YEAR_2012));
        }
        if (uQuery != 1)
        {
            // The query's number is added as seconds, so the expected "+2000" and "+3000" show
            // that this answer was taken and not the one at exactly New Year.
            vecAnswers.push_back(Answer(uQuery, uNEW_YEAR_2012 + uQuery, 0));
        }
        return vecAnswers;
    });
    CSntpClient client;
    client.SetTimeoutMs(uPATIENCE_MS);
    client.InsertServer(server.GetName());
    for (const auto& [res, pszMs] : {std::pair{resSW_WARNING, "+0"}, {resS_OK, "+2000"}, {resS_OK, "+3000"}})
    {
        CTime time(false);
        EXPECT_EQ(res, client.GetExternalTime(time));
        EXPECT_EQ(std::to_string(CTime::GetJulianDate(2012, 1, 1)) + pszMs, TextOf(time));
    }
}

TEST(CSntpClient, AsksAgainAfterASecond)
{
    unsigned uRequests = 0;
    CTimeServer server([&](uint32_t uQuery) -> std::vector<std::string> {
        // The first request gets no answer. The client's usual two transmissions are just enough
        // to succeed.
        return ++uRequests < 2 ? std::vector<std::string>() : std::vector{Answer(uQuery, uNEW_YEAR_2012, 0)};
    });
    CSntpClient client;
    client.SetTimeoutMs(50); // This query has its own.
    client.InsertServer(server.GetName());
    CTime time(false);
    const uint64_t uStartMs = CTimer::GetSystemUpTimeMs();
    // The time-out given here replaces the 50 ms, which would be over before the second request is
    // due.
    EXPECT_EQ(resS_OK, client.QueryServer(time, uPATIENCE_MS));
    EXPECT_GE(CTimer::GetSystemUpTimeMs() - uStartMs, 999u);
}

TEST(CSntpClient, FindsAServerWhoseIpv6AddressNobodyTells)
{
    CNameServer nameServer;
    nameServer.Answer("time.test", CDnsPacket::eA, {Address("time.test", "127.0.0.1")});
    // The IPv4 address is known while the question for the IPv6 one stays open. The client has to
    // go on with what it has, within its 4 seconds.
    nameServer.Hold("time.test", CDnsPacket::eAAAA);
    CTimeServer server([](uint32_t uQuery) { return std::vector{Answer(uQuery, uNEW_YEAR_2012, 0)}; });
    CSntpClient client;
    client.SetTimeoutMs(4000);
    client.InsertServer({"time.test", server.GetName().GetPort()});
    CTime time(false);
    EXPECT_EQ(resS_OK, client.GetExternalTime(time));
}

TEST(CSntpClient, GivesUpInTime)
{
    CTime time(false);
    CSntpClient client;
    EXPECT_EQ(resFE_FAIL, client.GetExternalTime(time)); // There is no server.

    unsigned uRequests = 0;
    CTimeServer server([&](uint32_t) -> std::vector<std::string> {
        ++uRequests;
        return {};
    });
    client.InsertServer(server.GetName());
    client.SetTimeoutMs(50);
    const uint64_t uStartMs = CTimer::GetSystemUpTimeMs();
    EXPECT_EQ(resFE_FAIL, client.GetExternalTime(time));
    // Silence is no reason to give up early: the query has to use its whole time-out.
    EXPECT_GE(CTimer::GetSystemUpTimeMs() - uStartMs, 50u);

    client.SetRetryCount(0);
    EXPECT_EQ(resFE_FAIL, client.GetExternalTime(time));
    client.ClearServerList();
    client.SetTimeoutMs(uPATIENCE_MS);
    EXPECT_EQ(resFE_FAIL, client.GetExternalTime(time));
    // None of the failed queries may have touched the time, so it still counts as not set.
    EXPECT_EQ("none", TextOf(time));
}

TEST(CSntpClient, QueriesTakeTurns)
{
    CSemaphore semAsked(0, 1);
    CSemaphore semGo(0, 1);
    CTimeServer server([&](uint32_t uQuery) -> std::vector<std::string> {
        semAsked.Signal();
        // Keeps the first query open until the test has tried the second.
        semGo.Wait();
        return {Answer(uQuery, uNEW_YEAR_2012, 0)};
    });
    CSntpClient client;
    client.SetTimeoutMs(uPATIENCE_MS);
    // A repeated request would make the server wait for semGo a second time. Nobody signals it
    // again, so the server's destructor would never get past its join.
    client.SetRetryCount(1);
    client.InsertServer(server.GetName());
    std::thread first([&] {
        CTime time(false);
        EXPECT_EQ(resS_OK, client.GetExternalTime(time));
    });
    // Once the server has the request, the first query surely has its turn.
    EXPECT_TRUE(semAsked.Wait(uPATIENCE_MS));
    // Applies to the query below. The first one has to go on with the time-out it began with, as
    // its answer may come later than 20 ms.
    client.SetTimeoutMs(20);
    CTime time(false);
    // Fails while it waits for its turn.
    EXPECT_EQ(resFE_FAIL, client.GetExternalTime(time));
    semGo.Signal();
    first.join();
}

} // namespace
