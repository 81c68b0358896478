/*
 * Finds the row for an input and carries it out. RunTransition walks the tables in a fixed order,
 * Fits compares state, input and condition, and Run performs the steps. At most one row is run for
 * an input.
 */
#include "IsdnQ931/Transitions.h"

#include <bit>

namespace JxTech
{

namespace Q931
{

bool CTransition::Fits(const TInput& rInput, const CIsdnStep& rStep) const
{
    // The condition is asked last, so it may rely on the state and the kind of input its row
    // names.
    return (m_uStates & Mask(rStep.m_rCall.m_eState)) != 0 && m_input == rInput &&
           (m_pfnCondition == nullptr || m_pfnCondition(rStep));
}

void CTransition::Run(CIsdnStep& rStep) const
{
    // Each round clears the lowest bit set: with bits 3 and 4, 11000 becomes 10000 and then 0, so
    // two timers are stopped.
    for (uint64_t uTimers = m_uStop; uTimers != 0; uTimers &= uTimers - 1)
    {
        rStep.Stop(static_cast<EIsdnL3TimerId>(std::countr_zero(uTimers)));
    }
    if (m_eSend)
    {
        rStep.Send(*m_eSend, rStep.m_rIes);
    }
    if (m_eStart)
    {
        rStep.Start(*m_eStart);
    }
    if (m_eUp)
    {
        rStep.Up(*m_eUp, rStep.m_rIes, m_nParameter);
    }
    if (m_pfnAction != nullptr)
    {
        m_pfnAction(rStep);
    }
    // Comes last, so the action still finds the call in its old state unless it changes that
    // itself.
    if (m_eNext)
    {
        rStep.ChangeState(*m_eNext);
    }
}

bool RunTransition(const TInput& rInput, CIsdnStep& rStep)
{
    // For other calls this is an empty span, which the loop passes over.
    const TTransitions broadcast = IsOfferedToBus(rStep.m_rCall) ? g_broadcast : TTransitions();
    for (const TTransitions part : {broadcast, g_establishment, g_clearing, g_services, g_supervision})
    {
        for (const CTransition& rTransition : part)
        {
            if (rTransition.Fits(rInput, rStep))
            {
                rTransition.Run(rStep);
                return true;
            }
        }
    }
    return false;
}

} // namespace Q931

} // namespace JxTech
