#include "EndPoints/CFxxSignaling.h"

#include "Basic/JxAssert.h"
#include "NlmCore/VornDiagnosticTrace.h"
#include "platform/Device.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>

namespace JxTech
{

namespace
{

constexpr size_t uHEADER_SIZE = offsetof(SFxxSignalingMsg, m_auValues);
constexpr size_t uMAX_MESSAGE_SIZE = 256;

} // namespace

CFxxSignaling::CFxxSignaling(const char* pszPath) : m_strPath(pszPath), m_nSigFd(OpenDevice(pszPath, O_RDWR))
{
    if (m_nSigFd == -1)
    {
        perror(pszPath);
    }
    JX_ASSERT(m_nSigFd != -1);
}

CFxxSignaling::~CFxxSignaling()
{
    Disable();
    if (m_nSigFd != -1)
    {
        close(m_nSigFd);
    }
}

void CFxxSignaling::RegisterEndPoint(IFxxSignalingUser* pEndPoint, int nLineId)
{
    if (nLineId < 0)
    {
        fprintf(stderr, "%s: Invalid FXX ID %d\n", __func__, nLineId);
        return;
    }
    m_mapEndPoints[nLineId] = pEndPoint;
}

void CFxxSignaling::Enable(ISocketService* pSocketService)
{
    if (m_nSigFd != -1 && JxSucceeded(pSocketService->RegisterSocket(m_nSigFd, this, nullptr)))
    {
        m_pSocketService = pSocketService;
        m_pSocketService->EnableEventsDetection(m_nSigFd, eSOCKET_READABLE);
    }
}

void CFxxSignaling::Disable()
{
    if (m_pSocketService != nullptr)
    {
        std::exchange(m_pSocketService, nullptr)->UnregisterSocket(m_nSigFd, nullptr);
    }
}

bool CFxxSignaling::Send(int nLineId, EFxxSignalingType eType, std::initializer_list<uint32_t> values)
{
    SFxxSignalingMsg stMessage{static_cast<uint32_t>(nLineId), eType};
    const size_t uValues = std::min(values.size(), std::size(stMessage.m_auValues));
    std::copy_n(values.begin(), uValues, stMessage.m_auValues);
    return WriteDevice(m_nSigFd, &stMessage, uHEADER_SIZE + uValues * sizeof(uint32_t)) > 0;
}

void CFxxSignaling::EvSocketServiceMgrAwaken(int nSocket, unsigned uEvents, void* pOpaque)
{
    uint8_t auBytes[uMAX_MESSAGE_SIZE] = {};
    const ssize_t nSize = read(m_nSigFd, auBytes, sizeof auBytes);
    if (nSize == 0 || (nSize < 0 && errno != EINTR && errno != EAGAIN))
    {
        // It would be readable for ever.
        VornDiagnosticTrace(ePACKAGE_LINE_ENGINE, eTRACE_ERROR, "%s: The signaling device has ended (errno %d)",
                            m_strPath.CStr(), nSize == 0 ? 0 : errno);
        return;
    }
    m_pSocketService->EnableEventsDetection(m_nSigFd, eSOCKET_READABLE);
    if (nSize < static_cast<ssize_t>(uHEADER_SIZE))
    {
        return;
    }

    SFxxSignalingMsg stMessage;
    std::memcpy(&stMessage, auBytes, sizeof stMessage);
    const auto itEndPoint = m_mapEndPoints.find(stMessage.m_uLineId);
    if (itEndPoint == m_mapEndPoints.end())
    {
        printf("ERROR! Received message for unknown FXX ID %d\n", stMessage.m_uLineId);
        return;
    }
    itEndPoint->second->ReceiveSignalingMsg(stMessage);
}

} // namespace JxTech
