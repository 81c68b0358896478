#include "DcmCore/CDcmCore.h"

#include "GeneratedDefs/MixMib.h"
#include "Mix/CMixInitializer.h"
#include "platform/testing/CBoardCopy.h"

#include <gtest/gtest.h>

#include <vector>

namespace JxTech
{

namespace
{

using CLog = std::vector<std::string>;

// Everything that the core does with its components and managers, in order.
CLog ms_log;

CLog TakeLog()
{
    return std::exchange(ms_log, {});
}

template <char cNAME>
class CTestManager : public IVornDeviceManager
{
public:
    static constexpr SDesc ms_stDESC = {[](CDcmCore*) -> IVornDeviceManager* {
                                            ms_log.push_back(std::string("create ") + cNAME);
                                            return cNAME == '0' ? nullptr : new CTestManager;
                                        },
                                        [](IVornDeviceManager* pManager) {
                                            ms_log.push_back(std::string("delete ") + cNAME);
                                            delete static_cast<CTestManager*>(pManager);
                                        }};

private:
    ~CTestManager() override = default;
};

class CTestBoard : public CVornHwComponent, private IHardwareDatabase, private IMainboardDatabase
{
public:
    CTestBoard(uint32_t uHwType, const char* pszName, const CVector<IVornDeviceManager::SDesc>& rvecManagers)
        : m_stDescription{eTYPE_MAINBOARD, uHwType, pszName, rvecManagers}
    {
    }

private:
    uint32_t GetVersion() const override { return 1; }
    const SDescription& GetDescription() const override { return m_stDescription; }

    IHardwareDatabase* SelectFlavor(uint32_t uFlavor) override
    {
        Note("select", uFlavor);
        return this;
    }
    void ReleaseFlavor() override { Note("release"); }
    IMainboardDatabase* GetMainboardDb() override { return this; }
    IHardwareDatabase* GetHwDb() override { return this; }
    void OnInstanceAdded(const SInstance& rstInstance) override { Note("add", rstInstance.m_uPortIndex); }
    void OnInstanceRemoved(const SInstance& rstInstance) override { Note("remove", rstInstance.m_uPortIndex); }
    void OnDetectionCompleted() override { Note("complete"); }
    void OnStopping() override { Note("stop"); }

    bool GetProductName(uint32_t uFlavor, CString& rstrName) override
    {
        rstrName.Format(0, "Product %u", uFlavor);
        return true;
    }
    bool GetLedLabel(const CString&, CString&) override { return false; }
    bool GetLedType(const CString&, uint32_t&) override { return false; }
    bool GetLedControl(const CString&, uint16_t&) override { return false; }
    bool GetPortLabel(const CString&, CString&) override { return false; }

    bool GetPortLocation(uint32_t uPort, CString& rstrLocation) override
    {
        rstrLocation.Format(0, "Slot %u", uPort);
        return true;
    }
    bool GetLedPortIndex(const CString&, uint8_t&) override { return false; }
    bool GetLedOffset(uint32_t, uint16_t&) override { return false; }
    uint32_t GetLedStaggerCount() override { return 0; }
    uint32_t GetIsdnControlValue() override { return 0; }
    uint32_t GetMaxSyncSlaves() override { return 0; }
    uint32_t GetNbFileSystems() override { return 3; }
    uint32_t GetMaxStorageAllowedKb() override { return 512; }

    void Note(const char* pszWhat) const { ms_log.push_back(std::string(pszWhat) + ' ' + GetTextKey()); }
    void Note(const char* pszWhat, uint32_t uNumber) const
    {
        Note(pszWhat);
        ms_log.back() += ' ' + std::to_string(uNumber);
    }

    const SDescription m_stDescription;
};

class CDcmCoreTest : public testing::Test
{
protected:
    CDcmCoreTest() { CMixInitializer::Initialize(g_stMixMib); }
    ~CDcmCoreTest() override { CMixInitializer::Finalize(); }

    const CBoardCopy m_board;
    CDcmCore m_core;
};

} // namespace

TEST_F(CDcmCoreTest, TellsTheUnitsIdentityAndItsBoards)
{
    m_board.Write("/dev/userport/userport0",
                  m_board.Read("/dev/userport/userport0") +
                      "userport[1].device=/dev/a\nuserport[2].device=/dev/b\nuserport[3].device=/dev/c\n");
    m_board.Write("/dev/a", "present=no\n");
    m_board.Write(
        "/dev/b",
        "present=yes\nhardware_name=Line-Card\nhardware_type=7\nflavor_id=2\nhardware_revision=B\nserial_number=LC2\n");
    m_board.Write("/dev/c", "present=yes\nhardware_name=Un-Known\nhardware_type=8\n");

    m_core.AttachHwComponent(new CTestBoard(101, "Main", {}));
    m_core.AttachHwComponent(new CTestBoard(7, "Line", {}));
    testing::internal::CaptureStdout();
    ASSERT_EQ(resS_OK, m_core.StartS());
    const std::string strRule = "******************************************\n";
    EXPECT_EQ(strRule + "* Mainboard: MbPlk (101-9) rev A\n* Serial#: MB00000001\n" + strRule + strRule +
                  "* Port 2: Line (7-2) rev B\n* Serial#: LC2\n" + strRule + strRule +
                  "* Port 3: Un_Known (8-0) rev \n* Serial#: \n" + strRule,
              testing::internal::GetCapturedStdout());

    const auto spDcm = QueryCtrl<IDcmCtrl>("Dcm");
    ASSERT_NE(nullptr, spDcm);
    CString strMac, strSerialNumber;
    spDcm->GetMacAddress(strMac);
    spDcm->GetSerialNumber(strSerialNumber);
    EXPECT_EQ("020000000001", strMac);
    EXPECT_EQ("VG00000001", strSerialNumber);
    CVornHwComponent::SInstance stMainboard;
    spDcm->GetMainboardInstance(stMainboard);
    EXPECT_EQ("Product 9", stMainboard.m_strProductName);
    CVector<CVornHwComponent::SInstance> vecInstances;
    spDcm->GetInstances(vecInstances);
    ASSERT_EQ(2u, vecInstances.GetSize());
    EXPECT_EQ("Product 2", vecInstances[0]->m_strProductName);
    EXPECT_EQ("Slot 2", vecInstances[0]->m_strLocation);
    uint32_t uKilobytes = 0;
    spDcm->GetMaxStorageAllowedKb(uKilobytes);
    EXPECT_EQ(512u, uKilobytes);

    EXPECT_EQ((CLog{"select Main 9", "add Main 0", "select Line 2", "add Line 2", "complete Main", "complete Line"}),
              TakeLog());
    m_core.StopS();
    EXPECT_EQ((CLog{"stop Main", "stop Line", "remove Line 2", "remove Main 0", "release Main", "release Line"}),
              TakeLog());
    EXPECT_EQ(nullptr, QueryCtrl<IDcmCtrl>("Dcm"));
}

TEST_F(CDcmCoreTest, MakesOneManagerOfEachKind)
{
    m_core.AttachHwComponent(new CTestBoard(101, "Main", {CTestManager<'a'>::ms_stDESC, CTestManager<'0'>::ms_stDESC}));
    m_core.AttachHwComponent(new CTestBoard(7, "Line", {CTestManager<'b'>::ms_stDESC, CTestManager<'a'>::ms_stDESC}));
    ASSERT_EQ(resS_OK, m_core.StartS());
    EXPECT_EQ(
        (CLog{"select Main 9", "create a", "create 0", "create b", "add Main 0", "complete Main", "complete Line"}),
        TakeLog());
    EXPECT_NE(nullptr, m_core.FindDeviceMgr(CTestManager<'b'>::ms_stDESC.m_pfnDelete));
    EXPECT_EQ(nullptr, m_core.FindDeviceMgr(CTestManager<'0'>::ms_stDESC.m_pfnDelete));
    m_core.StopS();
    EXPECT_EQ((CLog{"stop Main", "stop Line", "remove Main 0", "delete a", "delete b", "release Main"}), TakeLog());
}

TEST_F(CDcmCoreTest, RunsOnABoardThatNobodyKnows)
{
    m_board.Write("/dev/factory", "");
    m_board.Write("/dev/userport/userport0", "hardware_type=102\n");
    m_core.AttachHwComponent(new CTestBoard(101, "Main", {}));
    ASSERT_EQ(resS_OK, m_core.StartS());
    const auto spDcm = QueryCtrl<IDcmCtrl>("Dcm");
    ASSERT_NE(nullptr, spDcm);
    uint32_t uCount = 7;
    spDcm->GetNbFileSystems(uCount);
    EXPECT_EQ(0u, uCount);
    m_core.StopS();
    EXPECT_EQ((CLog{"complete Main", "stop Main"}), TakeLog());
}

TEST_F(CDcmCoreTest, StopsWithoutHavingStarted)
{
    EXPECT_EQ(resFE_INVALID_STATE, m_core.StopS());
}

} // namespace JxTech
