#pragma once

#include "IsdnBase/CIsdnInterfaceInfo.h"
#include "IsdnBase/IIsdnInterfaceEvent.h"
#include "IsdnL1/CLapdInterface.h"

#include <array>
#include <bitset>
#include <map>
#include <optional>

namespace JxTech
{

// What a terminal knows of its TEI.
class CLapdTeMgmtEntity
{
public:
    std::optional<int> m_nTei;
    std::optional<uint16_t> m_uRi; // Of the request that awaits its answer.
    int m_nRetries = 0;
};

// A check of one TEI, or of all: the question is asked twice.
class CLapdNtMgmtCheckTei
{
public:
    size_t m_uRequest = 0;
    std::array<std::array<uint8_t, 2>, nGROUP_TEI + 1> m_aauResponses{}; // By TEI and request; counted up to 2.
};

// What the network knows of the TEIs on its bus.
class CLapdNtMgmtEntity
{
public:
    static constexpr int nFIRST_AUTOMATIC_TEI = 64;

    bool m_bRunning = false;
    int m_nNextTei = nFIRST_AUTOMATIC_TEI;
    std::bitset<nGROUP_TEI + 1> m_assignedTeis;
    std::map<int, CLapdNtMgmtCheckTei> m_mapChecks;
};

// The D channel of one line, with all that layers 1 and 2 keep about it.
class CIsdnDevice
{
public:
    enum ELineState
    {
        eDEACTIVATED,
        eACTIVATION_REQUESTED,
        eACTIVATED
    };

    // Takes the descriptor over. pEvents may be null.
    CIsdnDevice(int nFd, const CIsdnInterfaceInfo& rInfo, IIsdnInterfaceEvent* pEvents);
    ~CIsdnDevice() { Close(); }
    CIsdnDevice(const CIsdnDevice&) = delete;
    CIsdnDevice& operator=(const CIsdnDevice&) = delete;

    int GetDescriptor() const { return m_nFd; } // -1 once it is closed.
    void Close();

    int GetIfNum() const { return m_info.m_nIfNum; }
    bool HasOutput() const { return !m_dequeWrite.empty(); }

    // The only one, but on the network side of a bus: there it is the broadcast link, and each terminal gets another.
    CLapdInterface& GetFirstLink() { return m_dequeLinks.front(); }
    CLapdInterface* FindLink(int nTei);

    const CIsdnInterfaceInfo m_info;
    IIsdnInterfaceEvent* const m_pEvents;
    ELineState m_eLineState = eDEACTIVATED;
    std::deque<CLapdDlc> m_dequeWrite;       // What the device has not taken yet.
    std::deque<CLapdInterface> m_dequeLinks; // None is ever removed.
    CLapdTeMgmtEntity m_teEntity;
    CLapdNtMgmtEntity m_ntEntity;

private:
    int m_nFd;
};

} // namespace JxTech
