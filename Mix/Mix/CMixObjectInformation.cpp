#include "Mix/CMixObjectInformation.h"

#include "Mix/BigEndian.h"
#include "Mix/CMixMibInformation.h"
#include "Mix/CompareNames.h"

#include <algorithm>

namespace JxTech
{

namespace
{

// Where the fields of the info records lie. Ranges and default of an argument stand 4 bytes earlier.
constexpr unsigned uNAME = 4;
constexpr unsigned uOID = 8;
constexpr unsigned uRANGES = 12;
constexpr unsigned uDEFAULT = 16;
constexpr unsigned uARGUMENT_SHIFT = 4;
constexpr unsigned uCOLUMNAR_TABLE = 20;
constexpr unsigned uTABLE_AUGMENTS = 8;
constexpr unsigned uTABLE_AUGMENTED_BY = 10;
constexpr unsigned uTABLE_COLUMNARS = 14;
constexpr unsigned uTABLE_INDEXES = 18;
constexpr unsigned uTABLE_INDEXED_BY = 22;
constexpr unsigned uTABLE_ROWS = 26;
constexpr unsigned uCOMMAND_ARGUMENTS = 12;
constexpr unsigned uCOMMAND_ARGUMENT_COUNT = 16;
constexpr unsigned uARGUMENT_SIZE = 16;

constexpr uint32_t uSIGN = 0x80000000; // Turned over, signed numbers sort like unsigned ones.

std::string_view TextAt(const uint8_t* pu, size_t uLength)
{
    return {reinterpret_cast<const char*>(pu), uLength};
}

} // namespace

unsigned CMixObjectList::Find(SUnalignedUInt16 uObject) const
{
    unsigned uIndex = 0;
    for (SUnalignedUInt16 uListed : *this)
    {
        if (uListed == uObject)
        {
            break;
        }
        ++uIndex;
    }
    return uIndex;
}

unsigned CMixObjectInformation::GetFlags(unsigned uFirstBit, unsigned uBits) const
{
    return ReadUInt32(m_puRecord) >> uFirstBit & ((1u << uBits) - 1);
}

const uint8_t* CMixObjectInformation::GetInfo(unsigned uField) const
{
    const uint32_t uOffset = ReadUInt32(m_puRecord + uField);
    return uOffset == 0 ? nullptr : m_pMib->m_rstDescription.ObjectInfo.data() + uOffset;
}

unsigned CMixObjectInformation::GetValueTypeSnmp() const
{
    static constexpr uint8_t auNUMBERS[16] = {0, 1, 2, 3, 4, 5, 5, 7, 0, 8, 9};
    return auNUMBERS[GetFlags(18, 4)];
}

EMixOutOfRange CMixObjectInformation::GetOutOfRangeType() const
{
    static constexpr EMixOutOfRange aeTYPES[4] = {eMIX_OUT_OF_RANGE_REFUSED, eMIX_OUT_OF_RANGE_ADJUST_WRITTEN,
                                                  eMIX_OUT_OF_RANGE_REFUSED, eMIX_OUT_OF_RANGE_ADJUST_READ};
    return aeTYPES[GetFlags(16, 2)];
}

const uint8_t* CMixObjectInformation::GetName() const
{
    const bool bNamed = GetObjectType() != eMIX_OT_COMMAND_ARGUMENT && GetObjectType() != eMIX_OT_NONE;
    return bNamed ? m_pMib->m_rstDescription.Identifiers.data() + ReadUInt32(m_puRecord + uNAME) : nullptr;
}

// A name record has two bytes for the object's number, the lengths of both parts, and the parts.
std::string_view CMixObjectInformation::GetModuleIdentifier() const
{
    const uint8_t* const puName = GetName();
    return puName == nullptr ? std::string_view() : TextAt(puName + 4, puName[2]);
}

std::string_view CMixObjectInformation::GetIdentifier() const
{
    if (GetObjectType() == eMIX_OT_COMMAND_ARGUMENT)
    {
        return reinterpret_cast<const char*>(GetInfo(uNAME));
    }
    return GetFullIdentifier().substr(GetModuleIdentifier().size());
}

std::string_view CMixObjectInformation::GetFullIdentifier() const
{
    const uint8_t* const puName = GetName();
    return puName == nullptr ? std::string_view() : TextAt(puName + 4, size_t{puName[2]} + puName[3]);
}

unsigned CMixObjectInformation::GetOID(std::span<uint32_t> arcs) const
{
    if (!IsScalarOrColumnar() && GetObjectType() != eMIX_OT_COMMAND)
    {
        return 0;
    }

    const uint8_t* const puLeaf = m_pMib->GetOidNode(m_puRecord + uOID);
    unsigned uCount = 0;
    for (const uint8_t* puNode = puLeaf; puNode != nullptr; puNode = m_pMib->GetOidNode(puNode + 2))
    {
        ++uCount;
    }
    if (uCount > arcs.size())
    {
        return 0;
    }
    unsigned uArc = uCount;
    for (const uint8_t* puNode = puLeaf; puNode != nullptr; puNode = m_pMib->GetOidNode(puNode + 2))
    {
        arcs[--uArc] = ReadUInt16(puNode);
    }
    return uCount;
}

SUnalignedUInt16 CMixObjectInformation::GetTable() const
{
    return GetObjectType() == eMIX_OT_COLUMNAR ? ReadUInt16(m_puRecord + uCOLUMNAR_TABLE) : 0;
}

CMixObjectList CMixObjectInformation::GetIndexes() const
{
    return GetList(uTABLE_INDEXES);
}
CMixObjectList CMixObjectInformation::GetColumnars() const
{
    return GetList(uTABLE_COLUMNARS);
}
CMixObjectList CMixObjectInformation::GetAugmentedByTables() const
{
    return GetList(uTABLE_AUGMENTED_BY);
}
CMixObjectList CMixObjectInformation::GetIndexedByTables() const
{
    return GetList(uTABLE_INDEXED_BY);
}

SUnalignedUInt16 CMixObjectInformation::GetAugmentsTable() const
{
    return GetObjectType() == eMIX_OT_TABLE ? ReadUInt16(m_puRecord + uTABLE_AUGMENTS) : 0;
}

unsigned CMixObjectInformation::GetMaxRowCount() const
{
    return GetObjectType() == eMIX_OT_TABLE ? ReadUInt16(m_puRecord + uTABLE_ROWS) : 0;
}

unsigned CMixObjectInformation::GetArgumentCount() const
{
    return GetObjectType() == eMIX_OT_COMMAND ? m_puRecord[uCOMMAND_ARGUMENT_COUNT] : 0;
}

CMixObjectInformation CMixObjectInformation::GetArgument(unsigned uPosition) const
{
    if (uPosition >= GetArgumentCount())
    {
        return m_pMib->GetObjectInformation(0);
    }
    return {*m_pMib, GetInfo(uCOMMAND_ARGUMENTS) + uARGUMENT_SIZE * uPosition, m_uObject,
            static_cast<uint16_t>(uPosition)};
}

// One range of any type, in an order that all types share.
struct CMixObjectInformation::SRange
{
    uint64_t m_uMinimum;
    uint64_t m_uMaximum;

    bool Contains(uint64_t uValue) const { return m_uMinimum <= uValue && uValue <= m_uMaximum; }
};

namespace
{

// The place of a value in that order: of a text its length.
uint64_t GetPlace(const CMixValue& rValue)
{
    switch (rValue.GetValueType())
    {
    case eMIX_VT_INT32:
        return static_cast<uint32_t>(rValue.GetInt32()) ^ uSIGN;
    case eMIX_VT_UINT32:
        return rValue.GetUInt32();
    case eMIX_VT_UINT64:
        return rValue.GetUInt64();
    default:
        return rValue.GetText().size();
    }
}

void SetNumberAt(uint64_t uPlace, EMixValueType eType, CMixValue& rValue)
{
    switch (eType)
    {
    case eMIX_VT_INT32:
        rValue.SetInt32(static_cast<int32_t>(static_cast<uint32_t>(uPlace) ^ uSIGN));
        break;
    case eMIX_VT_UINT32:
        rValue.SetUInt32(static_cast<uint32_t>(uPlace));
        break;
    default:
        rValue.SetUInt64(uPlace);
    }
}

} // namespace

const uint8_t* CMixObjectInformation::GetRanges() const
{
    if (GetObjectType() == eMIX_OT_COMMAND_ARGUMENT)
    {
        return GetInfo(uRANGES - uARGUMENT_SHIFT);
    }
    if (!IsScalarOrColumnar())
    {
        return nullptr;
    }
    const CMixMibInformation::SChanges* const pChanges = m_pMib->GetChanges(m_uObject);
    if (pChanges == nullptr || !pChanges->m_bRanges)
    {
        return GetInfo(uRANGES);
    }
    return pChanges->m_blobRanges.IsEmpty() ? nullptr : pChanges->m_blobRanges.GetFirstIndexPtr();
}

CMixObjectInformation::SRange CMixObjectInformation::GetRange(const uint8_t* puRanges, unsigned uIndex) const
{
    const uint8_t* const puFirst = puRanges + 1;
    switch (GetValueType())
    {
    case eMIX_VT_INT32:
        return {ReadUInt32(puFirst + 8 * uIndex) ^ uSIGN, ReadUInt32(puFirst + 8 * uIndex + 4) ^ uSIGN};
    case eMIX_VT_UINT32:
        return {ReadUInt32(puFirst + 8 * uIndex), ReadUInt32(puFirst + 8 * uIndex + 4)};
    case eMIX_VT_UINT64:
        return {ReadUInt64(puFirst + 16 * uIndex), ReadUInt64(puFirst + 16 * uIndex + 8)};
    default:
        return {ReadUInt16(puFirst + 4 * uIndex), ReadUInt16(puFirst + 4 * uIndex + 2)};
    }
}

bool CMixObjectInformation::IsWithinRanges(const CMixValue* pValue) const
{
    if (!JX_ASSERT(pValue->GetValueType() == GetValueType()))
    {
        return false;
    }
    const uint8_t* const puRanges = GetRanges();
    if (puRanges == nullptr || GetValueType() == eMIX_VT_OID)
    {
        return true;
    }
    const uint64_t uPlace = GetPlace(*pValue);
    for (unsigned u = 0; u < puRanges[0]; ++u)
    {
        if (GetRange(puRanges, u).Contains(uPlace))
        {
            return true;
        }
    }
    return false;
}

bool CMixObjectInformation::UpdateToNearestRange(const CMixValue* pValue, CMixValue* pResult) const
{
    if (IsWithinRanges(pValue))
    {
        pResult->SetValue(pValue);
        return true;
    }
    const uint8_t* const puRanges = GetRanges();
    if (pValue->GetValueType() != GetValueType() || GetValueType() == eMIX_VT_OCTETSTRING || puRanges == nullptr ||
        puRanges[0] == 0)
    {
        return false;
    }

    const uint64_t uPlace = GetPlace(*pValue);
    uint64_t uNearest = 0;
    uint64_t uLeast = UINT64_MAX;
    for (unsigned u = 0; u < puRanges[0]; ++u)
    {
        const SRange range = GetRange(puRanges, u);
        const uint64_t uBound = uPlace < range.m_uMinimum ? range.m_uMinimum : range.m_uMaximum;
        const uint64_t uDistance = uPlace < uBound ? uBound - uPlace : uPlace - uBound;
        if (u == 0 || uDistance < uLeast)
        {
            uLeast = uDistance;
            uNearest = uBound;
        }
    }
    SetNumberAt(uNearest, GetValueType(), *pResult);
    return true;
}

std::optional<unsigned> CMixObjectInformation::GetFixedLength() const
{
    const uint8_t* const puRanges = GetValueType() == eMIX_VT_OCTETSTRING ? GetRanges() : nullptr;
    if (puRanges == nullptr || puRanges[0] != 1)
    {
        return std::nullopt;
    }
    const SRange range = GetRange(puRanges, 0);
    return range.m_uMinimum == range.m_uMaximum ? std::optional(static_cast<unsigned>(range.m_uMinimum)) : std::nullopt;
}

bool CMixObjectInformation::GetDescribedDefault(CMixValue& rValue) const
{
    const uint8_t* const puDefault =
        GetInfo(GetObjectType() == eMIX_OT_COMMAND_ARGUMENT ? uDEFAULT - uARGUMENT_SHIFT : uDEFAULT);
    if (puDefault == nullptr)
    {
        return false;
    }
    switch (GetValueType())
    {
    case eMIX_VT_INT32:
        rValue.SetInt32(static_cast<int32_t>(ReadUInt32(puDefault)));
        break;
    case eMIX_VT_UINT32:
        rValue.SetUInt32(ReadUInt32(puDefault));
        break;
    case eMIX_VT_UINT64:
        rValue.SetUInt64(ReadUInt64(puDefault));
        break;
    case eMIX_VT_OID:
    {
        uint32_t aunArcs[CMixValue::uMAX_ARCS];
        const unsigned uCount = std::min<unsigned>(puDefault[0], CMixValue::uMAX_ARCS);
        for (unsigned u = 0; u < uCount; ++u)
        {
            aunArcs[u] = ReadUInt32(puDefault + 1 + 4 * u);
        }
        rValue.SetOID(aunArcs, uCount);
        break;
    }
    default:
        rValue.SetOctetString(puDefault + 1, puDefault[0]);
    }
    return true;
}

void CMixObjectInformation::GetMinimum(CMixValue& rValue) const
{
    static constexpr uint32_t aunNULL_OID[] = {0, 0};

    const uint8_t* const puRanges = GetRanges();
    const bool bAnyRange = puRanges != nullptr && puRanges[0] != 0;
    switch (GetValueType())
    {
    case eMIX_VT_OID:
        rValue.SetOID(aunNULL_OID, 2);
        break;
    case eMIX_VT_OCTETSTRING:
        rValue.SetOctetString(nullptr, bAnyRange ? static_cast<uint32_t>(GetRange(puRanges, 0).m_uMinimum) : 0);
        break;
    default:
        const uint64_t uZero = GetValueType() == eMIX_VT_INT32 ? uSIGN : 0;
        SetNumberAt(uZero, GetValueType(), rValue);
        if (bAnyRange && !IsWithinRanges(&rValue))
        {
            SetNumberAt(GetRange(puRanges, 0).m_uMinimum, GetValueType(), rValue);
        }
    }
}

bool CMixObjectInformation::GetDefaultValue(CMixValue* pValue, bool bMinimumIfNone) const
{
    const bool bArgument = GetObjectType() == eMIX_OT_COMMAND_ARGUMENT;
    if (!JX_ASSERT(bArgument || IsScalarOrColumnar()))
    {
        return false;
    }

    const bool bVector = GetFlags(3, 1) != 0;
    CMixValue element;
    CMixValue& rValue = bVector ? element : *pValue;
    const CMixMibInformation::SChanges* const pChanges = bArgument ? nullptr : m_pMib->GetChanges(m_uObject);
    const bool bChanged = pChanges != nullptr && pChanges->m_bDefault;
    if (bChanged && pChanges->m_default)
    {
        rValue.SetValue(&*pChanges->m_default);
    }
    else if (bChanged || !GetDescribedDefault(rValue))
    {
        if (!bMinimumIfNone)
        {
            return false;
        }
        GetMinimum(rValue);
    }
    if (bVector)
    {
        pValue->SetValueVector();
        pValue->GetValueVector().Append(std::move(element));
    }
    return true;
}

std::span<const SMixMibDescription::SSymbol> CMixObjectInformation::GetSymbols() const
{
    const SMixMibDescription& rstDescription = m_pMib->m_rstDescription;
    const auto select = [](auto symbols, const auto& rstPlace) {
        return JX_ASSERT(size_t{rstPlace.uFirst} + rstPlace.uCount <= symbols.size())
                   ? symbols.subspan(rstPlace.uFirst, rstPlace.uCount)
                   : decltype(symbols)();
    };

    if (GetObjectType() == eMIX_OT_COMMAND_ARGUMENT)
    {
        const auto place = [](const SMixMibDescription::SArgumentEnumeration& rst) {
            return std::pair(rst.uCommand, rst.uPosition);
        };
        const std::pair wanted(m_uObject, m_uPosition);
        const auto it = std::ranges::lower_bound(rstDescription.ArgumentEnumerations, wanted, {}, place);
        if (it != rstDescription.ArgumentEnumerations.end() && place(*it) == wanted)
        {
            return select(rstDescription.ArgumentSymbols, *it);
        }
        return {};
    }
    const auto it = std::ranges::lower_bound(rstDescription.Enumerations, m_uObject, {},
                                             &SMixMibDescription::SEnumeration::uObject);
    if (it != rstDescription.Enumerations.end() && it->uObject == m_uObject)
    {
        return select(rstDescription.Symbols, *it);
    }
    return {};
}

JxResult CMixObjectInformation::GetEnumValues(CMixValue& rValues, CMixValue& rSymbols) const
{
    const auto symbols = GetSymbols();
    rValues.SetValueVector();
    rSymbols.SetValueVector();
    rValues.GetValueVector().ReserveCapacity(static_cast<unsigned>(symbols.size()));
    rSymbols.GetValueVector().ReserveCapacity(static_cast<unsigned>(symbols.size()));
    for (const auto& [nValue, pszSymbol] : symbols)
    {
        CMixValue value;
        value.SetInt32(nValue);
        rValues.GetValueVector().Append(value);
        value.SetText(pszSymbol);
        rSymbols.GetValueVector().Append(std::move(value));
    }
    return symbols.empty() ? resFE_INVALID_ARGUMENT : resS_OK;
}

JxResult CMixObjectInformation::ConvertEnumToSymbol(CMixValue& rValue) const
{
    if (rValue.GetValueType() == eMIX_VT_INT32)
    {
        for (const auto& [nValue, pszSymbol] : GetSymbols())
        {
            if (nValue == rValue.GetInt32())
            {
                rValue.SetText(pszSymbol);
                return resS_OK;
            }
        }
    }
    return resFE_INVALID_ARGUMENT;
}

JxResult CMixObjectInformation::ConvertEnumToNumerical(CMixValue& rValue) const
{
    if (rValue.GetValueType() == eMIX_VT_OCTETSTRING)
    {
        for (const auto& [nValue, pszSymbol] : GetSymbols())
        {
            if (CompareNames(rValue.GetText(), pszSymbol) == 0)
            {
                rValue.SetInt32(nValue);
                return resS_OK;
            }
        }
    }
    return resFE_INVALID_ARGUMENT;
}

JxResult CMixObjectInformation::ConvertWritten(CMixValue& rValue) const
{
    const EMixValueType eFrom = rValue.GetValueType();
    const EMixValueType eTo = GetValueType();
    if (eFrom != eTo && JxFailed(ConvertEnumToNumerical(rValue)))
    {
        // Lenient conversions would make 0 of a text that is no number.
        CMixValue converted;
        const JxResult res = eFrom == eMIX_VT_OCTETSTRING ? converted.ConvertFromText(rValue.GetText(), eTo)
                                                          : converted.SetValue(&rValue, eTo);
        if (JxFailed(res))
        {
            return resFE_MIX_VALUE_OUT_OF_RANGE;
        }
        rValue = std::move(converted);
    }
    return eTo == eMIX_VT_OCTETSTRING && rValue.GetText().size() > CString::uCSTRING_MAX_VALID_SIZE
               ? resFE_MIX_LENGTH_OUT_OF_RANGE
               : resS_OK;
}

JxResult CMixObjectInformation::GetRangeFailure() const
{
    return GetValueType() == eMIX_VT_OCTETSTRING && GetObjectType() != eMIX_OT_COMMAND_ARGUMENT
               ? resFE_MIX_LENGTH_OUT_OF_RANGE
               : resFE_MIX_VALUE_OUT_OF_RANGE;
}

JxResult CMixObjectInformation::CheckWritten(CMixValue& rValue) const
{
    if (GetOutOfRangeType() == eMIX_OUT_OF_RANGE_ADJUST_READ || IsWithinRanges(&rValue))
    {
        return resS_OK;
    }
    if (GetOutOfRangeType() == eMIX_OUT_OF_RANGE_REFUSED)
    {
        return GetRangeFailure();
    }
    return UpdateToNearestRange(&rValue, &rValue) ? resS_OK : resFE_MIX_INVALID_OBJECT;
}

JxResult CMixObjectInformation::TakeWritten(CMixValue& rValue) const
{
    const JxResult res = ConvertWritten(rValue);
    return JxFailed(res) ? res : CheckWritten(rValue);
}

JxResult CMixObjectInformation::CheckRead(CMixValue& rValue) const
{
    const bool bAccepted = IsWithinRanges(&rValue) || (GetOutOfRangeType() == eMIX_OUT_OF_RANGE_ADJUST_READ &&
                                                       UpdateToNearestRange(&rValue, &rValue));
    return bAccepted ? resS_OK : GetRangeFailure();
}

} // namespace JxTech
