/*
 * Translates short Q.931 information elements between their octets and typed fields, and prints
 * them to the layer 3 trace. Parse takes the octets in the order in which they were sent and
 * returns false when the element cannot be used, by which time some fields may already have been
 * overwritten. Encode is its counterpart, packs the same fields with the same masks and returns
 * true in these classes. Dump prints a name together with the number, so that a value remains
 * recognisable when it has no text.
 */
#include "IsdnIe/IndicatorIes.h"

#include "IsdnBase/IsdnTrace.h"

#include <algorithm>

namespace JxTech
{

// Replaces the diagnostics set before, so an empty span clears them. What exceeds uMAX_DIAGNOSTICS
// is dropped without notice: of 30 octets the first 28 are kept.
void CIsdnIeCause::SetDiagnostics(std::span<const uint8_t> diagnostics)
{
    // Taking the smaller of the two sizes also keeps the end iterator inside a span shorter than
    // the limit.
    m_vecDiagnostics.assign(diagnostics.begin(), diagnostics.begin() + std::min(diagnostics.size(), uMAX_DIAGNOSTICS));
}

// Octet 3 holds the coding standard and the location, an optional octet 3a the recommendation, and
// the octet after them the value. From 0x82 0x91 come coding standard 0, location 2 and value 17.
// When it fails after octet 3, the coding standard and the location are already stored, while
// m_eValue keeps its old content.
bool CIsdnIeCause::Parse(CByteReader content, const CIsdnInterfaceInfo& rInfo)
{
    if (!HasSize("Cause", content, 2))
    {
        return false;
    }
    const uint8_t uOctet3 = content.Read();
    m_eCodingStandard = static_cast<EIsdnIeCodingStandard>(uOctet3 >> 5 & 0x03);
    m_eLocation = static_cast<EIsdnLocation>(uOctet3 & 0x0F);
    // Another coding standard is traced but does not end the parse; the Call State below refuses
    // it instead.
    if (m_eCodingStandard != eCODING_CCITT)
    {
        IsdnL3MsgTrace(eTRACE_ERROR, "IE Cause: Coding standard (%d) unsupported. We support only CCITT.",
                       m_eCodingStandard);
    }

    // A clear extension bit announces octet 3a. That octet must close its group and name
    // recommendation 0, which is Q.931, so it passes only if it consists of the bare extension
    // bit.
    if ((uOctet3 & uLAST) == 0)
    {
        const uint8_t uOctet3a = content.Read();
        if ((uOctet3a & uLAST) == 0)
        {
            IsdnL3MsgTrace(eTRACE_ERROR, "IE Cause: Extension bit set to 0.");
            return false;
        }
        if (uOctet3a != uLAST)
        {
            IsdnL3MsgTrace(eTRACE_ERROR, "IE Cause: Recommandation (%d) unsupported. We support only Q.931.",
                           uOctet3a & 0x7F);
            return false;
        }
        // The size check at the top covered two octets, and octets 3 and 3a have used them up. The
        // value would be the third, so it needs a check of its own before it is read.
        if (content.GetRemaining() == 0)
        {
            IsdnL3MsgTrace(eTRACE_ERROR, "IE Cause: IE size(2) < 3.");
            return false;
        }
    }
    m_eValue = static_cast<EIsdnIeCauseValue>(content.Read() & 0x7F);
    return true;
}

// Octet 3 goes out with its extension bit set, so octet 3a is never sent and the recommendation
// stays the default. CCITT coding, location 1 and value 17 give 0x81 0x91, with any diagnostics
// behind them.
bool CIsdnIeCause::Encode(CSpanWriter& rContent, const CIsdnInterfaceInfo& rInfo) const
{
    WriteOctet(rContent, uLAST | (m_eCodingStandard & 0x03) << 5 | (m_eLocation & 0x0F));
    WriteOctet(rContent, uLAST | m_eValue);
    rContent.WriteBytes(m_vecDiagnostics);
    return true;
}

void CIsdnIeCause::Dump(const char* pszPrefix) const
{
    IsdnL3MsgTrace(eTRACE_DEBUG, "%s IE Cause [Coding: %s (%d) Location: %s (%d) Cause: %s (%d)]", pszPrefix,
                   ToText(m_eCodingStandard), m_eCodingStandard, ToText(m_eLocation), m_eLocation, ToText(m_eValue),
                   m_eValue);
}

// A pair that is not listed counts as incompatible, even if both states are equal: 15 and 17 occur
// in neither table. The order of the arguments matters, since outside QSIG an own 10 goes with a
// peer 8, but an own 8 does not go with a peer 10.
bool CIsdnIeCallState::IsCompatibleCallState(EIsdnIeCsValue eOwn, EIsdnIeCsValue ePeer, ESwitchType eSwitchType)
{
    // Between two exchanges each state has its mirror; between user and network both count alike.
    using TPair = std::pair<int, int>;
    // clang-format off
    static constexpr TPair aQSIG[] = {
        {0, 0}, {1, 6}, {2, 25}, {3, 9}, {4, 7}, {6, 1}, {7, 4}, {8, 10}, {9, 3}, {10, 10}, {10, 8}, {11, 11}, {11, 12},
        {12, 11}, {19, 19}, {25, 2}, {61, 62}, {62, 61}};
    static constexpr TPair aOTHERS[] = {
        {0, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 4}, {6, 6}, {7, 7}, {8, 8}, {9, 9}, {10, 10}, {10, 8}, {11, 11}, {11, 12},
        {11, 22}, {12, 11}, {12, 12}, {19, 19}, {22, 11}, {25, 25}, {61, 62}, {62, 61}};
    // clang-format on
    using TPairs = std::span<const TPair>;
    // Both arrays are wrapped in spans before the choice. They differ in length, so as bare
    // operands they would decay to pointers and lose their sizes.
    const TPairs pairs = eSwitchType == eSWITCH_QSIG ? TPairs(aQSIG) : TPairs(aOTHERS);
    return std::ranges::find(pairs, TPair(eOwn, ePeer)) != pairs.end();
}

// This octet has no extension bit: the top two bits are the coding standard and the six below them
// the state. 0x0A is state 10, while 0x4A has coding standard 1 and is refused.
bool CIsdnIeCallState::Parse(CByteReader content, const CIsdnInterfaceInfo& rInfo)
{
    if (!HasSize("Call State", content, 1))
    {
        return false;
    }
    const uint8_t uOctet = content.Read();
    if (uOctet >> 6 != eCODING_CCITT)
    {
        IsdnL3MsgTrace(eTRACE_ERROR, "IE Call State: Coding Standard (%d) unsupported. Support only CCITT.",
                       uOctet >> 6);
        return false;
    }
    // The whole octet can serve as the state, because its top two bits are known to be 0 at this
    // point. The member m_eCodingStandard is left as it was.
    m_eValue = EIsdnIeCsValue{uOctet};
    return true;
}

bool CIsdnIeCallState::Encode(CSpanWriter& rContent, const CIsdnInterfaceInfo& rInfo) const
{
    // The mask keeps the state within its six bits, so it cannot spill into the coding standard.
    WriteOctet(rContent, m_eCodingStandard << 6 | (m_eValue & 0x3F));
    return true;
}

void CIsdnIeCallState::Dump(const char* pszPrefix) const
{
    IsdnL3MsgTrace(eTRACE_DEBUG, "%s IE Call State [Coding standard: %s (%d) State value: %s (%d)]", pszPrefix,
                   ToText(m_eCodingStandard), m_eCodingStandard, ToText(m_eValue), m_eValue);
}

// Each of the two octets must close its group. From 0x82 0x88 come location 2 and description 8.
// If octet 4 is refused, the coding standard and the location have already been replaced. Values
// without a name are accepted.
bool CIsdnIeProgressIndicator::Parse(CByteReader content, const CIsdnInterfaceInfo& rInfo)
{
    constexpr char szNAME[] = "Progress Indicator";
    if (!HasSize(szNAME, content, 2))
    {
        return false;
    }
    const uint8_t uOctet3 = content.Read();
    if (!IsLast(szNAME, "3", uOctet3))
    {
        return false;
    }
    m_eCodingStandard = static_cast<EIsdnIeCodingStandard>(uOctet3 >> 5 & 0x03);
    m_eLocation = static_cast<EIsdnLocation>(uOctet3 & 0x0F);

    const uint8_t uOctet4 = content.Read();
    if (!IsLast(szNAME, "4", uOctet4))
    {
        return false;
    }
    m_eDescription = static_cast<EIsdnIePiProgressDescription>(uOctet4 & 0x7F);
    return true;
}

bool CIsdnIeProgressIndicator::Encode(CSpanWriter& rContent, const CIsdnInterfaceInfo& rInfo) const
{
    WriteOctet(rContent, uLAST | (m_eCodingStandard & 0x03) << 5 | (m_eLocation & 0x0F));
    WriteOctet(rContent, uLAST | m_eDescription);
    return true;
}

void CIsdnIeProgressIndicator::Dump(const char* pszPrefix) const
{
    IsdnL3MsgTrace(eTRACE_DEBUG,
                   "%s IE Progress Indicator [Coding standard: %s (%d) Location: %s (%d) Description: %s (%d)]",
                   pszPrefix, ToText(m_eCodingStandard), m_eCodingStandard, ToText(m_eLocation), m_eLocation,
                   ToText(m_eDescription), m_eDescription);
}

bool CIsdnIeNotificationIndicator::Parse(CByteReader content, const CIsdnInterfaceInfo& rInfo)
{
    const std::optional<uint8_t> uValue = ReadSoleOctet("Notification Indicator", content);
    // Without an octet to take, the earlier description stays in place and the caller learns of it
    // from the result.
    if (uValue)
    {
        m_eDescription = EIsdnIeNiNotificationDescription{*uValue};
    }
    return uValue.has_value();
}

bool CIsdnIeNotificationIndicator::Encode(CSpanWriter& rContent, const CIsdnInterfaceInfo& rInfo) const
{
    WriteOctet(rContent, uLAST | m_eDescription);
    return true;
}

void CIsdnIeNotificationIndicator::Dump(const char* pszPrefix) const
{
    IsdnL3MsgTrace(eTRACE_DEBUG, "%s IE Notification Indicator [Description: %s (%d)]", pszPrefix,
                   ToText(m_eDescription), m_eDescription);
}

bool CIsdnIeSignal::Parse(CByteReader content, const CIsdnInterfaceInfo& rInfo)
{
    if (!HasSize("Signal", content, 1))
    {
        return false;
    }
    // The octet is taken whole, with no extension bit to strip, so every value from 0 to 255 is
    // accepted.
    m_eValue = EIsdnIeSignalValue{content.Read()};
    return true;
}

bool CIsdnIeSignal::Encode(CSpanWriter& rContent, const CIsdnInterfaceInfo& rInfo) const
{
    WriteOctet(rContent, m_eValue);
    return true;
}

void CIsdnIeSignal::Dump(const char* pszPrefix) const
{
    IsdnL3MsgTrace(eTRACE_DEBUG, "%s IE Signal [Signal: %s (%d)]", pszPrefix, ToText(m_eValue), m_eValue);
}

bool CIsdnIeRestartIndicator::Parse(CByteReader content, const CIsdnInterfaceInfo& rInfo)
{
    const std::optional<uint8_t> uValue = ReadSoleOctet("Restart Indicator", content);
    if (!uValue)
    {
        return false;
    }
    // The class is held in a local until it has been checked, so a refused one leaves m_eClass
    // unchanged.
    const auto eClass = static_cast<EIsdnIeRiRestartClass>(*uValue & 0x07);
    // With the Q.931 values 0, 6 and 7 for the named classes, this refuses 1 to 5. Class 7 passes
    // because it lies above 6.
    if (eClass != eRESTART_INDICATED && eClass < eRESTART_SINGLE_INTERFACE)
    {
        IsdnL3MsgTrace(eTRACE_ERROR, "IE Restart Indicator: Restart Class (%d) unsupported.", eClass);
        return false;
    }
    m_eClass = eClass;
    return true;
}

bool CIsdnIeRestartIndicator::Encode(CSpanWriter& rContent, const CIsdnInterfaceInfo& rInfo) const
{
    WriteOctet(rContent, uLAST | (m_eClass & 0x07));
    return true;
}

void CIsdnIeRestartIndicator::Dump(const char* pszPrefix) const
{
    IsdnL3MsgTrace(eTRACE_DEBUG, "%s IE Restart Indicator [Class: %s (%d)]", pszPrefix, ToText(m_eClass), m_eClass);
}

bool CIsdnIeChangeStatus::Parse(CByteReader content, const CIsdnInterfaceInfo& rInfo)
{
    const std::optional<uint8_t> uValue = ReadSoleOctet("Change Status", content);
    if (uValue)
    {
        m_eNewStatus = static_cast<EIsdnIeChannelStatus>(*uValue & 0x07);
        // The shift keeps whatever stands above the lower six bits. It yields 0 or 1 only if
        // ReadSoleOctet has handed over the octet without its extension bit.
        m_ePreference = static_cast<EIsdnIeStatusPreference>(*uValue >> 6);
    }
    return uValue.has_value();
}

bool CIsdnIeChangeStatus::Encode(CSpanWriter& rContent, const CIsdnInterfaceInfo& rInfo) const
{
    // Preference 1 with status 2 gives 0x80 | 0x40 | 0x02, which is 0xC2.
    WriteOctet(rContent, uLAST | (m_ePreference & 1) << 6 | (m_eNewStatus & 0x07));
    return true;
}

void CIsdnIeChangeStatus::Dump(const char* pszPrefix) const
{
    IsdnL3MsgTrace(eTRACE_DEBUG, "%s IE Change Status [New Status: %s (%d) Preference : %s (%d)]", pszPrefix,
                   ToText(m_eNewStatus), m_eNewStatus, ToText(m_ePreference), m_ePreference);
}

bool CIsdnIeRepeatIndicator::Encode(CSpanWriter& rContent, const CIsdnInterfaceInfo& rInfo) const
{
    // The value shares one octet with the identifier, so this method writes the identifier itself,
    // as the elements with separate content do not: 0xD0 | 2 is 0xD2.
    WriteOctet(rContent, ms_eIE_ID | GetRepeatIndicator());
    return true;
}

void CIsdnIeRepeatIndicator::Dump(const char* pszPrefix) const
{
    IsdnL3MsgTrace(eTRACE_DEBUG, "%s IE Repeat Indicator", pszPrefix);
}

bool CIsdnIeSendingComplete::Encode(CSpanWriter& rContent, const CIsdnInterfaceInfo& rInfo) const
{
    // The identifier is the whole element. Its presence is the information, so there is no value
    // to lay over it.
    WriteOctet(rContent, ms_eIE_ID);
    return true;
}

void CIsdnIeSendingComplete::Dump(const char* pszPrefix) const
{
    IsdnL3MsgTrace(eTRACE_DEBUG, "%s IE Sending Complete", pszPrefix);
}

} // namespace JxTech
