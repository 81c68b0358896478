/*
 * Lets tests of network interfaces run without sockets. The interface list sends its commands to
 * this bed; Answer() tells the result through the base's thread, or keeps the command in vecHeld
 * while bHold is set, so that a test can act in between. The destructor shuts the list down while
 * the base still runs, so tests need not remove what they add.
 */
#pragma once

#include "SipCore/CSipNetworkInterfaceList.h"
#include "SipCore/SipStackObjects.h"
#include "SipCore/testing/SSipCoreBed.h"

#include <map>

namespace JxTech
{

// The bed with network interfaces. Its transport opens and closes every port, at once or when the test calls
// AnswerHeld(), and knows the names under which responses may come back: at the end none must be left.
struct SListeningBed : SSipCoreBed
{
    struct SHeldCommand
    {
        JxTech::ISipTransportUser* m_pUser;
        void* m_pOpaque;
    };

    SListeningBed() { g_pSipNetworkInterfaceList = &interfaces; }
    ~SListeningBed() override
    {
        struct SUser : JxTech::ISipTransportUser
        {
            void EvCommandResult(JxResult, void*) override { ++uCalls; }
            unsigned uCalls = 0;
        } user;
        interfaces.ShutdownA(&user, nullptr);
        // A test may leave bHold set; this answers what is kept, the shutdown's own commands
        // included, and ends the hold.
        AnswerHeld(resS_OK);
        AnswerHeld(resS_OK);
        EXPECT_EQ(1u, user.uCalls);
        EXPECT_TRUE(mapListenAddresses.empty());
        g_pSipNetworkInterfaceList = nullptr;
    }

    void* AddInterface(const char* pszAddress, CVector<CString> vecstrFqdn = {},
                       CVector<ISipCoreConfig::SAccessibleNetwork> vecstNetworks = {})
    {
        void* pAddress = nullptr;
        EXPECT_EQ(resS_OK, interfaces.AddLocalAddress(CSocketAddr(pszAddress), std::move(vecstrFqdn),
                                                      std::move(vecstNetworks), pAddress));
        return pAddress;
    }
    void* Listen(void* pAddress, uint16_t uPort, ESipTransport eTransport = eUDP, ISipCoreUser* pUser = nullptr)
    {
        void* pListen = nullptr;
        EXPECT_EQ(resS_OK, interfaces.ListenA(pAddress, uPort, eTransport, pUser, nullptr, pListen));
        // The handle comes from ListenA() itself, so the caller has it even while the answer is
        // held; otherwise the answer arrives during this run.
        Run();
        return pListen;
    }
    void AnswerHeld(JxResult res)
    {
        // The hold ends first, so a command that follows from an answer, such as closing a port
        // that has just opened, is answered itself.
        bHold = false;
        for (const SHeldCommand& rstCommand : std::exchange(vecHeld, {}))
        {
            TellUser(rstCommand.m_pUser, res, rstCommand.m_pOpaque);
        }
        Run();
    }

    JxResult ListenA(ESipTransport, const CSocketAddr&, JxTech::ISipTransportUser* pUser, void* pOpaque) override
    {
        Answer({pUser, pOpaque});
        return resS_OK;
    }
    void StopListeningA(ESipTransport, const CSocketAddr&, JxTech::ISipTransportUser* pUser, void* pOpaque) override
    {
        Answer({pUser, pOpaque});
    }
    void AddListenAddressA(const CString& rstrAddress, uint16_t uPort, const CVector<CString>*) override
    {
        ++mapListenAddresses[{rstrAddress, uPort}];
    }
    void RemoveListenAddressA(const CString& rstrAddress, uint16_t uPort, const CVector<CString>*) override
    {
        // An address can be registered more than once and goes with its last removal. A removal
        // without a registration leaves -1 behind, which the destructor's check finds.
        if (--mapListenAddresses[{rstrAddress, uPort}] == 0)
        {
            mapListenAddresses.erase({rstrAddress, uPort});
        }
    }

    CSipNetworkInterfaceList interfaces{*this};
    std::map<std::pair<CString, uint16_t>, int> mapListenAddresses;
    bool bHold = false;
    std::vector<SHeldCommand> vecHeld;

private:
    void Answer(SHeldCommand stCommand)
    {
        bHold ? vecHeld.push_back(stCommand) : TellUser(stCommand.m_pUser, resS_OK, stCommand.m_pOpaque);
    }
};

} // namespace JxTech
