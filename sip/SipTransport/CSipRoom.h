#pragma once

#include "Basic/CMutex.h"
#include "Network/CSocketAddr.h"

#include <map>

namespace JxTech
{

// Memory that the stack lends to what peers send, in bytes. Any thread.
//
// One address gets at most three times what is still free: alone that is most of the room, and whatever it does,
// there is room for the next.
class CSipRoom
{
    using Shares = std::map<CSocketAddr, size_t>;

public:
    // What one packet or transaction holds, until it is released or destroyed. One thread at a time.
    class CClaim
    {
    public:
        CClaim() = default;
        CClaim(const CClaim&) = delete;
        CClaim& operator=(const CClaim&) = delete;
        ~CClaim() { Release(); }

        // In place of what it held. After a refusal it holds that still.
        bool Take(CSipRoom& rRoom, const CSocketAddr& rSource, size_t uBytes);
        void ShrinkTo(size_t uBytes);
        void Release();

    private:
        CSipRoom* m_pRoom = nullptr;
        Shares::iterator m_itShare;
        size_t m_uBytes = 0;
    };

    explicit CSipRoom(size_t uSize) : m_uSize(uSize) {}

    size_t GetUsed() const;

private:
    const size_t m_uSize;
    size_t m_uUsed = 0;
    Shares m_mapShares; // Of those that hold anything.
    CMutex m_mutex;
};

} // namespace JxTech
