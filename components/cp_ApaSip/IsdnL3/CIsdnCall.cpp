/*
 * Sets up a call's record and manages the terminals that have answered it. The constructor fixes
 * the call reference, the TEI and the starting states for the user or network side; after that the
 * terminals are looked up by TEI and deleted by identity.
 */
#include "IsdnL3/CIsdnCall.h"

#include "IsdnBase/IsdnTrace.h"
#include "IsdnL3/CIsdnInterface.h"

#include <algorithm>

namespace JxTech
{

namespace
{

// By EIsdnCesState.
constexpr SIsdnText astCES_STATES[] = {
    {eCALL_STATE_NULL, "I0_NULL_STATE"},
    {eCALL_STATE_CALL_RECEIVED, "I7_CALL_RECEIVED"},
    {eCALL_STATE_CONNECT_REQ, "I8_CONNECT_REQUEST"},
    {eCALL_STATE_INCOMING_CALL_PROCEEDING, "I9_INCOMING_CALL_PROCEEDING"},
    {eCALL_STATE_RELEASE_REQ, "I19_RELEASE_REQUEST"},
    {eCALL_STATE_OVERLAP_RECEIVING, "I25_OVERLAP_RECEIVING"},
};

// An inbound broadcast SETUP came in on the group TEI, so the call takes the interface's own
// instead of the sender's.
int ChooseTei(const CIsdnInterfaceInfo& rInfo, EIsdnCallDirection eDirection, bool bBroadcast, int nSenderTei)
{
    if (eDirection == eISDN_INBOUND)
    {
        return bBroadcast ? rInfo.m_nTei : nSenderTei;
    }
    // The network has not chosen a terminal yet.
    return rInfo.IsNetworkOfBus() ? 0 : rInfo.m_nTei;
}

} // namespace

const char* CIsdnCes::ConvertStateToText(EIsdnCesState eState)
{
    return astCES_STATES[eState].m_pszText;
}

EIsdnIeCsValue CIsdnCes::GetCallStateValue() const
{
    // The enum is a dense index, not the state number in its name: eI8_CONNECT_REQUEST is 2. The
    // table must therefore keep the enum's order.
    return static_cast<EIsdnIeCsValue>(astCES_STATES[m_eState].m_nValue);
}

CIsdnCall::CIsdnCall(CIsdnInterface& rIf, int nCallRef, EIsdnCallDirection eDirection, bool bBroadcast, int nTei)
    : m_rIf(rIf), m_nCallRef(nCallRef == CIsdnCCbCall::nNEXT_CALL_REF ? rIf.GetNextCallRef() : nCallRef),
      m_nCallRefLength(rIf.GetCallRefLength()), m_eDirection(eDirection), m_bBroadcast(bBroadcast),
      m_nTei(ChooseTei(rIf.m_info, eDirection, bBroadcast, nTei)), m_eState(eU0_NULL_STATE)
{
    if (rIf.m_info.IsNetworkSide())
    {
        m_eState = eN0_NULL_STATE;
        m_aoc.m_eState = CIsdnAoc::eN_AOC_IDLE;
        m_diversion.m_eState = CIsdnDiversion::eN_DIV_IDLE;
    }
}

CIsdnCCbCall CIsdnCall::GetCCbCall() const
{
    return {m_rIf.GetIfNum(), m_nCallRef, m_eDirection, false, m_nTei};
}

CIsdnCes* CIsdnCall::GetCesFromTei(int nTei)
{
    const auto it = std::ranges::find(m_lstCes, nTei, &CIsdnCes::m_nTei);
    return it == m_lstCes.end() ? nullptr : &*it;
}

// Compares addresses, so an equal TEI in another call does not match. The selection is cleared
// first, as it would otherwise point to a freed element. After true, rCes is dangling.
bool CIsdnCall::DelCes(const CIsdnCes& rCes)
{
    if (m_pSelectedCes == &rCes)
    {
        m_pSelectedCes = nullptr;
    }
    return m_lstCes.remove_if([pCes = &rCes](const CIsdnCes& rOther) { return &rOther == pCes; }) != 0;
}

} // namespace JxTech
