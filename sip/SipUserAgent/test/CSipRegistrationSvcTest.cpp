/*
 * Plays the registrar for a registration service: a test sends a REGISTER through the service,
 * answers it with headers of its own, and moves the bed's clock to see when contacts are reported
 * as expiring and expired. Sent requests and manager events share one log, so their order is
 * checked as well. The service has one request under way at a time, so a round must answer its
 * REGISTER before the next can be sent.
 */
#include "SipUserAgent/CSipRegistrationSvc.h"
#include "SipUserAgent/testing/SUserAgentBed.h"

#include <gtest/gtest.h>

using namespace JxTech;

namespace
{

std::unique_ptr<CSipHeader> MakeContacts(std::initializer_list<const char*> users)
{
    std::unique_ptr<CSipHeader> pContacts;
    for (const char* pszUser : users)
    {
        auto pContact = std::make_unique<CSipHeader>(eHDR_CONTACT);
        pContact->GetNameAddr().SetSipUri("10.0.0.1", 0, pszUser);
        // Both branches are cast to void because the conditional operator needs them to agree on a
        // type.
        pContacts == nullptr ? static_cast<void>(pContacts = std::move(pContact))
                             : static_cast<void>(pContacts->AppendNextHeader(std::move(pContact)));
    }
    return pContacts;
}

// An address of record with its service, whose events are written down.
struct SRegistrationBed : SUserAgentBed, ISipRegistrationMgr
{
    SRegistrationBed()
    {
        svc = Get<ISipRegistrationSvc>(MakeUserAgent({"CSipRegistrationSvc"}));
        EXPECT_EQ(resS_OK, svc->SetManager(this));
    }
    JxResult Add(std::initializer_list<const char*> users)
    {
        return svc->Add(MakeContacts(users), nullptr, nullptr, nullptr, transaction);
    }

    void EvProgress(ISipRegistrationSvc&, ISipClientEventControl& rControl, const CSipPacket&) override
    {
        Told("progress ", &rControl);
    }
    void EvSuccess(ISipRegistrationSvc&, ISipClientEventControl& rControl, const CSipPacket&) override
    {
        Told("success ", &rControl);
    }
    void EvFailure(ISipRegistrationSvc&, ISipClientEventControl& rControl, const CSipPacket&) override
    {
        Told("failure ", &rControl);
    }
    // The contacts are handed over for good; they are destroyed when the callback returns, after
    // their users are logged.
    void EvExpiring(ISipRegistrationSvc&, std::unique_ptr<CSipHeader> pContacts) override
    {
        Told("expiring:" + GetUsers(*pContacts), nullptr);
    }
    void EvExpired(ISipRegistrationSvc&, std::unique_ptr<CSipHeader> pContacts) override
    {
        Told("expired:" + GetUsers(*pContacts), nullptr);
    }

    // pControl is null for the expiry events, which belong to no request and so have no client
    // events to end.
    void Told(const std::string& event, ISipClientEventControl* pControl)
    {
        log << event;
        if (pControl != nullptr)
        {
            pControl->ClearClientEvents();
        }
    }
    // Each user is followed by a space, which also separates the entry from the next one in the
    // log: a and b give "a b ".
    static std::string GetUsers(const CSipHeader& rContacts)
    {
        std::string users;
        for (const CSipHeader* p = &rContacts; p != nullptr; p = p->InternalGetNextHeader())
        {
            users += p->GetNameAddr().GetSipUri()->GetUser().CStr() + std::string(" ");
        }
        return users;
    }

    CEComPtr<ISipRegistrationSvc> svc;
    CEComPtr<ISipClientTransaction> transaction;
};

struct CSipRegistrationSvcTest : testing::Test
{
    // Declared before the bed, so that it is constructed first and destroyed last.
    CRegisteredClasses<CSipRegistrationSvc> classes;
    SRegistrationBed bed;
};

} // namespace

TEST_F(CSipRegistrationSvcTest, TellsBeforeAndWhenContactsExpire)
{
    // Times count from the 200, with a threshold of 60 seconds. A lifetime of 3600 warns at 3540 s
    // and one of 100 at 40 s; one of 50 is shorter than the threshold and gets no warning. Where
    // the 200 does not list the contact as it was sent, the cases expect the shortest time found
    // there, but no more than 3600 s: 100 is taken over, 9000 is not.
    const struct
    {
        // With eAT_MOST_HALF_EXPIRATION the warning comes by the smaller of the threshold and half
        // the lifetime: 50 s ahead for a lifetime of 100, but still 60 s ahead for 3600.
        ISipRegistrationSvc::EThresholdKind eKind;
        const char* pszHeaders; // Of the 200.
        // Needs 64 bits: 4294968 seconds are 4294968000 ms, which in 32 bits would wrap round to
        // 704.
        uint64_t uExpiringMs;   // 0: never.
        uint64_t uExpiredMs;
    } astCASES[] = {
        {ISipRegistrationSvc::eFIXED_THRESHOLD, "Contact: <sip:a@10.0.0.1>;expires=3600\r\n", 3540'000, 3600'000},
        {ISipRegistrationSvc::eFIXED_THRESHOLD, "Contact: <sip:a@10.0.0.1>\r\nExpires: 100\r\n", 40'000, 100'000},
        {ISipRegistrationSvc::eFIXED_THRESHOLD, "Contact: <sip:a@10.0.0.1>;expires=50\r\n", 0, 50'000},
        {ISipRegistrationSvc::eAT_MOST_HALF_EXPIRATION, "Contact: <sip:a@10.0.0.1>;expires=100\r\n", 50'000, 100'000},
        {ISipRegistrationSvc::eAT_MOST_HALF_EXPIRATION, "Contact: <sip:a@10.0.0.1>\r\n", 3540'000, 3600'000},
        // Written anew on the way, or left out.
        {ISipRegistrationSvc::eFIXED_THRESHOLD, "Contact: <sip:a@10.0.0.1;transport=udp>;expires=100\r\n", 40'000,
         100'000},
        {ISipRegistrationSvc::eFIXED_THRESHOLD, "Contact: <sip:b@10.0.0.9:1024>;expires=100\r\n", 40'000, 100'000},
        {ISipRegistrationSvc::eFIXED_THRESHOLD,
         "Contact: <sip:b@10.0.0.1>;expires=9000, <sip:a@10.0.0.1:5060;ob>;expires=100\r\n", 40'000, 100'000},
        {ISipRegistrationSvc::eFIXED_THRESHOLD, "Contact: <sip:b@10.0.0.9>;expires=9000\r\n", 3540'000, 3600'000},
        {ISipRegistrationSvc::eFIXED_THRESHOLD, "Expires: 100\r\n", 40'000, 100'000},
        // More milliseconds than 32 bits hold.
        {ISipRegistrationSvc::eFIXED_THRESHOLD, "Contact: <sip:a@10.0.0.1>;expires=4294968\r\n", 4294'908'000,
         4294'968'000},
    };
    constexpr uint64_t uTOLERANCE_MS = 30'000; // The time that the test itself takes.
    for (const auto& rst : astCASES)
    {
        SCOPED_TRACE(rst.pszHeaders);
        ASSERT_EQ(resS_OK, bed.svc->SetExpiringThreshold(60, rst.eKind));
        ASSERT_EQ(resS_OK, bed.Add({"a"}));
        bed.Respond(200, rst.pszHeaders);
        EXPECT_EQ("REGISTER success ", bed.Take());
        uint64_t uPassedMs = 0;
        if (rst.uExpiringMs != 0)
        {
            // Stops 30 s early to see that nothing is told too soon, then goes on to the exact
            // time. For a lifetime of 100 s that is silence at 10 s and the warning at 40 s.
            bed.Run(rst.uExpiringMs - uTOLERANCE_MS);
            EXPECT_EQ("", bed.Take());
            bed.Run(uTOLERANCE_MS);
            EXPECT_EQ("expiring:a ", bed.Take());
            uPassedMs = rst.uExpiringMs;
        }
        // Continues to 10 s before the expiry, then to 20 s after it. For a lifetime of 100 s the
        // clock goes from 40 s to 90 s, and then to 120 s.
        bed.Run(rst.uExpiredMs - uPassedMs - uTOLERANCE_MS / 3);
        EXPECT_EQ("", bed.Take());
        bed.Run(uTOLERANCE_MS);
        EXPECT_EQ("expired:a ", bed.Take());
    }
}

TEST_F(CSipRegistrationSvcTest, ReportsA2xxThatDoesNotDoWhatWasAskedAsAFailure)
{
    const auto add = [this] { return bed.Add({"a", "b"}); };
    const auto remove = [this] {
        return bed.svc->Remove(MakeContacts({"a"}), nullptr, nullptr, nullptr, bed.transaction);
    };
    const auto clear = [this] { return bed.svc->Clear(nullptr, nullptr, nullptr, bed.transaction); };
    const auto query = [this] { return bed.svc->QueryBindings(nullptr, nullptr, nullptr, bed.transaction); };
    // An add succeeds if each contact asked for is listed, in whatever order and among others, or
    // if no contact is listed at all. A removal fails only while the contact is still listed with
    // a lifetime other than 0, and a clearing while one is left. In "X: Contact:" the header's
    // name is X, so that 200 lists no contacts.
    const struct
    {
        std::function<JxResult()> send;
        const char* pszHeaders;
        const char* pszEvent;
    } astCASES[] = {
        {add, "Contact: <sip:b@10.0.0.1>, <sip:a@10.0.0.1>, <sip:c@10.0.0.1>\r\n", "REGISTER success "},
        {add, "Contact: <sip:a@10.0.0.1>\r\n", "REGISTER failure "},
        {add, "X: Contact:\r\n", "REGISTER success "},
        {add, "Contact: <sip:a@10.0.0.9>;expires=0\r\n", "REGISTER failure "},
        {add, "Contact: <sip:a@10.0.0.1>, <sip:b@10.0.0.1>;expires=0\r\n",
         "REGISTER failure "}, // Else it would expire at once, for ever.
        {remove, "Contact: <sip:b@10.0.0.1>\r\n", "REGISTER success "},
        {remove, "Contact: <sip:a@10.0.0.1>\r\n", "REGISTER failure "},
        {remove, "Contact: <sip:a@10.0.0.1>;expires=0, <sip:b@10.0.0.1>\r\n", "REGISTER success "},
        {clear, "X: Contact:\r\n", "REGISTER success "},
        {clear, "Contact: <sip:b@10.0.0.1>\r\n", "REGISTER failure "},
        {query, "Contact: <sip:b@10.0.0.1>\r\n", "REGISTER success "},
    };
    for (const auto& rst : astCASES)
    {
        SCOPED_TRACE(rst.pszHeaders);
        ASSERT_EQ(resS_OK, rst.send());
        bed.Respond(200, rst.pszHeaders);
        EXPECT_EQ(rst.pszEvent, bed.Take());
    }
}

TEST_F(CSipRegistrationSvcTest, TellsTogetherWhatExpiresWithinOneSecond)
{
    ASSERT_EQ(resS_OK, bed.Add({"a"}));
    bed.Respond(200, "Contact: <sip:a@10.0.0.1>;expires=100\r\n");
    // b gets the same 100 seconds as a, but from a later response, so the two run out a moment
    // apart. They still have to be told in one event.
    ASSERT_EQ(resS_OK, bed.Add({"b", "c"}));
    bed.Respond(200, "Contact: <sip:b@10.0.0.1>;expires=100, <sip:c@10.0.0.1>;expires=200\r\n");
    bed.Take();
    bed.Run(60'000);
    EXPECT_EQ("expiring:a b ", bed.Take());
    // a is taken out between its warning and its expiry, so only b may be reported as expired.
    ASSERT_EQ(resS_OK, bed.svc->Remove(MakeContacts({"a"}), nullptr, nullptr, nullptr, bed.transaction));
    bed.Respond(200, "Contact: <sip:b@10.0.0.1>\r\n");
    EXPECT_EQ("REGISTER success ", bed.Take());
    bed.Run(110'000);
    // Only the ten characters of "expired:b " are compared, because an event for c, which has 200
    // seconds, may follow in the same run.
    EXPECT_EQ("expired:b ", bed.Take().substr(0, 10));
}

TEST_F(CSipRegistrationSvcTest, TakesAShorterTimeFromElsewhere)
{
    ASSERT_EQ(resS_OK, bed.Add({"a"}));
    bed.Respond(200, "Contact: <sip:a@10.0.0.1>;expires=5000\r\n");
    bed.Take();
    // The first update shortens 5000 s to 3600 s. The next two must change nothing: 9000 s is
    // longer than what is left, and the stranger was never added. The warning is therefore due at
    // 3540 s, after silence at 3530 s.
    ASSERT_EQ(resS_OK, bed.svc->UpdateContact(MakeContacts({"a"}), 0)); // 3600
    ASSERT_EQ(resS_OK, bed.svc->UpdateContact(MakeContacts({"a"}), 9000));
    ASSERT_EQ(resS_OK, bed.svc->UpdateContact(MakeContacts({"stranger"}), 10));
    bed.Run(3530'000);
    EXPECT_EQ("", bed.Take());
    bed.Run(10'000);
    EXPECT_EQ("expiring:a ", bed.Take());
    // Only Contact headers are accepted, so a Route is refused.
    EXPECT_EQ(resFE_INVALID_ARGUMENT, bed.svc->UpdateContact(std::make_unique<CSipHeader>(eHDR_ROUTE), 10));
}

TEST_F(CSipRegistrationSvcTest, SendsOneRequestAtATimeAndCanRepeatARefusedOne)
{
    ASSERT_EQ(resS_OK, bed.Add({"a"}));
    // The REGISTER for a is still unanswered, so neither way of adding b may send another.
    EXPECT_EQ(resFE_INVALID_STATE, bed.Add({"b"}));
    EXPECT_EQ(resFE_INVALID_STATE,
              bed.svc->AddLocalRegistration(MakeContacts({"b"}), nullptr, nullptr, nullptr, bed.transaction));
    // The 100 is provisional and is told as progress; the 503 ends the request, after which Add is
    // accepted again.
    bed.Respond(100);
    bed.Respond(503);
    EXPECT_EQ("REGISTER progress failure ", bed.Take());
    ASSERT_EQ(resS_OK, bed.Add({"b"}));
    bed.DropContext(); // With the request under way, and nobody hears of its end.
    bed.Take();
    bed.Run(60'000);
    EXPECT_EQ("", bed.Take());
}

TEST_F(CSipRegistrationSvcTest, WritesTheLocalAddressIntoContactsButNotIntoTheWildcard)
{
    auto pContacts = MakeContacts({"a"});
    // Host and port are both placeholders that must be overwritten with the local address and
    // port, while the user a is kept.
    pContacts->GetNameAddr().GetSipUri()->GetHostPort() = CHostPort("to.be.replaced", 1);
    ASSERT_EQ(resS_OK, bed.svc->AddLocalRegistration(std::move(pContacts), nullptr, nullptr, nullptr, bed.transaction));
    EXPECT_EQ("<sip:a@10.0.0.1:5060>", bed.GetHeader(*bed.lastRequest, eHDR_CONTACT));
    bed.Respond(200, "Contact: <sip:a@10.0.0.1:5060>\r\n");
    // Clearing all bindings is written as Contact: * with Expires: 0; putting an address into the
    // wildcard would spoil it.
    ASSERT_EQ(resS_OK, bed.svc->Clear(nullptr, nullptr, nullptr, bed.transaction));
    EXPECT_EQ("*", bed.GetHeader(*bed.lastRequest, eHDR_CONTACT));
    EXPECT_EQ("0", bed.GetHeader(*bed.lastRequest, eHDR_EXPIRES));
    bed.Respond(200, "X: Contact:\r\n");
    EXPECT_EQ("REGISTER success REGISTER success ", bed.Take());
}

TEST_F(CSipRegistrationSvcTest, MatchesContactsAsItIsTold)
{
    constexpr unsigned uURI = SSipUserAgentSettings::eMATCH_URI;
    constexpr unsigned uHOST = SSipUserAgentSettings::eMATCH_HOST_PORT;
    constexpr unsigned uUSER = SSipUserAgentSettings::eMATCH_USER;
    constexpr unsigned uPORT = SSipUserAgentSettings::eMATCH_DEFAULT_PORT;
    // Each case removes a and gets a 200 that still lists pszContact. If the service takes the two
    // for the same contact, the removal has failed; if not, it has succeeded. Thus bSame leads to
    // "failure".
    const struct
    {
        // Flags add up, and each part named must match: with eMATCH_URI and eMATCH_HOST_PORT
        // together, user=phone still makes a difference, while eMATCH_HOST_PORT alone ignores both
        // the parameter and the user.
        unsigned uType;
        const char* pszContact; // For <sip:a@10.0.0.1>.
        bool bSame;
    } astCASES[] = {
        {uURI, "<sip:a@10.0.0.1>", true},
        {uURI, "<sip:a@10.0.0.1:5060>", false},
        {uURI | uPORT, "<sip:a@10.0.0.1:5060>", true},
        {uURI | uHOST, "<sip:a@10.0.0.1;user=phone>", false},
        {uHOST, "<sip:b@10.0.0.1;user=phone>", true},
        {uHOST, "<sip:a@10.0.0.1:5060>", false},
        {uHOST | uUSER | uPORT, "<sip:a@10.0.0.1:5060>", true},
        {uHOST | uUSER, "<sip:b@10.0.0.1>", false},
        {uUSER, "<sip:a@10.0.0.9:99>", true},
        {uUSER, "<tel:a>", false},
    };
    // eMATCH_DEFAULT_PORT says only that no port equals 5060. Alone it names nothing to compare,
    // so it is refused.
    EXPECT_EQ(resFE_INVALID_ARGUMENT, bed.svc->SetContactMatchingType(uPORT));
    for (const auto& rst : astCASES)
    {
        SCOPED_TRACE(std::to_string(rst.uType) + rst.pszContact);
        ASSERT_EQ(resS_OK, bed.svc->SetContactMatchingType(rst.uType));
        ASSERT_EQ(resS_OK, bed.svc->Remove(MakeContacts({"a"}), nullptr, nullptr, nullptr, bed.transaction));
        bed.Respond(200, std::string("Contact: ") + rst.pszContact + "\r\n");
        EXPECT_EQ(rst.bSame ? "REGISTER failure " : "REGISTER success ", bed.Take());
    }
}
