#pragma once

// The DSP host interface: boots the voice DSPs and passes requests, reports and packets through their host ports.
// It has no thread of its own. The host sets it up in the order of this file, and may do so again after the end.

#include "DimApi/DimRequests.h"
#include "DimImage/ImageList.h"
#include "DimOs/Spy.h"

#include <string_view>

namespace JxTech
{

inline constexpr uint16_t DIM_BOARD_MAX_DSPS = 10;

// Takes all the memory that the kit will ever use.
void gg_app_create_mem(uint16_t uDsps = DIM_BOARD_MAX_DSPS);

// Then dspld_init_images and dspi_create, of DimImage/ImageList.h.

// The board: DIM_BOARD_MAX_DSPS C5510s, all reached through the one table, which must outlive the kit.
void dimhw_init(const DIM_HW_IF& rstC5510);
std::span<const DIM_PROC_NODE* const> dim_hw_query_proc_node_ptrs();
std::span<const DIM_HW_IF* const> dim_hw_query_if_ptrs();

// Answers 1; 0 for too many transactions, -11 for a circle in the processor tree. What is worse ends the process.
// The tables and nodes must outlive the kit.
int dim_create(const DIM_CONFIG& rstConfig, const DIM_HOST_CB_IF* pHost, std::span<const DIM_HW_IF* const> hardware,
               std::span<const DIM_PROC_NODE* const> nodes, uint16_t uLocalProcessor = DIM_NO_PROC);

// The console command "dim", which is word 0. It answers on standard output.
void dimp_dbg_cmd(std::span<const std::string_view> words);

// The table of DimRequests.h with that ID, or null.
const void* dim_get_interface(int nId);

template <class TTable>
const TTable* dim_get_interface()
{
    return static_cast<const TTable*>(dim_get_interface(TTable::ID));
}

// The end. Nothing polls or requests any more, and every TCID is dissociated, which gives its packets back.
void gg_app_free_mem();

} // namespace JxTech
