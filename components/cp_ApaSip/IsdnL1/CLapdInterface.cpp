#include "IsdnL1/CLapdInterface.h"

#include "IsdnBase/IsdnTrace.h"
#include "IsdnL1/CIsdnDevice.h"

namespace JxTech
{

namespace
{

// By ELapdL2TimerId: milliseconds and name.
constexpr SIsdnText astLAPD_TIMERS[] = {
    {1000, "T200"}, {1000, "T201"}, {2000, "T202"}, {10000, "T203"}, {250, "TEstablishReq"}, {3000, "TPermanentDl"},
};

} // namespace

const char* CLapdInterface::ConvertStateToText(EState eState)
{
    static constexpr SIsdnText astTEXTS[] = {
        {eTEI_UNASSIGNED, "1_TEI_UNASSIGNED"},
        {eAWAITING_TEI, "2_AWAITING_TEI"},
        {eESTABLISH_AWAITING_TEI, "3_ESTABLISH_AWAITING_TEI"},
        {eTEI_ASSIGNED, "4_TEI_ASSIGNED"},
        {eAWAITING_ESTABLISH, "5_AWAITING_ESTABLISH"},
        {eAWAITING_RELEASE, "6_AWAITING_RELEASE"},
        {eESTABLISHED, "7_LINK_CONNECTION_ESTABLISHED"},
        {eTIMER_RECOVERY, "8_TIMER_RECOVERY"},
    };
    return FindIsdnText(astTEXTS, eState, "Unknown State !!!");
}

const char* CLapdInterface::ConvertTimerToText(ELapdL2TimerId eTimer)
{
    return astLAPD_TIMERS[eTimer].m_pszText;
}

int CLapdInterface::GetTimerValueMs(ELapdL2TimerId eTimer)
{
    return astLAPD_TIMERS[eTimer].m_nValue;
}

int CLapdInterface::GetIfNum() const
{
    return m_rDevice.GetIfNum();
}

bool CLapdInterface::IsBroadcast() const
{
    return m_rDevice.m_info.IsNetworkOfBus() && this == &m_rDevice.GetFirstLink();
}

} // namespace JxTech
