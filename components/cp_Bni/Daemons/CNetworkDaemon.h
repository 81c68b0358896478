#pragma once

#include "Csb/CDaemon.h"
#include "Daemons/CDaemonFifo.h"

#include <optional>

namespace JxTech
{

// Ends the daemon that a killed process has left, if there is one: this program of the component with these arguments.
void EndLeftoverDaemon(const char* pszProgram, const CVector<CString>& rvecArguments);

// The daemon that gets a network interface its address, with the FIFO for what it tells. Its owner stops it.
class CNetworkDaemon
{
public:
    CNetworkDaemon(const CEventDriven& rOwner, CDaemonFifo::CHandler handler) : m_fifo(rOwner, std::move(handler)) {}

    // From a start that has succeeded to the stop, also when the process has died meanwhile.
    bool IsStarted() const { return m_daemon.has_value(); }

    // To be asked now and then. It takes two looks, for a daemon that ends in order has a last message on its way.
    bool HasDiedSilently();

protected:
    ~CNetworkDaemon() = default;

    void Prepare(const char* pszProgram, const CString& rstrFifo);
    bool Start(const CVector<CString>& rvecArguments); // Leaves nothing behind when it fails.
    void Stop();
    void Signal(int nSignal);

    std::optional<CDaemon> m_daemon;

private:
    CDaemonFifo m_fifo;
    bool m_bSeenDead = false;
};

} // namespace JxTech
