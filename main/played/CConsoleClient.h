#pragma once

#include "platform/played/CPlayedBoard.h"

#include <atomic>
#include <thread>

namespace JxTech
{

// One user of the console, served by a thread of his own: whatever he waits for, nobody else does.
class CConsoleClient
{
public:
    // A socket is both, and is closed when its user has left.
    CConsoleClient(CPlayedBoard& rBoard, int nInput, int nOutput);
    ~CConsoleClient();

    void Start() { m_thread = std::thread(&CConsoleClient::Serve, this); }
    bool HasLeft() const { return m_bLeft; }

    // From any thread, without waiting. Who does not read loses what does not fit.
    void Tell(std::string_view line);

private:
    void Serve();
    void Exchange(bool bRead, int nWaitMs); // One round of input and output.
    void Read();
    void Write();
    void Do(std::string_view line);
    void DoAtPort(std::string_view port, std::string_view line);
    void RunScriptLine(std::string_view line);
    void WaitUntil(const std::function<bool()>& rfnHolds);
    void Wake() const; // The caller holds m_mutex.

    CPlayedBoard& m_rBoard;
    const int m_nInput;
    const int m_nOutput;
    const int m_nWake;
    std::string m_strInput;
    bool m_bInputEnded = false;
    bool m_bOutputEnded = false;
    bool m_bSkipping = false; // The rest of a line that is too long.

    std::mutex m_mutex;
    std::string m_strOutput;
    bool m_bOverflow = false;

    std::atomic<bool> m_bStop = false;
    std::atomic<bool> m_bLeft = false;
    std::thread m_thread;
};

} // namespace JxTech
