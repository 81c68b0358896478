#include "IsdnIe/CIsdnIe.h"

#include "IsdnBase/IsdnTrace.h"

namespace JxTech
{

size_t CIsdnIe::Transmit(CSpanWriter& rFrame, const CIsdnInterfaceInfo& rInfo) const
{
    uint8_t auElement[2 + uMAX_CONTENT];
    CSpanWriter content({auElement + 2, uMAX_CONTENT});
    if (!Encode(content, rInfo) || content.HasFailed())
    {
        return 0;
    }
    auElement[0] = GetIeId();
    auElement[1] = static_cast<uint8_t>(content.GetWritten().size());
    const bool bSingleOctet = (GetIeId() & 0x80) != 0;
    const std::span<const uint8_t> element =
        bSingleOctet ? content.GetWritten() : std::span(auElement, 2 + auElement[1]);

    // On a copy, so that a smaller element may still follow one that did not fit.
    CSpanWriter frame = rFrame;
    frame.WriteBytes(element);
    if (frame.HasFailed())
    {
        return 0;
    }
    rFrame = frame;
    return element.size();
}

bool CIsdnIe::HasSize(const char* pszIe, const CByteReader& rContent, size_t uSize)
{
    if (rContent.GetRemaining() < uSize)
    {
        IsdnL3MsgTrace(eTRACE_ERROR, "IE %s: IE size(%zu) < %zu.", pszIe, rContent.GetRemaining(), uSize);
        return false;
    }
    return true;
}

bool CIsdnIe::IsLast(const char* pszIe, const char* pszOctet, uint8_t uOctet)
{
    if ((uOctet & uLAST) == 0)
    {
        IsdnL3MsgTrace(eTRACE_ERROR, "IE %s: Octet %s Extension bit set to 0.", pszIe, pszOctet);
        return false;
    }
    return true;
}

std::optional<uint8_t> CIsdnIe::ReadSoleOctet(const char* pszIe, CByteReader& rContent)
{
    if (!HasSize(pszIe, rContent, 1) || !IsLast(pszIe, "3", rContent.GetRest()[0]))
    {
        return std::nullopt;
    }
    return rContent.Read() & 0x7F;
}

CString CIsdnIe::ReadText(CByteReader& rContent, size_t uMaxSize)
{
    const std::span<const uint8_t> text = rContent.ReadBytes(std::min(rContent.GetRemaining(), uMaxSize));
    return CString(std::string_view(reinterpret_cast<const char*>(text.data()), text.size()));
}

void CIsdnIe::WriteText(CSpanWriter& rContent, std::string_view text)
{
    rContent.WriteBytes({reinterpret_cast<const uint8_t*>(text.data()), text.size()});
}

} // namespace JxTech
