#pragma once

#include "Interfaces/ICallServicesProvision.h"

#include <optional>

namespace JxTech
{

// Matches the keys of one collection, as they come, against the rules of an endpoint.
class CCommandDigitsParser
{
public:
    static constexpr char cTIMEOUT = 'T'; // The key that stands for the end of dialling.

    // Which rules count. Direct IP dialling does in all but the third.
    enum ECommandMode : unsigned
    {
        eMODE_NORMAL,
        eMODE_NUMBER_ONLY,
        eMODE_VOICE_INFORMATION_ONLY,
        eMODE_CCBS_ACTIVATION_ONLY,
        eMODE_CCNR_ACTIVATION_ONLY,
        eMODE_CC_ACTIVATION_ONLY // Either kind.
    };

    // What a service code still needs.
    enum EConfigRuleKind : unsigned
    {
        eRULE_KIND_CODE_ONLY,
        eRULE_KIND_CODE_AND_TARGET, // A number that belongs to the request.
        eRULE_KIND_CODE_THEN_CALL   // A number to call.
    };

    static EConfigRuleKind GetKind(ICallServicesProvision::EConfigRuleType eType);

    // Forgets everything, and takes the rules as they are now. Without a provision nothing matches.
    void Reset(const CCallInterfaceId& rId, ECommandMode eMode, ICallServicesProvision* pProvision);
    void Reset() { *this = {}; }

    // After a complete service code, or an address that ends in #, the next key begins a number. One of more than
    // uMAX_DIGITS keys is none.
    EDigitMapResult AddDigit(char cDigit);

    ECommandMode GetMode() const { return m_eMode; }
    // A code and an address are kept until Reset, a number only until the next key.
    std::optional<ICallServicesProvision::EConfigRuleType> GetConfigRule() const { return m_eConfigRule; }
    std::optional<CCallProperties> GetCallProperties() const; // Of the number, the address, or both.
    const std::optional<CString>& GetVoiceInfo() const { return m_strVoiceInfo; }

private:
    // An ISDN caller may send keys for as long as he likes, and each is matched from the first one on.
    static constexpr unsigned uMAX_DIGITS = 255;

    void LoadConfigRules(const CCallInterfaceId& rId, ICallServicesProvision& rProvision,
                         std::initializer_list<ICallServicesProvision::EConfigRuleType> types);

    template <typename TRule, typename TAccept>
    EDigitMapResult Match(const std::vector<TRule>& rvecRules, const TAccept& accept);
    EDigitMapResult MatchVoiceInfo();
    EDigitMapResult MatchConfigRules();
    EDigitMapResult MatchDirectIp();
    EDigitMapResult MatchAllowedCalls();
    bool IsRefusedWithoutHash() const;

    ECommandMode m_eMode = eMODE_NORMAL;
    const CDigitMap* m_pDirectIpMap = nullptr; // Null: the endpoint dials no addresses.
    std::vector<ICallServicesProvision::SVoiceInfoRule> m_vecVoiceInfoRules;
    std::vector<ICallServicesProvision::SRefuseCallRule> m_vecRefuseCallRules;
    std::vector<ICallServicesProvision::SAllowedCallRule> m_vecAllowedCallRules;
    std::vector<ICallServicesProvision::SConfigRule> m_vecConfigRules;

    CString m_strDigits;
    std::optional<ICallServicesProvision::EConfigRuleType> m_eConfigRule;
    std::optional<CString> m_strDirectIpAddress;
    std::optional<CCallProperties> m_number;
    std::optional<CString> m_strVoiceInfo;
};

} // namespace JxTech
