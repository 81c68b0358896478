#include "PcmCore/CComponentInfo.h"

#include "Events/IComponentEvents.h"

#include <algorithm>
#include <cstdio>

namespace JxTech
{

CPcmCore::CPcmCore(uint32_t uPatienceMs) : m_uPatienceMs(uPatienceMs) {}

CPcmCore::~CPcmCore() = default;

bool CPcmCore::RegisterComponent(CVornComponent* pComponent, bool bStart, uint32_t uWatchdogMs)
{
    if (Find(pComponent->GetNumKey()) != nullptr)
    {
        return false;
    }
    return JxSucceeded(
        m_vecComponents.Append(std::make_unique<CComponentInfo>(*this, pComponent, bStart, uWatchdogMs)));
}

void CPcmCore::Start(CVornComponent* pServiceControl)
{
    InitializeWrapper();
    JX_ASSERT(JxSucceeded(m_ctrl.Publish("Pcm", this, this)));

    JX_ASSERT(RegisterComponent(pServiceControl, true, uWATCHDOG_MS));
    m_pServiceControl = Find(pServiceControl->GetNumKey());
    for (const std::unique_ptr<CComponentInfo>& rpInfo : m_vecComponents)
    {
        rpInfo->StartThread();
    }
}

void CPcmCore::ComponentStartCompletedA(uint16_t uComponent)
{
    CComponentInfo* pInfo = Find(uComponent);
    if (!JX_ASSERT(pInfo != nullptr))
    {
        return;
    }
    pInfo->PrivEvStartCompleted(true);

    auto& rEvents = GetEventDispatcher<CComponentEventDispatcher>();
    if (m_eState == EState::eRUNNING)
    {
        rEvents.EvComponentStarted(pInfo->GetName());
    }
    else if (m_eState == EState::eSTARTING &&
             std::ranges::all_of(m_vecComponents, [](const std::unique_ptr<CComponentInfo>& rpInfo) {
                 return rpInfo->IsStarted() || rpInfo->GetDesiredState() != CComponentInfo::eDESIRED_STARTED;
             }))
    {
        m_eState = EState::eRUNNING;
        rEvents.EvComponentsRestartCompleted();
    }
}

void CPcmCore::ComponentStopCompletedA(uint16_t uComponent)
{
    CComponentInfo* pInfo = Find(uComponent);
    if (!JX_ASSERT(pInfo != nullptr))
    {
        return;
    }
    pInfo->OnStopCompleted();
    if (m_eState == EState::eRUNNING)
    {
        GetEventDispatcher<CComponentEventDispatcher>().EvComponentStopped(pInfo->GetName());
    }
    FinalizeWhenStopped();
}

void CPcmCore::ShutdownA()
{
    if (m_eState == EState::eSHUTTING_DOWN || m_eState == EState::eDONE)
    {
        return;
    }
    m_eState = EState::eSHUTTING_DOWN;
    puts("******************************************************\n"
         "**************    Shutdown initiated    **************\n"
         "******************************************************");
    GetEventDispatcher<CComponentEventDispatcher>().EvComponentsShutdown();

    for (const std::unique_ptr<CComponentInfo>& rpInfo : m_vecComponents)
    {
        if (rpInfo->GetCurrentState() == CComponentInfo::eSTATE_STARTING)
        {
            rpInfo->LimitTime();
        }
        rpInfo->SetDesiredState(CComponentInfo::eDESIRED_STOPPED);
    }
    FinalizeWhenStopped();
}

void CPcmCore::StartComponentA(const CString& rstrComponent)
{
    SetDesiredState(rstrComponent, true);
}

void CPcmCore::StopComponentA(const CString& rstrComponent)
{
    SetDesiredState(rstrComponent, false);
}

void CPcmCore::SetDesiredState(const CString& rstrComponent, bool bStarted)
{
    const auto itInfo = std::ranges::find_if(m_vecComponents, [&](const std::unique_ptr<CComponentInfo>& rpInfo) {
        return rpInfo->GetName() == rstrComponent;
    });
    if (m_eState == EState::eRUNNING && itInfo != m_vecComponents.end())
    {
        (*itInfo)->SetDesiredState(bStarted ? CComponentInfo::eDESIRED_STARTED : CComponentInfo::eDESIRED_STOPPED);
    }
}

CPcmCore::CComponentInfo* CPcmCore::Find(uint16_t uComponent) const
{
    const auto itInfo = std::ranges::find_if(m_vecComponents, [&](const std::unique_ptr<CComponentInfo>& rpInfo) {
        return rpInfo->GetNumKey() == uComponent;
    });
    return itInfo == m_vecComponents.end() ? nullptr : itInfo->get();
}

bool CPcmCore::IsAnyRunningBut(const CComponentInfo* pOne) const
{
    return std::ranges::any_of(m_vecComponents, [&](const std::unique_ptr<CComponentInfo>& rpInfo) {
        return rpInfo.get() != pOne && rpInfo->IsRunning();
    });
}

void CPcmCore::FinalizeWhenStopped()
{
    if (m_eState != EState::eSHUTTING_DOWN || IsAnyRunningBut(nullptr))
    {
        return;
    }
    m_eState = EState::eDONE;
    // The components must not go while one of them is being served.
    PostToThread([this] {
        m_vecComponents.EraseAll(); // In order, the service control manager's last.
        m_ctrl.Withdraw();
        Deactivate();
    });
}

} // namespace JxTech
