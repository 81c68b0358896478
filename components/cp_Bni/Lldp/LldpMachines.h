#pragma once

#include "Lldp/LldpRecords.h"

#include <span>

// The two machines of one interface. Each is run once a second, and answers what its owner has to do.
namespace JxTech
{

enum ELldpPortAdminStatus
{
    eLLDP_ENABLED_RX_TX,
    eLLDP_ENABLED_TX_ONLY,
    eLLDP_ENABLED_RX_ONLY,
    eLLDP_DISABLED
};

// Keeps the neighbours.
//
//     WaitPortOperational   the port is not enabled yet
//     Initialize            receiving is switched off
//     WaitForFrame          frames count
//
// A run only passes through the other states.
class CLldpRxState
{
public:
    static constexpr size_t uMAX_NEIGHBOURS = 16; // The oldest makes room: a flood cannot lock the switch out.

    explicit CLldpRxState(const CLldpPortProvision& rLocal) : m_rLocal(rLocal) {}

    void RxSmStart();
    // Also runs for each frame. Answers the neighbour when it is new or has changed, valid until the next call.
    const CLldpMsap* RxSmRun(ELldpPortAdminStatus eAdmin, bool bPortEnabled, std::span<const uint8_t> frame = {});

    const std::vector<CLldpMsap>& GetRemoteMsap() const { return m_vecRemote; }

private:
    enum ELldpRxState
    {
        eRX_LLDP_WAIT_PORT_OPERATIONAL,
        eRX_DELETE_AGED_INFO,
        eRX_LLDP_INITIALIZE,
        eRX_WAIT_FOR_FRAME,
        eRX_FRAME,
        eRX_DELETE_INFO,
        eRX_UPDATE_INFO
    };

    void ChangeState(ELldpRxState eState);
    void DeleteAgedInfo(ELldpRxState eThrough);
    void MibDeleteObjects();
    const CLldpMsap* RxProcessFrame(std::span<const uint8_t> frame);
    bool UpdateMsapCache(CLldpMsap msap); // Whether it is news.

    const CLldpPortProvision& m_rLocal;
    ELldpRxState m_eState = eRX_LLDP_WAIT_PORT_OPERATIONAL;
    std::vector<CLldpMsap> m_vecRemote;
};

// Tells when to send: three times at the start, then every half minute.
//
//     Initialize      sending is switched off
//     Idle            waits for the next frame
//     ShutdownFrame   has just been switched off, and stays so for a moment
class CLldpTxState
{
public:
    static constexpr uint16_t uMSG_TX_INTERVAL_S = 30;
    static constexpr uint16_t uMSG_TX_HOLD = 4;
    static constexpr uint16_t uTX_TTL_S = uMSG_TX_INTERVAL_S * uMSG_TX_HOLD;

    explicit CLldpTxState(const CLldpPortProvision& rLocal) : m_rLocal(rLocal) {}

    void TxSmStart();
    bool TxSmRun(ELldpPortAdminStatus eAdmin); // True: a frame is due.

private:
    enum ELldpTxState
    {
        TX_LLDP_INITIALIZE,
        TX_IDLE,
        TX_SHUTDOWN_FRAME,
        TX_INFO_FRAME
    };

    void ChangeState(ELldpTxState eState);
    void TxInfoFrameUpdate();

    const CLldpPortProvision& m_rLocal;
    ELldpTxState m_eState = TX_LLDP_INITIALIZE;
    // Seconds that are counted down.
    uint16_t m_uTxShutdownWhile = 0;
    uint16_t m_uTxDelayWhile = 0;
    uint16_t m_uTxTtr = 0;
    uint16_t m_uMedFastStart = 0;
};

} // namespace JxTech
