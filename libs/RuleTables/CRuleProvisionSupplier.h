#pragma once

#include "Config/Stubs/CVornMixScalarStub.h"
#include "Mix/Owners/CMixOwnerTable.h"

namespace JxTech
{

// Base of the suppliers whose ordered tables an operator edits without touching what runs.
//
//   Applied    the tables are what runs.
//   Modified   since the first edit, before which a snapshot was taken. "ApplyConfig" puts the tables into force,
//              "RollbackConfig" brings the snapshot back.
//
// The rows are numbered 1 to N; the columns "Up", "Down", "Insert" and "Delete" move their contents. The snapshot is
// not saved, so a start applies the edits that were left.
class CRuleProvisionSupplier : public CVornProvisionSupplier, private IVornMixScalarImplementer
{
public:
    void ExportTable(SUnalignedUInt16 uTable, CVector<CVornConfigCommandId>& rvecLines) override;
    bool MayExport(const CVornConfigCommandId& rLine) override;
    void ExportCommands(CVector<CVornConfigCommandId>& rvecLines) override;

protected:
    struct SObjects
    {
        SUnalignedUInt16 m_uConfigModifiedStatus;
        SUnalignedUInt16 m_uApplyConfig;
        SUnalignedUInt16 m_uRollbackConfig;
    };

    explicit CRuleProvisionSupplier(const SObjects& rstObjects) : m_stObjects(rstObjects) {}

    // The derived one adds the rest, the commands too.
    void InitializeObjects() override { Add(m_configModifiedStatus, m_stObjects.m_uConfigModifiedStatus, this); }
    void AddRules(auto& rTable, SUnalignedUInt16 uInsertCommand)
    {
        m_vecTables.push_back({&rTable, uInsertCommand, {}});
        Add(rTable);
    }

    // Judges a text of one of the tables.
    virtual JxResult CheckText(SUnalignedUInt16 uColumnar, const CString& rstrText, CVornConfigRequestInfo& rReply,
                               bool bInitializing) = 0;
    virtual JxResult ApplyConfig() = 0; // A failure leaves the edits pending.
    virtual void SaveConfig();
    virtual JxResult RestoreConfig();

    bool IsConfigModified() const { return m_bConfigModified; }
    void BeginEdit(); // Before something changes that the snapshot holds.
    JxResult RollbackConfig();

    static void SwapRows(CMixOwnerRowBase* pFirst, CMixOwnerRowBase* pSecond);

private:
    using CCells = std::vector<CMixValue>;

    struct STable
    {
        CMixOwnerTableBase* m_pTable;
        SUnalignedUInt16 m_uInsertCommand;
        std::vector<CCells> m_vecSavedRows;
    };

    const STable* FindTable(SUnalignedUInt16 uTable) const;
    JxResult Edit(const auto& change); // One that fails has been no edit.
    void EndEdits();

    JxResult ValidateColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16 uColumnar,
                              const CMixValue& rOld, CMixValue& rNew, CVornConfigRequestInfo& rReply, bool bRegistering,
                              bool bInitializing) final;
    JxResult ValidateAllRowsDeletion(SUnalignedUInt16 uTable, CVornConfigRequestInfo& rReply) final;
    JxResult ExecuteCommand(SUnalignedUInt16 uCommand, const CMixValue& rArguments,
                            CVornConfigRequestInfo& rReply) final;

    JxResult GetScalarValue(SUnalignedUInt16 uScalar, CMixValue& rValue) final;
    JxResult SetScalarValue(SUnalignedUInt16, const CMixValue&, bool, bool bValidateOnly, CVornConfigRequestInfo*) final
    {
        return bValidateOnly ? resS_OK : resFE_MIX_WRITE_FORBIDDEN;
    }

    const SObjects m_stObjects;
    std::vector<STable> m_vecTables;
    bool m_bConfigModified = false;
    CVornMixScalarStub m_configModifiedStatus;
};

} // namespace JxTech
