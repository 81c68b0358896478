#pragma once

#include "Mikey/CMikey.h"
#include "Mikey/CMikeySecurityPolicy.h"

#include <initializer_list>
#include <vector>

namespace JxTech
{

class CByteReader;

// A MIKEY message (RFC 3830): its payloads, and the bytes that carry them.
//
// The crypto session bundle fills in what it sends and judges what it receives: a parsed message may hold
// any payload any number of times.
class CMikeyMessage
{
public:
    enum EMessageType
    {
        eMT_ERROR = 0,
        eMT_INITIATE = 1,
        eMT_RESPONSE = 2,
        eMT_UNKNOWN
    };

    enum EDataType : uint8_t
    {
        eDT_PRE_SHARED_KEY = 0,
        eDT_PRE_SHARED_KEY_VERIFICATION = 1,
        eDT_ERROR = 6
    };

    enum EPayloadType : uint16_t
    {
        ePT_LAST = 0,
        ePT_KEMAC = 1,
        ePT_T = 5,
        ePT_ID = 6,
        ePT_V = 9,
        ePT_SP = 10,
        ePT_RAND = 11,
        ePT_ERR = 12,
        ePT_GENERAL_EXT = 21,
        ePT_HEADER = 0xFFFF // Only in descriptions.
    };

    static constexpr uint8_t uVERSION = 1;
    static constexpr unsigned uMAC_SIZE = 20;

    struct SMapEntry
    {
        uint8_t m_uPolicyNumber;
        uint32_t m_uSsrc;
        uint32_t m_uRoc;
    };

    struct STimestamp
    {
        enum EType : uint8_t
        {
            eNTP_UTC = 0,
            eNTP = 1,
            eCOUNTER = 2
        };

        uint8_t m_uType = eNTP_UTC;
        uint64_t m_uValue = 0; // NTP: seconds since 1900 in the high word, the fraction in the low word.
    };

    struct SGeneralExtension
    {
        void DumpToString(CString& rstrText, bool bIndent) const;

        uint8_t m_uType;
        CBlob m_blobData;
    };

    // Bytes behind the last payload are left out.
    JxResult ParseMessage(std::span<const uint8_t> bytes);

    // Builds the bytes, with zeros where the MAC goes. Refuses what does not fit its length field.
    JxResult GenerateMessage();

    const CBlob& GetBytes() const { return m_blobBytes; }
    CMikeyDigest GetMessageHash() const;
    EMessageType GetMessageType() const;

    // The MAC at the end of the bytes, over all before it and the rest. With an empty key both fail.
    JxResult WriteMac(const CBlob& rblobKey, std::initializer_list<std::span<const uint8_t>> rest = {});
    bool CheckMac(const CBlob& rblobKey, std::initializer_list<std::span<const uint8_t>> rest = {}) const;

    void DumpToString(CString& rstrText, bool bIndent) const;

    uint8_t m_uVersion = uVERSION;
    uint8_t m_uDataType = eDT_PRE_SHARED_KEY;
    bool m_bVerification = false; // The initiator wants a response.
    uint8_t m_uPseudoRandomFunction = 0;
    uint32_t m_uCsbId = 0;
    uint8_t m_uMapType = 0;          // The map is meaningless unless it is 0.
    std::vector<SMapEntry> m_vecMap; // One for each crypto session.

    std::vector<SGeneralExtension> m_vecGeneralExtensions;
    std::vector<STimestamp> m_vecTimestamps;
    std::vector<CBlob> m_vecblobRandoms;
    std::vector<CMikeyIdentity> m_vecIdentities;
    std::vector<uint8_t> m_vecuErrors;
    std::vector<CMikeySecurityPolicy> m_vecPolicies;

    uint8_t m_uLastPayload = ePT_LAST; // When building: ePT_KEMAC, ePT_V or neither.
    uint8_t m_uEncryptionAlgorithm = SMikeySettings::eEA_NULL;
    CBlob m_blobEncryptedData;
    uint8_t m_uMacAlgorithm = SMikeySettings::eMA_NULL; // Of the KEMAC or V payload.

private:
    class CWriter;

    // Calls with the type and the size of each payload, the header first.
    template <typename TFunction>
    JxResult ParsePayloads(CByteReader& rReader, const TFunction& onPayload);
    JxResult ParseHeader(CByteReader& rReader, uint8_t& ruNextPayload);
    JxResult ParsePayload(uint8_t uType, CByteReader& rReader);
    bool ParseMac(CByteReader& rReader);
    void GenerateHeader(CWriter& rWriter) const;
    void GenerateLastPayload(CWriter& rWriter) const;
    JxResult CalculateMac(const CBlob& rblobKey, std::initializer_list<std::span<const uint8_t>> rest,
                          CMikeyDigest& rMac) const;

    CBlob m_blobBytes;
};

} // namespace JxTech
