#pragma once

#include "Resolver/DnsRecords.h"

#include <span>
#include <variant>

namespace JxTech
{

// A DNS message as it came from a name server.
struct CDnsPacket
{
    enum EType : uint16_t
    {
        eA = 1,
        eNS = 2,
        eCNAME = 5,
        eSOA = 6,
        ePTR = 12,
        eAAAA = 28,
        eSRV = 33,
        eNAPTR = 35
    };

    enum EResponseCode : uint8_t
    {
        eNOERROR = 0,
        eFORMERR = 1,
        eSERVFAIL = 2,
        eNXDOMAIN = 3,
        eNOTIMP = 4,
        eREFUSED = 5,
        eNOTAUTH = 9,
        eNOTZONE = 10
    };

    static constexpr uint16_t uCLASS_INTERNET = 1;
    static constexpr uint16_t uIS_RESPONSE = 0x8000; // In the flags.
    static constexpr unsigned uMAX_DOMAIN_NAME_SIZE = 255;

    struct SQuestion
    {
        CString strName; // Without a final dot.
        uint16_t uType = 0;
        uint16_t uClass = uCLASS_INTERNET;

        bool operator==(const SQuestion& rOther) const;
    };

    struct SSoaRecordData
    {
        CString strPrimaryServer;
        CString strMailbox;
        uint32_t uSerial = 0;
        uint32_t uRefresh = 0;
        uint32_t uRetry = 0;
        uint32_t uExpire = 0;
        uint32_t uMinimum = 0;
    };

    // Addresses for A and AAAA, a name for NS, CNAME and PTR. Nothing for other types and for unusable data.
    using TData = std::variant<std::monostate, CSocketAddr, CString, SSoaRecordData, SSrvRecord, SNaptrRecord>;

    struct SRecord
    {
        CString strName;
        uint16_t uType = 0;
        uint16_t uClass = uCLASS_INTERNET;
        uint32_t uTimeToLiveS = 0;
        TData data;
    };

    // Reads a message into a new packet. After a failure the packet holds what came before the fault.
    JxResult Parse(std::span<const uint8_t> message);

    EResponseCode GetResponseCode() const { return static_cast<EResponseCode>(uFlags & 0xF); }
    // A name server knows what was asked, or that there is none. An empty packet stands for silence.
    bool IsAnswer() const
    {
        return (uFlags & uIS_RESPONSE) != 0 && (GetResponseCode() == eNOERROR || GetResponseCode() == eNXDOMAIN);
    }

    uint16_t uIdentifier = 0;
    uint16_t uFlags = 0;
    CList<SQuestion> lstQuestions;
    CList<SRecord> lstAnswers;
    CList<SRecord> lstAuthorities;
    CList<SRecord> lstAdditionals;
};

// Case does not matter in domain names.
inline bool IsSameDomainName(const CString& rstrA, const CString& rstrB)
{
    return rstrA.GetSize() == rstrB.GetSize() && rstrA.CaseInsCmp(rstrB.CStr()) == 0;
}

inline bool CDnsPacket::SQuestion::operator==(const SQuestion& rOther) const
{
    return uType == rOther.uType && uClass == rOther.uClass && IsSameDomainName(strName, rOther.strName);
}

} // namespace JxTech
