#pragma once

#include "Network/CFqdn.h"

#include <utility>
#include <vector>

namespace JxTech
{

// The attributes of a packet in their order. Values are text, numbers in decimal.
struct CRadiusPacketInfo
{
    // Every other number of RFC 2865 and RFC 2866 may be used too, if the dictionary has it.
    enum ERadiusAttribute : uint32_t
    {
        eUSER_NAME = 1,
        eUSER_PASSWORD = 2,
        eCHAP_PASSWORD = 3,
        eSERVICE_TYPE = 6,
        eSTATE = 24,
        eVENDOR_SPECIFIC = 26,
        eACCT_STATUS_TYPE = 40,
        eACCT_SESSION_ID = 44,
        eACCT_AUTHENTIC = 45,
        eACCT_TERMINATE_CAUSE = 49
    };

    const CString* Find(ERadiusAttribute eAttribute) const; // The first one, or null.

    std::vector<std::pair<ERadiusAttribute, CString>> m_vecAttributes;
};

struct CRadiusReqInfo : CRadiusPacketInfo
{
    enum ERequestType : uint32_t
    {
        eAUTHENTICATION,
        eACCOUNTING
    };

    // The library would cut longer ones, and send what is left.
    static constexpr unsigned uMAX_SECRET_SIZE = 95;
    static constexpr unsigned uMAX_PASSWORD_SIZE = 112;

    // By the tables of RFC 2865, 5.44 and RFC 2866, 5.13.
    bool AreAttributesValid() const;

    CFqdn m_server; // Port 0: the usual one of the type.
    CString m_strSecret;
    ERequestType m_eType = eAUTHENTICATION;
    uint16_t m_uTimeoutS = 0; // For each of the two sendings.
    CString m_strDictionaryPath;
    uint32_t m_uPrivateEnterpriseNumber = 0; // Every request names the unit's maker by it.
};

struct CRadiusRespInfo : CRadiusPacketInfo
{
    enum EStatus : uint32_t
    {
        eACCEPTED,
        eREJECTED,
        eTIMEOUT,
        eBAD_RESPONSE, // Something has answered, but not with a valid decision.
        eERROR         // Nothing was sent.
    };

    EStatus m_eStatus = eERROR;
};

} // namespace JxTech
