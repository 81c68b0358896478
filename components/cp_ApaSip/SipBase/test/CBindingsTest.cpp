#include "SipBase/CBindings.h"

#include "SipTransaction/test/STransactions.h"

namespace JxTech
{

namespace
{

// As it has gone to that server.
CNewSipPacketPtr MakeSent(const char* pszMethod, const char* pszUser, const char* pszName, const char* pszServer)
{
    const CNewSipPacketPtr packet = MakePacket({.method = pszMethod, .peer = pszServer});
    packet->GetHeaderList().Get(eHDR_FROM)->GetNameAddr().SetSipUri("example.com", 0, pszUser);
    packet->GetNextHopUri().Set(pszName, 0, {});
    return packet;
}

} // namespace

TEST(CBindings, EachUsersRequestsTryTheServerWhoKnowsHimAndNobodyStaysBehind)
{
    std::string log;
    CBindings bindings;
    const auto first = [&](const char* pszUser, const char* pszName = "home.test", const char* pszMethod = "INVITE") {
        const auto address = bindings.FindFirst(*MakeSent(pszMethod, pszUser, pszName, "192.0.2.99"));
        return address ? std::string(address->m_address.GetAddress(false).CStr()) : "";
    };
    auto pAnn = bindings.Add("ann", "unit", [&] { log += "ann "; });
    auto pBob = bindings.Add("bob", "unit", [&] { log += "bob "; });
    EXPECT_EQ("", first("ann"));
    bindings.OnGranted(*pAnn, *MakeSent("REGISTER", "ann", "home.test", "192.0.2.1"));
    EXPECT_EQ("192.0.2.1", first("bob")); // He is not registered yet.
    bindings.OnGranted(*pBob, *MakeSent("REGISTER", "bob", "Home.test", "192.0.2.1"));
    EXPECT_EQ("", first("ann", "other.test"));
    EXPECT_EQ("", first("ann", "home.test", "REGISTER"));

    bindings.OnAnswered(*MakeSent("INVITE", "ann", "home.test", "192.0.2.1"));
    bindings.OnAnswered(*MakeSent("INVITE", "ann", "other.test", "192.0.2.2"));
    EXPECT_EQ("", log);
    bindings.OnAnswered(*MakeSent("INVITE", "ann", "home.test", "192.0.2.2"));
    EXPECT_EQ("ann bob ", std::exchange(log, ""));

    bindings.OnGranted(*pAnn, *MakeSent("REGISTER", "ann", "home.test", "192.0.2.2"));
    EXPECT_EQ("bob ", std::exchange(log, ""));
    EXPECT_EQ("192.0.2.2", first("ann"));
    EXPECT_EQ("192.0.2.1", first("bob"));
    bindings.OnGranted(*pBob, *MakeSent("REGISTER", "bob", "home.test", "192.0.2.1")); // Only that one serves him.
    EXPECT_EQ("", log);

    pAnn.reset();
    EXPECT_EQ("192.0.2.1", first("ann"));
    pBob.reset();
    EXPECT_EQ("", first("ann"));
}

TEST(CBindings, WhoIsForbiddenToCallRegistersAnewAndAllDoWhenEvenTheKeepAliveIsForbidden)
{
    std::string log;
    CBindings bindings;
    auto pAnn = bindings.Add("ann", "unit", [&] { log += "ann "; });
    auto pBob = bindings.Add("bob", "unit", [&] { log += "bob "; });
    for (const auto& rpBinding : {pAnn, pBob})
    {
        bindings.OnGranted(*rpBinding, *MakeSent("REGISTER", rpBinding->m_strUser.CStr(), "home.test", "192.0.2.1"));
    }
    const auto forbidCall = [&](const char* pszServer) {
        bindings.OnCallForbidden(*MakeSent("INVITE", "bob", "home.test", pszServer));
        return std::exchange(log, "");
    };
    EXPECT_EQ("", forbidCall("192.0.2.2"));
    EXPECT_EQ("bob ", forbidCall("192.0.2.1"));

    const auto keepAlive = [&](const char* pszServer, bool bForbidden) {
        bindings.OnKeptAlive(*MakeSent("OPTIONS", "ann", "home.test", pszServer), bForbidden);
        return std::exchange(log, "");
    };
    EXPECT_EQ("", keepAlive("192.0.2.1", true)); // It may always be so.
    EXPECT_EQ("", keepAlive("192.0.2.1", false));
    EXPECT_EQ("", keepAlive("192.0.2.2", true));
    EXPECT_EQ("ann bob ", keepAlive("192.0.2.1", true));
    EXPECT_EQ("", keepAlive("192.0.2.1", true));
}

} // namespace JxTech
