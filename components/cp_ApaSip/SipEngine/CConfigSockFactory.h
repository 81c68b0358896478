#pragma once

#include "Network/CAsyncSocketFactory.h"

namespace JxTech
{

// Gives every SIP socket the marking of signalling, and the connecting ones their time-out, for as long as it lives.
class CConfigSockFactory final : private IAsyncSocketFactoryConfigurationMgr
{
public:
    struct SOptions
    {
        bool m_bUserPriority;
        uint8_t m_uUserPriority;
        uint8_t m_uTos;
        uint8_t m_uTrafficClass;
        unsigned m_uTcpConnectTimeoutMs;
    };

    explicit CConfigSockFactory(const SOptions& rstOptions) : m_stOptions(rstOptions)
    {
        CAsyncSocketFactory::RegisterConfigurationMgr(this);
    }
    ~CConfigSockFactory() { CAsyncSocketFactory::UnregisterConfigurationMgr(this); }

private:
    JxResult EvConfigurationRequested(const char* const* ppszType, unsigned uSize, IAsyncSocket* pSocket) override;
    bool Mark(IAsyncSocket& rSocket) const;

    const SOptions m_stOptions;
};

} // namespace JxTech
