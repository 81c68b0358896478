#pragma once

#include "Cap/CString.h"

#include <memory>
#include <vector>

namespace JxTech
{

class CConfService;
class IVornIEConfigCtrl;

// A service or a board: something that has settings of its own.
struct SUnitPart
{
    bool IsBoard() const { return m_strComponent.IsEmpty(); }

    CString m_strTextKey;
    CString m_strComponent;
    uint32_t m_uVersion = 0;
    bool m_bMainBoard = false;
};

// The registered services in their order, then the boards that have settings. False when the list may not be whole: a
// shutdown takes services away whatever lock the job holds.
bool ListUnitParts(const CConfService& rConf, std::vector<SUnitPart>& rvecParts);

// Null for one that has gone since.
std::shared_ptr<IVornIEConfigCtrl> QuerySettings(const CConfService& rConf, const SUnitPart& rstPart);

} // namespace JxTech
