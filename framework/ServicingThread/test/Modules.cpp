#include "Cap/CMarshaler.h"
#include "ECom/ECom.h"
#include "Kernel/CThread.h"
#include "ServicingThread/CServicingThread.h"

#include <gtest/gtest.h>

namespace JxTech
{

// What servicing threads stand on, for all tests of the program.
class CModules : public testing::Environment
{
    void SetUp() override
    {
        InitializeCThread();
        InitializeECom();
        InitializeCMarshaler();
        InitializeCServicingThread();
    }
    void TearDown() override
    {
        FinalizeCServicingThread();
        FinalizeCThread();
        FinalizeCMarshaler();
        FinalizeECom();
    }
};

static testing::Environment* const ms_pModules = testing::AddGlobalTestEnvironment(new CModules);

} // namespace JxTech
