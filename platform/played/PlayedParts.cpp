/*
 * Takes apart the texts of the played board: driver files into keys and values, commands into
 * words, digits into numbers. It also passes a port's events, with its name in front, to the bus's
 * listener if there is one.
 */
#include "platform/played/PlayedParts.h"

#include "platform/Root.h"

#include <charconv>
#include <fstream>
#include <sstream>

namespace JxTech
{

void ParseDriverText(std::string_view text, TDriverText& rmapText)
{
    while (!text.empty())
    {
        const std::string_view line = text.substr(0, text.find('\n'));
        // The last line may lack its line feed, hence the limit.
        text.remove_prefix(std::min(line.size() + 1, text.size()));
        if (const size_t uSign = line.find('='); uSign != line.npos)
        {
            rmapText[std::string(line.substr(0, uSign))] = line.substr(uSign + 1);
        }
    }
}

TDriverText ReadDriverFile(std::string_view path)
{
    std::ostringstream text;
    text << std::ifstream(RootedPath(path)).rdbuf();
    TDriverText mapText;
    ParseDriverText(text.view(), mapText);
    return mapText;
}

void CPlayedPort::Tell(std::string_view event) const
{
    if (m_spBus->m_fnListener)
    {
        m_spBus->m_fnListener(m_strName + ' ' + std::string(event));
    }
}

std::string_view TakeWord(std::string_view& rText)
{
    const std::string_view word = rText.substr(0, rText.find(' '));
    // With nothing behind the word the search gives npos, and the limit empties the text.
    rText.remove_prefix(std::min(rText.find_first_not_of(' ', word.size()), rText.size()));
    return word;
}

std::optional<uint32_t> ToNumber(std::string_view text)
{
    uint32_t uNumber = 0;
    const auto [pEnd, error] = std::from_chars(text.data(), text.data() + text.size(), uNumber);
    // "12a" leaves a rest, "" and "4294967296" give an error: none is a number.
    return error == std::errc() && pEnd == text.data() + text.size() ? std::optional(uNumber) : std::nullopt;
}

} // namespace JxTech
