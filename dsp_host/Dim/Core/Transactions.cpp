#include "Dim/Core/Transactions.h"

#include "Dim/Core/UnitMessages.h"

namespace JxTech
{
namespace
{

using enum STransaction::EState;

constexpr uint16_t uFIRST_ID = 0x8000;
constexpr uint16_t uMAX_COUNT = 0x4000;
constexpr size_t uRESERVE = 2;

// The caller holds the kit's lock, as for the next.
STransaction* Find(uint16_t uTransId)
{
    const size_t uIndex = Low(PlainTransId(uTransId) - uFIRST_ID);
    return uIndex < dim_mcb.m_transactions.size() ? &dim_mcb.m_transactions[uIndex] : nullptr;
}

// An id waits as long as it can before it is used again, so that a late report finds nobody.
void dimp_return_trans_id_to_free_list(STransaction& rTransaction)
{
    rTransaction = {.m_uId = rTransaction.m_uId, .m_stParams = {}};
    (dim_mcb.m_uFreeTransactions++ == 0 ? dim_mcb.m_pFirstFree : dim_mcb.m_pLastFree->m_pNextFree) = &rTransaction;
    dim_mcb.m_pLastFree = &rTransaction;
}

// False when it is not the TCID's, or not in that state.
bool End(uint16_t uTcid, uint16_t uTransId, STransaction::EState eState = eRUNNING)
{
    CKitLock lock;
    STransaction* pTransaction = Find(uTransId);
    if (pTransaction == nullptr || pTransaction->m_eState != eState || pTransaction->m_uTcid != uTcid)
    {
        return false;
    }
    dimp_return_trans_id_to_free_list(*pTransaction);
    return true;
}

uint16_t dimp_alloc_trans_id_from_free_list(uint16_t uTcid, const DIM_TRANS2_PARAMS& rstParams)
{
    CKitLock lock;
    if (dim_mcb.m_uFreeTransactions <= uRESERVE)
    {
        return 0;
    }
    STransaction& rTransaction = *std::exchange(dim_mcb.m_pFirstFree, dim_mcb.m_pFirstFree->m_pNextFree);
    --dim_mcb.m_uFreeTransactions;

    // The first tick may come at once.
    rTransaction = {rTransaction.m_uId, eALLOCATED, uTcid, rstParams.timeout != 0 ? rstParams.timeout + 1u : 0,
                    rstParams};
    return rTransaction.m_uId;
}

bool IsOwner(uint16_t uTcid)
{
    return uTcid < dim_mcb.m_tcids.size() || uTcid == DIM_NO_TCID;
}

bool HasDsp(uint16_t uTcid)
{
    return dim_mcb.FindChannel(uTcid) != nullptr || dim_mcb.FindDsp(0) != nullptr;
}

const DIM_CHAN2_RESP_IF* GetAlternativeResponses(const STransaction& rTransaction)
{
    const DIM_ALT_INTERFACES* pAlternative = FindAlternativeInterfaces(rTransaction.m_uId);
    return pAlternative != nullptr && pAlternative->set != nullptr ? pAlternative->set->chan2 : nullptr;
}

const DIM_CHAN2_RESP_IF* GetChannelResponses(uint16_t uTcid)
{
    const SChannel* pChannel = dim_mcb.FindChannel(uTcid);
    return pChannel != nullptr ? pChannel->GetInterfaces().chan2 : nullptr;
}

DIM_TRANS_FUNC ChooseCallback(const DIM_TRANS2_PARAMS& rstParams, const DIM_CHAN2_RESP_IF* pResponses)
{
    return rstParams.callback != nullptr || pResponses == nullptr ? rstParams.callback
                                                                  : pResponses->report_transaction2;
}

void TellAndEnd(const STransaction& rTransaction, uint16_t uState, const DIM_CHAN2_RESP_IF* pResponses)
{
    if (const DIM_TRANS_FUNC pfnReport = ChooseCallback(rTransaction.m_stParams, pResponses))
    {
        pfnReport(rTransaction.m_uTcid, rTransaction.m_uId, uState, rTransaction.m_stParams.user_data);
    }
    End(rTransaction.m_uTcid, rTransaction.m_uId);
}

// Copies of the running transactions that the test picks, which runs under the lock, go one by one to the function.
template <class TTest, class TFunction>
void ForEachRunning(TTest fnTest, TFunction fn)
{
    for (size_t uIndex = 0;; ++uIndex)
    {
        STransaction stPicked;
        {
            CKitLock lock;
            const std::span<STransaction> all = dim_mcb.m_transactions;
            while (uIndex < all.size() && (all[uIndex].m_eState != eRUNNING || !fnTest(all[uIndex])))
            {
                ++uIndex;
            }
            if (uIndex == all.size())
            {
                return;
            }
            stPicked = all[uIndex];
        }
        fn(stPicked);
    }
}

} // namespace

bool dimp_init_trans_id_info(uint16_t uCount)
{
    if (uCount > uMAX_COUNT)
    {
        return DimRefuse(false, 5, "DIM: ERROR. Num_transactions(%u) > Max transactions(%u)", uCount, uMAX_COUNT);
    }
    CKitLock lock;
    dim_mcb.m_transactions = GgPermanent<STransaction>(uCount, 514, "DIM: Cannot allocate p_trans_info");
    for (uint16_t uId = uFIRST_ID; STransaction & rTransaction : dim_mcb.m_transactions)
    {
        rTransaction.m_uId = uId++;
        dimp_return_trans_id_to_free_list(rTransaction);
    }
    return true;
}

std::optional<STransaction> FindTransaction(uint16_t uTransId)
{
    CKitLock lock;
    const STransaction* pTransaction = Find(uTransId);
    return pTransaction != nullptr ? std::optional(*pTransaction) : std::nullopt;
}

uint16_t dimp_get_tcid_from_trans_id(uint16_t uTransId)
{
    return FindTransaction(uTransId).value_or(STransaction()).m_uTcid;
}

const DIM_ALT_INTERFACES* FindAlternativeInterfaces(uint16_t uTransId)
{
    const DIM_TRANS2_PARAMS stParams = FindTransaction(uTransId).value_or(STransaction()).m_stParams;
    const bool bUsed =
        stParams.magic == DIM_TRANS2_PARAMS::MAGIC && (stParams.flags & DIM_TRANS2_PARAMS::USE_ALTERNATIVE) != 0;
    return bUsed ? stParams.alternative : nullptr;
}

bool dimp_api_check_trans_id_valid(uint16_t uTcid, uint16_t uTransId, const SChannel& rChannel)
{
    if (uTransId == 0 || rChannel.m_uTransId != 0)
    {
        return uTransId == 0 || uTransId == rChannel.m_uTransId;
    }
    if (PlainTransId(uTransId) >= 0x2000 && PlainTransId(uTransId) <= 0x3FFF)
    {
        return DimRefuse(false, 3, "DIM: %d, Err trans_id 0x%x is in DIM internal range", uTcid, uTransId);
    }
    const std::optional<STransaction> stTransaction = FindTransaction(uTransId);
    if (!stTransaction || stTransaction->m_uTcid == uTcid)
    {
        return true;
    }
    if (stTransaction->m_uTcid == DIM_NO_TCID)
    {
        return DimRefuse(false, 3, "DIM: %d, Invalid trans_id 0x%x OR trans_id not in use", uTcid, uTransId);
    }
    return DimRefuse(false, 3, "DIM: %d, TCID does not match trans_tcid %d", uTcid, stTransaction->m_uTcid);
}

int alloc_transaction2(uint16_t uTcid, uint16_t* puTransId, const DIM_TRANS2_PARAMS* pParams)
{
    *puTransId = 0;
    const DIM_TRANS2_PARAMS stParams = pParams != nullptr ? *pParams : DIM_TRANS2_PARAMS();
    if (!IsOwner(uTcid))
    {
        return DimRefuse(DIM_ERR_REFUSED, 3, "DIM: alloc_transaction2 invalid TCID %d", uTcid);
    }
    if (stParams.magic != DIM_TRANS2_PARAMS::MAGIC && stParams.magic != 0)
    {
        DimSpy(3, "DIM: alloc_transaction2 invalid magic word = %x", stParams.magic);
    }
    if (!HasDsp(uTcid))
    {
        return DimRefuse(DIM_ERR_REFUSED, 3, "DIM: alloc_transaction2 TCID %d not yet associated", uTcid);
    }
    const uint16_t uTransId = dimp_alloc_trans_id_from_free_list(uTcid, stParams);
    if (uTransId == 0)
    {
        return DimRefuse(DIM_ERR_REFUSED, 3, "DIM: %d, alloc_transaction2: TRANS_ID not available", uTcid);
    }
    if (!dimp_iumsg_send({STransactionMessage{dimp_proc_alloc_transaction2, uTcid, uTransId}}))
    {
        End(uTcid, uTransId, eALLOCATED);
        return DIM_ERR_REFUSED;
    }
    DimSpy(0, "DIM: %d, alloc_transaction2. trans_id=0x%x posted", uTcid, uTransId);
    *puTransId = uTransId;
    return DIM_OK;
}

int free_transaction2(uint16_t uTcid, uint16_t uTransId)
{
    if (!IsOwner(uTcid))
    {
        return DimRefuse(DIM_ERR_REFUSED, 4, "DIM: free_transaction2 invalid TCID %d", uTcid);
    }
    {
        CKitLock lock;
        STransaction* pTransaction = Find(uTransId);
        if (pTransaction == nullptr || pTransaction->m_eState == eFREE || pTransaction->m_uTcid != uTcid)
        {
            return DimRefuse(DIM_ERR_REFUSED, 4, "DIM: %d, api_free_transaction2. TCID does not match trans_tcid %d",
                             uTcid, dimp_get_tcid_from_trans_id(uTransId));
        }
        if (std::exchange(pTransaction->m_eState, eFREEING) == eFREEING)
        {
            return DIM_OK;
        }
    }
    if (!dimp_iumsg_send({STransactionMessage{dimp_proc_free_transaction2, uTcid, PlainTransId(uTransId)}}))
    {
        End(uTcid, uTransId, eFREEING);
    }
    DimSpy(0, "DIM: %d, free_transaction2. trans_id=0x%x posted", uTcid, uTransId);
    return DIM_OK;
}

void dimp_proc_alloc_transaction2(uint16_t uTcid, uint16_t uTransId)
{
    CKitLock lock;
    if (STransaction* pTransaction = Find(uTransId); pTransaction->m_eState == eALLOCATED)
    {
        pTransaction->m_eState = eRUNNING;
    }
    DimSpy(0, "DIM: %d, proc_alloc_transaction2. trans_id=0x%x alloced", uTcid, uTransId);
}

void dimp_proc_free_transaction2(uint16_t uTcid, uint16_t uTransId)
{
    End(uTcid, uTransId, eFREEING);
    DimSpy(0, "DIM: %d, proc_free_transaction2. trans_id=0x%x freed", uTcid, uTransId);
}

void dim_report_transaction2(uint16_t uTcid, uint16_t uTransId, uint16_t uState, const DIM_CHAN2_RESP_IF* pResponses)
{
    const std::optional<STransaction> stTransaction = FindTransaction(uTransId);
    if (stTransaction && (stTransaction->m_eState == eFREE || stTransaction->m_uTcid != uTcid))
    {
        DimSpy(3, "DIM: %d, report_transaction2. mismatched trans_rec->tcid = %d p_trans_rec->usage = %d", uTcid,
               stTransaction->m_uTcid, stTransaction->m_eState != eFREE);
        return;
    }
    const DIM_TRANS2_PARAMS stParams = stTransaction.value_or(STransaction()).m_stParams;
    if (const DIM_TRANS_FUNC pfnReport = ChooseCallback(stParams, pResponses))
    {
        const bool bOver = pfnReport(uTcid, uTransId, uState, stParams.user_data);
        DimSpy(0, "DIM: %d, p_trans_func=%p, trans_id=0x%x, trans_state=0x%x, user_data=%p, result=%d", uTcid,
               reinterpret_cast<void*>(pfnReport), uTransId, uState, stParams.user_data, bOver);
        if (!bOver)
        {
            return;
        }
    }
    if (End(uTcid, uTransId))
    {
        DimSpy(0, "DIM: %d, report_transaction2. trans_id=0x%x freed", uTcid, uTransId);
    }
}

void ReportFailedTransaction(uint16_t uTcid, uint16_t uTransId, const DIM_CHAN2_RESP_IF* pResponses)
{
    if (dimp_get_tcid_from_trans_id(uTransId) == uTcid)
    {
        TellAndEnd(*FindTransaction(uTransId), DIM_TRANS_ACK | DIM_TRANS_ERROR, pResponses);
    }
}

void dim_check_trans_timeout()
{
    const auto TimesOut = [](STransaction& r) { return r.m_uTicks != 0 && --r.m_uTicks == 0; };
    ForEachRunning(TimesOut, [](const STransaction& r) {
        if (r.m_uTcid == DIM_NO_TCID)
        {
            TellAndEnd(r, DIM_TRANS_TIMEOUT, GetAlternativeResponses(r));
            return;
        }
        if (r.m_stParams.callback == nullptr && dim_mcb.FindChannel(r.m_uTcid) == nullptr)
        {
            DimSpy(3, "DIM: TRANS_ERROR. TCID (%d) in Trans (Id=%d) not associated", r.m_uTcid, r.m_uId);
        }
        TellAndEnd(r, DIM_TRANS_TIMEOUT, GetChannelResponses(r.m_uTcid));
    });
}

void dim_cleanup_tcid_transactions(uint16_t uTcid, std::optional<uint16_t> uState)
{
    const auto IsOfTcid = [&](const STransaction& r) { return r.m_uTcid == uTcid; };
    ForEachRunning(IsOfTcid, [&](const STransaction& r) {
        if (!uState)
        {
            End(uTcid, r.m_uId);
            return;
        }
        const DIM_CHAN2_RESP_IF* pAlternative = GetAlternativeResponses(r);
        TellAndEnd(r, *uState, pAlternative != nullptr ? pAlternative : GetChannelResponses(uTcid));
    });
}

} // namespace JxTech
