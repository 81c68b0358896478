#pragma once

#include "Cap/CSingleton.h"
#include "MediaTransport/CRtpPacket.h"

#include <vector>

namespace JxTech
{

// The storage of every CRtpPacket, so that media never take from the heap. Any thread may call it.
//
// It lives as long as the process: the line engine still holds packets when the RTP engine has gone.
class CRtpPacketPool : public CSingleton<CRtpPacketPool>
{
public:
    // Makes as many packets as are lacking to uCount. Those that are out stay where they are.
    void Initialize(unsigned uCount);

    // Null when none is left. The packet that came back last goes out first.
    void* AllocatePacket();
    void ReleasePacket(void* pPacket);

    unsigned GetFreeCount() const;

private:
    union USlot
    {
        USlot* m_pNextFree;
        alignas(CRtpPacket) std::byte m_aStorage[sizeof(CRtpPacket)];
    };

    CMutex m_mutex{CMutex::EProtocol::ePRIORITY_INHERITANCE};
    std::vector<std::unique_ptr<USlot[]>> m_vecBuffers;
    USlot* m_pFreeList = nullptr;
    unsigned m_uPoolSize = 0;
    unsigned m_uMisses = 0;
};

} // namespace JxTech
