#include "Mix/MixOidSuffix.h"

#include "Mix/CMixManager.h"

#include <algorithm>

namespace JxTech
{

namespace
{

// SNMP knows OIDs of up to 128 arcs, but the files name rows by any number of them.
JxResult AppendArcs(CVector<uint32_t>& rvecArcs, const CMixValue& rValue, bool bWithLength)
{
    switch (rValue.GetValueType())
    {
    case eMIX_VT_INT32:
        return rValue.GetInt32() < 0 ? resFE_MIX_OID_SUFFIX_RANGE
                                     : rvecArcs.Append(static_cast<uint32_t>(rValue.GetInt32()));
    case eMIX_VT_UINT32:
        return rvecArcs.Append(rValue.GetUInt32());
    case eMIX_VT_OCTETSTRING:
    {
        const std::string_view text = rValue.GetText();
        rvecArcs.ReserveCapacity(rvecArcs.GetSize() + 1 + static_cast<unsigned>(text.size()));
        if (bWithLength)
        {
            rvecArcs.Append(static_cast<uint32_t>(text.size()));
        }
        for (char c : text)
        {
            rvecArcs.Append(static_cast<uint8_t>(c));
        }
        return resS_OK;
    }
    case eMIX_VT_OID:
    {
        unsigned uCount = 0;
        const uint32_t* const puArcs = rValue.GetOID(&uCount);
        rvecArcs.Append(uCount);
        return rvecArcs.Insert(rvecArcs.GetSize(), std::span(puArcs, uCount));
    }
    default:
        return resFE_MIX_OID_SUFFIX_RANGE;
    }
}

// Takes the arcs of one value off the front.
JxResult TakeValue(std::span<const uint32_t>& rArcs, const CMixObjectInformation& rColumnar, CMixValue& rValue)
{
    const EMixValueType eType = rColumnar.GetValueType();
    const std::optional<unsigned> fixedLength = rColumnar.GetFixedLength();
    size_t uCount = fixedLength.value_or(1);
    if (!fixedLength)
    {
        if (rArcs.empty())
        {
            return resFE_MIX_OID_SUFFIX_INVALID;
        }
        if (eType == eMIX_VT_OCTETSTRING || eType == eMIX_VT_OID)
        {
            uCount = rArcs.front();
            rArcs = rArcs.subspan(1);
        }
    }
    if (rArcs.size() < uCount)
    {
        return resFE_MIX_OID_SUFFIX_INVALID;
    }
    const std::span<const uint32_t> arcs = rArcs.first(uCount);
    rArcs = rArcs.subspan(uCount);

    switch (eType)
    {
    case eMIX_VT_INT32:
        if (arcs[0] > INT32_MAX)
        {
            return resFE_MIX_OID_SUFFIX_RANGE;
        }
        rValue.SetInt32(static_cast<int32_t>(arcs[0]));
        return resS_OK;
    case eMIX_VT_UINT32:
        rValue.SetUInt32(arcs[0]);
        return resS_OK;
    case eMIX_VT_OID:
        if (uCount > CMixValue::uMAX_ARCS)
        {
            return resFE_MIX_OID_SUFFIX_RANGE;
        }
        rValue.SetOID(arcs.data(), static_cast<uint32_t>(uCount));
        return resS_OK;
    case eMIX_VT_OCTETSTRING:
    {
        CString strText;
        if (uCount > CString::uCSTRING_MAX_VALID_SIZE ||
            JxFailed(strText.ReserveCapacity(static_cast<unsigned>(uCount))))
        {
            return resFE_MIX_OID_SUFFIX_RANGE;
        }
        for (uint32_t uArc : arcs)
        {
            strText += static_cast<char>(uArc);
        }
        rValue.SetString(strText);
        return resS_OK;
    }
    default:
        return resFE_MIX_OID_SUFFIX_RANGE;
    }
}

} // namespace

JxResult KeyToOIDSuffix(SUnalignedUInt16 uTable, CVector<uint32_t>* pvecArcs, const CMixKey* pKey)
{
    const CMixMibInformation& rMib = CMixManager::Instance()->GetMibInformation();
    const CMixObjectList indexes = rMib.GetObjectInformation(uTable).GetIndexes();
    pvecArcs->EraseAll();
    if (pKey->GetSize() < indexes.GetSize())
    {
        return resFE_MIX_OID_SUFFIX_RANGE;
    }
    const CMixValue* pValue = pKey->begin();
    for (SUnalignedUInt16 uColumnar : indexes)
    {
        const CMixObjectInformation columnar = rMib.GetObjectInformation(uColumnar);
        const JxResult res = columnar.IsWithinRanges(pValue)
                                 ? AppendArcs(*pvecArcs, *pValue, !columnar.GetFixedLength())
                                 : resFE_MIX_OID_SUFFIX_RANGE;
        if (JxFailed(res))
        {
            return res;
        }
        ++pValue;
    }
    return resS_OK;
}

JxResult KeyFromOIDSuffix(SUnalignedUInt16 uTable, const uint32_t* puArcs, unsigned uCount, CMixKey* pKey,
                          CString* pstrText)
{
    const CMixMibInformation& rMib = CMixManager::Instance()->GetMibInformation();
    std::span<const uint32_t> arcs(puArcs, uCount);
    pKey->EraseAll();
    pKey->InvalidateRowPosition();
    if (pstrText != nullptr)
    {
        pstrText->EraseAll();
    }
    for (SUnalignedUInt16 uColumnar : rMib.GetObjectInformation(uTable).GetIndexes())
    {
        const CMixObjectInformation columnar = rMib.GetObjectInformation(uColumnar);
        CMixValue value;
        const JxResult res = TakeValue(arcs, columnar, value);
        if (JxFailed(res))
        {
            return res;
        }
        if (pstrText != nullptr)
        {
            CString strValue;
            value.ConvertToString(&strValue);
            *pstrText += pstrText->IsEmpty() ? "" : " ";
            *pstrText += columnar.GetIdentifier();
            *pstrText += '=';
            *pstrText += strValue;
        }
        if (!columnar.IsWithinRanges(&value))
        {
            return resFE_MIX_OID_SUFFIX_RANGE;
        }
        pKey->Append(std::move(value));
    }
    return arcs.empty() ? resS_OK : resFE_MIX_OID_SUFFIX_INVALID;
}

} // namespace JxTech
