#pragma once

#include "Cap/CMarshaler.h"
#include "ECom/CEComPtr.h"
#include "ServicingThread/IServicingThread.h"

#include <functional>
#include <gtest/gtest.h>

namespace JxTech
{

constexpr uint64_t uPATIENCE_MS = 20'000; // For what happens at once unless something is broken.

// A servicing thread with its services. Without a name the test's thread runs the loop.
struct SLoop
{
    explicit SLoop(const char* pszName = nullptr)
    {
        EXPECT_EQ(resS_OK, activation.CreateInstance(CLSID_CServicingThread));
        EXPECT_EQ(resS_OK, messages.QueryFrom(activation.Get()));
        EXPECT_EQ(resS_OK, timers.QueryFrom(activation.Get()));
        EXPECT_EQ(resS_OK, sockets.QueryFrom(activation.Get()));
        if (pszName != nullptr)
        {
            EXPECT_EQ(resS_OK, activation->Activate(pszName, 0, CThread::eNORMAL));
        }
        else
        {
            Turn();
        }
    }

    // At most one message or timer, and a look at the sockets.
    bool Turn(uint64_t uTimeoutMs = 0)
    {
        bool bLastReference = false;
        EXPECT_EQ(resS_OK, activation->Activate(uTimeoutMs, &bLastReference));
        return bLastReference;
    }

    // Turns until it holds, or the patience ends.
    bool TurnUntil(const std::function<bool()>& fnHolds)
    {
        for (uint64_t uLeft = uPATIENCE_MS; !fnHolds() && uLeft != 0; --uLeft)
        {
            Turn(1);
        }
        return fnHolds();
    }

    JxResult Post(IMessageServiceMgr& rMgr, unsigned uMessage = 0, CMarshaler* pParams = nullptr)
    {
        return messages->PostMessage(&rMgr, false, uMessage, pParams);
    }
    JxResult PostAndWait(IMessageServiceMgr& rMgr, unsigned uMessage = 0)
    {
        return messages->PostMessage(&rMgr, true, uMessage, nullptr);
    }

    CEComPtr<IActivationService> activation;
    CEComPtr<IMessageService> messages;
    CEComPtr<ITimerService> timers;
    CEComPtr<ISocketService> sockets;
};

struct SMessageMgr : IMessageServiceMgr
{
    SMessageMgr(std::function<void(unsigned)> fn) : fnHandle(std::move(fn)) {}
    void EvMessageServiceMgrAwaken(bool, unsigned uMessage, CMarshaler*) override { fnHandle(uMessage); }

    std::function<void(unsigned)> fnHandle;
};

struct STimerMgr : ITimerServiceMgr
{
    STimerMgr(std::function<void(bool, unsigned)> fn) : fnHandle(std::move(fn)) {}
    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void*) override { fnHandle(bStopped, uTimer); }

    std::function<void(bool, unsigned)> fnHandle;
};

} // namespace JxTech
