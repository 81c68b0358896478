/*
 * Gives a test a stack with three threads of its own, created but not started: the test calls
 * SetThreads and then Startup. Results come back as events on the core thread, which release
 * semaphores that the test thread waits for. A test that started the stack must shut it down and
 * wait for ended before this object goes, since the stack holds its address as core user.
 */
#pragma once

#include "ServicingThread/test/Loops.h"
#include "SipCore/CoreThread.h"
#include "SipCore/ISipCoreConfig.h"
#include "SipStartup/CSipStackInitializer.h"

#include <semaphore>
#include <unistd.h>

namespace JxTech
{

// The stack on threads of its own, at an address that no other process uses.
struct SRunningStack : testing::Test, ISipCoreUser
{
    struct SModules
    {
        SModules() { EXPECT_EQ(resS_OK, CSipStackInitializer::Initialize()); }
        ~SModules() { CSipStackInitializer::Finalize(); }
    };

    SRunningStack()
    {
        EXPECT_EQ(resS_OK, config.CreateInstance(CLSID_CSipCoreConfig));
        const unsigned uPid = static_cast<unsigned>(getpid());
        // Spreads the process number over the last three bytes of a loopback address. Process
        // 70000 gives 1, 17 and 112, hence 127.65.17.112.
        const uint8_t auAddress[] = {127, static_cast<uint8_t>(64 + (uPid >> 16)), static_cast<uint8_t>(uPid >> 8),
                                     static_cast<uint8_t>(uPid)};
        localAddr.SetAddress(auAddress, sizeof auAddress, CSocketAddr::eINET);
    }

    void SetThreads()
    {
        EXPECT_EQ(resS_OK, config->SetCoreThread(core.activation.Get()));
        EXPECT_EQ(resS_OK, config->SetTransportThread(transport.activation.Get()));
        EXPECT_EQ(resS_OK, config->SetDnsResolverThread(resolver.activation.Get()));
        EXPECT_EQ(resS_OK, config->SetCoreUser(this));
    }
    // Only the acceptance of the command is checked here. Whether the port could be opened comes
    // later through EvCommandResult.
    void* Listen(void* pAddress, uint16_t uPort, ESipTransport eTransport)
    {
        void* pListen = nullptr;
        EXPECT_EQ(resS_OK, config->ListenA(pAddress, uPort, eTransport, this, nullptr, pListen));
        return pListen;
    }
    // Gives up after a while, so a missing event fails the test instead of hanging it.
    static bool Wait(std::counting_semaphore<>& rSemaphore)
    {
        return rSemaphore.try_acquire_for(std::chrono::milliseconds(uPATIENCE_MS));
    }

    // On the core thread.
    void EvPacketReceived(const CSipPacket&) override { received.release(); }
    void EvShutdownCompleted() override { ended.release(); }
    void EvCommandResult(JxResult res, void*) override
    {
        // Stored before the release, so whoever has acquired results finds the entry.
        vecResults.push_back(res);
        results.release();
    }

    // Declared first and so destroyed last: the modules stay up until the configuration and the
    // threads are gone.
    SModules modules;
    SLoop core{"SipCore"};
    SLoop transport{"SipTransport"};
    SLoop resolver{"SipDns"};
    CEComPtr<ISipCoreConfig> config;
    CSocketAddr localAddr;
    std::vector<JxResult> vecResults;
    std::counting_semaphore<> results{0};
    std::counting_semaphore<> received{0}; // What no transaction took.
    std::counting_semaphore<> ended{0};
};

} // namespace JxTech
