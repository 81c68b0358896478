#include "AnalogLine/CAnalogLineContext.h"

#include "AnalogLine/CAnalogLineState.h"

namespace JxTech
{

CAnalogLineContext::CAnalogLineContext(const SKind& rstKind, unsigned uNbrOfStates)
    : m_rstKind(rstKind), m_vecpStates(uNbrOfStates)
{
}

CAnalogLineContext::~CAnalogLineContext() = default;

void CAnalogLineContext::AddState(std::unique_ptr<CAnalogLineState> pState, const char* pszName, unsigned uParent,
                                  EPlace ePlace)
{
    CAnalogLineState* const pParent = uParent == uNO_STATE ? nullptr : GetState(uParent);
    pState->SetName(pszName);
    pState->SetHierarchy(pParent, nullptr);
    if (ePlace == eDEFAULT_SUB_STATE)
    {
        pParent->SetHierarchy(pParent->GetParent(), pState.get());
    }
    const unsigned uState = pState->GetNumber();
    m_vecpStates[uState] = std::move(pState);
}

CAnalogLineState* CAnalogLineContext::GetState(unsigned uState) const
{
    CAnalogLineState* const pState = uState < m_vecpStates.size() ? m_vecpStates[uState].get() : nullptr;
    JX_ASSERT(pState != nullptr);
    return pState;
}

void CAnalogLineContext::Initialize(const SAnalogLine& rstLine, const SOwner& rstOwner, ILineCtrl* pLineCtrl,
                                    CString strDisplayId)
{
    JX_ASSERT(rstLine.m_uLineId != 0);
    JX_ASSERT(rstLine.m_uChannelId != 0);
    JX_ASSERT(rstLine.m_pCallServicesProvision != nullptr);
    JX_ASSERT(pLineCtrl != nullptr);

    static_cast<SAnalogLine&>(*this) = rstLine;
    m_stOwner = rstOwner;
    m_pLineCtrl = pLineCtrl;
    m_strDisplayId = std::move(strDisplayId);
}

bool CAnalogLineContext::JoinCallManager()
{
    if (!JX_ASSERT(JxSucceeded(m_spCallManager.CreateInstance(CLSID_CCallManager))) ||
        !JX_ASSERT(JxSucceeded(m_spCallInterface.QueryFrom(m_spCallManager.Get()))))
    {
        return false;
    }
    m_spCallManager->RegisterCallInterface(m_id, m_stOwner.m_pCallInterface);
    return true;
}

bool CAnalogLineContext::LeaveCallManager()
{
    if (std::exchange(m_bStopping, true) || m_pCurrentState == nullptr)
    {
        return false;
    }
    m_pCurrentState->DisableLine(true);
    m_spCallManager->UnregisterCallInterface(m_id);
    return true;
}

void CAnalogLineContext::NoteRemoteHold(unsigned uCallId, bool bHeld) const
{
    const CCallTableLock table = LockCallTable();
    if (CCallPeer* const pPeer = table->GetCallPeer(uCallId))
    {
        pPeer->GetProperties().SetPropertyInt(m_rstKind.m_eRemoteHoldProperty, bHeld);
    }
}

} // namespace JxTech
