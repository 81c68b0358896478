/*
 * Opens and closes a gateway's SIP listening sockets, one transport after the other. A table gives
 * UDP, TCP and TLS their opening and closing states and what follows them, so two handlers serve
 * all three. Opening climbs from UDP to OPEN; closing descends from TLS, and a transport that
 * fails to open joins the descent just below itself. Requests, the stack's answers and the retry
 * timer arrive as events in OnEvent. A command number tells the awaited answer from others. The
 * local address is taken before the first socket opens and given back in SOCKET_ERR or STOPPED.
 */
#include "SipGateway/CSipListeningSocket.h"

#include "SipBase/CSipModule.h"
#include "SipBase/SipText.h"

#include <map>

namespace JxTech
{

namespace
{

constexpr const char* ms_apszSTATES[] = {"IDLE",        "OPENING_UDP", "OPENING_TCP", "OPENING_TLS", "OPEN",
                                         "CLOSING_UDP", "CLOSING_TCP", "CLOSING_TLS", "STOPPED",     "SOCKET_ERR"};
constexpr const char* ms_apszEVENTS[] = {"CONFIG CHANGED",       "STOP",         "COMMAND START SUCCESS",
                                         "COMMAND STOP SUCCESS", "COMMAND FAIL", "SOCKET ERROR TIMEOUT"};

// The stack knows each address once, however many gateways listen on it.
struct SLocalAddress
{
    void* m_pHandle = nullptr;
    int m_nCount = 0;
};
// Keyed by the address without its port, so gateways on different ports of one address share an
// entry. There is no lock; the sockets run on the core thread.
std::map<CString, SLocalAddress> g_mapLocalAddresses;

// Null when the stack refuses it.
void* ShareLocalAddress(ISipCoreConfig& rConfig, const CSocketAddr& rAddress)
{
    // A new entry has count 0, so the first user asks the stack; a second one only raises the
    // count from 1 to 2 and gets the same handle.
    const auto it = g_mapLocalAddresses.try_emplace(rAddress.GetAddress(true)).first;
    if (it->second.m_nCount == 0 && JxFailed(rConfig.AddLocalAddress(rAddress, {}, {}, it->second.m_pHandle)))
    {
        g_mapLocalAddresses.erase(it);
        return nullptr;
    }
    SLocalAddress* const pstLocalAddress = &it->second;
    ++pstLocalAddress->m_nCount;
    JX_ASSERT(pstLocalAddress->m_nCount <= 5);
    return pstLocalAddress->m_pHandle;
}

// Call it once for each address that ShareLocalAddress has granted: the entry is taken to exist.
// The last user removes the entry, even if the stack then fails to remove the address.
JxResult ReleaseLocalAddress(ISipCoreConfig& rConfig, const CSocketAddr& rAddress)
{
    const auto it = g_mapLocalAddresses.find(rAddress.GetAddress(true));
    if (--it->second.m_nCount > 0)
    {
        return resS_OK;
    }
    return rConfig.RemoveLocalAddress(g_mapLocalAddresses.extract(it).mapped().m_pHandle);
}

} // namespace

struct CSipListeningSocket::STransport
{
    ESipTransport m_eTransport;
    const char* m_pszName;
    void* CSipListeningSocket::*m_ppSocket;
    EState m_eOpening;
    EState m_eClosing;
    EState m_eAfterOpening;
    EState m_eAfterClosing; // Also when it could not be opened.
};

// If TCP cannot be opened, its last column leads to CLOSING_UDP: UDP, which had its turn before,
// is closed, and SOCKET_ERR follows.
const CSipListeningSocket::STransport CSipListeningSocket::ms_astTRANSPORTS[] = {
    {eUDP, "UDP", &CSipListeningSocket::m_pUdpSocket, EState::eOPENING_UDP, EState::eCLOSING_UDP, EState::eOPENING_TCP,
     EState::eSOCKET_ERR},
    {eTCP, "TCP", &CSipListeningSocket::m_pTcpSocket, EState::eOPENING_TCP, EState::eCLOSING_TCP, EState::eOPENING_TLS,
     EState::eCLOSING_UDP},
    {eTLS, "TLS", &CSipListeningSocket::m_pTlsSocket, EState::eOPENING_TLS, EState::eCLOSING_TLS, EState::eOPEN,
     EState::eCLOSING_TCP},
};

CSipListeningSocket::CSipListeningSocket(ISipListeningSocketMgr& rMgr, const CStorage& rStorage)
    : CFlatStateMachine('[' + rStorage.GetName() + "] CSipListeningSocket -", "Change state", ms_apszSTATES,
                        ms_apszEVENTS),
      m_rMgr(rMgr), m_rStorage(rStorage)
{
    const JxResult res = m_coreConfig.CreateInstance(CLSID_CSipCoreConfig);
    JX_ASSERT(JxSucceeded(res));
}

// Both values are stored before the event, since the handlers read the members. While sockets are
// opening or closing the event is ignored; a new address is then noticed on reaching OPEN, or at
// the next attempt from SOCKET_ERR.
void CSipListeningSocket::UpdateConfig(bool bTlsReady)
{
    m_configuredAddress = m_rStorage.GetGwProv().GetLocalAddress(m_rStorage.GetName(), m_rStorage.IsTls());
    m_bTlsReady = bTlsReady;
    Event(eCONFIG_CHANGED);
}

// The flag outlives the event, which the opening and closing states ignore. A stop during
// OPENING_TCP lets the opening go on; InOpen then turns back, or after a failure
// GetStateAfterClosing ends in STOPPED.
void CSipListeningSocket::Stop()
{
    m_bStop = true;
    Event(eSTOP);
}

void CSipListeningSocket::EvCommandResult(JxResult res, void* pOpaque)
{
    m_poster.Post([=, this] {
        // Compared when the posted step runs, not when the stack reports. If command 7 was refused
        // and yet reported, m_uCommand is 8 by now and the report is dropped.
        if (reinterpret_cast<uintptr_t>(pOpaque) == m_uCommand)
        {
            // A second report of the same command no longer matches.
            ++m_uCommand;
            Event(JxSucceeded(res) ? m_eOnSuccess : eCOMMAND_FAIL);
        }
    });
}

// The states

void CSipListeningSocket::OnEvent(int nState, int nEvent)
{
    const auto eState = static_cast<EState>(nState);
    for (const STransport& rstTransport : ms_astTRANSPORTS)
    {
        if (eState == rstTransport.m_eOpening)
        {
            return InOpening(rstTransport, nEvent);
        }
        if (eState == rstTransport.m_eClosing)
        {
            return InClosing(rstTransport, nEvent);
        }
    }
    switch (eState)
    {
    case EState::eIDLE:
        return InIdle(nEvent);
    case EState::eOPEN:
        return InOpen(nEvent);
    case EState::eSOCKET_ERR:
        return InSocketErr(nEvent);
    default:
        // This is STOPPED. The address goes back first, because the socket may be deleted once the
        // manager has been told.
        if (nEvent == eEVENT_ENTRY)
        {
            ReleaseAddress();
            m_rMgr.EvListeningSocketStopped();
        }
    }
}

void CSipListeningSocket::InIdle(int nEvent)
{
    switch (nEvent)
    {
    case eEVENT_ENTRY:
        return Report(EState::eIDLE);
    case eCONFIG_CHANGED:
        return TryToOpen();
    case eSTOP:
        return GoTo(EState::eSTOPPED);
    }
}

void CSipListeningSocket::InOpening(const STransport& rstTransport, int nEvent)
{
    switch (nEvent)
    {
    case eEVENT_ACTIVITY:
        // A disabled transport passes as if it had started. With UDP and TCP only, OPENING_TLS
        // goes straight to OPEN.
        if (IsEnabled(rstTransport))
        {
            return Listen(rstTransport);
        }
        SipGatewayTrace(m_rStorage, eTRACE_INFO, "SIP transport disabled (%s).", rstTransport.m_pszName);
        [[fallthrough]];
    case eCOMMAND_START_SUCCESS:
        return GoTo(rstTransport.m_eAfterOpening);
    case eCOMMAND_FAIL:
        return OnOpeningFailed(rstTransport, "");
    }
}

void CSipListeningSocket::InOpen(int nEvent)
{
    switch (nEvent)
    {
    case eEVENT_ACTIVITY:
        // A stop that came during the opening: neither the observer nor the manager is told of an
        // open socket.
        if (m_bStop)
        {
            return GoTo(EState::eCLOSING_TLS);
        }
        Report(EState::eOPEN);
        m_stOpen.m_pUdpSocket = m_pUdpSocket;
        m_rMgr.EvListeningSocketUp(m_stOpen);
        [[fallthrough]];
    case eCONFIG_CHANGED:
        // The address may have changed while the sockets were opening, so it is checked on arrival
        // too.
        return CheckAddress();
    case eSTOP:
        return GoTo(EState::eCLOSING_TLS);
    case eEVENT_EXIT:
        return m_rMgr.EvListeningSocketDown();
    }
}

// Closing does not get stuck: a refused or failed command is traced, and the next transport down
// has its turn.
void CSipListeningSocket::InClosing(const STransport& rstTransport, int nEvent)
{
    const EState eNext = GetStateAfterClosing(rstTransport);
    switch (nEvent)
    {
    case eEVENT_ACTIVITY:
        Report(rstTransport.m_eClosing);
        if (!IsEnabled(rstTransport))
        {
            return GoTo(eNext);
        }
        if (JxSucceeded(m_coreConfig->StopListeningA(std::exchange(this->*rstTransport.m_ppSocket, nullptr), this,
                                                     NewCommand(eCOMMAND_STOP_SUCCESS))))
        {
            return;
        }
        ++m_uCommand;
        [[fallthrough]];
    case eCOMMAND_FAIL:
        SipGatewayTrace(m_rStorage, eTRACE_ERROR, "Cannot close %s socket %s:%d.", rstTransport.m_pszName,
                        m_stOpen.m_address.GetAddress(true).CStr(), m_stOpen.m_address.GetPort());
        [[fallthrough]];
    case eCOMMAND_STOP_SUCCESS:
        return GoTo(eNext);
    }
}

void CSipListeningSocket::InSocketErr(int nEvent)
{
    switch (nEvent)
    {
    case eEVENT_ENTRY:
        Report(EState::eSOCKET_ERR);
        ReleaseAddress();
        m_retryTimer.Start(ms_uRetryMs);
        return;
    case eSOCKET_ERROR_TIMEOUT:
        SipGatewayTrace(m_rStorage, eTRACE_INFO, "Timer elapsed in SocketErr state, try to open sockets again.");
        m_retryTimer.Start(ms_uRetryMs); // For an attempt that gets nowhere.
        [[fallthrough]];
    case eCONFIG_CHANGED:
        return TryToOpen();
    case eSTOP:
        return GoTo(EState::eSTOPPED);
    case eEVENT_EXIT:
        return m_retryTimer.Stop();
    }
}

// Their steps

void CSipListeningSocket::TryToOpen()
{
    // Until all checks have passed, no address is held. A check that returns without GoTo leaves
    // the machine in IDLE or SOCKET_ERR, where the next change of the settings brings it here
    // again.
    if (!m_configuredAddress.IsValidAddress())
    {
        return Report(EState::eIDLE);
    }
    if (m_rStorage.GetTransports() == 0)
    {
        return;
    }
    if (m_rStorage.IsTls() && !m_bTlsReady)
    {
        return Report(EState::eWAITING_FOR_TIME);
    }
    if (m_rStorage.IsPortTaken())
    {
        return GoTo(EState::eSOCKET_ERR);
    }

    // Whether a port was configured is noted before the next line replaces 0 by the usual port.
    m_stOpen = {m_configuredAddress, m_configuredAddress.GetPort() != 0};
    m_stOpen.m_address.SetPort(OrDefaultSipPort(m_configuredAddress.GetPort(), m_rStorage.IsTls()));
    m_stOpen.m_pLocalAddress = ShareLocalAddress(*m_coreConfig, m_stOpen.m_address);
    if (m_stOpen.m_pLocalAddress == nullptr)
    {
        SipGatewayTrace(m_rStorage, eTRACE_ERROR, "Cannot add address %s:%d.",
                        m_stOpen.m_address.GetAddress(true).CStr(), m_stOpen.m_address.GetPort());
        return GoTo(EState::eSOCKET_ERR);
    }
    GoTo(EState::eOPENING_UDP);
}

void CSipListeningSocket::Listen(const STransport& rstTransport)
{
    Report(rstTransport.m_eOpening);
    void*& rpSocket = this->*rstTransport.m_ppSocket;
    if (JxFailed(m_coreConfig->ListenA(m_stOpen.m_pLocalAddress, m_stOpen.m_address.GetPort(),
                                       rstTransport.m_eTransport, this, NewCommand(eCOMMAND_START_SUCCESS), rpSocket)))
    {
        // Uses up the number, so that a late report of the refused command cannot cause a second
        // failure.
        ++m_uCommand;
        return OnOpeningFailed(rstTransport, rstTransport.m_eTransport == eTCP ? " (ListenA fail)" : "");
    }
    SipGatewayTrace(m_rStorage, eTRACE_INFO, "SIP transport enable (%s).", rstTransport.m_pszName);
    if (JxFailed(m_coreConfig->SetEntityId(rpSocket, m_rStorage.m_uEntityId)))
    {
        SipGatewayTrace(m_rStorage, eTRACE_ERROR, "Cannot set the entity ID to %s:%d.",
                        m_stOpen.m_address.GetAddress(true).CStr(), m_stOpen.m_address.GetPort());
    }
}

void CSipListeningSocket::OnOpeningFailed(const STransport& rstTransport, const char* pszDetail)
{
    SipGatewayTrace(m_rStorage, eTRACE_ERROR, "Cannot open %s socket %s:%d.%s", rstTransport.m_pszName,
                    m_stOpen.m_address.GetAddress(true).CStr(), m_stOpen.m_address.GetPort(), pszDetail);
    GoTo(GetStateAfterClosing(rstTransport));
}

// UDP is the last to close, so a stop matters only there; for TCP and TLS the descent is the same
// either way.
CSipListeningSocket::EState CSipListeningSocket::GetStateAfterClosing(const STransport& rstTransport) const
{
    return m_bStop && rstTransport.m_eTransport == eUDP ? EState::eSTOPPED : rstTransport.m_eAfterClosing;
}

// Compares the ports in effect: going from port 0 to the usual number, written out, is no change.
void CSipListeningSocket::CheckAddress() const
{
    if (!m_stOpen.m_address.IsEqualAddress(m_configuredAddress) ||
        m_stOpen.m_address.GetPort() != OrDefaultSipPort(m_configuredAddress.GetPort(), m_rStorage.IsTls()))
    {
        m_rMgr.EvListeningAddressChanged();
    }
}

// One success event is remembered, so there can be only one command at a time. The number travels
// through the stack as the opaque pointer.
void* CSipListeningSocket::NewCommand(EEvent eOnSuccess)
{
    m_eOnSuccess = eOnSuccess;
    return reinterpret_cast<void*>(++m_uCommand);
}

// The exchange lets a repeated call do nothing: STOPPED after SOCKET_ERR finds null and does not
// lower the count again.
void CSipListeningSocket::ReleaseAddress()
{
    if (std::exchange(m_stOpen.m_pLocalAddress, nullptr) != nullptr &&
        JxFailed(ReleaseLocalAddress(*m_coreConfig, m_stOpen.m_address)))
    {
        SipGatewayTrace(m_rStorage, eTRACE_INFO, "Cannot remove address");
    }
}

void CSipListeningSocket::Report(EState eState) const
{
    m_rStorage.GetSipGatewayObserver()->EvListeningStateChanged(m_rStorage.GetCallInterfaceId(), eState);
}

bool CSipListeningSocket::IsEnabled(const STransport& rstTransport) const
{
    return (m_rStorage.GetTransports() & rstTransport.m_eTransport) != 0;
}

} // namespace JxTech
