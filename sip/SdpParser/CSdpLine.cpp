#include "SdpParser/CSdpLine.h"

#include <algorithm>

namespace JxTech
{

CSdpParser::EParserType CSdpLine::PeekType(const char* pc)
{
    constexpr std::string_view LETTERS = "vosiuepcbtrzkam";
    static_assert(LETTERS.size() == CSdpParser::eUNKNOWN_PARSER_TYPE);

    if (*pc != '\0' && pc[1] == '=')
    {
        return static_cast<CSdpParser::EParserType>(std::min(LETTERS.find(*pc), LETTERS.size()));
    }
    const bool bEnd = *pc == '\0' || *pc == '\r' || *pc == '\n' || *pc == '\t';
    return bEnd ? CSdpParser::eEND_OF_DESCRIPTION : CSdpParser::eMALFORMED_LINE;
}

CSdpLine CSdpLine::Take(const char*& rpc)
{
    const char* const pcValue = rpc + 2;
    const std::string_view value(pcValue, std::strcspn(pcValue, "\r\n"));
    rpc = pcValue + value.size();
    rpc += std::strspn(rpc, "\r\n");
    return CSdpLine(value);
}

bool CSdpLine::IsAtEnd()
{
    SkipRun(' ');
    return m_rest.empty();
}

bool CSdpLine::Skip(char c)
{
    const bool bFound = m_rest.starts_with(c);
    m_rest.remove_prefix(bFound ? 1 : 0);
    return bFound;
}

bool CSdpLine::SkipRun(char c)
{
    const size_t uRun = std::min(m_rest.find_first_not_of(c), m_rest.size());
    m_rest.remove_prefix(uRun);
    return uRun != 0;
}

std::string_view CSdpLine::GetToken()
{
    SkipRun(' ');
    const std::string_view token = GetItem(m_rest.find(' '), uMAX_TEXT);
    SkipRun(' ');
    return token;
}

std::string_view CSdpLine::GetSubToken(char cSeparator)
{
    const char acEnds[] = {cSeparator, ' '};
    return GetItem(m_rest.find_first_of(std::string_view(acEnds, sizeof(acEnds))), uMAX_SUB_TOKEN);
}

std::string_view CSdpLine::GetMembers(std::string_view characters)
{
    return GetItem(m_rest.find_first_not_of(characters), uMAX_LONG_TEXT);
}

std::string_view CSdpLine::GetText(size_t uMaxLength)
{
    return GetItem(m_rest.size(), uMaxLength);
}

std::string_view CSdpLine::GetItem(size_t uLength, size_t uMaxLength)
{
    const std::string_view item = m_rest.substr(0, uLength);
    if (item.size() > uMaxLength)
    {
        return {};
    }
    m_rest.remove_prefix(item.size());
    return item;
}

JxResult SSdpAttribute::Parse(CSdpLine line)
{
    m_name = line.GetSubToken(':');
    m_eType = CSdpParser::GetAttributeTypeIdFromStr(m_name);
    m_bHasValue = line.Skip(':');
    m_value = line;
    return !m_name.empty() && (m_bHasValue || line.IsAtEnd()) ? resS_OK : resFE_INVALID_ARGUMENT;
}

} // namespace JxTech
