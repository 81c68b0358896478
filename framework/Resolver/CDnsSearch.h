#pragma once

#include "Cap/CVector.h"
#include "Resolver/CDnsPacket.h"

#include <atomic>
#include <cstdlib>
#include <map>

namespace JxTech
{

// What one request has learned from the answers to its questions, and what it has to ask next.
//
// Each answer is followed by one find, which reads the records anew, follows them as far as they are known and notes
// the first question that is still open.
class CDnsSearch
{
public:
    // Of all servers together. Records that lead to each other multiply, and a name server may lie.
    static constexpr unsigned uMAX_ADDRESSES = 256;

    // Decides among equal servers, and equal addresses of a server: the same way at each search, as a server may serve
    // only those who have registered with it.
    static inline std::atomic<uint32_t> ms_uSeed{arc4random()};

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
    // Each question so far, if only that there is nothing.
    bool IsAnswered() const { return m_bAnswered; }

private:
    struct SNameOrder
    {
        bool operator()(const CString& rstrA, const CString& rstrB) const
        {
            return rstrA.GetSize() != rstrB.GetSize() ? rstrA.GetSize() < rstrB.GetSize()
                                                      : rstrA.CaseInsCmp(rstrB.CStr()) < 0;
        }
    };

    template <typename TData, typename TVisit>
    void Visit(CString strName, CDnsPacket::EType eType, const TVisit& visit);
    void Miss(const CString& rstrName, CDnsPacket::EType eType);

    std::multimap<CString, CDnsPacket::SRecord, SNameOrder> m_mapRecords; // By their names.
    CList<CDnsPacket::SQuestion> m_lstAsked;
    CDnsPacket::SQuestion m_stNext;
    unsigned m_uRoom = 0; // For addresses, in this find.
    bool m_bAnswered = true;
};

} // namespace JxTech
