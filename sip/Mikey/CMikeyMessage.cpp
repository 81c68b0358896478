/*
 * Turns a message into bytes and back. For sending, the owner fills the public members, calls
 * GenerateMessage, which lays out the header and the chain of payloads with zeros for the MAC, and
 * then WriteMac, which fills in those zeros. For receiving, ParseMessage fills the same members
 * and keeps the bytes, over which CheckMac then calculates the MAC again. Both MAC methods take
 * the last 20 bytes for the MAC, so the payload that holds it has to end the message.
 */
#include "Mikey/CMikeyMessage.h"

#include "Cap/ByteCursor.h"
#include "Crypto/CHMac.h"
#include "Mikey/CMikeyText.h"
#include "Mikey/MikeyResults.h"

#include <openssl/crypto.h>

namespace JxTech
{

namespace
{

constexpr uint8_t uVERIFICATION_FLAG = 0x80; // Beside the pseudo-random function.
// The index of this byte in the header, behind version and data type.
constexpr size_t uNEXT_PAYLOAD_OF_HEADER = 2;
// Policy number, SSRC and ROC: 1 + 4 + 4 bytes.
constexpr size_t uMAP_ENTRY_SIZE = 9;
constexpr unsigned uRESERVED_SIZE_OF_ERROR = 2;

} // namespace

// Chains the payloads: each begins with the type of the one behind it.
class CMikeyMessage::CWriter : public CByteWriter
{
public:
    using CByteWriter::CByteWriter;

    // Writes the type into the byte that the payload before left open, then opens a new one. With
    // a header of 10 bytes, the first call sets byte 2 and writes ePT_LAST at index 10; the second
    // call sets byte 10. The last payload keeps its ePT_LAST, which ends the chain.
    void BeginPayload(EPayloadType eType)
    {
        m_rblob.GetFirstIndexPtr()[m_uNextPayload] = eType;
        m_uNextPayload = m_rblob.GetSize();
        Write<uint8_t>(ePT_LAST);
    }

private:
    size_t m_uNextPayload = uNEXT_PAYLOAD_OF_HEADER;
};

// The reset comes first, so the bytes must not be those of this same message. After a failure the
// members keep what was parsed so far, but GetBytes is empty.
JxResult CMikeyMessage::ParseMessage(std::span<const uint8_t> bytes)
{
    *this = CMikeyMessage();

    CByteReader reader(bytes);
    const JxResult res = ParsePayloads(reader, [](unsigned, size_t) {});
    if (JxSucceeded(res)) // Else a payload may have a wrong length and reach into the keys.
    {
        // Of 120 bytes with 4 behind the last payload, 116 are kept. CheckMac needs this cut, as
        // it looks for the MAC at the end. The bytes must be set before the trace, which lists the
        // payloads from them.
        m_blobBytes = CBlob(bytes.data(), static_cast<unsigned>(bytes.size() - reader.GetRemaining()));
        CMikeyMessageTracer::TraceMessage("Received MIKEY message:", *this);
    }
    return res;
}

// Fills the members on the way, also when only the sizes are wanted. The payload that fails is
// still reported to onPayload before the loop ends.
template <typename TFunction>
JxResult CMikeyMessage::ParsePayloads(CByteReader& rReader, const TFunction& onPayload)
{
    const size_t uMessageSize = rReader.GetRemaining();
    uint8_t uType = ePT_LAST;
    JxResult res = ParseHeader(rReader, uType);
    onPayload(ePT_HEADER, uMessageSize - rReader.GetRemaining());
    while (JxSucceeded(res) && uType != ePT_LAST)
    {
        const uint8_t uNextType = rReader.Read();
        // Taken behind the byte with the next type, which the size thus leaves out: an identity of
        // 10 bytes counts 1 + 2 + 10 = 13.
        const size_t uSize = rReader.GetRemaining();
        res = ParsePayload(uType, rReader);
        // Ends up as the last payload that is not a general extension.
        m_uLastPayload = uType == ePT_GENERAL_EXT ? m_uLastPayload : uType;
        if (JxSucceeded(res) && rReader.HasFailed())
        {
            JxTrace2(nullptr, g_stMikey,
                     "CMikeyMessage(%p)::ParseMessage-a payload of type %u is longer than the message", this, uType);
            res = resFE_INVALID_ARGUMENT;
        }
        onPayload(uType, uSize - rReader.GetRemaining());
        uType = uNextType;
    }
    return res;
}

// Reads the 10 fixed bytes, then the map. A flag byte of 0x81 means that a response is wanted and
// that the pseudo-random function is 1.
JxResult CMikeyMessage::ParseHeader(CByteReader& rReader, uint8_t& ruNextPayload)
{
    m_uVersion = rReader.Read();
    m_uDataType = rReader.Read();
    ruNextPayload = rReader.Read();
    const uint8_t uFlags = rReader.Read();
    m_bVerification = (uFlags & uVERIFICATION_FLAG) != 0;
    m_uPseudoRandomFunction = uFlags & ~uVERIFICATION_FLAG;
    m_uCsbId = rReader.Read<uint32_t>();
    const size_t uCryptoSessions = rReader.Read();
    m_uMapType = rReader.Read();
    // The count comes from the sender, so the map must fit before it is read: 2 sessions need 18
    // more bytes. The entries are read in the same form whatever the map type.
    if (rReader.HasFailed() || rReader.GetRemaining() < uCryptoSessions * uMAP_ENTRY_SIZE)
    {
        JxTrace2(nullptr, g_stMikey, "CMikeyHeader (%p) - ::Parse() remaining size too small", this);
        return resFE_INVALID_ARGUMENT;
    }
    m_vecMap.reserve(uCryptoSessions);
    while (m_vecMap.size() < uCryptoSessions)
    {
        SMapEntry& rstEntry = m_vecMap.emplace_back();
        rstEntry.m_uPolicyNumber = rReader.Read();
        rstEntry.m_uSsrc = rReader.Read<uint32_t>();
        rstEntry.m_uRoc = rReader.Read<uint32_t>();
    }
    return resS_OK;
}

// What is cut off shows in the reader.
JxResult CMikeyMessage::ParsePayload(uint8_t uType, CByteReader& rReader)
{
    switch (uType)
    {
    case ePT_KEMAC:
        m_uEncryptionAlgorithm = rReader.Read();
        m_blobEncryptedData = rReader.ReadBlob<uint16_t>();
        // An unknown MAC algorithm has its own result here, while in a V payload it is a plain
        // failure.
        return ParseMac(rReader) ? resS_OK : resFE_MIKEY_INVALID_MAC;

    case ePT_V:
        return ParseMac(rReader) ? resS_OK : resFE_FAIL;

    case ePT_T:
    {
        STimestamp& rstTimestamp = m_vecTimestamps.emplace_back();
        rstTimestamp.m_uType = rReader.Read();
        // The type decides whether 4 or 8 bytes follow, so an unknown one leaves no way to find
        // the next payload.
        if (rstTimestamp.m_uType > STimestamp::eCOUNTER)
        {
            JxTrace2(nullptr, g_stMikey, "CMikeyTimestamp (%p) - ::Parse() invalid timestamp type", this);
            return resFE_INVALID_STATE;
        }
        rstTimestamp.m_uValue =
            rstTimestamp.m_uType == STimestamp::eCOUNTER ? rReader.Read<uint32_t>() : rReader.Read<uint64_t>();
        return resS_OK;
    }

    case ePT_ID:
    {
        CMikeyIdentity& rIdentity = m_vecIdentities.emplace_back();
        rIdentity.m_uType = rReader.Read();
        rIdentity.m_blobIdentity = rReader.ReadBlob<uint16_t>();
        return resS_OK;
    }

    case ePT_SP:
    {
        CMikeySecurityPolicy& rPolicy = m_vecPolicies.emplace_back();
        rPolicy.m_uNumber = rReader.Read();
        rPolicy.m_uSecurityProtocol = rReader.Read();
        // The length is read first, and the policy then gets just that many bytes to parse.
        return rPolicy.ParseParameters(rReader.ReadBytes(rReader.Read<uint16_t>()));
    }

    case ePT_RAND:
        m_vecblobRandoms.push_back(rReader.ReadBlob<uint8_t>());
        return resS_OK;

    case ePT_ERR:
        m_vecuErrors.push_back(rReader.Read());
        rReader.ReadBytes(uRESERVED_SIZE_OF_ERROR);
        return resS_OK;

    case ePT_GENERAL_EXT:
    {
        SGeneralExtension& rstExtension = m_vecGeneralExtensions.emplace_back();
        rstExtension.m_uType = rReader.Read();
        rstExtension.m_blobData = rReader.ReadBlob<uint16_t>();
        return resS_OK;
    }

    // Payloads have no common length field, so an unknown one cannot be skipped and ends the
    // parsing.
    default:
        JxTrace2(nullptr, g_stMikey, "CMikeyMessage (%p) - ::ParseMessage() Unknown payload received. Its type is %u.",
                 this, uType);
        return resFE_FAIL;
    }
}

bool CMikeyMessage::ParseMac(CByteReader& rReader)
{
    m_uMacAlgorithm = rReader.Read();
    if (m_uMacAlgorithm > SMikeySettings::eMA_HMAC_SHA_1_160)
    {
        JxTrace2(nullptr, g_stMikey, "CMikeyMessage(%p)::ParseMac-unknown MAC algorithm %u", this, m_uMacAlgorithm);
        return false;
    }
    // The MAC is passed over and not stored. CheckMac finds it in the kept bytes.
    rReader.ReadBytes(m_uMacAlgorithm == SMikeySettings::eMA_NULL ? 0 : uMAC_SIZE);
    return true;
}

// The order of the blocks is the order in the message. The header must come first because
// BeginPayload writes into it, and the payload with the MAC must come last. The trace at the end
// still shows the message before WriteMac.
JxResult CMikeyMessage::GenerateMessage()
{
    m_blobBytes.EraseAll();
    CWriter writer(m_blobBytes);
    GenerateHeader(writer);
    for (const SGeneralExtension& rstExtension : m_vecGeneralExtensions)
    {
        writer.BeginPayload(ePT_GENERAL_EXT);
        writer.Write(rstExtension.m_uType);
        writer.WriteBlob<uint16_t>(rstExtension.m_blobData);
    }
    for (const STimestamp& rstTimestamp : m_vecTimestamps)
    {
        writer.BeginPayload(ePT_T);
        writer.Write(rstTimestamp.m_uType);
        if (rstTimestamp.m_uType == STimestamp::eCOUNTER)
        {
            writer.Write(static_cast<uint32_t>(rstTimestamp.m_uValue));
        }
        else
        {
            writer.Write(rstTimestamp.m_uValue);
        }
    }
    for (const CBlob& rblobRandom : m_vecblobRandoms)
    {
        writer.BeginPayload(ePT_RAND);
        writer.WriteBlob<uint8_t>(rblobRandom);
    }
    for (const CMikeyIdentity& rIdentity : m_vecIdentities)
    {
        writer.BeginPayload(ePT_ID);
        writer.Write(rIdentity.m_uType);
        writer.WriteBlob<uint16_t>(rIdentity.m_blobIdentity);
    }
    for (const uint8_t uError : m_vecuErrors)
    {
        writer.BeginPayload(ePT_ERR);
        writer.Write(uError);
        writer.Write<uint16_t>(0);
    }
    for (const CMikeySecurityPolicy& rPolicy : m_vecPolicies)
    {
        writer.BeginPayload(ePT_SP);
        writer.Write(rPolicy.m_uNumber);
        writer.Write(rPolicy.m_uSecurityProtocol);
        writer.WriteBlob<uint16_t>(rPolicy.GetParameters());
    }
    GenerateLastPayload(writer);
    if (writer.HasFailed())
    {
        return resFE_INVALID_ARGUMENT;
    }
    CMikeyMessageTracer::TraceMessage("MIKEY message to send:", *this);
    return resS_OK;
}

void CMikeyMessage::GenerateHeader(CWriter& rWriter) const
{
    rWriter.Write(m_uVersion);
    rWriter.Write(m_uDataType);
    // Stays ePT_LAST only if no payload follows; the first BeginPayload overwrites it.
    rWriter.Write<uint8_t>(ePT_LAST);
    rWriter.Write(static_cast<uint8_t>(m_uPseudoRandomFunction | (m_bVerification ? uVERIFICATION_FLAG : 0)));
    rWriter.Write(m_uCsbId);
    rWriter.Write(static_cast<uint8_t>(m_vecMap.size()));
    rWriter.Write(m_uMapType);
    for (const SMapEntry& rstEntry : m_vecMap)
    {
        rWriter.Write(rstEntry.m_uPolicyNumber);
        rWriter.Write(rstEntry.m_uSsrc);
        rWriter.Write(rstEntry.m_uRoc);
    }
}

// With any other value of m_uLastPayload nothing is added, and the message has no place for a MAC.
void CMikeyMessage::GenerateLastPayload(CWriter& rWriter) const
{
    constexpr uint8_t auNO_MAC[uMAC_SIZE] = {};

    if (m_uLastPayload != ePT_KEMAC && m_uLastPayload != ePT_V)
    {
        return;
    }
    rWriter.BeginPayload(static_cast<EPayloadType>(m_uLastPayload));
    if (m_uLastPayload == ePT_KEMAC)
    {
        rWriter.Write(m_uEncryptionAlgorithm);
        rWriter.WriteBlob<uint16_t>(m_blobEncryptedData);
    }
    rWriter.Write(m_uMacAlgorithm);
    if (m_uMacAlgorithm != SMikeySettings::eMA_NULL)
    {
        // Holds the place, so that WriteMac can fill it without changing the size.
        rWriter.WriteBytes(auNO_MAC);
    }
}

// Covers the MAC too, so the hash of a message to send changes with WriteMac.
CMikeyDigest CMikeyMessage::GetMessageHash() const
{
    CMikeyDigest digest;
    CSha1 sha1;
    sha1.Begin();
    sha1.Update(&m_blobBytes);
    sha1.End(digest.data());
    return digest;
}

CMikeyMessage::EMessageType CMikeyMessage::GetMessageType() const
{
    constexpr EMessageType aeTYPES[] = {eMT_INITIATE, eMT_RESPONSE, eMT_INITIATE, eMT_RESPONSE, eMT_INITIATE,
                                        eMT_RESPONSE, eMT_ERROR,    eMT_INITIATE, eMT_RESPONSE};
    // Data type 6 gives eMT_ERROR; from 9 up the result is eMT_UNKNOWN, whose value 3 picks the
    // last name in DumpToString.
    return m_uDataType < std::size(aeTYPES) ? aeTYPES[m_uDataType] : eMT_UNKNOWN;
}

void CMikeyMessage::DumpToString(CString& rstrText, bool bIndent) const
{
    constexpr const char* apszTYPES[] = {"eMT_ERROR", "eMT_INITIATE", "eMT_RESPONSE", "Unknown message type"};

    CMikeyText text(rstrText, "IMikeyMessage", this, bIndent);
    text.Add("Crypto session bundle ID = %u\n", m_uCsbId);
    text.Add("Message Type = %s (%u)\n", apszTYPES[GetMessageType()], GetMessageType());
    text.AddObjects("GeneralExtension", m_vecGeneralExtensions, "No GeneralExtensions.\n");
    for (const CMikeyIdentity& rIdentity : m_vecIdentities)
    {
        text.AddObject(rIdentity);
    }
    if (m_vecIdentities.empty())
    {
        text.Add("No PeerIdentity.\n");
    }
    if (m_blobBytes.IsEmpty())
    {
        text.Add("No Payloads.\n");
        return;
    }

    text.Add("Payloads:\n");
    unsigned uPayload = 0;
    CByteReader reader(m_blobBytes.Span());
    // Parses the bytes again to get the sizes. A temporary message takes the parsed values, as
    // this one is const and already holds them. The header becomes Payload[0]; general extensions
    // are left out because they are listed above.
    CMikeyMessage().ParsePayloads(reader, [&](unsigned uType, size_t uSize) {
        if (uType != ePT_GENERAL_EXT)
        {
            text.Add("Payload[%u]:\n", uPayload++);
            text.AddPart(uType, uSize);
        }
    });
}

void CMikeyMessage::SGeneralExtension::DumpToString(CString& rstrText, bool bIndent) const
{
    constexpr unsigned uHEADER_SIZE = 3; // Type and length.

    CMikeyText text(rstrText, "IMikeyGeneralExtension", this, bIndent);
    text.Add("ExtensionType Type = %u\n", m_uType);
    text.AddPart(ePT_GENERAL_EXT, uHEADER_SIZE + m_blobData.GetSize());
    text.AddBytes("General Extension:Data", m_blobData);
}

// Call it after GenerateMessage, with a KEMAC or V payload and a MAC algorithm other than
// eMA_NULL. Otherwise the last 20 bytes are something else and get overwritten.
JxResult CMikeyMessage::WriteMac(const CBlob& rblobKey, std::initializer_list<std::span<const uint8_t>> rest)
{
    CMikeyDigest mac;
    const JxResult res = CalculateMac(rblobKey, rest, mac);
    if (JxSucceeded(res))
    {
        std::copy(mac.begin(), mac.end(), m_blobBytes.GetFirstIndexPtr() + m_blobBytes.GetSize() - uMAC_SIZE);
    }
    return res;
}

bool CMikeyMessage::CheckMac(const CBlob& rblobKey, std::initializer_list<std::span<const uint8_t>> rest) const
{
    CMikeyDigest mac;
    // CalculateMac fails for fewer than 20 bytes, so it must stand first: last() needs that many.
    // CRYPTO_memcmp takes the same time wherever the first difference is, unlike memcmp.
    const bool bAuthentic = JxSucceeded(CalculateMac(rblobKey, rest, mac)) &&
                            CRYPTO_memcmp(mac.data(), m_blobBytes.Span().last(uMAC_SIZE).data(), uMAC_SIZE) == 0;
    if (!bAuthentic)
    {
        JxTrace2(nullptr, g_stMikey, "CMikeyMessage(%p)::CheckMac-message authentication failed", this);
    }
    return bAuthentic;
}

// Of a message of 100 bytes the first 80 go in, then the rest in the order given. Sender and
// receiver must pass the same rest in the same order.
JxResult CMikeyMessage::CalculateMac(const CBlob& rblobKey, std::initializer_list<std::span<const uint8_t>> rest,
                                     CMikeyDigest& rMac) const
{
    // Must come before the subtraction below, which is unsigned and would wrap for a shorter
    // message.
    if (rblobKey.IsEmpty() || m_blobBytes.GetSize() < uMAC_SIZE)
    {
        JxTrace2(nullptr, g_stMikey, "CMikeyMessage(%p)::CalculateMac-no key or no message", this);
        return resFE_FAIL;
    }
    CSha1Mac hmac;
    JxResult res = hmac.Begin(&rblobKey);
    // The worst result is carried along, so a failure in an early step is not hidden by a later
    // success.
    res = JxRGetWorstOf(res, hmac.Update(m_blobBytes.GetFirstIndexPtr(), m_blobBytes.GetSize() - uMAC_SIZE));
    for (const std::span<const uint8_t> bytes : rest)
    {
        res = JxRGetWorstOf(res, hmac.Update(bytes.data(), static_cast<unsigned>(bytes.size())));
    }
    return JxRGetWorstOf(res, hmac.End(rMac.data()));
}

} // namespace JxTech
