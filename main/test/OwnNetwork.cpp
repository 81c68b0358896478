#include "platform/testing/COwnNetwork.h"

#include <gtest/gtest.h>

#include <optional>

namespace JxTech
{

namespace
{

// A gateway deletes every address that it finds and sets the host name, so each test has surroundings of its own.
// Where the machine refuses them, an ordinary user can do no harm, and for root the gateway does not start.
class COwnNetworkForEachTest : public testing::EmptyTestEventListener
{
    void OnTestStart(const testing::TestInfo& rTest) override
    {
        if (rTest.test_suite_name() != std::string_view("Script")) // vorn_script sees to that itself.
        {
            m_network.emplace();
        }
    }
    void OnTestEnd(const testing::TestInfo&) override { m_network.reset(); }

    std::optional<COwnNetwork> m_network;
};

const bool ms_bListening = (testing::UnitTest::GetInstance()->listeners().Append(new COwnNetworkForEachTest), true);

} // namespace

} // namespace JxTech
