#pragma once

#include "SipCore/ISipClientTransaction.h"

namespace JxTech
{

class ISipReliableProvisionalResponseSvc;

inline constexpr SEComGuid CLSID_CSipReliableProvisionalResponseSvc{"CSipReliableProvisionalResponseSvc"};

class ISipReliableProvisionalResponseMgr
{
public:
    // The application answers with Prack.
    virtual void EvReliableResponseReceived(ISipReliableProvisionalResponseSvc& rSvc, ISipClientEventControl& rControl,
                                            const CSipPacket& rResponse) = 0;
    // The application answers the PRACK.
    virtual void EvResponseAcknowledged(ISipReliableProvisionalResponseSvc& rSvc, ISipServerEventControl& rControl,
                                        const CSipPacket& rPrack) = 0;
    virtual void EvInvalidPrack(ISipReliableProvisionalResponseSvc& rSvc, void* pOpaque, const CSipPacket& rPrack,
                                JxResult resReason) = 0;
    virtual void EvReliableProvisionalResponseTimeout(ISipReliableProvisionalResponseSvc& rSvc,
                                                      void* pOpaqueInvite) = 0;
    virtual void EvPrackProgress(ISipReliableProvisionalResponseSvc& rSvc, ISipClientEventControl& rControl,
                                 const CSipPacket& rResponse) = 0;
    virtual void EvPrackSuccess(ISipReliableProvisionalResponseSvc& rSvc, ISipClientEventControl& rControl,
                                const CSipPacket& rResponse) = 0;
    virtual void EvPrackFailure(ISipReliableProvisionalResponseSvc& rSvc, ISipClientEventControl& rControl,
                                const CSipPacket& rResponse) = 0;

protected:
    ~ISipReliableProvisionalResponseMgr() = default;
};

// Provisional responses that are repeated until the peer has them (RFC 3262), in both directions.
class ISipReliableProvisionalResponseSvc : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipReliableProvisionalResponseSvc"};

    virtual JxResult SetManager(ISipReliableProvisionalResponseMgr* pMgr) = 0;
    // Whether our INVITEs require it of the peer, or only allow it.
    virtual JxResult SetLocalReliabilityLevel(bool bRequired) = 0;
    // Answers given through this control, in place of that of the INVITE, are reliable. A 2xx waits for the last PRACK.
    virtual JxResult GetReliableServerEventControl(ISipServerEventControl& rInviteControl,
                                                   CEComPtr<ISipServerEventControl>& rReliableControl) = 0;
    virtual JxResult Prack(void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders,
                           std::unique_ptr<CSipMessageBody> pBody, CEComPtr<ISipClientTransaction>& rTransaction) = 0;
    virtual bool IsReliabilitySupportedByPeer() const = 0;
    virtual bool IsReliabilityRequiredByPeer() const = 0;

protected:
    ~ISipReliableProvisionalResponseSvc() = default;
};

} // namespace JxTech
