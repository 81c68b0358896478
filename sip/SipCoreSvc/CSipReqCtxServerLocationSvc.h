#pragma once

#include "SipCore/CoreThread.h"
#include "SipCore/ISipReqCtxConnectionSvc.h"
#include "SipCoreSvc/CSipServerLocationSvc.h"

namespace JxTech
{

// Gives a request its destination, and the next one when it fails.
class CSipReqCtxServerLocationSvc final : public CSipReqCtxConnectionSvc
{
public:
    // The first send of a request over UDP is refused above this size: the request then goes over another transport, if
    // there is one. Belongs to the core thread.
    static inline uint32_t ms_uUdpMaxSizeThreshold = 1300;
    static void SetUdpMaxSizeThreshold(uint32_t uThreshold) { ms_uUdpMaxSizeThreshold = uThreshold; }

    CSipReqCtxServerLocationSvc(bool bStateless, unsigned uTransports,
                                const CServerLocator::CTargetListModifier& rModifier,
                                std::shared_ptr<ISipServerChooser> pChooser,
                                std::shared_ptr<std::vector<CServerLocator::STarget>> pTargets,
                                std::shared_ptr<CServerLocator::STarget> pPeer)
        : m_bStateless(bStateless), m_uTransports(uTransports), m_modifier(rModifier), m_pChooser(std::move(pChooser)),
          m_pTargets(std::move(pTargets)), m_pPeer(std::move(pPeer))
    {
    }

    JxResult UpdatePacket(ISipRequestContext& rReqCtx, CSipPacket& rPacket) override;
    void OnSendSuccess(ISipRequestContext& rReqCtx, const CSipPacket& rPacket) override;
    JxResult OnSendFailure(ISipRequestContext& rReqCtx, const CSipPacket& rPacket, JxResult resReason,
                           ERetryState& reRetryState) override;
    void ReleaseRcsConnectionSvc(ISipRequestContext&) override { delete this; }

    // For the services that give packets their destination.

    // Looks up the packet's next hop and gives the targets to the function, whose result is that of the packet's
    // update: at once, or later through the request context, which keeps its parts until then.
    using CUseTargets = std::function<JxResult(CSipPacket& rPacket, CServerLocator::CTargets lststTargets)>;
    static JxResult LocateNextHop(ISipRequestContext& rReqCtx, CSipPacket& rPacket, unsigned uTransports,
                                  CUseTargets useTargets);
    static void SetTarget(CSipPacket& rPacket, const CServerLocator::STarget& rstTarget, bool bLimitSize);
    // A response goes the way that its request came.
    static JxResult KeepTarget(CSipPacket& rResponse);
    // A part takes a packet's destination away by giving it the broadcast address. This clears that.
    static void ResetBroadcastAddress(CSipPacket& rPacket);

    // Others say nothing about the server.
    static bool IsServersFailure(JxResult resReason);

private:
    static constexpr uint64_t uMOMENT_MS = 500;

    // Perhaps a moment later. Without what was found: for a further try.
    JxResult ChooseTarget(ISipRequestContext& rReqCtx, CSipPacket& rPacket,
                          const std::vector<CServerLocator::STarget>& rvecstFound);
    JxResult GoToFirstTarget(CSipPacket& rPacket);

    const bool m_bStateless;
    const unsigned m_uTransports;
    const CServerLocator::CTargetListModifier m_modifier;
    const std::shared_ptr<ISipServerChooser> m_pChooser;
    const std::shared_ptr<std::vector<CServerLocator::STarget>> m_pTargets; // Not yet tried, but for the first.
    const std::shared_ptr<CServerLocator::STarget> m_pPeer;                 // Who has spoken last in the dialog.
    std::function<void()> m_goOn;                                           // After a moment.
    CCoreTimer m_moment{[this] { std::exchange(m_goOn, {})(); }};
    bool m_bWaited = false;
    bool m_bSendFailed = false;
    bool m_bSizeLimitUsed = false;
};

} // namespace JxTech
