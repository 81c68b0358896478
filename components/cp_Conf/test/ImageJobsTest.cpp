#include "Services/IAaaCtrl.h"
#include "cp_Conf/test/CConfServiceTest.h"

namespace JxTech
{

TEST_F(CConfServiceTest, ARestoreThatCannotLockRestartsNothingAndLeavesNoLock)
{
    m_board.Write("/vorn/persistent/Users/admin/usr/image.xml", "<ConfigImage/>");
    QueryCtrl<IAaaCtrl>("Aaa")->SetUserPasswordS("other", "x");
    ASSERT_TRUE(Eventually([&] { return Execute(Object("Cert", "LockConfig"), {}, "other") == "CsbOkExecuted"; }));
    Execute(Object("Conf", "RestoreImage"),
            R"(FileName=image.xml Location="" TransferProtocol=File TransferUsername="" TransferPassword="")");
    EXPECT_TRUE(Eventually([&] { return Get(Object("Conf", "ImageRestoreStatus")) == "ApplyFailed"; }));

    EXPECT_TRUE(Eventually([&] { return Execute(Object("Aaa", "LockConfig"), {}, "other") == "CsbOkExecuted"; }));
    EXPECT_EQ(RunJob("Conf.ImageLocation=after", "other"), eSCRIPTS_SUCCESS);
}

} // namespace JxTech
