#pragma once

#include "Basic/CMutex.h"
#include "Cap/CBlob.h"
#include "Cap/CVList.h"
#include "Mix/CMixObjectInformation.h"

#include <atomic>
#include <memory>

namespace JxTech
{

// What the configuration objects are: found by number, name or OID in the description that the build made.
//
// Any thread may ask, and nothing is allocated. While the system runs only defaults and ranges change; readers meet
// the old or the new ones.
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
    SUnalignedUInt16 GetObjectIndex(std::string_view moduleIdentifier, std::string_view identifier,
                                    bool bCaseSensitive) const;

    // Another default for a scalar or columnar, in the object's type; null: none.
    JxResult SetDefaultValue(SUnalignedUInt16 uObject, const CMixValue* pValue);

    // Other ranges, given as the lowest and highest value of each; none: every value is allowed. T is int32_t,
    // uint32_t or uint64_t like the object's type, or uint16_t for the lengths of text.
    template <typename T>
    JxResult SetRanges(SUnalignedUInt16 uObject, std::span<const std::pair<T, T>> ranges);

private:
    friend class CMixObjectInformation;

    // What was set for an object in place of its description.
    struct SChanges
    {
        bool m_bDefault = false;
        std::optional<CMixValue> m_default;
        bool m_bRanges = false;
        CBlob m_blobRanges; // As in the description.
    };

    // Null when nothing was set.
    const SChanges* GetChanges(SUnalignedUInt16 uObject) const
    {
        return m_apChanges[uObject].load(std::memory_order_acquire);
    }
    template <class CHANGE>
    JxResult Change(SUnalignedUInt16 uObject, const CHANGE& change);
    const uint8_t* GetOidNode(const uint8_t* puOffset) const;
    const uint8_t* FindOidNode(std::span<const uint32_t> oid, unsigned* puMatched) const;

    const SMixMibDescription& m_rstDescription;
    const SUnalignedUInt16 m_uLastObject;

    // By object. What was replaced stays, for somebody may be reading it.
    const std::unique_ptr<std::atomic<const SChanges*>[]> m_apChanges;
    CVList<SChanges> m_lstChanges;
    CMutex m_mutex; // For who changes something.
};

} // namespace JxTech
