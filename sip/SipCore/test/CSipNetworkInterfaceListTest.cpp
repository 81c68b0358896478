/*
 * Tests which address the interface list shows to a destination, and how interfaces and ports go
 * away. SListeningBed is the transport that opens the ports; a test adds interfaces, listens on
 * them and asks with GetVisibleAddress(). The fixture is also the user of commands, and collects
 * their results in vecResults. The address preference is a static setting of the list, so a test
 * that changes it has to put it back.
 */
#include "SipCore/testing/SListeningBed.h"

namespace JxTech
{

namespace
{

ISipCoreConfig::SAccessibleNetwork Network(const char* pszAddress, const char* pszMask)
{
    return {CSocketAddr(pszAddress), CSocketAddr(pszMask)};
}

struct CSipNetworkInterfaces : testing::Test, ISipCoreUser
{
    void EvPacketReceived(const CSipPacket&) override {}
    void EvShutdownCompleted() override {}
    void EvCommandResult(JxResult res, void*) override { vecResults.push_back(res); }

    std::string GetVisibleAddress(const char* pszDestination, ESipTransport eTransport = eUDP, unsigned uEntityId = 0,
                                  JxResult resExpected = resS_OK)
    {
        CSocketAddr localAddr;
        CHostPort visible;
        // A warning such as resSW_SIPCORE_NO_LISTENING_INFO still comes with a visible address, so
        // the text is returned whatever the result.
        EXPECT_EQ(resExpected, bed.interfaces.GetLocalAddress(CSocketAddr(pszDestination), eTransport, uEntityId,
                                                              localAddr, &visible, nullptr));
        CBlob blob;
        visible.Serialize(blob);
        return std::string(blob.View());
    }

    SListeningBed bed;
    std::vector<JxResult> vecResults;
};

TEST_F(CSipNetworkInterfaces, ReachADestinationFromTheNetworkThatItIsIn)
{
    void* pTen = bed.AddInterface("10.0.0.1", {}, {Network("10.0.0.0", "255.0.0.0")});
    void* pHome = bed.AddInterface("192.168.1.1", {},
                                   {Network("172.20.0.0", "255.255.0.0"), Network("192.168.1.0", "255.255.255.0")});
    void* pSix = bed.AddInterface("2001:db8::1");
    for (void* pAddress : {pTen, pHome, pSix})
    {
        bed.Listen(pAddress, 5060);
    }

    struct SCase
    {
        const char* pszDestination;
        const char* pszVisible;
    };
    constexpr SCase astCASES[] = {
        {"10.9.8.7", "10.0.0.1"},         {"192.168.1.20", "192.168.1.1"},
        {"172.20.3.4", "192.168.1.1"},    {"172.16.0.1", "10.0.0.1"}, // Nobody reaches it: the first one tries.
        {"2001:db8::9", "[2001:db8::1]"},
    };
    for (const SCase& rstCase : astCASES)
    {
        EXPECT_EQ(rstCase.pszVisible, GetVisibleAddress(rstCase.pszDestination)) << rstCase.pszDestination;
    }
}

TEST_F(CSipNetworkInterfaces, ShowAPortOnlyWhenItIsNotTheUsualOne)
{
    struct SCase
    {
        ESipTransport eTransport;
        uint16_t uPort;
        const char* pszVisible;
    };
    // The usual port depends on the transport, 5060 for UDP and 5061 for TLS; so 5060 is shown
    // when it is used with TLS.
    constexpr SCase astCASES[] = {
        {eUDP, 5060, "10.0.0.1"},
        {eUDP, 5070, "10.0.0.1:5070"},
        {eTLS, 5061, "10.0.0.1"},
        {eTLS, 5060, "10.0.0.1:5060"},
    };
    for (const SCase& rstCase : astCASES)
    {
        void* pAddress = bed.AddInterface("10.0.0.1");
        bed.Listen(pAddress, rstCase.uPort, rstCase.eTransport);
        EXPECT_EQ(rstCase.pszVisible, GetVisibleAddress("10.0.0.2", rstCase.eTransport));
        // The next round adds the same address again, so the interface and its port have to be
        // gone by then.
        EXPECT_EQ(resS_OK, bed.interfaces.RemoveLocalAddress(pAddress));
        bed.Run();
    }
}

TEST_F(CSipNetworkInterfaces, ShowTheirNameOrWhatTheyAreForcedTo)
{
    void* pAddress = bed.AddInterface("10.0.0.1", {CString("gw.example.com"), CString("other.example.com")});
    EXPECT_EQ("gw.example.com", GetVisibleAddress("10.0.0.2", eUDP, 0, resSW_SIPCORE_NO_LISTENING_INFO));

    void* pSecond = bed.Listen(pAddress, 5070);
    EXPECT_EQ(resS_OK, bed.interfaces.SetEntityId(pSecond, 2));
    EXPECT_EQ("gw.example.com:5070", GetVisibleAddress("10.0.0.2", eUDP, 2));
    // No port belongs to entity 1, so the port of entity 2 is shown, with the warning.
    EXPECT_EQ("gw.example.com:5070", GetVisibleAddress("10.0.0.2", eUDP, 1, resSW_SIPCORE_NO_LISTENING_INFO));

    CSipNetworkInterfaceList::ms_eAddressTypePreference = ISipCoreConfig::ePREFER_ADDRESS;
    EXPECT_EQ("10.0.0.1:5070", GetVisibleAddress("10.0.0.2", eUDP, 2));
    CSipNetworkInterfaceList::ms_eAddressTypePreference = ISipCoreConfig::ePREFER_FQDN;

    EXPECT_EQ(resS_OK,
              bed.interfaces.ForceVisibleLocalAddress(pAddress, std::make_unique<CHostPort>("[2001:db8::5]", 99)));
    EXPECT_EQ("[2001:db8::5]:99", GetVisibleAddress("10.0.0.2", eUDP, 2));
    // The transport knows the forced address without the brackets of its text form, and once.
    EXPECT_EQ(1, (bed.mapListenAddresses[{"2001:db8::5", 99}]));
    // What is forced goes with the interface: the bed looks.
}

TEST_F(CSipNetworkInterfaces, GoAwayWhateverIsUnderWay)
{
    for (const JxResult res : {resS_OK, resFE_FAIL})
    {
        void* pAddress = bed.AddInterface("10.0.0.1");
        void* pOpen = bed.Listen(pAddress, 5060);
        // From here on the transport keeps its answers, so the first port is open and the second
        // remains opening.
        bed.bHold = true;
        void* pOpening = bed.Listen(pAddress, 5070, eUDP, this);
        EXPECT_EQ(resFE_INVALID_STATE, bed.interfaces.StopListeningA(pOpening, this, nullptr));

        // The removal is accepted at once, but the interface stays findable, and takes no new
        // port, until the pending commands are answered.
        EXPECT_EQ(resS_OK, bed.interfaces.RemoveLocalAddress(pAddress));
        void* pMore = nullptr;
        EXPECT_EQ(resFE_INVALID_ARGUMENT, bed.interfaces.ListenA(pAddress, 5080, eUDP, this, nullptr, pMore));
        EXPECT_NE(nullptr, bed.interfaces.FindNetworkInterface(pAddress));

        bed.AnswerHeld(res);
        // Just the ListenA() of this user brings a result; the stop that was refused at once
        // brings none.
        EXPECT_EQ(std::vector{res}, std::exchange(vecResults, {}));
        EXPECT_EQ(nullptr, bed.interfaces.FindNetworkInterface(pAddress));

        // Those who still hold the values of what is gone are refused.
        CSocketAddr address;
        EXPECT_EQ(resFE_INVALID_ARGUMENT, bed.interfaces.GetListeningAddress(pOpen, address));
        EXPECT_EQ(resFE_INVALID_ARGUMENT, bed.interfaces.StopListeningA(pOpening, this, nullptr));
        EXPECT_EQ(resFE_INVALID_ARGUMENT, bed.interfaces.SetEntityId(pOpening, 1));
        EXPECT_EQ(resFE_FAIL, bed.interfaces.RemoveLocalAddress(pAddress));
    }
}

} // namespace

} // namespace JxTech
