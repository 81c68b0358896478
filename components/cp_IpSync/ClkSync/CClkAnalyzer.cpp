/*
 * Compares the frame period of a remote stream of timestamps with that of a local one and adjusts
 * the local clock by the difference. UpdateData feeds both: a remote sample updates jitter and
 * precision, a local one may set off Correct. Averages run over windows of rising timestamps, and
 * STrack carries the time and intervals of closed windows along. Adjustment, averages and
 * precision are saved with the master's host and taken up again only for the same host. Initialize
 * comes first, as it sets path and host and clears the data.
 */
#include "ClkSync/CClkAnalyzer.h"

#include "Basic/JxAssert.h"
#include "Cap/ByteCursor.h"
#include "Config/ReplaceFile.h"
#include "platform/Root.h"

#include <algorithm>
#include <cerrno>
#include <cinttypes>
#include <unistd.h>

namespace JxTech
{

namespace
{

// Two neighbouring samples are 16384 frames apart, at 125 us a frame 2048000 us.
constexpr uint64_t uFRAMES_PER_SAMPLE = 16384;
constexpr uint32_t uPS_PER_US = 1000000;
constexpr uint32_t uUS_PER_MS = 1000;

// 1501 samples span 1500 intervals of 2.048 s, about 51 minutes.
constexpr uint32_t uSAMPLES_TO_CORRECT = 1501; // Of each stream.
constexpr uint32_t uMAX_LOCAL_JITTER_US = 100;
constexpr uint32_t uJITTER_WINDOW_SAMPLES = 150;
// Against the 1500 measured intervals that the next correction needs at least, 93 weigh about 6
// percent.
constexpr uint32_t uSEED_INTERVALS = 93; // The weight of a corrected period against the samples that follow.

constexpr uint32_t uBEST_PRECISION_PPB = 100;
// 2 ms in an interval of 2048 ms are 976562.5 parts in a billion, rounded up.
constexpr uint64_t uPPB_PER_JITTER_MS = 976563; // A millisecond at both ends of one interval.
// 1 ps in 125000000 ps is 8 parts in a billion.
constexpr uint64_t uPPB_PER_PS = 8;             // Of a frame of 125 us.

constexpr uint32_t uFILE_VERSION = 3;
// The version takes four bytes, so a shorter file cannot hold anything besides it.
constexpr size_t uMIN_FILE_SIZE = 5;
constexpr size_t uMAX_FILE_SIZE = 65536;

// x * m / d. Only the share of the lower half of x is rounded, so it may be one too little.
uint64_t MulDiv(uint64_t uX, uint32_t uM, uint64_t uD)
{
    // A long division by 16 bits at a time: d has at most 48.
    uint64_t uRest = (uX >> 32) * uM;
    uint64_t uHigh = uRest / uD;
    for (int i = 0; i < 2; ++i)
    {
        // The remainder is below d and so has at most 48 bits, which leaves room for the shift by
        // 16. Two rounds make up for the 32 bits by which the upper half was moved down.
        uRest = uRest % uD << 16;
        uHigh = (uHigh << 16) + uRest / uD;
    }
    const uint64_t uLow = (uX & UINT32_MAX) * uM;
    // Adds one when the remainder is at least half of d: with d = 16384, a remainder of 8192
    // rounds up.
    return uHigh + uLow / uD + (uLow % uD >= uD / 2);
}

uint32_t Magnitude(int32_t n)
{
    // Widened first, because the lowest int32_t has no positive counterpart in 32 bits.
    return static_cast<uint32_t>(std::abs(int64_t{n}));
}

CString ToText(std::span<const uint8_t> bytes)
{
    // The bytes carry no terminator, so the string adds one. Text ends at the first zero byte, if
    // there is one.
    return CString(std::string(bytes.begin(), bytes.end()).c_str());
}

} // namespace

// A stream

void CClkAnalyzer::STrack::Add(uint64_t uTimestampUs, uint32_t uSequence)
{
    // Time that runs backwards cannot be measured across, so the old window is closed and this
    // sample opens a new one. The average keeps its value until a second sample arrives.
    if (m_uSamples == 0 || uTimestampUs < m_uLastUs)
    {
        CloseWindow();
        m_uSamples = 1;
        m_uFirstUs = uTimestampUs;
    }
    else
    {
        // Lost samples count as if they had come: after 3 samples ending with number 12, number 14
        // gives 2 steps, 5 samples and 4 intervals, and the average stays right.
        const uint32_t uSteps = uSequence - m_uLastSequence;
        const uint64_t uIntervals = uint64_t{m_uAccumulatedIntervals} + (m_uSamples - 1) + uSteps;
        m_uSamples += uSteps;
        // One interval of 2048000 us gives 2048000 * 1000000 / 16384 = 125000000 ps for a frame.
        m_uAveragePs =
            MulDiv(m_uAccumulatedUs + uTimestampUs - m_uFirstUs, uPS_PER_US, uIntervals * uFRAMES_PER_SAMPLE);
    }
    m_uLastUs = uTimestampUs;
    m_uLastSequence = uSequence;
}

void CClkAnalyzer::STrack::CloseWindow()
{
    // An empty window must be skipped, or the count would go below zero. Five samples add four
    // intervals, and the pause until the next window is not counted.
    if (m_uSamples != 0)
    {
        m_uAccumulatedUs += m_uLastUs - m_uFirstUs;
        m_uAccumulatedIntervals += std::exchange(m_uSamples, 0) - 1;
    }
}

// Measuring

void CClkAnalyzer::Initialize(const CString& rstrSavedDataPath, const CString& rstrMasterHost)
{
    m_strSavedDataPath = rstrSavedDataPath;
    m_strMasterHost = rstrMasterHost;
    m_stData = {};
    // May adjust the clock and notify at once, if the file holds an adjustment for this host.
    Load();
}

void CClkAnalyzer::UpdateData(bool bRemote, uint64_t uTimestampUs, uint32_t uSequence)
{
    STrack& rstTrack = bRemote ? m_stData.m_stRemote : m_stData.m_stLocal;
    const char* const pszLabel = bRemote ? "Remote" : "Local";
    // Duplicates are dropped too. A stream whose numbers begin again from a lower one needs
    // ClearSequenceNumbers first, which empties the window and so skips this check.
    if (rstTrack.m_uSamples != 0 && uSequence <= rstTrack.m_uLastSequence)
    {
        ClkSyncTrace(eTRACE_DEBUG, "%s Sync packet with sequence number %u came in late and is dropped.", pszLabel,
                     uSequence);
        return;
    }
    const bool bAfterLoss = rstTrack.m_uSamples != 0 && uSequence != rstTrack.m_uLastSequence + 1;
    if (bAfterLoss)
    {
        ClkSyncTrace(eTRACE_DEBUG, "%s Sync packets with sequence# %u to %u have been lost.", pszLabel,
                     rstTrack.m_uLastSequence + 1, uSequence - 1);
    }

    // Kept before Add overwrites it, for the length of the newest interval.
    const uint64_t uPreviousUs = rstTrack.m_uLastUs;
    rstTrack.Add(uTimestampUs, uSequence);
    ClkSyncTrace(eTRACE_DEBUG,
                 "%s timestamp with sequence #%u and ts: %" PRIu64 " us. Average frame sync period: %" PRIu64
                 " ps. (T=%u, C=%u, P=%u)",
                 pszLabel, uSequence, uTimestampUs, rstTrack.m_uAveragePs, rstTrack.GetTotal(), rstTrack.m_uSamples,
                 rstTrack.m_uAccumulatedIntervals);
    // Jitter compares the newest interval with earlier ones, so it takes three samples.
    if (rstTrack.m_uSamples < 3)
    {
        return;
    }

    // The mean of the intervals before the newest. Samples at 0, 2048000 and 4096300 us give
    // 2048000 as usual and 300 as jitter. After a loss the divisor counts the missing samples as
    // well, so the figure is no use then: JudgeRemote rejects it, and for the local stream it
    // exceeds the limit for a correction.
    const uint64_t uUsualUs = (uPreviousUs - rstTrack.m_uFirstUs) / (rstTrack.m_uSamples - 2);
    const uint32_t uJitterUs = Magnitude(static_cast<int32_t>(uTimestampUs - uPreviousUs - uUsualUs));
    if (bRemote)
    {
        JudgeRemote(uJitterUs, bAfterLoss);
    }
    else if (IsReadyToCorrect(uJitterUs))
    {
        Correct();
    }
}

void CClkAnalyzer::ClearSequenceNumbers()
{
    // The sums stay, so measuring goes on with what was gathered, while the next sample of each
    // stream may have any number.
    m_stData.m_stRemote.CloseWindow();
    m_stData.m_stLocal.CloseWindow();
}

void CClkAnalyzer::JudgeRemote(uint32_t uJitterUs, bool bAfterLoss)
{
    SData& rst = m_stData;
    const uint32_t uTotal = rst.m_stRemote.GetTotal();
    // The same jitter weighs less the longer the measurement: 2 ms over 1501 samples give 2 *
    // 976563 / 1500 = 1302 ppb. Too few samples count as the worst precision.
    rst.m_uRemotePrecisionPpb = uTotal < uSAMPLES_TO_CORRECT
                                    ? uWORST_PRECISION_PPB
                                    : std::clamp<uint64_t>(rst.m_uJitterMs * uPPB_PER_JITTER_MS / (uTotal - 1),
                                                           uBEST_PRECISION_PPB, uWORST_PRECISION_PPB);
    if (!bAfterLoss)
    {
        // Follows the calculation above, so a jitter that is published now counts from the next
        // remote sample on.
        UpdateJitter(uJitterUs);
    }
    ClkSyncTrace(eTRACE_DEBUG,
                 "Current precision: %u ppb, Last adjustment precision: %u ppb, Current jitter max: %u ms. "
                 "(CRP=%u, CMP=%u, NJC=%u, NJV=%u us, LPJ=%u us [%s])",
                 GetPrecision(), rst.m_uAdjustmentPrecisionPpb, rst.m_uJitterMs, rst.m_uRemotePrecisionPpb,
                 rst.m_uCorrectionPrecisionPpb, rst.m_uWindowSamples, rst.m_uWindowJitterUs, uJitterUs,
                 bAfterLoss ? "REJECTED" : "ACCEPTED");
}

void CClkAnalyzer::UpdateJitter(uint32_t uJitterUs)
{
    SData& rst = m_stData;
    // The sample after a full window publishes its maximum and opens the next window, in which it
    // is the first.
    if (rst.m_uWindowSamples == uJITTER_WINDOW_SAMPLES)
    {
        // Rounded up to whole milliseconds, 2300 us becoming 3 ms, and at least 1, so that the
        // precision never rests on a jitter of zero.
        rst.m_uJitterMs = std::clamp((rst.m_uWindowJitterUs + uUS_PER_MS - 1) / uUS_PER_MS, 1u, uWORST_JITTER_MS);
        rst.m_uWindowSamples = rst.m_uWindowJitterUs = 0;
    }
    ++rst.m_uWindowSamples;
    rst.m_uWindowJitterUs = std::max(rst.m_uWindowJitterUs, uJitterUs);
}

uint32_t CClkAnalyzer::GetPrecision() const
{
    // The worse of the two figures, with the one from the corrections capped.
    return m_stData.m_uAdjustmentPrecisionPpb >= m_stData.m_uCorrectionPrecisionPpb
               ? m_stData.m_uAdjustmentPrecisionPpb
               : std::min(m_stData.m_uCorrectionPrecisionPpb, uWORST_PRECISION_PPB);
}

// Correcting

// A correction never rests on a worse measurement than the one before it.
bool CClkAnalyzer::IsReadyToCorrect(uint32_t uLocalJitterUs) const
{
    // The local count is that of the open window alone, because after a correction the sums hold a
    // calculated seed and not measurements. The remote clock is not changed by a correction, so
    // its total counts.
    return m_stData.m_stLocal.m_uSamples >= uSAMPLES_TO_CORRECT &&
           m_stData.m_stRemote.GetTotal() >= uSAMPLES_TO_CORRECT && uLocalJitterUs < uMAX_LOCAL_JITTER_US &&
           m_stData.m_uRemotePrecisionPpb <= m_stData.m_uAdjustmentPrecisionPpb;
}

void CClkAnalyzer::Correct()
{
    SData& rst = m_stData;
    STrack& rstLocal = rst.m_stLocal;
    // Positive when the remote period is the longer one, in which case the local period has to
    // grow.
    const auto nDeltaPs = static_cast<int32_t>(rst.m_stRemote.m_uAveragePs - rstLocal.m_uAveragePs);
    ClkSyncTrace(eTRACE_DEBUG,
                 "Current adjustment: %d ps, remote frame sync period: %" PRIu64
                 " ps, local frame sync period: %" PRIu64 " ps, delta: %d ps",
                 rst.m_nAdjustmentPs, rst.m_stRemote.m_uAveragePs, rstLocal.m_uAveragePs, nDeltaPs);

    // The sum is checked, not the step, and before anything is changed.
    if (const int64_t nWantedPs = std::abs(int64_t{rst.m_nAdjustmentPs} + nDeltaPs); nWantedPs > nMAX_ADJUSTMENT_PS)
    {
        ClkSyncTrace(eTRACE_ERROR,
                     "An error occured, attempting to adjust the clock by %" PRId64
                     " ps while the maximum supported by the chip is %d ps",
                     nWantedPs, nMAX_ADJUSTMENT_PS);
        // A measurement that leads beyond the limit is discarded. The next attempt has to wait for
        // 1501 new remote samples.
        rst.m_stRemote = {};
        return;
    }

    rst.m_uAdjustmentPrecisionPpb = rst.m_uRemotePrecisionPpb;
    if (nDeltaPs != 0)
    {
        // The local samples were those of another clock.
        rstLocal.m_uSamples = 0;
        // The window is emptied without CloseWindow, which would add the old clock's samples to
        // the sums set here.
        rstLocal.m_uAccumulatedIntervals = uSEED_INTERVALS;
        // The local average plus the difference is the remote period. At 125000000 ps the seed is
        // 93 * 2048000 = 190464000 us.
        rstLocal.m_uAccumulatedUs =
            MulDiv((rstLocal.m_uAveragePs + nDeltaPs) * uFRAMES_PER_SAMPLE, uSEED_INTERVALS, uPS_PER_US);
        rst.m_nAdjustmentPs += nDeltaPs;
        ApplyAdjustment();
        ClkSyncTrace(eTRACE_DEBUG, "New adjustment applied: %d ps.", rst.m_nAdjustmentPs);
    }
    else if (rstLocal.m_uSamples <= rst.m_uCheckThreshold)
    {
        return; // A clock that stays right comes here every 2 seconds: the flash would not bear a file each time.
    }
    // Also reached with a difference of 0 when the last record is long enough ago, so that a
    // steady clock improves its figure and refreshes its file.
    RecordCorrection(Magnitude(nDeltaPs));
    Save();
}

void CClkAnalyzer::RecordCorrection(uint32_t uMagnitudePs)
{
    SData& rst = m_stData;
    // Worked out before the new value is stored, or the oldest would drop out too early. With 12
    // ps now and 30 and 5 before, the result is 8 * 30 = 240 ppb, and 12 and 30 are kept.
    rst.m_uCorrectionPrecisionPpb = uPPB_PER_PS * std::max(uMagnitudePs, std::ranges::max(rst.m_auCorrectionsPs));
    rst.m_auCorrectionsPs = {uMagnitudePs, rst.m_auCorrectionsPs.front()};
    rst.m_uCheckThreshold = rst.m_stLocal.m_uSamples + uSAMPLES_BETWEEN_CHECKS;
}

void CClkAnalyzer::ApplyAdjustment()
{
    // Takes the whole adjustment and not the latest step, which is why Load can use it as well.
    m_rIOCtrl.AdjustClock(m_stData.m_nAdjustmentPs);
    m_rMgr.OnClockDriftDetected(m_stData.m_nAdjustmentPs);
}

// The saved data

bool CClkAnalyzer::ResetAllSyncData()
{
    m_stData = {};
    return DeleteSavedData(m_strSavedDataPath);
}

bool CClkAnalyzer::DeleteSavedData(const CString& rstrPath)
{
    // No path and no file are successes: what counts is that no saved data remain.
    return rstrPath.IsEmpty() || unlink(RootedPath(rstrPath).c_str()) == 0 || errno == ENOENT;
}

void CClkAnalyzer::Save() const
{
    if (m_strSavedDataPath.IsEmpty())
    {
        return;
    }
    CBlob blob;
    CByteWriter writer(blob);
    // ReadSavedData takes the fields in this same order. A change of the layout needs a new
    // version number, or old files would be misread.
    writer.Write(uFILE_VERSION);
    writer.Write(uint32_t{true}); // Precision and jitter follow the host.
    writer.Write(static_cast<uint32_t>(m_stData.m_nAdjustmentPs));
    for (const STrack& rstTrack : {m_stData.m_stRemote, m_stData.m_stLocal})
    {
        writer.Write(rstTrack.m_uAveragePs);
        writer.Write(rstTrack.m_uAccumulatedUs);
        // The open window is not written, so after a restart the sums hold what was closed or
        // seeded before.
        writer.Write(rstTrack.m_uAccumulatedIntervals);
    }
    writer.WriteBlob<uint32_t>(CBlob(m_strMasterHost.CStr(), m_strMasterHost.GetSize()));
    writer.Write(m_stData.m_uAdjustmentPrecisionPpb);
    writer.Write(m_stData.m_uJitterMs);

    const JxResult res = ReplaceFile(m_strSavedDataPath, std::string(blob.Span().begin(), blob.Span().end()));
    JX_ASSERT(JxSucceeded(res));
}

void CClkAnalyzer::Load()
{
    std::string strFile;
    if (!ReadWholeFile(m_strSavedDataPath, strFile, uMAX_FILE_SIZE) || strFile.size() < uMIN_FILE_SIZE)
    {
        ClkSyncTrace(eTRACE_DEBUG, "File %s not found, there is no saved data from a previous session",
                     m_strSavedDataPath.CStr());
        return;
    }
    CString strHost;
    if (!ReadSavedData(CBlob(strFile.data(), static_cast<unsigned>(strFile.size())).Span(), strHost) ||
        !IsSavedHost(strHost))
    {
        // Reading may have filled part of the data before it failed, so memory is cleared along
        // with the file.
        ResetAllSyncData();
        return;
    }
    if (m_stData.m_nAdjustmentPs == 0)
    {
        ClkSyncTrace(eTRACE_DEBUG, "Saved master host and configured one are identical. "
                                   "No adjustment had been made in the previous session.");
        return;
    }
    ClkSyncTrace(eTRACE_DEBUG,
                 "Saved master host and configured one are identical. Applying previous session adjustment: %d ps.",
                 m_stData.m_nAdjustmentPs);
    ApplyAdjustment();
}

bool CClkAnalyzer::ReadSavedData(std::span<const uint8_t> file, CString& rstrHost)
{
    // Files that tell neither are trusted a little more than no file.
    m_stData.m_uAdjustmentPrecisionPpb = uWORST_PRECISION_PPB - 1;
    m_stData.m_uJitterMs = uWORST_JITTER_MS - 1;

    CByteReader reader(file);
    const auto uVersion = reader.Read<uint32_t>();
    if (uVersion == 1 || uVersion == 2)
    {
        m_stData.m_nAdjustmentPs = static_cast<int32_t>(reader.Read<uint32_t>());
        // The measurements are skipped, so such a file brings the adjustment alone and both
        // streams begin empty.
        reader.ReadBytes(uVersion == 1 ? 88 : 80); // Measurements in a form that is gone.
        rstrHost = ToText(reader.GetRest());
    }
    else if (uVersion == uFILE_VERSION)
    {
        const bool bExtended = reader.Read<uint32_t>() != 0;
        m_stData.m_nAdjustmentPs = static_cast<int32_t>(reader.Read<uint32_t>());
        // Pointers, because a braced list of the tracks themselves would hold copies and the
        // values read would be lost.
        for (STrack* const pstTrack : {&m_stData.m_stRemote, &m_stData.m_stLocal})
        {
            reader.ReadInto(pstTrack->m_uAveragePs, pstTrack->m_uAccumulatedUs, pstTrack->m_uAccumulatedIntervals);
        }
        rstrHost = ToText(reader.ReadBytes(reader.Read<uint32_t>()));
        if (bExtended)
        {
            reader.ReadInto(m_stData.m_uAdjustmentPrecisionPpb, m_stData.m_uJitterMs);
        }
    }
    else
    {
        ClkSyncTrace(eTRACE_DEBUG, "File version %d is not supported, dropping saved synchronization data", uVersion);
        return false;
    }

    // Asked once after the last read, so nothing read above may be used before. The limit is
    // checked here because Load applies the adjustment without the check that Correct makes.
    if (reader.HasFailed() || Magnitude(m_stData.m_nAdjustmentPs) > nMAX_ADJUSTMENT_PS)
    {
        ClkSyncTrace(eTRACE_ERROR, "File %s is damaged, dropping saved synchronization data",
                     m_strSavedDataPath.CStr());
        return false;
    }
    return true;
}

bool CClkAnalyzer::IsSavedHost(const CString& rstrHost) const
{
    // Refused even if the configured host is empty too, as nothing tells whose clock was measured.
    if (rstrHost.IsEmpty())
    {
        ClkSyncTrace(eTRACE_DEBUG, "Saved master host is invalid, dropping saved synchronization data");
        return false;
    }
    // The adjustment holds for one master's clock. The texts are compared, so the same master
    // under another name starts afresh.
    if (rstrHost != m_strMasterHost)
    {
        ClkSyncTrace(eTRACE_DEBUG, "Saved master host is %s and new one is %s, dropping saved synchronization data",
                     rstrHost.CStr(), m_strMasterHost.CStr());
        return false;
    }
    return true;
}

} // namespace JxTech
