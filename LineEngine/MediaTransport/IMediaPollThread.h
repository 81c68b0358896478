#pragma once

namespace JxTech
{

// The thread whose 10 ms tick carries the media. A tick is: enter, poll the sockets, poll the DSPs, leave.
class IMediaPollThread
{
public:
    using Callback = void (*)(void* pContext);

    // Both take effect between two ticks.
    virtual void SetOptimizationCallbacks(Callback pfnPollSockets, Callback pfnEnter, Callback pfnLeave,
                                          void* pContext) = 0;
    virtual void ResetOptimizationCallbacks() = 0;

protected:
    ~IMediaPollThread() = default;
};

} // namespace JxTech
