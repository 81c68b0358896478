/*
 * Collects a caller's time, number, name and message count and turns them into what is sent: a
 * message of hex digits for FSK, or a string of DTMF digits. The setters come first, as they mark
 * the data valid; then a builder puts the parameters behind a header, and the length and checksum
 * are worked out over the result. The finished message replaces the raw data, from which the bytes
 * are copied out. Received DTMF takes the way back to a number.
 */
#include "LineControl/CCallerIdInfo.h"

#include "Basic/JxAssert.h"
#include "NlmCore/VornDiagnosticTrace.h"

#include <algorithm>
#include <charconv>

namespace JxTech
{

namespace
{

// These limits also keep a parameter's length within its one byte.
constexpr size_t uMAX_NAME = 60;
constexpr size_t uMAX_NUMBER = 32;

enum EParameter : uint8_t
{
    eTIME = 0x01,
    eNUMBER = 0x02,
    eNUMBER_ABSENT = 0x04,
    eNAME = 0x07,
    eNAME_ABSENT = 0x08,
    eMESSAGE_COUNT = 0x13
};

// Type and a length that is yet to be worked out.
constexpr const char* pszCALLER_ID_HEADER = "80FF";
constexpr const char* pszVMWI_HEADER = "82FF";
// Type 0B, one byte of length, then the lamp's value. It goes last in a message, where the
// shortening finds it again.
constexpr const char* pszLAMP_ON = "0B01FF";
constexpr const char* pszLAMP_OFF = "0B0100";

void AppendHex(CString& rstrHex, uint8_t uByte)
{
    constexpr std::string_view digits = "0123456789ABCDEF";
    rstrHex += digits[uByte >> 4];
    rstrHex += digits[uByte & 0xF];
}

// Type, length, then the characters: a name "AL" becomes 0702414C.
void AppendParameter(CString& rstrHex, EParameter eType, std::string_view value)
{
    AppendHex(rstrHex, eType);
    AppendHex(rstrHex, static_cast<uint8_t>(value.size()));
    for (const char c : value)
    {
        AppendHex(rstrHex, static_cast<uint8_t>(c));
    }
}

// The index counts bytes, so "80FF" has 0xFF at 1. Both digits must lie within the text, which is
// not checked here.
uint8_t ByteAt(std::string_view hex, size_t uIndex)
{
    uint8_t uByte = 0;
    std::from_chars(hex.data() + 2 * uIndex, hex.data() + 2 * uIndex + 2, uByte, 16);
    return uByte;
}

uint8_t SumOfBytes(std::string_view hex)
{
    // Wraps at 256, as the checksum needs.
    uint8_t uSum = 0;
    for (size_t uIndex = 0; uIndex < hex.size() / 2; ++uIndex)
    {
        uSum += ByteAt(hex, uIndex);
    }
    return uSum;
}

} // namespace

void CCallerIdInfo::InvalidateCallerIdInfo()
{
    // The time outlives the reset; the rest returns to its defaults.
    const CString strTime = m_strTime;
    *this = {};
    m_strTime = strTime;
}

bool CCallerIdInfo::SetName(const CString& rstrName)
{
    m_strName.Assign(rstrName.View().substr(0, uMAX_NAME));
    return m_bIsValid = true;
}

bool CCallerIdInfo::SetNumber(const CString& rstrNumber)
{
    const std::string_view text = rstrNumber;
    // Cuts at the first character that does not belong in a number, so "555-1234x9" becomes
    // "555-1234". If none is found, the search gives the largest value and the limit of 32
    // applies. An absence code is cut to its one letter.
    const size_t uLength = IsAbsenceCode(text) ? 1 : std::min(text.find_first_not_of("0123456789*# -()"), uMAX_NUMBER);
    m_strNumber.Assign(text.substr(0, uLength));
    return m_bIsValid = true;
}

bool CCallerIdInfo::SetTime(unsigned unMonth, unsigned unDay, unsigned unHour, unsigned unMinute)
{
    JX_ASSERT(unMonth <= 12 && unDay <= 31 && unHour <= 23 && unMinute <= 59);
    // A value out of range becomes 0, so every field keeps its two digits: 3, 7, 9 and 5 give
    // "03070905".
    const auto upTo = [](unsigned uMax, unsigned uValue) { return uValue <= uMax ? uValue : 0; };
    m_strTime.Format(0, "%02d%02d%02d%02d", upTo(12, unMonth), upTo(31, unDay), upTo(23, unHour), upTo(59, unMinute));
    return m_bIsValid = true;
}

bool CCallerIdInfo::SetTime(const CString& rstrTime)
{
    JX_ASSERT(rstrTime.GetSize() == CALLERID_TIME_STR_LENGTH || rstrTime.IsEmpty());
    m_strTime.Assign(rstrTime.View().substr(0, CALLERID_TIME_STR_LENGTH));
    return m_bIsValid = true;
}

bool CCallerIdInfo::SetTime(const CString& rstrMonth, const CString& rstrDay, const CString& rstrHour,
                            const CString& rstrMinute)
{
    CString strTime;
    for (const std::string_view part : {rstrMonth, rstrDay, rstrHour, rstrMinute})
    {
        // Pads a single digit, so "3", "7", "14" and "5" give "03071405". An empty part adds
        // nothing and leaves the time too short to be sent.
        strTime += part.size() == 1 ? "0" : "";
        strTime += part.substr(0, 2);
    }
    return SetTime(strTime);
}

bool CCallerIdInfo::SetNetworkMessageSystemStatus(int16_t nWaitingMessages)
{
    // -1 means that no count is sent, 0 is sent as a count, and 255 is the most that its byte can
    // hold.
    m_nNetworkMessageSystemStatus = std::clamp<int16_t>(nWaitingMessages, -1, 255);
    return m_bIsValid = true;
}

bool CCallerIdInfo::SetRawData(const CString& rstrRawData)
{
    JX_ASSERT(rstrRawData.GetSize() % 2 == 0);
    m_strRawData = rstrRawData;
    return m_bIsValid = true;
}

// Completes a message of type, length, parameters and perhaps a checksum. With the length
// recomputed, the old length and checksum are dropped: 82FF0B01FF has three bytes of parameters
// and becomes 82030B01FF70.
bool CCallerIdInfo::SetRawData(const CString& rstrRawData, bool bHasChecksum, bool bRecomputeLength)
{
    const std::string_view hex = rstrRawData;
    const size_t uFrameDigits = bHasChecksum ? 6 : 4;
    // Type, length and checksum take two digits each; anything shorter has no parameters to work
    // on and is stored as it came.
    if (!JX_ASSERT(hex.size() >= uFrameDigits))
    {
        return SetRawData(rstrRawData);
    }
    const size_t uLength = hex.size() - uFrameDigits;

    CString strMessage = rstrRawData;
    if (bRecomputeLength)
    {
        JX_ASSERT(uLength / 2 < 0xFF);
        strMessage.Assign(hex.substr(0, 2));
        AppendHex(strMessage, static_cast<uint8_t>(uLength / 2));
        strMessage += hex.substr(4, uLength);
    }
    JX_ASSERT(bRecomputeLength || ByteAt(hex, 1) == uLength / 2);

    // The negative sum makes all bytes, checksum included, add up to 0 modulo 256. In the example
    // they add up to 0x190, so 0x70 follows. A message that kept its own checksum must already
    // give 0.
    const uint8_t checksum = -SumOfBytes(strMessage);
    if (bHasChecksum && !bRecomputeLength)
    {
        JX_ASSERT(checksum == 0);
    }
    else
    {
        AppendHex(strMessage, checksum);
    }
    return SetRawData(strMessage);
}

bool CCallerIdInfo::SetTransmissionType(ETransmissionType eTransmissionType)
{
    JX_ASSERT(eTransmissionType != eLAST_ONHOOK_RING_TYPE);
    JX_ASSERT(eTransmissionType != eLAST_ONHOOK_NO_RING_TYPE);
    JX_ASSERT(eTransmissionType != eLAST_OFFHOOK_TYPE);
    JX_ASSERT(eTransmissionType != eUNDEFINED);
    m_eTransmissionType = eTransmissionType;
    // The type is stored in any case, but the result is true only if some data was set before.
    return JX_ASSERT(m_bIsValid);
}

bool CCallerIdInfo::SetModulationType(EModulationType eModulationType)
{
    m_eModulationType = eModulationType;
    return JX_ASSERT(m_bIsValid);
}

bool CCallerIdInfo::IsModulationDtmfBased(EModulationType eModulationType)
{
    return eModulationType >= eMODULATION_DTMF_ETSI && eModulationType <= eMODULATION_DTMF_A_HASH;
}

// Both bounds are markers and not types of the group, so neither counts. The two methods below
// work alike.
bool CCallerIdInfo::TransmissionTypeIsOnHookWithRing() const
{
    return m_eTransmissionType > eONHOOK_RING_DEFAULT && m_eTransmissionType < eLAST_ONHOOK_RING_TYPE;
}

bool CCallerIdInfo::TransmissionTypeIsOnHookWithoutRing() const
{
    return m_eTransmissionType > eONHOOK_NO_RING_DEFAULT && m_eTransmissionType < eLAST_ONHOOK_NO_RING_TYPE;
}

bool CCallerIdInfo::TransmissionTypeIsOffHook() const
{
    return m_eTransmissionType > eOFFHOOK_DEFAULT && m_eTransmissionType < eLAST_OFFHOOK_TYPE;
}

uint16_t CCallerIdInfo::GetDelayBetweenAlertingAndData() const
{
    constexpr uint16_t uNONE = 0xFFFF;
    // Indexed by the transmission type, so it must follow the order of that enumeration. Places
    // with uNONE have no delay; they and types past the end trip the assertion and return 0xFFFF.
    constexpr uint16_t auBY_TYPE[] = {uNONE, 530, 530, 530, 530, 65, 65,    0, uNONE, // With ringing.
                                      uNONE, 530, 65,  300, 65,  10, uNONE,           // Without.
                                      uNONE, 55,  55};                                // Off hook.
    const uint16_t uDelay = m_eTransmissionType < std::size(auBY_TYPE) ? auBY_TYPE[m_eTransmissionType] : uNONE;
    JX_ASSERT(uDelay != 0xFFFF);
    return uDelay;
}

uint16_t CCallerIdInfo::GetCallerIdLengthMs(uint16_t uDtmfOnMs, uint16_t uDtmfOffMs) const
{
    if (!JX_ASSERT(m_bIsValid))
    {
        return 0;
    }
    if (m_eModulationType != eMODULATION_FSK_ETSI && m_eModulationType != eMODULATION_FSK_BELL)
    {
        return static_cast<uint16_t>(BuildDtmfDigits().GetSize() * (uDtmfOnMs + uDtmfOffMs));
    }
    // Ten bits a byte at 1200 bit/s, behind the channel seizure and the marks.
    constexpr unsigned uFRAME_BYTES = 9;
    constexpr unsigned uPREAMBLE_MS = 406;
    const unsigned uBytes = m_strRawData.IsEmpty()
                                ? m_strName.GetSize() + m_strNumber.GetSize() + m_strTime.GetSize() + uFRAME_BYTES
                                : m_strRawData.GetSize() / 2;
    // With 26 characters there are 35 bytes, which take 291 ms, and 406 make it 697.
    return static_cast<uint16_t>(uBytes * 10 * 1000 / 1200 + uPREAMBLE_MS);
}

bool CCallerIdInfo::ValidateDtmfDuration(uint16_t uDtmfOnMs, uint16_t uDtmfOffMs) const
{
    return m_eModulationType != eMODULATION_DTMF_A1_C || (uDtmfOnMs == 70 && uDtmfOffMs == 70);
}

CString CCallerIdInfo::BuildParameters() const
{
    CString strHex;
    if (m_strTime.GetSize() == CALLERID_TIME_STR_LENGTH)
    {
        AppendParameter(strHex, eTIME, m_strTime);
    }
    // The number is sent even when unknown, then as the absence code "O", while an empty name is
    // left out.
    const std::string_view number = m_strNumber.IsEmpty() ? "O" : m_strNumber.View();
    AppendParameter(strHex, IsAbsenceCode(number) ? eNUMBER_ABSENT : eNUMBER, number);
    if (!m_strName.IsEmpty())
    {
        AppendParameter(strHex, IsAbsenceCode(m_strName) ? eNAME_ABSENT : eNAME, m_strName);
    }
    if (m_nNetworkMessageSystemStatus >= 0)
    {
        const char cCount = static_cast<char>(m_nNetworkMessageSystemStatus);
        AppendParameter(strHex, eMESSAGE_COUNT, {&cCount, 1});
    }
    return strHex;
}

void CCallerIdInfo::ConvertCallerIdDataToRawData()
{
    // The FF in the header only holds the place of the length, so the length must be recomputed
    // here.
    SetRawData(pszCALLER_ID_HEADER + BuildParameters(), false, true);
}

void CCallerIdInfo::CreateVMWIRawData(bool bOn, bool bWithCallerId)
{
    JX_ASSERT(!bWithCallerId || m_bIsValid);
    SetRawData(pszVMWI_HEADER + (bWithCallerId ? BuildParameters() : "") + (bOn ? pszLAMP_ON : pszLAMP_OFF), false,
               true);
}

// Takes the excess from the end of the name and builds the message anew: 70 bytes with a limit of
// 64 cut a name of 20 characters to 14. If the excess is as long as the name or longer, nothing is
// changed.
void CCallerIdInfo::ShortenRawData(size_t uMaxBytes)
{
    const size_t uBytes = m_strRawData.GetSize() / 2;
    if (uBytes <= uMaxBytes || uBytes - uMaxBytes >= m_strName.GetSize())
    {
        return;
    }
    m_strName.Assign(m_strName.View().substr(0, m_strName.GetSize() - (uBytes - uMaxBytes)));
    if (m_bIsVmwi)
    {
        // The last byte is the checksum and the one before it the lamp's value, read from the old
        // message before the new one replaces it.
        CreateVMWIRawData(ByteAt(m_strRawData, uBytes - 2) != 0, true);
    }
    else
    {
        ConvertCallerIdDataToRawData();
    }
}

CString CCallerIdInfo::BuildDtmfDigits() const
{
    if (m_strNumber.IsEmpty())
    {
        return {};
    }
    // What only makes a number readable has no tone.
    CString strDigits;
    for (const char c : m_strNumber.View())
    {
        if (std::string_view("0123456789*#").find(c) != std::string_view::npos)
        {
            strDigits += c;
        }
    }
    // An absence code has no digits, so its letter is gone from the string above and must be
    // tested on the number itself.
    const bool bAbsent = IsAbsenceCode(m_strNumber);
    switch (m_eModulationType)
    {
    case eMODULATION_DTMF_ETSI:
        return bAbsent ? "" : "D" + strDigits + "C";
    case eMODULATION_DTMF_A1_C:
        return "A1" + strDigits + "C";
    case eMODULATION_DTMF_A_HASH:
        // "555-1234" gives "A5551234#"; an absent number gives a reason instead, 1 for "P" and 2
        // otherwise.
        return !bAbsent ? "A" + strDigits + "#" : m_strNumber == "P" ? "D1#" : "D2#";
    default:
        return {};
    }
}

const CString& CCallerIdInfo::GetDtmfData()
{
    // The raw data now holds DTMF digits and not pairs of hex digits, until a message is built
    // again.
    return m_strRawData = BuildDtmfDigits();
}

size_t CCallerIdInfo::GetRawDataByte(std::span<uint8_t> buffer) const
{
    const size_t uBytes = m_strRawData.GetSize() / 2;
    // One byte more than the data is required; a buffer of exactly its size is refused and 0
    // returned.
    if (!JX_ASSERT(buffer.size() > uBytes))
    {
        VornDiagnosticTrace(ePACKAGE_LINE_ENGINE, eTRACE_ERROR,
                            "CCallerIdInfo::GetRawDataByte : uBufferLength too small");
        return 0;
    }
    for (size_t uIndex = 0; uIndex < uBytes; ++uIndex)
    {
        buffer[uIndex] = ByteAt(m_strRawData, uIndex);
    }
    return uBytes;
}

// Meant to be called again as digits arrive. The modulation, set beforehand, decides the start and
// the end that are expected.
CCallerIdInfo::EDtmfDecoding CCallerIdInfo::ConvertDtmfCallerIdToNumber(std::string_view received)
{
    if (!JX_ASSERT(IsModulationDtmfBased()) || received.empty())
    {
        return eDTMF_INVALID;
    }
    const bool bHash = m_eModulationType == eMODULATION_DTMF_A_HASH;
    const bool bAbsent = bHash && received[0] == 'D';
    // With the hash form, "A" starts a number and "D" a reason for its absence.
    const std::string_view start = m_eModulationType == eMODULATION_DTMF_A1_C ? "A1" : bHash && !bAbsent ? "A" : "D";
    if (!received.starts_with(start))
    {
        // A lone "A" may still grow into "A1" and is incomplete; a "B" can no longer fit.
        return start.starts_with(received) ? eDTMF_INCOMPLETE : eDTMF_INVALID;
    }
    // At least one digit must stand between the start and the end sign.
    if (received.size() < start.size() + 2 || received.back() != (bHash ? '#' : 'C'))
    {
        return eDTMF_INCOMPLETE;
    }
    const std::string_view digits = received.substr(start.size(), received.size() - start.size() - 1);
    // Reverses the sending side: "D1#" gives "P", and "D2#" or another digit gives "O".
    SetNumber(!bAbsent ? CString(digits) : digits[0] == '1' ? "P" : "O");
    return eDTMF_COMPLETE;
}

} // namespace JxTech
