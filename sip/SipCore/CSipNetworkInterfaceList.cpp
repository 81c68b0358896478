/*
 * Keeps the local addresses of the stack with the listening sockets on each, and picks from them
 * the address, host and port to use towards a destination. ListenA and Stop send requests to the
 * transport; the outcome arrives in EvCommandResult on the transport thread and is posted to
 * OnCommandResult on the core thread, where the lists are changed. An entry is busy in between,
 * and an interface under removal stays until its last entry has gone. Shutdown is that same
 * removal for every interface, and it is complete when no interface and no pending command is
 * left.
 */
#include "SipCore/CSipNetworkInterfaceList.h"

#include "Basic/JxAssert.h"
#include "Network/CAsyncSocketFactory.h"
#include "SipCore/SipCoreResults.h"

#include <algorithm>
#include <ranges>

namespace JxTech
{

namespace
{

// Which is left out where an address is written.
bool IsDefaultPort(uint16_t uPort, ESipTransport eTransport)
{
    // UDP and TCP share one default and TLS has its own, by the SIP standard 5060 and 5061. A TCP
    // socket on 5061 is therefore not on its default port.
    return uPort == GetDefaultSipPort(eTransport == eTLS);
}

bool Contains(const ISipCoreConfig::SAccessibleNetwork& rstNetwork, const CSocketAddr& rAddr)
{
    const auto network = rstNetwork.m_address.GetBytes();
    const auto mask = rstNetwork.m_mask.GetBytes();
    const auto bytes = rAddr.GetBytes();
    // Unequal lengths mean different address families, or a mask of another family. This check
    // also keeps the index below within all three arrays. The same IPv6 prefix in another scope is
    // another network.
    if (network.size() != bytes.size() || mask.size() != bytes.size() ||
        rstNetwork.m_address.GetScopeId() != rAddr.GetScopeId())
    {
        return false;
    }
    for (size_t u = 0; u < bytes.size(); ++u)
    {
        if ((bytes[u] & mask[u]) != network[u])
        {
            return false;
        }
    }
    return true;
}

} // namespace

// The interfaces must have lost their listening entries by now, because a command under way holds
// raw pointers to its entry and to this object. Shut down first and wait for the outcome.
CSipNetworkInterfaceList::~CSipNetworkInterfaceList()
{
    for (const auto& rpstInterface : m_vecpstNetworkInterfaces)
    {
        JX_ASSERT_MSG(rpstInterface->m_vecpstListeningInfo.empty(), "m_vecpstListeningInfo.GetSize() == 0");
    }
}

// Local addresses

JxResult CSipNetworkInterfaceList::AddLocalAddress(const CSocketAddr& rAddress, CVector<CString> vecstrFqdn,
                                                   CVector<ISipCoreConfig::SAccessibleNetwork> vecstNetworks,
                                                   void*& rpAddress)
{
    rpAddress = nullptr;
    if (!rAddress.IsValidAddress())
    {
        return resFE_INVALID_ARGUMENT;
    }
    // One interface for each address, as the lookups by address take the first match. One that is
    // being removed still counts, so its address can be added again only after its last socket has
    // stopped.
    if (FindInterfaceOf(rAddress) != nullptr)
    {
        return resFE_INVALID_STATE;
    }
    auto pstInterface = std::make_unique<SNetworkInterface>();
    pstInterface->m_address = rAddress;
    // The stored address carries no port. ListenA, Stop and GetListeningAddress each put the port
    // of the entry into a copy.
    pstInterface->m_address.SetPort(0);
    pstInterface->m_vecstrFqdn = std::move(vecstrFqdn);
    pstInterface->m_vecstNetworks = std::move(vecstNetworks);
    // The opaque value is the object's own address, read before ownership moves into the list. It
    // stays valid when the vector grows, because the vector holds pointers and not the objects.
    rpAddress = pstInterface.get();
    m_vecpstNetworkInterfaces.push_back(std::move(pstInterface));
    return resS_OK;
}

// Success means that the removal has begun. An interface with listening entries remains findable
// until OnCommandResult has erased the last of them; calling again meanwhile sends no second stop,
// since its entries are all busy.
JxResult CSipNetworkInterfaceList::RemoveLocalAddress(void* pAddress)
{
    SNetworkInterface* const pstInterface = FindInterface(pAddress);
    if (pstInterface == nullptr)
    {
        return resFE_FAIL;
    }
    // Connections are matched by their local end. A socket that cannot tell its local address is
    // left open.
    CloseConnections([pstInterface](IAsyncSocket& rSocket, const CSocketAddr&) {
        CSocketAddr localAddr;
        return JxSucceeded(rSocket.GetLocalAddress(&localAddr)) && localAddr.IsEqualAddress(pstInterface->m_address);
    });

    // Those that are busy are stopped when their outcome is there.
    pstInterface->m_bBeingRemoved = true;
    // Stop marks the entry and sends the request, but does not erase, so the list keeps its length
    // during this loop. OnCommandResult erases the entry later.
    for (const auto& rpstListen : pstInterface->m_vecpstListeningInfo)
    {
        if (!rpstListen->m_bBusy)
        {
            Stop(*rpstListen, nullptr, nullptr);
        }
    }
    // An interface without entries has no outcome to wait for and goes here. The pointer must not
    // be used afterwards.
    EraseIfUnused(*pstInterface);
    return resS_OK;
}

JxResult CSipNetworkInterfaceList::ForceVisibleLocalAddress(void* pAddress, std::unique_ptr<CHostPort> pVisible)
{
    SNetworkInterface* const pstInterface = FindInterface(pAddress);
    if (pstInterface == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipNetworkInterfaceList>,
                 "CSipNetworkInterfaceList(%p)::ForceVisibleLocalAddress-Network interface has not been found.", this);
        return resFE_FAIL;
    }
    // The old address has to be withdrawn while it is still stored, since ChangeForcedAddress
    // reads it from the interface. A null pVisible ends the forcing: the second call then finds
    // nothing to add.
    ChangeForcedAddress(*pstInterface, false);
    pstInterface->m_pForcedVisibleAddress = std::move(pVisible);
    ChangeForcedAddress(*pstInterface, true);
    return resS_OK;
}

void CSipNetworkInterfaceList::ChangeForcedAddress(const SNetworkInterface& rstInterface, bool bAdd)
{
    if (rstInterface.m_pForcedVisibleAddress == nullptr)
    {
        return;
    }
    CString strHost = rstInterface.m_pForcedVisibleAddress->GetHost();
    // A host in a URI has brackets around an IPv6 address, while the transport is given the bare
    // form: [2001:db8::1] becomes 2001:db8::1.
    if (CHostPort::IsIpv6Reference(strHost))
    {
        CHostPort::Ipv6ReferenceToIpv6Address(strHost);
    }
    const uint16_t uPort = rstInterface.m_pForcedVisibleAddress->GetPort();
    // Removing has to name the same host, port and names as adding did. That holds because the
    // names are set once, in AddLocalAddress, and the forced address is replaced only between the
    // two calls.
    bAdd ? m_rTransportMgr.AddListenAddressA(strHost, uPort, &rstInterface.m_vecstrFqdn)
         : m_rTransportMgr.RemoveListenAddressA(strHost, uPort, &rstInterface.m_vecstrFqdn);
}

void CSipNetworkInterfaceList::GetNetworkInterfaceList(CVector<ISipCoreConfig::SNetworkIf>& rvecstInterfaces) const
{
    for (const auto& rpstInterface : m_vecpstNetworkInterfaces)
    {
        ISipCoreConfig::SNetworkIf stInterface{rpstInterface->m_address, 0, 0};
        for (const auto& rpstListen : rpstInterface->m_vecpstListeningInfo)
        {
            // UDP and TCP share one field. The first entry with a port other than zero wins: with
            // UDP 5060, TCP 5070 and TLS 5061, the result shows 5060 and 5061. Zero is left where
            // there is no such entry, and busy entries count as well.
            uint16_t& ruPort = rpstListen->m_eTransport == eTLS ? stInterface.m_uTlsPort : stInterface.m_uPort;
            ruPort = ruPort != 0 ? ruPort : rpstListen->m_uPort;
        }
        rvecstInterfaces.Append(stInterface);
    }
}

// A connection is a socket that has a peer of its own, or is about to get one.
template <typename TMatch>
void CSipNetworkInterfaceList::CloseConnections(TMatch match) const
{
    for (const CEComPtr<IAsyncSocket>& rpSocket : CAsyncSocketFactory::GetSocketList() | std::views::reverse)
    {
        unsigned uSize = 0;
        const char* const* const ppszType = rpSocket->GetSocketType(&uSize);
        // The socket factory is asked for its whole list, so sockets of other users are skipped by
        // their first type string. Two strings are needed because the second one is read below.
        if (uSize < 2 || !IsEqualNoCase(ppszType[0], "SIP"))
        {
            continue;
        }
        CSocketAddr peerAddr;
        CEComPtr<IAsyncIoSocket> ioSocket;
        // A socket without this interface has no peer to ask for, and peerAddr stays as
        // constructed.
        if (JxSucceeded(ioSocket.QueryFrom(rpSocket.Get())))
        {
            ioSocket->GetPeerAddress(&peerAddr);
        }
        const std::string_view type = ppszType[1];
        // A UDP type string is the same for listening and connected sockets, so the peer decides:
        // it needs a valid address and a port. For the other transports the type itself marks a
        // client or accepted socket, which also catches a client that is still connecting.
        const bool bConnection = type == gs_szUDP ? peerAddr.IsValidAddress() && peerAddr.GetPort() != 0
                                                  : type.find(gs_szOPTION_CLIENT) != type.npos ||
                                                        type.find(gs_szOPTION_ACCEPTED) != type.npos;
        if (bConnection && match(*rpSocket, peerAddr))
        {
            rpSocket->CloseA(m_eSocketClosureType);
        }
    }
}

// Here the peer is compared with the equality of CSocketAddr, not with IsEqualAddress as
// RemoveLocalAddress does for the local end.
void CSipNetworkInterfaceList::CloseAllConnections(const CSocketAddr* pPeer) const
{
    CloseConnections(
        [pPeer](IAsyncSocket&, const CSocketAddr& rPeerAddr) { return pPeer == nullptr || *pPeer == rPeerAddr; });
}

// Listening sockets

JxResult CSipNetworkInterfaceList::ListenA(void* pAddress, uint16_t uPort, ESipTransport eTransport,
                                           ISipCoreUser* pUser, void* pOpaque, void*& rpListen)
{
    rpListen = nullptr;
    SNetworkInterface* const pstInterface = FindInterface(pAddress);
    // A new socket on an interface under removal would keep that interface alive, so it is refused
    // like an unknown one.
    if (pstInterface == nullptr || pstInterface->m_bBeingRemoved)
    {
        return resFE_INVALID_ARGUMENT;
    }
    // The entry exists before the request is sent, since the command points to it. It starts busy
    // and with entity 0, which SetEntityId may change.
    pstInterface->m_vecpstListeningInfo.push_back(
        std::make_unique<SListeningInfo>(SListeningInfo{pstInterface, uPort, eTransport, 0, true}));
    SListeningInfo* const pstListen = pstInterface->m_vecpstListeningInfo.back().get();

    CSocketAddr localAddr = pstInterface->m_address;
    localAddr.SetPort(uPort);
    // Counted before the transport is called, so that shutdown cannot look complete while this
    // request is under way.
    ++m_uPendingCommands;
    const JxResult res =
        m_rTransportMgr.ListenA(eTransport, localAddr, this, new SCommand{pstListen, false, pUser, pOpaque});
    // After a failure the caller gets a null handle. The entry and the count are not taken back
    // here; that happens in OnCommandResult.
    if (JxSucceeded(res))
    {
        rpListen = pstListen;
    }
    return res;
}

JxResult CSipNetworkInterfaceList::StopListeningA(void* pListen, ISipCoreUser* pUser, void* pOpaque)
{
    SListeningInfo* const pstListen = FindListeningInfo(pListen);
    if (pstListen == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipNetworkInterfaceList>,
                 "CSipNetworkInterfaceList(%p)::StopListeningA- no listening information found for %p.", this, pListen);
        return resFE_INVALID_ARGUMENT;
    }
    // An entry has at most one request under way. Who wants to stop a socket has to wait for the
    // outcome of ListenA first, and a second stop is refused.
    if (pstListen->m_bBusy)
    {
        JxTrace2(nullptr, g_stSipNode<CSipNetworkInterfaceList>,
                 "CSipNetworkInterfaceList(%p)::StopListeningA- already processing action for %p.", this, pListen);
        return resFE_INVALID_STATE;
    }
    Stop(*pstListen, pUser, pOpaque);
    return resS_OK;
}

void CSipNetworkInterfaceList::Stop(SListeningInfo& rstListen, ISipCoreUser* pUser, void* pOpaque)
{
    // The callers make sure that the entry is not busy. Address and port are put together just as
    // in ListenA, so that they name the same socket.
    rstListen.m_bBusy = true;
    CSocketAddr localAddr = rstListen.m_pstInterface->m_address;
    localAddr.SetPort(rstListen.m_uPort);
    ++m_uPendingCommands;
    m_rTransportMgr.StopListeningA(rstListen.m_eTransport, localAddr, this,
                                   new SCommand{&rstListen, true, pUser, pOpaque});
}

JxResult CSipNetworkInterfaceList::SetEntityId(void* pListen, unsigned uEntityId)
{
    SListeningInfo* const pstListen = FindListeningInfo(pListen);
    if (pstListen == nullptr)
    {
        return resFE_INVALID_ARGUMENT;
    }
    // Allowed while the entry is busy. Choose compares this number, so the next question about a
    // local address already sees the change.
    pstListen->m_uEntityId = uEntityId;
    return resS_OK;
}

void CSipNetworkInterfaceList::EvCommandResult(JxResult res, void* pOpaque)
{
    // Takes back the command that ListenA or Stop gave away as a raw pointer. From here it is
    // freed on every path, also when it is handed on to the core thread, where the lists may be
    // touched.
    std::unique_ptr<SCommand> pstCommand(static_cast<SCommand*>(pOpaque));
    if (JX_ASSERT(pstCommand != nullptr))
    {
        PostToCore([this, res, pstCommand = std::move(pstCommand)] { OnCommandResult(*pstCommand, res); });
    }
}

// Brings the entry up to date, then its interface, then tells the user, and counts the command
// last. Once the entry or interface is erased the two references are dead, so the later steps use
// only the command.
void CSipNetworkInterfaceList::OnCommandResult(const SCommand& rstCommand, JxResult res)
{
    SListeningInfo& rstListen = *rstCommand.m_pstListen;
    SNetworkInterface& rstInterface = *rstListen.m_pstInterface;
    // After a request to stop the entry goes whatever the result was. Its addresses must be
    // withdrawn first, as they are read from the entry.
    if (rstCommand.m_bStop)
    {
        ChangeListenAddresses(rstListen, false);
        EraseListeningInfo(rstListen);
    }
    else if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipNode<CSipNetworkInterfaceList>,
                 "CSipNetworkInterfaceList(%p)::InternalEvCommandResult-Unable to start listening on NI %p port %u",
                 this, static_cast<void*>(&rstInterface), rstListen.m_uPort);
        EraseListeningInfo(rstListen);
    }
    else
    {
        // Responses may come back to this address from now on. After a failure nothing was added,
        // which is why that branch withdraws nothing.
        ChangeListenAddresses(rstListen, true);
        rstListen.m_bBusy = false;
        // RemoveLocalAddress passed this entry over because it was busy. It is stopped now,
        // without a user; who asked to listen still hears the result of that request below.
        if (rstInterface.m_bBeingRemoved)
        {
            Stop(rstListen, nullptr, nullptr);
        }
    }
    EraseIfUnused(rstInterface);

    // The lists are settled at this point, so the user may call back into this object. Stops that
    // came from a removal have no user.
    if (rstCommand.m_pUser != nullptr)
    {
        rstCommand.m_pUser->EvCommandResult(res, rstCommand.m_pOpaque);
    }
    // Counted down after the user was told. If the user calls ShutdownA from there, this command
    // still counts, and completion is found by the check that follows.
    --m_uPendingCommands;
    CheckShutdownCompleted();
}

// The names under which responses come back. A default port need not be written there.
void CSipNetworkInterfaceList::ChangeListenAddresses(const SListeningInfo& rstListen, bool bAdd)
{
    const CVector<CString>* const pvecstrFqdn = &rstListen.m_pstInterface->m_vecstrFqdn;
    const CString strAddress = rstListen.m_pstInterface->m_address.GetAddress(false);
    const auto change = bAdd ? &ISipTransportMgr::AddListenAddressA : &ISipTransportMgr::RemoveListenAddressA;
    (m_rTransportMgr.*change)(strAddress, rstListen.m_uPort, pvecstrFqdn);
    // Port 0 stands for an address written without a port. UDP on 5060 is entered with 5060 and
    // with 0, whereas UDP on 5070 is entered once.
    if (IsDefaultPort(rstListen.m_uPort, rstListen.m_eTransport))
    {
        (m_rTransportMgr.*change)(strAddress, 0, pvecstrFqdn);
    }
}

void CSipNetworkInterfaceList::EraseListeningInfo(const SListeningInfo& rstListen)
{
    // Destroys the entry, so the caller's reference is dead afterwards. The comparison uses its
    // address alone.
    std::erase_if(rstListen.m_pstInterface->m_vecpstListeningInfo,
                  [&](const auto& rpstEntry) { return rpstEntry.get() == &rstListen; });
}

void CSipNetworkInterfaceList::EraseIfUnused(SNetworkInterface& rstInterface)
{
    // Called wherever one of the two conditions may have become true. The forced address is
    // withdrawn before the interface that stores it is freed.
    if (rstInterface.m_bBeingRemoved && rstInterface.m_vecpstListeningInfo.empty())
    {
        ChangeForcedAddress(rstInterface, false);
        std::erase_if(m_vecpstNetworkInterfaces,
                      [&](const auto& rpstEntry) { return rpstEntry.get() == &rstInterface; });
    }
}

// Shutdown

JxResult CSipNetworkInterfaceList::ShutdownA(ISipTransportUser* pUser, void* pOpaque)
{
    m_pShutdownUser = pUser;
    m_pShutdownOpaque = pOpaque;
    // RemoveLocalAddress may erase an interface at once. Going down from the end keeps the
    // remaining indices right: of three, erasing index 2 leaves 0 and 1 in place.
    for (size_t u = m_vecpstNetworkInterfaces.size(); u > 0; --u)
    {
        RemoveLocalAddress(m_vecpstNetworkInterfaces[u - 1].get());
    }
    // Completes at once when no socket was listening. Otherwise the last OnCommandResult gets
    // here.
    CheckShutdownCompleted();
    return resS_OK;
}

void CSipNetworkInterfaceList::CheckShutdownCompleted()
{
    // The list may already be empty while a last command still has its user to tell, so both
    // conditions are needed. The exchange hands out the user once.
    if (m_uPendingCommands == 0 && m_vecpstNetworkInterfaces.empty())
    {
        TellUser(std::exchange(m_pShutdownUser, nullptr), resS_OK, m_pShutdownOpaque);
    }
}

// Questions

CSipNetworkInterfaceList::SNetworkInterface* CSipNetworkInterfaceList::FindInterface(const void* pAddress) const
{
    const auto it = std::ranges::find(m_vecpstNetworkInterfaces, pAddress,
                                      [](const auto& rpstInterface) { return rpstInterface.get(); });
    return it != m_vecpstNetworkInterfaces.end() ? it->get() : nullptr;
}

CSipNetworkInterfaceList::SListeningInfo* CSipNetworkInterfaceList::FindListeningInfo(const void* pListen) const
{
    for (const auto& rpstInterface : m_vecpstNetworkInterfaces)
    {
        for (const auto& rpstListen : rpstInterface->m_vecpstListeningInfo)
        {
            if (rpstListen.get() == pListen)
            {
                return rpstListen.get();
            }
        }
    }
    return nullptr;
}

const CSipNetworkInterfaceList::SNetworkInterface* CSipNetworkInterfaceList::FindInterfaceOf(
    const CSocketAddr& rLocalAddr) const
{
    const auto it = std::ranges::find_if(m_vecpstNetworkInterfaces, [&](const auto& rpstInterface) {
        // Interfaces that are being removed are found too, as long as they are in the list.
        return rpstInterface->m_address.IsEqualAddress(rLocalAddr);
    });
    return it != m_vecpstNetworkInterfaces.end() ? it->get() : nullptr;
}

const CSocketAddr* CSipNetworkInterfaceList::FindNetworkInterface(const void* pAddress) const
{
    const SNetworkInterface* const pstInterface = FindInterface(pAddress);
    // Points into the interface, so it is valid only until that interface is erased.
    return pstInterface != nullptr ? &pstInterface->m_address : nullptr;
}

JxResult CSipNetworkInterfaceList::GetListeningAddress(const void* pListen, CSocketAddr& rAddress) const
{
    const SListeningInfo* const pstListen = FindListeningInfo(pListen);
    if (pstListen == nullptr)
    {
        return resFE_INVALID_ARGUMENT;
    }
    rAddress = pstListen->m_pstInterface->m_address;
    // The port is the one given to ListenA. A busy entry answers as well, and an unknown handle
    // leaves rAddress untouched.
    rAddress.SetPort(pstListen->m_uPort);
    return resS_OK;
}

uint16_t CSipNetworkInterfaceList::FindFirstListeningPort(const CSocketAddr& rLocalAddr, ESipTransport eTransport) const
{
    if (const SNetworkInterface* pstInterface = FindInterfaceOf(rLocalAddr); pstInterface != nullptr)
    {
        for (const auto& rpstListen : pstInterface->m_vecpstListeningInfo)
        {
            // The oldest entry of the transport wins, while Choose prefers the newest. Its entity
            // and whether it is busy make no difference.
            if (rpstListen->m_eTransport == eTransport)
            {
                return rpstListen->m_uPort;
            }
        }
    }
    return 0;
}

const CVector<CString>* CSipNetworkInterfaceList::GetFqdnVector(const CSocketAddr& rLocalAddr) const
{
    const SNetworkInterface* const pstInterface = FindInterfaceOf(rLocalAddr);
    // An empty list is answered like an unknown address, so a caller that gets a vector can read
    // its first name.
    return pstInterface != nullptr && !pstInterface->m_vecstrFqdn.IsEmpty() ? &pstInterface->m_vecstrFqdn : nullptr;
}

bool CSipNetworkInterfaceList::Reaches(const SNetworkInterface& rstInterface, const CSocketAddr& rDestination)
{
    return rstInterface.m_address.GetAddressFamily() == rDestination.GetAddressFamily() &&
           (rstInterface.m_vecstNetworks.IsEmpty() ||
            std::ranges::any_of(rstInterface.m_vecstNetworks,
                                [&](const auto& rstNetwork) { return Contains(rstNetwork, rDestination); }));
}

// Prefers an interface that both reaches the destination and has a fitting socket over an earlier
// one that merely reaches it. If A and B both reach it and B alone has a TLS socket of the entity,
// TLS gets B, and TCP without any socket gets A.
CSipNetworkInterfaceList::SChoice CSipNetworkInterfaceList::Choose(const CSocketAddr& rDestination,
                                                                   ESipTransport eTransport, unsigned uEntityId) const
{
    if (m_vecpstNetworkInterfaces.empty())
    {
        JxTrace2(
            nullptr, g_stSipNode<CSipNetworkInterfaceList>,
            "CSipNetworkInterfaceList(%p)::FindLocalAddress-The CVector m_vecpstNetworkInterfaces cannot be empty.",
            this);
        return {};
    }
    const SNetworkInterface* pstFirst = nullptr;
    for (const auto& rpstInterface : m_vecpstNetworkInterfaces)
    {
        if (!Reaches(*rpstInterface, rDestination))
        {
            continue;
        }
        // The newest listening entry is looked at first, so a socket opened later takes over from
        // an older one of the same transport and entity.
        for (const auto& rpstListen : rpstInterface->m_vecpstListeningInfo | std::views::reverse)
        {
            if (rpstListen->m_eTransport == eTransport && rpstListen->m_uEntityId == uEntityId)
            {
                return {rpstInterface.get(), rpstListen.get(), true};
            }
        }
        pstFirst = pstFirst != nullptr ? pstFirst : rpstInterface.get();
    }
    if (pstFirst != nullptr)
    {
        return {pstFirst, nullptr, true};
    }
    JxTrace2(nullptr, g_stSipNode<CSipNetworkInterfaceList>,
             "CSipNetworkInterfaceList(%p)::GetLocalInterface-No local address mask matches the destination address, "
             "using the first "
             "configured interface.",
             this);
    return {m_vecpstNetworkInterfaces.front().get(), nullptr, false};
}

bool CSipNetworkInterfaceList::GetLocalInterface(const CSocketAddr& rDestination, CSocketAddr& rLocalAddr) const
{
    // The first interface that reaches the destination is enough here, whatever its sockets.
    // Choose runs only when none does, and then yields the first interface or null, so the
    // transport and entity passed to it do not matter.
    const auto it = std::ranges::find_if(
        m_vecpstNetworkInterfaces, [&](const auto& rpstInterface) { return Reaches(*rpstInterface, rDestination); });
    const SNetworkInterface* const pstInterface =
        it != m_vecpstNetworkInterfaces.end() ? it->get() : Choose(rDestination, eINVALID_TRANSPORT, 0).m_pstInterface;
    if (pstInterface != nullptr)
    {
        rLocalAddr = pstInterface->m_address;
    }
    return pstInterface != nullptr;
}

JxResult CSipNetworkInterfaceList::GetLocalAddress(const CSocketAddr& rDestination, ESipTransport eTransport,
                                                   unsigned uEntityId, CSocketAddr& rLocalAddr, CHostPort* pHostPort,
                                                   bool* pbForced) const
{
    if (pbForced != nullptr)
    {
        *pbForced = false;
    }
    const SChoice stChoice = Choose(rDestination, eTransport, uEntityId);
    if (stChoice.m_pstInterface == nullptr)
    {
        return resFE_FAIL;
    }
    const SNetworkInterface& rstInterface = *stChoice.m_pstInterface;
    // Written even when the result below is a failure, and without a port.
    rLocalAddr = rstInterface.m_address;

    // Without a socket of its own, the answer names another one of the interface.
    const SListeningInfo* const pstListen = stChoice.m_pstListen != nullptr ? stChoice.m_pstListen
                                            : !rstInterface.m_vecpstListeningInfo.empty()
                                                ? rstInterface.m_vecpstListeningInfo.front().get()
                                                : nullptr;
    // A fitting socket gives success. An interface that reaches the destination without one gives
    // the warning, even if it has no sockets at all. The fallback interface is accepted with any
    // socket and fails without.
    const JxResult res = stChoice.m_pstListen != nullptr ? resS_OK
                         : stChoice.m_bReaches           ? resSW_SIPCORE_NO_LISTENING_INFO
                         : pstListen != nullptr          ? resS_OK
                                                         : resFE_FAIL;
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipNode<CSipNetworkInterfaceList>,
                 "CSipNetworkInterfaceList(%p)::GetLocalAddress-No listening port configured on network interface %p.",
                 this, static_cast<const void*>(&rstInterface));
    }
    if (pHostPort == nullptr)
    {
        return res;
    }
    // A forced address replaces host and port as a whole, whatever the sockets and the preference
    // for names say.
    if (rstInterface.m_pForcedVisibleAddress != nullptr)
    {
        *pHostPort = *rstInterface.m_pForcedVisibleAddress;
        if (pbForced != nullptr)
        {
            *pbForced = true;
        }
        return res;
    }
    pHostPort->SetHost(ms_eAddressTypePreference == ISipCoreConfig::ePREFER_FQDN && !rstInterface.m_vecstrFqdn.IsEmpty()
                           ? *rstInterface.m_vecstrFqdn[0]
                           : rstInterface.m_address.GetAddress(false));
    // With no socket on the interface the port in pHostPort stays as the caller passed it. The
    // default is judged by the transport of the entry found, which may differ from the one asked
    // for: TLS on 5061 is left out, TLS on 5060 is written.
    if (pstListen != nullptr)
    {
        pHostPort->SetPort(IsDefaultPort(pstListen->m_uPort, pstListen->m_eTransport)
                               ? CHostPort::ms_uUSE_SIP_DEFAULT_DONT_OUTPUT_PORT
                               : pstListen->m_uPort);
    }
    return res;
}

} // namespace JxTech
