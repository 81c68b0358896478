#pragma once

#include "Cap/CVector.h"
#include "ECom/CEComPtr.h"
#include "Network/IAsyncSocket.h"

namespace JxTech
{

// A socket is described by texts from its top layer down to its transport, which names the mode:
// {"SIP", "UDP"}, {"SIP", "TLS, m=client", "TCP, m=client"}.
inline constexpr char gs_szUDP[] = "UDP";
inline constexpr char gs_szTCP[] = "TCP";
inline constexpr char gs_szTLS[] = "TLS";
inline constexpr char gs_szOPTION_CLIENT[] = "m=client";
inline constexpr char gs_szOPTION_SERVER[] = "m=server";
inline constexpr char gs_szOPTION_ACCEPTED[] = "m=accepted";

// Makes sockets of kinds that the factory does not know.
class IAsyncSocketFactoryCreationMgr
{
public:
    // resS_TRUE: made, and activated on the thread. resS_FALSE: not its business. Anything else is a failure.
    virtual JxResult EvCreationRequested(IEComUnknown* pServicingThread, const char* const* ppszType, unsigned uSize,
                                         IAsyncSocket** ppSocket) = 0;

protected:
    ~IAsyncSocketFactoryCreationMgr() = default;
};

// Configures the sockets of the factory when they are about to be bound.
class IAsyncSocketFactoryConfigurationMgr
{
public:
    // resS_TRUE: done. resS_FALSE: not its business. Anything else makes the bind fail.
    virtual JxResult EvConfigurationRequested(const char* const* ppszType, unsigned uSize, IAsyncSocket* pSocket) = 0;

protected:
    ~IAsyncSocketFactoryConfigurationMgr() = default;
};

// Makes every asynchronous socket of the system, and knows those that are alive. Any thread may call it.
//
// Managers may call the factory from their callback, but not register or unregister there.
class CAsyncSocketFactory
{
public:
    CAsyncSocketFactory() = delete;

    static JxResult CreateAsyncSocket(IEComUnknown* pServicingThread, const char* const* ppszType, unsigned uSize,
                                      IAsyncSocket** ppSocket);

    // The last registered is asked first.
    static void RegisterCreationMgr(IAsyncSocketFactoryCreationMgr* pMgr);
    static void UnregisterCreationMgr(IAsyncSocketFactoryCreationMgr* pMgr);
    // All are asked, in the order of their registration.
    static void RegisterConfigurationMgr(IAsyncSocketFactoryConfigurationMgr* pMgr);
    static void UnregisterConfigurationMgr(IAsyncSocketFactoryConfigurationMgr* pMgr);

    static CVector<CEComPtr<IAsyncSocket>> GetSocketList();

    // For the sockets themselves.
    static bool IsAsyncSocketInList(IAsyncSocket* pSocket);
    static JxResult CallConfigurationMgr(IAsyncSocket* pSocket);
    static JxResult RemoveSocketFromFactoryList(IAsyncSocket* pSocket); // resS_FALSE: it was not there.

private:
    static JxResult AskCreationMgrs(IEComUnknown* pServicingThread, const char* const* ppszType, unsigned uSize,
                                    IAsyncSocket** ppSocket);
};

JxResult InitializeAsyncSocketFactory();
void FinalizeAsyncSocketFactory();

} // namespace JxTech
