#include "Moh/CMp3Player.h"

#include "Csb/VornStorage.h"
#include "platform/Root.h"

#include <fcntl.h>
#include <poll.h>
#include <unistd.h>

namespace JxTech
{

namespace
{

bool IsAccessible(const CString& rstrPath)
{
    return access(RootedPath(rstrPath).c_str(), R_OK | W_OK) == 0;
}

} // namespace

CMp3Player::CMp3Player(const CString& rstrComponent, const SSettings& rstSettings)
    : m_strFolder(VornGetRepositoryPath(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_INSTALL, eSTORAGE_ENTITY_COMPONENTS,
                                        rstrComponent.CStr())),
      m_stSettings(rstSettings)
{
}

CMp3Player::~CMp3Player()
{
    Stop();
    if (m_nFifo >= 0)
    {
        close(m_nFifo);
    }
}

CMp3Player::EResult CMp3Player::Play()
{
    if (IsPlaying())
    {
        return eALREADY_PLAYING;
    }
    if (!IsAccessible(m_stSettings.m_strFile))
    {
        return eFILE_NOT_ACCESSIBLE;
    }
    if (!IsAccessible(m_stSettings.m_strFifo))
    {
        return eFIFO_NOT_ACCESSIBLE;
    }

    StopStrayDecoder();
    EmptyFifo();
    return JxSucceeded(m_daemon.emplace("madplay", m_strFolder).Start(GetArguments())) ? eSUCCESS : eDECODER_FAILED;
}

// What the former music has left must not be heard before the new one.
void CMp3Player::EmptyFifo()
{
    if (m_nFifo < 0)
    {
        m_nFifo = open(RootedPath(m_stSettings.m_strFifo).c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC);
    }
    char acBlock[1024];
    while (read(m_nFifo, acBlock, sizeof acBlock) > 0)
    {
    }
}

bool CMp3Player::HasSound() const
{
    pollfd stFifo{m_nFifo, POLLIN, 0};
    return poll(&stFifo, 1, 0) == 1;
}

void CMp3Player::StopStrayDecoder()
{
    // Only one with our own arguments: other gateways on this machine, and its users, may run a decoder too.
    bool bStray = false;
    if (m_daemon && JxSucceeded(m_daemon->TryToAttach(bStray, true)) && !JX_ASSERT(!bStray))
    {
        m_daemon->Stop();
    }
}

CVector<CString> CMp3Player::GetArguments() const
{
    JX_ASSERT(m_stSettings.m_uBitsPerSample == 8 || m_stSettings.m_uBitsPerSample == 16);
    CVector<CString> vecArguments{"-o",
                                  CString("snd:" + RootedPath(m_stSettings.m_strFifo)),
                                  "-b",
                                  m_stSettings.m_uBitsPerSample == 16 ? "16" : "8",
                                  "-R",
                                  CString(std::to_string(m_stSettings.m_uSampleRate)),
                                  m_stSettings.m_bMono ? "-m" : "-S"};
    if (m_stSettings.m_bRepeat)
    {
        vecArguments.Append("-r");
    }
    vecArguments.Append(CString(RootedPath(m_stSettings.m_strFile)));
    return vecArguments;
}

CMp3Player::EResult CMp3Player::Stop()
{
    if (!IsPlaying())
    {
        return eNOT_PLAYING;
    }
    const JxResult res = m_daemon->Stop();
    JX_ASSERT(JxSucceeded(res));
    return eSUCCESS;
}

} // namespace JxTech
