#pragma once

#include "Cap/CString.h"

#include <vector>

namespace JxTech
{

// A service or a board: something that has settings of its own.
struct SUnitPart
{
    bool IsBoard() const { return m_strComponent.IsEmpty(); }

    CString m_strTextKey;
    CString m_strComponent;
    uint32_t m_uVersion = 0;
    bool m_bMainBoard = false;
};

// The registered services in their order, then the boards that have settings. False when the list is not whole.
bool ListUnitParts(std::vector<SUnitPart>& rvecParts);

} // namespace JxTech
