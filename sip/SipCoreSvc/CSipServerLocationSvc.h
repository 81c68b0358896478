#pragma once

#include "SipCore/CSipContextSvc.h"
#include "SipCoreSvc/CServerLocator.h"

namespace JxTech
{

inline constexpr SEComGuid CLSID_CSipServerLocationSvc{"CSipServerLocationSvc"};

// Knows more of the servers of a name than the DNS does. It hears what becomes of each request there.
class ISipServerChooser
{
public:
    // Puts the targets that are left into the order in which the request is to try them. False: it will know better in
    // a moment. rvecstFound: all that the DNS names, and then the order may gain targets. Empty before each further
    // try.
    virtual bool Arrange(const CSipPacket& rRequest, const std::vector<CServerLocator::STarget>& rvecstFound,
                         std::vector<CServerLocator::STarget>& rvecstTargets) = 0;
    virtual void OnAnswered(const CSipPacket& rRequest) = 0;
    // It has kept silent, or told the request to go elsewhere.
    virtual void OnFailed(const CSipPacket& rRequest, bool bSilent) = 0;

protected:
    ~ISipServerChooser() = default;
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

    virtual void SetServerChooser(std::shared_ptr<ISipServerChooser> pChooser) = 0; // May be null.

    // The requests that follow are one attempt: each goes on where the one before it has ended.
    virtual void BeginAttempt() = 0;
    // False: no other server is left, or no attempt has begun.
    virtual bool GoToNextServer() = 0;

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
    void SetServerChooser(std::shared_ptr<ISipServerChooser> pChooser) override { m_pChooser = std::move(pChooser); }
    void BeginAttempt() override { m_pTargets = std::make_shared<std::vector<CServerLocator::STarget>>(); }
    bool GoToNextServer() override;

    ISipReqCtxConnectionSvc* GetReqCtxConnectionSvc(const CSipPacket& rPacket, ESipDirection eDirection) override;
    void ClearConnectionSvc() override {}

private:
    ELocationMode m_eMode = eSTATEFUL;
    unsigned m_uTransports = 0;
    CServerLocator::CTargetListModifier m_modifier;
    std::shared_ptr<ISipServerChooser> m_pChooser;
    std::shared_ptr<std::vector<CServerLocator::STarget>> m_pTargets; // Of the attempt. Null: each request has its own.
    const std::shared_ptr<CServerLocator::STarget> m_pPeer = std::make_shared<CServerLocator::STarget>();
};

} // namespace JxTech
