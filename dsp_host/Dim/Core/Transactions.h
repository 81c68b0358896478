#pragma once

// A transaction lets a user follow a group of requests to its end. Any thread, without the kit's lock: users are called
// from here.

#include "Dim/Core/Instance.h"

namespace JxTech
{

// Set in an id that is sent to a DSP, it asks for an acknowledgement.
inline constexpr uint16_t uTRANS_ID_MANAGED = 0x4000;

constexpr uint16_t PlainTransId(uint16_t uTransId)
{
    return uTransId & ~uTRANS_ID_MANAGED;
}

struct STransaction
{
    enum class EState
    {
        eFREE,
        eALLOCATED, // The poll has not heard of it yet.
        eRUNNING,
        eFREEING // Its user has let go; the poll has not heard yet.
    };

    uint16_t m_uId = 0;
    EState m_eState = EState::eFREE;
    uint16_t m_uTcid = DIM_NO_TCID;
    uint32_t m_uTicks = 0; // 0: no time-out.
    DIM_TRANS2_PARAMS m_stParams;
    STransaction* m_pNextFree = nullptr;
};

bool dimp_init_trans_id_info(uint16_t uCount);

// A copy of the record with that id, in use or not; nothing for an id that is not of the table.
std::optional<STransaction> FindTransaction(uint16_t uTransId);
uint16_t dimp_get_tcid_from_trans_id(uint16_t uTransId);

// What takes the place of the usual interfaces for a message with that id, or null.
const DIM_ALT_INTERFACES* FindAlternativeInterfaces(uint16_t uTransId);

bool dimp_api_check_trans_id_valid(uint16_t uTcid, uint16_t uTransId, const SChannel& rChannel);

// Each has a half for the user and one for the poll.
int alloc_transaction2(uint16_t uTcid, uint16_t* puTransId, const DIM_TRANS2_PARAMS* pParams);
int free_transaction2(uint16_t uTcid, uint16_t uTransId);
void dimp_proc_alloc_transaction2(uint16_t uTcid, uint16_t uTransId);
void dimp_proc_free_transaction2(uint16_t uTcid, uint16_t uTransId);

// Tells the transaction's own callback, or else the interface, and ends the transaction if the answer says so.
void dim_report_transaction2(uint16_t uTcid, uint16_t uTransId, uint16_t uState, const DIM_CHAN2_RESP_IF* pResponses);

// The same for a transaction that is over whatever the answer.
void ReportFailedTransaction(uint16_t uTcid, uint16_t uTransId, const DIM_CHAN2_RESP_IF* pResponses);

// Once in 100 ms.
void dim_check_trans_timeout();

// Ends all of the TCID's; their users hear of the state, if there is one.
void dim_cleanup_tcid_transactions(uint16_t uTcid, std::optional<uint16_t> uState);

} // namespace JxTech
