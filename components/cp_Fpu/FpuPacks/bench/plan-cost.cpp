// What it costs to plan an update of layers of two modules, each of which needs both of the next layer.

#include "FpuPacks/CFpuModuleManager.h"
#include "FpuPacks/PackFiles.h"

#include <ctime>

using namespace JxTech;

namespace
{

std::string Named(const char* pszElement, const char* pszModule, int nLayer)
{
    return std::string("<") + pszElement + " name='" + pszModule + std::to_string(nLayer) + "' version='1'";
}

double PlanMs(int nLayers)
{
    CFpuModuleManager manager;
    for (int n = 0; n < nLayers; ++n)
    {
        const std::string strNeeds =
            n + 1 < nLayers ? Named("depends", "a", n + 1) + "/>" + Named("depends", "b", n + 1) + "/>" : "";
        for (const char* const pszModule : {"a", "b"})
        {
            const std::string strModule = Named("module", pszModule, n);
            ReadPack(manager, "<pack name='P' version='1'>" + strModule + "/></pack>");
            ReadManifest(manager,
                         strModule + "><option index='1'>" + strNeeds + "<install run='i'/></option></module>");
        }
    }
    const std::clock_t begin = std::clock();
    if (manager.ComputeInstallOpList() != manager.eRESOLVED || manager.GetInstallOp(2 * nLayers) == nullptr)
    {
        exit(EXIT_FAILURE);
    }
    return 1000.0 * (std::clock() - begin) / CLOCKS_PER_SEC;
}

} // namespace

int main()
{
    const double single = PlanMs(30);
    printf("Processor time for 30 layers: %.2f ms; 60 layers / 30 layers: %.1f\n", single, PlanMs(60) / single);
}
