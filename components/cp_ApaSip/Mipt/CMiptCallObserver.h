#pragma once

#include "CallManager/ICallManager.h"

#include <functional>

namespace JxTech
{

// Watches for a call that the routing has marked for PCM capture ("debug" holds "PcmCapture"), one call at a time.
//
// Constructor and destructor wait for the call manager: the caller holds no lock that a line or a gateway may want.
class CMiptCallObserver final : private ICallObserver
{
public:
    // Hears the DSP channel of the marked call, and 0 when the call ends; on the call manager's thread.
    using CCapture = std::function<void(unsigned uChannel)>;

    explicit CMiptCallObserver(CCapture capture);
    ~CMiptCallObserver() override;

private:
    struct SMarkedCall
    {
        unsigned m_uSrcCallId;
        unsigned m_uCallId;
        unsigned m_uChannel = 0; // 0: not known yet.
    };

    void OnCallSetup(unsigned uCallId) override;
    void OnCallProgress(unsigned uCallId) override { LookForChannel(uCallId); }
    void OnCallConnect(unsigned uCallId) override { LookForChannel(uCallId); }
    void OnCallRelease(unsigned uCallId) override;

    std::optional<SMarkedCall> ReadMark(unsigned uCallId) const;
    unsigned ReadChannel(unsigned uCallId) const;
    void LookForChannel(unsigned uCallId);
    void SetCapture(bool bOn) const;

    const CCapture m_capture;
    CEComPtr<ICallManager> m_spCallManager;
    std::optional<SMarkedCall> m_stCall;
};

} // namespace JxTech
