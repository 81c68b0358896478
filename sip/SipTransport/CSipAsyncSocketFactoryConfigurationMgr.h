#pragma once

#include "Network/CAsyncSocketFactory.h"

namespace JxTech
{

// Tunes the stream sockets of the SIP stack when the socket factory makes them.
class CSipAsyncSocketFactoryConfigurationMgr : public IAsyncSocketFactoryConfigurationMgr
{
public:
    JxResult EvConfigurationRequested(const char* const* ppszType, unsigned uSize, IAsyncSocket* pSocket) override;
};

JxResult InitializeCSipAsyncSocketFactoryConfigurationMgr();
void FinalizeCSipAsyncSocketFactoryConfigurationMgr();

} // namespace JxTech
