/*
 * Declares a service that holds one dialog for its context. Setters prepare the identity before
 * the first request, the Establish family and TerminateUsage count who uses the dialog, and the
 * packet methods read both. The state is not stored but follows from the usage count and one flag.
 * Each side keeps its tag inside its parameter list, so the tag and the list cannot be changed
 * independently. The object acts towards the context as a core service and towards the matcher
 * list as an ISipDialogMatcher.
 */
#pragma once

#include "SipCore/CSipContextSvc.h"
#include "SipCore/CSipDialogMatcherList.h"
#include "SipUserAgent/ISipUserAgentSvc.h"

namespace JxTech
{

// See ISipUserAgentSvc. While there is a dialog it stands in the application's dialog matcher list, and hands the
// packets of the dialog to its context.
class CSipUserAgentSvc final : public CSipContextSvc<IPrivateSipUserAgentSvc, ISipCoreSvc, ISipDialogMatcher>
{
public:
    static constexpr SEComGuid ms_clsid = CLSID_CSipUserAgentSvc;

    explicit CSipUserAgentSvc(IEComUnknown* pOuterIEComUnknown);
    ~CSipUserAgentSvc() override;

    JxResult NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface) override;

    JxResult AddLocalContact(std::unique_ptr<CSipHeader> pContact) override;
    JxResult SetPreloadedRoute(std::unique_ptr<CSipHeader> pRoute) override;
    JxResult SetCurrentTarget(const IUri* pTarget, bool bDropHeaders) override;
    // Establish overwrites both addresses when the peer began the dialog; in one that we began,
    // the values set here stay.
    void SetLocalAddr(const CNameAddr& rNameAddr) override { m_stLocal.m_nameAddr = rNameAddr; }
    void SetRemoteAddr(const CNameAddr& rNameAddr) override { m_stRemote.m_nameAddr = rNameAddr; }
    JxResult SetCallId(const CSipHeader& rCallId) override;
    JxResult SetEstablishedRoute(std::unique_ptr<CSipHeader> pRoute) override;
    void SetLocalTag(const CString& rstrTag) override { m_stLocal.SetTag(rstrTag); }
    void SetRemoteTag(const CString& rstrTag) override { m_stRemote.SetTag(rstrTag); }
    JxResult SetLocalDescriptorParameters(std::unique_ptr<CGenParamList> pParams) override;
    JxResult SetRemoteDescriptorParameters(std::unique_ptr<CGenParamList> pParams) override;
    // Sets the number that the next request will get, not the last one used.
    void SetLocalCSeq(uint32_t uCSeq) override { m_uLocalCSeq = uCSeq; }
    // The next request of the peer must be above this number; uNO_CSEQ lets any number pass.
    void SetRemoteCSeq(uint64_t uCSeq) override { m_uRemoteCSeq = uCSeq; }
    void SetIgnoreCSeqOrder(bool bIgnore) override { m_bIgnoreCSeqOrder = bIgnore; }
    void SetUserText(const CString& rstrText) override { m_strUserText = rstrText; }

    // This may change with each packet, as UpdateCurrentContact moves the contact that it chooses
    // to the front.
    const CSipHeader* GetLocalContact() const override
    {
        return m_vecpLocalContacts.empty() ? nullptr : m_vecpLocalContacts.front().get();
    }
    const std::vector<std::unique_ptr<CSipHeader>>& GetLocalContacts() const override { return m_vecpLocalContacts; }
    const CSipHeader* GetPreloadedRoute() const override { return m_pPreloadedRoute.get(); }
    const CSipHeader* GetEstablishedRoute() const override { return m_pEstablishedRoute.get(); }
    const IUri* GetCurrentTarget() const override { return m_pCurrentTarget.get(); }
    const CSipHeader& GetCallId() const override { return m_callId; }
    const CNameAddr& GetLocalAddr() const override { return m_stLocal.m_nameAddr; }
    const CNameAddr& GetRemoteAddr() const override { return m_stRemote.m_nameAddr; }
    const CToken& GetLocalTag() const override { return m_stLocal.GetTag(); }
    const CToken& GetRemoteTag() const override { return m_stRemote.GetTag(); }
    const CGenParamList* GetLocalDescriptorParameters() const override { return m_stLocal.m_pParams.get(); }
    const CGenParamList* GetRemoteDescriptorParameters() const override { return m_stRemote.m_pParams.get(); }
    uint32_t GetLocalCSeq() const override { return m_uLocalCSeq; }
    uint64_t GetRemoteCSeq64() const override { return m_uRemoteCSeq; }
    const CString& GetUserText() const override { return m_strUserText; }

    JxResult Establish(const CSipPacket& rPacket, ESipDirection eDirection) override;
    JxResult EstablishForSentRequest() override;
    JxResult CompleteDialogData(const CSipPacket& rReceived) override;
    JxResult UpdateRoute(const CSipPacket& rInvite2xx) override;
    JxResult TerminateUsage() override;
    // The flag counts only while there are usages. An incomplete dialog is registered and matches
    // packets, but its requests still go by the preloaded route, and CSeq order is not checked.
    EState GetState() const override
    {
        return m_uUsages == 0 ? eNO_DIALOG : m_bIncomplete ? eINCOMPLETE : eESTABLISHED;
    }

    JxResult CreateBasicRequest(CSipPacket& rRequest) override;
    JxResult UpdateCurrentContact(CSipPacket& rPacket) override;
    JxResult ValidateConfiguration() override;
    // ValidateConfiguration then looks at the contacts afresh.
    void ClearConfigurationValidated() override { m_bConfigurationValidated = false; }

    // It owns no request and takes part in none.
    CReqCtxCoreSvcPtr GetReqCtxCoreSvc(const CSipPacket&, ESipDirection) override { return {}; }
    ESipOwnerConfidenceLevel GetOwnerConfidenceLevel(const CSipPacket&) override { return eUNABLE; }
    CReqCtxCoreSvcPtr GetOwnerInstance(const CSipPacket&) override { return {}; }
    JxResult ClearCoreSvc() override;

    JxResult OnPacketReceived(const CSipPacket& rPacket) override;
    void GetDialogIdentifiers(CString& rstrCallId, CString& rstrLocalTag, CString& rstrRemoteTag) override;

private:
    // One side of the dialog, as From and To name it.
    struct SParty
    {
        CNameAddr m_nameAddr;
        std::unique_ptr<CGenParamList> m_pParams; // Null: none.

        // Gives an empty token, not null, when there is no tag.
        const CToken& GetTag() const;
        void SetTag(const CString& rstrTag);
    };

    static ESipHeaderType GetLocalPartyType(const CSipPacket& rPacket, ESipDirection eDirection);
    JxResult SetRoute(const char* pszOperation, std::unique_ptr<CSipHeader>& rpRoute,
                      std::unique_ptr<CSipHeader> pNewRoute);
    JxResult SetDescriptorParameters(const char* pszParty, SParty& rstParty, std::unique_ptr<CGenParamList> pParams);

    bool MatchesDialog(const CSipPacket& rPacket, ESipDirection eDirection) const;
    bool HasDialogHeaders(const CSipPacket& rPacket, const char* pszOperation) const;
    void TakeRoute(const CSipPacket& rPacket, ESipDirection eDirection);
    void TakeParameters(const CSipPacket& rPacket, ESipDirection eDirection);
    JxResult Register();
    JxResult RefuseRequest(const CSipPacket& rRequest);

    void MakeRequestUri(CSipPacket& rRequest) const;
    size_t ChooseLocalContact(const CSipPacket& rPacket) const;

    // Null until SetCurrentTarget succeeds, and CreateBasicRequest fails until then.
    std::unique_ptr<IUri> m_pCurrentTarget;
    std::vector<std::unique_ptr<CSipHeader>> m_vecpLocalContacts; // The first one is in use.
    // Used in an established dialog only. Null when the packet that it was taken from had no
    // usable Record-Route.
    std::unique_ptr<CSipHeader> m_pEstablishedRoute;
    // Used until the dialog is established, and again after it has ended.
    std::unique_ptr<CSipHeader> m_pPreloadedRoute;
    CSipHeader m_callId{eHDR_CALL_ID};
    SParty m_stLocal;
    SParty m_stRemote;
    // The number for the next request other than an ACK.
    uint32_t m_uLocalCSeq;
    // The highest number taken from the peer, as long as the order is not ignored; it is put back
    // if the context refuses the request.
    uint64_t m_uRemoteCSeq = uNO_CSEQ;
    // Several users can share the dialog. It is registered when this leaves 0 and unregistered
    // when it returns there.
    unsigned m_uUsages = 0;
    // True from EstablishForSentRequest until a packet supplies routes and tags, or the last usage
    // ends.
    bool m_bIncomplete = false;
    bool m_bCleared = false; // From then on it stands in no list.
    bool m_bConfigurationValidated = false;
    // Lets requests through whose CSeq does not rise.
    bool m_bIgnoreCSeqOrder = false;
    // Only stored and handed back by this class.
    CString m_strUserText;
};

} // namespace JxTech
