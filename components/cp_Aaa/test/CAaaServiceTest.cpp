/*
 * Runs the AAA component on a test bed and drives it through its control interface and its
 * configuration objects. For RADIUS the test plays the server itself: a login runs on a second
 * thread while the test takes the request from a CServerPort and answers it, with the right secret
 * or a wrong one. One test talks to a real FreeRADIUS instead. A restart is Stop() followed by
 * SetUp(), which starts a new component on what the old one has stored.
 */
#include "ComponentBed/CComponentBed.h"
#include "ComponentBed/CHeardNotifications.h"
#include "Config/IVornIEConfigCtrl.h"
#include "Events/IButtonEvents.h"
#include "Network/CSocketAddr.h"
#include "Services/IAaaCtrl.h"
#include "cp_Aaa/CAaaComponent.h"
#include "platform/Root.h"

#include <csignal>
#include <future>
#include <openssl/hmac.h>
#include <poll.h>

namespace JxTech
{

namespace
{

// Blank, comma, colon and brackets are in it on purpose: an accepted answer shows that they have
// reached the signature check unchanged.
constexpr char szSECRET[] = "a b,c:d[e]";

// A UDP port on the loopback at which the test itself is the server.
class CServerPort
{
public:
    // Binds without a port number of its own, so that the system picks a free one, and reads that
    // back with getsockname. Tests can then run beside other programs.
    explicit CServerPort(const char* pszAddress = "127.0.0.1") : m_address(pszAddress)
    {
        socklen_t uLength = m_address.GetSockAddrLength();
        std::ignore = bind(m_nSocket, m_address.GetSockAddr(), uLength); // Else the port stays 0.
        getsockname(m_nSocket, m_address.GetSockAddr(), &uLength);
    }
    ~CServerPort() { close(m_nSocket); }

    std::string GetPort() const { return std::to_string(m_address.GetPort()); }

    // Takes one datagram and keeps both its bytes and its sender, which Answer needs; so it must
    // have succeeded before Answer is called. The time limit turns a missing request into a failed
    // test instead of a hang.
    bool Receive()
    {
        pollfd stWatched{m_nSocket, POLLIN, 0};
        socklen_t uLength = CSocketAddr::uSOCK_ADDR_CAPACITY;
        return poll(&stWatched, 1, uPATIENCE_MS) == 1 &&
               recvfrom(m_nSocket, m_acRequest, sizeof m_acRequest, 0, m_client.GetSockAddr(), &uLength) > 0;
    }

    // Builds the shortest RADIUS reply, a header of 20 bytes without attributes. The identifier is
    // copied from the request, as the client matches replies by it.
    void Answer(char cCode, const std::string& rstrSecret)
    {
        // The response authenticator is the MD5 of the reply with the request's authenticator in
        // bytes 4 to 19, followed by the secret. The count of 16 keeps zero bytes in the
        // authenticator.
        std::string strReply =
            std::string{cCode, m_acRequest[1], 0, 20} + std::string(m_acRequest + 4, 16) + rstrSecret;
        // The 16 bytes of the digest take the place of the request's authenticator, once that has
        // been hashed.
        EVP_Digest(strReply.data(), strReply.size(), reinterpret_cast<uint8_t*>(&strReply[4]), nullptr, EVP_md5(),
                   nullptr);
        // Sends 20 bytes, so the secret at the end of the string stays here.
        sendto(m_nSocket, strReply.data(), 20, 0, m_client.GetSockAddr(), m_client.GetSockAddrLength());
    }

private:
    // Must stand before m_nSocket, whose initializer asks this address for its family.
    CSocketAddr m_address;
    const int m_nSocket = socket(m_address.GetSockAddr()->sa_family, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    CSocketAddr m_client;
    char m_acRequest[4096];
};

// Packet codes of RFC 2865: Access-Accept, Access-Reject and Access-Challenge.
constexpr char cACCEPT = 2;
constexpr char cREJECT = 3;
constexpr char cCHALLENGE = 11;

} // namespace

class CAaaServiceTest : public CComponentBed
{
protected:
    // Tests call it again after Stop() for a restart; m_spAaa then points to the new component.
    void SetUp() override { m_spAaa = Start<IAaaCtrl>("Aaa", {new CAaaComponent}); }

    // The number of the new session comes back in m_uSession. While a login from BeginLogIn runs,
    // that member belongs to the other thread until get() returns.
    bool LogIn(const char* pszUser, const char* pszPassword)
    {
        return m_spAaa->AuthenticateS(pszUser, pszPassword, "Web", m_uSession);
    }
    // Lets a test act as the server while the login waits for it. The launch policy matters: a
    // deferred call would not start before get(), and Receive would wait for a request that nobody
    // sends. The lambda copies the pointers and not the text, so the strings must outlive the
    // login.
    std::future<bool> BeginLogIn(const char* pszUser, const char* pszPassword)
    {
        return std::async(std::launch::async, [=, this] { return LogIn(pszUser, pszPassword); });
    }

    // Names one cell of the table of users: User("ann", "Password") is the column Password in the
    // row UserName=ann.
    static CVornConfigObjectId User(const char* pszUser, const char* pszColumn)
    {
        return {"Aaa", "Users", pszColumn, CString("UserName=") + pszUser};
    }

    // The password is the one behind the example keys of RFC 3414, A.3, so the SNMP test depends
    // on it. The ASSERTs leave this helper and not the calling test.
    void AddUser(const char* pszUser, const char* pszLevel)
    {
        ASSERT_EQ(m_spAaa->SetUserPasswordS(pszUser, "maplesyrup"), resS_OK);
        ASSERT_EQ(Set(User(pszUser, "AccessRights"), pszLevel), "CsbOkWritten");
    }

    // strKind: "Authentication" or "Accounting".
    void UseServer(const CString& rstrKind, const std::string& rstrPort, const char* pszPriority = "1")
    {
        // A second call with another priority adds a second server to the same service; the
        // service is then there already, and these results are not looked at.
        m_spAaa->AddAuthenticationServiceS("Web");
        m_spAaa->AddAccountingServiceS("Web");
        const CString strKey = CString("Service=Web Priority=") + pszPriority;
        // The kind is the first part of the column names: "Authentication" gives
        // AuthenticationType, AuthenticationHost and AuthenticationSecret.
        ASSERT_EQ(Set({"Aaa", "ServicesAaaType", rstrKind + "Type", "Service=Web"}, "Radius"), "CsbOkWritten");
        ASSERT_EQ(Set({"Aaa", "RadiusServers", rstrKind + "Host", strKey}, "127.0.0.1:" + rstrPort), "CsbOkWritten");
        ASSERT_EQ(Set({"Aaa", "RadiusServers", rstrKind + "Secret", strKey}, szSECRET), "CsbOkWritten");
    }

    std::shared_ptr<IAaaCtrl> m_spAaa;
    uint32_t m_uSession = 0;
};

TEST_F(CAaaServiceTest, KeepsItsUsersAndSessionNumbersOverARestart)
{
    AddUser("ann", "Observer");
    AddUser("bob", "User");
    EXPECT_EQ(m_spAaa->DeleteUserS("bob"), resS_OK);
    // Takes the first number, 1. A counter that began anew after the restart would give 1 again
    // instead of 2.
    m_spAaa->GetNewAccountingSessionIdS(m_uSession);
    Stop();
    SetUp();

    m_spAaa->GetNewAccountingSessionIdS(m_uSession);
    EXPECT_EQ(m_uSession, 2u);
    EXPECT_TRUE(LogIn("ann", "maplesyrup"));
    // One letter short, so a comparison of the beginning alone would let it pass.
    EXPECT_FALSE(LogIn("ann", "maplesyru"));
    EXPECT_FALSE(LogIn("bob", "maplesyrup"));
    EXPECT_EQ(Get({"Aaa", "UsersStatus", "Password", "UserName=ann"}), "********");
    EXPECT_EQ(Set(Object("Aaa", "RadiusServersTimeoutS"), "2", "ann"), "CsbErrWriteForbidden");
}

// Tries the ways by which a plain user could gain an administrator's rights: raising himself,
// taking over admin's password, choosing the batch user, and clearing the table.
TEST_F(CAaaServiceTest, AUserCannotBecomeAdministrator)
{
    AddUser("ann", "User");
    EXPECT_EQ(Set(User("ann", "AccessRights"), "Admin", "ann"), "CsbErrWriteForbidden");
    EXPECT_EQ(Set(User("admin", "Password"), "x", "ann"), "CsbErrWriteForbidden");
    EXPECT_EQ(Set(Object("Aaa", "BatchUser"), "ann", "ann"), "CsbErrWriteForbidden");
    EXPECT_EQ(Execute({"Aaa", "Users", "DeleteAllRows", {}}, {}, "ann"), "CsbErrWriteForbidden");

    // A user may add another, but gains nothing by it: the new one may change a plain setting and
    // is refused the batch user, just as ann is.
    EXPECT_EQ(Execute(Object("Aaa", "InsertUser"), "UserName=friend", "ann"), "CsbOkExecuted");
    EXPECT_EQ(Set(Object("Aaa", "BatchUser"), "ann", "friend"), "CsbErrWriteForbidden");
    EXPECT_EQ(Set(Object("Aaa", "RadiusServersTimeoutS"), "2", "friend"), "CsbOkWritten");
    // Inserting an existing name with a new password must not become a way to change that
    // password.
    EXPECT_EQ(Execute(Object("Aaa", "InsertUser"), "UserName=admin Password=x", "ann"), "UserAlreadyExist");
}

// The batch user can still be written after admin has lowered himself, and is refused once he has
// logged in anew. So the rights in force are those of the last login and not those in the table.
TEST_F(CAaaServiceTest, WhoTakesHisOwnRightsKeepsThemUntilHisNextLogin)
{
    AddUser("boss", "Admin");
    EXPECT_EQ(Set(User("admin", "AccessRights"), "User"), "CsbOkWritten");
    EXPECT_EQ(Set(Object("Aaa", "BatchUser"), "boss"), "CsbOkWritten");
    EXPECT_EQ(Get(Object("Aaa", "NeedRestartInfo")), "Yes");
    EXPECT_TRUE(LogIn("admin", "admin"));
    EXPECT_EQ(Set(Object("Aaa", "BatchUser"), "admin"), "CsbErrWriteForbidden");
}

TEST_F(CAaaServiceTest, AScriptMayInsertItsUserOnceMore)
{
    AddUser("ann", "User");
    // Asks the configuration interface directly, as the answer that counts here is success or
    // failure and not the text of the reply.
    const auto insert = [](const char* pszUser, const char* pszPassword) {
        CVornConfigRequestInfo reply;
        reply.m_strRequester = pszUser;
        CMixValue result;
        return JxSucceeded(QueryCtrl<IVornConfigCtrl>("Aaa")->RequestS(
            Object("Aaa", "InsertUser"), CString("UserName=boss Password=") + pszPassword, reply, result));
    };
    // The first call makes boss, the second finds him with the same password and succeeds too, so
    // a script may run twice.
    EXPECT_TRUE(insert("admin", "x"));
    EXPECT_TRUE(insert("admin", "x"));
    EXPECT_TRUE(insert("ann", "\"\"")); // The next line may set it.
    // Another password would be a change of the existing user, so it is refused.
    EXPECT_FALSE(insert("admin", "y"));
    // It is the right password, yet ann is refused: she may repeat the line without a password,
    // but not with one.
    EXPECT_FALSE(insert("ann", "x"));
}

TEST_F(CAaaServiceTest, TheBatchUserIsAlwaysOneWhoMayChangeSettings)
{
    const CVornConfigObjectId batchUser = Object("Aaa", "BatchUser");
    AddUser("ann", "Observer");
    // Refused are one who may only read, then a name that no user has, and then the fall of admin
    // to Observer while there is no other administrator to follow him.
    EXPECT_EQ(Set(batchUser, "ann"), "BatchUserRefused");
    EXPECT_EQ(Set(batchUser, "bos"), "BatchUserRefused");
    EXPECT_EQ(Set(User("admin", "AccessRights"), "Observer"), "BatchUserRefused");

    // One who goes or may only read is followed by the next administrator.
    const CHeardNotifications heard;
    // From here on boss can follow, so the same write that was refused above goes through and
    // moves the batch user.
    AddUser("boss", "Admin");
    EXPECT_EQ(Set(User("admin", "AccessRights"), "Observer"), "CsbOkWritten");
    EXPECT_EQ(Get(batchUser), "boss");
    AddUser("chief", "Admin");
    EXPECT_EQ(Set(User("boss", "Delete"), "Delete"), "CsbOkWritten");
    EXPECT_EQ(Get(batchUser), "chief");
    // Once from admin to boss and once from boss to chief.
    EXPECT_EQ(heard.Count("now run as"), 2);
    // A User may still change settings, so chief stays the batch user, with a warning in place of
    // a successor.
    EXPECT_EQ(Set(User("chief", "AccessRights"), "User"), "CsbOkWritten");
    EXPECT_EQ(Get(batchUser), "chief");
    AddUser("bob", "User");
    EXPECT_EQ(Set(batchUser, "bob"), "CsbOkWritten");
    EXPECT_EQ(heard.Count("The batch user chief is no administrator: "), 1);
    EXPECT_EQ(heard.Count("The batch user bob is no administrator: "), 1);
}

// A script deletes all users and makes them anew, perhaps without him.
TEST_F(CAaaServiceTest, AStartReplacesABatchUserWhoIsNoMore)
{
    EXPECT_EQ(Execute({"Aaa", "Users", "DeleteAllRows", {}}), "UsersTableIsEmpty");
    EXPECT_EQ(Execute(Object("Aaa", "InsertUser"), "UserName=ann"), "CsbOkExecuted");
    EXPECT_EQ(Execute(Object("Aaa", "InsertUser"), "UserName=boss"), "CsbOkExecuted");
    // With ann lowered to User, boss is the administrator whom the next start has to find.
    EXPECT_EQ(Set(User("ann", "AccessRights"), "User"), "CsbOkWritten");
    // Deleting the users leaves the name of the batch user as it was; the start is what replaces
    // it.
    EXPECT_EQ(Get(Object("Aaa", "BatchUser")), "admin");
    Stop();
    SetUp();
    // Asked in the name of boss, since admin is no longer among the users.
    EXPECT_EQ(Get(Object("Aaa", "BatchUser"), "boss"), "boss");

    // Where no administrator is left, the default ones come back.
    EXPECT_EQ(m_spAaa->DeleteUserS("boss"), resS_OK);
    Stop();
    SetUp();
    EXPECT_EQ(Get(Object("Aaa", "BatchUser")), "admin");
    // The default users are added to those who are there; ann must not be lost by it.
    EXPECT_TRUE(m_spAaa->IsUserExistingS("ann"));

    // An image of before may bring one who can only read.
    CBlob blobImage;
    ASSERT_EQ(QueryCtrl<IVornIEConfigCtrl>("Aaa")->ExportConfigS(blobImage), resS_OK);
    std::string strImage(blobImage.View());
    // The row's index is the length of the name and then its characters: 5, then 97 'a', 100 'd',
    // 109 'm', 105 'i', 110 'n'. The first "100" in quotes after it is taken for the rights. If
    // the inner search finds nothing, the outer one starts at npos and fails too, which the ASSERT
    // catches.
    const size_t uRights = strImage.find("\"100\"", strImage.find("\"5.97.100.109.105.110\"")); // Of admin.
    ASSERT_NE(uRights, std::string::npos);
    // The position is that of the quote, so one further is the first digit: "100" becomes "300",
    // and the image keeps its length.
    strImage[uRights + 1] = '3';
    ASSERT_EQ(QueryCtrl<IVornIEConfigCtrl>("Aaa")->ImportConfigS(CBlob(strImage.data(), strImage.size())), resS_OK);
    Stop();
    SetUp();
    // An Observer would be refused here, so the start must have given admin his rights back.
    EXPECT_EQ(Set(Object("Aaa", "BatchUser"), "admin"), "CsbOkWritten");
}

TEST_F(CAaaServiceTest, HoldsPasswordsToThePolicy)
{
    Set(Object("Aaa", "HiddenUserPasswordMinimumLength"), "8");
    for (const char* pszRule : {"UpperAndLowerCase", "Numeral", "Special"})
    {
        Set(Object("Aaa", (CString("HiddenUserPasswordRequire") + pszRule).CStr()), "Enable");
    }
    // Each of the first four passwords breaks one rule and keeps the others, so the reply shows
    // which check has refused it. "aA1.567" has all kinds of characters but is one short of 8.
    for (const auto& [pszPassword, pszReply] : {std::pair{"aA1.567", "UserPasswordTooShort"},
                                                {"aa1.5678", "UserPasswordNoUpperLowerCase"},
                                                {"aAb.cdef", "UserPasswordNoNumeral"},
                                                {"aA345678", "UserPasswordNoSpecial"},
                                                {"aA1.5678", "CsbOkWritten"}})
    {
        EXPECT_EQ(Set(User("admin", "Password"), pszPassword), pszReply);
    }

    // The board's substitute stands in for the empty password; without one nobody is made.
    EXPECT_EQ(m_spAaa->SetUserPasswordS("acs", ""), resS_OK);
    // The user exists, but with the substitute as his password, so the empty one does not open his
    // account.
    EXPECT_FALSE(LogIn("acs", ""));
    m_board.Write("/vorn/persistent/profile/SubstitutePassword", "");
    EXPECT_EQ(m_spAaa->SetUserPasswordS("other", ""), resFE_FAIL);
    EXPECT_FALSE(m_spAaa->IsUserExistingS("other"));

    CVector<CVornConfigCommandId> vecLines;
    QueryCtrl<IVornIEConfigCtrl>("Aaa")->ExportCurrentConfigS("admin", true, vecLines);
    // The exported line must carry the password that the loop above has set last.
    EXPECT_NE(std::ranges::find(vecLines, "UserName=admin Password=aA1.5678", &CVornConfigCommandId::GetText),
              vecLines.end());
}

// Nobody answers at this server's port. The reset must also take the service back to local logins,
// for admin to get in with his default password.
TEST_F(CAaaServiceTest, APartialResetLetsTheDefaultUserInAgain)
{
    const CServerPort server;
    UseServer("Authentication", server.GetPort());
    Set(User("admin", "Password"), "forgotten");
    Set(Object("Aaa", "BatchUser"), ""); // Scripts change nothing.
    GetEventDispatcher<CButtonEventDispatcher>().EvButtonStateChangedA(IButtonEvents::eBUTTON_PARTIAL_RESET);
    EXPECT_TRUE(LogIn("admin", "admin"));
    EXPECT_EQ(Get(Object("Aaa", "BatchUser")), "admin");
    EXPECT_EQ(Get({"Aaa", "ServicesAaaType", "AuthenticationType", "Service=Web"}), "Local");

    // Also when others have taken all the room.
    EXPECT_EQ(m_spAaa->DeleteUserS("admin"), resS_OK);
    // Fills the table with users "0", "1", "2" and so on until one is refused, so that the reset
    // has to make room for admin.
    for (unsigned u = 0; JxSucceeded(m_spAaa->SetUserPasswordS(std::to_string(u).c_str(), "x")); ++u)
    {
    }
    GetEventDispatcher<CButtonEventDispatcher>().EvButtonStateChangedA(IButtonEvents::eBUTTON_PARTIAL_RESET);
    EXPECT_TRUE(LogIn("admin", "admin"));
}

// RFC 3414, A.3.
TEST_F(CAaaServiceTest, HandsOutAnSnmpKeyOnlyForTheRightDigest)
{
    // The password that AddUser gives, together with the engine below, yields the two keys in the
    // table.
    AddUser("ann", "User");
    // The size is given since the text starts with zero bytes, which would end a plain string.
    const CBlob blobEngine("\0\0\0\0\0\0\0\0\0\0\0\2", 12);
    const CBlob blobMessage("message", 7);
    for (const auto& [eProtocol, pDigest, key] :
         {std::tuple{IAaaCtrl::eSNMP_HMAC_MD5, EVP_md5(),
                     std::string_view("\x52\x6f\x5e\xed\x9f\xcc\xe2\x6f\x89\x64\xc2\x93\x07\x87\xd8\x2b")},
          {IAaaCtrl::eSNMP_HMAC_SHA, EVP_sha1(),
           "\x66\x95\xfe\xbc\x92\x88\xe3\x62\x82\x23\x5f\xc7\x15\x1f\x12\x84\x97\xb3\x8f\x3f"}})
    {
        uint8_t auMac[EVP_MAX_MD_SIZE];
        // Computes the full MAC independently of the component; ask() then passes as much of it as
        // a case wants.
        HMAC(pDigest, key.data(), key.size(), blobMessage.GetFirstIndexPtr(), blobMessage.GetSize(), auMac, nullptr);
        const auto ask = [&, eAsked = eProtocol](unsigned uDigestSize) {
            CBlob blobKey;
            m_spAaa->GetSnmpV3UserKeysS(eAsked, "ann", blobEngine, blobMessage, CBlob(auMac, uDigestSize), blobKey);
            return std::string(blobKey.View());
        };
        EXPECT_EQ(ask(12), key);
        // Neither a missing digest nor one of full MD5 length gets the key: the size must be 12.
        EXPECT_EQ(ask(0) + ask(16), "");
        // Flips one bit in the last of the 12 bytes, so the test fails if fewer are compared. The
        // lambda holds auMac by reference and sees the change.
        auMac[11] ^= 1;
        EXPECT_EQ(ask(12), "");
    }
}

// The local password is right each time: only silence lets it decide.
TEST_F(CAaaServiceTest, BelievesOnlyWhatTheHolderOfTheSecretSays)
{
    CServerPort server;
    UseServer("Authentication", server.GetPort());
    const struct
    {
        // The answers go out in this order, all for the same request. A forged one is dropped, and
        // the next may still decide; a forged one alone ends in a refusal, although the local
        // password is right. With no answer at all, the local password lets admin in.
        std::vector<std::pair<char, const char*>> m_vecAnswers;
        const char* m_pszTimeoutS;
        bool m_bAccepted;
    } astCASES[] = {{{{cACCEPT, szSECRET}}, "5", true},
                    {{{cACCEPT, "forged"}, {cREJECT, szSECRET}}, "5", false},
                    {{{cREJECT, "forged"}, {cACCEPT, szSECRET}}, "5", true},
                    {{{cCHALLENGE, szSECRET}}, "5", false},
                    {{{cACCEPT, "forged"}}, "3", false},
                    {{}, "1", true}};
    // A row that runs out of time can leave a second sending in the socket, and the next Receive
    // would take that one. The row after the forged answer sends nothing, so it does no harm
    // there; keep this in mind when adding rows.
    for (const auto& rst : astCASES)
    {
        Set(Object("Aaa", "RadiusServersTimeoutS"), rst.m_pszTimeoutS);
        std::future<bool> login = BeginLogIn("admin", "admin");
        ASSERT_TRUE(server.Receive());
        for (const auto& [cCode, pszSecret] : rst.m_vecAnswers)
        {
            server.Answer(cCode, pszSecret);
        }
        EXPECT_EQ(login.get(), rst.m_bAccepted) << &rst - astCASES;
    }
}

// The user "far" is not a local one, so his login can succeed by the second server's word alone.
TEST_F(CAaaServiceTest, GoesOnWhileServersThinkAndAsksTheNextAfterARejection)
{
    CServerPort first;
    CServerPort second;
    UseServer("Authentication", first.GetPort());
    UseServer("Authentication", second.GetPort(), "3");
    std::future<bool> login = BeginLogIn("far", "x");
    ASSERT_TRUE(first.Receive());
    // Asked while the login still waits for the first server: the component must not be blocked by
    // it.
    EXPECT_TRUE(m_spAaa->IsUserExistingS("admin"));
    first.Answer(cREJECT, szSECRET);
    ASSERT_TRUE(second.Receive());
    second.Answer(cACCEPT, szSECRET);
    EXPECT_TRUE(login.get());

    login = BeginLogIn("admin", "admin");
    ASSERT_TRUE(first.Receive());
    // Stopping must end a waiting login at once, and as a refusal: the local password is right but
    // must not decide here.
    Stop();
    EXPECT_FALSE(login.get());
}

TEST_F(CAaaServiceTest, AsksAServerOverIpv6)
{
    CServerPort server("::1");
    if (server.GetPort() == "0")
    {
        // Without IPv6 the bind fails and the port stays 0.
        GTEST_SKIP() << "This machine has no IPv6.";
    }
    // Port 1 is a placeholder; the next line replaces the whole host entry. The brackets part the
    // colons of the address from the one before the port.
    UseServer("Authentication", "1");
    Set({"Aaa", "RadiusServers", "AuthenticationHost", "Service=Web Priority=1"}, "[::1]:" + server.GetPort());
    std::future<bool> login = BeginLogIn("far", "x");
    ASSERT_TRUE(server.Receive());
    server.Answer(cACCEPT, szSECRET);
    EXPECT_TRUE(login.get());
}

TEST_F(CAaaServiceTest, LogsInAndAccountsAtAForeignServer)
{
    if (system(PEER " sh -c 'command -v freeradius' >/dev/null") != 0)
    {
        // On the build server a missing peer is a failure, so that the test cannot drop out
        // unnoticed; elsewhere it is skipped.
        ASSERT_EQ(getenv("CI"), nullptr) << "freeradius is missing";
        GTEST_SKIP();
    }
    std::string strAuthentication;
    std::string strAccounting;
    {
        // Both sockets are open at the same time, so the ports differ. The end of the block closes
        // them and leaves the ports to the server.
        const CServerPort aFree[] = {CServerPort(), CServerPort()};
        strAuthentication = aFree[0].GetPort();
        strAccounting = aFree[1].GetPort();
    }
    const auto listen = [](const std::string& rstrType, const std::string& rstrPort) {
        return "listen {\n type = " + rstrType + "\n ipaddr = 127.0.0.1\n port = " + rstrPort + "\n}\n";
    };
    // The reply for admin carries binary, vendor and IPv6 attributes besides the one that grants
    // the rights, Administrative-User. The password "far" differs from the local one, which shows
    // who has decided.
    m_board.Write("/tmp/users", "admin Cleartext-Password := \"far\"\n  Reply-Message = \"Hello\", Class = 0x0102, "
                                "Attr-26.32473.1 = 0x6f74686572, Session-Timeout = 3600, "
                                "Framed-IPv6-Prefix = 2001:db8::/64, Service-Type = Administrative-User\n"
                                "ppp Cleartext-Password := \"far\"\n  Service-Type = Framed-User\n");
    m_board.Write("/tmp/radiusd.conf",
                  "libdir = $ENV{PEERS}/usr/lib/freeradius\nlogdir = .\nrun_dir = .\nsecurity {\n reject_delay = 0\n}\n"
                  "client unit {\n ipaddr = 127.0.0.1\n secret = \"" +
                      std::string(szSECRET) +
                      "\"\n}\n"
                      "modules {\n files {\n filename = users\n}\n pap {\n}\n detail {\n filename = ./detail\n}\n}\n"
                      "server default {\n" +
                      listen("auth", strAuthentication) + listen("acct", strAccounting) +
                      "authorize {\n files\n pap\n}\nauthenticate {\n Auth-Type PAP {\n pap\n}\n}\naccounting {\n "
                      "detail\n}\n}\n");
    // The shell prints its own number, and exec keeps that number for what follows, so it serves
    // for the kill at the end. With pdeathsig the server also dies if the test does.
    const std::string strCommand = "cd " + RootedPath("/tmp") +
                                   "; export PEERS=$(" PEER " --folder); echo $$; exec setpriv --pdeathsig KILL " PEER
                                   " freeradius -X -d . -D $PEERS/usr/share/freeradius >log 2>&1";
    FILE* const pServer = popen(strCommand.c_str(), "r");
    int nProcess = 0;
    ASSERT_EQ(fscanf(pServer, "%d", &nProcess), 1);
    // Looks at the file again and again, since the server writes in its own time.
    const auto has = [&](const char* pszFile, const char* pszText) {
        return Eventually([&] { return m_board.Read(pszFile).find(pszText) != std::string::npos; });
    };
    EXPECT_TRUE(has("/tmp/log", "Ready to process requests")) << m_board.Read("/tmp/log");

    UseServer("Authentication", strAuthentication);
    UseServer("Accounting", strAccounting);
    AddUser("boss", "Admin");
    // The local admin is lowered so that the rights seen later can come from the server alone.
    Set(User("admin", "AccessRights"), "Observer");
    EXPECT_FALSE(LogIn("admin", "admin"));
    // The password is right, but Framed-User is not a service type that grants a login here.
    EXPECT_FALSE(LogIn("ppp", "far"));
    EXPECT_TRUE(LogIn("admin", "far"));
    // The first number, so the two refused logins have used none.
    EXPECT_EQ(m_uSession, 1u);
    // As a local Observer he could not do this; the server's Administrative-User lets him.
    EXPECT_EQ(Set(Object("Aaa", "BatchUser"), "boss"), "CsbOkWritten");

    m_spAaa->StartAccountingA("admin", "Web", m_uSession);
    // The text is compared as it stands, so the order of the attributes in the record is tested
    // too.
    EXPECT_TRUE(has("/tmp/detail",
                    "Acct-Status-Type = Start\n\tAcct-Session-Id = \"1\"\n\tService-Type = Administrative-User"));
    m_spAaa->StopAccountingA("admin", "Web", IAaaCtrl::eIDLE_TIMEOUT, m_uSession);
    EXPECT_TRUE(has("/tmp/detail", "Acct-Terminate-Cause = Idle-Timeout\n\tAcct-Session-Id = \"1\""))
        << m_board.Read("/tmp/log");

    // The local user of that name has his own rights again.
    EXPECT_TRUE(m_spAaa->AuthenticateS("admin", "admin", "Cli", m_uSession));
    EXPECT_EQ(Set(Object("Aaa", "BatchUser"), "admin"), "CsbErrWriteForbidden");

    // The kill must come first: pclose waits for the process to end.
    kill(nProcess, SIGKILL);
    pclose(pServer);
}

} // namespace JxTech
