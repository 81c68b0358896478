#pragma once

#include "SipBase/CSipModule.h"
#include "SipBase/CStorage.h"
#include "SipCore/ISipClientTransaction.h"
#include "SipCore/ISipContext.h"
#include "SipTransport/CSipPacket.h"
#include "SipUserAgent/ISipGenericSvc.h"

namespace JxTech
{

// The base of whatever talks SIP for a gateway: it makes the contexts of the stack with the services that all need, and
// knows what every message of the gateway has. On the core thread.
//
//     class CBlindNotifyCx final : public CSipModule<IBlindNotifyCtrl, ISipContextSnapshot>, private CSipCx
class CSipCx : public ISipGenericMgr
{
public:
    // How the requests of a context find their server.
    enum EExtraSvcAttachment
    {
        eATTACH_NONE,            // By a persistent connection.
        eATTACH_SERVER_LOCATION, // Each is looked up.
        eATTACH_TARGET_REUSE     // The first is, and the others follow it.
    };

    static constexpr char ms_szSDP_ANAT[] = "sdp-anat";

    // So long a gateway that ends waits for its peers' last answers, and no longer: there are no calls until it has
    // started anew. A few lost packets have been sent again by then.
    static constexpr uint32_t ms_uLAST_ANSWERS_MS = 5000;

    // The local Contact for a party of this line; with TLS a second one for the persistent connections. None without a
    // host.
    static std::vector<std::unique_ptr<CSipHeader>> CreateContacts(const CStorage& rStorage, const CNameAddr& rSource,
                                                                   unsigned uLineId, bool bAddTransport);
    // The first of them, or null.
    static std::unique_ptr<CSipHeader> CreateContact(const CStorage& rStorage, const CNameAddr& rSource,
                                                     unsigned uLineId, bool bAddTransport);

    // These three look at the body, or at each part of a multipart/mixed one. The payload has no NUL; null: there is
    // none of that type.
    static const CBlob* GetPayload(const CSipPacket& rPacket, const char* pszType, const char* pszSubtype);
    static bool ContainsContentType(const CSipPacket& rPacket, const char* pszType, const char* pszSubtype,
                                    const CGenParamList* pParams = nullptr);
    // As far as the operator cares. Without a storage every part must be.
    static bool AreContentTypesSupported(const CStorage* pStorage, const CSipPacket& rPacket);

    static bool IsSdpAnatOptionPresent(const CSipPacket& rPacket, bool bInRequire, bool bInSupported,
                                       bool bInUnsupported);
    // Nobody has answered: the stack has made this response itself.
    static bool IsTransmissionTimeout(const CSipPacket& rResponse);

protected:
    CSipCx() = default;
    virtual ~CSipCx();

    // Before anything else.
    JxResult Initialize(CStorage* pStorage);

    // Appends a context to m_vecpContext. resFE_SIPENGINE_NO_CALL_CONTEXT: the stack has made none.
    virtual JxResult CreateBasicContext(unsigned& ruIndex, EExtraSvcAttachment eAttachment);
    // The contexts behind it move up. With the last one the transaction and the server event control go too.
    virtual void ReleaseContext(unsigned uIndex);
    // By the context or any of its services; the number of contexts when it is not ours.
    unsigned FindContext(IEComUnknown& rSvc) const;
    // A service of a context; null when either is missing.
    template <typename TInterface>
    CEComPtr<TInterface> GetSvc(unsigned uIndex = 0) const
    {
        return GetInterface<TInterface>(uIndex < m_vecpContext.size() ? m_vecpContext[uIndex].Get() : nullptr);
    }
    // See ISipCxObserver::EvContextTargetSet. Once the target and the local contacts are set.
    void NotifyTargetSet(unsigned uIndex, const CSocketAddr* pTarget = nullptr, bool bTrack = false) const;

    // A request was sent again, after this response.
    virtual void OnRequestReIssued(CEComPtr<ISipClientTransaction> transaction, const CSipPacket& rResponse);
    void SaveSipClientTransaction(CEComPtr<ISipClientTransaction> transaction)
    {
        m_pSipClientTransaction = std::move(transaction);
    }
    ISipClientTransaction* GetSipClientTransaction() const { return m_pSipClientTransaction.Get(); }
    void ClearSipClientTransaction() { m_pSipClientTransaction.Reset(); }
    bool HasSipClientTransaction() const { return static_cast<bool>(m_pSipClientTransaction); }

    // False for a name with TLS: a persistent connection leads there. bViaProxy: an outbound proxy stands for the
    // target.
    bool TargetRequireServerLocatorSvc(const CFqdn& rTarget, bool bViaProxy) const;
    // The context has its user-agent service.
    JxResult ConfigureOutboundProxy(unsigned uIndex);

    // bSecure: the media are encrypted. bIdentifiesDevice: as in a REGISTER, which tells nothing of a call.
    std::unique_ptr<CHeaderList> CreateExtraHeaders(bool bRequest, bool bSecure = false, bool bRequireAnat = false,
                                                    bool bIdentifiesDevice = false) const;

    // In lower case.
    void AddSupportedRequireOptionsTag(const CString& rstrTag);
    // The header lists the tags that are not supported; null after a failure: the Require cannot be read.
    bool IsSupportedRequireHdr(const CSipHeader& rRequire, std::unique_ptr<CSipHeader>& rpUnsupported) const;
    // Answers a request that requires what is not supported. False: it does not, or the operator does not care.
    bool RefuseExtensions(ISipServerEventControl& rControl, const CSipPacket& rRequest) const;

    // The snapshot of who has a single context.
    unsigned TraceOnlyContext(const char* pszTitle) const;

    // For who has no use for the generic service: requests are forbidden, and responses cannot come.
    void EvRequest(ISipGenericSvc& rSvc, ISipServerEventControl& rControl, const CSipPacket& rRequest) override;
    void EvProgress(ISipGenericSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse) override;
    void EvSuccess(ISipGenericSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse) override;
    void EvFailure(ISipGenericSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse) override;

    CStorage* m_pStorage = nullptr;
    std::vector<CEComPtr<ISipContext>> m_vecpContext;          // One for each dialog; none is null.
    CEComPtr<ISipServerEventControl> m_pSipServerEventControl; // Of a request that is answered later.

private:
    JxResult AttachBasicServices(ISipContext& rContext, EExtraSvcAttachment eAttachment);
    void OnUnexpectedResponse();

    CEComPtr<ISipClientTransaction> m_pSipClientTransaction;
    std::vector<CString> m_vecstrOptionTags;
};

} // namespace JxTech
