#pragma once

#include "Config/CVornConfigurable.h"
#include "DcmCore/IHardwareDatabase.h"
#include "DcmCore/IVornDeviceManager.h"

namespace JxTech
{

class CDcmCore;

// The software side of one kind of board. Everything runs on the thread "DcmCore", which releases it at the end.
class CVornHwComponent : public CVornConfigurable
{
public:
    enum EType : uint32_t
    {
        eTYPE_MAINBOARD = 1
    };

    struct SDescription
    {
        EType m_eType;
        uint32_t m_uHwType; // As a board reports it.
        CString m_strName;
        CVector<IVornDeviceManager::SDesc> m_vecDeviceManagers; // Those that it needs, in the order of their making.
    };

    // One board that has been found.
    struct SInstance
    {
        uint32_t m_uHwType = 0;
        CString m_strName;
        uint32_t m_uFlavor = 0;
        CString m_strRevision;
        CString m_strProductName;
        CString m_strSerialNumber;
        CString m_strLocation;    // Empty for the main board.
        uint8_t m_uPortIndex = 0; // 0: the main board.
        CString m_strDeviceFile;
        uint32_t m_uMaxSyncSlaves = 0;
    };

    // Before anything else is asked.
    JxResult Initialize(CDcmCore* pCore);

    uint16_t GetNumKey() const override { return static_cast<uint16_t>(GetDescription().m_uHwType + 40000); }
    const char* GetTextKey() const override { return GetDescription().m_strName.CStr(); }
    const char* GetComponentTextKey() const override { return GetTextKey(); }
    EVornStorageEntity GetCatalogEntity() const override { return eSTORAGE_ENTITY_HW_COMPONENTS; }
    EVornStorageEntity GetStorageEntity() const override { return eSTORAGE_ENTITY_HW_COMPONENTS; }

    virtual uint32_t GetVersion() const = 0;
    virtual const SDescription& GetDescription() const = 0;

    // From SelectFlavor to ReleaseFlavor the component serves boards of this flavour. The databases stay its own.
    virtual IHardwareDatabase* SelectFlavor(uint32_t uFlavor) = 0;
    virtual void ReleaseFlavor() = 0;
    virtual IMainboardDatabase* GetMainboardDb() { return nullptr; }
    virtual IHardwareDatabase* GetHwDb() = 0;

    virtual void OnInstanceAdded(const SInstance& rstInstance) {}
    virtual void OnInstanceRemoved(const SInstance& rstInstance) {}
    virtual void OnDetectionCompleted() {}
    virtual void OnStopping() {}

protected:
    ~CVornHwComponent() override = default;

    CDcmCore* GetCore() const { return m_pCore; }

private:
    CDcmCore* m_pCore = nullptr;
};

} // namespace JxTech
