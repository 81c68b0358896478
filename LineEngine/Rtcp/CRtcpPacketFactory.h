#pragma once

#include "Basic/Result.h"

#include <map>
#include <memory>

namespace JxTech
{

class CRtcpPacketSingle;

// Makes a single RTCP packet from the number of its type. Types come and go only while no session runs.
class CRtcpPacketFactory
{
public:
    enum ERtcpType : uint8_t
    {
        eSR = 200,
        eRR = 201,
        eSDES = 202,
        eBYE = 203,
        eAPP = 204
    };

    using Creator = std::unique_ptr<CRtcpPacketSingle> (*)();

    static void RegisterPacket(ERtcpType eType, Creator pfnCreator);
    static void UnregisterPacket(ERtcpType eType);

    // An empty packet, or null for a type that is not registered.
    static std::unique_ptr<CRtcpPacketSingle> BuildPacket(ERtcpType eType);

private:
    static inline std::map<ERtcpType, Creator> ms_mapCreators;
};

// Registers the packets of RFC 3550 and the trace node. The calls are counted: the first and the last one act.
class CRtcpInitializer
{
public:
    static void Initialize();
    static void Finalize();

private:
    static inline unsigned ms_uInitializationCount = 0;
};

} // namespace JxTech
