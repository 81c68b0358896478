#pragma once

#include "Basic/JxTrace.h"
#include "Mix/SMixMibDescription.h"

namespace JxTech
{

inline SJxTraceNode g_stMix;
inline SJxTraceNode g_stMixPersistenceManager;
inline SJxTraceNode g_stMixMix;
inline SJxTraceNode g_stMixMixCMixManager;
inline SJxTraceNode g_stMixMixCMixMibInformation;
inline SJxTraceNode g_stMixPersistenceManagerCPersistenceManager;

// Brings the configuration model up and down, with the framework below it.
//
// The calls are counted: the first Initialize and the last Finalize act. Both belong to the main thread, while no
// other threads use the model.
class CMixInitializer
{
public:
    // The objects that the system has. A failure leaves nothing up.
    static JxResult Initialize(const SMixMibDescription& rstDescription);
    static void Finalize();

private:
    static inline unsigned ms_uInitializationCount = 0;
};

} // namespace JxTech
