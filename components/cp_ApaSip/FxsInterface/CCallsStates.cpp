/*
 * Keeps one list of call ids per state and finds a call by searching the lists, so a change of
 * state is a removal followed by an addition at the end.
 */
#include "FxsInterface/CCallsStates.h"

#include "Basic/JxAssert.h"

#include <algorithm>

namespace JxTech
{

bool CCallsStates::AddCall(unsigned uCallId, EState eState)
{
    // Id 0 is refused because GetCall returns 0 for no call.
    if (!JX_ASSERT(eState < eNONE) || !JX_ASSERT(uCallId != 0) || !JX_ASSERT(!IsCallExist(uCallId)))
    {
        return false;
    }
    m_avecuCalls[eState].push_back(uCallId);
    return true;
}

bool CCallsStates::RemoveCall(unsigned uCallId)
{
    // Stopping at the first list that held the call is enough, as AddCall admits no duplicates.
    return std::ranges::any_of(m_avecuCalls, [=](auto& rvecuCalls) { return std::erase(rvecuCalls, uCallId) != 0; });
}

CCallsStates::EState CCallsStates::GetState(unsigned uCallId) const
{
    const auto holdsIt = [=](const auto& rvecuCalls) { return std::ranges::count(rvecuCalls, uCallId) != 0; };
    // When no list holds it, the distance to the end is 3, which is eNONE.
    return static_cast<EState>(std::ranges::find_if(m_avecuCalls, holdsIt) - m_avecuCalls.begin());
}

unsigned CCallsStates::GetNbrOfCall(EState eState) const
{
    return JX_ASSERT(eState < eNONE) ? static_cast<unsigned>(m_avecuCalls[eState].size()) : 0;
}

unsigned CCallsStates::GetCall(EState eState, unsigned uIndex) const
{
    return uIndex < GetNbrOfCall(eState) ? m_avecuCalls[eState][uIndex] : 0;
}

std::vector<unsigned> CCallsStates::GetAllCalls() const
{
    std::vector<unsigned> vecuAll;
    for (const std::vector<unsigned>& rvecuCalls : m_avecuCalls)
    {
        vecuAll.insert(vecuAll.end(), rvecuCalls.begin(), rvecuCalls.end());
    }
    return vecuAll;
}

} // namespace JxTech
