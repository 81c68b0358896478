/*
 * Drives one relay object from both of its sides, the telephone's and the network line's, and
 * checks when it switches and what it reports. The fixture plays both managers and writes their
 * calls into one diary, so an expectation such as "off, free" also fixes the order. The driver is
 * a file on a copied board, which WriteDriver changes on the lines' thread.
 */
#include "Pots/CFxsBypass.h"

#include "ServiceBed/CServiceBed.h"

namespace JxTech
{

namespace
{

// Both lines in one.
class CFxsBypassTest : public testing::Test, protected IFxsBypassMgr, protected IFxoBypassMgr
{
protected:
    CFxsBypassTest()
    {
        m_board.Write("/dev/relay", "state=off\ninuse=no\n");
        CFxsBypass::InitializeCFxsBypass();
        CEComPtr<IFxsBypassConfig> spRelay;
        spRelay.CreateInstance(IFxsBypassConfig::ms_clsid);
        spRelay->Initialize("/dev/relay");
        spRelay->Activate(CEComPtr<IEComUnknown>::Attach(m_lines.GetThread()->GetIEComUnknown()).Get());
        m_spTelephone.QueryFrom(spRelay.Get());
        m_spNetworkLine.QueryFrom(spRelay.Get());
        m_spNetworkLine->SetFxoBypassMgr(static_cast<IFxoBypassMgr*>(this));
    }
    ~CFxsBypassTest() override
    {
        // The relay was given bare addresses of the fixture, whose reference counting does
        // nothing, so both are taken back before it goes.
        m_spTelephone->SetFxsBypassMgr(nullptr);
        m_spNetworkLine->SetFxoBypassMgr(nullptr);
        CFxsBypass::FinalizeCFxsBypass();
    }

    void AttachTelephone() { m_spTelephone->SetFxsBypassMgr(static_cast<IFxsBypassMgr*>(this)); }
    void WriteDriver(const char* pszText)
    {
        m_lines.Run([&] { m_board.Write("/dev/relay", pszText); });
    }

    const CBoardCopy m_board;
    CDiary m_diary;
    CRunner m_lines;
    CEComPtr<IFxsBypassCtrl> m_spTelephone;
    CEComPtr<IFxoBypassCtrl> m_spNetworkLine;

private:
    JxResult QueryIf(const SEComGuid& riid, void** ppInterface) override
    {
        *ppInterface = riid == IFxsBypassMgr::ms_iid ? static_cast<void*>(static_cast<IFxsBypassMgr*>(this))
                                                     : static_cast<IFxoBypassMgr*>(this);
        return resS_OK;
    }
    unsigned AddIfRef() override { return 1; }
    unsigned ReleaseIfRef() override { return 1; }
    void BypassInUseA(bool bInUse) override { m_diary.Write(bInUse ? "used" : "free"); }
    void BypassActivatedA(bool bActivated) override { m_diary.Write(bActivated ? "on" : "off"); }
};

} // namespace

TEST_F(CFxsBypassTest, WaitsUntilTheNetworkLineIsFree)
{
    AttachTelephone();
    m_spNetworkLine->SetPortAvailable(false);
    m_spTelephone->ActivateBypass(true);
    EXPECT_FALSE(m_spTelephone->IsBypassActivated());
    // Both words come from attaching; the request for the relay has added nothing while the line
    // is taken.
    EXPECT_EQ(m_diary.Take(), "off, free");

    m_spNetworkLine->SetPortAvailable(true);
    // The second call reports nothing, hence a single "on" below.
    m_spNetworkLine->SetPortAvailable(true);
    EXPECT_TRUE(m_spNetworkLine->IsBypassActivated());
    EXPECT_EQ(m_diary.Take(), "on");

    m_spTelephone->ActivateBypass(false);
    // The request has been withdrawn, so a further call that ends must not switch the relay on.
    m_spNetworkLine->SetPortAvailable(false);
    m_spNetworkLine->SetPortAvailable(true);
    EXPECT_EQ(m_diary.Take(), "off, free");
}

TEST_F(CFxsBypassTest, StaysOffAfterACallThatNoTelephoneHasWaitedFor)
{
    AttachTelephone();
    m_spNetworkLine->SetPortAvailable(false);
    m_spNetworkLine->SetPortAvailable(true);
    EXPECT_FALSE(m_spNetworkLine->IsBypassActivated());
}

TEST_F(CFxsBypassTest, WatchesTheBypassedLineWhileItIsOn)
{
    // Being in use counts while the relay is on; here it is off.
    WriteDriver("state=off\ninuse=yes\n");
    EXPECT_FALSE(m_spTelephone->IsBypassInUse());

    WriteDriver("state=on\n");
    AttachTelephone();
    EXPECT_EQ(m_diary.Take(), "off, free");
    WriteDriver("state=on\ninuse=yes\n");
    // The change is noticed some time after the write, so the test waits for it.
    EXPECT_EQ(CServiceBed::Await([this] { return m_diary.Take(); }, "used"), "used");
    EXPECT_TRUE(m_spTelephone->IsBypassInUse());
    EXPECT_EQ(m_diary.Take(), "");
}

} // namespace JxTech
