#include "DcmCore/CDriverParser.h"

#include "Basic/JxAssert.h"
#include "platform/Device.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

namespace JxTech
{

namespace
{

constexpr size_t uMAX_TEXT = 1024 * 1024; // What is longer comes from no driver, and may never end.

// Empty when the file cannot be read to its end. Devices do not tell their size, so it grows as it comes.
std::string ReadText(int nFd)
{
    lseek(nFd, 0, SEEK_SET);
    std::string text;
    char acPart[4096];
    ssize_t nSize = 0;
    while (text.size() <= uMAX_TEXT && (nSize = read(nFd, acPart, sizeof acPart)) > 0)
    {
        text.append(acPart, nSize);
    }
    return nSize == 0 ? text.c_str() : std::string(); // The text ends at a NUL, if the driver sends one.
}

std::string ReadText(const CString& rstrPath)
{
    const int nFd = OpenDevice(rstrPath.CStr(), O_RDONLY);
    if (nFd < 0)
    {
        return {};
    }
    const std::string text = ReadText(nFd);
    close(nFd);
    return text;
}

// Takes the first line away from a text.
std::string_view TakeLine(std::string_view& rText)
{
    const size_t uEnd = std::min(rText.find('\n'), rText.size());
    const std::string_view line = rText.substr(0, uEnd);
    rText.remove_prefix(std::min(uEnd + 1, rText.size()));
    return line;
}

// What stands behind "key=".
std::optional<std::string_view> FindValue(std::string_view line, std::string_view key)
{
    if (line.size() <= key.size() || !line.starts_with(key) || line[key.size()] != '=')
    {
        return std::nullopt;
    }
    return line.substr(key.size() + 1);
}

// What stands behind "key[N].subkey=".
std::optional<std::string_view> FindListValue(std::string_view line, std::string_view key, std::string_view subkey)
{
    if (line.size() <= key.size() || !line.starts_with(key) || line[key.size()] != '[')
    {
        return std::nullopt;
    }
    const size_t uDot = line.find('.', key.size());
    return uDot == std::string_view::npos ? std::nullopt : FindValue(line.substr(uDot + 1), subkey);
}

// A plain file keeps what stood behind the new text, where a driver has taken it away: "state=on" over "state=off".
void ClearRestOfLine(int nFd, const CString& rstrPath, size_t uWritten)
{
    struct stat status;
    if (fstat(nFd, &status) != 0 || !S_ISREG(status.st_mode) || lseek(nFd, 0, SEEK_CUR) != static_cast<off_t>(uWritten))
    {
        return;
    }
    const std::string text = ReadText(rstrPath);
    if (text.size() > uWritten)
    {
        const size_t uEnd = std::min(text.find('\n', uWritten), text.size());
        const std::string strEmptyLines(uEnd - uWritten, '\n');
        JX_ASSERT(write(nFd, strEmptyLines.data(), strEmptyLines.size()) >= 0);
    }
}

} // namespace

std::string_view CDriverParser::Load(bool bUseCache)
{
    if (!m_text || !bUseCache)
    {
        m_text = m_nFd >= 0 ? ReadText(m_nFd) : ReadText(m_strPath);
    }
    return *m_text;
}

bool CDriverParser::GetScalarValue(const char* pszKey, CString& rstrValue, bool bUseCache)
{
    if (!JX_ASSERT(pszKey[0] != '\0'))
    {
        return false;
    }
    for (std::string_view text = Load(bUseCache); !text.empty();)
    {
        if (const std::optional<std::string_view> value = FindValue(TakeLine(text), pszKey))
        {
            return JxSucceeded(rstrValue.Assign(*value));
        }
    }
    return false;
}

bool CDriverParser::GetVectorValue(const char* pszKey, const char* pszSubkey, CVector<CString>& rvecValues,
                                   bool bUseCache)
{
    rvecValues.EraseAll();
    if (!JX_ASSERT(pszKey[0] != '\0'))
    {
        return false;
    }
    for (std::string_view text = Load(bUseCache); !text.empty();)
    {
        if (const std::optional<std::string_view> value = FindListValue(TakeLine(text), pszKey, pszSubkey))
        {
            rvecValues.Append(CString(*value));
        }
    }
    return !rvecValues.IsEmpty();
}

bool CDriverParser::SetScalarValue(const char* pszKey, const char* pszValue)
{
    const int nFd = OpenDevice(m_strPath.CStr(), O_WRONLY);
    if (nFd < 0)
    {
        return false;
    }
    const std::string text = std::string(pszKey) + '=' + pszValue;
    const bool bWritten = WriteDevice(nFd, text.data(), text.size()) == static_cast<ssize_t>(text.size());
    if (bWritten)
    {
        ClearRestOfLine(nFd, m_strPath, text.size());
    }
    close(nFd);
    return bWritten;
}

} // namespace JxTech
