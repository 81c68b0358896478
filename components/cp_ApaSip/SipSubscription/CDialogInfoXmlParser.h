#pragma once

#include "SipBase/SipObservers.h"
#include "Xml/CXmlParser.h"

#include <optional>

namespace JxTech
{

// Reduces a dialog-info document (RFC 4235) to what its party does.
class CDialogInfoXmlParser final : private IXmlParserHandler
{
public:
    using EDialogState = IDialogSubscriptionObserver::EDialogState;

    // That of the dialog which has come furthest; idle without dialogs. None: the document cannot be read.
    static std::optional<EDialogState> Parse(std::string_view body);

private:
    void EvXmlParserHandlerStartElement(const char* pszName, const CXmlAttributes& rAttributes,
                                        size_t uByteIndex) override;
    void EvXmlParserHandlerEndElement(const char* pszName, size_t uByteIndex) override;
    void EvXmlParserHandlerCharacterData(std::string_view text) override;

    CXmlParser m_parser;
    size_t m_uDepth = 0; // On the way to a state; elements beside it are skipped.
    bool m_bSkipping = false;
    bool m_bValid = true;
    bool m_bNoDialog = true;
    std::optional<EDialogState> m_eTargetState;
};

} // namespace JxTech
