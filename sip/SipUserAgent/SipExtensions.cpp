#include "SipUserAgent/SipExtensions.h"

namespace JxTech
{

ESipMethod GetSipMethod(const CSipPacket& rPacket)
{
    if (rPacket.IsRequest())
    {
        return rPacket.GetRequestLine()->GetMethod();
    }
    const CSipHeader* const pCSeq = rPacket.GetHeaderList().Get(eHDR_CSEQ);
    return pCSeq == nullptr ? eSIP_METHOD_UNKNOWN : JxConvertSipMethod(pCSeq->GetSecondValue().View());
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
