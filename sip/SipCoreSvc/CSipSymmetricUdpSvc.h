#pragma once

#include "SipCore/CSipContextSvc.h"

namespace JxTech
{

inline constexpr SEComGuid CLSID_CSipSymmetricUdpSvc{"CSipSymmetricUdpSvc"};

class ISipSymmetricUdpSvc : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipSymmetricUdpSvc"};

    // A listening socket, as ISipCoreConfig::ListenA names it. Null: the first one of the interface.
    virtual void SetListeningInfo(void* pListen) = 0;

protected:
    ~ISipSymmetricUdpSvc() = default;
};

// Sends datagrams from the port that listens, so that the peer sees the address that it sends to.
class CSipSymmetricUdpSvc final : public CSipSharedConnectionSvc<ISipSymmetricUdpSvc>
{
public:
    static constexpr SEComGuid ms_clsid = CLSID_CSipSymmetricUdpSvc;
    using CSipSharedConnectionSvc::CSipSharedConnectionSvc;

    void SetListeningInfo(void* pListen) override { m_pListen = pListen; }
    JxResult UpdatePacket(ISipRequestContext& rReqCtx, CSipPacket& rPacket) override;

private:
    void* m_pListen = nullptr;
};

} // namespace JxTech
