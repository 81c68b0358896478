#pragma once

#include "Cap/CVList.h"
#include "Kernel/CMutex.h"
#include "Mix/CMixObjectInformation.h"

#include <atomic>
#include <memory>

namespace JxTech
{

// What the configuration objects are: found by number, name or OID in the description that the build made.
//
// Any thread may ask, and nothing is allocated. The only thing that changes while the system runs are defaults.
class CMixMibInformation
{
public:
    // The tables live as long as the program.
    explicit CMixMibInformation(const SMixMibDescription& rstDescription);
    CMixMibInformation(const CMixMibInformation&) = delete;
    CMixMibInformation& operator=(const CMixMibInformation&) = delete;

    static constexpr SUnalignedUInt16 GetFirstObjectIndex() { return 1; }
    SUnalignedUInt16 GetLastObjectIndex() const { return m_uLastObject; }

    // For a number without an object: information of the kind eMIX_OT_NONE, which answers every question with nothing.
    CMixObjectInformation GetObjectInformation(SUnalignedUInt16 uObject) const;

    // The object that an OID lies at or below, and how many arcs are the object's own; 0 when there is none.
    SUnalignedUInt16 GetObjectIndex(std::span<const uint32_t> oid, unsigned* puMatched) const;
    // The first object, in the order of the OIDs, at or below this one; 0 when there is none.
    SUnalignedUInt16 GetFirstChildObjectIndex(std::span<const uint32_t> oid) const;
    // The same, if it is a columnar.
    SUnalignedUInt16 GetFirstTableIndex(std::span<const uint32_t> oid) const;
    // By the name of the service and the rest of the object's name; 0 when there is none.
    SUnalignedUInt16 GetObjectIndex(std::string_view moduleIdentifier, std::string_view identifier, bool bCaseSensitive) const;

    // Another default for a scalar or columnar, in the object's type; null: none. Readers meet the old or the new one.
    JxResult SetDefaultValue(SUnalignedUInt16 uObject, const CMixValue* pValue);

private:
    friend class CMixObjectInformation;

    using CNewDefault = std::optional<CMixValue>; // Empty: the object has none any more.

    const CNewDefault* GetNewDefault(SUnalignedUInt16 uObject) const
    {
        return m_apNewDefaults[uObject].load(std::memory_order_acquire);
    }
    const uint8_t* GetOidNode(const uint8_t* puOffset) const;
    const uint8_t* FindOidNode(std::span<const uint32_t> oid, unsigned* puMatched) const;

    const SMixMibDescription& m_rstDescription;
    const SUnalignedUInt16 m_uLastObject;

    // By object; null: the described default holds. Those that were set stay, for somebody may be reading them.
    const std::unique_ptr<std::atomic<const CNewDefault*>[]> m_apNewDefaults;
    CVList<CNewDefault> m_lstNewDefaults;
    CMutex m_mutex; // For who sets one.
};

} // namespace JxTech
