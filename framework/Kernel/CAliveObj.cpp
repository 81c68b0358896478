#include "Kernel/CAliveObj.h"

#include "Basic/JxAssert.h"

namespace JxTech
{

CAliveObj::~CAliveObj()
{
    JX_ASSERT(m_eAliveState != EAliveState::eALIVE);
}

JxResult CAliveObj::Activate(const char* pszName, unsigned uStackSize, EPriority ePriority)
{
    EAliveState eFormer = m_eAliveState;
    if (eFormer == EAliveState::eALIVE || !m_eAliveState.compare_exchange_strong(eFormer, EAliveState::eALIVE))
    {
        return resFE_INVALID_STATE;
    }
    const JxResult res = StartThread(AliveBody, this, pszName, uStackSize, ePriority);
    if (JxFailed(res))
    {
        m_eAliveState = eFormer;
        return res;
    }
    // Behavior may end with the object's destruction, so it begins only now that nothing here needs it any more.
    m_semGo.Signal();
    return resS_OK;
}

void* CAliveObj::AliveBody(void* pThis)
{
    CAliveObj& rThis = *static_cast<CAliveObj*>(pThis);
    rThis.m_semGo.Wait();
    rThis.Behavior();
    rThis.m_eAliveState = EAliveState::eENDED;
    rThis.OnBehaviorEnded();
    return nullptr;
}

} // namespace JxTech
