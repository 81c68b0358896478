#include "T38/CT38Connection.h"

#include "Basic/JxAssert.h"
#include "T38/CT38Session.h"

#include <algorithm>
#include <optional>

namespace JxTech
{

namespace
{

struct SModeRow
{
    EConnectionMode m_eMode;
    CT38Session::EMode m_eWithPeer;
    CT38Session::EMode m_eWithoutPeer;
};

constexpr SModeRow astMODES[] = {{MODE_SEND_ONLY, CT38Session::eSEND_ONLY, CT38Session::eINACTIVE},
                                 {MODE_RECV_ONLY, CT38Session::eRECV_ONLY, CT38Session::eRECV_ONLY},
                                 {MODE_SEND_RECV, CT38Session::eSEND_RECV, CT38Session::eRECV_ONLY},
                                 {MODE_INACTIVE, CT38Session::eINACTIVE, CT38Session::eINACTIVE},
                                 {MODE_NETWORK_LOOPBACK, CT38Session::eLOOPBACK, CT38Session::eINACTIVE},
                                 {MODE_DATA, CT38Session::eSEND_RECV, CT38Session::eRECV_ONLY}};

std::optional<CT38Session::EMode> SelectMode(EConnectionMode eMode, const CSocketAddr& rPeerAddr)
{
    const SModeRow* pstRow = std::ranges::find(astMODES, eMode, &SModeRow::m_eMode);
    if (!JX_ASSERT(pstRow != std::end(astMODES)))
    {
        return std::nullopt;
    }
    return IsUsablePeer(rPeerAddr) ? pstRow->m_eWithPeer : pstRow->m_eWithoutPeer;
}

} // namespace

CT38Connection::CT38Connection() = default;
CT38Connection::~CT38Connection() = default;

void CT38Connection::Initialize(IT38IncomingPacket* pPacketCtrl, uint8_t uTos, uint8_t uTrafficClass,
                                unsigned uChannels)
{
    CMediaLock lock;
    if (!JX_ASSERT(m_vecSessions.empty()) || !JX_ASSERT(pPacketCtrl != nullptr))
    {
        return;
    }
    m_pPacketCtrl = pPacketCtrl;
    m_stMarks = {.m_uTos = uTos, .m_uTrafficClass = uTrafficClass};
    m_uBasePort = uDEFAULT_BASE_PORT;
    std::generate_n(std::back_inserter(m_vecSessions), uChannels, std::make_unique<CT38Session>);
}

void CT38Connection::Terminate()
{
    CMediaLock lock;
    m_vecSessions.clear();
    m_pPacketCtrl = nullptr;
}

void CT38Connection::SetBasePort(uint16_t uPort)
{
    CMediaLock lock;
    m_uBasePort = uPort;
}

void CT38Connection::SetTOS(uint8_t uTos)
{
    CMediaLock lock;
    m_stMarks.m_uTos = uTos;
}

void CT38Connection::SetTrafficClass(uint8_t uTrafficClass)
{
    CMediaLock lock;
    m_stMarks.m_uTrafficClass = uTrafficClass;
}

void CT38Connection::SetIeee8021QUserPriority(bool bEnable, uint8_t uPriority)
{
    CMediaLock lock;
    m_stMarks.m_bUserPriority = bEnable;
    m_stMarks.m_uUserPriority = uPriority;
}

CT38Session* CT38Connection::GetSession(uint16_t uChannelId) const
{
    return JX_ASSERT(uChannelId > 0 && uChannelId <= m_vecSessions.size()) ? m_vecSessions[uChannelId - 1].get()
                                                                           : nullptr;
}

CT38Session* CT38Connection::FindOpenSession(uint16_t uChannelId, uint32_t uSessionId) const
{
    CT38Session* pSession = GetSession(uChannelId);
    return pSession != nullptr && pSession->IsOpen() && pSession->GetSessionId() == uSessionId ? pSession : nullptr;
}

JxResult CT38Connection::OpenSession(uint16_t uChannelId, uint32_t uSessionId, const CSocketAddr& rPeerAddr,
                                     const CRtpLocalConnectionDescriptor& rDescriptor, CSocketAddr& rLocalAddr,
                                     uint16_t uProtectionLevel)
{
    CMediaLock lock;
    CT38Session* pSession = GetSession(uChannelId);
    const auto eMode = SelectMode(rDescriptor.m_eMode, rPeerAddr);
    if (pSession == nullptr || !eMode)
    {
        return resFE_FAIL;
    }
    const auto uPort =
        static_cast<uint16_t>(rLocalAddr.GetPort() != 0 ? rLocalAddr.GetPort() : m_uBasePort + uChannelId);
    return pSession->Open({m_pPacketCtrl, uChannelId, uSessionId, uProtectionLevel, uPort, m_stMarks}, rPeerAddr,
                          *eMode, rLocalAddr);
}

JxResult CT38Connection::ModifySession(uint16_t uChannelId, uint32_t uSessionId, const CSocketAddr& rPeerAddr,
                                       const CRtpLocalConnectionDescriptor& rDescriptor)
{
    CMediaLock lock;
    CT38Session* pSession = FindOpenSession(uChannelId, uSessionId);
    const auto eMode = SelectMode(rDescriptor.m_eMode, rPeerAddr);
    if (pSession == nullptr || !eMode)
    {
        return resFE_FAIL;
    }
    pSession->Modify(rPeerAddr, *eMode);
    return resS_OK;
}

JxResult CT38Connection::CloseSession(uint16_t uChannelId, uint32_t uSessionId, CRtpConnectionStatistics& rStatistics)
{
    CMediaLock lock;
    const JxResult res = GetSessionStatistics(uChannelId, uSessionId, rStatistics);
    if (JxSucceeded(res))
    {
        GetSession(uChannelId)->Close();
    }
    return res;
}

JxResult CT38Connection::GetSessionStatistics(uint16_t uChannelId, uint32_t uSessionId,
                                              CRtpConnectionStatistics& rStatistics)
{
    CMediaLock lock;
    const CT38Session* pSession = FindOpenSession(uChannelId, uSessionId);
    if (!JX_ASSERT(pSession != nullptr))
    {
        return resFE_FAIL;
    }
    rStatistics = pSession->GetStatistics();
    return resS_OK;
}

void CT38Connection::ProcessOutgoingPacket(uint16_t uChannelId, uint32_t, std::span<const uint8_t> ifp,
                                           unsigned uDuplicates, ET38FrameType eFrameType)
{
    if (CT38Session* pSession = GetSession(uChannelId))
    {
        pSession->ProcessOutgoingPacket(ifp, uDuplicates, eFrameType);
    }
}

void CT38Connection::RepeatOutgoingPacket(uint16_t uChannelId)
{
    if (CT38Session* pSession = GetSession(uChannelId))
    {
        pSession->RepeatOutgoingPacket();
    }
}

} // namespace JxTech
