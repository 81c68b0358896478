#pragma once

#include "Basic/JxAssert.h"
#include "CallManager/CallInfo.h"
#include "CallManager/ReleaseCauses.h"
#include "ECom/IEComUnknown.h"

namespace JxTech
{

// The events of a call. Lines and gateways tell them to the call manager, each with the call id of its own peer; the
// call manager tells them to the other side, with that side's id.
//
// They come from a foreign thread, so an implementer only posts. Any information may be null.
class ICallInterface : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ICallInterface"};

    virtual void CallSetup(unsigned uCallId) = 0;
    virtual void CallProgress(unsigned uCallId, std::unique_ptr<ICallProgressInfo> pInfo) = 0;
    virtual void CallConnect(unsigned uCallId, std::unique_ptr<ICallConnectInfo> pInfo) = 0;
    virtual void CallRelease(unsigned uCallId, unsigned uCause, std::unique_ptr<ICallReleaseInfo> pInfo) = 0;
    virtual void CallMessage(unsigned uCallId, std::unique_ptr<ICallMessageInfo> pInfo) = 0;

    // The call manager holds no reference on an interface, so an implementer need not count any.
    JxResult QueryIf(const SEComGuid&, void**) override { return JxResult{NotCounted()}; }
    unsigned AddIfRef() override { return NotCounted(); }
    unsigned ReleaseIfRef() override { return NotCounted(); }

protected:
    virtual ~ICallInterface() = default;

private:
    static unsigned NotCounted()
    {
        JX_ASSERT(false);
        return 0;
    }
};

} // namespace JxTech
