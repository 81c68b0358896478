#pragma once

#include "DcmCore/CVornHwComponent.h"
#include "hwc_MbPlk/CMbPlkProvisionSupplier.h"

#include <memory>

namespace JxTech
{

class CIsdnManager;

// The gateway's main board: what is on it, its settings, and its devices.
class CMbPlk final : public CVornHwComponent,
                     private IMainboardDatabase,
                     private IHardwareDatabase,
                     private IMbPlkBriPorts
{
public:
    uint32_t GetVersion() const override { return 100023024; }
    const SDescription& GetDescription() const override { return ms_stDESCRIPTION; }

    IHardwareDatabase* SelectFlavor(uint32_t uFlavor) override;
    void ReleaseFlavor() override;
    IMainboardDatabase* GetMainboardDb() override { return this; }
    IHardwareDatabase* GetHwDb() override { return this; }

    void OnInstanceAdded(const SInstance& rstInstance) override;
    void OnInstanceRemoved(const SInstance& rstInstance) override;

private:
    struct SFlavors;
    static const SFlavors ms_astFLAVORS[];

    ~CMbPlk() override = default;

    // Calls the core's manager of this kind.
    template <class TManager, class TCall>
    void Drive(const TCall& call) const;
    void StartBriPorts(CIsdnManager& rManager, const SInstance& rstInstance);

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

    static const SDescription ms_stDESCRIPTION;

    std::unique_ptr<CMbPlkProvisionSupplier> m_pProvision; // Null while no flavour is selected.
    const SFlavors* m_pstFlavors = nullptr;                // Null for a flavour that nobody knows.
    uint32_t m_uMaxSyncSlaves = 0;

    // The settings come on the threads of those who change them, and the core's thread may be waiting for them then.
    CMutex m_mutexBriPorts;
    CIsdnManager* m_pBriPorts = nullptr; // Null while there are none.
};

} // namespace JxTech
