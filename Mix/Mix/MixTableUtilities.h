#pragma once

#include "Mix/Owners/CMixOwnerTable.h"

// Help for services that keep ordered lists in tables: rows numbered 1, 2, 3 ... in a UINT32 key column, whose contents
// move while the numbers stay. The service's checks are not asked; the observers hear of rows made and deleted.
namespace JxTech
{

// Exchanges all cells of two rows but those of the key.
using MixSwapRows = void (*)(CMixOwnerRowBase* pFirst, CMixOwnerRowBase* pSecond);

// Adds a row behind the last.
JxResult MixTableAppendRow(CMixOwnerTableBase& rTable);
// Opens a place: the rows from the key on move one down, and a new one stands there.
JxResult MixTableRowInsert(const CMixKey& rKey, MixSwapRows pfnSwap, CMixOwnerTableBase& rTable);
// Closes one. The key of these names a row of the table.
JxResult MixTableRowDelete(const CMixKey& rKey, MixSwapRows pfnSwap, CMixOwnerTableBase& rTable);
JxResult MixTableRowUp(const CMixKey& rKey, MixSwapRows pfnSwap, CMixOwnerTableBase& rTable);
JxResult MixTableRowDown(const CMixKey& rKey, MixSwapRows pfnSwap, CMixOwnerTableBase& rTable);

// Makes the rows of a table with one key column those with these keys. Rows that stay keep their contents.
void UpdateTable(CMixOwnerTableBase& rTable, const CVector<CMixValue>& rvecValues);

} // namespace JxTech
