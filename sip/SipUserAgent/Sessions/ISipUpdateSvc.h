#pragma once

#include "SipCore/ISipClientTransaction.h"

namespace JxTech
{

class ISipUpdateSvc;

inline constexpr SEComGuid CLSID_CSipUpdateSvc{"CSipUpdateSvc"};

class ISipUpdateMgr
{
public:
    virtual void EvUpdated(ISipUpdateSvc& rSvc, ISipServerEventControl& rControl,
                           const CSipPacket& rUpdate) = 0; // The manager answers it.
    virtual void EvInvalidUpdate(ISipUpdateSvc& rSvc, void* pOpaque, const CSipPacket& rUpdate, JxResult resReason) = 0;
    virtual void EvProgress(ISipUpdateSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse) = 0;
    virtual void EvSuccess(ISipUpdateSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse) = 0;
    virtual void EvFailure(ISipUpdateSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse) = 0;

protected:
    ~ISipUpdateMgr() = default;
};

// Changes a session, also before it is answered (RFC 3311).
class ISipUpdateSvc : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipUpdateSvc"};

    virtual JxResult SetManager(ISipUpdateMgr* pMgr) = 0;
    // One at a time, sent or received.
    virtual JxResult Update(void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders,
                            std::unique_ptr<CSipMessageBody> pBody, CEComPtr<ISipClientTransaction>& rTransaction) = 0;

protected:
    ~ISipUpdateSvc() = default;
};

} // namespace JxTech
