#pragma once

#include "IsdnL3/CIsdnInterface.h"

#include <algorithm>

namespace JxTech
{

// Multiple subscriber numbers: a terminal on a bus takes only the calls for its own.
class CIsdnMsn
{
public:
    static bool IsMsnEnabled(const CIsdnCall& rCall)
    {
        const CIsdnInterfaceInfo& rInfo = rCall.m_rIf.m_info;
        return rCall.m_bBroadcast && rInfo.IsBasicRate() && rInfo.IsTerminalOfBus() &&
               !std::ranges::all_of(rInfo.m_vecMsns, &CString::IsEmpty);
    }

    static bool IsMsnNumberSubscribed(const CIsdnCall& rCall, const CString& rstrNumber)
    {
        return std::ranges::count(rCall.m_rIf.m_info.m_vecMsns, rstrNumber) > 0;
    }
};

} // namespace JxTech
