#include "TelIf/CMwiCtrl.h"

#include "Basic/JxAssert.h"
#include "ECom/ECom.h"

namespace JxTech
{

JxResult CMwiCtrl::InitializeCMwiCtrl()
{
    return JX_ASSERT(JxSucceeded(RegisterECom(CLSID_CMwiCtrl, &Create))) ? resS_OK : resFE_FAIL;
}

void CMwiCtrl::FinalizeCMwiCtrl()
{
    const CMutexLock lock(ms_mutex);
    JX_ASSERT(ms_pInstance == nullptr);
    JX_ASSERT(JxSucceeded(UnregisterECom(CLSID_CMwiCtrl)));
}

JxResult CMwiCtrl::Create(IEComUnknown* pOuterIEComUnknown, CEComDelegatingUnknown** ppObject)
{
    const CMutexLock lock(ms_mutex);
    if (ms_pInstance == nullptr)
    {
        ms_pInstance = new CMwiCtrl(pOuterIEComUnknown);
    }
    else
    {
        ms_pInstance->NonDelegatingAddIfRef();
    }
    *ppObject = ms_pInstance;
    return resS_OK;
}

JxResult CMwiCtrl::NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface)
{
    return OfferIf<IMwiCtrl>(this, riid, ppInterface) ? resS_OK
                                                      : CEComDelegatingUnknown::NonDelegatingQueryIf(riid, ppInterface);
}

// Nobody finds it between its last release and its end.
unsigned CMwiCtrl::NonDelegatingReleaseIfRef()
{
    const CMutexLock lock(ms_mutex);
    return CEComDelegatingUnknown::NonDelegatingReleaseIfRef();
}

void CMwiCtrl::SetMwiUser(const CString& rstrEndpoint, const CString& rstrUser, bool bSet)
{
    const CMutexLock lock(ms_mutex);
    SMwiInfo& rstInfo = m_mapMwiInfo[rstrEndpoint];
    rstInfo.m_bHasUser = bSet;
    if (bSet)
    {
        const CString strFormer = std::exchange(rstInfo.m_strUser, rstrUser);
        if (strFormer == rstrUser)
        {
            return;
        }
        if (!strFormer.IsEmpty())
        {
            // The phone may still show the former user's messages.
            rstInfo.m_eState = eNO_MESSAGE_WAITING;
            Show(rstrEndpoint, rstInfo);
        }
    }
    rstInfo.m_eState = eSTATE_UNKNOWN;
}

bool CMwiCtrl::Show(const CString& rstrEndpoint, const SMwiInfo& rstInfo)
{
    const bool bShows = rstInfo.m_eActivation > eDISABLED && rstInfo.m_pObserver != nullptr;
    if (bShows)
    {
        rstInfo.m_pObserver->EvMwiStateChanged(rstrEndpoint, rstInfo.m_eState, rstInfo.m_eActivation);
    }
    return bShows;
}

bool CMwiCtrl::UpdateMwiState(const CString& rstrUser, EState eState)
{
    const CMutexLock lock(ms_mutex);
    bool bShown = false;
    for (auto& [rstrEndpoint, rstInfo] : m_mapMwiInfo)
    {
        if (!rstrUser.IsEmpty() && rstInfo.m_bHasUser && rstInfo.m_strUser == rstrUser)
        {
            rstInfo.m_eState = eState;
            bShown |= Show(rstrEndpoint, rstInfo);
        }
    }
    return bShown;
}

void CMwiCtrl::SetMwiObserver(const CString& rstrEndpoint, EActivation eActivation, IMwiObserver* pObserver, bool bSet)
{
    const CMutexLock lock(ms_mutex);
    SMwiInfo& rstInfo = m_mapMwiInfo[rstrEndpoint];
    rstInfo.m_eActivation = bSet ? eActivation : eNO_OBSERVER;
    rstInfo.m_pObserver = bSet ? pObserver : nullptr;
    // Also one that is disabled now: it may have a lamp to put out.
    if (rstInfo.m_eState != eSTATE_UNKNOWN && rstInfo.m_pObserver != nullptr)
    {
        pObserver->EvMwiStateChanged(rstrEndpoint, rstInfo.m_eState, eActivation);
    }
}

} // namespace JxTech
