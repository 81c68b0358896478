#pragma once

#include "SipCore/CSipContextSvc.h"

#include <optional>

namespace JxTech
{

inline constexpr SEComGuid CLSID_CSipDestinationSelectionSvc{"CSipDestinationSelectionSvc"};

// Where the packets of a context go. A change counts for the requests that begin after it.
class ISipDestinationSelectionSvc : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipDestinationSelectionSvc"};

    // Sends every request there, whatever its Route headers say.
    virtual void SetDestination(const CSipUri& rDestination) = 0;
    // The target of the context has been named by a peer, as in a transfer. What is sent in a dialog always goes there.
    virtual void SetTargetOfPeer() = 0;
    // Ties the packets to the persistent connection with this identifier; 0: to none.
    virtual void SetConnectionId(uint32_t uConnectionId) = 0;

protected:
    ~ISipDestinationSelectionSvc() = default;
};

// The first connection service of a context: says to which URI a request goes, for the service that then locates it,
// and to which address a response.
class CSipDestinationSelectionSvc final : public CSipContextSvc<ISipDestinationSelectionSvc, ISipConnectionSvc>
{
public:
    static constexpr SEComGuid ms_clsid = CLSID_CSipDestinationSelectionSvc;
    using CSipContextSvc::CSipContextSvc;

    void SetDestination(const CSipUri& rDestination) override { m_destination = rDestination; }
    void SetTargetOfPeer() override { m_bTargetOfPeer = true; }
    void SetConnectionId(uint32_t uConnectionId) override { m_uConnectionId = uConnectionId; }

    ISipReqCtxConnectionSvc* GetReqCtxConnectionSvc(const CSipPacket& rPacket, ESipDirection eDirection) override;
    void ClearConnectionSvc() override {}

private:
    std::optional<CSipUri> m_destination;
    bool m_bTargetOfPeer = false;
    uint32_t m_uConnectionId = 0;
};

// Its part in one request.
class CSipReqCtxDestinationSelectionSvc final : public CSipReqCtxConnectionSvc
{
public:
    // A response over UDP goes where its top Via says. Other packets keep their peer address.
    static void SetPacketPeerAddress(CSipPacket& rPacket);

    CSipReqCtxDestinationSelectionSvc(const std::optional<CSipUri>& rDestination, bool bTargetOfPeer,
                                      uint32_t uConnectionId)
        : m_destination(rDestination), m_bTargetOfPeer(bTargetOfPeer), m_uConnectionId(uConnectionId)
    {
    }

    JxResult UpdatePacket(ISipRequestContext& rReqCtx, CSipPacket& rPacket) override;
    JxResult OnSendFailure(ISipRequestContext& rReqCtx, const CSipPacket& rPacket, JxResult resReason,
                           ERetryState& reRetryState) override;
    void ReleaseRcsConnectionSvc(ISipRequestContext&) override { delete this; }

private:
    CSipUri RouteRequest(CSipPacket& rRequest) const;

    const std::optional<CSipUri> m_destination;
    const bool m_bTargetOfPeer;
    const uint32_t m_uConnectionId;
    bool m_bSendFailed = false;
};

} // namespace JxTech
