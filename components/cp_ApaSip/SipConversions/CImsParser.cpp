/*
 * Collects the alternative service and the waiting mark from the callbacks that CXmlParser makes
 * during Parse. The start handler opens a service or one of its fields, the text handler fills the
 * open field, and the end handler checks that tags close what was opened. They share m_bValid:
 * once it is false, all three return without effect for the rest of the body.
 */
#include "SipConversions/CImsParser.h"

#include "NlmCore/VornDiagnosticTrace.h"
#include "Xml/CXmlParser.h"

#include <utility>

#define ImsTrace(...) VornDiagnosticTrace(ePACKAGE_SIP_ENGINE, eTRACE_ERROR, "CImsParser: " __VA_ARGS__)

namespace JxTech
{

namespace
{

constexpr std::string_view szALTERNATIVE_SERVICE = "alternative-service";
constexpr std::string_view szWAITING_INDICATION = "communication-waiting-indication";

} // namespace

JxResult CImsParser::Parse(std::string_view body)
{
    return CXmlParser().Parse(this, body);
}

// The result also identifies the open tag, since the end handler compares it with m_pOpenField.
CImsParser::Field CImsParser::FindField(std::string_view name)
{
    return name == "type"     ? &SAlternativeService::m_strType
           : name == "reason" ? &SAlternativeService::m_strReason
           : name == "action" ? &SAlternativeService::m_strAction
                              : nullptr;
}

void CImsParser::EvXmlParserHandlerStartElement(const char* pszName, const CXmlAttributes& rAttributes, size_t)
{
    const std::string_view name = pszName;
    if (!m_bValid)
    {
        return;
    }

    if (name == "xs:schema" || name == "ims-cw")
    {
        if (std::exchange(m_bRootSeen, true))
        {
            ImsTrace("duplicate start header found.");
            m_bValid = false;
        }
    }
    else if (name == "ims-3gpp")
    {
        const char* const pszVersion = rAttributes.Find("version");
        // Just "1" passes; a missing version or "1.0" ends the reading.
        m_bValid = pszVersion != nullptr && pszVersion == std::string_view("1");
        m_bRootSeen |= m_bValid;
        if (!m_bValid)
        {
            ImsTrace("wrong ims-3gpp version %s.", pszVersion == nullptr ? "" : pszVersion);
        }
    }
    else if (name == szALTERNATIVE_SERVICE)
    {
        // A repeated element keeps the fields read so far, and one without children still yields a
        // service, with empty strings.
        m_alternativeService = m_alternativeService.value_or(SAlternativeService());
        m_bInAlternativeService = true;
    }
    else if (name == szWAITING_INDICATION)
    {
        // Becomes true at the end tag, so false means opened but not closed, and no value means
        // that the element did not occur.
        m_bWaitingIndication = false;
    }
    else if (FindField(name) != nullptr)
    {
        m_pOpenField = FindField(name);
    }
    else
    {
        ImsTrace("unknown element %s found.", pszName);
    }
}

void CImsParser::EvXmlParserHandlerCharacterData(std::string_view text)
{
    if (m_bValid && m_bRootSeen && m_bInAlternativeService && m_pOpenField != nullptr)
    {
        (*m_alternativeService.*m_pOpenField).Assign(text);
    }
}

void CImsParser::EvXmlParserHandlerEndElement(const char* pszName, size_t)
{
    const std::string_view name = pszName;
    if (!m_bValid)
    {
        return;
    }

    if (name == szALTERNATIVE_SERVICE)
    {
        m_bValid = std::exchange(m_bInAlternativeService, false) && m_pOpenField == nullptr;
    }
    else if (name == szWAITING_INDICATION)
    {
        m_bWaitingIndication = true;
    }
    else if (FindField(name) != nullptr)
    {
        // Fields cannot nest: with "reason" inside "type", the end of "reason" clears the open
        // field and the end of "type" then finds none.
        m_bValid = std::exchange(m_pOpenField, nullptr) == FindField(name) && m_bInAlternativeService;
    }

    if (!m_bValid)
    {
        ImsTrace("invalid end tag %s.", pszName);
    }
}

} // namespace JxTech
