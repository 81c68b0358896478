#pragma once

#include "DcmCore/CVornHwComponent.h"
#include "Events/IAutoConfigEvents.h"
#include "Events/IComponentEvents.h"
#include "Events/IFirmwarePackEvents.h"
#include "Events/IIfTableEvents.h"
#include "Events/ITelephonyAdminEvents.h"
#include "LedsDevice/LedText.h"

namespace JxTech
{

// Shows the state of the unit on its front LEDs. It learns the state from the events of others.
class CLedManager final : public CEventDriven,
                          public IVornDeviceManager,
                          private IButtonEvents,
                          private IComponentEvents,
                          private IFirmwarePackEvents,
                          private ITelephonyAdminEvents,
                          private IIfTableEvents,
                          private IAutoConfigEvents
{
public:
    static IVornDeviceManager* Create(CDcmCore* pCore);
    static void Delete(IVornDeviceManager* pManager);

    // The LEDs of a board show what their drivers were told last, until the next event.
    void OnComponentAdded(const CVornHwComponent::SInstance& rstBoard);
    void OnComponentRemoved(const CVornHwComponent::SInstance& rstBoard);

private:
    enum ELedType : uint32_t
    {
        eLED_TYPE_IN_USE = 1,
        eLED_TYPE_LINE_LINK = 2,
        eLED_TYPE_POWER = 3,
        eLED_TYPE_DARK_4 = 4,
        eLED_TYPE_ETHERNET = 5,
        eLED_TYPE_DARK_6 = 6,
        eLED_TYPE_READY = 7
    };
    struct SLedInfo
    {
        CString m_strName;
        CString m_strDevice;  // Its driver file.
        uint32_t m_uType;     // An ELedType, or any other number for an LED that nobody knows.
        uint8_t m_uPortIndex; // Of its board, which is its slot in the telephony's events; 0 is the main board.
        uint16_t m_uPosition; // On the front.
    };
    struct SSlot
    {
        bool m_bInUse = false;
        EOpState m_eOpState = eOP_DISABLED;
    };

    explicit CLedManager(CDcmCore& rCore) : m_rCore(rCore) {}
    ~CLedManager() override = default;

    void EvButtonStateChangedA(EButtonState eState) override;
    void EvComponentsRestartCompleted() override;
    void EvComponentsShutdown() override;
    void EvInstallStartedA() override;
    void EvInstallOperationResultA(EInstallResult eResult, uint16_t uRequester, uint32_t uTransferId) override;
    void EvRecoveryBootA() override;
    void EvSlotUsageStateChangedA(uint8_t uSlot, EUsageState eState) override;
    void EvSlotOpStateChangedA(uint8_t uSlot, EOpState eState) override;
    void EvUnitAdminStateChangedA(EAdminState eState) override;
    void EvNetworkAddedA(uint32_t uLink, const CSocketAddr& rAddress, const CString& rstrNetwork) override;
    void EvNetworkRemovedA(uint32_t uLink, const CSocketAddr& rAddress, const CString& rstrNetwork) override;
    void EvAutoConfigStartedA(const CString& rstrNetwork) override;
    void EvAutoConfigStoppedA(const CString& rstrNetwork) override;
    void EvAutoConfigCompletedA(const CString& rstrNetwork) override;
    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;

    // A change of the state is shown at once.
    template <typename T, typename TValue>
    void Show(T& rState, const TValue& rValue);
    void RefreshLeds();
    SLedSetting Choose(const SLedInfo& rstLed) const;
    SLedSetting ShowFirmwareFailure(const SLedInfo& rstLed) const;
    SLedSetting ShowRescueNetwork(const SLedInfo& rstLed) const;
    SLedSetting ShowUnitState(const SLedInfo& rstLed) const;
    SLedSetting ShowPower() const;
    SLedSetting ShowInUse(const SSlot& rstSlot) const;

    CDcmCore& m_rCore;
    CVector<SLedInfo> m_vecLeds;
    CMap<uint8_t, SSlot> m_mapSlots;       // Of the boards, by their port index.
    CAATree<CString> m_setAutoConfiguring; // Networks.
    EButtonState m_eButtonState = eBUTTON_UNKNOWN;
    EAdminState m_eUnitAdminState = eADMIN_NONE;
    bool m_bComponentsStarting = true;
    bool m_bFirmwareInstalling = false;
    bool m_bFirmwareFailed = false; // For a few seconds.
    bool m_bRecoveryBoot = false;
    bool m_bRescueNetwork = false;
};

} // namespace JxTech
