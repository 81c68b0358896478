#pragma once

#include "Config/CVornConfigAccess.h"
#include "Config/CVornConfigId.h"
#include "Config/CVornConfigRequestInfo.h"
#include "Mix/CMixKey.h"

namespace JxTech
{

class CVornConfigurable;
class CVornProvisionSupplier;

// One service's configuration by its names, within the rights of who asks: what IVornConfigCtrl offers, and the export
// of what runs. On the service's thread.
class CVornConfigCtrl
{
public:
    CVornConfigCtrl(CVornConfigurable& rOwner, const CVornConfigAccess& rAccess) : m_rOwner(rOwner), m_rAccess(rAccess)
    {
    }

    JxResult SetValue(const CVornConfigObjectId& rObject, const CMixValue& rValue, CVornConfigRequestInfo& rReply);
    JxResult Request(const CVornConfigObjectId& rObject, const CString& rstrArguments, CVornConfigRequestInfo& rReply,
                     CMixValue& rResult);

    void Export(const CString& rstrUser, bool bAll, const CVector<CVornProvisionSupplier*>& rvecSuppliers,
                CVector<CVornConfigCommandId>& rvecLines) const;

private:
    // What the names stand for.
    struct STarget
    {
        CMixObjectInformation m_object; // Scalar, columnar, table or command; no object when the names are wrong.
        CMixKey m_key;
    };

    STarget Find(const CVornConfigObjectId& rObject) const;
    JxResult CheckWrite(SUnalignedUInt16 uObject, CVornConfigRequestInfo& rReply) const; // Also against the lock.

    JxResult Write(const CVornConfigObjectId& rObject, const CMixValue& rValue, CVornConfigRequestInfo& rReply) const;
    JxResult Read(const STarget& rTarget, const CVornConfigRequestInfo& rReply, CMixValue& rResult) const;
    JxResult ReadTable(const CMixObjectInformation& rTable, const CVornConfigRequestInfo& rReply,
                       CMixValue& rResult) const;
    JxResult Execute(const CMixObjectInformation& rCommand, const CString& rstrArguments,
                     CVornConfigRequestInfo& rReply) const;
    JxResult DeleteAllRows(const CMixObjectInformation& rTable, CVornConfigRequestInfo& rReply) const;

    // Completes the reply by the result, and the service's state by the reply.
    JxResult Conclude(JxResult res, const SVornMsgInfo& rstSuccess, CVornConfigRequestInfo& rReply);

    bool IsExported(const CString& rstrUser, SUnalignedUInt16 uObject) const;
    void ExportTable(const CString& rstrUser, bool bAll, const CMixObjectInformation& rTable,
                     const CVector<CVornProvisionSupplier*>& rvecSuppliers,
                     CVector<CVornConfigCommandId>& rvecLines) const;

    // Nothing for a value that everybody has anyway, unless bAll. bNewRow: a line before this one makes the row anew.
    void ExportValue(const CVornConfigObjectId& rId, const CMixObjectInformation& rObject, const CMixKey& rKey,
                     bool bAll, bool bNewRow, CVector<CVornConfigCommandId>& rvecLines) const;

    CVornConfigurable& m_rOwner;
    const CVornConfigAccess& m_rAccess;
};

} // namespace JxTech
