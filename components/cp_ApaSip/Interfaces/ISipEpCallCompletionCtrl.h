#pragma once

#include "Interfaces/CallCompletion.h"

namespace JxTech
{

// "SipEp" watches the destinations of call completions for "EpServ". For the component's thread.
class ISipEpCallCompletionCtrl
{
public:
    virtual void SetCallCompletionMgr(ISipEpCallCompletionMgr* pMgr) = 0; // Null: none.

    // What is seen goes to the manager, and so does a failure.
    virtual void AddCallCompletionA(unsigned uId, const CCallInterfaceId& rSource,
                                    const CCallProperties& rSourceProperties, const CCallInterfaceId& rDestination,
                                    const CCallProperties& rDestinationProperties) = 0;
    virtual void RemoveCallCompletionA(unsigned uId) = 0;

protected:
    ~ISipEpCallCompletionCtrl() = default;
};

} // namespace JxTech
