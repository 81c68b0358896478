#pragma once

#include "Dim/Dim.h"
#include "Dim/test/CScriptedDsp.h"

#include <gtest/gtest.h>

#include <functional>

namespace JxTech
{

using CLines = std::vector<std::string>;

// The host and the user of all channels, as the line engine is them. TCID N is channel N of the first DSP.
class CKitUser : public testing::Test
{
public:
    static constexpr uint16_t uTCIDS = 4;

    CKitUser();
    ~CKitUser() override;

    void Create(const DIM_HW_IF& rstHardware);
    void Download(uint32_t uImage = 0);
    void Associate(bool bWithV2 = true);
    virtual void Poll(int nPolls = 1) = 0;

    int Open(uint16_t uTcid);
    int EnterVoice(uint16_t uTcid);
    int Secure(uint16_t uTcid, const CBytes& rKey, const CBytes& rSalt);
    bool GivePacket(uint16_t uTcid, const CBytes& rPacket);

    void Note(std::string strEvent);
    CLines TakeEvents(); // What the callbacks were told, "0 open", "failure 0 7".
    bool WasTraced(std::string_view strText);
    static std::string Command(std::vector<std::string_view> vecWords); // Answers what it prints.

    static inline CKitUser* ms_pUser;

    const DIM_REQ_IF& m_common = *dim_get_interface<DIM_REQ_IF>();
    const DIM_CHAN2_REQ_IF& m_channel = *dim_get_interface<DIM_CHAN2_REQ_IF>();
    const DIM_CHN_REQ_IF& m_legacy = *dim_get_interface<DIM_CHN_REQ_IF>();
    const DIM_DIAG2_REQ_IF& m_diagnostics = *dim_get_interface<DIM_DIAG2_REQ_IF>();

    DIM_CONFIG m_stConfig{.to_tele_q_depth = 100,
                          .no_of_dsps = 2,
                          .max_chan_per_dsp = 16,
                          .num_tcids = 20,
                          .poll_period_min = 2,
                          .poll_period_max = 10,
                          .num_transactions = 120,
                          .max_dnlds = 4};
    DIM_CHN_RESP_IF m_stLegacyResponses;
    std::function<void(uint16_t uTcid, const CBytes&)> m_fnOnPacket;
    std::function<void(const DIM_GEN_IND&)> m_fnOnIndication;
    std::function<void(const DIM_STAT_REPORT&)> m_fnOnStatistics;
    std::function<void(const DIM_DIAG_TRACE&)> m_fnOnTrace;
    std::atomic<int> m_nBuffersOut = 0;
    std::atomic<uint16_t> m_uPollPeriod = 0;

    std::mutex m_mutex;
    CLines m_vecEvents;
    std::string m_strTraces;
};

// With two scripted DSPs.
class CKitTest : public CKitUser
{
public:
    CKitTest();

    void Poll(int nPolls = 1) override;

    // Boots and associates; StartCall also brings channel 0 into voice. Both forget what has happened so far.
    void Start(bool bWithV2 = true);
    void StartCall(bool bWithV2 = true);

    // What has reached the first DSP since the last look.
    std::vector<SSeenMessage> TakeMessages();
    CWords TakeIds();
    CWords TakeWordsOf(uint16_t uId);

    // The first DSP sends it for channel 0; answers the events.
    CLines Hear(uint16_t uId, const CWords& rWords, uint16_t uTransId = 0);

    CScriptedDsp m_dsp;
    CScriptedDsp m_secondDsp;
};

} // namespace JxTech
