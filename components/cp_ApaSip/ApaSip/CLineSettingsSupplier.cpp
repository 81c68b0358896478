#include "ApaSip/CLineSettingsSupplier.h"

#include "Mix/CMixManager.h"

namespace JxTech
{

namespace
{

// Like a generated scalar, with its number given at run time.
template <class OWNER>
class CScalar final : public OWNER
{
public:
    JxResult Initialize(IMixOwnerValidator* pValidator, SUnalignedUInt16 uScalar)
    {
        return OWNER::Initialize(uScalar, pValidator);
    }
};

template <class OWNER>
uint32_t ReadNumber(OWNER& rOwner, SUnalignedUInt16 uObject)
{
    CMixValue value;
    rOwner.GetValue(uObject, false, nullptr, &value);
    return value.GetValueType() == eMIX_VT_INT32 ? value.GetInt32() : value.GetUInt32();
}

const CString& ReadText(const CMixOwnerColumnarBase& rCell)
{
    return static_cast<const CMixOwnerStringColumnar&>(rCell).Get();
}

} // namespace

template <class OWNER>
void CLineSettingsSupplier::AddScalar(SUnalignedUInt16 uScalar)
{
    const CMutexLock lock(GetMutex());
    auto pScalar = std::make_unique<CScalar<OWNER>>();
    CScalar<OWNER>& rScalar = *pScalar;
    m_mapScalars[uScalar] = std::move(pScalar); // First: the hooks that are about to run may read it.
    Add(rScalar, uScalar);
}

void CLineSettingsSupplier::AddScalars(std::initializer_list<SUnalignedUInt16> scalars)
{
    for (const SUnalignedUInt16 uScalar : scalars)
    {
        switch (GetMixObject(uScalar).GetValueType())
        {
        case eMIX_VT_INT32:
            AddScalar<CMixOwnerInt32Scalar>(uScalar);
            break;
        case eMIX_VT_UINT32:
            AddScalar<CMixOwnerUInt32Scalar>(uScalar);
            break;
        default:
            AddScalar<CMixOwnerStringScalar>(uScalar);
            break;
        }
    }
}

void CLineSettingsSupplier::KeepTable(std::unique_ptr<CMixOwnerTableBase> pTable)
{
    const SUnalignedUInt16 uTable = pTable->GetTableObjectIndex();
    STable stTable{std::move(pTable), GetMixObject(uTable).GetIndexes()[0], 0};
    for (const SUnalignedUInt16 uColumnar : GetMixObject(uTable).GetColumnars())
    {
        if (GetMixObject(uColumnar).GetIdentifier().ends_with("EnableConfig"))
        {
            stTable.m_uEnableConfig = uColumnar;
        }
    }
    const CMutexLock lock(GetMutex());
    m_mapTables[uTable] = std::move(stTable);
}

void CLineSettingsSupplier::AddStatusTable(SUnalignedUInt16 uTable, IVornMixTableImplementer* pImplementer,
                                           const CVector<CMixKey>& rvecRows)
{
    CVector<CMixValue> vecNames;
    for (const CMixKey& rRow : rvecRows)
    {
        vecNames.Append(*rRow[0]);
    }
    Add(m_mapStatusTables[uTable], uTable, pImplementer, vecNames);
}

CMixOwnerScalarBase* CLineSettingsSupplier::FindScalar(SUnalignedUInt16 uScalar)
{
    const auto it = m_mapScalars.find(uScalar);
    return it == m_mapScalars.end() ? nullptr : it->second.get();
}

uint32_t CLineSettingsSupplier::GetNumber(SUnalignedUInt16 uScalar)
{
    const CMutexLock lock(GetMutex());
    CMixOwnerScalarBase* const pScalar = FindScalar(uScalar);
    return pScalar == nullptr ? 0 : ReadNumber(*pScalar, uScalar);
}

CString CLineSettingsSupplier::GetText(SUnalignedUInt16 uScalar)
{
    const CMutexLock lock(GetMutex());
    const auto* const pScalar = static_cast<const CMixOwnerStringScalar*>(FindScalar(uScalar));
    return pScalar == nullptr ? CString() : pScalar->Get();
}

CMixOwnerColumnarBase* CLineSettingsSupplier::FindCell(SUnalignedUInt16 uColumnar, std::string_view line)
{
    const auto it = m_mapTables.find(GetMixObject(uColumnar).GetTable());
    if (it == m_mapTables.end())
    {
        return nullptr;
    }
    const STable& rstTable = it->second;
    for (unsigned u = 0; CMixOwnerRowBase* const pRow = rstTable.m_pOwner->GetRowAt(u); ++u)
    {
        if (ReadText(*pRow->GetColumnar(rstTable.m_uKey)) == line)
        {
            return pRow->GetColumnar(uColumnar);
        }
    }
    return nullptr;
}

std::optional<uint32_t> CLineSettingsSupplier::GetCellNumber(SUnalignedUInt16 uColumnar, std::string_view line)
{
    const CMutexLock lock(GetMutex());
    const CMixOwnerColumnarBase* const pCell = FindCell(uColumnar, line);
    return pCell == nullptr ? std::nullopt : std::optional(ReadNumber(*pCell, uColumnar));
}

CString CLineSettingsSupplier::GetCellText(SUnalignedUInt16 uColumnar, std::string_view line)
{
    const CMutexLock lock(GetMutex());
    const CMixOwnerColumnarBase* const pCell = FindCell(uColumnar, line);
    return pCell == nullptr ? CString() : ReadText(*pCell);
}

bool CLineSettingsSupplier::IsOverridden(const SLineSetting& rstSetting, std::string_view line)
{
    if (rstSetting.m_uColumnar == 0)
    {
        return false;
    }
    const auto it = m_mapTables.find(GetMixObject(rstSetting.m_uColumnar).GetTable());
    return it != m_mapTables.end() && GetCellNumber(it->second.m_uEnableConfig, line).value_or(0) != 0;
}

uint32_t CLineSettingsSupplier::GetNumber(const SLineSetting& rstSetting, std::string_view line)
{
    const CMutexLock lock(GetMutex());
    return IsOverridden(rstSetting, line) ? *GetCellNumber(rstSetting.m_uColumnar, line)
                                          : GetNumber(rstSetting.m_uDefault);
}

CString CLineSettingsSupplier::GetText(const SLineSetting& rstSetting, std::string_view line)
{
    const CMutexLock lock(GetMutex());
    return IsOverridden(rstSetting, line) ? GetCellText(rstSetting.m_uColumnar, line) : GetText(rstSetting.m_uDefault);
}

} // namespace JxTech
