#include "FpuPacks/CFpuModuleManager.h"

#include "FpuPacks/PackFiles.h"

#include <gtest/gtest.h>

namespace JxTech
{

namespace
{

struct SModule
{
    std::string m_strName, m_strVersion;
    std::string m_strUse = "required";
    std::string m_strOption = R"(<install run="any"/>)";
};
using CFirmware = std::vector<SModule>;

void Offer(CFpuModuleManager& rManager, const CFirmware& rFirmware, const std::string& rstrInstalled = {})
{
    for (const SModule& rst : rFirmware)
    {
        const std::string strStart =
            "<module name='" + rst.m_strName + "' version='" + rst.m_strVersion + "' use='" + rst.m_strUse + "'";
        ASSERT_NE(nullptr, ReadPack(rManager, "<pack name='P' version='1'>" + strStart + "/></pack>"));
        ASSERT_NE(nullptr,
                  ReadManifest(rManager, strStart + "><option index='1'>" + rst.m_strOption + "</option></module>"));
    }
    ASSERT_TRUE(rManager.SetInstallableModuleOptionList(rstrInstalled));
}

std::string Plan(const CFirmware& rOld, const CFirmware& rNew)
{
    CFpuModuleManager before, manager;
    Offer(before, rOld);
    Offer(manager, rNew, before.GetInstallableModuleOptionList(true));
    std::string str = manager.ComputeInstallOpList() == manager.eRESOLVED ? "" : "refused";
    for (size_t u = 0; const CInstallOp* const pOp = manager.GetInstallOp(u); ++u)
    {
        str += pOp->GetOpTypeStr() + (' ' + pOp->m_pOption->GetName()) + pOp->m_pOption->GetVersion() + "; ";
    }
    return str;
}

std::string InstallNeeding(const std::string& rstrTool)
{
    return "<install op='install' run='i'><depends name='" + rstrTool + "' version='1'/></install>";
}

} // namespace

TEST(CFpuModuleManager, OrdersTheOperations)
{
    const SModule stTool{"t", "1", "optional"};
    const struct
    {
        CFirmware m_old, m_new;
        const char* m_pszPlan;
    } astCASES[] = {
        {{}, {{"m", "1"}, stTool}, "default-config m1; install m1; start m1; "},
        {{{"m", "1"}}, {{"m", "1"}}, ""},
        {{{"m", "1"}}, {}, "uninstall m1; purge-config m1; "},
        {{{"m", "1.9"}}, {{"m", "1.10"}}, "uninstall m1.9; convert-config m1.10; install m1.10; start m1.10; "},
        {{{"m", "2"}}, {{"m", "1"}}, "uninstall m2; convert-config m2; install m1; start m1; "},
        {{{"Fpu", "1"}}, {{"Fpu", "2"}, {"m", "1"}}, "convert-config Fpu2; install Fpu2; post-install Fpu2; "},
        {{}, {{"m", "1", "required", InstallNeeding("t")}, stTool}, "install t1; install m1; uninstall t1; "},
        {{}, {{"m", "1", "required", InstallNeeding("t")}}, "refused"},
        {{}, {{"m", "1", "required", InstallNeeding("t")}, {"t", "1", "optional", InstallNeeding("m")}}, "refused"},
    };
    for (const auto& rst : astCASES)
    {
        EXPECT_EQ(rst.m_pszPlan, Plan(rst.m_old, rst.m_new));
    }
}

TEST(CFpuModuleManager, VisitsEachModuleOfManyLayersOnce)
{
    CFirmware firmware;
    constexpr int nLAYERS = 60;
    for (int n = 0; n < nLAYERS; ++n)
    {
        const std::string strNext = "' version='" + std::to_string(n + 1) + "'/>";
        const std::string strNeeds = n + 1 < nLAYERS ? "<depends name='a" + strNext + "<depends name='b" + strNext : "";
        firmware.push_back({"a", std::to_string(n), n == 0 ? "required" : "optional", strNeeds});
        firmware.push_back({"b", std::to_string(n), "optional", strNeeds});
    }
    CFpuModuleManager manager;
    Offer(manager, firmware);
    EXPECT_EQ(2 * nLAYERS - 2, std::ranges::count(manager.GetInstallableModuleOptionList(true), '\f'));
    EXPECT_EQ("", Plan(firmware, firmware));
}

TEST(CFpuModuleManager, RefusesADamagedListAndPacksThatDisagree)
{
    CFpuModuleManager manager;
    EXPECT_FALSE(manager.SetInstallableModuleOptionList("<module name='m' version='1'><option ind"));

    manager.SetHwModules({{"Board", "7"}});
    ReadPack(manager, "<pack name='B' version='1'><hardware name='Board' flavor='7' BankingType='VornSingle'/></pack>");
    ReadPack(manager, "<pack name='A' version='2'><hardware name='Board' flavor='7' BankingType='VornDouble'/></pack>");
    CString strOffender;
    EXPECT_FALSE(manager.ComputeRequestedPartitionType(eBT_VORN_DOUBLE, eET_FLASH_EXEC, strOffender));
    EXPECT_STREQ("B", strOffender.CStr());
}

} // namespace JxTech
