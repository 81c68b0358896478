#pragma once

#include "LineControl/LineManagers.h"

namespace JxTech
{

// Passes the events of all B channels on to the managers that have registered, in that order.
//
// Any thread may call it. A manager is called under its mutex, so it only posts; once it is unregistered, no call to it
// is under way.
class IIsdnEventMultiplexer : public IIsdnMgr
{
public:
    virtual void RegisterIsdnMgr(IIsdnMgr* pMgr) = 0;
    virtual void UnregisterIsdnMgr(IIsdnMgr* pMgr) = 0; // Takes one registration back.
    virtual void UnregisterAllIsdnMgrs() = 0;

protected:
    ~IIsdnEventMultiplexer() = default;
};

} // namespace JxTech
