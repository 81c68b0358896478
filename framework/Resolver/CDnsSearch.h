#pragma once

#include "Cap/CVector.h"
#include "Resolver/CDnsPacket.h"

namespace JxTech
{

// What one request has learned from the answers to its questions, and what it has to ask next.
//
// Each find reads the records anew, follows them as far as they are known and notes the first question that is
// still open.
class CDnsSearch
{
public:
    void Add(const CDnsPacket::SQuestion& rQuestion, const CDnsPacket& rResponse);

    CList<CSocketAddr> FindAddresses(const CString& rstrName, CSocketAddr::EAddressFamily eFamily);
    CList<CString> FindHostNames(const CString& rstrName);
    // In the order in which they are to be tried, and only those that have addresses.
    CList<SSrvRecord> FindServices(const CString& rstrName, CSocketAddr::EAddressFamily eFamily);
    // The preferred ones first, and only those that have servers. Without vecServices all services are wanted.
    CList<SNaptrRecord> FindPointers(const CString& rstrName, CSocketAddr::EAddressFamily eFamily,
                                     const CVector<CString>& rvecServices);

    // What the finds since the last answer have missed; its name is empty when that is nothing.
    const CDnsPacket::SQuestion& GetNextQuestion() const { return m_stNext; }

private:
    template <typename TData, typename TVisit>
    void Visit(CString strName, CDnsPacket::EType eType, const TVisit& visit);
    void Miss(const CString& rstrName, CDnsPacket::EType eType);

    CList<CDnsPacket::SRecord> m_lstRecords;
    CList<CDnsPacket::SQuestion> m_lstAsked;
    CDnsPacket::SQuestion m_stNext;
};

} // namespace JxTech
