#include "Config/CVornConfigCtrl.h"

#include "Config/CVornConfigurable.h"
#include "Config/CVornProvisionSupplier.h"
#include "Config/FrameworkMessages.h"
#include "Config/SavedObjects.h"
#include "Mix/VectorGenerator.h"

#include <algorithm>
#include <string>

namespace JxTech
{

namespace
{

const SVornMsgInfo& GetMessage(JxResult res)
{
    switch (res)
    {
    case resFE_MIX_LENGTH_OUT_OF_RANGE:
    case resFE_MIX_VALUE_OUT_OF_RANGE:
        return ms_stERR_RANGE;
    case resFE_MIX_SYNTAX:
        return ms_stERR_SYNTAX;
    case resFE_MIX_READ_FORBIDDEN:
    case resFE_MIX_WRITE_FORBIDDEN:
        return ms_stERR_WRITE_FORBIDDEN;
    case resFE_MIX_INVALID_OBJECT:
    case resFE_MIX_NO_OWNER:
    case resFE_MIX_ENTRY_NOT_FOUND:
    case resFE_MIX_ROW_NOT_FOUND:
    case resFE_MIX_OID_SUFFIX_RANGE:
    case resFE_MIX_NOT_SUPPORTED:
        return ms_stERR_NOT_FOUND;
    case resFE_DUPLICATE:
        return ms_stERR_EXISTS;
    case resFE_MIX_TABLE_FULL:
        return ms_stERR_TABLE_FULL;
    case resFE_MIX_ROW_INSERTION_REFUSED:
    case resFE_MIX_ROW_DELETION_REFUSED:
    case resFE_MIX_DELETE_ALL_REFUSED:
        return ms_stERR_ROWS_FIXED;
    default:
        return ms_stERR_FAILED;
    }
}

// A columnar's name without its table's.
std::string_view GetShortName(const CMixObjectInformation& rTable, SUnalignedUInt16 uColumnar)
{
    std::string_view name = GetMixObject(uColumnar).GetIdentifier();
    if (name.starts_with(rTable.GetIdentifier()))
    {
        name.remove_prefix(rTable.GetIdentifier().size());
    }
    return name;
}

// The columns besides the key, in the order of their numbers, which is the one that people know.
CVector<SUnalignedUInt16> GetColumns(const CMixObjectInformation& rTable)
{
    CVector<SUnalignedUInt16> vecColumns;
    for (const SUnalignedUInt16 uColumnar : rTable.GetColumnars())
    {
        vecColumns.Append(uColumnar);
    }
    vecColumns.Sort();
    return vecColumns;
}

CMixValue ToText(std::string_view text)
{
    CMixValue value;
    value.SetText(text);
    return value;
}

CString ToKeyText(const CMixObjectInformation& rTable, CMixKey key)
{
    key.ConvertToSymbols(rTable.GetObjectIndex());
    CVornConfigCommandId text = CVornConfigCommandId::Command({}, {});
    unsigned uPosition = 0;
    for (const SUnalignedUInt16 uColumnar : rTable.GetIndexes())
    {
        CString strValue;
        if (const CMixValue* const pValue = std::as_const(key)[uPosition++])
        {
            pValue->ConvertToString(&strValue);
        }
        text.AddParam(CString(GetShortName(rTable, uColumnar)), strValue);
    }
    return text.GetText();
}

} // namespace

// Requests

CVornConfigCtrl::STarget CVornConfigCtrl::Find(const CVornConfigObjectId& rObject) const
{
    const CMixMibInformation& rMib = CMixManager::Instance()->GetMibInformation();
    const CString strService(m_rOwner.GetTextKey());
    STarget target{rMib.GetObjectInformation(0), {}};
    if (CompareNames(rObject.m_strService, strService) != 0)
    {
        return target;
    }
    const CMixObjectInformation object =
        rMib.GetObjectInformation(rMib.GetObjectIndex(strService, rObject.m_strObject, false));
    if (object.GetObjectType() != eMIX_OT_TABLE || rObject.m_strColumn.IsEmpty())
    {
        if (rObject.m_strColumn.IsEmpty() && object.GetObjectType() != eMIX_OT_COLUMNAR)
        {
            target.m_object = object;
        }
    }
    else if (JxSucceeded(KeyFromText(strService, object.GetObjectIndex(), rObject.m_strKey, target.m_key)))
    {
        const CString strName = CString(object.GetIdentifier()) + rObject.m_strColumn;
        target.m_object = rMib.GetObjectInformation(rMib.GetObjectIndex(strService, strName, false));
    }
    return target;
}

JxResult CVornConfigCtrl::CheckWrite(SUnalignedUInt16 uObject, CVornConfigRequestInfo& rReply) const
{
    if (!m_rAccess.MayWrite(rReply.m_strRequester, uObject))
    {
        return resFE_MIX_WRITE_FORBIDDEN;
    }
    if (m_rAccess.IsLockedFor(rReply.m_strRequester))
    {
        m_rOwner.BuildReply(rReply, ms_stERR_LOCKED);
        return resFE_MIX_WRITE_FORBIDDEN;
    }
    return resS_OK;
}

JxResult CVornConfigCtrl::SetValue(const CVornConfigObjectId& rObject, const CMixValue& rValue,
                                   CVornConfigRequestInfo& rReply)
{
    return Conclude(Write(rObject, rValue, rReply), ms_stOK_WRITTEN, rReply);
}

JxResult CVornConfigCtrl::Write(const CVornConfigObjectId& rObject, const CMixValue& rValue,
                                CVornConfigRequestInfo& rReply) const
{
    const STarget target = Find(rObject);
    const SUnalignedUInt16 uObject = target.m_object.GetObjectIndex();
    if (!target.m_object.IsScalarOrColumnar())
    {
        return resFE_MIX_ENTRY_NOT_FOUND;
    }
    rReply.m_bSecret = target.m_object.IsSecret();
    const JxResult res = CheckWrite(uObject, rReply);
    if (JxFailed(res))
    {
        return res;
    }

    // What is no number at all is another fault than a number out of range.
    CMixValue value(rValue);
    const bool bNothing = value.GetValueType() == eMIX_VT_OCTETSTRING && value.GetText().empty();
    const bool bText = target.m_object.GetValueType() == eMIX_VT_OCTETSTRING;
    if ((bNothing && !bText) || JxFailed(target.m_object.ConvertWritten(value)))
    {
        return resFE_MIX_SYNTAX;
    }
    CMixManager& rManager = *CMixManager::Instance();
    return target.m_object.GetObjectType() == eMIX_OT_SCALAR
               ? rManager.SetScalar(uObject, &value, true, true, true, rReply.m_bValidateOnly, &rReply)
               : rManager.SetColumnar(0, &target.m_key, uObject, &value, true, true, true, rReply.m_bValidateOnly,
                                      &rReply);
}

JxResult CVornConfigCtrl::Request(const CVornConfigObjectId& rObject, const CString& rstrArguments,
                                  CVornConfigRequestInfo& rReply, CMixValue& rResult)
{
    // The primitive is named like a column, or like the argument of a command.
    CVornConfigObjectId object(rObject);
    const bool bDeleteAllRows = CompareNames(object.m_strColumn.IsEmpty() ? rstrArguments : object.m_strColumn,
                                             szMIX_PRIMITIVE_DELETEALLROWS) == 0;
    if (bDeleteAllRows)
    {
        object.m_strColumn.EraseAll();
    }
    const STarget target = Find(object);
    const EMixObjectType eType = target.m_object.GetObjectType();
    if (!rstrArguments.IsEmpty() && !bDeleteAllRows && eType != eMIX_OT_COMMAND && eType != eMIX_OT_NONE)
    {
        return Conclude(resFE_MIX_SYNTAX, ms_stOK_EXECUTED, rReply); // A value without its "=", most likely.
    }
    JxResult res = resFE_MIX_ENTRY_NOT_FOUND;
    switch (bDeleteAllRows && eType != eMIX_OT_TABLE ? eMIX_OT_NONE : eType)
    {
    case eMIX_OT_TABLE:
        res = bDeleteAllRows ? DeleteAllRows(target.m_object, rReply) : ReadTable(target.m_object, rReply, rResult);
        break;
    case eMIX_OT_COMMAND:
        res = Execute(target.m_object, rstrArguments, rReply);
        break;
    case eMIX_OT_SCALAR:
    case eMIX_OT_COLUMNAR:
        rReply.m_bSecret = target.m_object.IsSecret();
        res = Read(target, rReply, rResult);
        break;
    default:
        break;
    }
    return Conclude(res, ms_stOK_EXECUTED, rReply);
}

JxResult CVornConfigCtrl::Read(const STarget& rTarget, const CVornConfigRequestInfo& rReply, CMixValue& rResult) const
{
    const SUnalignedUInt16 uObject = rTarget.m_object.GetObjectIndex();
    if (!m_rAccess.MayRead(rReply.m_strRequester, uObject))
    {
        return resFE_MIX_READ_FORBIDDEN;
    }
    CMixManager& rManager = *CMixManager::Instance();
    return rTarget.m_object.GetObjectType() == eMIX_OT_SCALAR
               ? rManager.GetScalar(uObject, &rResult, true, true, false, nullptr, true)
               : rManager.GetColumnar(0, &rTarget.m_key, uObject, &rResult, true, true, false, nullptr, true);
}

JxResult CVornConfigCtrl::ReadTable(const CMixObjectInformation& rTable, const CVornConfigRequestInfo& rReply,
                                    CMixValue& rResult) const
{
    CVector<SUnalignedUInt16> vecColumns = GetColumns(rTable);
    unsigned uKeys = 0;
    for (const SUnalignedUInt16 uColumnar : rTable.GetIndexes())
    {
        vecColumns.Insert(uKeys++, 1, &uColumnar);
    }
    CMixValue line;
    line.SetValueVector();
    for (unsigned u = 0; u < vecColumns.GetSize();)
    {
        const SUnalignedUInt16 uColumnar = *vecColumns[u];
        if (GetMixObject(uColumnar).IsReadable() && m_rAccess.MayRead(rReply.m_strRequester, uColumnar))
        {
            line.GetValueVector().Append(ToText(GetShortName(rTable, uColumnar)));
            ++u;
        }
        else
        {
            vecColumns.Erase(u);
        }
    }
    if (vecColumns.IsEmpty())
    {
        return resFE_MIX_READ_FORBIDDEN;
    }
    rResult.SetValueVector();
    rResult.GetValueVector().Append(line);

    CMixManager& rManager = *CMixManager::Instance();
    bool bEnd = true;
    CMixKey key;
    JxResult res = rManager.GetFirstRow(rTable.GetObjectIndex(), &key, &bEnd, false, nullptr, false);
    while (JxSucceeded(res) && !bEnd)
    {
        line.SetValueVector();
        for (const SUnalignedUInt16 uColumnar : vecColumns)
        {
            CMixValue value;
            rManager.GetColumnar(rTable.GetObjectIndex(), &key, uColumnar, &value, true, false, false, nullptr, true);
            line.GetValueVector().Append(std::move(value));
        }
        rResult.GetValueVector().Append(line);
        res = rManager.GetNextRow(rTable.GetObjectIndex(), &key, &bEnd, false, nullptr, false);
    }
    return res;
}

JxResult CVornConfigCtrl::Execute(const CMixObjectInformation& rCommand, const CString& rstrArguments,
                                  CVornConfigRequestInfo& rReply) const
{
    const JxResult res = CheckWrite(rCommand.GetObjectIndex(), rReply);
    if (JxFailed(res))
    {
        return res;
    }
    std::string strLine(rCommand.GetIdentifier());
    strLine.append(" ").append(rstrArguments);
    CMixCommandDatabase database;
    SUnalignedUInt16 uCommand = 0;
    CMixValue arguments;
    arguments.SetValueVector();
    unsigned uMissing = rCommand.GetArgumentCount();
    if (JxFailed(VectorGenerator(m_rOwner.GetTextKey(), strLine.data(), database, true, uCommand,
                                 arguments.GetValueVector(), &uMissing)))
    {
        if (uMissing < rCommand.GetArgumentCount())
        {
            m_rOwner.BuildReply(rReply, ms_stERR_ARGUMENT_MISSING, {rCommand.GetArgument(uMissing).GetIdentifier()});
        }
        return resFE_MIX_SYNTAX;
    }
    const JxResult resDone =
        CMixManager::Instance()->ExecuteCommand(uCommand, &arguments, true, rReply.m_bValidateOnly, &rReply);
    if (resDone == resFE_MIX_DUPLICATE_ROW)
    {
        m_rOwner.BuildReply(rReply, ms_stSAME_EXISTS);
        return resS_OK;
    }
    return resDone;
}

JxResult CVornConfigCtrl::DeleteAllRows(const CMixObjectInformation& rTable, CVornConfigRequestInfo& rReply) const
{
    const JxResult res = CheckWrite(rTable.GetObjectIndex(), rReply);
    return JxFailed(res) ? res
                         : CMixManager::Instance()->DeleteAllRows(rTable.GetObjectIndex(), true, true, true,
                                                                  rReply.m_bValidateOnly, &rReply);
}

JxResult CVornConfigCtrl::Conclude(JxResult res, const SVornMsgInfo& rstSuccess, CVornConfigRequestInfo& rReply)
{
    // The service's own message stays when it is as bad.
    m_rOwner.BuildReply(rReply, JxFailed(res) ? GetMessage(res) : rstSuccess);
    if (rReply.m_bValidateOnly)
    {
        rReply.m_bNeedRestart = rReply.m_bRestartServices = rReply.m_bStop = false;
        rReply.m_bSameAsPrevious = true;
    }
    else if (rReply.m_bNeedRestart)
    {
        m_rOwner.SetNeedRestart(true);
    }
    return res;
}

// Export

bool CVornConfigCtrl::IsExported(const CString& rstrUser, SUnalignedUInt16 uObject) const
{
    const CMixObjectInformation object = GetMixObject(uObject);
    return IsSaved(object) && object.IsReadable() && m_rAccess.MayRead(rstrUser, uObject);
}

void CVornConfigCtrl::Export(const CString& rstrUser, bool bAll, const CVector<CVornProvisionSupplier*>& rvecSuppliers,
                             CVector<CVornConfigCommandId>& rvecLines) const
{
    const CString strService(m_rOwner.GetTextKey());
    ForEachObject(strService, [&](const CMixObjectInformation& rObject) {
        if (HasSavedRows(rObject))
        {
            ExportTable(rstrUser, bAll, rObject, rvecSuppliers, rvecLines);
        }
        else if (rObject.GetObjectType() == eMIX_OT_SCALAR && IsExported(rstrUser, rObject.GetObjectIndex()))
        {
            ExportValue({strService, CString(rObject.GetIdentifier()), {}, {}}, rObject, {}, bAll, false, rvecLines);
        }
    });
    for (unsigned u = rvecLines.GetSize(); u-- > 0;)
    {
        if (!std::ranges::all_of(rvecSuppliers, [&](auto* pSupplier) { return pSupplier->MayExport(*rvecLines[u]); }))
        {
            rvecLines.Erase(u);
        }
    }
    for (CVornProvisionSupplier* const pSupplier : rvecSuppliers)
    {
        pSupplier->ExportCommands(rvecLines);
    }
}

void CVornConfigCtrl::ExportTable(const CString& rstrUser, bool bAll, const CMixObjectInformation& rTable,
                                  const CVector<CVornProvisionSupplier*>& rvecSuppliers,
                                  CVector<CVornConfigCommandId>& rvecLines) const
{
    // The lines of the rows delete them all and make them anew. In the script of somebody who cannot read a column,
    // they would empty it.
    const CVector<SUnalignedUInt16> vecColumns = GetColumns(rTable);
    const bool bRows = rTable.GetRowDeletionRule() && std::ranges::all_of(vecColumns, [&](SUnalignedUInt16 uColumnar) {
                           return !IsSaved(GetMixObject(uColumnar)) || m_rAccess.MayRead(rstrUser, uColumnar);
                       });
    if (bRows)
    {
        for (CVornProvisionSupplier* const pSupplier : rvecSuppliers)
        {
            pSupplier->ExportTable(rTable.GetObjectIndex(), rvecLines);
        }
    }
    ForEachRow(rTable.GetObjectIndex(), [&](const CMixKey& rKey) {
        CVornConfigObjectId id{
            CString(m_rOwner.GetTextKey()), CString(rTable.GetIdentifier()), {}, ToKeyText(rTable, rKey)};
        // One that cannot be deleted is not made anew, and nobody knows what another unit has in it.
        const bool bStays = bRows && JxFailed(CMixManager::Instance()->DeleteRow(rTable.GetObjectIndex(), &rKey, false,
                                                                                 false, false, true, nullptr));
        for (const SUnalignedUInt16 uColumnar : vecColumns)
        {
            if (IsExported(rstrUser, uColumnar))
            {
                id.m_strColumn = CString(GetShortName(rTable, uColumnar));
                ExportValue(id, GetMixObject(uColumnar), rKey, bAll || bStays, bRows, rvecLines);
            }
        }
    });
}

void CVornConfigCtrl::ExportValue(const CVornConfigObjectId& rId, const CMixObjectInformation& rObject,
                                  const CMixKey& rKey, bool bAll, bool bNewRow,
                                  CVector<CVornConfigCommandId>& rvecLines) const
{
    CMixValue value;
    if (JxFailed(ReadObject(rObject.GetObjectIndex(), rKey, value)))
    {
        return;
    }
    if (!bAll)
    {
        CMixValue standard;
        if (bNewRow)
        {
            rObject.GetDefaultValue(&standard, true);
        }
        else
        {
            m_rOwner.GetConfigManager().GetDefaultValue(rObject.GetObjectIndex(), rKey, standard);
        }
        if (standard.GetValueType() == value.GetValueType() && standard == value)
        {
            return;
        }
    }
    rObject.ConvertEnumToSymbol(value);
    CString strValue;
    value.ConvertToString(&strValue);
    rvecLines.Append(CVornConfigCommandId::Assignment(rId, strValue));
}

} // namespace JxTech
