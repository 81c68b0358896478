#pragma once

#include "Cap/CString.h"

#include <string>

namespace JxTech
{

// Takes single values out of a small XML file.
class CSimpleXmlQuery
{
public:
    // The whole file, or a failure when it is larger or not there.
    JxResult ReadFile(const CString& rstrPath, unsigned uMaxSize);

    // Of the first element of this name. A failure, and an empty text, when there is none.
    JxResult GetAttribute(const char* pszElement, const char* pszAttribute, CString& rstrValue) const;

private:
    std::string m_strText;
};

} // namespace JxTech
