#pragma once

#include "CallRouter/CCallRouter.h"
#include "Mix/CMixObjectInformation.h"

// The rules that the router runs, as rows again: for the status tables, and for the rollback.

namespace JxTech
{

// The cells of a row without its index, in the order of the columns.
using CRuleCells = std::vector<CMixValue>;

// Both go by the number of a status table. The caller holds the router's lock.
unsigned CountRules(const SRoutingRules& rstRules, SUnalignedUInt16 uStatusTable);
CRuleCells ShowRule(const SRoutingRules& rstRules, SUnalignedUInt16 uStatusTable,
                    unsigned uPosition); // Empty past the last.

} // namespace JxTech
