#include "Csb/CVornFifoListener.h"
#include "testing/CRunner.h"

#include <gtest/gtest.h>

#include <unistd.h>

namespace JxTech
{

TEST(CVornFifoListener, TellsOfDataUntilItsListenerHasEnough)
{
    struct SListener : IVornFifoListener
    {
        bool OnDataReady(int nFd, bool& rbKeepWatching) override
        {
            char c = 0;
            EXPECT_EQ(1, read(nFd, &c, 1));
            m_strRead += c;
            if (c == '.')
            {
                rbKeepWatching = false;
                m_semEnough.Signal();
            }
            return true;
        }
        CString m_strRead;
        CBinarySemaphore m_semEnough{0};
    } listener;

    int anPipe[2];
    ASSERT_EQ(0, pipe(anPipe));
    CRunner runner;
    auto* pFifo = new CVornFifoListener;
    EXPECT_EQ(resFE_INVALID_STATE, pFifo->AddFd(anPipe[0]));
    ASSERT_EQ(resS_OK, pFifo->Activate(&listener, runner.GetThread()));
    ASSERT_EQ(resS_OK, pFifo->AddFd(anPipe[0]));

    ASSERT_EQ(4, write(anPipe[1], "ab.c", 4));
    ASSERT_TRUE(listener.m_semEnough.Wait(uPATIENCE_MS));
    runner.Run([&] { EXPECT_EQ("ab.", listener.m_strRead); });

    EXPECT_EQ(resS_OK, pFifo->RemoveFd(anPipe[0]));
    pFifo->Release();
    close(anPipe[0]);
    close(anPipe[1]);
}

} // namespace JxTech
