// Counts what 30 keys cost the heap, against the ten default rules with direct IP dialling on. Compiling a digit map
// allocates, so it would show here: all that may is the text that grows.
#include "CommandDigitsInterface/CCommandDigitsParser.h"
#include "EpServ/CEpServService.h"
#include "ServiceBed/CEnginelessTelIf.h"
#include "ServiceBed/CServiceBed.h"
#include "Startup/CFrameworkInitializer.h"

namespace
{

thread_local unsigned t_uAllocations = 0;

} // namespace

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
extern "C" void* __libc_malloc(size_t uSize);
extern "C" void* malloc(size_t uSize)
{
    ++t_uAllocations;
    return __libc_malloc(uSize);
}
extern "C" void* __libc_realloc(void* pBlock, size_t uSize);
extern "C" void* realloc(void* pBlock, size_t uSize)
{
    ++t_uAllocations;
    return __libc_realloc(pBlock, uSize);
}
#endif

int main()
{
    using namespace JxTech;
    CFrameworkInitializer::Initialize();

    CServiceBed bed;
    CEpServService* pEpServ = nullptr;
    bed.AddLine("Port1", "fxs");
    bed.Start("EpServ", [&](CServiceBed::CComponent& rComponent) {
        rComponent.m_pTelIfService = rComponent.Create<CEnginelessTelIf>();
        pEpServ = rComponent.Create<CEpServService>();
    });
    bed.Script("EpServ.DefaultCallAllowDirectIp=Enable");

    CCommandDigitsParser parser;
    parser.Reset({"Port1", CCallInterfaceId::nINT_TYPE_FXS}, CCommandDigitsParser::eMODE_NORMAL,
                 pEpServ->GetCallServicesProvision());
    t_uAllocations = 0;
    for (int nKey = 0; nKey < 30; ++nKey)
    {
        parser.AddDigit('5');
    }
    printf("30 keys: %u allocations\n", t_uAllocations);

    t_uAllocations = 0;
    CDigitMap().Set("x.T");
    printf("One digit map: %u allocations\n", t_uAllocations);
}
