#include "CTestService.h"

using namespace JxTech;
using namespace JxTech::MixObject;

namespace
{

class CMixOwnerCommandTest : public CMixServiceTest
{
public:
    virtual JxResult RunAdd(const CMixValue& rArguments, void*)
    {
        m_strAdded = ToText(rArguments.GetValueVector()[0][0]);
        return resFE_FAIL;
    }

protected:
    static CMixValue MakeArguments(std::initializer_list<CMixValue> values)
    {
        CMixValue arguments;
        arguments.SetValueVector();
        arguments.GetValueVector() = CVector<CMixValue>(values);
        return arguments;
    }

    std::string m_strAdded;
};

TEST_F(CMixOwnerCommandTest, RunsAfterTheCheck)
{
    CMixOwnerCommand_Test_Clear clear;
    ASSERT_EQ(clear.Initialize(&m_service), resS_OK);
    CMixValue arguments = MakeArguments({});
    EXPECT_EQ(Manager().ExecuteCommand(TestClear, &arguments, true, false, nullptr), resS_OK);
    EXPECT_EQ(m_service.TakeLog(), (CLog{"check Clear", "run Clear", "ran Clear"}));
    EXPECT_EQ(Manager().ExecuteCommand(TestClear, &arguments, true, true, nullptr), resS_OK);
    EXPECT_EQ(m_service.TakeLog(), (CLog{"check Clear"}));
    m_service.m_answer = [](const std::string&) { return resFE_FAIL; };
    EXPECT_EQ(Manager().ExecuteCommand(TestClear, &arguments, true, false, nullptr), resFE_FAIL);
    EXPECT_EQ(m_service.TakeLog(), (CLog{"check Clear"}));

    clear.Uninitialize();
    EXPECT_EQ(Manager().ExecuteCommand(TestClear, &arguments, true, false, nullptr), resFE_MIX_NO_OWNER);

    CMixOwnerValidator service;
    ASSERT_EQ(clear.Initialize(&service), resS_OK);
    EXPECT_EQ(Manager().ExecuteCommand(TestClear, &arguments, true, false, nullptr), resFE_MIX_NOT_SUPPORTED);
    clear.Uninitialize(); // The service goes first.
}

TEST_F(CMixOwnerCommandTest, RunsAFunctionOfTheService)
{
    CMixOwnerCommand_Test_AddPtr add;
    ASSERT_EQ(add.Initialize(&m_service, *this, &CMixOwnerCommandTest::RunAdd), resS_OK);
    CMixValue arguments = MakeArguments({MakeText("net"), MakeText(""), MakeText("https"), MakeUInt32(60)});
    EXPECT_EQ(Manager().ExecuteCommand(TestAdd, &arguments, true, false, nullptr), resFE_FAIL);
    EXPECT_EQ(m_strAdded, "net");
    EXPECT_EQ(arguments.GetValueVector()[2]->GetInt32(), 200);
    EXPECT_EQ(m_service.TakeLog(), (CLog{"check Add", "ran Add"}));
}

TEST_F(CMixOwnerCommandTest, ChecksTheArguments)
{
    CMixOwnerCommand_Test_Add add;
    ASSERT_EQ(add.Initialize(&m_service), resS_OK);
    const CMixValue text = MakeText("");
    const std::pair<CMixValue, JxResult> aCASES[] = {
        {MakeArguments({text, text, MakeInt32(100), MakeArguments({MakeUInt32(1), MakeUInt32(2)})}), resS_OK},
        {MakeArguments({text, text, MakeInt32(100), MakeArguments({MakeUInt32(1), MakeUInt32(61)})}),
         resFE_MIX_VALUE_OUT_OF_RANGE},
        {MakeArguments({text, text, MakeText("Ftp"), MakeUInt32(0)}), resFE_MIX_VALUE_OUT_OF_RANGE},
        {MakeArguments({text, text, MakeInt32(100)}), resFE_INVALID_ARGUMENT},
        {text, resFE_INVALID_ARGUMENT},
    };
    for (const auto& [value, res] : aCASES)
    {
        CMixValue arguments(value);
        EXPECT_EQ(Manager().ExecuteCommand(TestAdd, &arguments, true, false, nullptr), res);
        EXPECT_EQ(m_service.TakeLog().empty(), JxFailed(res));
    }
}

} // namespace
