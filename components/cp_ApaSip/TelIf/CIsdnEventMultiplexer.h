#pragma once

#include "Basic/CMutex.h"
#include "TelIf/IIsdnEventMultiplexer.h"

#include <vector>

namespace JxTech
{

class CIsdnEventMultiplexer final : public IIsdnEventMultiplexer
{
public:
    void DtmfDetected(unsigned uEndPoint, char cDigit) override { Tell(&IIsdnMgr::DtmfDetected, uEndPoint, cDigit); }
    void DtmfTerminated(unsigned uEndPoint, char cDigit) override
    {
        Tell(&IIsdnMgr::DtmfTerminated, uEndPoint, cDigit);
    }
    void DialDtmfStringTerminated(unsigned uEndPoint) override { Tell(&IIsdnMgr::DialDtmfStringTerminated, uEndPoint); }
    void RtpReceived(unsigned uEndPoint) override { Tell(&IIsdnMgr::RtpReceived, uEndPoint); }

    void RegisterIsdnMgr(IIsdnMgr* pMgr) override;
    void UnregisterIsdnMgr(IIsdnMgr* pMgr) override;
    void UnregisterAllIsdnMgrs() override;

private:
    template <typename... TArguments>
    void Tell(void (IIsdnMgr::*pfnEvent)(TArguments...), TArguments... arguments)
    {
        const CMutexLock lock(m_mutex);
        for (size_t u = 0; u < m_vecpManagers.size(); ++u)
        {
            (m_vecpManagers[u]->*pfnEvent)(arguments...);
        }
    }

    CMutex m_mutex{CMutex::EProtocol::ePRIORITY_INHERITANCE};
    std::vector<IIsdnMgr*> m_vecpManagers;
};

} // namespace JxTech
