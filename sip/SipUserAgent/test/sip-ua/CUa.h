#pragma once

#include "CUaCall.h"
#include "CUaUses.h"
#include "SipCore/CSipDialogMatcherList.h"
#include "SipCore/CoreThread.h"

#include <map>

namespace JxTech
{

// Calls, registration, subscriptions and single requests, by their commands. On the core thread.
class CUa final : public ISipCoreUser
{
public:
    CUa(std::function<void(bool bListening)> onListening, std::function<void()> onShutdownCompleted)
        : m_onListening(std::move(onListening)), m_onShutdownCompleted(std::move(onShutdownCompleted))
    {
    }

    CSipDialogMatcherList& GetDialogs() { return m_dialogs; }

    // One line, but for "quit".
    void Do(const std::string& command);
    // Gives everything up.
    void End();

    CUaCall& MakeCall();
    CUaCall* FindCall(unsigned uNumber);      // Null: there is none, or no longer.
    CUaCall* FindNewestCall(unsigned uOther); // But for one.
    // Within its own events; it goes later.
    void ForgetCall(unsigned uNumber);
    void ForgetUse(const CUaContext& rUse);

private:
    void EvPacketReceived(const CSipPacket& rPacket) override;
    void EvShutdownCompleted() override { m_onShutdownCompleted(); }
    void EvCommandResult(JxResult res, void*) override;

    JxResult Register(const std::string& address, uint32_t uExpirationSec);

    const std::function<void(bool)> m_onListening;
    const std::function<void()> m_onShutdownCompleted;
    CSipDialogMatcherList m_dialogs;
    unsigned m_uLastCall = 0;
    std::map<unsigned, std::unique_ptr<CUaCall>> m_mapCalls;
    std::vector<std::unique_ptr<CUaContext>> m_vecpUses;
    std::unique_ptr<CUaRegistration> m_pRegistration;
};

} // namespace JxTech
