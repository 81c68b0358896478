#pragma once

#include "SipLease/CLeaseCx.h"
#include "SipUserAgent/ISipRegistrationSvc.h"

namespace JxTech
{

// One attempt of a registration: the REGISTER, its refreshes, and the one that removes the bindings.
class CBasicRegCx final : public CLeaseCx, private ISipRegistrationMgr
{
public:
    CBasicRegCx(ILeaseCxMgr& rMgr, CStorage& rStorage, const CString& rstrTracePrefix, const CString& rstrId,
                CServerChooser::SPhone& rstPhone);

    // Every value of the Contact is bound.
    JxResult Initialize(const SAddresses& rstAddresses);
    // Asks the registrars in turn.
    void Request() override;

private:
    std::optional<SLeaseFailure::EReason> Send(int nState) override;
    // A REGISTER that is under way may leave a binding, which then has to be removed.
    bool AcceptAbort() const override { return GetCurrentState() == eSTATE_GRANTED; }
    bool IsLastHolder() override { return m_pStorage->m_pServerChooser->Leave(m_rstPhone); }
    void EvPacketToSend(ISipCoreOutputControllingSvc* pSvc, void* pOpaque, ISipRequestContext* pReqCtx,
                        CSipPacket& rPacket, bool& rbAsynchronous, JxResult& rres) override;

    void EvProgress(ISipRegistrationSvc&, ISipClientEventControl& rControl, const CSipPacket&) override
    {
        rControl.ClearClientEvents();
    }
    void EvSuccess(ISipRegistrationSvc&, ISipClientEventControl& rControl, const CSipPacket&) override;
    void EvFailure(ISipRegistrationSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse) override;
    void EvExpiring(ISipRegistrationSvc&, std::unique_ptr<CSipHeader>) override { Event(eEVENT_EXPIRING); }
    void EvExpired(ISipRegistrationSvc&, std::unique_ptr<CSipHeader>) override { Event(eEVENT_EXPIRED); }

    bool GoToNextRegistrar(ISipClientEventControl& rControl, const CSipPacket& rRefusal);
    // As the registrar's refusal wants it. False: it was offered that already, or has not said what it wants.
    bool RaiseExpiration(const CSipPacket& rResponse);

    CSipHeader m_contact{eHDR_CONTACT};
    unsigned m_uRaises = 0; // Of the expiration, since the last 2xx.
    CString m_strRegistrar;
    CServerChooser::SPhone& m_rstPhone;
};

} // namespace JxTech
