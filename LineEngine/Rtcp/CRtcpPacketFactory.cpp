#include "Rtcp/CRtcpPacketFactory.h"

#include "Basic/JxAssert.h"
#include "Rtcp/RtcpPackets.h"
#include "Rtcp/RtcpTrace.h"

namespace JxTech
{

namespace
{

template <typename TPacket>
constexpr std::pair<CRtcpPacketFactory::ERtcpType, CRtcpPacketFactory::Creator> stTYPE = {
    TPacket::eTYPE, []() -> std::unique_ptr<CRtcpPacketSingle> { return std::make_unique<TPacket>(); }};

constexpr std::array astTYPES = {stTYPE<CRtcpPacketApp>, stTYPE<CRtcpPacketBye>, stTYPE<CRtcpPacketRr>,
                                 stTYPE<CRtcpPacketSdes>, stTYPE<CRtcpPacketSr>};

} // namespace

void CRtcpPacketFactory::RegisterPacket(ERtcpType eType, Creator pfnCreator)
{
    ms_mapCreators[eType] = pfnCreator;
}

void CRtcpPacketFactory::UnregisterPacket(ERtcpType eType)
{
    const bool bWasRegistered = ms_mapCreators.erase(eType) != 0;
    JX_ASSERT(bWasRegistered);
}

std::unique_ptr<CRtcpPacketSingle> CRtcpPacketFactory::BuildPacket(ERtcpType eType)
{
    const auto it = ms_mapCreators.find(eType);
    if (it == ms_mapCreators.end())
    {
        RefuseRtcp(resFE_INVALID_ARGUMENT, "CRtcpPacketFactory", nullptr,
                   "BuildPacket-Packet creation method not found");
        return nullptr;
    }
    return it->second();
}

void CRtcpInitializer::Initialize()
{
    if (ms_uInitializationCount++ == 0)
    {
        JxTraceRegisterNode(&g_stTraceRoot, &g_stRtcpStack, "RtcpStack");
        for (const auto& [eType, pfnCreator] : astTYPES)
        {
            CRtcpPacketFactory::RegisterPacket(eType, pfnCreator);
        }
    }
}

void CRtcpInitializer::Finalize()
{
    if (ms_uInitializationCount > 0 && --ms_uInitializationCount == 0)
    {
        for (const auto& rstType : astTYPES)
        {
            CRtcpPacketFactory::UnregisterPacket(rstType.first);
        }
        JxTraceUnregisterNode(&g_stTraceRoot, &g_stRtcpStack);
    }
}

} // namespace JxTech
