#pragma once

#include "Network/CSocketAddr.h"
#include "SipParser/CSipPacketParser.h"
#include "SipTransport/CSipRoom.h"

#include <atomic>
#include <utility>

namespace JxTech
{

// A request or a response with where it came from, or where it goes.
//
// It is shared between threads by references and never deleted directly. Who has made it may change it until
// it is handed on; from then on everybody only reads it.
class CSipPacket : public CSipPacketParser
{
public:
    enum ERecordRouteProcessing
    {
        eCOPY_RECORD_ROUTE, // For responses that establish a dialog.
        eDONT_COPY_RECORD_ROUTE
    };

    static constexpr uint32_t uNO_SIZE_LIMIT = 0xFFFFFFFF;
    static constexpr int nQOS_UNCHANGED = -1;

    // Each constructor leaves one reference with the caller.

    // For a message that is being received.
    CSipPacket() = default;
    // A request without a Request-URI yet. The headers, which may be null, are moved into it.
    CSipPacket(const CString& rstrMethod, std::unique_ptr<CHeaderList> pExtraHeaders,
               std::unique_ptr<CSipMessageBody> pBody);
    // A response to a received request, addressed to its sender. Every response to one request has the same To
    // tag. The raw text of its Via may be dropped when the Via is to be written from its parsed value.
    CSipPacket(const CSipPacket& rRequest, uint16_t uStatusCode, const CString& rstrReason,
               ERecordRouteProcessing eRecordRoute, std::unique_ptr<CHeaderList> pExtraHeaders = nullptr,
               std::unique_ptr<CSipMessageBody> pBody = nullptr, bool bDropViaRawText = true);
    CSipPacket(const CSipPacket& rFrom); // Without the size limit.
    CSipPacket& operator=(const CSipPacket& rFrom);

    // Any thread. They answer the new count; the packet is gone at 0.
    int AddRef() const { return m_nReferences.fetch_add(1, std::memory_order_relaxed) + 1; }
    int Release() const;

    const CSocketAddr& GetLocalAddr() const { return m_localAddr; }
    void SetLocalAddr(const CSocketAddr& rAddr) { m_localAddr = rAddr; }
    const CSocketAddr& GetPeerAddr() const { return m_peerAddr; }
    void SetPeerAddr(const CSocketAddr& rAddr) { m_peerAddr = rAddr; }
    ESipTransport GetTransport() const { return m_eTransport; }
    void SetTransport(ESipTransport eTransport) { m_eTransport = eTransport; }

    // Its host is the name that a new TLS peer must prove.
    CSipUri& GetNextHopUri() { return m_nextHopUri; }
    const CSipUri& GetNextHopUri() const { return m_nextHopUri; }

    // The peer has named the next hop, and not the operator.
    bool IsNextHopOfPeer() const { return m_bNextHopOfPeer; }
    void SetNextHopOfPeer(bool bOfPeer) { m_bNextHopOfPeer = bOfPeer; }

    // Received over a connection whose peer was authenticated, or the answer to such a message.
    bool IsAuthenticatedConnection() const { return m_bAuthenticatedConnection; }
    void SetAuthenticatedConnection(bool bAuthenticated) { m_bAuthenticatedConnection = bAuthenticated; }

    // Received from a server to which the unit turns by itself, as to its registrar.
    bool IsFromServer() const { return m_bFromServer; }
    void SetFromServer(bool bFromServer) { m_bFromServer = bFromServer; }

    // Whether a connection may be opened to send it.
    bool AreNewConnectionsAllowed() const { return m_bNewConnectionsAllowed; }
    void AllowNewConnections(bool bAllow) { m_bNewConnectionsAllowed = bAllow; }

    // The most bytes that it may have when it is sent.
    uint32_t GetMaxSize() const { return m_uMaxSize; }
    void SetMaxSize(uint32_t uMaxSize) { m_uMaxSize = uMaxSize; }

    // The system's up-time after which it is not sent any more when it still waits for its connection.
    uint64_t GetSendUntilMs() const { return m_uSendUntilMs; }
    void SetSendUntilMs(uint64_t uUpTimeMs) const { m_uSendUntilMs = uUpTimeMs; }

    // 0: none is asked for.
    uint32_t GetPersistentConnectionId() const { return m_uPersistentConnectionId; }
    void SetPersistentConnectionId(uint32_t uId) { m_uPersistentConnectionId = uId; }

    // Which entity opens the connection, or has opened it (ISipCoreConfig::SetEntityId). 0: any, or the peer.
    unsigned GetOpener() const { return m_uOpener; }
    void SetOpener(unsigned uEntityId) { m_uOpener = uEntityId; }

    // The type of service that the socket takes on with this packet.
    int GetQualityOfService() const { return m_nQualityOfService; }
    void SetQualityOfService(int nQualityOfService) { m_nQualityOfService = nQualityOfService; }

    // Where received packets wait for those who serve them.
    static inline CSipRoom ms_waitingRoom{8 << 20};
    // For each piece of text that is received for it. False: there is no room, and the packet must be given up.
    bool Weigh(std::string_view text);
    // For those who serve it: however long they keep it, it holds up no other packet.
    void EndWaiting() const { m_waiting.Release(); }
    // The bytes that it takes when all that was received is parsed, roughly.
    size_t GetWeight() const { return m_uWeight; }

    // The request belongs to a dialog or a transaction that is known here. On the core thread.
    bool IsExpected() const { return m_bExpected; }
    void SetExpected() const { m_bExpected = true; }

    // For packets made from now on. Any thread.
    static void SetMaxForwards(unsigned uMaxForwards);
    static void AddUserAgentToRequests(bool bAdd);
    static void AddServerToResponses(bool bAdd);
    static void SetEntityId(const CString& rstrUserAgent, const CString& rstrServer); // Empty: that header is left out.

private:
    ~CSipPacket() override = default;

    void InsertEntityHeader(ESipHeaderType eType, const CHeaderList* pExtraHeaders);
    void TakeOver(std::unique_ptr<CHeaderList> pExtraHeaders, std::unique_ptr<CSipMessageBody> pBody);
    void CopyHeader(const CSipPacket& rRequest, ESipHeaderType eType);
    void AddToTag();
    void SetResponseAddress(const CSipPacket& rRequest);

    static constexpr size_t uEMPTY_WEIGHT = 2000;

    CSocketAddr m_localAddr;
    CSocketAddr m_peerAddr;
    ESipTransport m_eTransport = eINVALID_TRANSPORT;
    CSipUri m_nextHopUri;
    bool m_bNextHopOfPeer = false;
    bool m_bAuthenticatedConnection = false;
    bool m_bFromServer = false;
    bool m_bNewConnectionsAllowed = true;
    mutable bool m_bExpected = false;
    size_t m_uWeight = uEMPTY_WEIGHT;
    mutable CSipRoom::CClaim m_waiting;
    uint32_t m_uMaxSize = uNO_SIZE_LIMIT;
    mutable uint64_t m_uSendUntilMs = UINT64_MAX;
    uint32_t m_uPersistentConnectionId = 0;
    unsigned m_uOpener = 0;
    int m_nQualityOfService = nQOS_UNCHANGED;
    mutable std::atomic<int> m_nReferences{1};
};

// Holds one reference on a packet: CSipPacketPtr on a shared one, CNewSipPacketPtr on one that is being made.
template <typename TPacket>
class CPacketPtr
{
public:
    CPacketPtr() = default;
    CPacketPtr(std::nullptr_t) {}
    CPacketPtr(const CPacketPtr& rFrom) : CPacketPtr(Share(rFrom.m_p)) {}
    CPacketPtr(CPacketPtr&& rFrom) noexcept : m_p(rFrom.Detach()) {}
    template <typename TOther>
    CPacketPtr(CPacketPtr<TOther> from) : m_p(from.Detach())
    {
    }
    ~CPacketPtr() { Reset(); }
    CPacketPtr& operator=(CPacketPtr from) noexcept
    {
        std::swap(m_p, from.m_p);
        return *this;
    }

    // Takes over a reference that the caller holds.
    static CPacketPtr Attach(TPacket* p)
    {
        CPacketPtr owned;
        owned.m_p = p;
        return owned;
    }
    // Adds a reference of its own.
    static CPacketPtr Share(TPacket* p)
    {
        if (p != nullptr)
        {
            p->AddRef();
        }
        return Attach(p);
    }
    template <typename... TArguments>
    static CPacketPtr Make(TArguments&&... arguments)
    {
        return Attach(new TPacket(std::forward<TArguments>(arguments)...));
    }

    TPacket* Get() const { return m_p; }
    TPacket* operator->() const { return m_p; }
    TPacket& operator*() const { return *m_p; }
    explicit operator bool() const { return m_p != nullptr; }

    TPacket* Detach() { return std::exchange(m_p, nullptr); }
    void Reset()
    {
        if (TPacket* p = Detach(); p != nullptr)
        {
            p->Release();
        }
    }

private:
    TPacket* m_p = nullptr;
};
using CSipPacketPtr = CPacketPtr<const CSipPacket>;
using CNewSipPacketPtr = CPacketPtr<CSipPacket>;

JxResult InitializeCSipPacket();
void FinalizeCSipPacket();

} // namespace JxTech
