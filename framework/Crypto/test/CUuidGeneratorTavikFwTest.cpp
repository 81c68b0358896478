/*
 * Checks the length, the characters and the uniqueness of generated identifiers. The first test
 * asks for several lengths from several hashes; the second lets four threads generate at once, in
 * two runs that each start from a new initialization, and collects everything in one set.
 */
#include "Crypto/CUuidGeneratorTavikFw.h"

#include <gtest/gtest.h>
#include <set>
#include <string>
#include <thread>
#include <vector>

namespace JxTech
{

TEST(CUuidGeneratorTavikFw, GivesAsManyCharactersAsAskedAndThereAre)
{
    // Length 0 asks for the whole digest in hex: 16 bytes of MD5 give 32 characters, 20 bytes of
    // SHA-1 give 40. Asking for 40 from MD5 stops at 32, and SHA-256 yields an empty string.
    constexpr struct
    {
        CHash::EAlgorithm eAlgorithm;
        unsigned uLength;
        unsigned uExpected;
    } astCASES[] = {
        {CHash::eHASH_MD5, 0, 32},  {CHash::eHASH_MD5, 8, 8},    {CHash::eHASH_MD5, 40, 32},
        {CHash::eHASH_SHA1, 0, 40}, {CHash::eHASH_SHA256, 0, 0},
    };
    ASSERT_EQ(InitializeCUuidGeneratorTavikFw(), resS_OK);
    for (const auto& rstCase : astCASES)
    {
        // The old text must disappear in every case, even when nothing is generated.
        CString strUuid("former");
        CUuidGeneratorTavikFw::Generate(rstCase.eAlgorithm, CString(), rstCase.uLength, strUuid);
        EXPECT_EQ(strUuid.GetSize(), rstCase.uExpected);
        EXPECT_EQ(strUuid.View().find_first_not_of("0123456789abcdef"), std::string_view::npos);
    }
}

TEST(CUuidGeneratorTavikFw, NeverRepeatsAcrossThreadsAndRuns)
{
    constexpr unsigned uTHREADS = 4;
    constexpr unsigned uEACH = 25000;

    std::set<std::string> all;
    for (unsigned uRun = 0; uRun < 2; ++uRun)
    {
        // As after a boot: the same unit, the counter at its start.
        ASSERT_EQ(InitializeCUuidGeneratorTavikFw(), resS_OK);
        CUuidGeneratorTavikFw::SetMachineId(CString("0090f8000001"));

        // Each thread fills a vector of its own, so the test itself needs no lock.
        std::vector<std::string> aGenerated[uTHREADS];
        std::vector<std::thread> threads;
        for (std::vector<std::string>& rGenerated : aGenerated)
        {
            threads.emplace_back([&rGenerated] {
                CString strUuid;
                for (unsigned u = 0; u < uEACH; ++u)
                {
                    CUuidGeneratorTavikFw::Generate(CHash::eHASH_MD5, CString(), 0, strUuid);
                    rGenerated.emplace_back(strUuid.View());
                }
            });
        }
        for (std::thread& rThread : threads)
        {
            // The vectors may be read only once their threads have ended.
            rThread.join();
        }
        for (const std::vector<std::string>& rGenerated : aGenerated)
        {
            all.insert(rGenerated.begin(), rGenerated.end());
        }
    }
    // A set drops duplicates, so a single repeat among the 2 * 4 * 25000 = 200000 identifiers
    // makes the count too small.
    EXPECT_EQ(all.size(), 2 * uTHREADS * uEACH);
}

} // namespace JxTech
