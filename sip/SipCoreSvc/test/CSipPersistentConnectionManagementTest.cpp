/*
 * Checks how a connection to one server moves between the server's addresses and back, and which
 * of them requests may use. The fixture is itself the manager that gets the events and writes them
 * into a log. After Establish the name is looked up, then connections are created in order of
 * preference until one is up. Errors and the error timeout lead to a new lookup. SetAddresses
 * changes what the next lookup finds, and Take lets pending events run before it returns the log.
 */
#include "SipCoreSvc/CSipPersistentConnectionSvc.h"

#include "Resolver/test/CNameServer.h"
#include "SipCoreSvc/test/SConnectionBed.h"

#include <arpa/nameser.h>

namespace JxTech
{

namespace
{

// A server with the addresses 192.0.2.1 and so on, the first one preferred. The log names connections by their last
// number.
struct CSipSwitchback : testing::Test, ISipSwitchbackPersistentConnectionMgr
{
    CSipSwitchback()
    {
        EXPECT_EQ(resS_OK, ms_stMODULE.m_pfnInitialize());
        EXPECT_EQ(resS_OK, switchback.CreateInstance(CLSID_CSipPersistentConnectionManagement));
        SetAddresses({"192.0.2.1", "192.0.2.2", "192.0.2.3"});
    }
    ~CSipSwitchback()
    {
        onDnsResult = nullptr;
        // The order counts: terminate and release first, then let the bed finish what is pending
        // while the module is still initialized, and finalize the module last.
        switchback->Terminate();
        switchback.Reset();
        bed.Run();
        ms_stMODULE.m_pfnFinalize();
        InitializeCServerLocator();
    }

    // The order of the list is the order of preference. An empty list is an answer without
    // addresses. Connections that exist notice a change at the next lookup.
    void SetAddresses(const std::vector<const char*>& rvecAddresses)
    {
        CRecords records;
        for (const char* pszAddress : rvecAddresses)
        {
            records.push_back(Address("sbc.example.com", pszAddress));
        }
        dns.Answer("sbc.example.com", ns_t_a, records);
    }
    JxResult Establish() { return switchback->Establish(eTLS, bed.pLocalAddress, 0, "sbc.example.com", 5061, this); }
    // What the application heard; the transport's part is left out.
    std::string Take()
    {
        // This comes first because it also runs pending events, which write into the log returned
        // below.
        bed.Take();
        return std::exchange(log, "");
    }
    void* Get(size_t u)
    {
        CVector<void*> vecpConnections;
        switchback->GetPersistentConnections(vecpConnections);
        return u < vecpConnections.GetSize() ? *vecpConnections[static_cast<unsigned>(u)] : nullptr;
    }
    std::string Name(void* pConnection)
    {
        ESipTransport eTransport;
        const CSocketAddr* pLocalAddr = nullptr;
        const CSocketAddr* pPeerAddr = nullptr;
        switchback->GetConnection(pConnection, eTransport, pLocalAddr, pPeerAddr);
        return pPeerAddr != nullptr ? std::string(1, pPeerAddr->GetAddress(false).View().back()) : "?";
    }

    void EvDnsResult(ISipSwitchbackPersistentConnection*, ESipTransport, void*, uint16_t, const CString&, uint16_t,
                     const CVector<SResolvedTarget>& rvecTargets) override
    {
        unsigned uAddresses = 0;
        for (const SResolvedTarget& rstTarget : rvecTargets)
        {
            uAddresses += rstTarget.m_vecSocketAddr.GetSize();
        }
        log += "dns:" + std::to_string(uAddresses) + ' ';
        // The handler runs inside the event, so a test can call Terminate while the lookup is
        // still being dealt with.
        if (onDnsResult)
        {
            onDnsResult();
        }
    }
    void EvConnectionCreated(ISipSwitchbackPersistentConnection*, void* p) override { log += "new" + Name(p) + ' '; }
    void EvEstablished(ISipSwitchbackPersistentConnection*, void* p) override { log += "up" + Name(p) + ' '; }
    void EvTerminated(ISipSwitchbackPersistentConnection*, void*) override
    {
        log += "gone ";
        if (onTerminated)
        {
            onTerminated();
        }
    }
    void EvError(ISipSwitchbackPersistentConnection*, void* p, JxResult) override { log += "error" + Name(p) + ' '; }
    void EvSipErrorOnConnection(ISipSwitchbackPersistentConnection*, void*, const CSipPacket&, JxResult) override
    {
        log += "sip-error ";
    }

    static constexpr SSipModule ms_stMODULE =
        MakeSipEComModule<CSipPersistentConnectionManagement, &CSipPersistentConnectionManagement::CreateInstance>("");
    CNameServer dns;
    SConnectionBed bed;
    CEComPtr<ISipSwitchbackPersistentConnection> switchback;
    std::string log;
    std::function<void()> onDnsResult;
    std::function<void()> onTerminated;
};

TEST_F(CSipSwitchback, GoesToTheNextAddressAtOnceAndBackAfterTheErrorTimeout)
{
    EXPECT_EQ(resFE_INVALID_ARGUMENT, switchback->SetErrorTimeoutMs(4999));
    EXPECT_EQ(resS_OK, switchback->SetErrorTimeoutMs(5000));
    bed.setDead = {"192.0.2.1"};
    EXPECT_EQ(resS_OK, Establish());
    EXPECT_EQ(resFE_INVALID_STATE, Establish());
    EXPECT_EQ("dns:3 new1 error1 new2 up2 ", Take());
    bed.setDead.clear();
    // One millisecond before the timeout nothing is tried. Then the first address comes up without
    // "new", since its connection was kept after the failure.
    bed.Run(4999);
    EXPECT_EQ("", Take());
    bed.Run(1);
    EXPECT_EQ("dns:3 up1 ", Take()); // The second one stays.

    // The best one fails: the server is looked up again, and the next one takes over.
    bed.Lose("192.0.2.1");
    EXPECT_EQ("error1 dns:3 ", Take());
    // Only now is the third address needed, so its connection is created here and not earlier.
    bed.Lose("192.0.2.2");
    EXPECT_EQ("error2 dns:3 new3 up3 ", Take());
}

TEST_F(CSipSwitchback, OpensItsOnlyConnectionAgainAtOnceButNotWithoutEnd)
{
    SetAddresses({"192.0.2.1"});
    Establish();
    for (unsigned uRound = 0; uRound < 2; ++uRound)
    {
        Take();
        bed.Lose("192.0.2.1");
        EXPECT_EQ("error1 dns:1 up1 ", Take());
        // The immediate retry has just been used, so this loss is followed by a lookup but not by
        // an attempt. That comes with the error timeout.
        bed.Lose("192.0.2.1");
        EXPECT_EQ("error1 dns:1 ", Take());
        bed.Run(300000);
        EXPECT_EQ("dns:1 up1 ", Take());
    }
}

TEST_F(CSipSwitchback, ComesBackAtOnceFromAnAddressThatIsDead)
{
    SetAddresses({"192.0.2.1", "192.0.2.2"});
    bed.setDead = {"192.0.2.2"};
    Establish();
    Take();
    // The next address is tried first and refuses. The first one is then opened again without
    // waiting for the error timeout.
    bed.Lose("192.0.2.1");
    EXPECT_EQ("error1 dns:2 new2 error2 up1 ", Take());
}

TEST_F(CSipSwitchback, SendsRequestsOverTheBestVerifiedConnection)
{
    CNewSipPacketPtr request = MakePacket({.eTransport = eUDP});
    void* pFirst = nullptr;
    bed.setDead = {"192.0.2.1"};
    Establish();
    Take();
    // The second connection is up but not yet verified, and an unverified one carries no requests.
    EXPECT_EQ(resFE_SIPCORE_PACKET_UPDATE_FAILED, switchback->UpdatePacket(*request, pFirst));
    EXPECT_EQ(resS_OK, switchback->ConnectivityVerified(Get(1)));
    EXPECT_EQ(resFE_INVALID_STATE, switchback->ConnectivityVerified(Get(1)));
    EXPECT_EQ(resS_OK, switchback->UpdatePacket(*request, pFirst));
    EXPECT_EQ(CSocketAddr("192.0.2.2", 5061), request->GetPeerAddr());
    EXPECT_EQ(eTLS, request->GetTransport());
    EXPECT_FALSE(request->AreNewConnectionsAllowed());

    bed.setDead.clear();
    bed.Run(300000);
    Take();
    switchback->ConnectivityVerified(Get(0));
    void* pSecond = nullptr;
    // A null pointer asks for the best verified connection and is filled with it, here the first
    // one, which has come back in the meantime.
    switchback->UpdatePacket(*request, pSecond);
    EXPECT_EQ(Get(0), pSecond);
    switchback->UpdatePacket(*request, pFirst); // Who has a connection keeps it,
    EXPECT_EQ(Get(1), pFirst);
    EXPECT_EQ(resS_OK, switchback->GenerateError(pFirst));
    EXPECT_EQ("error2 ", Take());
    EXPECT_EQ(resFE_SIPCORE_PACKET_UPDATE_FAILED, switchback->UpdatePacket(*request, pFirst)); // even when it is down.

    const CNewSipPacketPtr response = CNewSipPacketPtr::Make(*request, 200, "", CSipPacket::eDONT_COPY_RECORD_ROUTE);
    // A response goes by its peer address and not by the connection passed in: the first address
    // works although pFirst stands for the second, which is down.
    response->SetPeerAddr(CSocketAddr("192.0.2.1", 5061));
    EXPECT_EQ(resS_OK, switchback->UpdatePacket(*response, pFirst));
    response->SetPeerAddr(CSocketAddr("192.0.2.2", 5061));
    EXPECT_EQ(resFE_SIPCORE_PACKET_UPDATE_FAILED, switchback->UpdatePacket(*response, pFirst));
}

TEST_F(CSipSwitchback, LetsGoOfAddressesThatAreNoLongerTheServers)
{
    bed.setDead = {"192.0.2.1"};
    Establish();
    Take();
    SetAddresses({"192.0.2.4", "192.0.2.2"});
    bed.Run(300000);
    EXPECT_EQ("error1 gone dns:2 new4 up4 ", Take());
    unsigned uPriority = 0;
    EXPECT_EQ("2", Name(Get(1)));
    EXPECT_EQ(resS_OK, switchback->GetPriority(Get(1), uPriority));
    EXPECT_EQ(1u, uPriority);
    SetAddresses({"192.0.2.4"});
    bed.Lose("192.0.2.4");
    EXPECT_EQ("error4 dns:1 ", Take()); // The other one still works.
    EXPECT_EQ("2", Name(Get(1)));
}

TEST_F(CSipSwitchback, AsksAgainLaterWhenTheServerHasNoUsableAddress)
{
    SetAddresses({});
    Establish();
    EXPECT_EQ("dns:0 ", Take());
    SetAddresses({"192.0.2.1"});
    bed.Run(300000);
    EXPECT_EQ("dns:1 new1 up1 ", Take());
    bed.interfaces.RemoveLocalAddress(bed.pLocalAddress); // From where nothing is reached any more.
    bed.Lose("192.0.2.1");
    EXPECT_EQ("error1 error1 gone dns:0 ", Take());
}

TEST_F(CSipSwitchback, MayBeTerminatedInItsEventsAndEstablishedAgain)
{
    onDnsResult = [this] { switchback->Terminate(); };
    Establish();
    EXPECT_EQ("dns:3 ", Take());
    onDnsResult = nullptr;
    Establish();
    EXPECT_EQ("dns:3 new1 up1 ", Take());
    EXPECT_EQ(resS_OK, switchback->Terminate());
    // Until the old connection is reported gone, the object cannot be established again. Take
    // delivers that event.
    EXPECT_EQ(resFE_INVALID_STATE, Establish());
    EXPECT_EQ("gone ", Take());
    Establish();
    switchback->Terminate(); // Nobody hears the answer.
    EXPECT_EQ("", Take());

    bed.setDead = {"192.0.2.1", "192.0.2.2", "192.0.2.3"};
    Establish();
    Take();
    // The server gives up its addresses, and the application gives it up with the first one.
    SetAddresses({"192.0.2.4"});
    onTerminated = [this] { switchback->Terminate(); };
    bed.Run(600000);
    EXPECT_EQ("error1 gone gone gone ", Take());
}

TEST_F(CSipSwitchback, BlocksTheRequestsOfItsContextsWhileNoConnectionIsVerified)
{
    const CRegisteredClasses<CSipPersistentConnectionSvc> classes;
    Establish();
    Take();
    CEComPtr<ISipPersistentConnectionSvc> svc;
    svc.QueryFrom(bed.MakeContext({"CSipPersistentConnectionSvc", "CTestSvc"}));
    EXPECT_EQ(resS_OK, svc->SetSwitchbackPersistentConnection(switchback.Get()));
    EXPECT_EQ(resFE_INVALID_ARGUMENT, svc->SetSwitchbackPersistentConnection(nullptr));
    bed.Send(MakePacket({.method = "OPTIONS"}));
    EXPECT_TRUE(bed.vecSent.empty());
    switchback->ConnectivityVerified(Get(0));
    // This request goes out and the blocked one does not follow it, so just one has been sent.
    bed.Send(MakePacket({.method = "OPTIONS"}));
    EXPECT_EQ(1u, bed.vecSent.size());
    EXPECT_EQ(Get(0), svc->GetPersistentConnection());
    // The class registration ends with this test, while the bed lives on in the fixture. The
    // service and its context have to go first.
    svc.Reset();
    bed.DropContext();
}

} // namespace

} // namespace JxTech
