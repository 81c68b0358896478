#pragma once

#include "Cap/CString.h"
#include "Cap/CVector.h"

#include <optional>
#include <string>
#include <string_view>

namespace JxTech
{

// Reads and writes a driver's text of lines "key=value" and "key[N].subkey=value". A missing file reads as empty.
//
// The text that was read last stays, for lookups with bUseCache.
class CDriverParser
{
public:
    CDriverParser() = default;
    explicit CDriverParser(const CString& rstrPath) : m_strPath(rstrPath) {}
    // Reads through a descriptor, which stays the caller's.
    explicit CDriverParser(int nFd) : m_nFd(nFd) {}
    void Initialize(const CString& rstrPath) { m_strPath = rstrPath; }

    // Of the first such line. False, and the value stays, when there is none.
    bool GetScalarValue(const char* pszKey, CString& rstrValue, bool bUseCache);
    // Of all such lines, in their order.
    bool GetVectorValue(const char* pszKey, const char* pszSubkey, CVector<CString>& rvecValues, bool bUseCache);

    // Tells the driver at once; the cache keeps the old text.
    bool SetScalarValue(const char* pszKey, const char* pszValue);

    void ClearCache() { m_text.reset(); }

private:
    std::string_view Load(bool bUseCache);

    CString m_strPath;
    int m_nFd = -1;
    std::optional<std::string> m_text;
};

} // namespace JxTech
