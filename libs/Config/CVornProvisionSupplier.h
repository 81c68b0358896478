#pragma once

#include "Config/CVornConfigId.h"
#include "Config/CVornConfigRequestInfo.h"
#include "Mix/Owners/CMixOwnerValidator.h"

#include <vector>

namespace JxTech
{

class CVornConfigurable;
class CVornMixScalarStub;
class CVornMixStatusTableStub;
class CVornMixTableStub;
class IVornMixScalarImplementer;
class IVornMixStatusTableImplementer;
class IVornMixTableImplementer;

// Base of every service's supplier: it owns the service's configuration objects, judges each change and puts it into
// effect.
//
// A change first comes to a Validate hook: a failure refuses it, and the hook may put another value in its place.
// Once it is stored the Apply hook follows, unless the value is the old one. While an object registers, it gets its
// saved or default value through the same hooks, with bRegistering, old value equal to the new; bInitializing tells
// that the service is just starting. A hook changes nothing outside while rReply.m_bValidateOnly is set.
//
// All hooks run with GetMutex() taken. The destructor detaches the supplier.
class CVornProvisionSupplier : public CMixOwnerValidator
{
public:
    CVornProvisionSupplier() = default;
    ~CVornProvisionSupplier() override;
    CVornProvisionSupplier(const CVornProvisionSupplier&) = delete;
    CVornProvisionSupplier& operator=(const CVornProvisionSupplier&) = delete;

    // Attaches it: the service calls StartObjects when it starts, and StopObjects when it stops.
    JxResult Initialize(CVornConfigurable* pConfigurable);

    void StartObjects();
    void StopObjects(); // Nothing happens when they are not started.

    // Appends the lines that make a table's rows anew; its cells follow by themselves.
    virtual void ExportTable(SUnalignedUInt16 uTable, CVector<CVornConfigCommandId>& rvecLines);
    virtual bool MayExport(const CVornConfigCommandId& rLine) { return true; } // False: another unit would refuse it.
    virtual void ExportCommands(CVector<CVornConfigCommandId>& rvecLines) {}   // Last of all.

    virtual void OnPartialReset() {} // By the reset button: back to where the unit can be reached.

protected:
    // Names the objects, each with Add, in the order in which their saved values shall come into force.
    virtual void InitializeObjects() {}
    // For what else must be undone; the objects are still there, and go afterwards, the last one first. A supplier that
    // has this hook calls StopObjects in its destructor.
    virtual void UninitializeObjects() {}

    // A generated object: Add(m_scalar), Add(m_table, &vecKeys). False, after an assertion, when it is refused.
    template <class OBJECT, class... ARGUMENTS>
    auto Add(OBJECT& rObject, ARGUMENTS&&... arguments) -> decltype(rObject.Initialize(this, arguments...), true)
    {
        return Keep(rObject, rObject.Initialize(this, arguments...));
    }

    // A stub, with what implements it: Add(m_stub, MixObject::SomeStatus, this).
    bool Add(CVornMixScalarStub& rStub, SUnalignedUInt16 uScalar, IVornMixScalarImplementer* pImplementer);
    bool Add(CVornMixTableStub& rStub, SUnalignedUInt16 uTable, IVornMixTableImplementer* pImplementer,
             const CVector<CMixValue>& rvecRows = {}, const CVector<SUnalignedUInt16>& rvecSilentColumns = {});
    bool Add(CVornMixStatusTableStub& rStub, SUnalignedUInt16 uTable, IVornMixTableImplementer* pImplementer,
             IVornMixStatusTableImplementer* pRows);

    virtual JxResult ValidateCommand(SUnalignedUInt16 uCommand, const CMixValue& rArguments,
                                     CVornConfigRequestInfo& rReply)
    {
        return resS_OK;
    }
    virtual JxResult ValidateScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, CMixValue& rNew,
                                    CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing)
    {
        return resS_OK;
    }
    virtual JxResult ValidateColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16 uColumnar,
                                      const CMixValue& rOld, CMixValue& rNew, CVornConfigRequestInfo& rReply,
                                      bool bRegistering, bool bInitializing)
    {
        return resS_OK;
    }
    virtual JxResult ValidateRowInsertion(SUnalignedUInt16 uTable, const CMixKey& rKey, bool bRegistering,
                                          CVornConfigRequestInfo& rReply)
    {
        return resS_OK;
    }
    virtual JxResult ValidateAllRowsDeletion(SUnalignedUInt16 uTable, CVornConfigRequestInfo& rReply)
    {
        return resS_OK;
    }
    virtual JxResult ValidateRowDeletion(SUnalignedUInt16 uTable, const CMixKey& rKey, CVornConfigRequestInfo& rReply)
    {
        return resS_OK;
    }

    virtual void ApplyCommand(SUnalignedUInt16 uCommand, const CMixValue& rArguments, CVornConfigRequestInfo& rReply) {}
    virtual void ApplyScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, const CMixValue& rNew,
                             CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing)
    {
    }
    virtual void ApplyColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16 uColumnar,
                               const CMixValue& rOld, const CMixValue& rNew, CVornConfigRequestInfo& rReply,
                               bool bRegistering, bool bInitializing)
    {
    }
    virtual void ApplyRowInsertion(SUnalignedUInt16 uTable, const CMixKey& rKey, bool bRegistering, bool bInitializing,
                                   CVornConfigRequestInfo& rReply)
    {
    }
    virtual void ApplyAllRowsDeletion(SUnalignedUInt16 uTable, CVornConfigRequestInfo& rReply) {}
    virtual void ApplyRowDeletion(SUnalignedUInt16 uTable, const CMixKey& rKey, CVornConfigRequestInfo& rReply) {}

    // Runs a command of the group. resFE_MIX_DUPLICATE_ROW tells that there is already what it adds: no more than a
    // warning, as a script says it each time that it runs. Where it has other values, resFE_DUPLICATE is a failure.
    virtual JxResult ExecuteCommand(SUnalignedUInt16 uCommand, const CMixValue& rArguments,
                                    CVornConfigRequestInfo& rReply);

    // Deletes all rows of a table, which ValidateAllRowsDeletion has allowed.
    virtual JxResult OnDeleteAllRowsRequest(CMixDeleteAllRowsRequest* pRequest, CVornConfigRequestInfo& rReply);

    // Gives the reply a message of the service; of several the worst stays.
    void BuildReply(CVornConfigRequestInfo& rReply, const SVornMsgInfo& rstMessage, CVornMsgArguments arguments = {});

    CVornConfigurable* GetConfigurable() const { return m_pConfigurable; }

private:
    friend class CVornConfigurable;

    // The configuration model asks these, which give the requester's reply to the hooks above.
    JxResult OnDeleteAllRowsRequest(CMixDeleteAllRowsRequest* pRequest) final;
    JxResult OnValidateCommand(SUnalignedUInt16 uCommand, const CMixValue& rArguments, void* pInfo) final;
    void OnCommandValidated(SUnalignedUInt16 uCommand, const CMixValue& rArguments, void* pInfo) final;
    JxResult OnValidateScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, CMixValue& rNew, void* pInfo,
                              bool bRegistering) final;
    void OnScalarModified(SUnalignedUInt16 uScalar, const CMixValue& rOld, const CMixValue& rNew, void* pInfo,
                          bool bRegistering) final;
    JxResult OnValidateColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16 uColumnar,
                                const CMixValue& rOld, CMixValue& rNew, void* pInfo, bool bRegistering) final;
    void OnColumnarModified(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16 uColumnar,
                            const CMixValue& rOld, const CMixValue& rNew, void* pInfo, bool bRegistering) final;
    JxResult OnValidateRowInsertion(SUnalignedUInt16 uTable, const CMixKey& rKey, bool bRegistering, void* pInfo) final;
    void OnRowInserted(SUnalignedUInt16 uTable, const CMixKey& rKey, bool bRegistering, void* pInfo) final;
    JxResult OnValidateAllRowsDeletion(SUnalignedUInt16 uTable, void* pInfo) final;
    void OnAllRowsDeleted(SUnalignedUInt16 uTable, void* pInfo) final;
    JxResult OnValidateRowDeletion(SUnalignedUInt16 uTable, const CMixKey& rKey, void* pInfo) final;
    void OnRowDeleted(SUnalignedUInt16 uTable, const CMixKey& rKey, void* pInfo) final;
    JxResult OnExecuteCommand(SUnalignedUInt16 uCommand, const CMixValue& rArguments, void* pInfo) final;

    struct SObject
    {
        void* m_pObject;
        void (*m_pfnUninitialize)(void* pObject);
    };

    template <class OBJECT>
    bool Keep(OBJECT& rObject, JxResult res)
    {
        return Keep({&rObject, [](void* pObject) { static_cast<OBJECT*>(pObject)->Uninitialize(); }}, res);
    }
    bool Keep(SObject stObject, JxResult res);

    std::vector<SObject> m_vecObjects;
    CVornConfigurable* m_pConfigurable = nullptr;
    bool m_bStarted = false;
    bool m_bInitializing = false; // InitializeObjects runs.
};

} // namespace JxTech
