#include "Mix/CMixKey.h"

#include "Cap/CMarshaler.h"
#include "Mix/CMixManager.h"

namespace JxTech
{

CMixKey::CMixKey(SUnalignedUInt16 uTable)
{
    if (uTable != 0)
    {
        Insert(0, GetMixObject(uTable).GetIndexes().GetSize(), nullptr);
    }
}

const CMixValue* CMixKey::operator[](unsigned unIndex) const
{
    JX_ASSERT(unIndex < GetSize());
    return CVector::operator[](unIndex);
}

CMixValue* CMixKey::operator[](unsigned unIndex)
{
    InvalidateRowPosition();
    JX_ASSERT(unIndex < GetSize());
    return CVector::operator[](unIndex);
}

int CMixKey::Compare(const CMixKey& rOther) const
{
    const unsigned uCommon = std::min(GetSize(), rOther.GetSize());
    for (unsigned u = 0; u < uCommon; ++u)
    {
        const int nOrder = begin()[u].Compare(rOther.begin() + u);
        if (nOrder != 0)
        {
            return nOrder;
        }
    }
    return GetSize() < rOther.GetSize() ? -1 : GetSize() > rOther.GetSize();
}

bool CMixKey::operator==(const CMixKey& rOther) const
{
    const bool bSameRow =
        m_uRowsRevision != 0 && m_uRowsRevision == rOther.m_uRowsRevision && m_uRowPosition == rOther.m_uRowPosition;
    return bSameRow || (GetSize() == rOther.GetSize() && Compare(rOther) == 0);
}

JxResult CMixKey::CheckValidity(SUnalignedUInt16 uTable) const
{
    if (!JX_ASSERT(uTable != 0))
    {
        return resFE_MIX_INVALID_OBJECT;
    }
    const CMixObjectList indexes = GetMixObject(uTable).GetIndexes();
    if (indexes.GetSize() != GetSize() || IsEmpty()) // Where there are no indexes, there is no table.
    {
        return resFE_MIX_ROW_NOT_FOUND;
    }
    const CMixValue* pValue = begin();
    for (SUnalignedUInt16 uColumnar : indexes)
    {
        const CMixObjectInformation columnar = GetMixObject(uColumnar);
        CMixValue converted;
        const bool bConvert = pValue->GetValueType() != columnar.GetValueType();
        if (bConvert)
        {
            converted = *pValue;
            const JxResult res = columnar.ConvertWritten(converted);
            if (JxFailed(res))
            {
                return res;
            }
        }
        if (!columnar.IsWithinRanges(bConvert ? &converted : pValue))
        {
            return resFE_MIX_ROW_NOT_FOUND;
        }
        ++pValue;
    }
    return resS_OK;
}

template <class CONVERT>
JxResult CMixKey::Convert(SUnalignedUInt16 uTable, const CONVERT& convert)
{
    const CMixObjectList indexes = GetMixObject(uTable).GetIndexes();
    if (indexes.GetSize() != GetSize() || IsEmpty())
    {
        EraseAll();
        return resFE_MIX_ROW_NOT_FOUND;
    }
    CMixValue* pValue = begin();
    for (SUnalignedUInt16 uColumnar : indexes)
    {
        convert(GetMixObject(uColumnar), *pValue++);
    }
    return resS_OK;
}

JxResult CMixKey::ConvertToNumbers(SUnalignedUInt16 uTable)
{
    return Convert(uTable, [this](const CMixObjectInformation& rColumnar, CMixValue& rValue) {
        if (rValue.GetValueType() != rColumnar.GetValueType())
        {
            rColumnar.ConvertWritten(rValue);
            InvalidateRowPosition();
        }
    });
}

JxResult CMixKey::ConvertToSymbols(SUnalignedUInt16 uTable)
{
    return Convert(uTable, [](const CMixObjectInformation& rColumnar, CMixValue& rValue) {
        rColumnar.ConvertEnumToSymbol(rValue);
    });
}

CMixNormalKey::CMixNormalKey(SUnalignedUInt16 uTable, const CMixKey* pKey) : m_pKey(pKey)
{
    const CMixObjectList indexes = GetMixObject(uTable).GetIndexes();
    const auto hasType = [](SUnalignedUInt16 uColumnar, const CMixValue& rValue) {
        return rValue.GetValueType() == GetMixObject(uColumnar).GetValueType();
    };
    if (indexes.GetSize() == pKey->GetSize() && !std::equal(indexes.begin(), indexes.end(), pKey->begin(), hasType))
    {
        m_converted = *pKey;
        m_converted.ConvertToNumbers(uTable);
        m_pKey = &m_converted;
    }
    m_res = m_pKey->CheckValidity(uTable);
}

CMarshaler& operator<<(CMarshaler& rMarshaler, const CMixKey& rKey)
{
    return rMarshaler << rKey.m_uRowsRevision << rKey.m_uRowPosition << static_cast<const CVector<CMixValue>&>(rKey);
}

CMarshaler& operator>>(CMarshaler& rMarshaler, CMixKey& rKey)
{
    return rMarshaler >> rKey.m_uRowsRevision >> rKey.m_uRowPosition >> static_cast<CVector<CMixValue>&>(rKey);
}

} // namespace JxTech
