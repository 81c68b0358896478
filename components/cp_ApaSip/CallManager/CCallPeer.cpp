#include "CallManager/CCallPeer.h"

#include "Cap/CBlob.h"

#include <cstdio>

namespace JxTech
{

CCallPeer& CCallPeer::operator=(const CCallPeer& rFrom)
{
    m_properties = rFrom.m_properties;
    m_interfaceId = rFrom.m_interfaceId;
    m_uCallId = rFrom.m_uCallId;
    m_uHuntTimeoutMs = rFrom.m_uHuntTimeoutMs;
    m_vecHuntCauses = rFrom.m_vecHuntCauses;
    m_vecReferences = rFrom.m_vecReferences;
    m_forwarder = rFrom.m_forwarder;
    m_uHops = rFrom.m_uHops;
    m_bPutOff = rFrom.m_bPutOff;
    m_vecpSourceChanges = rFrom.m_vecpSourceChanges;
    return *this;
}

void CCallPeer::AddReference(const CCallInterfaceId& rId)
{
    if (!IsReferencedBy(rId))
    {
        m_vecReferences.push_back(rId);
    }
}

void CCallPeer::SwapInterface(CCallPeer& rOther)
{
    const bool bHeld = RemoveReference(m_interfaceId);
    const bool bOtherHeld = rOther.RemoveReference(rOther.m_interfaceId);
    std::swap(m_interfaceId, rOther.m_interfaceId);
    std::swap(m_uCallId, rOther.m_uCallId);
    m_properties.SwapAllButRecord(rOther.m_properties);
    if (bHeld)
    {
        rOther.AddReference(rOther.m_interfaceId);
    }
    if (bOtherHeld)
    {
        AddReference(m_interfaceId);
    }
}

void CCallPeer::AppendTo(CBlob& rBlob) const
{
    CString strText;
    strText.Format(0, "CID:%d ", m_uCallId);
    rBlob.Append(strText);
    m_interfaceId.AppendTo(rBlob);
    rBlob.Append(" ");
    m_properties.AppendTo(rBlob);

    if (m_uHuntTimeoutMs != 0 && !m_vecHuntCauses.empty())
    {
        strText.Format(0, " hunt:T%d,", m_uHuntTimeoutMs);
        for (const unsigned uCause : m_vecHuntCauses)
        {
            strText.Format(strText.GetSize(), "C%d,", uCause);
        }
        rBlob.Append(strText);
    }
}

void CCallPeer::Print(const CString& rstrPrefix) const
{
    const char* pszPrefix = rstrPrefix.CStr();
    std::printf("%s- Call ID = %d\n", pszPrefix, m_uCallId);
    std::printf("%s- Interface ID:\n", pszPrefix);
    m_interfaceId.Print(rstrPrefix + "  ");
    std::printf("%s- Call Properties:\n", pszPrefix);
    m_properties.Print(rstrPrefix + "  ");
    std::printf("%s- Call Group ID = %d\n", pszPrefix, m_uCallGroupId);
    std::printf("%s- Timeout = %d\n", pszPrefix, m_uHuntTimeoutMs);
    std::printf("%s- Hunt dropcause =", pszPrefix);
    for (const unsigned uCause : m_vecHuntCauses)
    {
        std::printf("%d, ", uCause);
    }
    std::printf("\n%s- Reference:\n", pszPrefix);
    int nPosition = 0;
    for (const CCallInterfaceId& rId : m_vecReferences)
    {
        std::printf("%s  - %d\n", pszPrefix, ++nPosition);
        rId.Print(rstrPrefix + "    ");
    }
}

} // namespace JxTech
