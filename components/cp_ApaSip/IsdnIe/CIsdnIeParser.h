#pragma once

#include "IsdnBase/Q931.h"
#include "IsdnIe/CIsdnIes.h"

namespace JxTech
{

struct SIsdnIeRules;

// A kind of element that the stack knows by name.
struct SIsdnIeType
{
    uint8_t m_uCode;
    const char* m_pszName;
    std::unique_ptr<CIsdnIe> (*m_pfnCreate)(); // Null for one that has no class.
};

// What is amiss with the elements of a received message. Each list holds identifiers, 64 at most.
struct SIsdnIeFindings
{
    std::vector<uint8_t> m_vecMissing;      // Mandatory, and absent or refused.
    std::vector<uint8_t> m_vecUnrecognized; // Not allowed in this message.
    bool m_bComprehensionRequired = false;  // There was an unknown one that must not be ignored.
};

// Reads the elements of one received message, by the rules of the line's protocol.
class CIsdnIeParser
{
public:
    // Null for an unknown one, and for Facility on a line without facility services.
    static const SIsdnIeType* GetIeType(uint8_t uCode, const CIsdnInterfaceInfo& rInfo);

    // The two lists get the elements that were accepted, and those that were refused. pszPrefix begins each trace.
    CIsdnIeParser(const CIsdnInterfaceInfo& rInfo, const char* pszPrefix, CIsdnIes& rValid, CIsdnIes& rErroneous)
        : m_rInfo(rInfo), m_pszPrefix(pszPrefix), m_rValid(rValid), m_rErroneous(rErroneous)
    {
    }

    // The area is what follows the message type. To be called once.
    SIsdnIeFindings HandleIes(EIsdnMsgType eType, EIsdnProtocolDiscriminator ePd, std::span<const uint8_t> area);

private:
    void HandleShift(uint8_t uOctet);
    void HandleSingleOctetIe(uint8_t uOctet);
    void HandleVariableLengthIe(uint8_t uId, std::span<const uint8_t> content);
    void HandleUnexpectedIe(uint8_t uId);
    bool File(uint8_t uId, std::span<const uint8_t> content); // False for one that has no class.
    void CheckMandatoryIes();

    const CIsdnInterfaceInfo& m_rInfo;
    const char* const m_pszPrefix;
    CIsdnIes& m_rValid;
    CIsdnIes& m_rErroneous;

    const SIsdnIeRules* m_pstRules = nullptr;
    uint8_t m_uCodeset = 0;
    uint8_t m_uLockedCodeset = 0;
    uint8_t m_uLastId = 0;
    SIsdnIeFindings m_stFindings;
};

} // namespace JxTech
