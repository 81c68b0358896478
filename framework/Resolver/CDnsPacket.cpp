#include "Resolver/CDnsPacket.h"

#include "Basic/FrameworkTraceNodes.h"

#include <resolv.h>

namespace JxTech
{

namespace
{

using TData = CDnsPacket::TData;

// Reads a message field by field. Nothing is read past the end, which is that of the record's data while those
// are read.
class CReader
{
public:
    explicit CReader(std::span<const uint8_t> message) : m_message(message), m_uEnd(message.size()) {}

    size_t GetUnread() const { return m_uEnd - m_uPosition; }

    // Null, and nothing moves, when fewer bytes are left.
    const uint8_t* Read(size_t uSize)
    {
        if (uSize > GetUnread())
        {
            return nullptr;
        }
        m_uPosition += uSize;
        return m_message.data() + m_uPosition - uSize;
    }

    template <typename... T>
    bool ReadNumbers(T&... rNumbers)
    {
        const uint8_t* pu = Read((sizeof(T) + ...));
        if (pu == nullptr)
        {
            return false;
        }
        const auto take = [&pu]<typename TNumber>(TNumber& rNumber) {
            rNumber = 0;
            for (size_t u = 0; u < sizeof(TNumber); ++u)
            {
                rNumber = static_cast<TNumber>(rNumber << 8 | *pu++);
            }
        };
        (take(rNumbers), ...);
        return true;
    }

    // A character-string: a length and that many bytes.
    bool ReadText(CString& rstrText)
    {
        uint8_t uLength = 0;
        const uint8_t* const pu = ReadNumbers(uLength) ? Read(uLength) : nullptr;
        return pu != nullptr && JxSucceeded(rstrText.Assign({reinterpret_cast<const char*>(pu), uLength}));
    }

    // A domain name, which may go on in an earlier part of the message.
    bool ReadName(CString& rstrName)
    {
        char szName[CDnsPacket::uMAX_DOMAIN_NAME_SIZE];
        const uint8_t* const puStart = m_message.data();
        const int nSize = GetUnread() == 0 ? -1
                                           : dn_expand(puStart, puStart + m_message.size(), puStart + m_uPosition,
                                                       szName, sizeof szName);
        if (nSize < 0 || Read(static_cast<size_t>(nSize)) == nullptr)
        {
            JxTrace2(nullptr, g_stFrameworkResolver, "CUnixResolver(%p)::ExpandName-%s", this,
                     JxResultGetMsgStr(resFE_FAIL));
            return false;
        }
        rstrName = szName;
        return true;
    }

    bool ReadEntry(CDnsPacket::SQuestion& rQuestion)
    {
        if (!ReadName(rQuestion.strName) || !ReadNumbers(rQuestion.uType, rQuestion.uClass))
        {
            JxTrace2(nullptr, g_stFrameworkResolver, "CResolverCore(%p)::ParseQuestion-invalid name.", this);
            return false;
        }
        return true;
    }

    // False when the record does not fit in the message. One with unusable data stays, without them.
    bool ReadEntry(CDnsPacket::SRecord& rRecord);

    template <typename T>
    bool ReadSection(CList<T>& rlst, unsigned uCount)
    {
        for (; uCount > 0; --uCount)
        {
            T entry;
            if (!ReadEntry(entry))
            {
                return false;
            }
            rlst.Append(std::move(entry));
        }
        return true;
    }

private:
    // Answers what is wrong, null when nothing is.
    const char* ReadData(uint16_t uType, TData& rData);

    template <size_t uSIZE>
    bool ReadAddress(CSocketAddr::EAddressFamily eFamily, TData& rData)
    {
        const uint8_t* const pu = Read(uSIZE);
        return pu != nullptr && rData.emplace<CSocketAddr>(pu, uSIZE, eFamily).IsValidAddress();
    }

    const std::span<const uint8_t> m_message;
    size_t m_uPosition = 0;
    size_t m_uEnd;
};

bool CReader::ReadEntry(CDnsPacket::SRecord& rRecord)
{
    if (!ReadName(rRecord.strName))
    {
        JxTrace2(nullptr, g_stFrameworkResolver, "CResolverCore(%p)::ParseRecord-invalid record, failed to expand.",
                 this);
        return false;
    }
    uint16_t uDataLength = 0;
    if (!ReadNumbers(rRecord.uType, rRecord.uClass, rRecord.uTimeToLiveS, uDataLength) || uDataLength > GetUnread())
    {
        JxTrace2(nullptr, g_stFrameworkResolver, "CResolverCore(%p)::ParseRecord-invalid record (size=%d).", this,
                 static_cast<int>(GetUnread()));
        return false;
    }

    m_uEnd = m_uPosition + uDataLength;
    if (const char* const pszFault = ReadData(rRecord.uType, rRecord.data))
    {
        rRecord.data = {};
        JxTrace2(nullptr, g_stFrameworkResolver, "CResolverCore(%p)::%s", this, pszFault);
    }
    // The data end where their length says, whatever they have held.
    m_uPosition = m_uEnd;
    m_uEnd = m_message.size();
    return true;
}

const char* CReader::ReadData(uint16_t uType, TData& rData)
{
    switch (uType)
    {
    case CDnsPacket::eA:
        return ReadAddress<4>(CSocketAddr::eINET, rData) ? nullptr : "ParseARecord-invalid address.";
    case CDnsPacket::eAAAA:
        return ReadAddress<16>(CSocketAddr::eINET6, rData) ? nullptr : "ParseAAAARecord-invalid address.";
    case CDnsPacket::eNS:
        return ReadName(rData.emplace<CString>()) ? nullptr : "ParseNsRecord-invalid name.";
    case CDnsPacket::eCNAME:
        return ReadName(rData.emplace<CString>()) ? nullptr : "ParseCnameRecord-invalid name";
    case CDnsPacket::ePTR:
        return ReadName(rData.emplace<CString>()) ? nullptr : "ParsePtrRecord-invalid name.";
    case CDnsPacket::eSOA:
    {
        auto& rSoa = rData.emplace<CDnsPacket::SSoaRecordData>();
        if (!ReadName(rSoa.strPrimaryServer) || !ReadName(rSoa.strMailbox))
        {
            return "ParseSoaRecord-invalid name.";
        }
        return ReadNumbers(rSoa.uSerial, rSoa.uRefresh, rSoa.uRetry, rSoa.uExpire, rSoa.uMinimum)
                   ? nullptr
                   : "ParseSoaRecord-invalid record data.";
    }
    case CDnsPacket::eSRV:
    {
        auto& rSrv = rData.emplace<SSrvRecord>();
        if (!ReadNumbers(rSrv.uPriority, rSrv.uWeight, rSrv.uPort))
        {
            return "ParseSrvRecord-invalid record data.";
        }
        return ReadName(rSrv.strTarget) ? nullptr : "ParseSrvRecord-invalid name.";
    }
    case CDnsPacket::eNAPTR:
    {
        auto& rNaptr = rData.emplace<SNaptrRecord>();
        return ReadNumbers(rNaptr.uOrder, rNaptr.uPreference) && ReadText(rNaptr.strFlags) &&
                       ReadText(rNaptr.strService) && ReadText(rNaptr.strRegexp) && ReadName(rNaptr.strReplacement)
                   ? nullptr
                   : "ParseNaptrRecord-invalid name.";
    }
    default:
        return "ParseRecord-NULL record data.";
    }
}

} // namespace

JxResult CDnsPacket::Parse(std::span<const uint8_t> message)
{
    CReader reader(message);
    uint16_t uQuestions = 0;
    uint16_t uAnswers = 0;
    uint16_t uAuthorities = 0;
    uint16_t uAdditionals = 0;
    if (!reader.ReadNumbers(uIdentifier, uFlags, uQuestions, uAnswers, uAuthorities, uAdditionals))
    {
        JxTrace2(nullptr, g_stFrameworkResolver, "CResolverCore(%p)::ParseHeader-%s", this,
                 JxResultGetMsgStr(resFE_FAIL));
        return resFE_FAIL;
    }

    if (!reader.ReadSection(lstQuestions, uQuestions) || !reader.ReadSection(lstAnswers, uAnswers) ||
        !reader.ReadSection(lstAuthorities, uAuthorities) || !reader.ReadSection(lstAdditionals, uAdditionals))
    {
        JxTrace2(nullptr, g_stFrameworkResolver, "CResolverCore(%p)::Parse-%s", this, JxResultGetMsgStr(resFE_FAIL));
        return resFE_FAIL;
    }
    return resS_OK;
}

} // namespace JxTech
