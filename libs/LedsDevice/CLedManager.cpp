#include "LedsDevice/CLedManager.h"

#include "Basic/FrameworkTraceNodes.h"
#include "DcmCore/BoardDevices.h"
#include "platform/Device.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

namespace JxTech
{

namespace
{

constexpr unsigned uFAILURE_TIMER = 0;
constexpr uint64_t uFAILURE_MS = 8000;

bool IsRescue(const CString& rstrNetwork)
{
    return rstrNetwork.CaseInsCmp("Rescue") == 0;
}

template <class TCall>
void ForEachEventFamily(const TCall& call)
{
    call(GetEventDispatcher<CComponentEventDispatcher>());
    call(GetEventDispatcher<CButtonEventDispatcher>());
    call(GetEventDispatcher<CFirmwarePackEventDispatcher>());
    call(GetEventDispatcher<CTelephonyAdminEventDispatcher>());
    call(GetEventDispatcher<CIfTableEventDispatcher>());
    call(GetEventDispatcher<CAutoConfigEventDispatcher>());
}

void WriteLed(const CString& rstrDevice, const SLedSetting& rstSetting)
{
    const int nDevice = OpenDevice(rstrDevice.CStr(), O_WRONLY);
    if (!JX_ASSERT_ERRNO(nDevice != -1, errno))
    {
        return;
    }
    const CString strText = BuildLedText(rstSetting);
    WriteDevice(nDevice, strText.CStr(), strText.GetSize());
    close(nDevice);
}

} // namespace

IVornDeviceManager* CLedManager::Create(CDcmCore* pCore)
{
    CLedManager* const pThis = new CLedManager(*pCore);
    JX_ASSERT(JxSucceeded(pThis->Activate(CEComPtr<IEComUnknown>::Attach(pCore->GetIEComUnknown()).Get())));
    ForEachEventFamily([pThis](auto& rDispatcher) { rDispatcher.RegisterListener(pThis, pThis); });
    pThis->m_bComponentsStarting = !GetEventDispatcher<CComponentEventDispatcher>().IsComponentsRestartCompleted();
    GetEventDispatcher<CButtonEventDispatcher>().GetButtonStatus(pThis->m_eButtonState);
    return pThis;
}

void CLedManager::Delete(IVornDeviceManager* pManager)
{
    CLedManager* const pThis = static_cast<CLedManager*>(pManager);
    ForEachEventFamily([pThis](auto& rDispatcher) { rDispatcher.UnregisterListener(pThis); });
    pThis->FinalizeAndReleaseA();
}

void CLedManager::OnComponentAdded(const CVornHwComponent::SInstance& rstBoard)
{
    IHardwareDatabase* const pHwDb = m_rCore.GetHwDb(rstBoard.m_uHwType);
    IMainboardDatabase* const pMainboardHwDb = m_rCore.GetMainboardHwDb();
    if (!JX_ASSERT(pHwDb != nullptr && pMainboardHwDb != nullptr))
    {
        return;
    }
    m_mapSlots.Insert(rstBoard.m_uPortIndex, {});
    uint16_t uBase = 0;
    pMainboardHwDb->GetLedOffset(rstBoard.m_uPortIndex, uBase);

    CDriverParser board(rstBoard.m_strDeviceFile);
    for (const SBoardDevice& rstDevice : ReadBoardDevices(board, "led"))
    {
        CString strLabel;
        SLedInfo stLed{{}, rstDevice.m_strDevice, 0, rstBoard.m_uPortIndex, 0};
        pHwDb->GetLedLabel(rstDevice.m_strName, strLabel);
        pHwDb->GetLedType(rstDevice.m_strName, stLed.m_uType);
        pHwDb->GetLedControl(rstDevice.m_strName, stLed.m_uPosition);
        stLed.m_strName = GetDisplayName(rstBoard.m_strLocation, strLabel);
        stLed.m_uPosition += uBase;
        if (rstBoard.m_uPortIndex == 0)
        {
            // The main board may have the LEDs of those that are plugged into it.
            pMainboardHwDb->GetLedPortIndex(rstDevice.m_strName, stLed.m_uPortIndex);
        }
        m_vecLeds.Append(stLed);
    }
}

void CLedManager::OnComponentRemoved(const CVornHwComponent::SInstance& rstBoard)
{
    m_mapSlots.EraseElement(rstBoard.m_uPortIndex);
    EraseDevicesOf(rstBoard, m_vecLeds);
}

template <typename T, typename TValue>
void CLedManager::Show(T& rState, const TValue& rValue)
{
    rState = rValue;
    RefreshLeds();
}

void CLedManager::EvButtonStateChangedA(EButtonState eState)
{
    Show(m_eButtonState, eState);
}

void CLedManager::EvComponentsRestartCompleted()
{
    Show(m_bComponentsStarting, false);
}

void CLedManager::EvComponentsShutdown()
{
    Show(m_bComponentsStarting, true);
}

void CLedManager::EvInstallStartedA()
{
    Show(m_bFirmwareInstalling, true);
}

void CLedManager::EvInstallOperationResultA(EInstallResult eResult, uint16_t, uint32_t)
{
    if (eResult == eINSTALL_ALREADY_IN_PROGRESS)
    {
        return; // That one goes on.
    }
    m_bFirmwareInstalling = false;
    if (eResult != eINSTALL_SUCCESS)
    {
        m_pITimerService->StartTimer(this, uFAILURE_TIMER, uFAILURE_MS, nullptr, ITimerService::eONCE);
    }
    Show(m_bFirmwareFailed, eResult != eINSTALL_SUCCESS);
}

void CLedManager::EvTimerServiceMgrAwaken(bool bStopped, unsigned, void*)
{
    if (!bStopped)
    {
        Show(m_bFirmwareFailed, false);
    }
}

void CLedManager::EvRecoveryBootA()
{
    Show(m_bRecoveryBoot, true);
}

void CLedManager::EvSlotUsageStateChangedA(uint8_t uSlot, EUsageState eState)
{
    SSlot* const pstSlot = m_mapSlots.FindPtr(uSlot);
    if (JX_ASSERT(pstSlot != nullptr))
    {
        Show(pstSlot->m_bInUse, eState == eUSAGE_BUSY || eState == eUSAGE_ACTIVE);
    }
}

void CLedManager::EvSlotOpStateChangedA(uint8_t uSlot, EOpState eState)
{
    SSlot* const pstSlot = m_mapSlots.FindPtr(uSlot);
    if (JX_ASSERT(pstSlot != nullptr))
    {
        Show(pstSlot->m_eOpState, eState);
    }
}

void CLedManager::EvUnitAdminStateChangedA(EAdminState eState)
{
    Show(m_eUnitAdminState, eState);
}

void CLedManager::EvNetworkAddedA(uint32_t, const CSocketAddr&, const CString& rstrNetwork)
{
    Show(m_bRescueNetwork, m_bRescueNetwork || IsRescue(rstrNetwork));
}

void CLedManager::EvNetworkRemovedA(uint32_t, const CSocketAddr&, const CString& rstrNetwork)
{
    Show(m_bRescueNetwork, m_bRescueNetwork && !IsRescue(rstrNetwork));
}

void CLedManager::EvAutoConfigStartedA(const CString& rstrNetwork)
{
    m_setAutoConfiguring.Insert(rstrNetwork);
    RefreshLeds();
}

void CLedManager::EvAutoConfigStoppedA(const CString& rstrNetwork)
{
    m_setAutoConfiguring.EraseElement(rstrNetwork);
    RefreshLeds();
}

void CLedManager::EvAutoConfigCompletedA(const CString& rstrNetwork)
{
    EvAutoConfigStoppedA(rstrNetwork);
}

void CLedManager::RefreshLeds()
{
    for (const SLedInfo& rstLed : m_vecLeds)
    {
        WriteLed(rstLed.m_strDevice, Choose(rstLed));
    }
}

// What is more urgent comes first, and has all LEDs.
SLedSetting CLedManager::Choose(const SLedInfo& rstLed) const
{
    const bool bPower = rstLed.m_uType == eLED_TYPE_POWER;
    if (m_rCore.IsFactorySettingsRequested())
    {
        return {eLED_PATTERN_STEADY, eLED_COLOR_ON};
    }
    switch (m_eButtonState)
    {
    case eBUTTON_RESTART_ARMED:
        return bPower ? SLedSetting{eLED_PATTERN_BLINK, eLED_COLOR_GREEN} : SLedSetting{};
    case eBUTTON_PARTIAL_RESET_ARMED:
        return {eLED_PATTERN_BLINK, eLED_COLOR_ON};
    case eBUTTON_DEFAULT_RESET_ARMED:
    case eBUTTON_DEFAULT_RESET:
        return {eLED_PATTERN_STEADY, eLED_COLOR_ON};
    default:
        break;
    }
    if (m_bFirmwareInstalling)
    {
        // They flash one after the other.
        return {eLED_PATTERN_SHORT_FLASH, eLED_COLOR_ON, static_cast<uint16_t>(rstLed.m_uPosition % 100)};
    }
    if (m_bFirmwareFailed)
    {
        return ShowFirmwareFailure(rstLed);
    }
    return m_bRescueNetwork ? ShowRescueNetwork(rstLed) : ShowUnitState(rstLed);
}

// Groups of neighbours blink in turn.
SLedSetting CLedManager::ShowFirmwareFailure(const SLedInfo& rstLed) const
{
    IMainboardDatabase* const pMainboardHwDb = m_rCore.GetMainboardHwDb();
    const uint32_t uGroup = pMainboardHwDb == nullptr ? 0 : pMainboardHwDb->GetLedStaggerCount();
    const bool bSecond = uGroup != 0 && rstLed.m_uPosition / uGroup % 2 != 0;
    return {eLED_PATTERN_SLOW_BLINK, eLED_COLOR_ON, static_cast<uint16_t>(bSecond ? 50 : 0)};
}

SLedSetting CLedManager::ShowRescueNetwork(const SLedInfo& rstLed) const
{
    const bool bHasReadyLed = std::ranges::find(m_vecLeds, eLED_TYPE_READY, &SLedInfo::m_uType) != m_vecLeds.end();
    if (rstLed.m_uType == eLED_TYPE_POWER || rstLed.m_uType == (bHasReadyLed ? eLED_TYPE_READY : eLED_TYPE_IN_USE))
    {
        return {eLED_PATTERN_LONG_FLASH, eLED_COLOR_ON};
    }
    return {rstLed.m_uType == eLED_TYPE_ETHERNET ? eLED_PATTERN_HARDWARE : eLED_PATTERN_OFF};
}

SLedSetting CLedManager::ShowUnitState(const SLedInfo& rstLed) const
{
    const SSlot* const pstSlot = m_mapSlots.FindPtr(rstLed.m_uPortIndex);
    const SSlot stSlot = pstSlot == nullptr ? SSlot() : *pstSlot;
    switch (rstLed.m_uType)
    {
    case eLED_TYPE_POWER:
        return ShowPower();
    case eLED_TYPE_IN_USE:
        return ShowInUse(stSlot);
    case eLED_TYPE_READY:
        return stSlot.m_eOpState == eOP_ENABLED             ? SLedSetting{eLED_PATTERN_STEADY, eLED_COLOR_GREEN}
               : stSlot.m_eOpState == eOP_PARTIALLY_ENABLED ? SLedSetting{eLED_PATTERN_FAST_BLINK, eLED_COLOR_GREEN}
                                                            : SLedSetting{};
    case eLED_TYPE_LINE_LINK:
    case eLED_TYPE_ETHERNET:
        return {eLED_PATTERN_HARDWARE};
    case eLED_TYPE_DARK_4:
    case eLED_TYPE_DARK_6:
        return {};
    default:
        JxTrace3(nullptr, g_stAllTracesNode, "CLedManager: Unknown LED %s (%s)\n", rstLed.m_strName.CStr(),
                 rstLed.m_strDevice.CStr());
        return {};
    }
}

SLedSetting CLedManager::ShowPower() const
{
    const ELedPattern ePattern = m_bComponentsStarting             ? eLED_PATTERN_BLINK
                                 : m_bRecoveryBoot                 ? eLED_PATTERN_FAST_BLINK
                                 : !m_setAutoConfiguring.IsEmpty() ? eLED_PATTERN_SLOW_BLINK
                                                                   : eLED_PATTERN_STEADY;
    return {ePattern, eLED_COLOR_GREEN};
}

SLedSetting CLedManager::ShowInUse(const SSlot& rstSlot) const
{
    switch (m_eUnitAdminState)
    {
    case eADMIN_LOCKED:
        return {eLED_PATTERN_BLINK, eLED_COLOR_YELLOW};
    case eADMIN_SHUTTING_DOWN:
        return {eLED_PATTERN_STEADY, eLED_COLOR_YELLOW};
    default:
        return rstSlot.m_bInUse ? SLedSetting{eLED_PATTERN_STEADY, eLED_COLOR_ON} : SLedSetting{};
    }
}

} // namespace JxTech
