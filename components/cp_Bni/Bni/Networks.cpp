#include "Bni/Networks.h"

#include "Config/Validators.h"
#include "NetLink/CNetLinkManager.h"

#include <bit>

namespace JxTech
{

SPrefixedAddress SPrefixedAddress::Parse(const CString& rstrText)
{
    SPrefixedAddress st;
    return ExtractIpAddrMask(rstrText, st.m_address, st.m_uPrefixLength) ? st : SPrefixedAddress();
}

CString SPrefixedAddress::ToString() const
{
    CString strText = m_address.GetAddress(false);
    strText.Format(strText.GetSize(), "/%u", m_uPrefixLength);
    return strText;
}

bool SPrefixedAddress::IsValid(bool bIpv6) const
{
    return m_address.IsValidAddress() && (m_address.GetAddressFamily() == CSocketAddr::eINET6) == bIpv6 &&
           m_uPrefixLength != 0 && m_uPrefixLength <= 8 * m_address.GetBytes().size();
}

uint8_t GetMaskPrefixLength(const CString& rstrMask)
{
    const CSocketAddr mask(rstrMask.CStr(), 0, CSocketAddr::eBASE_BY_PREFIX, true);
    if (mask.GetAddressFamily() != CSocketAddr::eINET)
    {
        return 0;
    }
    int nLength = 0;
    for (const uint8_t uByte : mask.GetBytes())
    {
        if (uByte == 0)
        {
            break;
        }
        nLength += std::popcount(uByte);
    }
    return static_cast<uint8_t>(nLength);
}

int GetLinkIfIndex(const CString& rstrLink)
{
    int nIfIndex = -1;
    CNetLinkManager::Instance()->GetLinkIfIndex(rstrLink, nIfIndex);
    return nIfIndex;
}

CString GetLinkName(int nIfIndex)
{
    CString strLink;
    if (nIfIndex > 0)
    {
        CNetLinkManager::Instance()->GetLinkName(nIfIndex, strLink);
    }
    return strLink;
}

} // namespace JxTech
