#pragma once

#include "Cap/CVector.h"
#include "Resolver/CDnsPacket.h"

namespace JxTech
{

// What one request has learned from the answers to its questions, and what it still has to ask.
//
// Each find begins anew: it follows the records as far as they are known, and notes the first one missing.
class CDnsSearch
{
public:
    void Add(const CDnsPacket::SQuestion& rQuestion, const CDnsPacket& rResponse);

    CList<CSocketAddr> FindAddresses(const CString& rstrName, CSocketAddr::EAddressFamily eFamily);
    CList<CString> FindHostNames(const CString& rstrName);
    // In the order in which they are to be tried, and only those that have addresses.
    CList<SSrvRecord> FindServices(const CString& rstrName, CSocketAddr::EAddressFamily eFamily);
    CList<SNaptrRecord> FindPointers(const CString& rstrName, CSocketAddr::EAddressFamily eFamily, const CVector<CString>& rvecServices);

    // The question whose answer the last find has missed; null when it was complete.
    const CDnsPacket::SQuestion* GetMissing() const { return m_stMissing.strName.IsEmpty() ? nullptr : &m_stMissing; }

private:
    CList<CDnsPacket::SRecord> m_lstRecords;
    CList<CDnsPacket::SQuestion> m_lstAsked;
    CDnsPacket::SQuestion m_stMissing;
};

} // namespace JxTech
