#pragma once

#include "SipCore/ISipClientTransaction.h"

namespace JxTech
{

class ISipGenericSvc;

inline constexpr SEComGuid CLSID_CSipGenericSvc{"CSipGenericSvc"};

class ISipGenericMgr
{
public:
    // The control also offers ISipDialogServerEventCtrl.
    virtual void EvRequest(ISipGenericSvc& rSvc, ISipServerEventControl& rControl, const CSipPacket& rRequest) = 0;
    virtual void EvProgress(ISipGenericSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse) = 0;
    virtual void EvSuccess(ISipGenericSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse) = 0;
    virtual void EvFailure(ISipGenericSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse) = 0;

protected:
    ~ISipGenericMgr() = default;
};

// Requests of every method that no other service of the context takes: OPTIONS, INFO, MESSAGE and unknown ones.
class ISipGenericSvc : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipGenericSvc"};

    virtual JxResult SetManager(ISipGenericMgr* pMgr) = 0;
    virtual JxResult SendRequest(const CString& rstrMethod, void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders,
                                 std::unique_ptr<CSipMessageBody> pBody,
                                 CEComPtr<ISipClientTransaction>& rTransaction) = 0;

protected:
    ~ISipGenericSvc() = default;
};

// Answers a request with a response that makes a dialog.
class ISipDialogServerEventCtrl : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipDialogServerEventCtrl"};

    // resSW_SIPUSERAGENT_DIALOG_NOT_REGISTERED: the answer has left, but there is no dialog.
    virtual JxResult SendDialogEstablishingResponse(uint16_t uStatusCode, const char* pszReason,
                                                    std::unique_ptr<CHeaderList> pExtraHeaders,
                                                    std::unique_ptr<CSipMessageBody> pBody) = 0;

protected:
    ~ISipDialogServerEventCtrl() = default;
};

} // namespace JxTech
