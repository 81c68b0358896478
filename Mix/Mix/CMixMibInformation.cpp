#include "Mix/CMixMibInformation.h"

#include "Mix/BigEndian.h"
#include "Mix/CompareNames.h"

namespace JxTech
{

namespace
{

// An info record of the kind eMIX_OT_NONE, all of whose fields say that there is nothing.
constexpr uint8_t auNO_OBJECT[32] = {0, 0, eMIX_OT_NONE << 5, 0};

// A node of the OID tree: its arc, its parent, the count of its children, then the children or the object.
constexpr unsigned uNODE_CHILD_COUNT = 6;
constexpr unsigned uNODE_CHILDREN = 7;

bool IsLeaf(const uint8_t* puNode)
{
    return puNode[uNODE_CHILD_COUNT] == 0;
}

} // namespace

CMixMibInformation::CMixMibInformation(const SMixMibDescription& rstDescription)
    : m_rstDescription(rstDescription),
      m_uLastObject(static_cast<SUnalignedUInt16>(rstDescription.ObjectOffsets.size() / 4 - 1)),
      m_apChanges(new std::atomic<const SChanges*>[m_uLastObject + 1u]())
{
}

CMixObjectInformation CMixMibInformation::GetObjectInformation(SUnalignedUInt16 uObject) const
{
    const uint32_t uOffset =
        uObject == 0 || uObject > m_uLastObject ? 0 : ReadUInt32(&m_rstDescription.ObjectOffsets[4u * uObject]);
    return uOffset == 0 ? CMixObjectInformation(*this, auNO_OBJECT, 0)
                        : CMixObjectInformation(*this, &m_rstDescription.ObjectInfo[uOffset], uObject);
}

const uint8_t* CMixMibInformation::GetOidNode(const uint8_t* puOffset) const
{
    const uint32_t uOffset = ReadUInt32(puOffset);
    return uOffset == 0 ? nullptr : &m_rstDescription.Oids[uOffset];
}

// Follows the arcs as far as a leaf; null when one leads nowhere.
const uint8_t* CMixMibInformation::FindOidNode(std::span<const uint32_t> oid, unsigned* puMatched) const
{
    const uint8_t* puNode = GetOidNode(&m_rstDescription.Oids[4]);
    if (oid.empty() || ReadUInt16(puNode) != oid[0])
    {
        return nullptr;
    }
    unsigned uMatched = 1;
    for (; uMatched < oid.size() && !IsLeaf(puNode); ++uMatched)
    {
        const uint8_t* puChild = nullptr;
        for (unsigned u = 0; u < puNode[uNODE_CHILD_COUNT] && puChild == nullptr; ++u)
        {
            const uint8_t* const puCandidate = GetOidNode(puNode + uNODE_CHILDREN + 4 * u);
            puChild = ReadUInt16(puCandidate) == oid[uMatched] ? puCandidate : nullptr;
        }
        if (puChild == nullptr)
        {
            return nullptr;
        }
        puNode = puChild;
    }
    *puMatched = uMatched;
    return puNode;
}

SUnalignedUInt16 CMixMibInformation::GetObjectIndex(std::span<const uint32_t> oid, unsigned* puMatched) const
{
    const uint8_t* const puNode = FindOidNode(oid, puMatched);
    if (puNode == nullptr || !IsLeaf(puNode))
    {
        *puMatched = 0;
        return 0;
    }
    return ReadUInt16(puNode + uNODE_CHILDREN);
}

SUnalignedUInt16 CMixMibInformation::GetFirstChildObjectIndex(std::span<const uint32_t> oid) const
{
    unsigned uMatched = 0;
    const uint8_t* puNode = FindOidNode(oid, &uMatched);
    if (puNode == nullptr || uMatched != oid.size())
    {
        return 0;
    }
    while (!IsLeaf(puNode))
    {
        puNode = GetOidNode(puNode + uNODE_CHILDREN);
    }
    return ReadUInt16(puNode + uNODE_CHILDREN);
}

SUnalignedUInt16 CMixMibInformation::GetFirstTableIndex(std::span<const uint32_t> oid) const
{
    const SUnalignedUInt16 uObject = GetFirstChildObjectIndex(oid);
    return GetObjectInformation(uObject).GetObjectType() == eMIX_OT_COLUMNAR ? uObject : 0;
}

SUnalignedUInt16 CMixMibInformation::GetObjectIndex(std::string_view moduleIdentifier, std::string_view identifier,
                                                    bool bCaseSensitive) const
{
    // Only the last byte of a record is 0, so that a record is found from any place in it.
    const std::span<const uint8_t> records = m_rstDescription.Identifiers;
    size_t uFirst = 4;
    size_t uEnd = records.size();
    while (uFirst < uEnd)
    {
        size_t uRecord = uFirst + (uEnd - uFirst) / 2;
        while (uRecord > uFirst && records[uRecord - 1] != 0)
        {
            --uRecord;
        }
        const uint8_t* const puRecord = &records[uRecord];
        const std::string_view name(reinterpret_cast<const char*>(puRecord + 4), size_t{puRecord[2]} + puRecord[3]);
        const std::string_view module = name.substr(0, puRecord[2]);
        const std::string_view rest = name.substr(puRecord[2]);

        int nOrder = CompareNames(moduleIdentifier, module);
        if (nOrder == 0)
        {
            nOrder = CompareNames(identifier, rest);
        }
        if (nOrder == 0)
        {
            const bool bFound = !bCaseSensitive || (moduleIdentifier == module && identifier == rest);
            return bFound ? static_cast<SUnalignedUInt16>((puRecord[0] - 1) * 255 + puRecord[1] - 1) : 0;
        }
        if (nOrder < 0)
        {
            uEnd = uRecord;
        }
        else
        {
            uFirst = uRecord + 4 + name.size() + 1;
        }
    }
    return 0;
}

template <class CHANGE>
JxResult CMixMibInformation::Change(SUnalignedUInt16 uObject, const CHANGE& change)
{
    const CMutexLock lock(m_mutex);
    const SChanges* const pBefore = GetChanges(uObject);
    SChanges changes = pBefore == nullptr ? SChanges() : *pBefore;
    change(changes);
    const JxResult res = m_lstChanges.Append(std::move(changes));
    if (JxSucceeded(res))
    {
        m_apChanges[uObject].store(m_lstChanges[m_lstChanges.GetSize() - 1], std::memory_order_release);
    }
    return res;
}

JxResult CMixMibInformation::SetDefaultValue(SUnalignedUInt16 uObject, const CMixValue* pValue)
{
    const CMixObjectInformation information = GetObjectInformation(uObject);
    if (!JX_ASSERT(information.IsScalarOrColumnar()))
    {
        return resFE_MIX_INVALID_OBJECT;
    }
    if (pValue != nullptr && !JX_ASSERT(pValue->GetValueType() == information.GetValueType()))
    {
        return resFE_INVALID_ARGUMENT;
    }
    return Change(uObject, [pValue](SChanges& rChanges) {
        rChanges.m_bDefault = true;
        rChanges.m_default = pValue == nullptr ? std::nullopt : std::optional(*pValue);
    });
}

template <typename T>
JxResult CMixMibInformation::SetRanges(SUnalignedUInt16 uObject, std::span<const std::pair<T, T>> ranges)
{
    static constexpr EMixValueType eTYPE = std::is_same_v<T, int32_t>    ? eMIX_VT_INT32
                                           : std::is_same_v<T, uint32_t> ? eMIX_VT_UINT32
                                           : std::is_same_v<T, uint64_t> ? eMIX_VT_UINT64
                                                                         : eMIX_VT_OCTETSTRING;
    const CMixObjectInformation information = GetObjectInformation(uObject);
    if (!JX_ASSERT(information.IsScalarOrColumnar()))
    {
        return resFE_MIX_INVALID_OBJECT;
    }
    if (!JX_ASSERT(information.GetValueType() == eTYPE) || ranges.size() > UINT8_MAX)
    {
        return resFE_INVALID_ARGUMENT;
    }

    CBlob blobRanges;
    const auto append = [&blobRanges](T value) {
        for (unsigned uByte = sizeof(T); uByte-- > 0;)
        {
            const uint8_t u = static_cast<uint8_t>(static_cast<uint64_t>(value) >> 8 * uByte);
            blobRanges.Append(&u, 1);
        }
    };
    if (!ranges.empty())
    {
        const uint8_t uCount = static_cast<uint8_t>(ranges.size());
        blobRanges.Append(&uCount, 1);
    }
    for (const auto& [minimum, maximum] : ranges)
    {
        append(minimum);
        append(maximum);
    }
    return Change(uObject, [&blobRanges](SChanges& rChanges) {
        rChanges.m_bRanges = true;
        rChanges.m_blobRanges = blobRanges;
    });
}

template JxResult CMixMibInformation::SetRanges(SUnalignedUInt16, std::span<const std::pair<int32_t, int32_t>>);
template JxResult CMixMibInformation::SetRanges(SUnalignedUInt16, std::span<const std::pair<uint32_t, uint32_t>>);
template JxResult CMixMibInformation::SetRanges(SUnalignedUInt16, std::span<const std::pair<uint64_t, uint64_t>>);
template JxResult CMixMibInformation::SetRanges(SUnalignedUInt16, std::span<const std::pair<uint16_t, uint16_t>>);

} // namespace JxTech
