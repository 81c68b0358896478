/*
 * Translates the restart state of a global call into its trace name and its call state value, both
 * from one table, and builds the address that the service's primitives carry.
 */
#include "IsdnL3/CIsdnGlobalCall.h"

#include "IsdnBase/IsdnTrace.h"
#include "IsdnL3/CIsdnInterface.h"

namespace JxTech
{

namespace
{

// By EIsdnRestartState.
constexpr SIsdnText astSTATES[] = {
    {eCALL_STATE_NULL, "REST0_RESTART_NULL"},
    {eCALL_STATE_RESTART_REQ, "REST1_RESTART_REQ"},
    {eCALL_STATE_RESTART, "REST2_RESTART"},
};

} // namespace

CIsdnGlobalCall::CIsdnGlobalCall(CIsdnInterface& rIf, EIsdnCallDirection eDirection)
    : m_rIf(rIf), m_eDirection(eDirection), m_nTei(rIf.m_info.m_nTei)
{
}

const char* CIsdnGlobalCall::ConvertStateToText(EIsdnRestartState eState)
{
    // The state itself is the index, so the rows must keep the enumeration's order.
    return astSTATES[eState].m_pszText;
}

EIsdnIeCsValue CIsdnGlobalCall::GetCallStateValue() const
{
    return static_cast<EIsdnIeCsValue>(astSTATES[m_eState].m_nValue);
}

CIsdnCCbCall CIsdnGlobalCall::GetCCbCall() const
{
    return {m_rIf.GetIfNum(), CIsdnCCbCall::nGLOBAL_CALL_REF, m_eDirection, false, m_nTei};
}

} // namespace JxTech
