#pragma once

#include "CallManager/CCallInterfaceId.h"
#include "CallManager/CCallProperties.h"

#include <algorithm>
#include <memory>

namespace JxTech
{

// What a route has written on the source of a call.
struct SSourceChange
{
    CCallProperties m_before;
    CCallProperties m_after;
};

// One side of a call.
class CCallPeer
{
public:
    CCallPeer() = default;
    CCallPeer(const CCallPeer&) = delete;
    // Everything but the call group: a copy of a member is none.
    CCallPeer& operator=(const CCallPeer& rFrom);

    unsigned GetCallId() const { return m_uCallId; }
    void SetCallId(unsigned uCallId) { m_uCallId = uCallId; }

    const CCallInterfaceId& GetInterfaceId() const { return m_interfaceId; }
    void SetInterfaceId(const CCallInterfaceId& rId) { m_interfaceId = rId; }

    CCallProperties& GetProperties() { return m_properties; }
    const CCallProperties& GetProperties() const { return m_properties; }
    void SetProperties(const CCallProperties& rProperties) { m_properties = rProperties; }

    // A destination hands the call on to the next one when it is silent for that long (0: no limit), or releases with
    // one of these causes.
    unsigned GetHuntTimeoutMs() const { return m_uHuntTimeoutMs; }
    void SetHuntTimeoutMs(unsigned uTimeoutMs) { m_uHuntTimeoutMs = uTimeoutMs; }
    void SetHuntCause(const std::vector<unsigned>& rvecCauses) { m_vecHuntCauses = rvecCauses; }
    bool IsHuntCause(unsigned uCause) const { return std::ranges::count(m_vecHuntCauses, uCause) != 0; }

    // An interface holds a peer at most once.
    void AddReference(const CCallInterfaceId& rId);
    bool RemoveReference(const CCallInterfaceId& rId) { return std::erase(m_vecReferences, rId) != 0; }
    bool IsReferenced() const { return !m_vecReferences.empty(); }
    bool IsReferencedBy(const CCallInterfaceId& rId) const { return std::ranges::count(m_vecReferences, rId) != 0; }

    // The interfaces of two peers change places. What others have left there stays.
    void SwapInterface(CCallPeer& rOther);

    void AppendTo(CBlob& rBlob) const;
    void Print(const CString& rstrPrefix) const;

    unsigned m_uCallGroupId = 0;  // Destinations that share one other than 0 ring together.
    CCallInterfaceId m_forwarder; // Whose routes lead on from here; those of the caller when there is none.
    unsigned m_uHops = 0;         // How many routing passes have led to this destination.
    bool m_bPutOff = false;       // Asked for the second time, as it was silent for too long.
    std::vector<std::shared_ptr<const SSourceChange>> m_vecpSourceChanges; // Those that this destination sees.

private:
    CCallProperties m_properties;
    CCallInterfaceId m_interfaceId;
    unsigned m_uCallId = 0;
    unsigned m_uHuntTimeoutMs = 0;
    std::vector<unsigned> m_vecHuntCauses;
    std::vector<CCallInterfaceId> m_vecReferences;
};

} // namespace JxTech
