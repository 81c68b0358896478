/*
 * Ages and refreshes the neighbours heard on one interface, and times the frames that the
 * interface sends itself. The receiving and the sending machine share no state, and both move on
 * only when they are run. A received frame goes through RxSmRun to RxProcessFrame, which has it
 * parsed, and on to UpdateMsapCache, which tells whether it is news. After a start, both machines
 * need further runs before they take in a frame or ask for one.
 */
#include "Lldp/LldpMachines.h"

#include "Lldp/LldpFrames.h"

#include <algorithm>

namespace JxTech
{

namespace
{

constexpr uint16_t uREINIT_DELAY_S = 2;
constexpr uint16_t uTX_DELAY_S = 2;
constexpr uint16_t uFAST_START_DELAY_S = 1;
// Seconds, not frames: the count is lowered before it is tested, so 4 gives three fast frames,
// sent with 3, 2 and 1 left.
constexpr uint16_t uFAST_START_REPEAT_COUNT = 4;

// Indexed by ELldpRxState, so the order has to follow that enum. The table for sending depends on
// ELldpTxState in the same way.
constexpr const char* ms_apszRX_STATES[] = {"eRX_LLDP_WAIT_PORT_OPERATIONAL",
                                            "eRX_DELETE_AGED_INFO",
                                            "eRX_LLDP_INITIALIZE",
                                            "eRX_WAIT_FOR_FRAME",
                                            "eRX_FRAME",
                                            "eRX_DELETE_INFO",
                                            "eRX_UPDATE_INFO"};
constexpr const char* ms_apszTX_STATES[] = {"TX_LLDP_INITIALIZE", "TX_IDLE", "TX_SHUTDOWN_FRAME", "TX_INFO_FRAME"};

// The comparison yields 0 or 1, so a timer stays at 0 instead of wrapping round to 65535.
void CountDown(std::same_as<uint16_t> auto&... ruTimers)
{
    ((ruTimers -= ruTimers > 0), ...);
}

bool HasExpired(const CLldpMsap& rMsap)
{
    return rMsap.m_uRxInfoTtl == 0;
}

} // namespace

// Receiving

void CLldpRxState::ChangeState(ELldpRxState eState)
{
    LldpTrace(m_rLocal, eTRACE_DEBUG, "Changed state from %s to %s", ms_apszRX_STATES[m_eState],
              ms_apszRX_STATES[eState]);
    m_eState = eState;
}

// Drops only what has expired. Neighbours with time left stay, and go on ageing while the port is
// awaited.
void CLldpRxState::RxSmStart()
{
    MibDeleteObjects();
    ChangeState(eRX_LLDP_WAIT_PORT_OPERATIONAL);
}

// One run leaves the waiting state once the port is enabled, and the next finds receiving switched
// on. A frame handed to either of them is dropped.
const CLldpMsap* CLldpRxState::RxSmRun(ELldpPortAdminStatus eAdmin, bool bPortEnabled, std::span<const uint8_t> frame)
{
    // Done before the frame is looked at, so that the TTL it brings is stored in full.
    for (CLldpMsap& rMsap : m_vecRemote)
    {
        CountDown(rMsap.m_uRxInfoTtl);
    }
    const bool bReceives = eAdmin == eLLDP_ENABLED_RX_TX || eAdmin == eLLDP_ENABLED_RX_ONLY;
    if (m_eState == eRX_LLDP_WAIT_PORT_OPERATIONAL)
    {
        DeleteAgedInfo(eRX_DELETE_AGED_INFO);
        if (bPortEnabled)
        {
            ChangeState(eRX_LLDP_INITIALIZE);
        }
    }
    else if (bReceives != (m_eState == eRX_WAIT_FOR_FRAME))
    {
        ChangeState(bReceives ? eRX_WAIT_FOR_FRAME : eRX_LLDP_INITIALIZE);
    }
    else if (bReceives)
    {
        // Also before the frame: a neighbour whose time has just run out counts as new, even if it
        // repeats its last frame.
        DeleteAgedInfo(eRX_DELETE_INFO);
        return frame.empty() ? nullptr : RxProcessFrame(frame);
    }
    return nullptr;
}

// Returns to the state it came from, so the detour shows only in the traces.
void CLldpRxState::DeleteAgedInfo(ELldpRxState eThrough)
{
    if (std::ranges::any_of(m_vecRemote, HasExpired))
    {
        LldpTrace(m_rLocal, eTRACE_DEBUG, "Cache Rx Info TTL Expired");
        MibDeleteObjects();
        const ELldpRxState eBack = m_eState;
        ChangeState(eThrough);
        ChangeState(eBack);
    }
}

void CLldpRxState::MibDeleteObjects()
{
    std::erase_if(m_vecRemote, [this](const CLldpMsap& rMsap) {
        if (HasExpired(rMsap))
        {
            LldpTrace(m_rLocal, eTRACE_DEBUG, "Mib Delete Objects MSAP (%s)", rMsap.MsapIdToStr().CStr());
        }
        return HasExpired(rMsap);
    });
}

const CLldpMsap* CLldpRxState::RxProcessFrame(std::span<const uint8_t> frame)
{
    ChangeState(eRX_FRAME);
    const CLldpMsap* pNews = nullptr;
    if (std::optional<CLldpMsap> msap = ParseLldpdu(m_rLocal, frame))
    {
        msap->m_vecLastRxFrame.assign(frame.begin(), frame.end());
        const bool bLeaves = HasExpired(*msap);
        const bool bChanged = UpdateMsapCache(std::move(*msap));
        if (bLeaves)
        {
            // A frame with a TTL of 0 has just been put in the list in place of the neighbour's
            // entry. This removes it, and the caller gets null.
            MibDeleteObjects();
            ChangeState(eRX_DELETE_INFO);
        }
        else if (bChanged)
        {
            // The new entry is at the back, so the 17th pushes out the front one. The address is
            // taken afterwards, because erasing shifts the elements.
            if (m_vecRemote.size() > uMAX_NEIGHBOURS)
            {
                m_vecRemote.erase(m_vecRemote.begin());
            }
            pNews = &m_vecRemote.back();
            ChangeState(eRX_UPDATE_INFO);
        }
    }
    ChangeState(eRX_WAIT_FOR_FRAME);
    return pNews;
}

// The ids of port and chassis decide which neighbour it is, the bytes of the whole frame whether
// it is news. News goes to the back, while a repeated frame renews the TTL and keeps its place, so
// the front entry has gone longest without a change.
bool CLldpRxState::UpdateMsapCache(CLldpMsap msap)
{
    const auto it = std::ranges::find_if(m_vecRemote, [&](const CLldpMsap& r) { return r.IsEqual(msap); });
    const bool bChanged = it == m_vecRemote.end() || it->m_vecLastRxFrame != msap.m_vecLastRxFrame;
    if (it != m_vecRemote.end())
    {
        if (bChanged)
        {
            m_vecRemote.erase(it);
        }
        else
        {
            it->m_uRxInfoTtl = msap.m_uRxInfoTtl;
        }
        LldpTrace(m_rLocal, eTRACE_DEBUG, "Update MSAP Cache (%s) - Changes (%d) Cache Size (%zu)",
                  bChanged ? "NULL" : msap.MsapIdToStr().CStr(), bChanged, m_vecRemote.size());
    }
    if (bChanged)
    {
        m_vecRemote.push_back(std::move(msap));
    }
    return bChanged;
}

// Sending

void CLldpTxState::ChangeState(ELldpTxState eState)
{
    LldpTrace(m_rLocal, eTRACE_DEBUG, "Changed state from %s to %s", ms_apszTX_STATES[m_eState],
              ms_apszTX_STATES[eState]);
    m_eState = eState;
}

void CLldpTxState::TxSmStart()
{
    m_uTxShutdownWhile = 0;
    m_uMedFastStart = uFAST_START_REPEAT_COUNT;
    ChangeState(TX_LLDP_INITIALIZE);
}

// Also arms the timers on leaving Initialize, when nothing has been sent yet, so the first frame
// is due one run later.
void CLldpTxState::TxInfoFrameUpdate()
{
    m_uTxTtr = uMSG_TX_INTERVAL_S;
    m_uTxDelayWhile = m_uMedFastStart != 0 ? uFAST_START_DELAY_S : uTX_DELAY_S;
    ChangeState(TX_IDLE);
}

// With sending on from the start, run 1 arms the timers, runs 2, 3 and 4 send the fast frames, and
// runs 34 and 64 follow at the normal interval.
bool CLldpTxState::TxSmRun(ELldpPortAdminStatus eAdmin)
{
    const bool bSends = eAdmin == eLLDP_ENABLED_RX_TX || eAdmin == eLLDP_ENABLED_TX_ONLY;
    if (m_eState == TX_LLDP_INITIALIZE)
    {
        if (bSends)
        {
            TxInfoFrameUpdate();
        }
        return false;
    }

    CountDown(m_uTxShutdownWhile, m_uTxTtr, m_uTxDelayWhile, m_uMedFastStart);
    if (m_eState == TX_SHUTDOWN_FRAME)
    {
        // The status is not looked at until the delay has run out, so even a brief switching off
        // ends in a new fast start.
        if (m_uTxShutdownWhile == 0)
        {
            TxSmStart();
        }
    }
    else if (!bSends)
    {
        m_uTxShutdownWhile = uREINIT_DELAY_S;
        ChangeState(TX_SHUTDOWN_FRAME);
    }
    else if (m_uTxDelayWhile == 0 && (m_uTxTtr == 0 || m_uMedFastStart != 0))
    {
        ChangeState(TX_INFO_FRAME);
        TxInfoFrameUpdate();
        return true;
    }
    return false;
}

} // namespace JxTech
