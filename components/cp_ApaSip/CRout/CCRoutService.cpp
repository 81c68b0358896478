#include "CRout/CCRoutService.h"

#include "CRout/CCRoutProvisionSupplier.h"
#include "Interfaces/CApaSipComponentBase.h"

namespace JxTech
{

namespace
{

constexpr SVornMsgInfo ms_stMAX_REDIRECTION{"MaxRedirectionReach", 10, eSEV_WARNING};
constexpr SVornMsgInfo ms_stMAX_SUB_MAPPING{"MaxSubMappingReach", 20, eSEV_WARNING};

} // namespace

CCRoutService::CCRoutService() = default;

CCRoutService::~CCRoutService()
{
    UnregisterRouter();
}

JxResult CCRoutService::Initialize(CApaSipComponentBase* pComponent)
{
    return CVornService::Initialize({.m_pszTextKey = ms_szTEXT_KEY,
                                     .m_uNumKey = uNUM_KEY,
                                     .m_pComponent = pComponent,
                                     .m_uFlags = eFLAG_MANAGED | eFLAG_ASYNC});
}

void CCRoutService::OnServiceStarting()
{
    OnServiceStopped(); // For what a failed start has left.
    m_pRouter = std::make_unique<CCallRouter>(static_cast<ICallRouterEvent*>(this));
    m_pSupplier = std::make_unique<CCRoutProvisionSupplier>(*m_pRouter);
    m_pSupplier->Initialize(this);
    m_pRouter->SetCallRouterMgr(m_pSupplier.get());
}

void CCRoutService::StartServiceA()
{
    if (JX_ASSERT(JxSucceeded(m_spCallManager.CreateInstance(CLSID_CCallManager))))
    {
        m_spCallManager->RegisterCallRouter(m_pRouter.get());
        m_pSupplier->RefreshAndApplyConfig();
    }
    NotifyStartCompleted(true);
}

void CCRoutService::StopServiceA()
{
    UnregisterRouter();
    NotifyStopCompleted(true);
}

void CCRoutService::OnServiceStopped()
{
    UnregisterRouter();
    m_pSupplier.reset();
    m_pRouter.reset();
}

void CCRoutService::UnregisterRouter()
{
    if (m_spCallManager)
    {
        m_spCallManager->UnregisterCallRouter(m_pRouter.get());
        m_spCallManager.Reset();
    }
}

void CCRoutService::OnRouterEvent(EEvent eEvent, const CString& rstrCall)
{
    if (!IsReleasing())
    {
        PostToThread(
            [=, this] { Notify(eEvent == eTOO_MANY_HOPS ? ms_stMAX_REDIRECTION : ms_stMAX_SUB_MAPPING, {rstrCall}); });
    }
}

} // namespace JxTech
