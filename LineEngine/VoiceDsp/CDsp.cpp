/*
 * Brings up one voice DSP through its device and host port, and keeps count of who may use its
 * channels. OpenDevice comes first: it maps the registers, reads the figures that LoadDim later
 * passes on, and resets the DSP. The image download reaches the memory through dim_c5510_hw_if,
 * which finds the host port by DSP index in a table that the constructor fills and the destructor
 * clears. Reservations and channel numbers are separate: the former are counters held against a
 * limit, the latter a stack of free numbers.
 */
#include "VoiceDsp/CDsp.h"

#include "Basic/JxAssert.h"
#include "Cap/ByteCursor.h"
#include "DcmCore/CDriverParser.h"
#include "Kernel/CTimer.h"
#include "NlmCore/VornDiagnosticTrace.h"

#include <fcntl.h>
#include <unistd.h>

#include <charconv>

namespace JxTech
{

namespace
{

constexpr unsigned long uREQUEST_REGISTER_OFFSET = 7;
constexpr unsigned long uREQUEST_READ_OFFSET = 8;

// The driver wants them with their NUL.
constexpr char szRESET[] = "reset";
constexpr char szHOLD_IN_RESET[] = "reset=on";

constexpr uint32_t uWORD_RUN = 0xF000; // A write lets the DSP run.
constexpr uint32_t uWORD_RAM_TEST = 0xEEE0;
// The host writes this before the start, so finding it later means that the test has not reported
// yet.
constexpr uint16_t uRAM_TEST_RUNNING = 0x1234;
constexpr uint16_t uRAM_TEST_PASSED = 0xC0C0;
constexpr uint16_t uRAM_TEST_FAILED = 0x0BAD;
constexpr uint64_t uRAM_TEST_POLL_MS = 100;
constexpr uint64_t uRAM_TEST_LIMIT_MS = 5000;

// Sections of {a spare word, byte offset, length in words, the words}, and a last word. This board's DSPs need none.
constexpr uint8_t auRAM_TEST_PROGRAM[] = {0, 0};

constexpr unsigned uRESERVE_CHANNELS = 3;
constexpr unsigned uMAX_CONFERENCES = 2;

// Pointers into living CDsp objects, null where an index has none; hw_open then hands out a null
// handle.
std::array<CDspHostPort*, CDsp::uMAX_DSPS> g_apHostPorts;

CDspHostPort& Port(void* pHandle)
{
    return *static_cast<CDspHostPort*>(pHandle);
}

// Without a value for the key, or with text that does not begin with a number, ruValue keeps its
// default.
void ReadNumber(CDriverParser& rParser, const char* pszKey, uint16_t& ruValue)
{
    if (CString strValue; rParser.GetScalarValue(pszKey, strValue, true))
    {
        std::from_chars(strValue.CStr(), strValue.CStr() + strValue.GetSize(), ruValue);
    }
}

} // namespace

// The handle that hw_open gives out is the CDspHostPort itself, which the other calls cast back.
const DIM_HW_IF CDsp::dim_c5510_hw_if = {
    .hw_open = [](uint16_t uDsp) -> void* { return uDsp < uMAX_DSPS ? g_apHostPorts[uDsp] : nullptr; },
    .hw_copy_dsp2mic =
        [](void* pHandle, void* pTo, uint32_t uOffset, uint32_t uCount, bool bWords) {
            Port(pHandle).Read(uOffset, {static_cast<uint8_t*>(pTo), uCount}, bWords);
        },
    .hw_copy_mic2dsp =
        [](void* pHandle, uint32_t uOffset, const void* pFrom, uint32_t uCount, bool bWords) {
            Port(pHandle).Write(uOffset, {static_cast<const uint8_t*>(pFrom), uCount}, bWords);
        },
    .hw_reset = [](void*) {}, // That is done through the device.
    .hw_door_bell = [](void*) {},
    .hw_release = [](void* pHandle) { Port(pHandle).WriteWord(uWORD_RUN, 0); },
    .hw_boot_params = [](void*, DIM_BOOT_PARAMS& rstParams) -> uint32_t {
        if (rstParams.kind != 1)
        {
            return 0;
        }
        rstParams.words = {1, 1, 1, 1, 3, 6, 0, 0, 1, 1, 1, 1, 1, 4, 1, 1562};
        return rstParams.words.size();
    },
};

CDsp::CDsp(unsigned uIndex, unsigned uGroup) : m_uIndex(uIndex), m_uGroup(uGroup)
{
    // at() throws for an index of uMAX_DSPS or more, so the destructor can use the index
    // unchecked.
    g_apHostPorts.at(m_uIndex) = &m_hostPort;
    // Pushed from 15 down to 0, so that channel 0 lies at the back and is handed out first.
    for (unsigned uChannel = uCHANNELS; uChannel-- > 0;)
    {
        m_vecFreeChannels.push_back(uChannel);
    }
}

CDsp::~CDsp()
{
    g_apHostPorts[m_uIndex] = nullptr;
    if (m_nFd >= 0)
    {
        WriteDevice(m_nFd, szHOLD_IN_RESET, sizeof szHOLD_IN_RESET);
        close(m_nFd);
    }
}

// May be called again: the former descriptor is closed first, and a failure leaves the object as
// if it had never been opened.
JxResult CDsp::OpenDevice(const char* pszPath)
{
    if (m_nFd >= 0)
    {
        close(m_nFd);
    }
    m_strPath = pszPath;
    m_nFd = JxTech::OpenDevice(pszPath, O_RDWR | O_SYNC);
    std::unique_ptr<IDspRegisters> pRegisters = m_nFd >= 0 ? MapDspRegisters(m_nFd) : nullptr;
    if (pRegisters == nullptr)
    {
        VornDiagnosticTrace(ePACKAGE_LINE_ENGINE, eTRACE_ERROR, "Error opening DSP device %s (errno %d - %s)", pszPath,
                            errno, strerror(errno));
        if (m_nFd >= 0)
        {
            // The member must become -1 here, or the destructor would close the same descriptor
            // again.
            close(std::exchange(m_nFd, -1));
        }
        // Drops the registers of an earlier device too, which makes IsOpen false.
        m_hostPort.Attach(nullptr, 0, 0);
        return resFE_NOT_PERMITTED;
    }

    CDriverParser parser(m_nFd);
    ReadNumber(parser, "timeslot_count", m_uTimeSlotCount);
    ReadNumber(parser, "pll_mult_factor", m_uClockMultiplier);

    const int nBase = ControlDevice(m_nFd, uREQUEST_REGISTER_OFFSET);
    if (nBase < 0)
    {
        VornDiagnosticTrace(ePACKAGE_LINE_ENGINE, eTRACE_ERROR, "%s: Error reading MMAP offset (errno %d - %s)\n",
                            pszPath, errno, strerror(errno));
    }
    // A failed request gives a negative number, which would become a huge size_t; both offsets are
    // therefore raised to 0.
    m_hostPort.Attach(std::move(pRegisters), std::max(nBase, 0),
                      std::max(ControlDevice(m_nFd, uREQUEST_READ_OFFSET), 0));
    Reset();
    return resS_OK;
}

void CDsp::Reset()
{
    WriteDevice(m_nFd, szRESET, sizeof szRESET);
}

void CDsp::StartRamTest()
{
    CByteReader program(auRAM_TEST_PROGRAM);
    // The closing word is only 2 bytes, less than the 4 asked for here, so it ends the loop. The
    // present table holds nothing else, and the body never runs.
    while (program.GetRemaining() >= 2 * sizeof(uint16_t))
    {
        program.Read<uint16_t>();
        // Read in a statement of its own, because the order in which arguments of one call are
        // evaluated is not fixed.
        const uint32_t uOffset = program.Read<uint32_t>();
        m_hostPort.Write(uOffset, program.ReadBytes(program.Read<uint32_t>() * sizeof(uint16_t)), false);
    }
    // The mark goes in before the DSP is let run; written afterwards it could wipe out a verdict
    // already given.
    m_hostPort.WriteWord(uWORD_RAM_TEST, uRAM_TEST_RUNNING);
    m_hostPort.WriteWord(uWORD_RUN, 0);
    m_eRamTestResult = eRAM_TEST_RUNNING;
    VornDiagnosticTrace(ePACKAGE_LINE_ENGINE, eTRACE_INFO, "%s: Executing DSP RAM test...", m_strPath.CStr());
}

// Blocks the caller for at most 50 waits of 100 ms. A result once settled is returned at once,
// until StartRamTest sets the state back to running.
CDsp::ERamTestResult CDsp::GetRamTestResult()
{
    if (m_eRamTestResult != eRAM_TEST_RUNNING)
    {
        return m_eRamTestResult;
    }
    uint16_t uWord = m_hostPort.ReadWord(uWORD_RAM_TEST);
    for (uint64_t uMs = 0; uWord == uRAM_TEST_RUNNING && uMs < uRAM_TEST_LIMIT_MS; uMs += uRAM_TEST_POLL_MS)
    {
        CTimer::ms_semWait.Wait(uRAM_TEST_POLL_MS);
        uWord = m_hostPort.ReadWord(uWORD_RAM_TEST);
    }
    // The running mark still standing after the last wait is a time-out; a word that is none of
    // the three known ones is an unknown error.
    m_eRamTestResult = uWord == uRAM_TEST_PASSED    ? eRAM_TEST_PASSED
                       : uWord == uRAM_TEST_FAILED  ? eRAM_TEST_FAILED
                       : uWord == uRAM_TEST_RUNNING ? eRAM_TEST_TIMED_OUT
                                                    : eRAM_TEST_UNKNOWN;

    // Indexed by ERamTestResult, so the order must follow the enum. The first entry is not
    // reached, since the running state has just been replaced.
    constexpr const char* apszOUTCOMES[] = {"", "passed", "failed", "failed (timed out)", "unknown error"};
    VornDiagnosticTrace(ePACKAGE_LINE_ENGINE, eTRACE_INFO, "%s: DSP RAM test %s", m_strPath.CStr(),
                        apszOUTCOMES[m_eRamTestResult]);
    return m_eRamTestResult;
}

// Only the address of rDone is kept, so the semaphore has to live until the completion has
// signalled it.
void CDsp::LoadDim(const DIM_REQ_IF& rCommonRequests, const CSemaphore& rDone)
{
    DIM_HW_CONFIG config{m_uClockMultiplier, m_uTimeSlotCount};
    config[3] = 5000;
    config[7] = config[8] = config[15] = config[17] = 1;
    config[16] = 16;
    config[25] = 1000;
    config[26] = 200;

    // Stored before the request, because the completion comes on the poll thread and could
    // otherwise find no semaphore.
    m_pDownloadDone = &rDone;
    VornDiagnosticTrace(ePACKAGE_LINE_ENGINE, eTRACE_DEBUG, "%s: DSP %d download image", m_strPath.CStr(), m_uIndex);
    rCommonRequests.dim_download_dsp_image(static_cast<uint16_t>(m_uIndex), 0, uCHANNELS, config, this,
                                           OnDownloadComplete);
}

void CDsp::OnDownloadComplete(uint16_t uDsp, uint32_t uImageId, void* pThis)
{
    CDsp& rThis = *static_cast<CDsp*>(pThis);
    VornDiagnosticTrace(ePACKAGE_LINE_ENGINE, eTRACE_DEBUG, "%s: DSP image download complete (DSP %d)",
                        rThis.m_strPath.CStr(), uDsp);
    // The exchange takes the pointer out in one step, so a second completion finds null and
    // signals nothing.
    if (const CSemaphore* pDone = rThis.m_pDownloadDone.exchange(nullptr))
    {
        pDone->Signal();
    }
}

bool CDsp::ReserveChannel(bool bConference, bool bUseReserve)
{
    // With a limit of 8, an ordinary caller is refused once 5 channels are reserved, as 5 + 3
    // reaches 8; with bUseReserve all 8 can be had. Adding to the count, not subtracting from the
    // limit, keeps a limit below 3 from wrapping around.
    if (m_uReservedCount + (bUseReserve ? 0 : uRESERVE_CHANNELS) >= m_uMaxEndPointCount ||
        (bConference && m_uConferenceCount >= uMAX_CONFERENCES))
    {
        return false;
    }
    ++m_uReservedCount;
    m_uConferenceCount += bConference;
    return true;
}

// bConference has to be what ReserveChannel was given, or the two counters no longer fit each
// other.
bool CDsp::FreeChannel(bool bConference)
{
    if (m_uReservedCount == 0)
    {
        return false;
    }
    --m_uReservedCount;
    m_uConferenceCount -= bConference;
    return true;
}

// On failure ruChannel stays as it was. A number given back goes on top of the stack and is the
// next one handed out.
bool CDsp::AllocateChannel(unsigned& ruChannel)
{
    if (m_vecFreeChannels.empty())
    {
        return false;
    }
    ruChannel = m_vecFreeChannels.back();
    m_vecFreeChannels.pop_back();
    return true;
}

} // namespace JxTech
