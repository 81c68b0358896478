#pragma once

// The records of the kit. What is neither atomic nor fixed at creation says who may touch it:
//   "poll"     only the thread that polls;
//   "request"  only under the lock of Channel/CRequest.h;
//   "kit"      only under CKitLock.

#include "Dim/Core/Counters.h"
#include "Dim/Core/Message.h"
#include "DimApi/DimRequests.h"
#include "DimHostPort/CLayoutManager.h"
#include "DimImage/InfoPage.h"
#include "DimOs/KitLock.h"
#include "DimOs/Mxp.h"

#include <ranges>
#include <thread>
#include <utility>

namespace JxTech
{

struct SDsp;
struct SQueuedPacket;
struct STransaction;
struct SUnitMessage;

enum class EChannelState
{
    eCLOSED = 1,
    eIDLE,
    eVOICE,
    eDIGIT,
    eFAX_RELAY,
    eMODEM_TERMINATION, // Needs a modem control processor, which this kit has not.
    eOPENING,
    eCLOSING,
    eOVERLAY_DOWNLOAD, // The same for overlays.
    eMODEM_RELAY,
    eCLEAR_DATA = 12,
    eBERT,
    eAUDIO
};

enum class EProtocolManager
{
    eIDLE,
    eRTP,
    eUDP
};

// The kinds of work that wait for the poll.
enum EWork
{
    eWORK_SIGNALLING,
    eWORK_CONTROL,
    eWORK_PACKETS,
    eWORK_KINDS
};

// What follows from the messages that a channel was sent.
struct SChannelSetUp
{
    static constexpr uint16_t uNO_COMPANDING = 0xFFFF;

    DIM_VOICE_PROFILE m_stRx;
    DIM_VOICE_PROFILE m_stTx;
    std::array<uint16_t, 59> m_auProfile{}; // The words of the last PROFILE_DEFINE.
    uint16_t m_uRxTimeslot = 0;
    uint16_t m_uTxTimeslot = 0;
    uint16_t m_uCompanding = 0;
    uint8_t m_uRtpOptions = 0;
    bool m_bFlowControlToDsp = false;
};

struct SSwitchOver
{
    enum class EState
    {
        eIDLE,
        eINITIAL,
        eREADY,
        eINDICATED
    };

    EState m_eState = EState::eIDLE;
    uint16_t m_uTicks = 0;
    uint16_t m_uWindowTicks = 0;
    uint32_t m_uPackets = 0;
};

struct SVoiceBandData
{
    enum class EState
    {
        eGENERATING,
        eDETECTING,
        eIDLE
    };

    EState m_eState = EState::eIDLE;
    DIM_VBD_DATA::EKind m_eKind{}; // Chooses among the older callbacks.
    std::span<uint8_t> m_buffer;   // A block of the kit: what is being sent, or room for what is being heard.
    uint16_t m_uHeard = 0;
};

// What dim_open_channel keeps for the older requests' modes.
struct SLegacyDefaults
{
    bool m_bHasVoice = false;
    bool m_bHasFax = false;
    bool m_bClearChannel = false;
    DIM_EC_CONFIG m_stEchoCanceller;
    DIM_VOICE_PLAYOUT m_stPlayout;
    DIM_VAD m_stVad;
    DIM_MODE_CONFIG m_stDcOffset;
    std::optional<DIM_RESAMPLER> m_stResampler;
    std::optional<DIM_VQM_CONTROL> m_stVqm;
    DIM_FAX_RELAY_PARAMS m_stFax;
    std::optional<DIM_ENCAP_CONFIG> m_stFaxEncap;
    DIM_P2P_TX_GROUP m_stDtmfRelay;
};

struct SPollDemand
{
    uint16_t m_uPeriodMs = 0;
    uint32_t m_uBytesPerMs = 0;
};

struct SChannel
{
    uint16_t GetAddress() const;
    bool IsOpen() const { return m_eState != EChannelState::eCLOSED && m_eState != EChannelState::eCLOSING; }

    DIM_IF_SET GetInterfaces() const
    {
        CKitLock lock;
        return m_stInterfaces;
    }

    SChannelSetUp GetSetUp() const
    {
        CKitLock lock;
        return m_stSetUp;
    }

    SDsp* m_pDsp = nullptr;
    uint16_t m_uNumber = 0;

    std::atomic<uint16_t> m_uTcid{DIM_NO_TCID};
    std::atomic<EChannelState> m_eState{EChannelState::eCLOSED}; // As far as the DSP has been told.
    std::atomic<bool> m_bOpenRequested{false};
    std::atomic<uint16_t> m_uTransId{0};                            // What its next message carries.
    std::array<std::atomic<uint32_t>, eWORK_PACKETS> m_auWaiting{}; // Of the messages in each queue of the DSP.
    std::atomic<uint16_t> m_uEncap{0};
    std::atomic<EProtocolManager> m_eProtocol{EProtocolManager::eIDLE};
    std::atomic<uint16_t> m_uNetworkHeader{0}; // In bytes.
    std::atomic<uint16_t> m_uClearDataHeaderMode{0};
    CMxpQueue<SQueuedPacket> m_packets;
    std::atomic<SQueuedPacket*> m_pHeldPacket{nullptr}; // Out of the queue, and refused by the DSP.
    SChannelCounters m_stCounters;

    // kit
    DIM_IF_SET m_stInterfaces;
    SChannelSetUp m_stSetUp;
    SSwitchOver m_stSwitchOver;
    SVoiceBandData m_stVbd;
    SPollDemand m_stDemand;
    uint16_t m_uAckTimerMs = 0;

    // request
    DIM_PROFILE m_stProfile;
    SLegacyDefaults m_stDefaults;
};

struct SSecurityState
{
    std::atomic<uint16_t> m_uProfileType{0};
    std::atomic<uint16_t> m_uKeyRequests{0}; // Those of the DSP that are not answered yet.

    // request
    std::array<std::array<uint8_t, 2>, 2> m_aauKeyIndexes{}; // RTP and RTCP, each sent and received.
    std::array<uint8_t, 2> m_auLegacyCiphers{};
};

struct STcid
{
    static constexpr uint16_t uTRACE_MESSAGES = 0x10;
    static constexpr uint16_t uHOST_TRACES = 0x30;

    std::atomic<SChannel*> m_pChannel{nullptr};
    std::atomic<uint16_t> m_uStreamType{0};
    SSecurityState m_stSecurity;
    uint16_t m_uTraceSequence = 0; // poll
};

enum class EDspState
{
    eUNCONFIGURED,
    eNORMAL,
    eDOWNLOADING,
    ePOWERDOWN,
    eDIAG_MODE
};

enum class EDownloadState
{
    eDNLD_IDLE,
    eINIT_DNLD,
    eBOOTLOAD_COMPLETE,
    eDNLD_CORE_PKT,
    eWAIT_CORE_COMPLETE,
    eWAIT_CONFIG,
    eWAIT_RESTART_IND,
    eWAIT_READY_IND,
    eDNLD_FAILED,
    eDNLD_MAX_STATES
};

struct SDownloadRequest
{
    uint16_t m_uDsp = 0;
    uint16_t m_uChannels = 0;
    uint32_t m_uImageId = 0;
    DIM_HW_CONFIG m_auConfig{};
    void* m_pUser = nullptr;
    DIM_DOWNLOAD_DONE m_pfnDone = nullptr;
    SDownloadRequest* m_pNext = nullptr;
};

struct SDownload
{
    EDownloadState m_eState = EDownloadState::eDNLD_IDLE;
    uint32_t m_uPolls = 0; // In this state.
    SDownloadRequest m_stRequest;
    SImageAccess* m_pImage = nullptr;
    SDownloadRequest* m_pWaiting = nullptr; // Those that came meanwhile.
    uint16_t m_uHpiVersion = uHPI_VERSION_LEGACY;
    uint32_t m_uHpiOffset = 0;
};

struct SPower
{
    static constexpr uint16_t uPOWER_DOWN_AFTER_MS = 3000;
    static constexpr uint16_t uSLOW_DOWN_AFTER_MS = 5000;

    bool m_bPowerDown = false; // These three are what the DSP is told.
    bool m_bSetClock = false;
    uint16_t m_uMultiplier = 0;
    bool m_bChangePending = false;
    uint16_t m_uPowerDownMs = uPOWER_DOWN_AFTER_MS;
    uint16_t m_uSlowDownMs = uSLOW_DOWN_AFTER_MS;
};

struct SStatusPoll
{
    uint32_t m_uSilentMs = 0;
    uint32_t m_uSinceRequestMs = 0;
    uint32_t m_uAskedAtMs = 0; // Of the silence; 0: no request is out.
};

struct SMessageQueue
{
    CMxpQueue<SHostMessage> m_queue;
    SHostMessage* m_pHeld = nullptr; // poll: out of the queue, and not written whole yet.
    uint32_t m_uWaitedMs = 0;        // poll: how long the DSP has had no room.
};

struct SDsp
{
    static constexpr uint32_t uNO_IMAGE = 0xFFFFFFFF;

    EDimProcType GetType() const { return m_pNode->type; }
    bool IsControlProcessor() const { return GetType() == EDimProcType::eRURA; }
    bool IsThisProcessor() const;
    bool IsOwnRoute() const { return m_pRoute == this; }
    uint16_t GetAddress() const { return MakeAddress(m_uNumber, 0); }
    std::span<SChannel> GetChannels() const { return m_allChannels.first(m_uChannels); }
    SChannel* FindChannel(size_t uNumber) const { return uNumber < m_uChannels ? &m_allChannels[uNumber] : nullptr; }

    uint16_t GetInfo(size_t uWord) const
    {
        CKitLock lock;
        return m_stInfo[uWord];
    }

    std::optional<DIM_HW_CONFIG> GetHardwareConfig() const
    {
        CKitLock lock;
        return m_auConfig;
    }

    uint16_t m_uNumber = 0;
    const DIM_PROC_NODE* m_pNode = nullptr;
    SDsp* m_pRoute = nullptr; // Whose queues and host port carry its messages; null when none does.
    const DIM_HW_IF* m_pHardware = nullptr;
    void* m_pHandle = nullptr;
    std::span<SChannel> m_allChannels;

    std::atomic<EDspState> m_eState{EDspState::eUNCONFIGURED};
    std::atomic<uint16_t> m_uChannels{0};
    std::atomic<uint32_t> m_uImageId{uNO_IMAGE};
    std::atomic<ILayoutManager*> m_pLayout{nullptr};
    std::array<std::atomic<bool>, eWORK_KINDS> m_abPending{};
    std::array<SMessageQueue, eWORK_PACKETS> m_astQueues;
    std::atomic<bool> m_bCongested{false};
    std::atomic<bool> m_bPowerCheckForced{false};
    std::atomic<bool> m_bClockLow{false};
    SDspCounters m_stCounters;

    // kit
    SInfoPage m_stInfo;
    std::optional<DIM_HW_CONFIG> m_auConfig;
    std::array<char, 384> m_szVersion{"Not yet loaded"};
    SPollDemand m_stDemand;
    SLayoutLimits m_stLimits; // Only the poll writes it, and so may read it without the lock.

    // poll
    std::optional<CLayoutManager> m_ownLayout;
    SDownload m_stDownload;
    // How many polls each state of its downloads has taken, from the start on: for a debugger.
    std::array<uint16_t, static_cast<size_t>(EDownloadState::eDNLD_MAX_STATES)> state_poll_counts{};
    SPower m_stPower;
    SStatusPoll m_stStatus;
    bool m_bResetDeferred = false;
    uint16_t m_uLastServedChannel = 0;
    uint16_t m_uTraceSequence = 0;
};

// How often and how much one kind of message queue is served.
struct SMessageService
{
    int m_nBudget = 0;
    uint16_t m_uIntervalMs = 0;
    uint16_t m_uDueInMs = 0;
};

inline constexpr SMessageService stUSUAL_SIGNALLING_SERVICE{3};
inline constexpr SMessageService stUSUAL_CONTROL_SERVICE{8};

struct SDimInstance
{
    bool HasOption(uint32_t uOption) const { return (m_uOptions & uOption) != 0; }
    bool IsInterruptDriven() const { return m_uOpmode == DIM_OPMODE_INTERRUPT_ALL; }
    SDsp* FindDsp(size_t uNumber) const { return uNumber < m_dspsByNumber.size() ? m_dspsByNumber[uNumber] : nullptr; }
    SChannel* FindChannel(size_t uTcid) const
    {
        return uTcid < m_tcids.size() ? m_tcids[uTcid].m_pChannel.load() : nullptr;
    }

    DIM_CONFIG m_stConfig;
    const DIM_HOST_CB_IF* m_pHost = nullptr;
    uint16_t m_uLocalProcessor = DIM_NO_PROC;
    std::span<SDsp> m_dsps;          // Those that are served here.
    std::span<SDsp*> m_dspsByNumber; // Null for the others.
    std::span<STcid> m_tcids;
    uint16_t m_uDspsPerGroup = 0; // A poll looks only at the groups that have work.

    std::atomic<uint32_t> m_uOpmode{DIM_OPMODE_POLLED};
    std::atomic<uint32_t> m_uOptions{0};
    std::atomic<uint16_t> m_uPollPeriodMs{0};
    std::atomic<std::thread::id> m_pollThread;
    std::array<std::atomic<uint32_t>, eWORK_KINDS> m_auPendingGroups{};
    CMxpQueue<SUnitMessage> m_unitMessages;
    std::atomic<bool> m_bAckTimers{false};
    std::atomic<bool> m_bSwitchOverTimers{false};
    std::atomic<bool> m_bImageShown{false};

    // kit
    std::span<STransaction> m_transactions;
    STransaction* m_pFirstFree = nullptr;
    STransaction* m_pLastFree = nullptr;
    size_t m_uFreeTransactions = 0;

    // poll
    uint16_t m_uStepMs = 0; // What the running poll counts for.
    std::array<SMessageService, eWORK_PACKETS> m_astServices{stUSUAL_SIGNALLING_SERVICE, stUSUAL_CONTROL_SERVICE};
    std::array<uint32_t, 4> m_auElapsedMs{}; // Toward each of the periodic tasks.
    SDownloadRequest* m_pDownloads = nullptr;
    bool m_bDownloading = false;
};

extern SDimInstance dim_mcb;

inline uint16_t SChannel::GetAddress() const
{
    return MakeAddress(m_pDsp->m_uNumber, m_uNumber + 1);
}

inline bool SDsp::IsThisProcessor() const
{
    return m_uNumber == dim_mcb.m_uLocalProcessor;
}

// Null for an address of a whole DSP.
inline SChannel* FindAddressedChannel(uint16_t uAddress)
{
    const SDsp* pDsp = dim_mcb.FindDsp(uAddress >> 6);
    const uint16_t uField = uAddress & uFIELD_ALL_CHANNELS;
    return pDsp != nullptr && uField != 0 && uField != uFIELD_ALL_CHANNELS ? pDsp->FindChannel(uField - 1) : nullptr;
}

// Calls the operation if the table and the operation are there, and says whether they were.
template <class TTable, class TOperation, class... TArguments>
bool CallIfSet(const TTable* pTable, TOperation TTable::*pOperation, TArguments&&... arguments)
{
    if (pTable == nullptr || pTable->*pOperation == nullptr)
    {
        return false;
    }
    (pTable->*pOperation)(std::forward<TArguments>(arguments)...);
    return true;
}

} // namespace JxTech
