/*
 * Plays the kit's host and user for tests. The callbacks given to the kit turn what they are told
 * into short text lines, which a test takes and compares, and pass fuller records to hooks that
 * the test may set. The callbacks find the fixture through ms_pUser, so one fixture can be active
 * at a time. A test creates the kit, downloads, associates and then opens channels; CKitTest does
 * this against two scripted DSPs, which move only when Poll() steps them.
 */
#include "Dim/test/CKitUser.h"

#include <sstream>
#include <utility>

namespace JxTech
{
namespace
{

CKitUser& User()
{
    return *CKitUser::ms_pUser;
}

// Joins the parts with blanks and cuts off the last one: Tell(0, "digit", 5, 1) notes "0 digit 5
// 1".
template <class... T>
void Tell(const T&... parts)
{
    std::ostringstream stream;
    ((stream << parts << ' '), ...);
    User().Note(stream.str().substr(0, stream.str().size() - 1));
}

void OnIndication(uint16_t uTcid, uint16_t, const DIM_GEN_IND& rst)
{
    if (const auto* pst = std::get_if<DIM_DIGIT_IND>(&rst.data))
    {
        // The plus turns the digit into an int, because a character type would be printed as a
        // character.
        Tell(uTcid, "digit", +pst->digit, pst->event);
    }
    else if (const auto* pstTone = std::get_if<DIM_TONE_IND>(&rst.data))
    {
        Tell(uTcid, "tone", pstTone->code, pstTone->on, pstTone->power, pstTone->freq1, pstTone->width2);
    }
    else if (const auto* pstVbd = std::get_if<DIM_VBD_IND>(&rst.data))
    {
        Tell(uTcid, "vbd", pstVbd->response.kind, pstVbd->response.status, pstVbd->response.bytes.size());
    }
    else
    {
        Tell(uTcid, "indication", rst.fn_id & 0xFF);
    }
    if (User().m_fnOnIndication)
    {
        User().m_fnOnIndication(rst);
    }
}

// Makes a callback out of a hook of the fixture. A hook that the test has not set is passed over.
template <auto pFUNCTION, class TRecord>
void Pass(uint16_t, uint16_t, const TRecord& rRecord)
{
    if (User().*pFUNCTION)
    {
        (User().*pFUNCTION)(rRecord);
    }
}

// Each buffer is counted out here and back in by FreeBuffer(), and the destructor expects the
// balance to be 0.
bool GetBuffer(uint16_t, uint8_t** ppData, uint16_t uLength, void** ppHandle)
{
    *ppHandle = *ppData = new uint8_t[uLength];
    ++User().m_nBuffersOut;
    return true;
}

void FreeBuffer(uint16_t, uint8_t* pData, void*)
{
    delete[] pData;
    --User().m_nBuffersOut;
}

// The hook gets a copy of the packet, so a test may keep it although the buffer is freed right
// after.
bool SendPacket(uint16_t uTcid, uint32_t, uint8_t* pData, uint16_t uLength, void* pHandle)
{
    if (User().m_fnOnPacket)
    {
        User().m_fnOnPacket(uTcid, {pData, pData + uLength});
    }
    FreeBuffer(uTcid, pData, pHandle);
    return true;
}

const DIM_HOST_CB_IF stHOST{
    .set_poll_period = [](uint16_t uMs) { User().m_uPollPeriod = uMs; },
    .dsp_failure = [](uint16_t uDsp, int nError) { Tell("failure", uDsp, nError); },
    .mem_read_resp = [](uint16_t, std::span<const uint16_t> words, uint16_t) { Tell("memory", words.size()); },
    .congestion_cleared = [](uint16_t uDsp) { Tell("drained", uDsp); }};

// Filled by position, so the order must be that of the members of DIM_CHAN2_RESP_IF, and the
// nullptr holds the place of one that is not used.
const DIM_CHAN2_RESP_IF stRESPONSES{
    [](uint16_t uTcid, uint16_t uTransId, uint16_t uState, void*) {
        Tell(uTcid, "transaction", uTransId, uState);
        return uState != DIM_TRANS_ACK;
    },
    [](uint16_t uTcid, uint16_t) { Tell(uTcid, "open"); },
    [](uint16_t uTcid, uint16_t) { Tell(uTcid, "closed"); },
    Pass<&CKitUser::m_fnOnStatistics>,
    [](uint16_t uTcid, uint16_t, const DIM_CHANNEL_ERROR& rst) { Tell(uTcid, "exception", rst.err_code, rst.msg_id); },
    [](uint16_t uTcid, uint16_t, const DIM_CHANNEL_ERROR& rst) { Tell(uTcid, "fails", rst.err_code); },
    nullptr,
    [](uint16_t uTcid, uint16_t, const DIM_DIGIT_EVENT& rst) { Tell(uTcid, "dialled", rst.status); },
    OnIndication};

const DIM_DIAG2_RESP_IF stDIAGNOSTICS{Pass<&CKitUser::m_fnOnTrace>};
const DIM_PKT_SEND_IF stPACKETS{GetBuffer, FreeBuffer, SendPacket};

} // namespace

CKitUser::CKitUser()
{
    // Comes before the trace function is set, which reaches the fixture through this pointer.
    ms_pUser = this;
    XspySetLevel(SPY_ALL_KEYS, 3);
    SetXspyTracingFunction([](int, const char* pszText) {
        // Traces come in under m_mutex, which does not nest, so code that holds it must not trace.
        const std::lock_guard lock(User().m_mutex);
        User().m_strTraces.append(pszText) += '\n';
    });
}

CKitUser::~CKitUser()
{
    for (uint16_t uTcid = 0; uTcid < uTCIDS; ++uTcid)
    {
        // The channels are let go first, so that buffers the kit still holds for them can come
        // back before they are counted. The trace function goes last and still catches what the
        // steps before it say.
        m_common.dim_dis_assoc_dsp_channel(uTcid);
    }
    EXPECT_EQ(m_nBuffersOut, 0);
    gg_app_free_mem();
    SetXspyTracingFunction(nullptr);
}

// A failed ASSERT leaves only this function, and the caller goes on. The same holds for the other
// helpers that use it.
void CKitUser::Create(const DIM_HW_IF& rstHardware)
{
    gg_app_create_mem();
    ASSERT_TRUE(dspld_init_images());
    dspi_create(10);
    dimhw_init(rstHardware);
    ASSERT_EQ(dim_create(m_stConfig, &stHOST, dim_hw_query_if_ptrs(), dim_hw_query_proc_node_ptrs()), 1);
}

void CKitUser::Download(uint32_t uImage)
{
    // Keeps what the download prints out of the test's output. GoogleTest allows one capture at a
    // time, so the capture ends before the polls.
    testing::internal::CaptureStdout();
    for (uint16_t uDsp = 0; uDsp < m_stConfig.no_of_dsps; ++uDsp)
    {
        m_common.dim_download_dsp_image(uDsp, uImage, 16, {10, 32}, nullptr,
                                        [](uint16_t uReady, uint32_t, void*) { Tell("ready", uReady); });
    }
    testing::internal::GetCapturedStdout();
    // The downloads go on in the polls, which should bring a "ready" event for each DSP.
    Poll(10);
}

// Without V2 the newer callbacks are registered as null, which leaves the channel's events to
// m_stLegacyResponses. Diagnostics are registered either way.
void CKitUser::Associate(bool bWithV2)
{
    for (uint16_t uTcid = 0; uTcid < uTCIDS; ++uTcid)
    {
        ASSERT_EQ(m_common.dim_assoc_dsp_channel(uTcid, 0, uTcid, &m_stLegacyResponses, &stPACKETS), DIM_OK);
        ASSERT_EQ(m_channel.dim_register_if2(uTcid, DIM_CHAN2_RESP_IF::ID, bWithV2 ? &stRESPONSES : nullptr), DIM_OK);
        ASSERT_EQ(m_channel.dim_register_if2(uTcid, DIM_DIAG2_RESP_IF::ID, &stDIAGNOSTICS), DIM_OK);
    }
}

// DIM_OK says only that the request was taken. A scripted DSP answers when it is stepped, so the
// outcome shows up as events of later polls. Each channel gets its own ssrc, 0x10002 for TCID 2.
int CKitUser::Open(uint16_t uTcid)
{
    const DIM_TDM_CONFIG stTdm{3, Low(uTcid + 1), Low(uTcid + 1)};
    const DIM_ENCAP_CONFIG stEncap{
        .valid_params = 0x27, .encap = DIM_ENCAP_RTP, .ssrc = 0x10000u + uTcid, .value16 = 1};
    const DIM_PROFILE stProfile{.encap = DIM_ENCAP_RTP, .num_vp = 3, .vp = {{{8, 8, 640}, {9, 0, 640}, {224, 13, 32}}}};
    const DIM_CHANNEL_CONFIG stConfig{.tdm = &stTdm, .encap = &stEncap, .profile = &stProfile};
    return m_channel.dim_api_open_channel2(uTcid, 1, &stConfig);
}

int CKitUser::EnterVoice(uint16_t uTcid)
{
    const DIM_ENCODE_CONFIG stEncode{7, DIM_ENCODE_CONFIG::VOICE_CODER, 0, 9, 0, 1280};
    const DIM_DIGIT_DETECT stDigits{3, 0, 1};
    const DIM_VOICE_PLAYOUT stPlayout{7, 20, 40, 100};
    const DIM_CHANNEL_STATE stOpen{0x11F, 0x1F, 0x11F, 0x1F};
    const DIM_VOICE_CONFIG stConfig{
        .encode = &stEncode, .digit_detect = &stDigits, .playout = &stPlayout, .channel_state = &stOpen};
    return m_channel.dim_api_voice_mode2(uTcid, 1, &stConfig);
}

// Both halves of the configuration get the same algorithms and the same key.
int CKitUser::Secure(uint16_t uTcid, const CBytes& rKey, const CBytes& rSalt)
{
    const DIM_SECURITY_ALGORITHMS stAes{7, 1, 1, 1, 0};
    const DIM_SECURITY_KEY stKey{31, rKey, rSalt, 0xFFFF, {0xFFFF, 0xFFFF, 0xFFFF}};
    const DIM_SECURITY_CONFIG stSecurity{
        7, DIM_SECURITY_CONFIG::SRTP, {1, {7, 7, stAes, stAes}}, {1, {3, stKey, stKey}}};
    const DIM_CHANNEL_CONFIG stConfig{.security = &stSecurity};
    return m_channel.dim_api_channel_config2(uTcid, 1, &stConfig);
}

bool CKitUser::GivePacket(uint16_t uTcid, const CBytes& rPacket)
{
    uint8_t* pData;
    void* pHandle;
    GetBuffer(uTcid, &pData, Low(rPacket.size()), &pHandle);
    std::ranges::copy(rPacket, pData);
    const bool bTaken =
        dim_get_interface<DIM_PKT_RECV_IF>()->recv_packet(uTcid, 0, pData, Low(rPacket.size()), pHandle);
    // A packet that was taken belongs to the kit, which gives the buffer back through
    // FreeBuffer(). One that was refused is still ours and must be freed here, or the destructor's
    // count would not come out.
    if (!bTaken)
    {
        FreeBuffer(uTcid, pData, pHandle);
    }
    return bTaken;
}

void CKitUser::Note(std::string strEvent)
{
    const std::lock_guard lock(m_mutex);
    m_vecEvents.push_back(std::move(strEvent));
}

CLines CKitUser::TakeEvents()
{
    const std::lock_guard lock(m_mutex);
    // Leaves an empty list behind, so each event is seen once.
    return std::exchange(m_vecEvents, {});
}

bool CKitUser::WasTraced(std::string_view strText)
{
    const std::lock_guard lock(m_mutex);
    // Searches all traces since the fixture was made; unlike events, they are not used up by
    // looking.
    return m_strTraces.find(strText) != std::string::npos;
}

std::string CKitUser::Command(std::vector<std::string_view> vecWords)
{
    vecWords.insert(vecWords.begin(), "dim");
    testing::internal::CaptureStdout();
    dimp_dbg_cmd(vecWords);
    return testing::internal::GetCapturedStdout();
}

// hw_open looks the DSPs up in this table, so it must be filled before Create().
CKitTest::CKitTest()
{
    CScriptedDsp::ms_apDsps[0] = &m_dsp;
    CScriptedDsp::ms_apDsps[1] = &m_secondDsp;
}

// The kit goes first, so a message it writes is read by the DSP in the same round, and the answer
// reaches the kit in the next one. A request and its answer therefore need at least two polls.
void CKitTest::Poll(int nPolls)
{
    while (nPolls-- > 0)
    {
        m_common.dim_poll(m_uPollPeriod);
        m_dsp.Step();
        m_secondDsp.Step();
    }
}

void CKitTest::Start(bool bWithV2)
{
    Create(CScriptedDsp::ms_stHardware);
    Download();
    ASSERT_EQ(TakeEvents(), (CLines{"ready 0", "ready 1"}));
    Associate(bWithV2);
    // Throws away the messages of the boot, so that a test sees only its own.
    TakeMessages();
}

void CKitTest::StartCall(bool bWithV2)
{
    Start(bWithV2);
    ASSERT_EQ(Open(0), DIM_OK);
    Poll(2);
    ASSERT_EQ(EnterVoice(0), DIM_OK);
    // Messages go before events, because TakeMessages() polls and may cause further events.
    TakeMessages();
    TakeEvents();
}

std::vector<SSeenMessage> CKitTest::TakeMessages()
{
    Poll(3);
    return std::exchange(m_dsp.m_vecMessages, {});
}

CWords CKitTest::TakeIds()
{
    CWords ids;
    std::ranges::transform(TakeMessages(), std::back_inserter(ids), &SSeenMessage::m_uId);
    return ids;
}

// Answers the first message with that id and drops the others that were waiting. If there is none,
// the test is marked as failed and goes on with no words.
CWords CKitTest::TakeWordsOf(uint16_t uId)
{
    const std::vector<SSeenMessage> vecMessages = TakeMessages();
    const auto it = std::ranges::find(vecMessages, uId, &SSeenMessage::m_uId);
    EXPECT_NE(it, vecMessages.end()) << "no message " << uId;
    return it != vecMessages.end() ? it->m_words : CWords();
}

CLines CKitTest::Hear(uint16_t uId, const CWords& rWords, uint16_t uTransId)
{
    // Channel fields count from 1, as 0 stands for the DSP itself, so 1 is channel 0.
    m_dsp.Send(1, uId, rWords, uTransId);
    Poll();
    return TakeEvents();
}

} // namespace JxTech
