#pragma once

#include "Cap/CVector.h"
#include "SipTransport/CSipTransportSvc.h"

#include <map>
#include <optional>
#include <vector>

namespace JxTech
{

// The service next to the sockets: makes packets of received bytes, and bytes of packets to send.
//
// A request that cannot be accepted is answered here and goes no further.
class CSipParserSvc : public CSipTransportSvc
{
public:
    static constexpr unsigned uDEFAULT_MAX_PAYLOAD_SIZE = 1024;
    static constexpr unsigned uDEFAULT_MAX_RECEIVE_PACKET_SIZE = 65536;
    // Of one message, with the headers of its URIs.
    static constexpr unsigned uMAX_MESSAGE_PARAMETERS = 500;

    // Settings; they belong to the transport thread.
    static inline unsigned ms_uMaxPayloadSize = uDEFAULT_MAX_PAYLOAD_SIZE;
    static inline unsigned ms_uMaxReceivePacketSize =
        uDEFAULT_MAX_RECEIVE_PACKET_SIZE; // Of start line and headers on a stream.
    static inline bool ms_b64bitsSequenceNumberSupported = false;
    // See every received message: as it came, before its headers are read, and when it has been accepted.
    static inline void (*ms_pfnTransportPacketInspector)(CSipPacket& rPacket) = nullptr;
    static inline void (*ms_pfnTransportPacketModifier)(CSipPacket& rPacket) = nullptr;

    // With it, a response with several Vias is accepted only when the stateless proxy of this stack made the top
    // one, with one of the keys. Null: no keys.
    static JxResult SetUaResponseMultipleViasCheck(bool bEnable, std::unique_ptr<CVector<CString>> pvecstrServerKeys);
    // Accepts responses to whatever address they name.
    static void IgnoreTopViaSentByInReceivedResponses(bool bIgnore) { ms_bIgnoreTopViaSentBy = bIgnore; }

    // A stateless proxy keeps where a request came from in the branch of its Via. This scrambles those bytes with
    // the packet's Call-ID and the key, and does the reverse. Nothing comes out without a Call-ID or a key.
    static void GenerateViaKey(const CString& rstrServerKey, const CSipPacket& rPacket, const uint8_t* puData,
                               unsigned uLength, CBlob& rblobOut);
    // Addresses a response as its top Via's branch tells. On failure the packet stays as it is. What the check
    // above has done already can be skipped.
    static JxResult UpdatePacketInfoFromViaBranch(const CString& rstrServerKey, CSipPacket& rPacket,
                                                  bool bSkipWhenCheckEnabled);

    ~CSipParserSvc() override;

    void Release() override { delete this; }

    void AddListenAddress(const CString& rstrAddress, uint16_t uPort, const CVector<CString>* pvecstrAliases);
    void RemoveListenAddress(const CString& rstrAddress, uint16_t uPort, const CVector<CString>* pvecstrAliases);

    // Takes all bytes out of the principal buffer; there is no packet yet.
    void ReceivedFromNetwork(const CSipPacket* pPacket, CSipClientSocket* pSource) override;
    JxResult SendToNetwork(const CSipPacket& rPacket, CSipClientSocket* pSocket, ISipTransportUser* pUser,
                           void* pOpaque) override;
    void SocketError(CSipClientSocket& rSocket, JxResult res) override;
    void SocketClosed(CSipClientSocket& rSocket, ISipTransportObserver::EClosureType eClosureType) override;

protected:
    JxResult SpecificShutdown(ISipTransportUser* pUser, void* pOpaque) override;

private:
    friend JxResult InitializeCSipParserSvc();
    friend void FinalizeCSipParserSvc();

    using ListenAddress = std::pair<CString, uint16_t>; // In lower case.

    static inline bool ms_bUaResponseMultipleViasCheck = false;
    static inline bool ms_bIgnoreTopViaSentBy = false;
    static inline std::unique_ptr<CVector<CString>> ms_pvecstrServerKeys;

    void HandleDatagramReception(CSipClientSocket& rSocket, const char* pc, const char* pcEnd);
    void HandleStreamReception(CSipClientSocket& rSocket, const char* pc, const char* pcEnd);
    JxResult ReceiveStart(CSipClientSocket& rSocket, const char*& rpc, const char* pcEnd);
    JxResult ReceiveHeaders(CSipClientSocket& rSocket, const char*& rpc, const char* pcEnd);
    JxResult ReceiveBody(CSipClientSocket& rSocket, const char*& rpc, const char* pcEnd);
    void Deliver(CSipPacket& rPacket, CSipClientSocket& rSocket);
    void NoteServer(const CSipPacket& rSent);

    JxResult ValidateHeaders(CSipPacket& rPacket, size_t uParameters, CString& rstrReason) const;
    JxResult CommitHeaders(CSipPacket& rPacket, CString& rstrReason) const;
    JxResult ValidateHeader(CSipPacket& rPacket, ESipHeaderType eType, CString& rstrReason) const;
    JxResult ValidateCSeq(CSipPacket& rPacket) const;
    JxResult ValidateVia(CSipPacket& rPacket, CString& rstrReason) const;
    JxResult ValidateViaSentBy(const CSipHeader& rVia) const;
    JxResult ValidateMultipleVias(CSipPacket& rPacket, const CSipHeader& rVia, CString& rstrReason) const;
    // The size of the body. A datagram without Content-Length has all that is left as its body.
    JxResult VerifyContentLength(CSipPacket& rPacket, unsigned uAvailable, unsigned& ruLength) const;
    void SendErrorResponse(const CSipPacket& rPacket, CSipClientSocket& rSocket, const CString& rstrReason,
                           JxResult res);

    std::map<ListenAddress, unsigned> m_mapListenAddresses; // With the number of their additions.
    CBlob m_blobOut;                                        // The message that is being sent.
};

JxResult InitializeCSipParserSvc();
void FinalizeCSipParserSvc();

} // namespace JxTech
