#pragma once

#include "Cap/CString.h"

#include <vector>

// Names in the paths of downloads that stand for facts of this unit, so that one setting serves many units.

namespace JxTech
{

struct SUnitMacro
{
    std::string_view m_name; // "%mac%"
    CString m_strValue;
};

std::vector<SUnitMacro> GetBoardMacros(); // "%mac%" and "%product%".

// Names count in any case. A value is never searched for names.
CString ExpandUnitMacros(std::string_view text, const std::vector<SUnitMacro>& rvecMacros);

} // namespace JxTech
