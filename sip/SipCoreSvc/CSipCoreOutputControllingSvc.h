#pragma once

#include "SipCore/CSipContextSvc.h"
#include "SipCore/ISipRequestContext.h"

namespace JxTech
{

class ISipCoreOutputControllingMgr;

inline constexpr SEComGuid CLSID_CSipCoreOutputControllingSvc{"CSipCoreOutputControllingSvc"};

class ISipCoreOutputControllingSvc : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipCoreOutputControllingSvc"};

    virtual JxResult SetManager(ISipCoreOutputControllingMgr* pMgr) = 0; // Null is refused.
    // Gives back a packet that the manager kept; a failure stops it.
    virtual JxResult PacketAsynchronouslyUpdated(ISipRequestContext* pReqCtx, CSipPacket* pPacket, JxResult res) = 0;

protected:
    ~ISipCoreOutputControllingSvc() = default;
};

class ISipCoreOutputControllingMgr
{
public:
    // A packet is about to leave, its destination is known; the manager may change both. It sets the result, which
    // begins as a failure and then stops the packet, or the asynchronous flag: then it must give the packet back later,
    // on the core thread. pOpaque is that of the request context.
    virtual void EvPacketToSend(ISipCoreOutputControllingSvc* pSvc, void* pOpaque, ISipRequestContext* pReqCtx,
                                CSipPacket& rPacket, bool& rbAsynchronous, JxResult& rres) = 0;

protected:
    ~ISipCoreOutputControllingMgr() = default;
};

// Shows the application every packet of a context before it leaves.
class CSipCoreOutputControllingSvc final : public CSipSharedConnectionSvc<ISipCoreOutputControllingSvc>
{
public:
    static constexpr SEComGuid ms_clsid = CLSID_CSipCoreOutputControllingSvc;
    using CSipSharedConnectionSvc::CSipSharedConnectionSvc;

    JxResult SetManager(ISipCoreOutputControllingMgr* pMgr) override;
    JxResult PacketAsynchronouslyUpdated(ISipRequestContext* pReqCtx, CSipPacket* pPacket, JxResult res) override;

    void ClearConnectionSvc() override { m_pMgr = nullptr; }
    JxResult UpdatePacket(ISipRequestContext& rReqCtx, CSipPacket& rPacket) override;

private:
    ISipCoreOutputControllingMgr* m_pMgr = nullptr;
    std::vector<CEComPtr<ISipRequestContext>> m_vecWaiting; // Whose packets the manager has.
};

} // namespace JxTech
