#pragma once

#include "Csb/CVornThread.h"
#include "LineEngine/CLineEngine.h"
#include "RtpEngine/CRtpEngine.h"
#include "Srtp/CSrtpInitializer.h"
#include "T38/CT38Connection.h"
#include "platform/Device.h"

#include <fcntl.h>

namespace JxTech
{

// The line engine and the media transport on the played board, joined as the gateway joins them. For tests and
// benchmarks, which make the board first.
class CPlayedLines
{
public:
    // The board's lines, and B channels for the ports beyond them.
    explicit CPlayedLines(const std::vector<EEndPointType>& rvecPorts, IDspFailureMgr* pFailureMgr = nullptr)
    {
        m_pEngine->SetupInit(static_cast<uint16_t>(rvecPorts.size()));
        m_pEngine->AddDsp(0, "/dev/dsp/dsp0", false);
        m_pEngine->AddDsp(0, "/dev/dsp/dsp1", false);
        for (unsigned uPort = 1; const EEndPointType eType : rvecPorts)
        {
            const int nId = static_cast<int>(uPort) - 1;
            const std::string strLine = "/dev/fxx/line-" + std::to_string(nId);
            eType == eEND_POINT_ISDN
                ? m_pEngine->SetupPort(uPort, eType, 0, nId)
                : m_pEngine->SetupPort(uPort, eType, 0, nId, "none", 0, "none", OpenDevice(strLine.c_str(), O_RDWR),
                                       "/dev/fxx/signaling", nId);
            ++uPort;
        }
        m_pEngine->SetupDone();
        m_pProvision = std::make_unique<CLineEngineProvision>(m_pEngine);
        m_pRtpEngine = new CRtpEngine(m_pEngine->GetTotalUsableChannelCount(), 2);
        CT38Connection::Instance()->Initialize(m_pEngine, 0, 0, m_pEngine->GetTotalUsableChannelCount());
        CSrtpInitializer::Initialize();

        m_thread.Activate("Line Engine", 0);
        CEComPtr<IActivationService> spThread;
        spThread.QueryFrom(CEComPtr<IEComUnknown>::Attach(m_thread.GetIEComUnknown()).Get());
        m_pEngine->Initialize(spThread.Get(), m_pProvision.get(), pFailureMgr);
        m_pEngine->ActivateDSP(CThread::eNORMAL);
        m_pRtpEngine->Initialize(spThread.Get(), m_pEngine, m_pEngine->GetPollThread());
        m_pRtpEngine->SetRtpBasePort(0);
        m_pRtpEngine->SetSrtpBasePort(0);
        m_pEngine->SetPacketMgr(m_pRtpEngine, CT38Connection::Instance(), m_pRtpEngine);
    }

    ~CPlayedLines()
    {
        m_pEngine->SetPacketMgr(nullptr, nullptr, nullptr);
        m_pRtpEngine->Release();
        CT38Connection::Instance()->Terminate();
        m_pEngine->Release();
        m_thread.Deactivate();
        CSrtpInitializer::Finalize();
    }

    static CSocketAddr Loopback(uint16_t uPort) { return CSocketAddr("127.0.0.1", uPort); }
    static uint32_t GetConnectionId(unsigned uEndPoint) { return 0x1230 + uEndPoint; }

    static CConnectionOptions MakeOptions(unsigned uEndPoint, bool bSecure = false)
    {
        CConnectionOptions options =
            IPacketCtrl::MakePlainOptions(GetConnectionId(uEndPoint), uVOICE_CODE_PCMU, true, 20);
        options.m_bSrtpEnabled = options.m_bSrtpKeysChanged = bSecure;
        options.m_uSrtpEncryption = options.m_uSrtpAuthentication = bSecure;
        options.m_aucSrtpTxMasterKey.fill(0x5A);
        options.m_aucSrtpRxMasterKey.fill(0x5A);
        return options;
    }

    // Starts a call between two reserved endpoints, over the loopback network.
    bool Connect(uint16_t uOne, uint16_t uOther, bool bSecure = false)
    {
        CRtpLocalConnectionDescriptor local{MODE_SEND_RECV, 20, 20, 0, {eALGORITHM_PCMU}, {}};
        CSocketAddr one = Loopback(0);
        CSocketAddr other = one;
        if (JxFailed(m_pRtpEngine->OpenConnection(uOne, GetConnectionId(uOne), Loopback(9), local, one, bSecure)) ||
            JxFailed(m_pRtpEngine->OpenConnection(uOther, GetConnectionId(uOther), Loopback(one.GetPort()), local,
                                                  other, bSecure)) ||
            JxFailed(m_pRtpEngine->ModifyConnection(uOne, GetConnectionId(uOne), Loopback(other.GetPort()), local)))
        {
            return false;
        }
        for (const uint16_t uEndPoint : {uOne, uOther})
        {
            m_pEngine->SetSrtpAllowed(uEndPoint, bSecure);
            m_pEngine->StartVoiceCommunicationA(uEndPoint, MakeOptions(uEndPoint, bSecure));
        }
        return true;
    }

    CLineEngine* const m_pEngine = new CLineEngine;
    std::unique_ptr<CLineEngineProvision> m_pProvision;
    CRtpEngine* m_pRtpEngine = nullptr;
    CVornThread m_thread;
};

} // namespace JxTech
