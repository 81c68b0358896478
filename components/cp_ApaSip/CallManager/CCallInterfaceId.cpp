#include "CallManager/CCallInterfaceId.h"

#include "Basic/JxAssert.h"
#include "Cap/CBlob.h"

#include <cstdio>

namespace JxTech
{

namespace
{

bool IsSip(int nType)
{
    return nType == CCallInterfaceId::nINT_TYPE_SIP;
}

bool IsAnalog(int nType)
{
    return nType == CCallInterfaceId::nINT_TYPE_FXS || nType == CCallInterfaceId::nINT_TYPE_FXO;
}

bool IsDigital(int nType)
{
    return nType == CCallInterfaceId::nINT_TYPE_ISDN || nType == CCallInterfaceId::nINT_TYPE_R2 ||
           nType == CCallInterfaceId::nINT_TYPE_EM;
}

} // namespace

const char* CCallInterfaceId::GetTypeName() const
{
    static constexpr const char* apszNAMES[] = {"",   "cm",  "route", "hunt", "sip",        "isdn",
                                                "r2", "fxs", "fxo",   "e&m",  "sipredirect"};
    return JX_ASSERT(m_nType >= nINT_TYPE_NONE && m_nType <= nINT_TYPE_SIPREDIRECT) ? apszNAMES[m_nType] : "UNKNOWN";
}

void CCallInterfaceId::SetName(const char* pszName)
{
    JX_ASSERT(pszName != nullptr);
    m_strName = pszName;
}

bool CCallInterfaceId::MayCall(const CCallInterfaceId& rDestination) const
{
    const int nDestination = rDestination.m_nType;
    if (IsSip(m_nType))
    {
        return IsAnalog(nDestination) || IsDigital(nDestination);
    }
    if (IsDigital(m_nType))
    {
        return IsSip(nDestination) || IsDigital(nDestination);
    }
    return JX_ASSERT(IsAnalog(m_nType)) && IsSip(nDestination);
}

bool CCallInterfaceId::operator<(const CCallInterfaceId& rOther) const
{
    return m_nType != rOther.m_nType ? m_nType < rOther.m_nType : m_strName < rOther.m_strName;
}

CString CCallInterfaceId::ToString() const
{
    return CString(GetTypeName()) + '-' + m_strName;
}

void CCallInterfaceId::AppendTo(CBlob& rBlob) const
{
    rBlob.Append("IID:" + ToString());
}

void CCallInterfaceId::Print(const CString& rstrPrefix) const
{
    std::printf("%s- Interface Name = %s\n", rstrPrefix.CStr(), GetName());
    std::printf("%s- Interface Type = %s\n", rstrPrefix.CStr(), GetTypeName());
}

} // namespace JxTech
