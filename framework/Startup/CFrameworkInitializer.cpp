/*
 * Brings the framework's modules and its trace nodes up and down as a whole, driven by two
 * constant tables. The first Initialize hands the module table to InitializeModules and then hangs
 * the trace nodes into their tree; the last Finalize goes the opposite way, nodes first and
 * modules after. The calls in between only move ms_uInitializationCount, which has no lock. The
 * order of the rows in both tables matters: a module may need those above it, and a trace node
 * needs its parent.
 */
#include "Startup/CFrameworkInitializer.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Basic/JxAssert.h"
#include "Basic/JxEventNotifier.h"
#include "Basic/JxFault.h"
#include "Cap/CMarshaler.h"
#include "Crypto/CCrypto.h"
#include "Crypto/CSecurePrng.h"
#include "Crypto/CUuidGeneratorTavikFw.h"
#include "ECom/ECom.h"
#include "Kernel/CThread.h"
#include "Kernel/CTimer.h"
#include "Network/CAsyncSocketFactory.h"
#include "Network/CAsyncTcpServerSocket.h"
#include "Network/CAsyncTcpSocket.h"
#include "Network/CAsyncUdpSocket.h"
#include "Network/CTcpSocketOptions.h"
#include "Network/JxTraceNetwork.h"
#include "Resolver/CAsyncResolver.h"
#include "ServicingThread/CServicingThread.h"
#include "Startup/SFrameworkModule.h"
#include "Time/CTime.h"
#include "Tls/CAsyncTlsServerSocket.h"
#include "Tls/CAsyncTlsSocket.h"
#include "Tls/CAsyncTlsSocketFactoryCreationMgr.h"
#include "Tls/CTls.h"
#include "Xml/CXmlDocument.h"
#include "Xml/CXmlGenericWriter.h"

#include <ranges>

namespace JxTech
{

namespace
{

// Makes a row out of a module's Initialize and Finalize functions, whose names are pasted together
// from the argument. The lambdas capture nothing, so they turn into plain function pointers and
// the table can be constexpr. m_bEndsFirst keeps its default, false.
#define MODULE(name)                                                                                                   \
    {                                                                                                                  \
        [] { return Initialize##name(); }, [] { Finalize##name(); }                                                    \
    }
// The last value sets m_bEndsFirst: FinalizeModules calls such a module in its first pass, before
// the ordinary ones.
#define MODULE_THAT_ENDS_FIRST(name)                                                                                   \
    {                                                                                                                  \
        [] { return Initialize##name(); }, [] { Finalize##name(); }, true                                              \
    }
// Nothing is undone at the end, neither in Finalize nor when a later module fails. The next first
// Initialize still calls the module's Initialize again, so that function must bear being called
// repeatedly without a Finalize in between.
#define MODULE_THAT_STAYS(name)                                                                                        \
    {                                                                                                                  \
        [] { return Initialize##name(); }, [] {}                                                                       \
    }

// A module that calls another while it comes up or goes down stands behind it.
constexpr SFrameworkModule ms_astMODULES[] = {
    MODULE(JxAssert),
    MODULE(JxEventNotifier),
    MODULE_THAT_ENDS_FIRST(CThread),
    MODULE_THAT_STAYS(JxTrace),
    MODULE_THAT_STAYS(JxTraceKernel),
    MODULE_THAT_STAYS(CTime),
    MODULE_THAT_STAYS(JxTraceTime),
    MODULE(ECom),
    MODULE_THAT_ENDS_FIRST(CServicingThread),
    MODULE(AsyncSocketFactory),
    MODULE(CAsyncTcpServerSocket),
    MODULE(CAsyncTcpSocket),
    MODULE(CAsyncUdpSocket),
    MODULE(CTcpSocketOptions),
    MODULE(CMarshaler),
    MODULE_THAT_STAYS(JxTraceNetwork),
    MODULE(JxFault),
    MODULE_THAT_STAYS(CTls),
    MODULE_THAT_STAYS(CUuidGeneratorTavikFw),
    MODULE_THAT_STAYS(CCrypto),
    MODULE_THAT_STAYS(CSecurePrng),
    MODULE(CAsyncTlsSocket),
    MODULE(CAsyncTlsServerSocket),
    MODULE(CAsyncTlsSocketFactoryCreationMgr),
    MODULE(CXmlGenericWriter),
    MODULE(CXmlDocument),
    MODULE_THAT_ENDS_FIRST(CAsyncResolver),
};

// One edge of the trace tree: the node, the parent it hangs under and its name there. The names
// along the way make up a path such as "/Framework/Network/CUdpSocket".
struct STracePlace
{
    SJxTraceNode* m_pstParent;
    SJxTraceNode* m_pstNode;
    const char* m_pszName;
};

// A parent stands above its children, for the rows are registered from the top down and
// unregistered from the bottom up. A new node therefore goes below the row that registers its
// parent.
constexpr STracePlace ms_astTRACE_NODES[] = {
    {&g_stTraceRoot, &g_stAssert, "Assert"},
    {&g_stTraceRoot, &g_stFramework, "Framework"},

    {&g_stFramework, &g_stFrameworkBasic, "Basic"},
    {&g_stFramework, &g_stFrameworkCap, "Cap"},
    {&g_stFramework, &g_stFrameworkCrypto, "Crypto"},
    {&g_stFrameworkCrypto, &g_stFrameworkCryptoMocanaSs, "MocanaSs"},
    {&g_stFramework, &g_stFrameworkECom, "ECom"},
    {&g_stFrameworkECom, &g_stFrameworkEComCEComUnknown, "CEComUnknown"},
    {&g_stFramework, &g_stFrameworkKerberos, "Kerberos"},

    {&g_stFramework, &g_stFrameworkKernel, "Kernel"},
    {&g_stFrameworkKernel, &g_stFrameworkKernelCAliveObj, "CAliveObj"},
    {&g_stFrameworkKernel, &g_stFrameworkKernelCFile, "CFile"},
    {&g_stFrameworkKernel, &g_stFrameworkKernelCThread, "CThread"},

    {&g_stFramework, &g_stFrameworkNetwork, "Network"},
    {&g_stFrameworkNetwork, &g_stFrameworkNetworkCAsyncSocketFactory, "CAsyncSocketFactory"},
    {&g_stFrameworkNetwork, &g_stFrameworkNetworkCAsyncTcpServerSocket, "CAsyncTcpServerSocket"},
    {&g_stFrameworkNetwork, &g_stFrameworkNetworkCAsyncTcpSocket, "CAsyncTcpSocket"},
    {&g_stFrameworkNetwork, &g_stFrameworkNetworkCAsyncUdpSocket, "CAsyncUdpSocket"},
    {&g_stFrameworkNetwork, &g_stFrameworkNetworkCPollRequestStatus, "CPollRequestStatus"},
    {&g_stFrameworkNetwork, &g_stFrameworkNetworkCPollRequestStatus2, "CPollRequestStatus"},
    {&g_stFrameworkNetwork, &g_stFrameworkNetworkCPollSocket, "CPollSocket"},
    {&g_stFrameworkNetwork, &g_stFrameworkNetworkCPollSocketPoll, "CPollSocketPoll"},
    {&g_stFrameworkNetwork, &g_stFrameworkNetworkCTcpServerSocket, "CTcpServerSocket"},
    {&g_stFrameworkNetwork, &g_stFrameworkNetworkCTcpSocket, "CTcpSocket"},
    {&g_stFrameworkNetworkCTcpSocket, &g_stFrameworkNetworkCTcpSocketSendRecv, "SendRecv"},
    {&g_stFrameworkNetwork, &g_stFrameworkNetworkCUdpSocket, "CUdpSocket"},
    {&g_stFrameworkNetwork, &g_stFrameworkNetworkSocketErrors, "SocketErrors"},

    {&g_stFramework, &g_stFrameworkPki, "Pki"},
    {&g_stFramework, &g_stFrameworkRegExp, "RegExp"},
    {&g_stFramework, &g_stFrameworkResolver, "Resolver"},

    {&g_stFramework, &g_stFrameworkServicingThread, "ServicingThread"},
    {&g_stFrameworkServicingThread, &g_stFrameworkServicingThreadCEventDriven, "CEventDriven"},
    {&g_stFrameworkServicingThread, &g_stFrameworkServicingThreadCServicingThread, "CServicingThread"},
    {&g_stFrameworkServicingThreadCServicingThread, &g_stFrameworkServicingThreadCServicingThreadActivate, "Activate"},
    {&g_stFrameworkServicingThreadCServicingThread, &g_stFrameworkServicingThreadCServicingThreadMessageService,
     "MessageService"},
    {&g_stFrameworkServicingThreadCServicingThread, &g_stFrameworkServicingThreadCServicingThreadSocketService,
     "SocketService"},
    {&g_stFrameworkServicingThreadCServicingThread, &g_stFrameworkServicingThreadCServicingThreadTimerService,
     "TimerService"},
    {&g_stFrameworkServicingThread, &g_stFrameworkServicingThreadWatchdogService, "WatchdogService"},
    {&g_stFrameworkServicingThread, &g_stFrameworkServicingThreadCWatchdogMonitor, "CWatchdogMonitor"},

    {&g_stFramework, &g_stFrameworkTime, "Time"},

    {&g_stFramework, &g_stFrameworkTls, "Tls"},
    {&g_stFrameworkTls, &g_stFrameworkTlsCAsyncTlsServerSocketBase, "CAsyncTlsServerSocketBase"},
    {&g_stFrameworkTls, &g_stFrameworkTlsCAsyncTlsServerSocket, "CAsyncTlsServerSocket"},
    {&g_stFrameworkTls, &g_stFrameworkTlsCAsyncTlsSocket, "CAsyncTlsSocket"},
    {&g_stFrameworkTls, &g_stFrameworkTlsCAsyncTlsSocketBase, "CAsyncTlsSocketBase"},
    {&g_stFrameworkTls, &g_stFrameworkTlsCTlsSocketFactoryCreationMgr, "CTlsSocketFactoryCreationMgr"},
    {&g_stFrameworkTls, &g_stFrameworkTlsCTlsContext, "CTlsContext"},
    {&g_stFrameworkTls, &g_stFrameworkTlsCTlsSession, "CTlsSession"},
    {&g_stFrameworkTls, &g_stFrameworkTlsCTlsSessionOpenSsl, "CTlsSessionOpenSsl"},
    {&g_stFrameworkTls, &g_stFrameworkTlsCTlsSessionMocanaSs, "CTlsSessionMocanaSs"},

    {&g_stFramework, &g_stFrameworkXml, "Xml"},
    {&g_stFrameworkXml, &g_stFrameworkXmlParserExpat, "ParserExpat"},
    {&g_stFrameworkXmlParserExpat, &g_stFrameworkXmlParserExpatEcom, "Ecom"},
    {&g_stFrameworkXml, &g_stFrameworkXmlGenericWriter, "GenericWriter"},
    {&g_stFrameworkXmlGenericWriter, &g_stFrameworkXmlGenericWriterEcom, "Ecom"},
    {&g_stFrameworkXml, &g_stFrameworkXmlDocument, "Document"},
    {&g_stFrameworkXmlDocument, &g_stFrameworkXmlDocumentEcom, "Ecom"},
    {&g_stFrameworkXml, &g_stFrameworkXmlElement, "Element"},
};

} // namespace

JxResult CFrameworkInitializer::Initialize()
{
    if (ms_uInitializationCount == 0)
    {
        // On failure the modules are already down again and the count is still 0. The caller then
        // owes no Finalize, and the next Initialize starts from the beginning. A warning does not
        // count as a failure.
        const JxResult res = InitializeModules(ms_astMODULES);
        if (JxFailed(res))
        {
            return res;
        }
        // The nodes come after the modules because the tracing itself is one of them.
        for (const STracePlace& rstPlace : ms_astTRACE_NODES)
        {
            JxTraceRegisterNode(rstPlace.m_pstParent, rstPlace.m_pstNode, rstPlace.m_pszName);
        }
    }
    // Later calls come straight here: three calls to Initialize make 3, and only the third
    // Finalize takes anything down.
    ++ms_uInitializationCount;
    return resS_OK;
}

void CFrameworkInitializer::Finalize()
{
    // The order of the two conditions matters: with a count of 0 the assertion fails and the
    // decrement is skipped, which would otherwise wrap the unsigned count to its maximum and keep
    // the next Initialize from doing anything. A surplus Finalize thus changes nothing.
    if (!JX_ASSERT(ms_uInitializationCount != 0) || --ms_uInitializationCount != 0)
    {
        return;
    }
    // Backwards, so that a node leaves the tree before its parent does, and while the modules are
    // still up.
    for (const STracePlace& rstPlace : ms_astTRACE_NODES | std::views::reverse)
    {
        JxTraceUnregisterNode(rstPlace.m_pstParent, rstPlace.m_pstNode);
    }
    // With this table CAsyncResolver, CServicingThread and CThread end first, in that order. The
    // others follow from the bottom up, so JxAssert, the first to come up, is the last to go.
    FinalizeModules(ms_astMODULES);
}

} // namespace JxTech
