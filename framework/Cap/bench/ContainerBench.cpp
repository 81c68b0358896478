// What the containers cost, each beside the standard one, and that walking by index costs about twice as
// much for twice the elements.

#include "Cap/CList.h"
#include "Cap/CMap.h"
#include "Cap/CString.h"
#include "Cap/CVector.h"

#include <chrono>
#include <cstdio>
#include <map>
#include <random>
#include <string>
#include <vector>

using namespace JxTech;

namespace
{

// The loops below go through this many elements, and Compare divides by it to get the time for one
// of them.
constexpr unsigned uELEMENTS = 20000;

// The best of some runs, as other programs are about.
template <typename TBody>
double Measure(TBody body)
{
    // More nanoseconds than any run lasts (about 31 years), so the first run replaces it.
    double fBest = 1e18;
    for (unsigned uRun = 0; uRun < 9; ++uRun)
    {
        const auto start = std::chrono::steady_clock::now();
        body();
        const std::chrono::duration<double, std::nano> elapsed = std::chrono::steady_clock::now() - start;
        fBest = std::min(fBest, elapsed.count());
    }
    return fBest;
}

// Both bodies must handle uELEMENTS elements for the quotient to hold: a run of 2,000,000 ns
// prints as 100.0 ns.
template <typename TOurs, typename TStandard>
void Compare(const char* pszName, TOurs ours, TStandard standard)
{
    std::printf("%-32s %6.1f ns, standard %6.1f ns\n", pszName, Measure(ours) / uELEMENTS,
                Measure(standard) / uELEMENTS);
}

// Writes to a volatile cannot be dropped, so the lookups and walks whose results land here are
// really carried out.
volatile unsigned g_uSink;

template <typename TWalk>
void PrintGrowth(const char* pszName, TWalk walk)
{
    // The half comes first, then the whole. Steps of constant cost give a ratio near 2; starting
    // from the first element at each index would give about 4.
    const double fOnce = Measure([&] { g_uSink = walk(uELEMENTS / 2); });
    const double fTwice = Measure([&] { g_uSink = walk(uELEMENTS); });
    std::printf("%-32s x %.2f for twice the elements\n", pszName, fTwice / fOnce);
}

} // namespace

int main()
{
    // The fixed seed gives the same texts at each start of the program, which keeps results
    // comparable.
    std::mt19937 random(1);
    std::vector<std::string> texts;
    std::vector<CString> strings;
    for (unsigned u = 0; u < uELEMENTS; ++u)
    {
        texts.push_back("sip:" + std::to_string(random()) + "@example.com");
        strings.emplace_back(texts.back().c_str());
    }

    Compare(
        "append a text, not reserved",
        [&] {
            // The vector is made inside the body, so each run grows it from nothing and also pays
            // for its destruction.
            CVector<CString> vec;
            for (const CString& rstr : strings)
            {
                vec.Append(rstr);
            }
        },
        [&] {
            std::vector<CString> vec;
            for (const CString& rstr : strings)
            {
                vec.push_back(rstr);
            }
        });

    CMap<CString, unsigned> map;
    std::map<std::string, unsigned> standardMap;
    Compare(
        "fill a map of texts",
        [&] {
            // Measure repeats the body, and without this the later runs would time refused
            // duplicates. The last run leaves the map filled, which the searches and the walk
            // below depend on.
            map.EraseAll();
            for (const CString& rstr : strings)
            {
                map.Insert(rstr, 1);
            }
        },
        [&] {
            standardMap.clear();
            for (const std::string& rText : texts)
            {
                standardMap.emplace(rText, 1);
            }
        });
    Compare(
        "find a text in it",
        [&] {
            for (const CString& rstr : strings)
            {
                // Dereferenced without a check, as the same strings filled the map just before.
                g_uSink = *map.FindPtr(rstr);
            }
        },
        [&] {
            for (const std::string& rText : texts)
            {
                g_uSink = standardMap.find(rText)->second;
            }
        });

    PrintGrowth("walk a map by index", [&](unsigned uSize) {
        unsigned uSum = 0;
        for (unsigned u = 0; u < uSize; ++u)
        {
            uSum += map.FindNodeByIndex(u)->second;
        }
        return uSum;
    });
    CList<unsigned> lst;
    lst.Insert(0, uELEMENTS, nullptr);
    PrintGrowth("walk a list by index", [&](unsigned uSize) {
        unsigned uSum = 0;
        for (unsigned u = 0; u < uSize; ++u)
        {
            uSum += *lst[u];
        }
        return uSum;
    });
}
