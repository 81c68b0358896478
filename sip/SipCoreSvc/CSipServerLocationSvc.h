#pragma once

#include "SipCore/CSipContextSvc.h"
#include "SipCoreSvc/CServerLocator.h"

#include <optional>

namespace JxTech
{

inline constexpr SEComGuid CLSID_CSipServerLocationSvc{"CSipServerLocationSvc"};

// Knows which server of a name serves the sender of a request.
class ISipFirstServer
{
public:
    // It is tried before all others, whether the DNS names it or not.
    virtual std::optional<CServerLocator::STarget> FindFirst(const CSipPacket& rRequest) const = 0;
    virtual void OnAnswered(const CSipPacket& rRequest) = 0; // By whom it was sent to.

protected:
    ~ISipFirstServer() = default;
};

// Its settings count for the requests that begin after them.
class ISipServerLocationSvc : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipServerLocationSvc"};

    enum ELocationMode : uint32_t
    {
        eSTATEFUL = 0,
        eSTATELESS = 1 // Each time a request is sent, it goes to the same server.
    };
    virtual void SetLocationMode(ELocationMode eMode) = 0;

    // Bits of ESipTransport; at first those that the stack supports.
    virtual void SetTransports(unsigned uTransports) = 0;

    // Lets a service change the targets before they are used; it calls the previous modifier, if there is one, from its
    // own. An empty one is refused.
    virtual JxResult SetTargetListModifier(CServerLocator::CTargetListModifier modifier,
                                           CServerLocator::CTargetListModifier& rPrevious) = 0;

    virtual void SetFirstServer(std::shared_ptr<ISipFirstServer> pFirstServer) = 0; // May be null.

protected:
    ~ISipServerLocationSvc() = default;
};

// Finds the servers behind a request's next hop, and sends it to one after the other until it gets through.
//
// It stands behind the service that chooses the next hop: CSipDestinationSelectionSvc.
class CSipServerLocationSvc final : public CSipContextSvc<ISipServerLocationSvc, ISipConnectionSvc>
{
public:
    static constexpr SEComGuid ms_clsid = CLSID_CSipServerLocationSvc;
    using CSipContextSvc::CSipContextSvc;

    void SetLocationMode(ELocationMode eMode) override { m_eMode = eMode; }
    void SetTransports(unsigned uTransports) override { m_uTransports = uTransports; }
    JxResult SetTargetListModifier(CServerLocator::CTargetListModifier modifier,
                                   CServerLocator::CTargetListModifier& rPrevious) override;
    void SetFirstServer(std::shared_ptr<ISipFirstServer> pFirstServer) override
    {
        m_pFirstServer = std::move(pFirstServer);
    }

    ISipReqCtxConnectionSvc* GetReqCtxConnectionSvc(const CSipPacket& rPacket, ESipDirection eDirection) override;
    void ClearConnectionSvc() override {}

private:
    ELocationMode m_eMode = eSTATEFUL;
    unsigned m_uTransports = 0;
    CServerLocator::CTargetListModifier m_modifier;
    std::shared_ptr<ISipFirstServer> m_pFirstServer;
};

} // namespace JxTech
