#pragma once

#include "SipCore/ISipClientTransaction.h"

namespace JxTech
{

class ISipRegistrationSvc;

inline constexpr SEComGuid CLSID_CSipRegistrationSvc{"CSipRegistrationSvc"};

class ISipRegistrationMgr
{
public:
    virtual void EvProgress(ISipRegistrationSvc& rSvc, ISipClientEventControl& rControl,
                            const CSipPacket& rResponse) = 0;
    virtual void EvSuccess(ISipRegistrationSvc& rSvc, ISipClientEventControl& rControl,
                           const CSipPacket& rResponse) = 0;
    // Also a 2xx that does not do what was asked.
    virtual void EvFailure(ISipRegistrationSvc& rSvc, ISipClientEventControl& rControl,
                           const CSipPacket& rResponse) = 0;
    // Time to register these contacts again.
    virtual void EvExpiring(ISipRegistrationSvc& rSvc, std::unique_ptr<CSipHeader> pContacts) = 0;
    virtual void EvExpired(ISipRegistrationSvc& rSvc, std::unique_ptr<CSipHeader> pContacts) = 0;

protected:
    ~ISipRegistrationMgr() = default;
};

// Registers contacts for the address of the context, one request at a time, and tells before they expire.
class ISipRegistrationSvc : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipRegistrationSvc"};

    enum EThresholdKind : unsigned
    {
        eFIXED_THRESHOLD = 0,
        eAT_MOST_HALF_EXPIRATION = 1
    };

    virtual JxResult SetManager(ISipRegistrationMgr* pMgr) = 0;
    // How long before a contact expires EvExpiring comes; 0: never. For contacts that are added from now on.
    virtual JxResult SetExpiringThreshold(uint32_t uSeconds, EThresholdKind eKind) = 0;
    // When the registrar names none.
    virtual void SetDefaultExpiration(uint32_t uSeconds) = 0;

    // Contacts with their chains. A service uses either of the first two, never both; the second writes the local
    // address into the contacts.
    virtual JxResult Add(std::unique_ptr<CSipHeader> pContacts, void* pOpaque,
                         std::unique_ptr<CHeaderList> pExtraHeaders, std::unique_ptr<CSipMessageBody> pBody,
                         CEComPtr<ISipClientTransaction>& rTransaction) = 0;
    virtual JxResult AddLocalRegistration(std::unique_ptr<CSipHeader> pContacts, void* pOpaque,
                                          std::unique_ptr<CHeaderList> pExtraHeaders,
                                          std::unique_ptr<CSipMessageBody> pBody,
                                          CEComPtr<ISipClientTransaction>& rTransaction) = 0;
    virtual JxResult Remove(std::unique_ptr<CSipHeader> pContacts, void* pOpaque,
                            std::unique_ptr<CHeaderList> pExtraHeaders, std::unique_ptr<CSipMessageBody> pBody,
                            CEComPtr<ISipClientTransaction>& rTransaction) = 0;
    virtual JxResult Clear(void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders,
                           std::unique_ptr<CSipMessageBody> pBody, CEComPtr<ISipClientTransaction>& rTransaction) = 0;
    virtual JxResult QueryBindings(void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders,
                                   std::unique_ptr<CSipMessageBody> pBody,
                                   CEComPtr<ISipClientTransaction>& rTransaction) = 0;

    // The registrar has told by another way how long a contact lasts; 0: 3600 s.
    virtual JxResult UpdateContact(std::unique_ptr<CSipHeader> pContact, uint32_t uExpiresSeconds) = 0;

    // SSipUserAgentSettings::EContactMatchingType.
    virtual JxResult SetContactMatchingType(unsigned uType) = 0;
    virtual unsigned GetContactMatchingType() const = 0;
    virtual void SetLooseContactMatching(bool bLoose) = 0;

    virtual void SetOpaque(void* pOpaque) = 0;
    virtual void* GetOpaque() const = 0;

protected:
    ~ISipRegistrationSvc() = default;
};

} // namespace JxTech
