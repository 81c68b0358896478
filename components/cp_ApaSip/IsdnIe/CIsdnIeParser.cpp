#include "IsdnIe/CIsdnIeParser.h"

#include "IsdnBase/IsdnTrace.h"
#include "IsdnIe/CIsdnIeBearerCapability.h"
#include "IsdnIe/CIsdnIeChannelIdentification.h"
#include "IsdnIe/CIsdnIeFacility.h"
#include "IsdnIe/IeRules.h"
#include "IsdnIe/IndicatorIes.h"
#include "IsdnIe/TextIes.h"

#include <algorithm>

namespace JxTech
{

namespace
{

constexpr uint8_t uSHIFT = 0x90;
constexpr uint8_t uFIRST_IGNORABLE_ID = 0x10; // Those below it must be understood.
constexpr size_t uMAX_FINDINGS = 64;

template <class IE>
constexpr SIsdnIeType Row(const char* pszName, uint8_t uCode = IE::ms_eIE_ID)
{
    return {uCode, pszName, []() -> std::unique_ptr<CIsdnIe> { return std::make_unique<IE>(); }};
}

constexpr SIsdnIeType astTYPES[] = {
    {uSHIFT, "Shift", nullptr},
    {0xB0, "Congestion Level", nullptr},
    {0xA0, "More Data", nullptr},
    Row<CIsdnIeSendingComplete>("Sending Complete"),
    Row<CIsdnIeCause>("Cause"),
    Row<CIsdnIeBearerCapability>("Bearer Capability"),
    Row<CIsdnIeCalledPartyNumber>("Called Party Number"),
    Row<CIsdnIeCallingPartyNumber>("Calling Party Number"),
    Row<CIsdnIeConnectedNumber>("Connected Number"),
    Row<CIsdnIeConnectedNumber>("Connected Address Legacy IE", 0x0C),
    Row<CIsdnIeNotificationIndicator>("Notification Indicator"),
    Row<CIsdnIeProgressIndicator>("Progress Indicator"),
    Row<CIsdnIeChannelIdentification>("Channel Identification"),
    Row<CIsdnIeSignal>("Signal"),
    Row<CIsdnIeKeypadFacility>("Keypad Facility"),
    Row<CIsdnIeCallState>("Call State"),
    Row<CIsdnIeUserUser>("User User"),
    Row<CIsdnIeRepeatIndicator>("Repeat Indicator"),
    Row<CIsdnIeRestartIndicator>("Restart Indicator"),
    Row<CIsdnIeFacility>("Facility"),
    Row<CIsdnIeChangeStatus>("Change Status"),
    Row<CIsdnIeDisplay>("Display"),
};

const SIsdnIeType* FindType(uint8_t uCode)
{
    const SIsdnIeType* pstType = std::ranges::find(astTYPES, uCode, &SIsdnIeType::m_uCode);
    return pstType == std::end(astTYPES) ? nullptr : pstType;
}

} // namespace

const SIsdnIeType* CIsdnIeParser::GetIeType(uint8_t uCode, const CIsdnInterfaceInfo& rInfo)
{
    return uCode == eISDN_IE_FACILITY && !rInfo.m_bFacilityServices ? nullptr : FindType(uCode);
}

SIsdnIeFindings CIsdnIeParser::HandleIes(EIsdnMsgType eType, EIsdnProtocolDiscriminator ePd,
                                         std::span<const uint8_t> area)
{
    m_pstRules = &FindIeRules(m_rInfo.m_eSwitchType, eType, ePd);
    CByteReader reader(area);
    for (uint8_t uOctet = 0; reader.ReadInto(uOctet);)
    {
        const bool bShift = (uOctet & 0xF0) == uSHIFT;
        const bool bSingleOctet = (uOctet & 0x80) != 0;
        const std::span<const uint8_t> content = reader.ReadBytes(bSingleOctet ? 0 : reader.Read());
        if (reader.HasFailed() || (bShift && reader.GetRemaining() == 0))
        {
            IsdnL3MsgTrace(eTRACE_ERROR, "%s IE %d: Malformated frame.", m_pszPrefix, uOctet);
        }
        else if (bShift)
        {
            HandleShift(uOctet);
        }
        else if (std::exchange(m_uCodeset, m_uLockedCodeset) == 0) // Other codesets are skipped.
        {
            bSingleOctet ? HandleSingleOctetIe(uOctet) : HandleVariableLengthIe(uOctet, content);
        }
    }
    CheckMandatoryIes();
    return std::move(m_stFindings);
}

void CIsdnIeParser::HandleShift(uint8_t uOctet)
{
    const bool bLocking = (uOctet & 0x08) == 0;
    IsdnL3MsgTrace(eTRACE_DEBUG, "%s IE %d: %s Switch from codeset 0x%02X to codeset 0x%02X.", m_pszPrefix, uOctet,
                   bLocking ? "Locked" : "Non-Locked", m_uCodeset, uOctet & 0x07);
    m_uCodeset = uOctet & 0x07;
    if (bLocking)
    {
        m_uLockedCodeset = m_uCodeset;
    }
}

void CIsdnIeParser::HandleSingleOctetIe(uint8_t uOctet)
{
    // All but those from A0 to AF carry a value in their low half.
    const uint8_t uId = (uOctet & 0xF0) == 0xA0 ? uOctet : uOctet & 0xF0;
    if (m_pstRules->Allows(uId))
    {
        File(uId, {&uOctet, 1});
    }
    else
    {
        IsdnL3MsgTrace(eTRACE_DEBUG, "%s IE %d (unknown)", m_pszPrefix, uOctet);
    }
}

void CIsdnIeParser::HandleVariableLengthIe(uint8_t uId, std::span<const uint8_t> content)
{
    if (!m_pstRules->Allows(uId))
    {
        HandleUnexpectedIe(uId);
        return;
    }
    if (uId < m_uLastId)
    {
        IsdnL3MsgTrace(eTRACE_WARNING, "%s Out Of Sequence IE %d", m_pszPrefix, uId);
    }
    if (File(uId, content))
    {
        m_uLastId = uId;
    }
}

void CIsdnIeParser::HandleUnexpectedIe(uint8_t uId)
{
    const bool bListed = FindType(uId) != nullptr;
    if (!bListed && uId < uFIRST_IGNORABLE_ID)
    {
        IsdnL3MsgTrace(eTRACE_WARNING, "%s IE %d (unknown message): Comprehension required IE.", m_pszPrefix, uId);
        m_stFindings.m_bComprehensionRequired = true;
        return;
    }
    IsdnL3MsgTrace(eTRACE_DEBUG, "%s IE %d (%s message)", m_pszPrefix, uId, bListed ? "unrecognized" : "unknown");
    if (m_stFindings.m_vecUnrecognized.size() < uMAX_FINDINGS)
    {
        m_stFindings.m_vecUnrecognized.push_back(uId);
    }
}

bool CIsdnIeParser::File(uint8_t uId, std::span<const uint8_t> content)
{
    const SIsdnIeType* pstType = GetIeType(uId, m_rInfo);
    if (pstType == nullptr || pstType->m_pfnCreate == nullptr)
    {
        IsdnL3MsgTrace(eTRACE_DEBUG, "%s IE %d: Missing IE handler.", m_pszPrefix, uId);
        return false;
    }
    std::unique_ptr<CIsdnIe> pIe = pstType->m_pfnCreate();
    CIsdnIes& rList = pIe->Parse(CByteReader(content), m_rInfo) ? m_rValid : m_rErroneous;
    rList.Add(std::move(pIe)).Dump(m_pszPrefix);
    return true;
}

void CIsdnIeParser::CheckMandatoryIes()
{
    for (const uint16_t uRule : m_pstRules->m_auIes)
    {
        const auto eId = static_cast<EIsdnIeId>(uRule & 0xFF);
        const SIsdnIeType* pstType = uRule == eId ? nullptr : GetIeType(eId, m_rInfo);
        if (pstType == nullptr || m_rValid.GetIe(eId) != nullptr)
        {
            continue;
        }
        if ((uRule & SIsdnIeRules::uMANDATORY) != 0)
        {
            m_stFindings.m_vecMissing.push_back(eId);
            IsdnL3MsgTrace(eTRACE_ERROR, "%s: Mandatory information element %s (%d) missing.", m_pszPrefix,
                           pstType->m_pszName, eId);
        }
        else
        {
            IsdnL3MsgTrace(eTRACE_WARNING,
                           "%s: Mandatory information element %s (%d) missing, message will be processed anyway.",
                           m_pszPrefix, pstType->m_pszName, eId);
        }
    }
}

} // namespace JxTech
