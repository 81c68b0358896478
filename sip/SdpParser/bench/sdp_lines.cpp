// Shows that a media line costs the same in a long body as in a short one.

#include "SdpParser/CSdpPacket.h"
#include "SdpParser/CSdpParserInitializer.h"

#include <chrono>
#include <cstdio>
#include <string>

using namespace JxTech;

namespace
{

double MeasureNsPerLine(unsigned uLines)
{
    std::string strBody = "v=0\r\n";
    for (unsigned u = 0; u < uLines; ++u)
    {
        strBody += "m=a 1 b\r\n";
    }
    auto shortest = std::chrono::nanoseconds::max();
    for (int nRun = 0; nRun < 100; ++nRun)
    {
        CSdpPacket packet;
        // Parsing moves the cursor, so each run starts with a new one.
        const char* pcCursor = strBody.c_str();
        const auto start = std::chrono::steady_clock::now();
        packet.Parse(pcCursor);
        shortest = std::min<std::chrono::nanoseconds>(shortest, std::chrono::steady_clock::now() - start);
    }
    return static_cast<double>(shortest.count()) / uLines;
}

} // namespace

int main()
{
    CSdpParserInitializer::Initialize();
    // About 1.00 means that the time grows in step with the number of lines; a quadratic cost
    // would come near 20.
    printf("A line among 600 costs %.2f times as much as one among 30.\n",
           MeasureNsPerLine(600) / MeasureNsPerLine(30));
    CSdpParserInitializer::Finalize();
}
