#pragma once

#include "DcmCore/CVornHwComponent.h"
#include "hwc_MbPlk/CMbPlkProvisionSupplier.h"

#include <memory>

namespace JxTech
{

// The gateway's main board: what is on it, its settings, and its devices.
class CMbPlk final : public CVornHwComponent, private IMainboardDatabase, private IHardwareDatabase, private IMbPlkBriPorts
{
public:
    uint32_t GetVersion() const override { return 100023024; }
    const SDescription& GetDescription() const override { return m_stDescription; }

    IHardwareDatabase* SelectFlavor(uint32_t uFlavor) override;
    void ReleaseFlavor() override;
    IMainboardDatabase* GetMainboardDb() override { return this; }
    IHardwareDatabase* GetHwDb() override { return this; }

    void OnInstanceAdded(const SInstance& rstInstance) override { m_uMaxSyncSlaves = rstInstance.m_uMaxSyncSlaves; }

private:
    ~CMbPlk() override = default;

    bool GetProductName(uint32_t uFlavor, CString& rstrName) override;
    bool GetLedLabel(const CString& rstrLed, CString& rstrLabel) override;
    bool GetLedType(const CString& rstrLed, uint32_t& ruType) override;
    bool GetLedControl(const CString& rstrLed, uint16_t& ruControl) override;
    bool GetPortLabel(const CString& rstrPort, CString& rstrLabel) override;

    bool GetPortLocation(uint32_t uPort, CString& rstrLocation) override;
    bool GetLedPortIndex(const CString& rstrLed, uint8_t& ruPort) override;
    bool GetLedOffset(uint32_t uPort, uint16_t& ruOffset) override;
    uint32_t GetLedStaggerCount() override { return 8; }
    uint32_t GetIsdnControlValue() override { return 0; }
    uint32_t GetMaxSyncSlaves() override { return m_uMaxSyncSlaves; }
    uint32_t GetNbFileSystems() override { return 1; }
    uint32_t GetMaxStorageAllowedKb() override { return 1024; }

    bool SetClockReference(const CString& rstrPort) override;
    CString GetClockReference() override;
    bool SetPowerFeedingEnable(const CString& rstrPort, bool bEnable) override;
    CString GetPowerFeedingState(const CString& rstrPort) override;

    const SDescription m_stDescription{eTYPE_MAINBOARD, 101, "MbPlk", {}};
    std::unique_ptr<CMbPlkProvisionSupplier> m_pProvision; // Null while no flavour is selected.
    uint32_t m_uMaxSyncSlaves = 0;
};

} // namespace JxTech
