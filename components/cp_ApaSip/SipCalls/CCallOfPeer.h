#pragma once

#include <set>
#include <string>
#include <string_view>

namespace JxTech
{

// Stands for a call to somebody whom a peer has named, by a transfer or a redirection. On the core thread.
//
// When that is the unit itself, the call comes back from its own address, which no firewall filters. So the unit has to
// know whose call it is.
class CCallOfPeer
{
public:
    explicit CCallOfPeer(std::string_view callId) : m_it(ms_setCallIds.emplace(callId)) {}
    ~CCallOfPeer() { ms_setCallIds.erase(m_it); }
    CCallOfPeer(const CCallOfPeer&) = delete;
    CCallOfPeer& operator=(const CCallOfPeer&) = delete;

    static bool Exists(std::string_view callId) { return ms_setCallIds.contains(callId); }

private:
    using CCallIds = std::multiset<std::string, std::less<>>;

    static inline CCallIds ms_setCallIds;

    const CCallIds::const_iterator m_it;
};

} // namespace JxTech
