#pragma once

#include "Network/CAsyncSocketFactory.h"

namespace JxTech
{

// Makes the TLS sockets of the factory: those described by a "TLS" text with its mode above a "TCP" text.
class CAsyncTlsSocketFactoryCreationMgr final : public IAsyncSocketFactoryCreationMgr
{
public:
    JxResult EvCreationRequested(IEComUnknown* pServicingThread, const char* const* ppszType, unsigned uSize,
                                 IAsyncSocket** ppSocket) override;
};

JxResult InitializeCAsyncTlsSocketFactoryCreationMgr();
void FinalizeCAsyncTlsSocketFactoryCreationMgr();

} // namespace JxTech
