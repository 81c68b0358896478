/*
 * Declares the service that registers contacts with a SIP registrar and tells its manager when
 * they are about to end. Its state has two parts: what belongs to the REGISTER under way, which is
 * dropped when that ends, and the registered contacts with the timer that watches them. A
 * successful response carries data from the first part to the second. The manager must be set
 * before requests are made, as they are refused without one.
 */
#pragma once

#include "SipCore/CoreThread.h"
#include "SipUserAgent/CSipOwnerSvc.h"
#include "SipUserAgent/ISipRegistrationSvc.h"
#include "SipUserAgent/SipUserAgentSettings.h"

#include <vector>

namespace JxTech
{

// See ISipRegistrationSvc.
class CSipRegistrationSvc final
    : public CSipOwnerSvc<CSipRegistrationSvc, ISipRegistrationSvc, ISipRegistrationMgr, CSipClientSvc>
{
public:
    static constexpr SEComGuid ms_clsid = CLSID_CSipRegistrationSvc;
    using CSipOwnerSvc::CSipOwnerSvc;

    JxResult SetExpiringThreshold(uint32_t uSeconds, EThresholdKind eKind) override;
    // Used when neither the registrar nor the request names a time, and also caps the time taken
    // from the request.
    void SetDefaultExpiration(uint32_t uSeconds) override { m_uDefaultExpirationSec = uSeconds; }
    JxResult Add(std::unique_ptr<CSipHeader> pContacts, void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders,
                 std::unique_ptr<CSipMessageBody> pBody, CEComPtr<ISipClientTransaction>& rTransaction) override;
    JxResult AddLocalRegistration(std::unique_ptr<CSipHeader> pContacts, void* pOpaque,
                                  std::unique_ptr<CHeaderList> pExtraHeaders, std::unique_ptr<CSipMessageBody> pBody,
                                  CEComPtr<ISipClientTransaction>& rTransaction) override;
    JxResult Remove(std::unique_ptr<CSipHeader> pContacts, void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders,
                    std::unique_ptr<CSipMessageBody> pBody, CEComPtr<ISipClientTransaction>& rTransaction) override;
    JxResult Clear(void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders, std::unique_ptr<CSipMessageBody> pBody,
                   CEComPtr<ISipClientTransaction>& rTransaction) override;
    JxResult QueryBindings(void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders,
                           std::unique_ptr<CSipMessageBody> pBody,
                           CEComPtr<ISipClientTransaction>& rTransaction) override;
    JxResult UpdateContact(std::unique_ptr<CSipHeader> pContact, uint32_t uExpiresSeconds) override;
    JxResult SetContactMatchingType(unsigned uType) override;
    unsigned GetContactMatchingType() const override { return m_uContactMatchingType; }
    void SetLooseContactMatching(bool bLoose) override;
    void SetOpaque(void* pOpaque) override { m_pOpaque = pOpaque; }
    void* GetOpaque() const override { return m_pOpaque; }

    // Accepts REGISTER only, and the opaque service value must hold an EChange.
    JxResult SendRequest(void* pOpaque, const CToken& rtokMethod, std::unique_ptr<CHeaderList> pExtraHeaders,
                         std::unique_ptr<CSipMessageBody> pBody, void* pOpaqueService,
                         CEComPtr<ISipClientTransaction>& rTransaction, CSipPacketPtr* ppPacket,
                         ISipForkedDialogGrouperMgr* pGrouperMgr, const CToken* ptokCreatingMethod) override;

    void OnPacketReceived(ISipRequestContext& rReqCtx, const CSipPacket& rPacket, CSipCoreEventList& rEvents) override;
    void OnPacketReadyToSend(ISipRequestContext& rReqCtx, CSipPacket& rPacket) override;
    void CallEvent(ISipRequestContext& rReqCtx, void* pOpaqueEvent, const CSipPacket& rPacket) override;
    JxResult ClearCoreSvc() override;

private:
    // Who chooses the contact addresses. Once it has left eNONE it cannot change to the other
    // mode.
    enum class EContactManagement
    {
        eNONE,
        eBY_APPLICATION,
        eLOCAL
    };
    // As wide as a pointer, because it travels through the void* service value of SendRequest.
    enum class EChange : uintptr_t
    {
        eADD,
        eREMOVE
    }; // The service's value of a request.
    // Goes through the event list as a void* and is cast back in CallEvent.
    enum class EEvent : uintptr_t
    {
        ePROGRESS,
        eSUCCESS,
        eFAILURE
    };

    // A contact the registrar has accepted. It is due twice at most for one lifetime: at the
    // threshold before its end, then at the end.
    struct SRegisteredContact
    {
        std::unique_ptr<CSipHeader> m_pContact; // Alone.
        // In milliseconds of system up time, so changes of the wall clock do not matter.
        uint64_t m_uExpirationMs;
        uint64_t m_uThresholdMs; // 0: EvExpiring has come, or will not.

        // Cannot wrap around, since the threshold is kept below the lifetime. An end at 3600000
        // with a threshold of 60000 is due at 3540000; after EvExpiring the threshold is 0 and the
        // end itself is due.
        uint64_t GetDueMs() const { return m_uExpirationMs - m_uThresholdMs; }
    };

    // A contact in a 2xx.
    struct SBinding
    {
        // Not owned. It points into the response, the sent contacts or a caller's header, so a
        // binding must not be kept beyond the call that made it.
        const CSipHeader* m_pContact;
        uint32_t m_uSeconds; // 0: it is not registered.
    };

    CEComPtr<ISipRequestContext> CreateRequestContext(void* pOpaque, const CToken& rtokMethod) override;
    void AbortRequestContext(ISipRequestContext& rReqCtx) override;
    void EndRequest();

    JxResult SetContactManagement(EContactManagement eManagement, const char* pszRefusal);
    JxResult RegisterContacts(EChange eChange, std::unique_ptr<CSipHeader> pContacts, void* pOpaque,
                              std::unique_ptr<CHeaderList> pExtraHeaders, std::unique_ptr<CSipMessageBody> pBody,
                              CEComPtr<ISipClientTransaction>& rTransaction);

    EEvent TakeSuccess(const CSipPacket& rResponse);
    std::vector<SBinding> GetBindings(const CSipPacket& rResponse) const;
    uint32_t GetAskedSec() const;
    // Has to run before IsAsRequested, which would otherwise reject a 2xx that lists the added
    // contacts in another form.
    void AddUnlisted(std::vector<SBinding>& rvecBindings, uint32_t uCommonSec) const;
    bool IsAsRequested(const std::vector<SBinding>& rvecBindings) const;
    // Only ever shortens a lifetime; TakeSuccess renews one by forgetting the contact and adding
    // it again.
    void UpdateContacts(const std::vector<SBinding>& rvecBindings);
    void Forget(const CSipHeader& rContact);
    bool IsSameContact(const CSipHeader& rContact, const CSipHeader& rOther) const;
    static bool IsSameContact(const CSipHeader& rContact, const CSipHeader& rOther, unsigned uMatchingType);

    void StartTimer(uint64_t uNowMs);
    void OnTimer();

    uint32_t m_uDefaultExpirationSec = 3600;
    // One minute, unless SetExpiringThreshold changes it.
    uint64_t m_uThresholdMs = 60000;
    EThresholdKind m_eThresholdKind = eFIXED_THRESHOLD;
    // Taken from the global settings when the service is created; later changes there do not reach
    // it.
    unsigned m_uContactMatchingType = g_stSipUserAgentSettings.m_uContactMatchingType;
    EContactManagement m_eContactManagement = EContactManagement::eNONE;
    void* m_pOpaque = nullptr;

    // Of the REGISTER that is under way.
    CEComPtr<ISipRequestContext> m_currentRequest;
    // A copy of the whole chain, rewritten along with the packet in local mode.
    std::unique_ptr<CSipHeader> m_pSentContacts; // Null: none.
    // Tells whether the sent contacts must be present in the 2xx or absent from it. Queries use
    // eADD.
    EChange m_eChange = EChange::eADD;

    std::vector<SRegisteredContact> m_vecstRegistered;
    // OnTimer also uses it as the least current time, in case the timer fires early.
    uint64_t m_uDueMs = 0; // What the timer runs for.
    // Declared last and so destroyed first, before the contacts that its callback uses.
    CCoreTimer m_timer{[this] { OnTimer(); }};
};

} // namespace JxTech
