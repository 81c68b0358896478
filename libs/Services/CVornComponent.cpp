#include "Services/CVornComponent.h"

#include "Services/CVornService.h"
#include "Services/IPcmCtrl.h"

namespace JxTech
{

CVornComponent::~CVornComponent() = default;

void CVornComponent::Initialize(const char* pszName, uint16_t uNumKey, uint32_t uVersion)
{
    m_strName = pszName;
    m_uNumKey = uNumKey;
    m_uVersion = uVersion;
}

void CVornComponent::Activate(CVornThread* pThread)
{
    if (m_pThread == nullptr)
    {
        m_pThread = pThread;
        const auto thread = CEComPtr<IEComUnknown>::Attach(pThread->GetIEComUnknown());
        const JxResult res = CEventDriven::Activate(thread.Get());
        JX_ASSERT(JxSucceeded(res));
    }
    const JxResult res = m_ctrl.Publish(m_strName, this, this);
    JX_ASSERT(JxSucceeded(res));
}

void CVornComponent::ComponentStartA()
{
    CreateServices();
    OnComponentStarting();
    if (m_vecServices.IsEmpty())
    {
        ReportStart();
    }
    for (CVornService* pService : m_vecServices)
    {
        pService->DoRegister();
    }
}

void CVornComponent::ServiceRegisterCompleted()
{
    if (++m_uRegisteredServices == m_vecServices.GetSize())
    {
        ReportStart();
    }
}

void CVornComponent::ReportStart() const
{
    const auto spPcm = QueryCtrl<IPcmCtrl>("Pcm");
    if (JX_ASSERT(spPcm != nullptr))
    {
        spPcm->ComponentStartCompletedA(m_uNumKey);
    }
}

void CVornComponent::ComponentStopA()
{
    if (m_vecServices.IsEmpty())
    {
        FinishStop();
        return;
    }
    for (unsigned u = m_vecServices.GetSize(); u-- > 0;)
    {
        (*m_vecServices[u])->DoUnregister(); // The last answer may come at once, and empties the vector.
    }
}

void CVornComponent::ServiceUnregisterCompleted()
{
    if (--m_uRegisteredServices == 0)
    {
        FinishStop();
    }
}

void CVornComponent::FinishStop()
{
    OnComponentStopped();
    ReleaseServices();
    m_ctrl.Withdraw();
    const auto spPcm = QueryCtrl<IPcmCtrl>("Pcm");
    if (JX_ASSERT(spPcm != nullptr))
    {
        spPcm->ComponentStopCompletedA(m_uNumKey);
    }
}

void CVornComponent::ReleaseServices()
{
    for (CVornService* pService : m_vecServices)
    {
        pService->FinalizeAndReleaseA();
    }
    m_vecServices.EraseAll();
    m_uRegisteredServices = 0;
}

void CVornComponent::ReleasionFirstStep()
{
    m_ctrl.Withdraw();
    // After a stop that has taken too long they are still there, and go before their component.
    ReleaseServices();
    PostToThread([this] { CCallOnThread::ReleasionFirstStep(); });
}

} // namespace JxTech
