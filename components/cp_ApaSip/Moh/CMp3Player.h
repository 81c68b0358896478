#pragma once

#include "Csb/CDaemon.h"

#include <optional>

namespace JxTech
{

// Plays an MP3 file into a FIFO, through the decoder "madplay". Nothing starts a decoder again that has ended.
class CMp3Player
{
public:
    enum EResult
    {
        eSUCCESS = 0,
        eFILE_NOT_ACCESSIBLE = 1,
        eFIFO_NOT_ACCESSIBLE = 2,
        eNOT_PLAYING = 3,
        eALREADY_PLAYING = 4,
        eDECODER_FAILED = 5
    };

    struct SSettings
    {
        CString m_strFile;
        CString m_strFifo;
        bool m_bMono = false;
        unsigned m_uBitsPerSample = 16; // Or 8.
        unsigned m_uSampleRate = 44100;
        bool m_bRepeat = false;
    };

    // The decoder lies beside this program, or in the folder of the component.
    CMp3Player(const CString& rstrComponent, const SSettings& rstSettings);
    ~CMp3Player();
    CMp3Player(const CMp3Player&) = delete;
    CMp3Player& operator=(const CMp3Player&) = delete;

    EResult Play();
    EResult Stop();
    bool IsPlaying() { return m_daemon && m_daemon->IsAlive(); }

    // The decoder keeps the FIFO full, from soon after its start. If it finds no sound in the file, it goes through
    // that again and again at the price of a whole processor.
    bool HasSound() const;

private:
    void StopStrayDecoder();
    void EmptyFifo();
    CVector<CString> GetArguments() const;

    const CString m_strFolder;
    const SSettings m_stSettings;
    int m_nFifo = -1;                // From the first Play on, or the decoder would wait for a listener.
    std::optional<CDaemon> m_daemon; // A new one for each Play: it keeps its first failure for good.
};

} // namespace JxTech
