#pragma once

#include "ECom/IEComUnknown.h"
#include "SipTransaction/ISipTransactionMgr.h"

namespace JxTech
{

inline constexpr SEComGuid CLSID_CSipTransactionTimerSvc{"CSipTransactionTimerSvc"};

// Gives the transactions of one context timers of their own, in milliseconds. A change reaches those that begin after
// it.
class ISipTransactionTimerSvc : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipTransactionTimerSvc"};

    virtual void SetT1(uint32_t uMs) = 0;
    virtual void SetT2(uint32_t uMs) = 0;
    virtual void SetT4(uint32_t uMs) = 0;
    virtual void SetTD(uint32_t uMs) = 0;
    virtual void SetTB(uint32_t uMs) = 0;
    virtual uint32_t GetT1() = 0;
    virtual uint32_t GetT2() = 0;
    virtual uint32_t GetT4() = 0;
    virtual uint32_t GetTD() = 0;
    virtual uint32_t GetTB() = 0;
    // Good as long as a reference on the context is held.
    virtual const ISipTransactionMgr::STransactionsTimers* GetTransactionsTimers() = 0;

protected:
    ~ISipTransactionTimerSvc() = default;
};

} // namespace JxTech
