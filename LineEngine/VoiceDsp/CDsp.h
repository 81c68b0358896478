#pragma once

#include "Cap/CString.h"
#include "DimApi/DimRequests.h"
#include "Kernel/CSemaphore.h"
#include "VoiceDsp/CDspHostPort.h"

#include <vector>

namespace JxTech
{

// One voice DSP: its device, its start, and who may have its channels.
//
// The channels are handed out on one thread; any thread may set their limit.
class CDsp
{
public:
    static constexpr unsigned uMAX_DSPS = 10;
    static constexpr uint16_t uCHANNELS = 16;
    static constexpr unsigned uUSABLE_CHANNELS = 10;

    enum ERamTestResult
    {
        eRAM_TEST_RUNNING,
        eRAM_TEST_PASSED,
        eRAM_TEST_FAILED,
        eRAM_TEST_TIMED_OUT,
        eRAM_TEST_UNKNOWN
    };

    // The way of the DSP host interface to the host ports, which it opens by the DSP's index.
    static const DIM_HW_IF dim_c5510_hw_if;

    CDsp(unsigned uIndex, unsigned uGroup);
    ~CDsp(); // Leaves the DSP in reset.
    CDsp(const CDsp&) = delete;
    CDsp& operator=(const CDsp&) = delete;

    unsigned GetIndex() const { return m_uIndex; }
    unsigned GetGroup() const { return m_uGroup; }

    JxResult OpenDevice(const char* pszPath);
    bool IsOpen() const { return m_hostPort.IsAttached(); }
    void Reset();

    // The result is waited for. Without a start it is the former one.
    void StartRamTest();
    ERamTestResult GetRamTestResult();

    // The poll thread signals once when the DSP has booted.
    void LoadDim(const DIM_REQ_IF& rCommonRequests, const CSemaphore& rDone);

    // What the DSP has the power to run at once. Without bUseReserve its last three channels are left to others.
    void SetMaxEndPointCount(unsigned uCount) { m_uMaxEndPointCount = uCount; }
    bool ReserveChannel(bool bConference, bool bUseReserve);
    bool FreeChannel(bool bConference);

    // The numbers of its channels; an endpoint keeps one also while it is not reserved.
    bool AllocateChannel(unsigned& ruChannel);
    void DeallocateChannel(unsigned uChannel) { m_vecFreeChannels.push_back(uChannel); }

private:
    static void OnDownloadComplete(uint16_t uDsp, uint32_t uImageId, void* pThis);

    const unsigned m_uIndex;
    const unsigned m_uGroup;

    CString m_strPath;
    int m_nFd = -1;
    CDspHostPort m_hostPort;
    uint16_t m_uTimeSlotCount = 32;
    uint16_t m_uClockMultiplier = 10;

    ERamTestResult m_eRamTestResult = eRAM_TEST_UNKNOWN;
    std::atomic<const CSemaphore*> m_pDownloadDone = nullptr;

    std::atomic<unsigned> m_uMaxEndPointCount = 8;
    unsigned m_uReservedCount = 0;
    unsigned m_uConferenceCount = 0;
    std::vector<unsigned> m_vecFreeChannels; // The next one is the last.
};

} // namespace JxTech
