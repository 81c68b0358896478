#include "Config/CVornConfigurable.h"

#include "Config/CPersistenceManager.h"
#include "Config/CVornCatalogManager.h"
#include "Config/CVornConfigCtrl.h"
#include "Config/CVornProfile.h"
#include "Config/CVornServiceObjects.h"
#include "Config/FrameworkMessages.h"
#include "Csb/CVornThread.h"
#include "Mix/CMixInitializer.h"

#include <cstdio>

namespace JxTech
{

namespace
{

// Longer than any backup or restore of the whole unit. Every request of the holder begins it anew.
constexpr uint64_t uLOCK_TIMEOUT_MS = 15 * 60 * 1000;

} // namespace

CVornConfigurable::CVornConfigurable()
    : m_pAccess(std::make_unique<CVornConfigAccess>()),
      m_pConfigCtrl(std::make_unique<CVornConfigCtrl>(*this, *m_pAccess)),
      m_pServiceObjects(std::make_unique<CVornServiceObjects>())
{
}

CVornConfigurable::~CVornConfigurable()
{
    for (CVornProvisionSupplier* const pSupplier : m_vecSuppliers)
    {
        pSupplier->m_pConfigurable = nullptr; // It may live longer.
    }
}

// Starting and stopping

JxResult CVornConfigurable::Initialize(CVornThread* pThread, uint16_t uMode)
{
    if (!JX_ASSERT(pThread != nullptr && m_pThread == nullptr))
    {
        return resFE_INVALID_ARGUMENT;
    }
    const auto servicingThread = CEComPtr<IEComUnknown>::Attach(pThread->GetIEComUnknown());
    const JxResult res = Activate(servicingThread.Get());
    if (JxFailed(res))
    {
        return res;
    }
    m_pThread = pThread;
    m_uMode = uMode;
    CVornProfile::Instance()->LoadOnce();
    m_pPersistence = std::make_unique<CPersistenceManager>(GetStorageEntity(), GetTextKey(),
                                                           [this] { PostToThread([this] { OnConfigChanged(); }); });
    return m_pServiceObjects->Initialize(this);
}

JxResult CVornConfigurable::RegisterConfig()
{
    return m_ieConfigCtrl.Publish(GetTextKey(), this, this);
}

void CVornConfigurable::UnregisterConfig()
{
    m_ieConfigCtrl.Withdraw();
}

bool CVornConfigurable::StartConfig()
{
    if (!JX_ASSERT(m_pPersistence != nullptr && !m_bStarted))
    {
        return false;
    }
    m_bStarted = true;
    CVector<SUnalignedUInt16> vecRefused;
    CVector<CString> vecRefusedRows;
    const bool bReadable = m_pPersistence->Load(vecRefused, vecRefusedRows);
    for (CVornProvisionSupplier* const pSupplier : m_vecSuppliers)
    {
        pSupplier->StartObjects();
    }
    m_pPersistence->OnStarted();
    SetNeedRestart(false);

    // Only now does the service know what it may tell.
    if (!bReadable)
    {
        TellLoss(ms_stCONFIG_FILE_BROKEN, m_pPersistence->GetPath());
    }
    for (const SUnalignedUInt16 uObject : vecRefused)
    {
        TellRefused(uObject);
    }
    for (const CString& rstrRow : vecRefusedRows)
    {
        TellLoss(ms_stCONFIG_ROW_REFUSED, rstrRow);
    }

    GetEventDispatcher<CButtonEventDispatcher>().RegisterListener(this, this);
    GetEventDispatcher<CUsersConfigEventDispatcher>().RegisterListener(this, this);
    EvUserAccessRightsChangedA();
    return JxSucceeded(m_configCtrl.Publish(GetTextKey(), this, this));
}

void CVornConfigurable::StopConfig()
{
    if (!m_bStarted)
    {
        return;
    }
    m_bStarted = false;
    m_configCtrl.Withdraw();
    GetEventDispatcher<CButtonEventDispatcher>().UnregisterListener(this);
    GetEventDispatcher<CUsersConfigEventDispatcher>().UnregisterListener(this);
    m_pITimerService->DropAllTimers(&m_timers);
    m_pAccess->ReleaseLock();

    if (JxFailed(m_pPersistence->Save()))
    {
        TellLoss(ms_stCONFIG_NOT_SAVED, m_pPersistence->GetPath());
    }
    m_pPersistence->Stop(); // The rows that go now are no change.
    for (unsigned u = m_vecSuppliers.GetSize(); u-- > 0;)
    {
        (*m_vecSuppliers[u])->StopObjects();
    }
}

void CVornConfigurable::ReleasionSecondStep()
{
    m_pITimerService->DropAllTimers(&m_timers); // Also who was never started may have been locked.
    CCallOnThread::ReleasionSecondStep();
}

void CVornConfigurable::AttachProvisionSupplier(CVornProvisionSupplier* pSupplier)
{
    // The objects of every service come first, whoever was faster: the others may already have something to tell.
    m_vecSuppliers.Insert(pSupplier == m_pServiceObjects.get() ? 0 : m_vecSuppliers.GetSize(), 1, &pSupplier);
}

void CVornConfigurable::DetachProvisionSupplier(CVornProvisionSupplier* pSupplier)
{
    m_vecSuppliers.Erase(m_vecSuppliers.Find(0, pSupplier));
}

// Messages to the operator

void CVornConfigurable::Notify(const SVornMsgInfo& rstMessage, CVornMsgArguments arguments) const
{
    if (m_pServiceObjects->IsNotified(rstMessage.m_eSeverity))
    {
        VornSendMessage(GetComponentTextKey(), GetCatalogEntity(), GetNumKey(), GetTextKey(), rstMessage, arguments);
    }
}

void CVornConfigurable::TellLoss(const SVornMsgInfo& rstMessage, const CString& rstrWhat) const
{
    CVornConfigRequestInfo text;
    BuildReply(text, rstMessage, {rstrWhat});
    fprintf(stderr, "%s: %s\n", GetTextKey(), text.m_strText.CStr());
    Notify(rstMessage, {rstrWhat});
}

void CVornConfigurable::TellRefused(SUnalignedUInt16 uObject) const
{
    TellLoss(ms_stCONFIG_VALUE_REFUSED, CString(GetMixObject(uObject).GetIdentifier()));
}

void CVornConfigurable::BuildReply(CVornConfigRequestInfo& rReply, const SVornMsgInfo& rstMessage,
                                   CVornMsgArguments arguments) const
{
    if (rstMessage.m_eSeverity < rReply.m_eSeverity)
    {
        rReply.m_strKey = rstMessage.m_pszKey;
        rReply.m_uId = rstMessage.m_uId;
        rReply.m_eSeverity = rstMessage.m_eSeverity;
        rReply.m_strText = CVornCatalogManager::Instance()->GetMessageDisplayText(
            GetComponentTextKey(), GetTextKey(), rstMessage, GetCatalogEntity(), arguments);
    }
}

// State

bool CVornConfigurable::MayWrite(const CString& rstrUser, SUnalignedUInt16 uObject) const
{
    return m_pAccess->MayWrite(rstrUser, uObject);
}

void CVornConfigurable::SetNeedRestart(bool bNeedRestart)
{
    m_pServiceObjects->SetNeedRestart(bNeedRestart);
}

bool CVornConfigurable::IsRestartNeededS()
{
    return m_pServiceObjects->IsRestartNeeded();
}

uint32_t CVornConfigurable::GetPrivateEnterpriseNumber() const
{
    return CVornProfile::Instance()->GetPrivateEnterpriseNumber();
}

void CVornConfigurable::STimers::Start(ETimer eTimer, uint64_t uTimeoutMs)
{
    m_rConfigurable.m_pITimerService->StartTimer(this, eTimer, uTimeoutMs, nullptr, ITimerService::eONCE);
}

void CVornConfigurable::STimers::EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void*)
{
    if (!bStopped)
    {
        uTimer == eSAVE ? m_rConfigurable.OnConfigChanged() : m_rConfigurable.m_pAccess->ReleaseLock();
    }
}

void CVornConfigurable::OnConfigChanged()
{
    if (!m_bStarted)
    {
        return;
    }
    const uint64_t uDelayMs = m_pPersistence->GetSaveDelayMs();
    if (uDelayMs != 0)
    {
        m_timers.Start(STimers::eSAVE, uDelayMs);
    }
    else if (JxFailed(m_pPersistence->Save()))
    {
        TellLoss(ms_stCONFIG_NOT_SAVED, m_pPersistence->GetPath());
    }
}

// Events

void CVornConfigurable::EvUserAccessRightsChangedA()
{
    IUsersConfigEvents::CRights mapRights;
    GetEventDispatcher<CUsersConfigEventDispatcher>().GetUserAccessRightsS(mapRights);
    m_pAccess->SetRights(std::move(mapRights));
}

void CVornConfigurable::EvButtonStateChangedA(EButtonState eState)
{
    if ((m_uMode & uMODE_BUTTON) != 0)
    {
        OnButtonState(eState);
    }
    else if ((m_uMode & uMODE_PARTIAL_RESET) != 0 && eState == eBUTTON_PARTIAL_RESET)
    {
        for (CVornProvisionSupplier* const pSupplier : m_vecSuppliers)
        {
            pSupplier->OnPartialReset();
        }
    }
}

// The lock

bool CVornConfigurable::LockConfig(const CString& rstrUser)
{
    const bool bLocked = m_pAccess->Lock(rstrUser);
    RenewLock(rstrUser);
    return bLocked;
}

bool CVornConfigurable::UnlockConfig(const CString& rstrUser)
{
    return m_pAccess->Unlock(rstrUser);
}

void CVornConfigurable::RenewLock(const CString& rstrUser)
{
    if (m_pAccess->IsLockedBy(rstrUser))
    {
        m_timers.Start(STimers::eUNLOCK, uLOCK_TIMEOUT_MS);
    }
}

void CVornConfigurable::LockConfigA(const CString& rstrRequester, const CString& rstrUser)
{
    const bool bLocked = LockConfig(rstrUser);
    if (const auto spCallback = QueryCtrl<IVornConfigCallbackCtrl>(rstrRequester))
    {
        spCallback->EvConfigLockResult(GetNumKey(), bLocked);
    }
}

void CVornConfigurable::UnlockConfigA(const CString& rstrRequester, const CString& rstrUser)
{
    const bool bUnlocked = UnlockConfig(rstrUser);
    if (const auto spCallback = QueryCtrl<IVornConfigCallbackCtrl>(rstrRequester))
    {
        spCallback->EvConfigUnlockResult(GetNumKey(), bUnlocked);
    }
}

// The configuration as text

void CVornConfigurable::BeginRequest(CVornConfigRequestInfo& rReply)
{
    // What an earlier request has left in it says nothing about this one.
    CVornConfigRequestInfo reply;
    reply.m_strRequester = rReply.m_strRequester;
    reply.m_bValidateOnly = rReply.m_bValidateOnly;
    rReply = reply;
    RenewLock(rReply.m_strRequester);
}

JxResult CVornConfigurable::SetValueS(const CVornConfigObjectId& rObject, const CMixValue& rValue,
                                      CVornConfigRequestInfo& rReply)
{
    BeginRequest(rReply);
    return m_pConfigCtrl->SetValue(rObject, rValue, rReply);
}

JxResult CVornConfigurable::RequestS(const CVornConfigObjectId& rObject, const CString& rstrArguments,
                                     CVornConfigRequestInfo& rReply, CMixValue& rResult)
{
    BeginRequest(rReply);
    return m_pConfigCtrl->Request(rObject, rstrArguments, rReply, rResult);
}

JxResult CVornConfigurable::ImportConfigS(const CBlob& rblobText)
{
    return m_pPersistence->Import(rblobText.View());
}

JxResult CVornConfigurable::ExportConfigS(CBlob& rblobText)
{
    return m_pPersistence->Export(rblobText);
}

JxResult CVornConfigurable::ResetConfigS()
{
    return m_pPersistence->Reset();
}

JxResult CVornConfigurable::ExportCurrentConfigS(const CString& rstrUser, bool bAll,
                                                 CVector<CVornConfigCommandId>& rvecLines)
{
    if (!m_bStarted)
    {
        // Its objects are not there. Silence would look like a service without settings.
        rvecLines.Append(CVornConfigCommandId::Text(CString("# ") + GetTextKey() +
                                                    ": not running, its settings are not in this export."));
        return resS_OK;
    }
    m_pConfigCtrl->Export(rstrUser, bAll, m_vecSuppliers, rvecLines);
    return resS_OK;
}

} // namespace JxTech
