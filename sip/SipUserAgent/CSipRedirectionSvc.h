#pragma once

#include "SipCore/CSipManagedSvc.h"
#include "SipUserAgent/ISipRedirectionSvc.h"

#include <memory>
#include <vector>

namespace JxTech
{

// See ISipRedirectionSvc. Only requests outside of dialogs are redirected.
class CSipRedirectionSvc final : public CSipManagedSvc<CSipRedirectionSvc, ISipRedirectionSvc, ISipRedirectionMgr>
{
public:
    static constexpr SEComGuid ms_clsid = CLSID_CSipRedirectionSvc;
    // Tried or not: a peer cannot send us to new places for ever.
    static constexpr size_t ms_uMAX_CONTACTS = 32;
    using CSipManagedSvc::CSipManagedSvc;

    JxResult TryNextContact() override { return TryContact(0); }
    JxResult TryContact(unsigned uIndex) override;
    const CSipHeader* GetUntriedContacts() const override { return m_untried.InternalGetNextHeader(); }
    JxResult RemoveContact(unsigned uIndex) override;

    CReqCtxCoreSvcPtr GetReqCtxCoreSvc(const CSipPacket& rPacket, ESipDirection eDirection) override;
    JxResult UpdatePacket(ISipRequestContext& rReqCtx, CSipPacket& rPacket) override;
    void OnPacketReceived(ISipRequestContext& rReqCtx, const CSipPacket& rPacket, CSipCoreEventList& rEvents) override;
    void CallEvent(ISipRequestContext& rReqCtx, void* pOpaqueEvent, const CSipPacket& rPacket) override;
    void ClearEvent(ISipRequestContext&, void*) override {}

private:
    void AddContacts(const CSipPacket& rResponse);
    void AddContact(const CSipHeader& rContact);
    bool WasTried(const IUri& rUri) const;
    void SetTried(const IUri& rUri);

    CSipHeader m_untried{eHDR_CONTACT}; // Its next headers, the best first.
    std::vector<std::unique_ptr<IUri>> m_vecpTried;
};

} // namespace JxTech
