/*
 * Checks and converts provisioning values: ranges and comma lists are parsed from text, and line
 * names are matched with numeric ids and interface types through the one CHardwareInfo instance.
 * Keys made here hold a single value, a line name or a number, and the lookups read only the first
 * value of a key.
 */
#include "ApaSip/CApaSipProvisionUtility.h"

#include <charconv>
#include <ranges>

namespace JxTech
{

namespace
{

constexpr unsigned uMAX_RANGE_VALUE = 100'000'000;

bool ParseBound(std::string_view text, unsigned& ruValue)
{
    // The whole text must be digits: "12a" stops early, while an empty text, a sign or a leading
    // blank gives an error.
    const auto [pEnd, eError] = std::from_chars(text.data(), text.data() + text.size(), ruValue);
    return eError == std::errc() && pEnd == text.data() + text.size() && ruValue < uMAX_RANGE_VALUE;
}

int GetInterfaceType(const CHardwareInfo::SLine& rstLine)
{
    using enum CCallInterfaceId::EType;
    switch (rstLine.m_uType)
    {
    case CHardwareInfo::eLINE_FXO:
        return nINT_TYPE_FXO;
    case CHardwareInfo::eLINE_FXS:
        return nINT_TYPE_FXS;
    case CHardwareInfo::eLINE_BRI:
    case CHardwareInfo::eLINE_PRI_ISDN:
        return nINT_TYPE_ISDN;
    default:
        return rstLine.IsR2() ? nINT_TYPE_R2 : rstLine.IsEam() ? nINT_TYPE_EM : nINT_TYPE_NONE;
    }
}

} // namespace

// The results are written only on success. With limits 1 to 8, "5-10" is out of range, while "7-3"
// is a syntax error because the limits are tested before the order. "1-2-3" fails too, as "2-3" is
// no number.
JxResult CApaSipProvisionUtility::ValidateUnsignedRange(const CString& rstrText, unsigned uMinLimit, unsigned uMaxLimit,
                                                        unsigned* puMinRange, unsigned* puMaxRange)
{
    JX_ASSERT((puMinRange == nullptr) == (puMaxRange == nullptr));
    JX_ASSERT(uMinLimit <= uMaxLimit);
    JX_ASSERT(uMaxLimit < uMAX_RANGE_VALUE);

    const std::string_view text = rstrText;
    const size_t uHyphen = text.find('-');
    unsigned uMin = 0;
    unsigned uMax = 0;
    if (uHyphen == text.npos || !ParseBound(text.substr(0, uHyphen), uMin) ||
        !ParseBound(text.substr(uHyphen + 1), uMax))
    {
        return resFE_MIX_SYNTAX;
    }
    if (uMax > uMaxLimit || uMin < uMinLimit)
    {
        return resFE_MIX_VALUE_OUT_OF_RANGE;
    }
    if (uMax < uMin)
    {
        return resFE_MIX_SYNTAX;
    }
    if (puMinRange != nullptr && puMaxRange != nullptr)
    {
        *puMinRange = uMin;
        *puMaxRange = uMax;
    }
    return resS_OK;
}

// The elements point into the caller's text, which must outlive them. Empty ones are kept: "a,,b"
// gives three.
std::vector<std::string_view> CApaSipProvisionUtility::SplitAtCommas(std::string_view list)
{
    std::vector<std::string_view> vecElements;
    for (const auto element : std::views::split(list, ','))
    {
        vecElements.push_back(Trim({element.begin(), element.end()}, " \t\r\n"));
    }
    return vecElements;
}

bool CApaSipProvisionUtility::LineNameToEpId(const CString& rstrLineName, CCallInterfaceId& rId)
{
    const CHardwareInfo& rInventory = *CHardwareInfo::Instance();
    unsigned uLineId = 0;
    const bool bFound = rInventory.GetLineIdFromLineName(rstrLineName, uLineId);
    // Written even for an unknown name, which then gets the type NONE and trips the assertion.
    rId = {rstrLineName, bFound ? GetInterfaceType(rInventory.GetLine(uLineId)) : CCallInterfaceId::nINT_TYPE_NONE};
    JX_ASSERT(rId.GetType() != CCallInterfaceId::nINT_TYPE_NONE);
    return bFound;
}

bool CApaSipProvisionUtility::MixKeyToLineId(const CMixKey* pIndex, unsigned* puLineId)
{
    *puLineId = 0;
    // The order guards the access: the first value is read only once the key is known to exist and
    // to hold one.
    return JX_ASSERT(pIndex != nullptr) && JX_ASSERT(!pIndex->IsEmpty()) &&
           CHardwareInfo::Instance()->GetLineIdFromLineName(CString((*pIndex)[0]->GetText()), *puLineId);
}

bool CApaSipProvisionUtility::LineIdToMixKey(unsigned uLineId, CMixKey* pIndex)
{
    CString strName;
    if (!JX_ASSERT(pIndex != nullptr) || !CHardwareInfo::Instance()->GetLineNameFromLineId(uLineId, strName))
    {
        return false;
    }
    // An existing first value is overwritten and any further ones stay.
    if (pIndex->IsEmpty())
    {
        pIndex->Append(CMixValue());
    }
    (*pIndex)[0]->SetString(strName);
    return true;
}

CVector<CMixKey> CApaSipProvisionUtility::GenerateLineKeys(const std::vector<CHardwareInfo::SLine>& rvecLines)
{
    CVector<CMixKey> vecKeys;
    for (const CHardwareInfo::SLine& rstLine : rvecLines)
    {
        CMixValue name;
        name.SetString(rstLine.m_strName);
        vecKeys.Append(CMixKey(CVector<CMixValue>{name}));
    }
    return vecKeys;
}

void CApaSipProvisionUtility::GenerateLinearIndexs(unsigned uFirst, unsigned uLast, CVector<CMixKey>& rvecKeys)
{
    rvecKeys.EraseAll();
    // Counts in 64 bits, since a 32-bit counter would wrap round at the greatest uLast and never
    // end. If uFirst is above uLast, the list stays empty.
    for (uint64_t u = uFirst; u <= uLast; ++u)
    {
        CMixValue index;
        index.SetUInt32(static_cast<uint32_t>(u));
        rvecKeys.Append(CMixKey(CVector<CMixValue>{index}));
    }
}

} // namespace JxTech
