#pragma once

#include "CallManager/CCallInterfaceId.h"
#include "CallManager/CCallProperties.h"

namespace JxTech
{

class CCallManagerHelper
{
public:
    // For a line that is being transferred: makes its call to the target, with the properties that it has in the old
    // call, straight to the interface of that call's other side. The line then gives the new id to CallSetup.
    // It locks the call table itself.
    static bool CreateTransfereeTargetCall(const CCallInterfaceId& rTransfereeId, unsigned uCallId,
                                           const CCallProperties& rTarget, unsigned& ruNewCallId);
};

} // namespace JxTech
