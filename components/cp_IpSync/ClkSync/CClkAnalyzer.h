#pragma once

#include "ClkSync/ClkSyncInterfaces.h"

namespace JxTech
{

// Measures the frame period of the master and that of the unit, and corrects the unit's clock by their difference.
//
// Each of the two streams of timestamps has a sample every 16384 frames. What was measured is saved, and taken up again
// when the master is the same.
class CClkAnalyzer
{
public:
    static constexpr int32_t nMAX_ADJUSTMENT_PS = 81380; // What the chip can do.
    static constexpr uint32_t uWORST_PRECISION_PPB = 40000;
    static constexpr uint32_t uWORST_JITTER_MS = 1000;

    CClkAnalyzer(IClkSyncIOCtrl& rIOCtrl, IClkSyncMgr& rMgr) : m_rIOCtrl(rIOCtrl), m_rMgr(rMgr) {}
    ~CClkAnalyzer() { Save(); }
    CClkAnalyzer(const CClkAnalyzer&) = delete;
    CClkAnalyzer& operator=(const CClkAnalyzer&) = delete;

    void Initialize(const CString& rstrSavedDataPath, const CString& rstrMasterHost);

    void UpdateData(bool bRemote, uint64_t uTimestampUs, uint32_t uSequence);
    void ClearSequenceNumbers(); // The streams begin anew; their averages stay.

    // Forgets everything; the device keeps its adjustment. Both answer false when the file stays.
    bool ResetAllSyncData();
    static bool DeleteSavedData(const CString& rstrPath);

    uint32_t GetPrecision() const; // In parts per billion.
    uint32_t GetJitter() const { return m_stData.m_uJitterMs; }

private:
    static constexpr uint32_t uSAMPLES_BETWEEN_CHECKS = 2000;

    // One stream. A window is a stretch in which its numbers and its time have not begun anew.
    struct STrack
    {
        uint64_t m_uAveragePs = 0;
        uint64_t m_uAccumulatedUs = 0; // Of the closed windows.
        uint32_t m_uAccumulatedIntervals = 0;
        uint64_t m_uFirstUs = 0;
        uint64_t m_uLastUs = 0;
        uint32_t m_uSamples = 0; // Of the window, with the lost ones; 0 while none is open.
        uint32_t m_uLastSequence = 0;

        void Add(uint64_t uTimestampUs, uint32_t uSequence);
        void CloseWindow();
        uint32_t GetTotal() const { return m_uSamples + m_uAccumulatedIntervals; }
    };

    // The short names are those of the traces.
    struct SData
    {
        STrack m_stRemote;
        STrack m_stLocal;
        int32_t m_nAdjustmentPs = 0;
        uint32_t m_uRemotePrecisionPpb = uWORST_PRECISION_PPB;     // CRP
        uint32_t m_uAdjustmentPrecisionPpb = uWORST_PRECISION_PPB; // What CRP was at the last decision.
        uint32_t m_uCorrectionPrecisionPpb = uWORST_PRECISION_PPB; // CMP: from the sizes of the last corrections.
        std::array<uint32_t, 2> m_auCorrectionsPs = {1250, 2500};  // The newest first.
        uint32_t m_uCheckThreshold = uSAMPLES_BETWEEN_CHECKS;      // Local samples after which no correction is one.
        uint32_t m_uJitterMs = uWORST_JITTER_MS;                   // The largest of the last full jitter window.
        uint32_t m_uWindowJitterUs = 0;                            // NJV
        uint32_t m_uWindowSamples = 0;                             // NJC
    };

    void JudgeRemote(uint32_t uJitterUs, bool bAfterLoss);
    void UpdateJitter(uint32_t uJitterUs);
    bool IsReadyToCorrect(uint32_t uLocalJitterUs) const;
    void Correct();
    void RecordCorrection(uint32_t uMagnitudePs);
    void ApplyAdjustment();

    void Save() const;
    void Load();
    bool ReadSavedData(std::span<const uint8_t> file, CString& rstrHost);
    bool IsSavedHost(const CString& rstrHost) const;

    IClkSyncIOCtrl& m_rIOCtrl;
    IClkSyncMgr& m_rMgr;
    CString m_strSavedDataPath; // Empty before Initialize.
    CString m_strMasterHost;
    SData m_stData;
};

} // namespace JxTech
