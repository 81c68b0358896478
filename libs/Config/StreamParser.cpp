#include "Config/StreamParser.h"

#include "Cap/CBlob.h"

#include <cerrno>
#include <charconv>
#include <poll.h>
#include <string>
#include <type_traits>
#include <unistd.h>

namespace JxTech
{

namespace
{

constexpr size_t uMAX_MESSAGE_SIZE = 65536;
constexpr int nLONGEST_GAP_MS = 200;

bool IsDigit(char c)
{
    return c >= '0' && c <= '9';
}
bool IsLetter(char c)
{
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_';
}

// The writer may have been interrupted in the middle of a message.
bool WaitForMore(int nDescriptor)
{
    pollfd descriptor{nDescriptor, POLLIN, 0};
    return poll(&descriptor, 1, nLONGEST_GAP_MS) == 1;
}

// Up to the line feed, whatever the line holds: the next message begins behind it.
bool ReadLine(int nDescriptor, std::string& rstrLine)
{
    for (;;)
    {
        char c = '\0';
        const ssize_t nRead = read(nDescriptor, &c, 1);
        if (nRead < 0 && (errno == EINTR || (errno == EAGAIN && !rstrLine.empty() && WaitForMore(nDescriptor))))
        {
            continue;
        }
        if (nRead != 1)
        {
            return false;
        }
        if (c == '\n')
        {
            return rstrLine.size() <= uMAX_MESSAGE_SIZE;
        }
        if (rstrLine.size() <= uMAX_MESSAGE_SIZE)
        {
            rstrLine += c;
        }
    }
}

// Reads a line from left to right. Without a marshaler it only checks.
class CLineReader
{
public:
    CLineReader(std::string_view line, CMarshaler* pValues) : m_rest(line), m_pValues(pValues) {}

    bool ReadMessage(CString& rstrName)
    {
        SkipBlanks();
        size_t uLength = 0;
        while (uLength < m_rest.size() && (IsLetter(m_rest[uLength]) || (uLength > 0 && IsDigit(m_rest[uLength]))))
        {
            ++uLength;
        }
        rstrName = CString(m_rest.substr(0, uLength));
        m_rest.remove_prefix(uLength);
        if (uLength == 0 || !Take('('))
        {
            return false;
        }
        if (!Take(')'))
        {
            do
            {
                if (!ReadValue())
                {
                    return false;
                }
            }
            while (Take(','));
            if (!Take(')'))
            {
                return false;
            }
        }
        SkipBlanks();
        return m_rest.empty();
    }

private:
    void SkipBlanks()
    {
        m_rest.remove_prefix(std::min(m_rest.find_first_not_of(" \t"), m_rest.size()));
        if (m_rest.starts_with('#'))
        {
            m_rest = {};
        }
    }
    bool Take(char c)
    {
        SkipBlanks();
        const bool bThere = m_rest.starts_with(c);
        m_rest.remove_prefix(bThere ? 1 : 0);
        return bThere;
    }
    template <typename T>
    bool Append(const T& rValue)
    {
        if (m_pValues != nullptr)
        {
            if constexpr (std::is_arithmetic_v<T>)
            {
                m_pValues->Insert(&rValue, sizeof rValue);
            }
            else
            {
                *m_pValues << rValue;
            }
        }
        return true;
    }

    bool ReadValue() { return Take('"') ? ReadText() : Take('{') ? ReadBytes() : ReadNumber(); }
    bool ReadText()
    {
        std::string strText;
        for (;;)
        {
            const size_t uQuote = m_rest.find('"');
            if (uQuote == m_rest.npos)
            {
                return false;
            }
            strText += m_rest.substr(0, uQuote);
            m_rest.remove_prefix(uQuote + 1);
            if (!m_rest.starts_with('"'))
            {
                CString strValue;
                return JxSucceeded(strValue.Assign(strText)) && Append(strValue);
            }
            strText += '"';
            m_rest.remove_prefix(1);
        }
    }
    bool ReadBytes()
    {
        CBlob blobBytes;
        while (!m_rest.starts_with('}'))
        {
            uint8_t uByte = 0;
            const std::string_view pair = m_rest.substr(0, 2);
            if (pair.size() != 2 || std::from_chars(pair.data(), pair.data() + 2, uByte, 16).ptr != pair.data() + 2)
            {
                return false;
            }
            blobBytes.Append(&uByte, 1);
            m_rest.remove_prefix(2);
        }
        m_rest.remove_prefix(1);
        return Append(blobBytes);
    }
    bool ReadNumber()
    {
        size_t uLength = 0;
        while (uLength < m_rest.size() && (IsLetter(m_rest[uLength]) || IsDigit(m_rest[uLength]) ||
                                           std::string_view("+-.").find(m_rest[uLength]) != std::string_view::npos))
        {
            ++uLength;
        }
        std::string_view token = m_rest.substr(0, uLength);
        m_rest.remove_prefix(uLength);
        const bool bSigned = token.starts_with('-') || token.starts_with('+');
        if (token.starts_with('+'))
        {
            token.remove_prefix(1);
        }
        if (token.find('.') != token.npos)
        {
            double value = 0;
            const auto [pEnd, error] = std::from_chars(token.data(), token.data() + token.size(), value);
            return error == std::errc() && pEnd == token.data() + token.size() && Append(value);
        }
        const size_t uDigits = std::min(token.find_first_not_of("-0123456789"), token.size());
        const std::string_view digits = token.substr(0, uDigits);
        const std::string_view suffix = token.substr(uDigits);
        return suffix.empty() || suffix == "s32"  ? ReadInteger<int32_t>(digits)
               : suffix == "s8"                   ? ReadInteger<int8_t>(digits)
               : suffix == "s16"                  ? ReadInteger<int16_t>(digits)
               : suffix == "s64"                  ? ReadInteger<int64_t>(digits)
               : bSigned                          ? false
               : suffix == "u" || suffix == "u32" ? ReadInteger<uint32_t>(digits)
               : suffix == "u8"                   ? ReadInteger<uint8_t>(digits)
               : suffix == "u16"                  ? ReadInteger<uint16_t>(digits)
               : suffix == "u64"                  ? ReadInteger<uint64_t>(digits)
                                                  : false;
    }
    template <typename T>
    bool ReadInteger(std::string_view digits)
    {
        T value = 0;
        const auto [pEnd, error] = std::from_chars(digits.data(), digits.data() + digits.size(), value);
        return error == std::errc() && pEnd == digits.data() + digits.size() && Append(value);
    }

    std::string_view m_rest;
    CMarshaler* const m_pValues;
};

} // namespace

bool mpParse(int nDescriptor, CString& rstrName, CMarshaler& rValues)
{
    std::string strLine;
    return ReadLine(nDescriptor, strLine) && CLineReader(strLine, nullptr).ReadMessage(rstrName) &&
           CLineReader(strLine, &rValues).ReadMessage(rstrName);
}

} // namespace JxTech
