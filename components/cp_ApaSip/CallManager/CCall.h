#pragma once

#include "CallManager/CCallPeer.h"

#include <memory>

namespace JxTech
{

// A source, and the destinations that it may reach: the current one first, and never none.
//
// Every peer has a call id of its own. A call and its peers may be touched only while the call table is locked.
class CCall
{
public:
    static constexpr unsigned uINVALID_ID = 0;

    CCall();

    CCallPeer* GetSrcCallPeer() { return &m_src; }
    const CCallPeer* GetSrcCallPeer() const { return &m_src; }
    CCallPeer* GetDstCallPeer(unsigned uIndex = 0) const; // Null past the last.
    CCallPeer* GetCallPeer(unsigned uCallId);             // Null when it is none of this call.

    unsigned GetSrcCallId() const { return m_src.GetCallId(); }
    unsigned GetDstCallId() const { return m_vecpDst.front()->GetCallId(); }
    // The id of the other side; uINVALID_ID for a destination that is not being called together with the current one.
    unsigned GetPeerCallId(unsigned uCallId) const;

    unsigned GetDstCount() const { return static_cast<unsigned>(m_vecpDst.size()); }
    bool IsOtherDst() const { return GetDstCount() > 1; }

    // The call manager has set it up and not released it yet.
    bool IsUp() const { return m_src.IsReferencedBy({"CM", CCallInterfaceId::nINT_TYPE_CM}); }

    // Counts a routing pass on the way to the current destination, and to those that it leads to. False when there have
    // been too many: the routes go round in a circle.
    bool NextHop();

    // Notes that the current destination forwards the call. False when it has done so before: two phones may be
    // forwarded to each other, and one to a hunt in which it is itself.
    bool NoteForwarder();

    // A new destination right behind the current one: a copy of the peer, if any, with an id of its own.
    CCallPeer* InsertDst(const CCallPeer* pPeer);
    void CopyPropertiesToNextDst();
    // The next destination alone, and what it leads to, sees what has been written on the source since it was like
    // this. The other members of a hunt get the caller as he was.
    void BindSourceToNextDst(const CCallProperties& rFormer);
    bool UseNextDst(); // False when the current one is the last.
    // One that is silent is asked again when all others have failed, and then without a time-out. False when nobody is
    // left who has not been asked: it had better go on.
    bool PutOffDst(unsigned uCallId);
    void ClearDestination(unsigned uIndex);  // Never the only one.
    void ClearAllOtherDst(unsigned uCallId); // With an unknown id the current one stays.

    void SyslogCall(EJxPackageId ePackage) const;
    void Print(const CString& rstrPrefix) const;

    bool m_bHungUp = false; // An ISDN caller who has hung up still waits for the release.

private:
    static constexpr unsigned uMAX_HOPS = 10;

    CCallPeer* FindDst(unsigned uCallId) const;

    CCallPeer m_src;
    std::vector<std::unique_ptr<CCallPeer>> m_vecpDst;
    std::vector<CCallInterfaceId> m_vecForwarders;
};

} // namespace JxTech
