#include "IsdnIe/CIsdnIeFacility.h"

#include "Basic/JxAssert.h"
#include "IsdnBase/IsdnTrace.h"

#include <algorithm>
#include <atomic>

namespace JxTech
{

namespace
{

constexpr uint8_t uPROFILE_REMOTE_OPERATIONS = 0x11;
constexpr uint8_t uPROFILE_NETWORKING_EXTENSIONS = 0x1F;
constexpr SIsdnText astOTHER_PROFILES[] = {{0x12, "CMIP Protocol"}, {0x13, "ACSE Protocol"}};

EIsdnFacilityTag GetReceivedTag(EIsdnRoseOperation eOperation)
{
    using TRow = std::pair<EIsdnRoseOperation, EIsdnFacilityTag>;
    static constexpr TRow aROWS[] = {
        {eROSE_QSIG_CALLING_NAME, eFACILITY_CALLING_NAME_IND},
        {eROSE_CALL_REROUTEING, eFACILITY_CALL_REROUTEING_IND},
        {eROSE_DIVERTING_LEG_INFO1, eFACILITY_DIVERTING_LEG_INFO1_IND},
        {eROSE_DIVERTING_LEG_INFO2, eFACILITY_DIVERTING_LEG_INFO2_IND},
        {eROSE_DIVERTING_LEG_INFO3, eFACILITY_DIVERTING_LEG_INFO3_IND},
        {eROSE_CHARGING_REQUEST, eFACILITY_CHARGING_REQUEST_IND},
        {eROSE_AOC_D_CURRENCY, eFACILITY_AOC_D_CURRENCY_IND},
        {eROSE_AOC_D_CHARGING_UNIT, eFACILITY_AOC_D_CHARGING_UNIT_IND},
        {eROSE_AOC_E_CURRENCY, eFACILITY_AOC_E_CURRENCY_IND},
        {eROSE_AOC_E_CHARGING_UNIT, eFACILITY_AOC_E_CHARGING_UNIT_IND},
        {eROSE_NI2_INFO_FOLLOWING, eFACILITY_INFO_FOLLOWING_IND},
    };
    const TRow* pRow = std::ranges::find(aROWS, eOperation, &TRow::first);
    return pRow == std::end(aROWS) ? eFACILITY_NONE : pRow->second;
}

} // namespace

int CIsdnIeFacility::GetNextInvokeId()
{
    constexpr int nHIGHEST = 0x7FFF;
    static std::atomic<int> s_nNext = 1;
    int nId = s_nNext;
    while (!s_nNext.compare_exchange_weak(nId, nId % nHIGHEST + 1))
    {
    }
    return nId;
}

const char* CIsdnIeFacility::ConvertComponentType2Text(EIsdnRoseComponentType eType)
{
    static constexpr SIsdnText astTEXTS[] = {
        {eROSE_INVOKE, "Invoke"},
        {eROSE_RETURN_RESULT, "Return Result"},
        {eROSE_RETURN_ERROR, "Return Error"},
        {eROSE_REJECT, "Reject"},
    };
    return FindIsdnText(astTEXTS, eType, "Unknown");
}

EIsdnRoseOperation CIsdnIeFacility::GetOperationValue() const
{
    if (m_eComponentType == eROSE_INVOKE)
    {
        return m_invoke.m_eOperation;
    }
    return m_eComponentType == eROSE_RETURN_RESULT ? m_result.m_eOperation : eROSE_NONE;
}

bool CIsdnIeFacility::Parse(CByteReader content, const CIsdnInterfaceInfo& rInfo)
{
    const std::optional<uint8_t> uOctet3 = ReadSoleOctet("Facility", content);
    if (!uOctet3)
    {
        return false;
    }
    if (const int nProfile = *uOctet3 & 0x1F;
        nProfile != uPROFILE_REMOTE_OPERATIONS && nProfile != uPROFILE_NETWORKING_EXTENSIONS)
    {
        IsdnL3MsgTrace(eTRACE_WARNING, "IE Facility: Protocol Profile %s not supported !",
                       FindIsdnText(astOTHER_PROFILES, nProfile));
        return false;
    }
    IsdnL3MsgTrace(eTRACE_DEBUG, "Facility header: [%02x]", uLAST | *uOctet3);

    CIsdnFacilityExtension header;
    if (!header.DecodeHeader(content))
    {
        IsdnL3MsgTrace(eTRACE_WARNING, "IE Facility: Malformed component exiting...");
    }
    else if (header.m_nNetworkProtocolProfile)
    {
        IsdnL3MsgTrace(eTRACE_ERROR, "IE Facility: Unhandled Network Protocol Profile Component, exiting...");
    }
    else
    {
        ParseComponent(content.GetRest(), rInfo.m_eSwitchType);
    }
    return true;
}

void CIsdnIeFacility::ParseComponent(std::span<const uint8_t> octets, ESwitchType eSwitchType)
{
    CAsn1Decoder elements(octets);
    CAsn1Decoder component = elements.DecodeTagLen("Rose Component");
    const auto is = [&](EIsdnRoseComponentType eType) {
        const bool bIs = component.IsConstructed(ContextTag(eType));
        m_eComponentType = bIs ? eType : m_eComponentType;
        return bIs;
    };
    if (is(eROSE_INVOKE))
    {
        m_invoke.Decode(eSwitchType, component);
        m_eTag = GetReceivedTag(m_invoke.m_eOperation);
    }
    else if (is(eROSE_RETURN_RESULT))
    {
        m_result.Decode(eSwitchType, component);
    }
    else if (is(eROSE_RETURN_ERROR))
    {
        m_error.Decode(eSwitchType, component);
    }
    else if (is(eROSE_REJECT))
    {
        m_reject.Decode(eSwitchType, component);
    }
    else if (!component.HasFailed())
    {
        IsdnL3MsgTrace(eTRACE_WARNING, "IE Facility: Unsupported component exiting...");
    }
}

bool CIsdnIeFacility::Encode(CSpanWriter& rContent, const CIsdnInterfaceInfo& rInfo) const
{
    switch (m_eComponentType)
    {
    case eROSE_INVOKE:
        return m_invoke.Encode(rInfo.m_eSwitchType, rContent);
    case eROSE_RETURN_RESULT:
        return m_result.Encode(rInfo.m_eSwitchType, rContent);
    case eROSE_RETURN_ERROR:
        return m_error.Encode(rInfo.m_eSwitchType, rContent);
    case eROSE_REJECT:
        return m_reject.Encode(rInfo.m_eSwitchType, rContent);
    }
    return JX_ASSERT(false);
}

} // namespace JxTech
