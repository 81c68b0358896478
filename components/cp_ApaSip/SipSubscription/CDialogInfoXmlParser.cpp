#include "SipSubscription/CDialogInfoXmlParser.h"

#include "Cap/Text.h"
#include "NlmCore/VornDiagnosticTrace.h"

#include <algorithm>
#include <utility>

namespace JxTech
{

namespace
{

using enum IDialogSubscriptionObserver::EDialogState;

constexpr std::string_view aPATH[] = {"dialog-info", "dialog", "state"};

constexpr std::pair<std::string_view, CDialogInfoXmlParser::EDialogState> aSTATES[] = {
    {"terminated", eDLGSUB_IDLE},  {"trying", eDLGSUB_UNANSWERED},   {"proceeding", eDLGSUB_UNANSWERED},
    {"early", eDLGSUB_UNANSWERED}, {"confirmed", eDLGSUB_CONFIRMED},
};
static_assert(eDLGSUB_IDLE < eDLGSUB_UNANSWERED && eDLGSUB_UNANSWERED < eDLGSUB_CONFIRMED);

} // namespace

std::optional<CDialogInfoXmlParser::EDialogState> CDialogInfoXmlParser::Parse(std::string_view body)
{
    CDialogInfoXmlParser reader;
    if (const JxResult res = reader.m_parser.Parse(&reader, body); JxFailed(res))
    {
        VornDiagnosticTrace(ePACKAGE_SIP_ENGINE, eTRACE_ERROR,
                            "CDialogInfoXmlParser::Parse - Fail to parse XML with error %d-%d '%s'.",
                            (res >> 14) & 0x3FF, res & 0x3FFF, JxResultGetMsgStr(res));
        return std::nullopt;
    }
    if (!reader.m_bValid)
    {
        return std::nullopt;
    }
    return reader.m_bNoDialog ? eDLGSUB_IDLE : reader.m_eTargetState.value_or(eDLGSUB_UNKNOWN);
}

void CDialogInfoXmlParser::EvXmlParserHandlerStartElement(const char* pszName, const CXmlAttributes&, size_t)
{
    if (m_uDepth == std::size(aPATH))
    {
        VornDiagnosticTrace(
            ePACKAGE_SIP_ENGINE, eTRACE_ERROR,
            "CDialogInfoXmlParser::EvXmlParserHandlerStartElement - The state node contains the node '%s'.", pszName);
        m_bValid = false;
    }
    else if (pszName == aPATH[m_uDepth])
    {
        m_bNoDialog = m_bNoDialog && m_uDepth == 0;
        ++m_uDepth;
        return;
    }
    m_bSkipping = true;
    m_parser.SkipElementContent();
}

void CDialogInfoXmlParser::EvXmlParserHandlerEndElement(const char*, size_t)
{
    if (!std::exchange(m_bSkipping, false))
    {
        --m_uDepth;
    }
}

void CDialogInfoXmlParser::EvXmlParserHandlerCharacterData(std::string_view text)
{
    for (const auto& [word, eState] : aSTATES)
    {
        if (m_uDepth == std::size(aPATH) && IsEqualNoCase(Trim(text), word))
        {
            m_eTargetState = std::max(m_eTargetState.value_or(eState), eState);
        }
    }
}

} // namespace JxTech
