// What a script of 10,000 assignments costs, beside the same changes asked of the service directly.

#include "cp_Conf/test/CConfServiceTest.h"

#include <ctime>
#include <sys/resource.h>

namespace JxTech
{

TEST_F(CConfServiceTest, ScriptCost)
{
    constexpr int nLINES = 10000;
    constexpr int nROUNDS = 3;
    const auto peakKb = [] {
        rusage stUsage;
        getrusage(RUSAGE_SELF, &stUsage);
        return stUsage.ru_maxrss;
    };
    const auto leastOf = [](const std::function<void()>& work) {
        std::clock_t least = std::numeric_limits<std::clock_t>::max();
        for (int n = 0; n < nROUNDS; ++n)
        {
            const std::clock_t begin = std::clock();
            work();
            least = std::min(least, std::clock() - begin);
        }
        return static_cast<double>(least);
    };
    Set(Object("Conf", "ScriptsAllowRepeatedExecution"), "Enable");
    std::string strScript;
    for (int n = 0; n < nLINES; ++n)
    {
        strScript += "Aaa.RadiusServersTimeoutS=" + std::to_string(1 + n % 5) + '\n';
    }

    const double direct = leastOf([] {
        for (int n = 0; n < nLINES; ++n)
        {
            Set(Object("Aaa", "RadiusServersTimeoutS"), std::to_string(1 + n % 5));
        }
    });
    const long nBeforeKb = peakKb();
    const double script = leastOf([&] { EXPECT_EQ(RunJob(strScript), eSCRIPTS_SUCCESS); });
    printf("Processor time, script / direct: %.2f\nThe peak of memory grew by %ld kB, for a text of %zu kB.\n",
           script / direct, peakKb() - nBeforeKb, strScript.size() / 1024);
}

} // namespace JxTech

int main()
{
    testing::InitGoogleTest();
    return RUN_ALL_TESTS();
}
