#pragma once

#include "IsdnL3/CIsdnInterface.h"

namespace JxTech
{

// Advice of charge at the end of a call. It watches the Facility elements that pass, tags them, and adds its own.
//
//     U_AOC_IDLE       N_AOC_IDLE       no charges have been asked for, or they were refused
//     U_AOC_REQUEST    N_AOC_REQUEST    the user has asked; the network's next message answers
//     U_AOC_ACTIVE     N_AOC_ACTIVE     the charges will come with the clearing
class CIsdnAocState
{
public:
    static void HandleAocCCMsg(CIsdnCall& rCall, EIsdnPrimitive ePrimitive, CIsdnIes& rIes);
    static void HandleAocIsdnMsg(CIsdnCall& rCall, EIsdnMsgType eType, CIsdnIes& rIes);
};

} // namespace JxTech
