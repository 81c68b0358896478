#pragma once

#include "Cap/CString.h"
#include "Xml/IXmlParserHandler.h"

#include <optional>

namespace JxTech
{

// Reads the two XML bodies of 3GPP networks that matter to a call: the alternative service of a refusal (TS 24.229)
// and the mark of a waiting call (TS 24.615). One object reads one body.
class CImsParser final : private IXmlParserHandler
{
public:
    static constexpr char ms_szTYPE_RESTORATION[] = "restoration";
    static constexpr char ms_szACTION_INITIAL_REGISTRATION[] = "initial-registration";

    struct SAlternativeService
    {
        CString m_strType;
        CString m_strReason;
        CString m_strAction;
    };

    // Fails for what is no XML. A fault of the content only ends the reading: what came before it stays.
    JxResult Parse(std::string_view body);

    const std::optional<SAlternativeService>& GetAlternativeService() const { return m_alternativeService; }
    std::optional<bool> GetWaitingIndication() const { return m_bWaitingIndication; }

private:
    using Field = CString SAlternativeService::*;

    static Field FindField(std::string_view name);

    void EvXmlParserHandlerStartElement(const char* pszName, const CXmlAttributes& rAttributes,
                                        size_t uByteIndex) override;
    void EvXmlParserHandlerEndElement(const char* pszName, size_t uByteIndex) override;
    void EvXmlParserHandlerCharacterData(std::string_view text) override;

    bool m_bValid = true;
    bool m_bRootSeen = false;
    bool m_bInAlternativeService = false;
    Field m_pOpenField = nullptr;
    std::optional<SAlternativeService> m_alternativeService;
    std::optional<bool> m_bWaitingIndication;
};

} // namespace JxTech
