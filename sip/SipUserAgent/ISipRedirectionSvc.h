#pragma once

#include "SipCore/ISipClientTransaction.h"

namespace JxTech
{

class ISipRedirectionSvc;

inline constexpr SEComGuid CLSID_CSipRedirectionSvc{"CSipRedirectionSvc"};

class ISipRedirectionMgr
{
public:
    // There is another place to try: TryNextContact, then ISipClientEventControl::ReIssueRequest.
    virtual void EvRedirected(ISipRedirectionSvc& rSvc, ISipClientEventControl& rControl,
                              const CSipPacket& rResponse) = 0;

protected:
    ~ISipRedirectionMgr() = default;
};

// Collects the contacts of 3xx responses, the best first, and remembers which ones were tried.
class ISipRedirectionSvc : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipRedirectionSvc"};

    virtual JxResult SetManager(ISipRedirectionMgr* pMgr) = 0;
    // Makes it the target of the next request.
    virtual JxResult TryNextContact() = 0;
    virtual JxResult TryContact(unsigned uIndex) = 0;
    virtual const CSipHeader* GetUntriedContacts() const = 0; // Null: none.
    // As if it had been tried.
    virtual JxResult RemoveContact(unsigned uIndex) = 0;

protected:
    ~ISipRedirectionSvc() = default;
};

} // namespace JxTech
