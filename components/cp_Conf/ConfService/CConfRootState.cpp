#include "ConfService/CConfRootState.h"

#include "ConfBase/FormerSettings.h"
#include "ConfService/CConfService.h"

#include <algorithm>

namespace JxTech
{

CConfRootState::CConfRootState(CConfService& rService) : CConfServiceState("Root", rService)
{
    SetInitialState(m_stopped);
}

bool CConfRootState::HasRoomFor(const CConfRequest& rRequest) const
{
    const auto* const pScripts = std::get_if<CConfScriptsConfiguration>(&rRequest);
    const auto isAlike = [&](const CConfRequest& rOther) {
        const auto* const pOther = std::get_if<CConfScriptsConfiguration>(&rOther);
        return rOther.index() == rRequest.index() && (pScripts == nullptr || pOther->m_eSource == pScripts->m_eSource);
    };
    return static_cast<size_t>(std::ranges::count_if(m_dqRequests, isAlike)) < uMAX_WAITING;
}

void CConfRootState::EvStart()
{
    m_rService.NotifyStartCompleted(true);
}

void CConfRootState::EvRunScriptForRequest(const CString&, CVornConfigRequestInfo& rReply)
{
    m_rService.BuildReply(rReply, CConfService::ms_stBUSY);
}

void CConfRootState::CFrameState::EvServiceStop()
{
    TransitionTo(m_rRoot.m_stopped);
    m_rService.AsyncStopComplete();
}

void CConfRootState::CStoppedState::EntryAction()
{
    m_rRoot.m_dqRequests.clear();
    m_rRoot.m_bStopWaits = false;
}

void CConfRootState::CStoppedState::EvStart()
{
    TransitionTo(m_rRoot.m_starting);
    m_rService.AsyncStartComplete();
}

void CConfRootState::CStartingState::EvServicesStarted()
{
    if (WereFormerSettingsBroughtBack())
    {
        m_rService.GetDatabase().Set(&CConfDatabase::SValues::m_nImageRestoreStatus, CConfDatabase::nRESULT_FAILED);
        m_rService.Notify(CConfService::ms_stRESTORE_FAILED);
    }
    m_rService.GetAutomaticScripts().OnServicesStarted();
    TransitionTo(m_rRoot.m_idle);
}

void CConfRootState::CIdleState::ActivatedAction()
{
    m_rRoot.m_runningRequest.reset();
    if (m_rRoot.m_bStopWaits)
    {
        EvServiceStop();
    }
    else if (m_rService.IsShuttingDown())
    {
        TransitionTo(m_rRoot.m_stopped);
    }
    else if (!m_rRoot.m_dqRequests.empty())
    {
        const CConfRequest request = std::move(m_rRoot.m_dqRequests.front());
        m_rRoot.m_dqRequests.pop_front();
        EvRequest(request);
    }
}

void CConfRootState::CIdleState::EvRequest(const CConfRequest& rRequest)
{
    m_rRoot.m_runningRequest = rRequest;
    if (std::ranges::none_of(m_rRoot.m_vecJobs, [&](const auto& rpJob) { return rpJob->Begin(rRequest); }))
    {
        JX_ASSERT_MSG(false, "No job serves this request.");
        ActivatedAction();
    }
}

void CConfRootState::CIdleState::EvRunScriptForRequest(const CString& rstrScript, CVornConfigRequestInfo& rReply)
{
    CConfigScriptManager manager(m_rService, [this] { m_rService.GetThread()->IAmAlive(); });
    const auto run = [&](CConfigScriptManager::EMode eMode) {
        manager.RunScript("<inline>", rstrScript.CStr(), eMode, rReply.m_strRequester);
        rReply = manager.GetReply();
    };
    run(CConfigScriptManager::EMode::eSIMULATION);
    if (rReply.m_eSeverity > eSEV_ERROR)
    {
        run(CConfigScriptManager::EMode::eREQUEST);
    }
}

} // namespace JxTech
