// What it costs to read an image, and one of twice the size. For exact counts, run it with a number of services under
// "valgrind --tool=callgrind --toggle-collect='*ParseImage*'".

#include "ConfImages/ConfigImage.h"

#include <sys/resource.h>

using namespace JxTech;

namespace
{

CBlob MakeImage(int nServices)
{
    SRestoreData stPart{"CP_Some", 1, {}, {{"Host", "a.pem", CBlob(std::string(2000, 'x').data(), 2000)}}};
    stPart.m_blobConfig.Append("<JX_Config_File>");
    for (int n = 0; n < 200; ++n)
    {
        stPart.m_blobConfig.Append("<Object Name=\"Setting\" Value=\"a value\"/>\n");
    }
    stPart.m_blobConfig.Append("</JX_Config_File>");

    CBlob blobImage;
    BeginImage(blobImage, "<!-- -->", true);
    for (int n = 0; n < nServices; ++n)
    {
        AppendImagePart(blobImage, ("Service" + std::to_string(n)).c_str(), stPart);
    }
    EndImage(blobImage);
    return blobImage;
}

rusage GetUsage()
{
    rusage stUsage;
    getrusage(RUSAGE_SELF, &stUsage);
    return stUsage;
}

// In seconds outside the kernel, whose price for fresh pages varies widely.
double Read(const CBlob& rblobImage)
{
    SConfigImage stImage;
    const timeval stBegin = GetUsage().ru_utime;
    if (!ParseImage(rblobImage.View(), stImage))
    {
        exit(EXIT_FAILURE);
    }
    const timeval stEnd = GetUsage().ru_utime;
    return (stEnd.tv_sec - stBegin.tv_sec) + (stEnd.tv_usec - stBegin.tv_usec) / 1e6;
}

} // namespace

int main(int nArguments, char** apszArguments)
{
    if (nArguments > 1)
    {
        Read(MakeImage(atoi(apszArguments[1])));
        return 0;
    }
    constexpr int nSERVICES = 250;
    const long nBeforeKb = GetUsage().ru_maxrss;
    const CBlob blobDouble = MakeImage(2 * nSERVICES);
    Read(blobDouble);
    printf("Memory with the text / text: %.2f\n", 1024.0 * (GetUsage().ru_maxrss - nBeforeKb) / blobDouble.GetSize());

    const CBlob blobSingle = MakeImage(nSERVICES);
    const auto cost = [](const CBlob& rblob) {
        double sum = 0;
        for (int n = 0; n < 20; ++n)
        {
            sum += Read(rblob);
        }
        return sum;
    };
    printf("Processor time, twice the image / once: %.2f\n", cost(blobDouble) / cost(blobSingle));
}
