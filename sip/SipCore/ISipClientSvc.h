#pragma once

#include "SipCore/ISipClientTransaction.h"

namespace JxTech
{

class ISipForkedDialogGrouperMgr;

// A service that sends requests of its own, as the request context knows it: to send one again.
class ISipClientSvc : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipClientSvc"};

    // Builds a request from the state of the dialog and sends it. Headers, body, packet and grouper manager may be
    // null. The service's opaque value is for the service itself. A grouper manager is asked for a context for each
    // further dialog that the request makes; the method is that of the packets which make them, when it is not the
    // request's own.
    virtual JxResult SendRequest(void* pOpaque, const CToken& rtokMethod, std::unique_ptr<CHeaderList> pExtraHeaders,
                                 std::unique_ptr<CSipMessageBody> pBody, void* pOpaqueService,
                                 CEComPtr<ISipClientTransaction>& rTransaction, CSipPacketPtr* ppPacket,
                                 ISipForkedDialogGrouperMgr* pGrouperMgr, const CToken* ptokCreatingMethod) = 0;
    // The request will not be sent again.
    virtual void ReleaseServiceOpaque(void* pOpaqueService) = 0;

protected:
    ~ISipClientSvc() = default;
};

} // namespace JxTech
