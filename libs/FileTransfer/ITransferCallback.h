#pragma once

#include "Csb/CVornRegistry.h"

namespace JxTech
{

// What a service with a transfer manager hears from it. It publishes the interface under its own text key.
class ITransferCallback : public IVornCtrl
{
public:
    static constexpr char szINTERFACE[] = "ITransferCallback";

    enum EOcspStatus : uint32_t
    {
        eOCSP_STATUS_RESPONDER_UNREACHABLE = 0,
        eOCSP_STATUS_GOOD = 1,
        eOCSP_STATUS_REVOKED = 2,
        eOCSP_STATUS_UNKNOWN = 3,
        eOCSP_STATUS_INVALID_URL = 4,
        eOCSP_STATUS_UNKNOWN_RESPONDER = 5,
        eOCSP_STATUS_INVALID_RESPONSE = 6,
        eOCSP_STATUS_NO_VALID_STATUS = 7
    };

    // Every transfer that was started ends with one call. After a failure GetLastTransferError tells why.
    virtual void NotifyTransferCompletedA(uint32_t uTransfer, bool bSuccess) = 0;
    // A server's certificate was checked. The serial number is hexadecimal.
    virtual void NotifyOcspStatusA(const CString& rstrResponderUrl, const CString& rstrSubject,
                                   const CString& rstrSerial, EOcspStatus eStatus)
    {
    }
};

class CTransferCallbackCtrlSerializer final : public CVornCtrlSerializer<ITransferCallback>
{
public:
    void NotifyTransferCompletedA(uint32_t uTransfer, bool bSuccess) override
    {
        CallA(&ITransferCallback::NotifyTransferCompletedA, uTransfer, bSuccess);
    }
    void NotifyOcspStatusA(const CString& rstrResponderUrl, const CString& rstrSubject, const CString& rstrSerial,
                           EOcspStatus eStatus) override
    {
        CallA(&ITransferCallback::NotifyOcspStatusA, rstrResponderUrl, rstrSubject, rstrSerial, eStatus);
    }
};

} // namespace JxTech
