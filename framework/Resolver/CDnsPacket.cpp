/*
 * Turns the bytes of a DNS message into a CDnsPacket. Parse reads the header with its four counts
 * and then the sections through ReadSection, which uses the ReadEntry for questions or the one for
 * records. The data of a record are read by a second CReader confined to them, yet with the whole
 * message at hand for shortened names. A message that breaks off fails as a whole, while a record
 * with bad data loses only the data.
 */
#include "Resolver/CDnsPacket.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Cap/ByteCursor.h"

#include <resolv.h>

namespace JxTech
{

namespace
{

using TData = CDnsPacket::TData;

// Reads a part of a message field by field: all of it, or the data of one record.
class CReader : public CByteReader
{
public:
    CReader(std::span<const uint8_t> message, std::span<const uint8_t> part) : CByteReader(part), m_message(message) {}

    // A character-string: a length and that many bytes.
    bool ReadText(CString& rstrText)
    {
        // HasFailed tells whether the bytes were there: 03 66 6f 6f gives "foo", while 05 66 6f 6f
        // with nothing behind it fails.
        const std::span<const uint8_t> text = ReadBytes(Read());
        return !HasFailed() && JxSucceeded(rstrText.Assign({reinterpret_cast<const char*>(text.data()), text.size()}));
    }

    // A domain name, which may go on in an earlier part of the message.
    bool ReadName(CString& rstrName)
    {
        char szName[CDnsPacket::uMAX_DOMAIN_NAME_SIZE];
        const uint8_t* const puStart = m_message.data();
        // dn_expand is bounded by the message, not by the part, so an empty part is turned away
        // first. It returns the bytes that the name takes up here: "www" and a pointer to the rest
        // take 1 + 3 + 2 = 6, however long the whole name is.
        const int nSize = GetRemaining() == 0
                              ? -1
                              : dn_expand(puStart, puStart + m_message.size(), GetRest().data(), szName, sizeof szName);
        // ReadBytes steps over the name and fails when it goes beyond the part. An expanded name
        // takes at least one byte, so empty bytes mean failure.
        if (nSize < 0 || ReadBytes(static_cast<size_t>(nSize)).empty())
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
        if (!ReadName(rQuestion.strName) || !ReadInto(rQuestion.uType, rQuestion.uClass))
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
        // The count comes from the message and may promise more than is there. The first entry
        // that does not fit ends the loop, and those before it stay in the list.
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
        const std::span<const uint8_t> address = ReadBytes(uSIZE);
        // HasFailed comes first, so no address is made of missing bytes.
        return !HasFailed() && rData.emplace<CSocketAddr>(address.data(), uSIZE, eFamily).IsValidAddress();
    }

    const std::span<const uint8_t> m_message;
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
    // With a length beyond the end there is no way to find the next record, so the whole message
    // fails. The shortest record takes 11 bytes: 1 for the root name and 2 + 2 + 4 + 2 for the
    // fields.
    if (!ReadInto(rRecord.uType, rRecord.uClass, rRecord.uTimeToLiveS, uDataLength) || uDataLength > GetRemaining())
    {
        JxTrace2(nullptr, g_stFrameworkResolver, "CResolverCore(%p)::ParseRecord-invalid record (size=%d).", this,
                 static_cast<int>(GetRemaining()));
        return false;
    }

    // The data end where their length says, whatever they hold.
    if (const char* const pszFault = CReader(m_message, ReadBytes(uDataLength)).ReadData(rRecord.uType, rRecord.data))
    {
        // ReadData fills the variant in place and may stop halfway, so what it has left there
        // goes.
        rRecord.data = {};
        JxTrace2(nullptr, g_stFrameworkResolver, "CResolverCore(%p)::%s", this, pszFault);
    }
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
        return ReadInto(rSoa.uSerial, rSoa.uRefresh, rSoa.uRetry, rSoa.uExpire, rSoa.uMinimum)
                   ? nullptr
                   : "ParseSoaRecord-invalid record data.";
    }
    case CDnsPacket::eSRV:
    {
        auto& rSrv = rData.emplace<SSrvRecord>();
        if (!ReadInto(rSrv.uPriority, rSrv.uWeight, rSrv.uPort))
        {
            return "ParseSrvRecord-invalid record data.";
        }
        return ReadName(rSrv.strTarget) ? nullptr : "ParseSrvRecord-invalid name.";
    }
    case CDnsPacket::eNAPTR:
    {
        auto& rNaptr = rData.emplace<SNaptrRecord>();
        return ReadInto(rNaptr.uOrder, rNaptr.uPreference) && ReadText(rNaptr.strFlags) &&
                       ReadText(rNaptr.strService) && ReadText(rNaptr.strRegexp) && ReadName(rNaptr.strReplacement)
                   ? nullptr
                   : "ParseNaptrRecord-invalid name.";
    }
    default:
        // Other types end up as records without data and do not make the message fail.
        return "ParseRecord-NULL record data.";
    }
}

} // namespace

JxResult CDnsPacket::Parse(std::span<const uint8_t> message)
{
    CReader reader(message, message);
    uint16_t uQuestions = 0;
    uint16_t uAnswers = 0;
    uint16_t uAuthorities = 0;
    uint16_t uAdditionals = 0;
    // Six fields of two bytes: a message shorter than 12 bytes fails here.
    if (!reader.ReadInto(uIdentifier, uFlags, uQuestions, uAnswers, uAuthorities, uAdditionals))
    {
        JxTrace2(nullptr, g_stFrameworkResolver, "CResolverCore(%p)::ParseHeader-%s", this,
                 JxResultGetMsgStr(resFE_FAIL));
        return resFE_FAIL;
    }

    // The sections follow each other without marks, so they must be read in this order, each with
    // its own count.
    if (!reader.ReadSection(lstQuestions, uQuestions) || !reader.ReadSection(lstAnswers, uAnswers) ||
        !reader.ReadSection(lstAuthorities, uAuthorities) || !reader.ReadSection(lstAdditionals, uAdditionals))
    {
        JxTrace2(nullptr, g_stFrameworkResolver, "CResolverCore(%p)::Parse-%s", this, JxResultGetMsgStr(resFE_FAIL));
        return resFE_FAIL;
    }
    return resS_OK;
}

} // namespace JxTech
