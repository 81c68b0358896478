#include "SipUserAgent/SipExtensions.h"

namespace JxTech
{

uint64_t GetSipNumber(const CHeaderList& rHeaders, ESipHeaderType eType)
{
    uint64_t uNumber = 0;
    if (const CSipHeader* const pHeader = rHeaders.Get(eType); pHeader != nullptr)
    {
        pHeader->GetValue().GetUint64(uNumber);
    }
    return uNumber;
}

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
