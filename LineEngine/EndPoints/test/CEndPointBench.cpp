#include "EndPoints/test/CEndPointBench.h"

#include "Srtp/CSrtpInitializer.h"

namespace JxTech
{

namespace
{

Log g_log;

// Returns DIM_OK so that a DSP function can note its call and succeed in one expression. Longer
// lines are cut at 699 characters; the 560 digits that SHexText yields at most still fit.
[[gnu::format(printf, 1, 2)]] int Note(const char* pszFormat, ...)
{
    char szLine[700];
    va_list arguments;
    va_start(arguments, pszFormat);
    vsnprintf(szLine, sizeof szLine, pszFormat, arguments);
    va_end(arguments);
    g_log.push_back(szLine);
    return DIM_OK;
}

// The format brings its own separator, so " %d" turns 1 and 2 into " 1 2" and an empty list into
// nothing.
template <typename TNumbers>
std::string Join(const char* pszFormat, const TNumbers& rNumbers)
{
    CString strText;
    for (const auto number : rNumbers)
    {
        strText.Format(strText.GetSize(), pszFormat, number);
    }
    return strText.CStr();
}

// Names only the parts that the request carries, so a test also notices a part that is there
// without need. The canceller for data shows as " echo 44". For the playout and the limiter only
// their presence is noted.
std::string Describe(const DIM_VOICE_CONFIG& rst)
{
    CString strText;
    if (rst.encode != nullptr)
    {
        strText.Format(0, " codec %d/%d/%d", rst.encode->coding_type, rst.encode->payload_type, rst.encode->vif);
    }
    if (rst.echo_canceller != nullptr)
    {
        strText.Format(strText.GetSize(), " echo %X", rst.echo_canceller->line.control);
    }
    if (rst.digit_detect != nullptr)
    {
        strText.Format(strText.GetSize(), " digits %d/%d", rst.digit_detect->detection, rst.digit_detect->actions);
    }
    if (rst.tone_detect != nullptr)
    {
        strText.Format(strText.GetSize(), " tones %X", rst.tone_detect->enable);
    }
    strText += rst.playout != nullptr ? " playout" : "";
    strText += rst.signal_limiter != nullptr ? " unlimited" : "";
    return strText.CStr();
}

// Reads only the first element, so there must be one. Whatever is not a DIM_P2P_MSG is taken for a
// DIM_VBD_REQ; another kind of element needs a branch of its own before the cast.
int NoteElement(uint16_t, uint16_t, std::span<const DIM_GEN_ELEMENT> elements)
{
    if (elements[0].fn_id == DIM_P2P_MSG::FN_ID)
    {
        return Note("dsp event %s", SHexText(static_cast<const DIM_P2P_MSG*>(elements[0].params)->payload).m_szText);
    }
    const auto& rst = *static_cast<const DIM_VBD_REQ*>(elements[0].params);
    return rst.action == DIM_VBD_REQ::GENERATE
               ? Note("dsp data %s %02X %s", rst.on_hook ? "on-hook" : "off-hook", rst.msg_type,
                      SHexText(rst.payload).m_szText)
               : Note("dsp %s", rst.action == DIM_VBD_REQ::DETECT ? "listen" : "cancel");
}

struct SLineDevice final : IPlayedDevice
{
    std::optional<ssize_t> Write(const void* pData, size_t uSize) override
    {
        // The text need not end in a zero, so its size limits what is printed.
        Note("text %.*s", static_cast<int>(uSize), static_cast<const char*>(pData));
        return uSize;
    }
};

// The signaling device. Opening it yields one end of the socket pair, whose other end the bench
// keeps to send messages as the driver. What is written to the device is noted and goes no
// further.
struct SDriver final : IPlayedDevice
{
    std::optional<int> Open(int) override { return m_anFds[0]; }
    std::optional<ssize_t> Write(const void* pData, size_t uSize) override
    {
        Note("line%s", Join(" %d", std::span(static_cast<const int*>(pData), uSize / 4).subspan(1)).c_str());
        return uSize;
    }

    int m_anFds[2];
};

// One object plays all the managers. The end point's number is left out of the lines, and
// RingOffDetectA() leaves no line at all.
struct SManager final : IPotsMgr, IPstnMgr, IIsdnMgr, IMachineDetectionMgr
{
    void DtmfDetectA(unsigned, char c) override { Note("tell +%c", c); }
    void DtmfTerminatedA(unsigned, char c) override { Note("tell -%c", c); }
    void DialDtmfStringTerminatedA(unsigned) override { Note("tell dialled"); }
    void CallerIdTerminatedA(unsigned, bool b) override { Note("tell caller id %d", b); }
    void VmwiTerminatedA(unsigned, bool b) override { Note("tell lamp %d", b); }
    void OnHookDetectA(unsigned) override { Note("tell on hook"); }
    void OffHookDetectA(unsigned) override { Note("tell off hook"); }
    void FlashDetectedA(unsigned) override { Note("tell flash"); }
    void PowerProtectionStartA(unsigned, unsigned u) override { Note("tell protection %u", u); }
    void PowerProtectionEndDetectA(unsigned) override { Note("tell protection over"); }
    void PowerProtectionLowerILoopDetectA(unsigned, unsigned u) override { Note("tell current %u", u); }
    void ToneDetectedA(unsigned, EToneDetectionTypeMsg e) override { Note("tell tone %d", e); }
    void RingOnDetectA(unsigned, unsigned uGuardMs) override { Note("tell ring %u", uGuardMs); }
    void RingOffDetectA(unsigned) override {}
    void CallerIdDetectedA(unsigned, const CCallerIdInfo& r) override
    {
        Note("tell caller %s,%s,%s", r.GetName().CStr(), r.GetNumber().CStr(), r.GetTime().CStr());
    }
    void LineTakenA(unsigned) override { Note("tell taken"); }
    void RemotePartyHangupA(unsigned) override { Note("tell gone"); }
    void FlashTerminatedA(unsigned) override { Note("tell flashed"); }
    void SilencePeriodDetectedA(unsigned, unsigned uMs, unsigned) override { Note("tell silence %u", uMs); }
    void RtpReceived(unsigned) override { Note("tell first packet"); }
    void EvCallDiscriminatorEvent(unsigned, uint32_t, const CCallDiscriminatorEvent& r) override
    {
        Note("tell %s %s %s", r.GetDeviceTypeName(), r.GetActionTypeName(), r.GetDeviceDirectionName());
    }
} g_manager;

} // namespace

const DIM_CHAN2_REQ_IF& CEndPointBench::GetChannelRequests()
{
    // The table is static because the context keeps a pointer to it. Its lambdas capture nothing,
    // as they have to become plain function pointers.
    static DIM_CHAN2_REQ_IF st{};
    st.dim_register_if2 = [](auto...) { return DIM_OK; };
    st.dim_api_open_channel2 = [](auto...) {
        // The confirmation arrives while the request is still running, and even if the request is
        // then refused.
        ms_pThis->m_pEndPoint->ConfirmOpen();
        Note("dsp open");
        // A second open without a close in between is refused, and so is a close without an open.
        // Otherwise the test decides through ms_nRefusal, which is DIM_OK unless it sets another
        // value.
        return std::exchange(ms_bOpenRequested, true) ? DIM_ERR_REFUSED : ms_nRefusal;
    };
    st.dim_api_close_channel2 = [](auto...) {
        Note("dsp close");
        return std::exchange(ms_bOpenRequested, false) ? ms_nRefusal : DIM_ERR_REFUSED;
    };
    st.idle_mode2 = [](auto...) { return Note("dsp idle"); };
    st.dim_api_fax_relay_mode2 = [](auto...) { return Note("dsp fax"); };
    st.stat_req2 = [](auto, auto, auto p) { return Note("dsp statistics %X %d", p->mask, p->reset); };
    st.voice_config2 = [](auto, auto, auto p) { return Note("dsp change%s", Describe(*p).c_str()); };
    st.dim_api_voice_mode2 = [](auto, auto, auto p) {
        // Kept for tests that look at the delays, since the line only says " playout". A voice
        // mode request must therefore have one.
        ms_stPlayout = *p->playout;
        return Note("dsp voice%s", Describe(*p).c_str());
    };
    st.dim_api_channel_config2 = [](auto, auto, const DIM_CHANNEL_CONFIG* p) {
        // A profile is kept for the test to look at and leaves no line of its own.
        ms_stProfile = p->profile != nullptr ? *p->profile : ms_stProfile;
        // Security comes first and hides a state or gain in the same request. It is the only part
        // of a channel's configuration that ms_nRefusal can refuse.
        if (p->security != nullptr)
        {
            Note("dsp security %d %d", p->security->valid_params, p->security->control.rtp.tx_rx_ctrl);
            return ms_nRefusal;
        }
        return p->channel_state != nullptr
                   ? Note("dsp state %X %X", p->channel_state->to_net, p->channel_state->to_line)
               : p->gain != nullptr ? Note("dsp gain %d %d", p->gain->gain0, p->gain->gain1)
                                    : DIM_OK;
    };
    st.dim_api_tone_gen2 = [](auto, uint16_t uTransId, const DIM_TONE_GEN* p) {
        // StopTone() sends no frequencies. Otherwise only the first one is shown: 425 Hz at -10
        // dBm for 250 ms towards the line reads "dsp tone 425@-100 to 1: 1132".
        return p->freqs.empty() ? Note("dsp tone off")
                                : Note("dsp tone %d@%d to %d:%s%s", p->freqs[0].freq, p->freqs[0].level, p->direction,
                                       Join(" %04X", p->cadence).c_str(), uTransId == 2 ? " reported" : "");
    };
    st.digit_req2 = [](auto, auto, const DIM_DIGIT_REQ* p) {
        return p->action == DIM_DIGIT_REQ::STOP ? Note("dsp stops dialling")
                                                : Note("dsp dial%s at %d/%d for %d/%d", Join(" %d", p->digits).c_str(),
                                                       p->level1, p->level2, p->timing[0], p->timing[1]);
    };
    st.dim_api_gen_req2 = NoteElement;
    return st;
}

CEndPointBench::CEndPointBench()
{
    // Must come before any request, since the DSP's functions use it.
    ms_pThis = this;
    ms_nRefusal = DIM_OK;
    CSrtpInitializer::Initialize();
    m_pRtpEngine->Initialize(nullptr, this, m_tick);

    static DIM_REQ_IF stCommon{};
    stCommon.dim_assoc_dsp_channel = [](auto...) { return DIM_OK; };
    // The receiver owns the packet from here on and has to delete it, or each packet would leak.
    static constexpr DIM_PKT_RECV_IF stPackets{[](uint16_t, uint32_t, uint8_t* pData, uint16_t uSize, void* pHandle) {
        Note("dsp packet %s", SHexText({pData, uSize}).m_szText);
        delete static_cast<CRtpPacket*>(pHandle);
        return true;
    }};
    m_context.m_pTimerService = &m_thread;
    m_context.m_pProvision = &m_provision;
    m_context.m_pDimCommIf = &stCommon;
    m_context.m_pDimChan2If = &GetChannelRequests();
    m_context.m_pDimPktRecvIf = &stPackets;
    m_context.m_pRtpSink = this;
    m_context.m_pT38Sink = this;
    m_context.m_pMachineDetectionMgr = &g_manager;

    const auto spDriver = std::make_shared<SDriver>();
    // Datagrams keep their boundaries, so each send() arrives as one message. The pair must exist
    // before the signaling opens its device, because Open() hands out one of its ends.
    socketpair(AF_UNIX, SOCK_DGRAM, 0, spDriver->m_anFds);
    m_nDriverFd = spDriver->m_anFds[1];
    PlayDevice("/dev/fxx/signaling", spDriver);
    PlayDevice("/dev/fxx/line-0", std::make_shared<SLineDevice>());
    // Both devices have to be registered before they are opened by their paths, here and for
    // m_port.
    m_pSignaling = std::make_unique<CFxxSignaling>("/dev/fxx/signaling");
    m_pSignaling->Enable(&m_thread);
    m_port = {.m_nFxxFd = OpenDevice("/dev/fxx/line-0", O_RDWR), .m_pSignaling = m_pSignaling.get(), .m_nFxxId = 3};
}

CEndPointBench::~CEndPointBench()
{
    // A test that provokes an assertion has to take it from m_assertions itself, or it fails here.
    EXPECT_EQ(m_assertions.Take(), 0u);
    close(m_nDriverFd);
    close(m_port.m_nFxxFd);
    PlayDevice("/dev/fxx/signaling", nullptr);
    PlayDevice("/dev/fxx/line-0", nullptr);
    // The reverse of the constructor's order: the engine goes before the SRTP library it was
    // started after.
    m_pRtpEngine->Release();
    CSrtpInitializer::Finalize();
}

CEndPoint& CEndPointBench::Make(EEndPointType eType)
{
    // The cast gives the branches a common type. ISDN takes a plain 0 where the analog end points
    // take the port.
    m_pEndPoint.reset(eType == eEND_POINT_FXS ? new CPotsEndPoint(0, &m_dsp, m_port, m_context)
                      : eType == eEND_POINT_FXO
                          ? static_cast<CEndPoint*>(new CPstnEndPoint(1, &m_dsp, m_port, m_context))
                          : new CIsdnEndPoint(2, &m_dsp, 0, m_context));
    m_pEndPoint->SetPotsMgr(&g_manager);
    m_pEndPoint->SetPstnMgr(&g_manager);
    m_pEndPoint->SetIsdnMgr(&g_manager);
    // Only now is the previous end point gone, so whatever it still requested cannot make the DSP
    // refuse the new one's opening.
    ms_bOpenRequested = false;
    m_pEndPoint->CreateVhdAndAddService();
    // Drops the lines of the preparation, so that a test sees only what its own steps cause. The
    // next two functions build on this one and do the same.
    Take();
    return *m_pEndPoint;
}

CEndPoint& CEndPointBench::MakeReserved(EEndPointType eType)
{
    EXPECT_TRUE(Make(eType).Reserve(false, true));
    Take();
    return *m_pEndPoint;
}

CEndPoint& CEndPointBench::MakeInCall(EEndPointType eType, const CConnectionOptions& rOptions)
{
    MakeReserved(eType).StartVoiceCommunication(rOptions);
    Take();
    return *m_pEndPoint;
}

CConnectionOptions CEndPointBench::MakeOptions(bool bT38)
{
    return IPacketCtrl::MakePlainOptions(uCONNECTION, uVOICE_CODE_PCMU, bT38, 20);
}

// Needs an end point, whose number the connection gets. Until this has run, m_pRtpCtrl is null,
// which the context permits.
void CEndPointBench::OpenConnection(bool bSecure)
{
    CRtpLocalConnectionDescriptor local;
    CSocketAddr address("127.0.0.1", 0);
    m_pRtpEngine->SetRtpBasePort(0);
    m_pRtpEngine->SetSrtpBasePort(0);
    EXPECT_EQ(m_pRtpEngine->OpenConnection(m_pEndPoint->GetNumber(), uCONNECTION, CSocketAddr("127.0.0.1", 9), local,
                                           address, bSecure),
              resS_OK);
    m_context.m_pRtpCtrl = m_pRtpEngine;
}

Log CEndPointBench::Take(std::initializer_list<std::string_view> beginnings)
{
    // With beginnings given, the other lines are dropped for good and do not wait for the next
    // call. Without any, all lines are returned. The log is empty afterwards either way.
    std::erase_if(g_log, [&](const std::string& rstrLine) {
        return beginnings.size() != 0 &&
               std::ranges::none_of(beginnings, [&](std::string_view text) { return rstrLine.starts_with(text); });
    });
    return std::exchange(g_log, {});
}

void CEndPointBench::Report(EFxxSignalingType eType, uint32_t uValue)
{
    // The 3 is the m_nFxxId of m_port, so the message is meant for the bench's line. Only its
    // first 12 bytes are sent.
    const SFxxSignalingMsg stMessage{3, eType, {uValue}};
    const auto* puBytes = reinterpret_cast<const uint8_t*>(&stMessage);
    SendFromDriver({puBytes, puBytes + 12});
}

void CEndPointBench::SendFromDriver(const Bytes& rvecBytes)
{
    send(m_nDriverFd, rvecBytes.data(), rvecBytes.size(), 0);
    // The message waits in the socket until the thread is woken, so its effects are in the log
    // when this returns.
    EXPECT_TRUE(m_thread.WakeSocket());
}

std::unique_ptr<CRtpPacket> CEndPointBench::MakePacket(const Bytes& rvecBytes)
{
    std::unique_ptr<CRtpPacket> pPacket = CRtpPacket::Allocate();
    pPacket->Assign(rvecBytes);
    return pPacket;
}

void CEndPointBench::ProcessOutgoingPacket(uint16_t, uint32_t, std::span<const uint8_t> ifp, unsigned uDuplicates,
                                           ET38FrameType eType)
{
    Note("net fax %s type %d +%u", SHexText(ifp).m_szText, eType, uDuplicates);
}

void CEndPointBench::RepeatOutgoingPacket(uint16_t)
{
    Note("net fax again");
}

void CEndPointBench::ProcessOutgoingPacket(uint16_t, uint32_t, std::unique_ptr<CRtpPacket> pPacket)
{
    // Only the payload is noted, without the RTP header. The packet is freed on return.
    Note("net voice %s", SHexText(pPacket->GetPayload()).m_szText);
}

} // namespace JxTech
