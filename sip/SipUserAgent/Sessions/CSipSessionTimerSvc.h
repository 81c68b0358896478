#pragma once

#include "SipCore/CSipManagedSvc.h"
#include "SipCore/CoreThread.h"
#include "SipUserAgent/Sessions/ISipSessionTimerSvc.h"

namespace JxTech
{

// See ISipSessionTimerSvc.
class CSipSessionTimerSvc final : public CSipManagedSvc<CSipSessionTimerSvc, ISipSessionTimerSvc, ISipSessionTimerMgr>
{
public:
    static constexpr SEComGuid ms_clsid = CLSID_CSipSessionTimerSvc;
    using CSipManagedSvc::CSipManagedSvc;

    // The shortest interval that services accept which are made from then on.
    static void SetGlobalMinSE(uint32_t uSeconds) { ms_uGlobalMinSE = uSeconds; }

    void EnableSessionTimer(bool bUseSessionExpires, bool bUseMinSE) override;
    JxResult SetSessionExpires(uint32_t uSeconds) override;
    JxResult SetMinSE(uint32_t uSeconds) override;
    void SetPreferredRefresher(ERefresher eRefresher) override { m_ePreferredRefresher = eRefresher; }
    uint32_t GetSessionExpires() const override { return m_uSessionExpires; }
    uint32_t GetMinSE() const override { return m_uMinSE; }
    JxResult SetExpirationThresholds(uint32_t uRefreshSeconds, uint32_t uExpirationSeconds) override;
    void Reset() override;
    JxResult RestartTimers() override;
    void SetPeerSupportRequired(bool bRequired) override { m_bPeerSupportRequired = bRequired; }

    JxResult ClearCoreSvc() override;

    void OnPacketReceived(ISipRequestContext& rReqCtx, const CSipPacket& rPacket, CSipCoreEventList& rEvents) override;
    void CallEvent(ISipRequestContext& rReqCtx, void* pOpaqueEvent, const CSipPacket& rPacket) override;
    void ClearEvent(ISipRequestContext&, void*) override {}
    JxResult UpdatePacket(ISipRequestContext& rReqCtx, CSipPacket& rPacket) override;

private:
    static constexpr uint32_t uDEFAULT_SESSION_EXPIRES = 1800;
    static inline uint32_t ms_uGlobalMinSE = 90;

    // It is in use, and the peer knows it or need not.
    bool IsActive() const { return m_bUseSessionExpires && (m_bPeerSupportsTimer || !m_bPeerSupportRequired); }
    void AddSessionExpires(CHeaderList& rHeaders, const char* pszRefresher) const;
    void AddMinSE(CHeaderList& rHeaders) const;

    // Both answer whether there is something to tell the manager.
    bool NegotiateRequest(const CHeaderList& rHeaders);
    bool LearnFrom422(const CHeaderList& rHeaders);
    void OnSuccess(const CHeaderList& rHeaders);
    JxResult AcceptSessionExpires(const CSipHeader& rSessionExpires);

    void StartTimers();
    void StopTimers();
    void OnRefreshDue();
    void OnExpiring();
    void CallManager(void (ISipSessionTimerMgr::*pfnEvent)(ISipSessionTimerSvc&));

    ERefresher m_ePreferredRefresher = eREFRESHER_NONE;
    ERefresher m_eRefresher = eREFRESHER_NONE; // As agreed.
    uint32_t m_uSessionExpires = uDEFAULT_SESSION_EXPIRES;
    uint32_t m_uMinSE = ms_uGlobalMinSE;
    bool m_bUseSessionExpires = false;
    bool m_bUseMinSE = false;
    bool m_bPeerSupportsTimer = true;
    bool m_bPeerSupportRequired = false;
    uint64_t m_uRefreshThresholdMs = 0; // 0: none.
    uint64_t m_uExpirationThresholdMs = 0;
    CCoreTimer m_refreshTimer{[this] { OnRefreshDue(); }};
    CCoreTimer m_expirationTimer{[this] { OnExpiring(); }};
};

} // namespace JxTech
