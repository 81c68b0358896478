#pragma once

#include "IsdnIe/CIsdnIeFacility.h"
#include "IsdnIe/IndicatorIes.h"
#include "IsdnL3/CIsdnCCbMessage.h"

namespace JxTech
{

// "Release Confirm (1) #16 tag 6": with its parameter or timer, its causes, and the tags of its facilities.
inline std::string Describe(const CIsdnCCbMessage& rMessage)
{
    std::string strText = CIsdnCCbMessage::ConvertPrimitiveToText(rMessage.m_ePrimitive);
    if (rMessage.m_nFirst)
    {
        strText += " (" + std::to_string(*rMessage.m_nFirst) + ")";
    }
    if (rMessage.m_eTimer != eISDN_TIMER_NONE)
    {
        strText += std::string(" ") + ConvertTimerToText(rMessage.m_eTimer);
    }
    for (const CIsdnIeCause* pCause : rMessage.m_ies.GetIes<CIsdnIeCause>())
    {
        strText += " #" + std::to_string(pCause->m_eValue);
    }
    for (const CIsdnIeFacility* pFacility : rMessage.m_ies.GetIes<CIsdnIeFacility>())
    {
        strText += " tag " + std::to_string(pFacility->m_eTag);
    }
    return strText;
}

} // namespace JxTech
