#pragma once

#include "Basic/CMutex.h"
#include "Resolver/CDnsPacket.h"
#include "ServicingThread/CallOnThread.h"

namespace JxTech
{

class CAsyncResolver;

// Asks the name servers, through the C library, on a thread that has time to wait for them.
class CResolverCore final : public CCallOnThread
{
public:
    explicit CResolverCore(CAsyncResolver& rResolver) : m_pResolver(&rResolver) {}

    // The resolver gets the answer by EvResponseReceivedA; an empty one when there is none.
    JxResult QueryA(const CDnsPacket::SQuestion& rQuestion);

    // The resolver goes. The core does so too, without waiting for a name server that keeps it.
    void AbandonA();

private:
    void ProcessQuery(const CDnsPacket::SQuestion& rQuestion);

    CMutex m_mutex;
    CAsyncResolver* m_pResolver; // Null once it has gone.
};

} // namespace JxTech
