#pragma once

#include "Architecture/CDigitMap.h"
#include "CallManager/CCallInterfaceId.h"
#include "CallManager/CCallProperties.h"

#include <vector>

namespace JxTech
{

// What the user of an endpoint may do and dial. Any thread may ask; each answer is that of the moment.
class ICallServicesProvision
{
public:
    enum EService : unsigned
    {
        eSERVICE_FORWARD_UNCONDITIONAL = 0,
        eSERVICE_FORWARD_NO_ANSWER = 1,
        eSERVICE_FORWARD_ON_BUSY = 2,
        eSERVICE_AUTO_CALL = 3,
        eSERVICE_HOLD = 4,
        eSERVICE_CALL_WAITING = 5,
        eSERVICE_SECOND_CALL = 6,
        eSERVICE_TRANSFER_BLIND = 7,
        eSERVICE_TRANSFER_ATTENDED = 8,
        eSERVICE_CONFERENCE_LOCAL = 9,
        eSERVICE_CONFERENCE_SERVER = 10,
        eSERVICE_HOOK_FLASH_TRANSMIT = 11,
        eSERVICE_DIRECT_IP_CALL = 12,
        eSERVICE_MUSIC_ON_HOLD_STREAMING = 13,
        eSERVICE_CC_AUTO_REACTIVATE = 14,
        eSERVICE_CC_EARLY_MEDIA_CCBS = 15,
        eSERVICE_CC_EARLY_MEDIA_CCNR = 16,
        eSERVICE_DELAYED_HOTLINE_FIRST_DTMF = 17,
        eSERVICE_DELAYED_HOTLINE_INTER_DTMF = 18,
        eSERVICE_NONE = 19 // No service: true when a key counts on its release, as only analog lines can be set to do.
    };

    enum ETimeout : unsigned
    {
        eTIMEOUT_FIRST_DTMF = 0,
        eTIMEOUT_COMPLETION = 1,
        eTIMEOUT_INTER_DTMF = 2,
        eTIMEOUT_FIXED_1500 = 3,
        eTIMEOUT_FORWARD_NO_ANSWER = 4,
        // How long a handset that was left off the hook hears busy, and then the howler. 0 in most countries.
        eTIMEOUT_COUNTRY_SHORT = 5,
        eTIMEOUT_COUNTRY_LONG = 6
    };

    // What a service code asks for. FU, FNA and FOB forward unconditionally, on no answer and on busy.
    enum EConfigRuleType : unsigned
    {
        eCONFIG_FU_ACTIVATION = 0,
        eCONFIG_FU_DEACTIVATION = 1,
        eCONFIG_FNA_ACTIVATION = 2,
        eCONFIG_FNA_DEACTIVATION = 3,
        eCONFIG_FOB_ACTIVATION = 4,
        eCONFIG_FOB_DEACTIVATION = 5,
        eCONFIG_CW_CANCEL = 6,
        eCONFIG_ACTIVATE_BYPASS = 7,
        eCONFIG_CC_ACTIVATION = 8, // One code for both kinds of call completion.
        eCONFIG_CCBS_ACTIVATION = 9,
        eCONFIG_CCNR_ACTIVATION = 10,
        eCONFIG_CC_DEACTIVATION = 11,
        eCONFIG_NONE = 12
    };

    struct SAllowedCallRule
    {
        CDigitMap m_digitMap;
        CString m_strTransformation; // See CDtmfTransformation.
        CString m_strTargetHost;     // May be empty.
        bool m_bEmergency = false;
    };

    struct SRefuseCallRule
    {
        CDigitMap m_digitMap;
    };

    struct SConfigRule
    {
        CDigitMap m_digitMap;
        EConfigRuleType m_eType = eCONFIG_NONE;
    };

    struct SVoiceInfoRule
    {
        CDigitMap m_digitMap;
        CString m_strText; // What the line speaks.
    };

    virtual unsigned GetTimeout(const CCallInterfaceId& rId, ETimeout eTimeout) = 0; // In ms.
    virtual bool IsServiceEnabled(const CCallInterfaceId& rId, EService eService) = 0;
    // Of a forwarding, the automatic call or a delayed hotline, whether it is enabled or not.
    virtual void GetServiceTarget(const CCallInterfaceId& rId, EService eService, CCallProperties& rTarget) = 0;

    // These append.
    virtual void GetAllowedCallRules(const CCallInterfaceId& rId, std::vector<SAllowedCallRule>& rvecRules) = 0;
    virtual void GetRefuseCallRules(const CCallInterfaceId& rId, std::vector<SRefuseCallRule>& rvecRules) = 0;
    virtual void GetVoiceInfoRules(const CCallInterfaceId& rId, std::vector<SVoiceInfoRule>& rvecRules) = 0;
    virtual void GetConfigRules(const CCallInterfaceId& rId, std::vector<SConfigRule>& rvecRules) = 0;

    // For the four codes of call completion. False when the endpoint has no such code.
    virtual bool GetConfigRule(const CCallInterfaceId& rId, EConfigRuleType eType, SConfigRule& rRule) = 0;

    virtual bool IsEmergencyCallWithoutServices() = 0;

protected:
    ~ICallServicesProvision() = default;
};

} // namespace JxTech
