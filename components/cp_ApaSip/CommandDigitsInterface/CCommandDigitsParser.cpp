/*
 * Matches the keys of one collection against an endpoint's rules and keeps what they turn out to
 * mean. Reset loads the rules for a mode; AddDigit then takes one key at a time and tries voice
 * information, service codes, a dialled address, refused calls and allowed calls, in that order.
 * The matching steps share m_strDigits, which starts afresh after a service code or an address
 * that ends in #. What they recognise is stored for GetCallProperties and the other getters.
 */
#include "CommandDigitsInterface/CCommandDigitsParser.h"

#include "CommandDigitsInterface/CDtmfTransformation.h"

#include <algorithm>
#include <array>

namespace JxTech
{

namespace
{

using IProvision = ICallServicesProvision;

// "**10*0*0*7*" calls the address; with a last "#" a number follows.
const CDigitMap& GetDirectIpMap()
{
    // Built on the first call and kept until the program ends, so parsers can hold a plain pointer
    // to it.
    static const CDigitMap s_map = [] {
        CDigitMap map;
        // Each group is a digit and then zero or more digits, so a group cannot be empty. The two
        // halves differ in their last key.
        map.Set(
            "(**[0-9][0-9].*[0-9][0-9].*[0-9][0-9].*[0-9][0-9].*|**[0-9][0-9].*[0-9][0-9].*[0-9][0-9].*[0-9][0-9].#)");
        return map;
    }();
    return s_map;
}

// The numbers of what the map has let pass, as far as they are dialled. None when one is too large.
std::optional<std::array<unsigned, 4>> ReadAddress(std::string_view keys)
{
    // For "**10*0*0*7*" the two leading stars are skipped, and each later * or # moves on one
    // place: 10, 0, 0, 7. The map must have let the keys pass first, since a fifth number would
    // make at() throw.
    constexpr size_t uPREFIX_SIZE = 2;
    std::array<unsigned, 4> auNumbers{};
    size_t uPlace = 0;
    for (const char cKey : keys.substr(std::min(uPREFIX_SIZE, keys.size())))
    {
        if (cKey == '*' || cKey == '#')
        {
            ++uPlace;
        }
        else if ((auNumbers.at(uPlace) = auNumbers.at(uPlace) * 10 + (cKey - '0')) > UINT8_MAX)
        {
            // Checked after each digit, so a long run cannot overflow: "256" ends here at the 6,
            // as 25 * 10 + 6 exceeds 255.
            return std::nullopt;
        }
    }
    return auNumbers;
}

CString WithoutTimeouts(const CString& rstrDigits)
{
    CString strNumber;
    for (const char cKey : rstrDigits.View())
    {
        if (cKey != CCommandDigitsParser::cTIMEOUT)
        {
            strNumber += cKey;
        }
    }
    return strNumber;
}

// Only a complete match counts, not keys that could still grow into one.
bool AnyFits(const auto& rvecRules, const CString& rstrDigits)
{
    return std::ranges::any_of(rvecRules, [&](const auto& rstRule) {
        unsigned uPattern = 0;
        return rstRule.m_digitMap.Apply(rstrDigits.CStr(), uPattern) == eDIGIT_MAP_QUALIFIED;
    });
}

} // namespace

// A type without a case of its own takes no number, so a new one that needs a number must be added
// here.
CCommandDigitsParser::EConfigRuleKind CCommandDigitsParser::GetKind(IProvision::EConfigRuleType eType)
{
    switch (eType)
    {
    case IProvision::eCONFIG_FU_ACTIVATION:
    case IProvision::eCONFIG_FNA_ACTIVATION:
    case IProvision::eCONFIG_FOB_ACTIVATION:
        return eRULE_KIND_CODE_AND_TARGET;
    case IProvision::eCONFIG_CW_CANCEL:
        return eRULE_KIND_CODE_THEN_CALL;
    default:
        return eRULE_KIND_CODE_ONLY;
    }
}

void CCommandDigitsParser::Reset(const CCallInterfaceId& rId, ECommandMode eMode, IProvision* pProvision)
{
    // Comes first, so nothing of the last collection survives even when there is no provision.
    Reset();
    m_eMode = eMode;
    if (pProvision == nullptr)
    {
        return;
    }

    if (eMode != eMODE_VOICE_INFORMATION_ONLY && pProvision->IsServiceEnabled(rId, IProvision::eSERVICE_DIRECT_IP_CALL))
    {
        m_pDirectIpMap = &GetDirectIpMap();
    }
    switch (eMode)
    {
    case eMODE_NORMAL:
        pProvision->GetVoiceInfoRules(rId, m_vecVoiceInfoRules);
        pProvision->GetConfigRules(rId, m_vecConfigRules);
        if (!pProvision->IsServiceEnabled(rId, IProvision::eSERVICE_CALL_WAITING))
        {
            std::erase_if(m_vecConfigRules,
                          [](const auto& rstRule) { return rstRule.m_eType == IProvision::eCONFIG_CW_CANCEL; });
        }
        [[fallthrough]];
    case eMODE_NUMBER_ONLY:
        pProvision->GetRefuseCallRules(rId, m_vecRefuseCallRules);
        pProvision->GetAllowedCallRules(rId, m_vecAllowedCallRules);
        break;
    case eMODE_VOICE_INFORMATION_ONLY:
        pProvision->GetVoiceInfoRules(rId, m_vecVoiceInfoRules);
        break;
    case eMODE_CCBS_ACTIVATION_ONLY:
        LoadConfigRules(rId, *pProvision, {IProvision::eCONFIG_CCBS_ACTIVATION, IProvision::eCONFIG_CC_ACTIVATION});
        break;
    case eMODE_CCNR_ACTIVATION_ONLY:
        LoadConfigRules(rId, *pProvision, {IProvision::eCONFIG_CCNR_ACTIVATION, IProvision::eCONFIG_CC_ACTIVATION});
        break;
    case eMODE_CC_ACTIVATION_ONLY:
        LoadConfigRules(rId, *pProvision,
                        {IProvision::eCONFIG_CCBS_ACTIVATION, IProvision::eCONFIG_CCNR_ACTIVATION,
                         IProvision::eCONFIG_CC_ACTIVATION});
        break;
    }
}

void CCommandDigitsParser::LoadConfigRules(const CCallInterfaceId& rId, IProvision& rProvision,
                                           std::initializer_list<IProvision::EConfigRuleType> types)
{
    for (const IProvision::EConfigRuleType eType : types)
    {
        // A type without a rule is skipped.
        if (IProvision::SConfigRule stRule; rProvision.GetConfigRule(rId, eType, stRule))
        {
            m_vecConfigRules.push_back(std::move(stRule));
        }
    }
}

EDigitMapResult CCommandDigitsParser::AddDigit(char cDigit)
{
    // 255 keys are stored; the next one is turned down and not added.
    if (m_strDigits.GetSize() == uMAX_DIGITS)
    {
        m_number.reset();
        return eDIGIT_MAP_OVER_QUALIFIED;
    }
    m_strDigits += cDigit;
    // A string of keys goes on after a match: 9115551234 is no emergency call for beginning like one.
    m_number.reset();

    const EDigitMapResult eVoiceInfo = MatchVoiceInfo();
    if (eVoiceInfo == eDIGIT_MAP_QUALIFIED)
    {
        return eVoiceInfo;
    }
    const EDigitMapResult eCode = MatchConfigRules();
    if (eCode == eDIGIT_MAP_QUALIFIED)
    {
        return eCode;
    }
    // While the keys still fit an address, the call rules are not asked.
    if (const EDigitMapResult eAddress = MatchDirectIp(); eAddress != eDIGIT_MAP_OVER_QUALIFIED)
    {
        return eAddress;
    }
    // Refusal goes before permission: with "900x" refused, "9001" fails at its last key although
    // "x.T" could still take it.
    if (AnyFits(m_vecRefuseCallRules, m_strDigits))
    {
        return eDIGIT_MAP_OVER_QUALIFIED;
    }
    const EDigitMapResult eCall = MatchAllowedCalls();
    if (eCall == eDIGIT_MAP_QUALIFIED && IsRefusedWithoutHash())
    {
        // MatchAllowedCalls has already stored the number, so it must be taken back.
        m_number.reset();
        return eDIGIT_MAP_OVER_QUALIFIED;
    }
    // Relies on the order of the enumerators: after "*6" no call may fit, but the code "*6#" still
    // can, and under-qualified has to win.
    return std::min({eCall, eCode, eVoiceInfo}); // The most hopeful one.
}

// Stops at the first rule that matches completely and that accept(rule) takes.
template <typename TRule, typename TAccept>
EDigitMapResult CCommandDigitsParser::Match(const std::vector<TRule>& rvecRules, const TAccept& accept)
{
    EDigitMapResult eResult = eDIGIT_MAP_OVER_QUALIFIED;
    for (const TRule& rstRule : rvecRules)
    {
        unsigned uPattern = 0;
        switch (rstRule.m_digitMap.Apply(m_strDigits.CStr(), uPattern))
        {
        case eDIGIT_MAP_QUALIFIED:
            // accept stores what the rule yields, or turns the rule down, and then the next one is
            // tried.
            if (accept(rstRule))
            {
                return eDIGIT_MAP_QUALIFIED;
            }
            eResult = eDIGIT_MAP_OVER_QUALIFIED;
            break;
        case eDIGIT_MAP_UNDER_QUALIFIED:
            eResult = eDIGIT_MAP_UNDER_QUALIFIED;
            break;
        case eDIGIT_MAP_OVER_QUALIFIED:
            break;
        }
    }
    return eResult;
}

EDigitMapResult CCommandDigitsParser::MatchVoiceInfo()
{
    return Match(m_vecVoiceInfoRules, [this](const IProvision::SVoiceInfoRule& rstRule) {
        m_strVoiceInfo = rstRule.m_strText;
        return true;
    });
}

EDigitMapResult CCommandDigitsParser::MatchConfigRules()
{
    return Match(m_vecConfigRules, [this](const IProvision::SConfigRule& rstRule) {
        if (!JX_ASSERT(rstRule.m_eType < IProvision::eCONFIG_NONE))
        {
            return false;
        }
        m_eConfigRule = rstRule.m_eType;
        // The keys of the code are used up: in "*61*102T" the 102T is matched as a string of its
        // own.
        m_strDigits.EraseAll();
        return true;
    });
}

EDigitMapResult CCommandDigitsParser::MatchDirectIp()
{
    if (m_pDirectIpMap == nullptr)
    {
        return eDIGIT_MAP_OVER_QUALIFIED;
    }
    unsigned uPattern = 0;
    const EDigitMapResult eResult = m_pDirectIpMap->Apply(m_strDigits.CStr(), uPattern);
    // The numbers are read even while the address is incomplete, so "**10*256" fails at once and
    // does not wait for more keys.
    const auto auNumbers = eResult == eDIGIT_MAP_OVER_QUALIFIED ? std::nullopt : ReadAddress(m_strDigits);
    if (!auNumbers)
    {
        return eDIGIT_MAP_OVER_QUALIFIED;
    }
    if (eResult == eDIGIT_MAP_UNDER_QUALIFIED)
    {
        return eResult;
    }

    // Formatting the numbers and not the keys turns "007" into 7.
    const auto [uA, uB, uC, uD] = *auNumbers;
    m_strDirectIpAddress.emplace().Format(0, "%u.%u.%u.%u", uA, uB, uC, uD);
    if (!m_strDigits.View().ends_with('#'))
    {
        return eDIGIT_MAP_QUALIFIED;
    }
    // The address is kept, and under-qualified makes the caller go on collecting the number.
    m_strDigits.EraseAll();
    return eDIGIT_MAP_UNDER_QUALIFIED;
}

EDigitMapResult CCommandDigitsParser::MatchAllowedCalls()
{
    return Match(m_vecAllowedCallRules, [this](const IProvision::SAllowedCallRule& rstRule) {
        CString strNumber = WithoutTimeouts(m_strDigits);
        CDtmfTransformation transformation;
        // A rule whose text is malformed, or which removes more keys than there are, is passed
        // over: "(5)x" cannot take five keys from 812.
        if (!transformation.Parse(rstRule.m_strTransformation) || !transformation.Apply(strNumber))
        {
            return false;
        }

        CCallProperties& rNumber = m_number.emplace();
        rNumber.SetPropertyStr(uCP_E164, strNumber);
        if (!rstRule.m_strTargetHost.IsEmpty())
        {
            rNumber.SetPropertyStr(uCP_HOST, rstRule.m_strTargetHost);
        }
        if (rstRule.m_bEmergency)
        {
            rNumber.SetPropertyInt(uCP_EF, 1);
        }
        return true;
    });
}

// Where a # only ends the number, it is refused as without it. Only who is not called at once waits for a pause.
bool CCommandDigitsParser::IsRefusedWithoutHash() const
{
    std::string_view keys = m_strDigits;
    // Needs m_number, so a match must come first. A # that outlives the rewriting is part of the
    // number.
    if (!keys.ends_with('#') || m_number->GetStr(uCP_E164).View().ends_with('#'))
    {
        return false;
    }
    keys.remove_suffix(1);
    const CString strKeys(keys);
    // With "9xxT" refused, "912#" is refused because "912T" would be. "911#" is not, if a rule
    // allows "911" without a pause.
    return AnyFits(m_vecRefuseCallRules, strKeys) ||
           (!AnyFits(m_vecAllowedCallRules, strKeys) && AnyFits(m_vecRefuseCallRules, strKeys + cTIMEOUT));
}

std::optional<CCallProperties> CCommandDigitsParser::GetCallProperties() const
{
    if (!m_strDirectIpAddress)
    {
        return m_number;
    }
    CCallProperties properties = m_number.value_or(CCallProperties());
    // Set last, so the dialled address is used and not the host of the rule.
    properties.SetPropertyStr(uCP_HOST, *m_strDirectIpAddress);
    return properties;
}

} // namespace JxTech
