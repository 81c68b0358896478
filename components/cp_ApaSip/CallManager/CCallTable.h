#pragma once

#include "CallManager/CCall.h"
#include "CallManager/CWatchedLock.h"

namespace JxTech
{

// All calls of the process, shared by the threads of the call manager, the lines and the gateways:
//
//     const CCallTableLock table(pCallManager->GetCallTable());
//     if (CCallPeer* pPeer = table->GetCallPeer(uCallId)) { ... }
//
// Everything needs the lock, which is not recursive; what the table hands out may be gone once it is unlocked. A call
// lives while an interface holds its source or its current destination. Then its record is published.
class CCallTable
{
public:
    void Lock() { m_lock.Lock(); }
    void Unlock() { m_lock.Unlock(); }

    // Never null. The source interface holds the source peer.
    CCall* CreateCall(const CCallInterfaceId& rSrcId, const CCallProperties& rSrcProperties,
                      const CCallProperties& rDstProperties);

    // By the id of any peer; null when there is none.
    CCall* GetCall(unsigned uCallId) const;
    CCallPeer* GetCallPeer(unsigned uCallId) const;
    CCall* AddRefCall(const CCallInterfaceId& rId, unsigned uCallId);
    // False when the interface did not hold the peer. The call may be gone afterwards.
    bool ReleaseCall(const CCallInterfaceId& rId, unsigned uCallId);

    // Those who speak with these two change places, and their calls go on. False: one of the calls has ended.
    bool SwapPartners(unsigned uCallIdA, unsigned uCallIdB) const;

    // Moves on when there is another destination and the cause is uCAUSE_NONE, or one for which the current one hunts.
    bool UseNextDestination(CCall* pCall, unsigned uCause);

    bool IsEmpty() const { return m_vecpCalls.empty(); }
    void TraceCalls() const;
    void Print() const;

private:
    CCall& AppendCall() { return *m_vecpCalls.emplace_back(std::make_unique<CCall>()); }

    std::vector<std::unique_ptr<CCall>> m_vecpCalls; // The oldest first.
    CWatchedLock m_lock{"call table", ePACKAGE_CALL_TABLE};
};

using CCallTableLock = CScopedAccess<CCallTable>;

// Writes the present moment, in days and milliseconds of the up-time, into two properties of the call's source.
void StampCall(CCall& rCall, unsigned uDateType, unsigned uTimeType);

} // namespace JxTech
