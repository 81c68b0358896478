#include "SipUserAgent/SipExtensions.h"

namespace JxTech
{

bool HasSipOptionTag(const CHeaderList& rHeaders, ESipHeaderType eType, const char* pszTag)
{
    const CSipHeader* pHeader = rHeaders.Get(eType);
    while (pHeader != nullptr && pHeader->GetValue().CaseInsCmp(pszTag) != 0)
    {
        pHeader = pHeader->InternalGetNextHeader();
    }
    return pHeader != nullptr;
}

void AddSipOptionTag(CHeaderList& rHeaders, ESipHeaderType eType, const char* pszTag)
{
    if (!HasSipOptionTag(rHeaders, eType, pszTag))
    {
        auto pHeader = std::make_unique<CSipHeader>(eType);
        pHeader->GetValue() = pszTag;
        rHeaders.Insert(std::move(pHeader));
    }
}

} // namespace JxTech
