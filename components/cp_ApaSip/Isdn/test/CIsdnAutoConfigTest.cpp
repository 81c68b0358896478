/*
 * Runs the auto-configuration against a simulated PRI line and checks which settings it finds,
 * saves and leaves running. CFarEnd plays the provision, the stack controller and the observer at
 * once: a stack started with fitting settings makes it report link and signalling from within
 * StartStackS. Run drives the search by delivering timer events by hand, so the tests don't wait
 * for real timers.
 */
#include "Isdn/CIsdnAutoConfig.h"

#include "ECom/CEComPtr.h"
#include "testing/CRunner.h"

#include <gtest/gtest.h>
#include <thread>

namespace JxTech
{

namespace
{

using C = CIsdnInterfaceConfig;

// One PRI line, whose far end answers each new stack at once.
class CFarEnd final : public IIsdnInterfaceProvision, public IIsdnStackController, public IIsdnAutoConfigObserver
{
public:
    // The settings under which the line works; its physical link needs only the pinout.
    C m_wanted;
    // Stays empty until SaveDeviceConfig is called, which lets a test see that nothing was saved.
    std::optional<C> m_saved;
    C m_running;
    unsigned m_uFlaps = 0;

    // Returns the result of one whole search. m_wanted and m_uFlaps must be set before.
    CIsdnAutoConfig::EResult Run()
    {
        CRunner runner;
        auto* const pRun = new CIsdnAutoConfig(*this, *this, *this);
        pRun->Activate(CEComPtr<IEComUnknown>::Attach(runner.GetThread()->GetIEComUnknown()).Get());
        pRun->StartA();

        // The first steps follow each other at once; the others are not waited for.
        for (bool bTrying = false; !bTrying; std::this_thread::yield())
        {
            // The configuration handed out has the pinout eAUTO, so any other pinout shows that
            // the first trial stack has been started. Reading it on the runner's thread keeps it
            // from racing with StartStackS.
            runner.Run([&] { bTrying = m_running.m_ePinout != C::ePINOUT_AUTO; });
        }
        for (int nStep = 0; nStep < 30; ++nStep)
        {
            runner.Run([=] { static_cast<ITimerServiceMgr*>(pRun)->EvTimerServiceMgrAwaken(false, 1, nullptr); });
        }
        pRun->TerminateS();
        // Read before Release, which may give up the last reference to the object.
        const CIsdnAutoConfig::EResult eResult = pRun->GetLastResult();
        pRun->Release();
        return eResult;
    }

private:
    bool StartStackS(std::vector<C> vecConfigs) override
    {
        m_running = vecConfigs.front();
        // With the wrong pinout the stack starts but the link stays silent. Without an observer
        // there is nobody to tell.
        if (m_pObserver == nullptr || m_running.m_ePinout != m_wanted.m_ePinout)
        {
            return true;
        }
        m_pObserver->OnPhysicalLinkStateChanged(1, true);
        if (IsLineFramingUp(1) && m_running.m_eCoding == m_wanted.m_eCoding &&
            m_running.m_eEndpointType == m_wanted.m_eEndpointType)
        {
            // The changes alternate and end with up: no flaps give a single up, two flaps give up,
            // down, up, down, up.
            for (unsigned uChange = 0; uChange <= 2 * m_uFlaps; ++uChange)
            {
                m_pObserver->OnSignalingStateChanged(1, uChange % 2 == 0);
            }
        }
        return true;
    }

    std::vector<C> GetInterfaceConfigs() override
    {
        // Only the interface type is given away; the search has to find the rest from the
        // defaults.
        C config;
        config.m_eIfType = m_wanted.m_eIfType;
        return {config};
    }
    // Judges the framing of the stack started last, independently of coding and endpoint type.
    bool IsLineFramingUp(unsigned) override { return m_running.m_eFraming == m_wanted.m_eFraming; }
    bool SaveDeviceConfig(const C& rConfig) override
    {
        m_saved = rConfig;
        return true;
    }
    unsigned AddStateChangeObserver(IIsdnStateChangeObserver* pObserver) override
    {
        m_pObserver = pObserver;
        return 0;
    }
    void RemoveStateChangeObserver(unsigned) override { m_pObserver = nullptr; }

    bool StopStackS() override { return true; }
    bool ApplyDeviceConfig(const C&) override { return true; }
    CCallInterfaceId GetCallInterfaceId(unsigned) override { return {}; }
    std::vector<SBearerChannelInfo> GetBearerChannelInfos(unsigned) override { return {}; }
    EAllocation GetChannelAllocationStrategy(unsigned) override { return eASCENDING; }
    void AutoConfigStarted() override {}
    void AutoConfigCancelled() override {}
    void AutoConfigCompleted(bool) override {}
    void AutoConfigInterfaceStatus(unsigned, bool) override {}

    IIsdnStateChangeObserver* m_pObserver = nullptr;
};

// Ties references, so the same call can assign the five fields and compare them. Tuples assigned
// to it must keep this order.
auto GetPort(C& rConfig)
{
    return std::tie(rConfig.m_eIfType, rConfig.m_ePinout, rConfig.m_eEndpointType, rConfig.m_eFraming,
                    rConfig.m_eCoding);
}

TEST(CIsdnAutoConfig, FindsEverySettingOfAPriLine)
{
    // Each bit picks one setting, which covers all 32 combinations. For 13, binary 01101, that is
    // T1, pinout TE, network side, ESF and B8ZS.
    for (unsigned uBits = 0; uBits < 32; ++uBits)
    {
        const bool bT1 = uBits & 1;
        const C::EFraming aeFramings[] = {bT1 ? C::eSF : C::eCRC4, bT1 ? C::eESF : C::eNO_CRC4};
        CFarEnd line;
        GetPort(line.m_wanted) =
            std::tuple(bT1 ? eISDN_IF_TYPE_PRI_T1 : eISDN_IF_TYPE_PRI_E1, uBits & 2 ? C::ePINOUT_NT : C::ePINOUT_TE,
                       uBits & 4 ? C::eNETWORK_SIDE : C::eUSER_SIDE, aeFramings[uBits >> 3 & 1],
                       uBits & 16 ? C::eAMI
                       : bT1      ? C::eB8ZS
                                  : C::eHDB3);

        // Has to be an ASSERT, as m_saved is dereferenced next and would be empty after a failed
        // search.
        ASSERT_EQ(line.Run(), CIsdnAutoConfig::eSUCCESS) << uBits;
        EXPECT_EQ(GetPort(*line.m_saved), GetPort(line.m_wanted)) << uBits;
        EXPECT_EQ(GetPort(line.m_running), GetPort(line.m_wanted)) << uBits;
        EXPECT_FALSE(line.m_running.m_bRestartOnStartup) << uBits;
    }
}

TEST(CIsdnAutoConfig, ALineWhoseSignallingFlapsGetsItsOldSettingsBack)
{
    CFarEnd line;
    GetPort(line.m_wanted) = std::tuple(eISDN_IF_TYPE_PRI_E1, C::ePINOUT_TE, C::eUSER_SIDE, C::eCRC4, C::eHDB3);
    line.m_uFlaps = 2;
    EXPECT_EQ(line.Run(), CIsdnAutoConfig::eFAIL);
    EXPECT_FALSE(line.m_saved);
    // The stack started last must have the original configuration again, recognisable by its
    // automatic pinout.
    EXPECT_EQ(line.m_running.m_ePinout, C::ePINOUT_AUTO);
}

} // namespace

} // namespace JxTech
