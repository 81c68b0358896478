#pragma once

#include "CallManager/CCallInterfaceId.h"

#include <vector>

// The texts of the routing configuration: interfaces such as "fxs-Port1", and lists with commas.

namespace JxTech
{

// The empty text is no interface, and is right. Of a wrong one the type is kept when only the name is missing.
bool ParseInterfaceId(std::string_view text, CCallInterfaceId& rId);
// Up to the first that is wrong.
bool ParseInterfaceIds(const CString& rstrList, std::vector<CCallInterfaceId>& rvecIds);
// resFE_MIX_VALUE_OUT_OF_RANGE for a number that is no cause, resFE_MIX_SYNTAX for whatever else is wrong.
JxResult ParseCauses(const CString& rstrList, std::vector<unsigned>& rvecCauses);
// Without blanks around the elements, and without empty ones.
std::vector<CString> SplitList(const CString& rstrList);

CString JoinList(const std::vector<CString>& rvecNames);
CString JoinList(const std::vector<CCallInterfaceId>& rvecIds);
CString JoinList(const std::vector<unsigned>& rvecCauses);

} // namespace JxTech
