/*
 * Builds and clears the one state object of the kit, dim_mcb, and hands out the tables through
 * which callers make their requests. dim_create stores and corrects the configuration, then makes
 * the DSP and channel records, finds the route to each DSP, prepares the transactions and last the
 * queues; the later steps read what the earlier ones stored. The memory that gg_app_create_mem
 * sets aside has to be there first. dimhw_init fills static tables that describe the board, which
 * a caller can pass on to dim_create.
 */
#include "Dim/Dim.h"

#include "Dim/Core/Instance.h"
#include "Dim/Core/PollPeriod.h"
#include "Dim/Core/Tables.h"
#include "Dim/Core/Transactions.h"

namespace JxTech
{

SDimInstance dim_mcb;

namespace
{

constexpr uint16_t uMAX_DSPS = 512;
constexpr uint16_t uCONTROL_PROCESSOR_CHANNELS = 32;
constexpr uint32_t uBAD_ARGUMENT = 526;

std::array<DIM_PROC_NODE, DIM_BOARD_MAX_DSPS> g_astBoardNodes;
std::array<const DIM_PROC_NODE*, DIM_BOARD_MAX_DSPS> g_apstBoardNodes;
std::array<const DIM_HW_IF*, DIM_BOARD_MAX_DSPS> g_apstBoardHardware;

// Destroys and rebuilds the object where it stands, so a second dim_create starts from initial
// values while the address of dim_mcb stays the same.
void ForgetInstance()
{
    std::destroy_at(&dim_mcb);
    std::construct_at(&dim_mcb);
}

// Corrects what has a fallback and refuses the rest. dim_create passes its stored copy, so a
// correction reaches dim_mcb but not the caller's structure.
bool Validate(DIM_CONFIG& rst)
{
    constexpr uint16_t uDEFAULT_DOWNLOADS = 4;

    if (rst.poll_period_max < rst.poll_period_min)
    {
        return DimRefuse(false, 5,
                         "DIM: Requested a poll period upper limit smaller than the lower limit (min=%d, max=%d)",
                         rst.poll_period_min, rst.poll_period_max);
    }
    if (rst.no_of_dsps > uMAX_DSPS)
    {
        return DimRefuse(false, 5, "DIM: no_of_dsps = %d exceeds the maxmium number (%d) supported", rst.no_of_dsps,
                         uMAX_DSPS);
    }
    if (rst.max_dnlds == 0)
    {
        rst.max_dnlds = uDEFAULT_DOWNLOADS;
        DimSpy(3, "DIM: max_dnlds can not be 0, set to the deafult value (%d)", rst.max_dnlds);
    }
    if (rst.opmode > DIM_OPMODE_INTERRUPT_ALL)
    {
        rst.opmode = DIM_OPMODE_POLLED;
    }
    // Keeps each channel number under uFIELD_ALL_CHANNELS, so that none can be taken for it.
    return rst.max_chan_per_dsp < uFIELD_ALL_CHANNELS;
}

// With a local processor set, only that one and its direct children get a record. If 2 is local
// and is the parent of 5 and 6, these three are served; with DIM_NO_PROC all nodes are.
bool IsServed(const DIM_PROC_NODE* pstNode)
{
    const uint16_t uLocal = dim_mcb.m_uLocalProcessor;
    return uLocal == DIM_NO_PROC || pstNode->proc_num == uLocal || pstNode->parent == uLocal;
}

void CreateDsp(SDsp& rDsp, uint16_t uNumber, const DIM_PROC_NODE& rstNode, const DIM_HW_IF* pstHardware)
{
    // The place in the node array serves as the DSP number, here and in the hardware table, so a
    // node out of its place would be paired with the wrong port.
    if (rstNode.proc_num != uNumber)
    {
        DimSpy(4, "DIM: %d:*,   p_dsp->p_proc_node->proc_num    %d ", uNumber, rstNode.proc_num);
        gg_fatal_error(GG_ERR_INTERNAL, "Non-ordered proc node array");
    }
    dim_mcb.m_dspsByNumber[uNumber] = &rDsp;
    rDsp.m_uNumber = uNumber;
    rDsp.m_pNode = &rstNode;
    rDsp.m_pHardware = pstHardware;
    // Only a DSP directly below this processor has its port opened here; FindRoute finds the way
    // to the others.
    if (pstHardware != nullptr && rstNode.parent == dim_mcb.m_uLocalProcessor)
    {
        rDsp.m_pHandle = pstHardware->hw_open(uNumber);
    }

    // A control processor has 32 channels whatever max_chan_per_dsp says. The channel records and
    // the queue lengths in CreateQueues follow from this count.
    rDsp.m_uChannels = rDsp.IsControlProcessor() ? uCONTROL_PROCESSOR_CHANNELS : dim_mcb.m_stConfig.max_chan_per_dsp;
    rDsp.m_uLastServedChannel = rDsp.m_uChannels - 1;
    rDsp.m_allChannels =
        GgPermanent<SChannel>(rDsp.m_uChannels, 517, "DIM:Cannot allocate channel structures for a DSP");
    for (uint16_t uChannel = 0; SChannel & rChannel : rDsp.m_allChannels)
    {
        rChannel.m_pDsp = &rDsp;
        rChannel.m_uNumber = uChannel++;
    }
    dimp_dsp_reset_poll_period(rDsp);
}

void CreateRecords(std::span<const DIM_HW_IF* const> hardware, std::span<const DIM_PROC_NODE* const> nodes)
{
    // Has a slot for each node, served or not, as it is indexed by DSP number; m_dsps is packed
    // and holds the served ones only.
    dim_mcb.m_dspsByNumber = GgPermanent<SDsp*>(nodes.size(), 515, "DIM: Cannot allocate p_dsp_array");
    dim_mcb.m_dsps =
        GgPermanent<SDsp>(std::ranges::count_if(nodes, IsServed), 515, "DIM: Cannot allocate p_dsp_structs");
    dim_mcb.m_tcids = GgPermanent<STcid>(dim_mcb.m_stConfig.num_tcids, 516, "DIM: Cannot allocate a_dim_tcids array");

    // The records were counted with the same IsServed test as in this loop, so the iterator cannot
    // run past them.
    auto itDsp = dim_mcb.m_dsps.begin();
    for (uint16_t uNumber = 0; uNumber < nodes.size(); ++uNumber)
    {
        if (IsServed(nodes[uNumber]))
        {
            CreateDsp(*itDsp++, uNumber, *nodes[uNumber], hardware[uNumber]);
        }
    }
}

// A DSP is reached through the topmost of its parents. False when they form a circle.
bool FindRoute(SDsp& rDsp)
{
    if (rDsp.IsThisProcessor() && !rDsp.IsControlProcessor())
    {
        gg_fatal_error(GG_ERR_INTERNAL, "Should be a cp but it is not");
    }
    SDsp* pTop = &rDsp;
    // Climbs from parent to parent until it meets this processor, a DSP directly below it, or a
    // parent without a record.
    for (size_t uSteps = 0; pTop != nullptr && !pTop->IsThisProcessor(); ++uSteps)
    {
        if (pTop->m_pNode->parent == dim_mcb.m_uLocalProcessor)
        {
            break;
        }
        // A chain without a repeat cannot be longer than the number of records. With two DSPs that
        // name each other as parent, the climb goes A, B, A and is refused at step 2.
        if (uSteps == dim_mcb.m_dsps.size())
        {
            return DimRefuse(false, 4, "DIM: %d:*, Circular parent reference", rDsp.m_uNumber);
        }
        pTop = dim_mcb.FindDsp(pTop->m_pNode->parent);
    }

    // A null route is stored and logged but is no failure; only a circle makes dim_create give up.
    rDsp.m_pRoute = pTop;
    if (pTop == nullptr)
    {
        DimSpy(1, "DIM: %d:*, is not valid on this processor", rDsp.m_uNumber);
    }
    else if (pTop == &rDsp && !rDsp.IsControlProcessor())
    {
        DimSpy(1, "DIM: %d:*, directly conected DSP", rDsp.m_uNumber);
    }
    else
    {
        DimSpy(1, "DIM: %d:*, reached through control processor %d", rDsp.m_uNumber, pTop->m_uNumber);
    }
    return true;
}

void CreateQueues()
{
    constexpr uint32_t uCONTROL_PER_CHANNEL = 14;
    constexpr uint32_t uSIGNALLING_PER_CHANNEL = 8;

    // Each transaction may have its allocation and its release waiting here.
    const DIM_CONFIG& rst = dim_mcb.m_stConfig;
    // With 10 DSPs of 32 channels and 100 transactions this makes 2 * (320 + 100) = 840 messages.
    dim_mcb.m_unitMessages.Create({'D', 'I', 'M', 'M'},
                                  2 * (rst.no_of_dsps * rst.max_chan_per_dsp + rst.num_transactions));

    unsigned uRunningNumber = 0;
    for (SDsp& rDsp : dim_mcb.m_dsps)
    {
        rDsp.m_astQueues[eWORK_CONTROL].m_queue.Create(utl_gen_unique_name("DC", rDsp.m_uNumber),
                                                       uCONTROL_PER_CHANNEL * rDsp.m_uChannels);
        rDsp.m_astQueues[eWORK_SIGNALLING].m_queue.Create(utl_gen_unique_name("DT", rDsp.m_uNumber),
                                                          uSIGNALLING_PER_CHANNEL * rDsp.m_uChannels);
        // A depth of 0 turns the span into an empty one, so no packet queue is made. The running
        // number goes on across DSPs, because channel numbers repeat and the names must not.
        for (SChannel& rChannel : rDsp.m_allChannels.first(rst.to_tele_q_depth != 0 ? rDsp.m_uChannels.load() : 0))
        {
            rChannel.m_packets.Create(utl_gen_unique_name("DP", uRunningNumber++), rst.to_tele_q_depth);
        }
    }
}

} // namespace

void gg_app_create_mem(uint16_t uDsps)
{
    // The rest holds the transactions and the open images.
    constexpr size_t uFOR_EACH_DSP =
        sizeof(SDsp*) + sizeof(SDsp) + uCONTROL_PROCESSOR_CHANNELS * (sizeof(SChannel) + sizeof(STcid));
    constexpr size_t uREST = 64 * 1024;

    ForgetInstance();
    dspld_forget_images();
    // Reckons with 32 channels and 32 TCIDs for each DSP; a configuration with more of them draws
    // on uREST.
    gg_mem_init(uDsps * uFOR_EACH_DSP + uREST);
}

void gg_app_free_mem()
{
    ForgetInstance();
    dspld_forget_images();
    gg_mem_release();
}

void dimhw_init(const DIM_HW_IF& rstC5510)
{
    for (uint16_t uDsp = 0; uDsp < DIM_BOARD_MAX_DSPS; ++uDsp)
    {
        // proc_num has to equal the index, or CreateDsp ends the process.
        g_astBoardNodes[uDsp] = {.type = EDimProcType::eC5510, .proc_num = uDsp};
        g_apstBoardNodes[uDsp] = &g_astBoardNodes[uDsp];
        g_apstBoardHardware[uDsp] = &rstC5510;
    }
}

std::span<const DIM_PROC_NODE* const> dim_hw_query_proc_node_ptrs()
{
    return g_apstBoardNodes;
}

std::span<const DIM_HW_IF* const> dim_hw_query_if_ptrs()
{
    return g_apstBoardHardware;
}

int dim_create(const DIM_CONFIG& rstConfig, const DIM_HOST_CB_IF* pHost, std::span<const DIM_HW_IF* const> hardware,
               std::span<const DIM_PROC_NODE* const> nodes, uint16_t uLocalProcessor)
{
    constexpr int nCIRCULAR_TREE = -11;

    ForgetInstance();
    DimSpy(1, "DIM: Creating...");
    if (pHost == nullptr || hardware.empty())
    {
        DimSpy(5, "DIM: Called with a null interface");
        gg_fatal_error(uBAD_ARGUMENT, "DIM: Bad interface pointer");
    }
    const uint16_t uDsps = rstConfig.no_of_dsps;
    dim_mcb.m_stConfig = rstConfig;
    // The size check is what allows nodes.first(uDsps) and the indexing of the hardware table
    // further down.
    if (!Validate(dim_mcb.m_stConfig) || uDsps > std::min(hardware.size(), nodes.size()))
    {
        DimSpy(5, "DIM: Called with invalid configuration paramters");
        gg_fatal_error(uBAD_ARGUMENT, "DIM: Called with invalid configuration paramters");
    }
    dim_mcb.m_pHost = pHost;
    dim_mcb.m_uLocalProcessor = uLocalProcessor;
    dim_mcb.m_uOpmode = dim_mcb.m_stConfig.opmode;
    // The group size grows with the count, so there are at most 16 groups: 64 DSPs in fours, 65 to
    // 128 in eights, and up to 512 in groups of 32.
    dim_mcb.m_uDspsPerGroup = uDsps > 256 ? 32 : uDsps > 128 ? 16 : uDsps > 64 ? 8 : 4;

    // The local processor and the configuration must be stored by now, as IsServed and CreateDsp
    // read them from dim_mcb.
    CreateRecords(hardware, nodes.first(uDsps));
    if (!std::ranges::all_of(dim_mcb.m_dsps, FindRoute))
    {
        return nCIRCULAR_TREE;
    }
    if (!dimp_init_trans_id_info(rstConfig.num_transactions))
    {
        return 0;
    }
    CreateQueues();
    DimSpy(1, "DIM: Created.");

    // This processor may serve no DSP at all, and back() needs at least one.
    if (!dim_mcb.m_dsps.empty())
    {
        dimp_dsp_set_poll_period(dim_mcb.m_dsps.back(), GetRestingPollPeriod());
    }
    return 1;
}

const void* dim_get_interface(int nId)
{
    constexpr int nLAST_RESERVED_ID = 13;

    // Only the low byte counts, so 0x203 asks for table 3.
    switch (nId &= 0xFF)
    {
    case DIM_REQ_IF::ID:
        return &dim_comm_req_if;
    case DIM_CHN_REQ_IF::ID:
        return &dim_chn_req_if;
    case DIM_PKT_RECV_IF::ID:
        return &dim_pkt_recv_if;
    case DIM_CHAN2_REQ_IF::ID:
        return &dim_chan2_req_if;
    case DIM_DIAG2_REQ_IF::ID:
        return &dim_diag2_req_if;
    }
    // An ID up to 13 that has no table gives null without a word in the log.
    if (nId > nLAST_RESERVED_ID)
    {
        DimSpy(5, "dim_get_interface() Interface (%d) not found", nId);
    }
    return nullptr;
}

} // namespace JxTech
