#pragma once

#include "SipCore/CSipContextSvc.h"
#include "SipCore/ISipTransactionTimerSvc.h"

namespace JxTech
{

// See ISipTransactionTimerSvc. At first the timers are those of the stack.
class CSipTransactionTimerSvc final : public CSipSharedCoreSvc<ISipTransactionTimerSvc>
{
public:
    static constexpr SEComGuid ms_clsid = CLSID_CSipTransactionTimerSvc;

    explicit CSipTransactionTimerSvc(IEComUnknown* pOuterIEComUnknown);

    void SetT1(uint32_t uMs) override { m_stTimers.m_uT1Ms = uMs; }
    void SetT2(uint32_t uMs) override { m_stTimers.m_uT2Ms = uMs; }
    void SetT4(uint32_t uMs) override { m_stTimers.m_uT4Ms = uMs; }
    void SetTD(uint32_t uMs) override { m_stTimers.m_uTimerDMs = uMs; }
    void SetTB(uint32_t uMs) override { m_stTimers.m_uTimerBMs = uMs; }
    uint32_t GetT1() override { return m_stTimers.m_uT1Ms; }
    uint32_t GetT2() override { return m_stTimers.m_uT2Ms; }
    uint32_t GetT4() override { return m_stTimers.m_uT4Ms; }
    uint32_t GetTD() override { return m_stTimers.m_uTimerDMs; }
    uint32_t GetTB() override { return m_stTimers.m_uTimerBMs; }
    const ISipTransactionMgr::STransactionsTimers* GetTransactionsTimers() override { return &m_stTimers; }

    void OnPacketReceived(ISipRequestContext&, const CSipPacket&, CSipCoreEventList&) override {}
    JxResult UpdatePacket(ISipRequestContext&, CSipPacket&) override { return resS_OK; }

private:
    ISipTransactionMgr::STransactionsTimers m_stTimers;
};

} // namespace JxTech
