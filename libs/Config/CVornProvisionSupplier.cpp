#include "Config/CVornProvisionSupplier.h"

#include "Config/CVornConfigurable.h"
#include "Config/FrameworkMessages.h"
#include "Config/SavedObjects.h"
#include "Config/Stubs/CVornMixScalarStub.h"
#include "Config/Stubs/CVornMixStatusTableStub.h"
#include "Config/Stubs/CVornMixTableStub.h"
#include "Mix/CMixInitializer.h"
#include "Mix/CMixRequest.h"

#include <utility>

namespace JxTech
{

namespace
{

// The requester's reply. Changes from within have none: what the hooks say then counts for the service alone.
class CReply
{
public:
    CReply(void* pInfo, CVornConfigurable* pConfigurable)
        : m_pReply(pInfo == nullptr ? &m_own : static_cast<CVornConfigRequestInfo*>(pInfo)),
          m_pConfigurable(pConfigurable)
    {
    }
    ~CReply()
    {
        if (m_own.m_bNeedRestart && m_pConfigurable != nullptr)
        {
            m_pConfigurable->SetNeedRestart(true);
        }
    }
    CReply(const CReply&) = delete;
    CReply& operator=(const CReply&) = delete;

    CVornConfigRequestInfo& operator*() const { return *m_pReply; }
    CVornConfigRequestInfo* operator->() const { return m_pReply; }

private:
    CVornConfigRequestInfo m_own;
    CVornConfigRequestInfo* const m_pReply;
    CVornConfigurable* const m_pConfigurable;
};

} // namespace

CVornProvisionSupplier::~CVornProvisionSupplier()
{
    if (m_pConfigurable != nullptr)
    {
        m_pConfigurable->DetachProvisionSupplier(this);
    }
}

void CVornProvisionSupplier::StartObjects()
{
    m_bStarted = m_bInitializing = true;
    InitializeObjects();
    m_bInitializing = false;
}

void CVornProvisionSupplier::StopObjects()
{
    if (!std::exchange(m_bStarted, false))
    {
        return;
    }
    UninitializeObjects();
    for (; !m_vecObjects.empty(); m_vecObjects.pop_back())
    {
        m_vecObjects.back().m_pfnUninitialize(m_vecObjects.back().m_pObject);
    }
}

bool CVornProvisionSupplier::Add(CVornMixScalarStub& rStub, SUnalignedUInt16 uScalar,
                                 IVornMixScalarImplementer* pImplementer)
{
    return Keep(rStub, rStub.Initialize(uScalar, this, pImplementer));
}

bool CVornProvisionSupplier::Add(CVornMixTableStub& rStub, SUnalignedUInt16 uTable,
                                 IVornMixTableImplementer* pImplementer, const CVector<CMixValue>& rvecRows,
                                 const CVector<SUnalignedUInt16>& rvecSilentColumns)
{
    return Keep(rStub, rStub.Initialize(uTable, this, pImplementer, rvecRows, rvecSilentColumns));
}

bool CVornProvisionSupplier::Add(CVornMixStatusTableStub& rStub, SUnalignedUInt16 uTable,
                                 IVornMixTableImplementer* pImplementer, IVornMixStatusTableImplementer* pRows)
{
    return Keep(rStub, rStub.Initialize(uTable, this, pImplementer, pRows));
}

bool CVornProvisionSupplier::Keep(SObject stObject, JxResult res)
{
    m_vecObjects.push_back(stObject);
    return JX_ASSERT(JxSucceeded(res));
}

JxResult CVornProvisionSupplier::Initialize(CVornConfigurable* pConfigurable)
{
    if (!JX_ASSERT(pConfigurable != nullptr && m_pConfigurable == nullptr))
    {
        return resFE_INVALID_ARGUMENT;
    }
    m_pConfigurable = pConfigurable;
    pConfigurable->AttachProvisionSupplier(this);
    return resS_OK;
}

void CVornProvisionSupplier::BuildReply(CVornConfigRequestInfo& rReply, const SVornMsgInfo& rstMessage,
                                        CVornMsgArguments arguments)
{
    if (JX_ASSERT(m_pConfigurable != nullptr))
    {
        m_pConfigurable->BuildReply(rReply, rstMessage, arguments);
    }
}

void CVornProvisionSupplier::ExportTable(SUnalignedUInt16 uTable, CVector<CVornConfigCommandId>&)
{
    JxTrace2(nullptr, g_stMixPersistenceManager,
             "CVornProvisionSupplier(%p)::ExportTable-no export defined for table %u.", this, uTable);
}

JxResult CVornProvisionSupplier::ExecuteCommand(SUnalignedUInt16, const CMixValue&, CVornConfigRequestInfo&)
{
    return resFE_MIX_NOT_SUPPORTED;
}

JxResult CVornProvisionSupplier::OnDeleteAllRowsRequest(CMixDeleteAllRowsRequest* pRequest, CVornConfigRequestInfo&)
{
    return pRequest->Execute();
}

JxResult CVornProvisionSupplier::OnDeleteAllRowsRequest(CMixDeleteAllRowsRequest* pRequest)
{
    // The check comes first here, because a service may delete the rows in its own way.
    const CMutexLock lock(GetMutex());
    const CReply reply(pRequest->m_pInfo, m_pConfigurable);
    const JxResult res = ValidateAllRowsDeletion(pRequest->m_uObject, *reply);
    const bool bValidateOnly = pRequest->m_bValidateOnly || reply->m_bValidateOnly;
    return JxFailed(res) || bValidateOnly ? res : OnDeleteAllRowsRequest(pRequest, *reply);
}

JxResult CVornProvisionSupplier::OnValidateCommand(SUnalignedUInt16 uCommand, const CMixValue& rArguments, void* pInfo)
{
    return ValidateCommand(uCommand, rArguments, *CReply(pInfo, m_pConfigurable));
}

void CVornProvisionSupplier::OnCommandValidated(SUnalignedUInt16 uCommand, const CMixValue& rArguments, void* pInfo)
{
    ApplyCommand(uCommand, rArguments, *CReply(pInfo, m_pConfigurable));
}

JxResult CVornProvisionSupplier::OnExecuteCommand(SUnalignedUInt16 uCommand, const CMixValue& rArguments, void* pInfo)
{
    return ExecuteCommand(uCommand, rArguments, *CReply(pInfo, m_pConfigurable));
}

JxResult CVornProvisionSupplier::OnValidateScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, CMixValue& rNew,
                                                  void* pInfo, bool bRegistering)
{
    const CReply reply(pInfo, m_pConfigurable);
    const JxResult res = ValidateScalar(uScalar, rOld, rNew, *reply, bRegistering, m_bInitializing);
    if (JxFailed(res) && bRegistering && m_bInitializing && m_pConfigurable != nullptr)
    {
        m_pConfigurable->TellRefused(uScalar);
    }
    reply->m_bSameAsPrevious = rOld == rNew;
    return res;
}

void CVornProvisionSupplier::OnScalarModified(SUnalignedUInt16 uScalar, const CMixValue& rOld, const CMixValue& rNew,
                                              void* pInfo, bool bRegistering)
{
    if (bRegistering || !(rOld == rNew))
    {
        ApplyScalar(uScalar, rOld, rNew, *CReply(pInfo, m_pConfigurable), bRegistering, m_bInitializing);
    }
}

JxResult CVornProvisionSupplier::OnValidateColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey,
                                                    SUnalignedUInt16 uColumnar, const CMixValue& rOld, CMixValue& rNew,
                                                    void* pInfo, bool bRegistering)
{
    const CReply reply(pInfo, m_pConfigurable);
    const JxResult res = ValidateColumnar(uTable, rKey, uColumnar, rOld, rNew, *reply, bRegistering, m_bInitializing);
    if (JxFailed(res) && bRegistering && m_bInitializing && m_pConfigurable != nullptr)
    {
        m_pConfigurable->TellRefused(uColumnar);
    }
    reply->m_bSameAsPrevious = rOld == rNew;
    return res;
}

void CVornProvisionSupplier::OnColumnarModified(SUnalignedUInt16 uTable, const CMixKey& rKey,
                                                SUnalignedUInt16 uColumnar, const CMixValue& rOld,
                                                const CMixValue& rNew, void* pInfo, bool bRegistering)
{
    if (bRegistering || !(rOld == rNew))
    {
        ApplyColumnar(uTable, rKey, uColumnar, rOld, rNew, *CReply(pInfo, m_pConfigurable), bRegistering,
                      m_bInitializing);
    }
}

JxResult CVornProvisionSupplier::OnValidateRowInsertion(SUnalignedUInt16 uTable, const CMixKey& rKey, bool bRegistering,
                                                        void* pInfo)
{
    const JxResult res = ValidateRowInsertion(uTable, rKey, bRegistering, *CReply(pInfo, m_pConfigurable));
    if (JxFailed(res) && bRegistering && m_bInitializing && m_pConfigurable != nullptr)
    {
        m_pConfigurable->TellLoss(ms_stCONFIG_ROW_REFUSED, DescribeRow(uTable, KeyToSuffix(uTable, rKey)));
    }
    return res;
}

void CVornProvisionSupplier::OnRowInserted(SUnalignedUInt16 uTable, const CMixKey& rKey, bool bRegistering, void* pInfo)
{
    ApplyRowInsertion(uTable, rKey, bRegistering, m_bInitializing, *CReply(pInfo, m_pConfigurable));
}

JxResult CVornProvisionSupplier::OnValidateAllRowsDeletion(SUnalignedUInt16 uTable, void* pInfo)
{
    return ValidateAllRowsDeletion(uTable, *CReply(pInfo, m_pConfigurable));
}

void CVornProvisionSupplier::OnAllRowsDeleted(SUnalignedUInt16 uTable, void* pInfo)
{
    ApplyAllRowsDeletion(uTable, *CReply(pInfo, m_pConfigurable));
}

JxResult CVornProvisionSupplier::OnValidateRowDeletion(SUnalignedUInt16 uTable, const CMixKey& rKey, void* pInfo)
{
    return ValidateRowDeletion(uTable, rKey, *CReply(pInfo, m_pConfigurable));
}

void CVornProvisionSupplier::OnRowDeleted(SUnalignedUInt16 uTable, const CMixKey& rKey, void* pInfo)
{
    ApplyRowDeletion(uTable, rKey, *CReply(pInfo, m_pConfigurable));
}

} // namespace JxTech
