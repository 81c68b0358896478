#include "IsdnQ931/CIsdnStep.h"

#include "IsdnBase/IsdnTrace.h"

namespace JxTech
{

void CIsdnStep::ChangeState(EIsdnState eState)
{
    if (eState != m_rCall.m_eState)
    {
        IsdnL3StateTrace(eTRACE_DEBUG, "Call %#02x changed state from %s to %s", m_rCall.m_nCallRef,
                         CallStatetoText(m_rCall.m_eState), CallStatetoText(eState));
        m_rCall.m_eState = eState;
    }
}

void CIsdnStep::End()
{
    ChangeState(eU0_NULL_STATE, eN0_NULL_STATE);
}

void CIsdnStep::End(EIsdnPrimitive ePrimitive, CIsdnIes ies, std::optional<int> nParameter)
{
    End();
    Up(ePrimitive, std::move(ies), nParameter);
}

void CIsdnStep::SendDisconnect(const CIsdnIes& rIes, EIsdnL3TimerId eTimer)
{
    m_rCall.m_discCauseIes = CopyCauses(rIes);
    Send(eISDN_MSG_DISCONNECT, rIes);
    Start(eTimer);
    ChangeState(eU11_DISCONNECT_REQUEST, eN12_DISCONNECT_INDICATION);
}

void CIsdnStep::SendRelease(const CIsdnIes& rIes)
{
    m_rCall.m_releaseCauseIes = CopyCauses(rIes);
    Send(eISDN_MSG_RELEASE, rIes);
    Start(eISDN_T308);
    ChangeState(eU19_RELEASE_REQUEST, eN19_RELEASE_REQUEST);
}

void CIsdnStep::SendStatus(CIsdnIes ies)
{
    if (ies.GetIe<CIsdnIeCallState>() == nullptr)
    {
        ies.Add(CIsdnIeCallState(CIsdnIeCallState::ConvertCallState(m_rCall.m_eState)));
    }
    Send(eISDN_MSG_STATUS, ies);
}

void CIsdnStep::ReportMessageNotImplemented()
{
    SendStatus(Cause(eISDN_CAUSE_UNKNOWN_MESSAGE, m_pMessage->m_eType));
}

void CIsdnStep::DeleteTerminal(const CIsdnCes& rCes)
{
    m_rTerminals.StopAllTimers(rCes);
    m_rCall.DelCes(rCes);
}

void CIsdnStep::UnexpectedPrimitive(EIsdnPrimitive ePrimitive) const
{
    IsdnL3StateTrace(eTRACE_ERROR, "ISDN if %d: Unexpected primitive %s in state %s", GetIfNum(),
                     CIsdnCCbMessage::ConvertPrimitiveToText(ePrimitive), CallStatetoText(m_rCall.m_eState));
}

void CIsdnStep::MessageIncompatible(const char* pszHandler)
{
    IsdnL3StateTrace(eTRACE_ERROR, "ISDN if %d: Message Incompatible %s in state %s", GetIfNum(), pszHandler,
                     CallStatetoText(m_rCall.m_eState));
    if (IsNull())
    {
        SendRelease(Cause(eISDN_CAUSE_INVALID_CALL_REFERENCE));
    }
    else if (m_pMessage->m_eType == eISDN_MSG_RELEASE)
    {
        const auto* pCause = m_rIes.GetIe<CIsdnIeCause>();
        Send(eISDN_MSG_RELEASE_COMPLETE, pCause != nullptr ? CIsdnIes(*pCause) : CIsdnIes());
        CIsdnIes ies = m_rIes;
        if (pCause == nullptr)
        {
            ies.Add(CIsdnIeCause(GetInfo().m_eLocation, eISDN_CAUSE_NORMAL_UNSPECIFIED));
        }
        End(eISDN_RELEASE_INDICATION, std::move(ies));
    }
    else if (m_pMessage->m_eType == eISDN_MSG_RELEASE_COMPLETE)
    {
        End(eISDN_RELEASE_INDICATION, Cause(eISDN_CAUSE_PROTOCOL_ERROR));
    }
    else
    {
        SendStatus(Cause(eISDN_CAUSE_WRONG_CALL_STATE));
    }
}

} // namespace JxTech
