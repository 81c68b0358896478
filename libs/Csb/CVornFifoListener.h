#pragma once

#include "ServicingThread/CEventDriven.h"

namespace JxTech
{

class IVornFifoListener
{
public:
    // There is something to read. Answers whether it was read: otherwise, and when rbKeepWatching is set to false,
    // the descriptor is watched no more until it is added again.
    virtual bool OnDataReady(int nFd, bool& rbKeepWatching) = 0;

protected:
    ~IVornFifoListener() = default;
};

// Tells when descriptors, FIFOs for one, can be read. Their user opens and closes them.
class CVornFifoListener : public CEventDriven
{
public:
    // The listener is called on the thread that pOnThread lives on.
    JxResult Activate(IVornFifoListener* pListener, const CEventDriven* pOnThread);

    JxResult AddFd(int nFd);
    JxResult RemoveFd(int nFd);

private:
    void EvSocketServiceMgrAwaken(int nSocket, unsigned uEvents, void* pOpaque) override;

    IVornFifoListener* m_pListener = nullptr;
};

} // namespace JxTech
