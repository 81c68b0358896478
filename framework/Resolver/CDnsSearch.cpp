/*
 * Gathers the responses to one request and finds in them what was asked for. Add stores the
 * records by name, and a Find method then walks through them from the requested name: pointers
 * lead to services, services to addresses, aliases to other names. Where the records end, Miss
 * notes the question that would lead on; the caller asks it, adds the response and searches again
 * from the start. Order and DrawLot arrange servers of equal priority by a draw that stays the
 * same for a name.
 */
#include "Resolver/CDnsSearch.h"

#include "Basic/FrameworkTraceNodes.h"

#include <algorithm>
#include <cmath>
#include <random>
#include <tuple>

namespace JxTech
{

namespace
{

constexpr unsigned uMAX_ALIASES = 16; // One after the other. More of them are a circle.

// The kinds of pointer by their flag.
bool LeadsToServices(const SNaptrRecord& rPointer)
{
    return rPointer.strFlags[0] == 's' || rPointer.strFlags[0] == 'S';
}
bool LeadsToPointers(const SNaptrRecord& rPointer)
{
    return rPointer.strFlags.IsEmpty();
}

// Above 0, up to 1. Each name has its own for as long as the unit runs, so that it stays with the servers that know it;
// other units draw other ones, and so the servers share the load.
double DrawLot(CString strName)
{
    // Spelling must not change the lot, as case does not matter in domain names.
    strName.ToLowerCase();
    strName.Format(strName.GetSize(), " %u", CDnsSearch::ms_uSeed.load());
    std::seed_seq seeds(strName.View().begin(), strName.View().end());
    std::minstd_rand random(seeds);
    return static_cast<double>(random()) / std::minstd_rand::max();
}

// Puts the servers in the order of RFC 2782: by priority, and by lot and weight within one. Those without a weight come
// last.
void Order(CList<SSrvRecord>& rlstServices)
{
    const auto getRank = [](const SSrvRecord& rService) {
        CString strServer = rService.strTarget;
        strServer.Format(strServer.GetSize(), ":%u", rService.uPort);
        // The smaller turn goes first. With the same lot of 0.5, weight 10 gives 0.069 and weight
        // 1 gives 0.693; over many names, a server of weight 60 comes before one of weight 20 in
        // about three cases of four. The 1 in place of weight 0 only avoids a division by zero.
        const double dTurn = -std::log(DrawLot(strServer)) / std::max<uint16_t>(rService.uWeight, 1);
        return std::tuple(rService.uPriority, rService.uWeight == 0, dTurn);
    };
    // Ranks are worked out anew at each comparison, which the sort can bear only because a name
    // draws the same lot each time.
    rlstServices.Sort([&](const SSrvRecord& rA, const SSrvRecord& rB) { return getRank(rA) < getRank(rB) ? -1 : 1; });
}

} // namespace

void CDnsSearch::Add(const CDnsPacket::SQuestion& rQuestion, const CDnsPacket& rResponse)
{
    m_lstAsked.Append(rQuestion);
    m_stNext = {};
    // The room is shared by all addresses of one search. A second Find without an Add in between
    // would start with what the first has left.
    m_uRoom = uMAX_ADDRESSES;
    m_bAnswered &= rResponse.IsAnswer();

    const CDnsPacket::EResponseCode eCode = rResponse.GetResponseCode();
    // A refusal, say, brings no records, but its question already counts as asked and is not put
    // again.
    if (eCode != CDnsPacket::eNOERROR && eCode != CDnsPacket::eSERVFAIL && eCode != CDnsPacket::eNXDOMAIN)
    {
        JxTrace2(nullptr, g_stFrameworkResolver, "CAsyncResolver(%p)::Notify-Error response received(%d)", this, eCode);
        return;
    }
    for (const CList<CDnsPacket::SRecord>* plst : {&rResponse.lstAnswers, &rResponse.lstAdditionals})
    {
        for (const CDnsPacket::SRecord& rRecord : *plst)
        {
            const SNaptrRecord* const pPointer = std::get_if<SNaptrRecord>(&rRecord.data);
            if (pPointer != nullptr && !LeadsToServices(*pPointer) && !LeadsToPointers(*pPointer))
            {
                JxTrace2(nullptr, g_stFrameworkResolver,
                         "CAsyncResolver(%p)::RetrievePointers-unknown flag, removing the record from the response.",
                         this);
                continue;
            }
            m_mapRecords.emplace(rRecord.strName, rRecord);
        }
    }
}

// Gives the data of the records that stand at the end of the name's aliases.
template <typename TData, typename TVisit>
void CDnsSearch::Visit(CString strName, CDnsPacket::EType eType, const TVisit& visit)
{
    // Looks at 17 names at most, the first and those of 16 aliases, so a circle ends without a
    // further question. When "www" is an alias of "web", and "web" has no record of the type, the
    // question is for "web".
    for (unsigned uAliases = 0; uAliases <= uMAX_ALIASES; ++uAliases)
    {
        bool bFound = false;
        const CString* pstrAlias = nullptr;
        const auto [itFirst, itEnd] = m_mapRecords.equal_range(strName);
        for (const auto& [strOwner, rRecord] : std::ranges::subrange(itFirst, itEnd))
        {
            if (rRecord.uType == CDnsPacket::eCNAME)
            {
                pstrAlias = std::get_if<CString>(&rRecord.data);
            }
            else if (const TData* pData = rRecord.uType == eType ? std::get_if<TData>(&rRecord.data) : nullptr)
            {
                bFound = true;
                visit(*pData);
            }
        }
        if (bFound)
        {
            return;
        }
        if (pstrAlias == nullptr)
        {
            Miss(strName, eType);
            return;
        }
        strName = *pstrAlias;
    }
}

// What was asked already, and is not here, does not exist.
void CDnsSearch::Miss(const CString& rstrName, CDnsPacket::EType eType)
{
    const CDnsPacket::SQuestion stQuestion{rstrName, eType};
    // Only the first gap is kept, as a request asks one question at a time. With two servers
    // lacking addresses, the first is asked for now and the second after the next Add.
    if (m_stNext.strName.IsEmpty() && std::find(m_lstAsked.begin(), m_lstAsked.end(), stQuestion) == m_lstAsked.end())
    {
        m_stNext = stQuestion;
    }
}

CList<CSocketAddr> CDnsSearch::FindAddresses(const CString& rstrName, CSocketAddr::EAddressFamily eFamily)
{
    CList<CSocketAddr> lst;
    Visit<CSocketAddr>(rstrName, eFamily == CSocketAddr::eINET6 ? CDnsPacket::eAAAA : CDnsPacket::eA,
                       [&](const CSocketAddr& rAddress) {
                           // Find gives the size of the list when there is no such entry. An
                           // address that came with several responses stands in the list once and
                           // uses up room once.
                           if (m_uRoom > 0 && lst.Find(0, rAddress) == lst.GetSize())
                           {
                               lst.Append(rAddress);
                               --m_uRoom;
                           }
                       });
    // Name servers turn them round at each answer.
    lst.Sort([](const CSocketAddr& rA, const CSocketAddr& rB) {
        return DrawLot(rA.GetAddress(false)) < DrawLot(rB.GetAddress(false)) ? -1 : 1;
    });
    return lst;
}

CList<CString> CDnsSearch::FindHostNames(const CString& rstrName)
{
    CList<CString> lst;
    Visit<CString>(rstrName, CDnsPacket::ePTR, [&](const CString& rstrHost) { lst.Append(rstrHost); });
    return lst;
}

CList<SSrvRecord> CDnsSearch::FindServices(const CString& rstrName, CSocketAddr::EAddressFamily eFamily)
{
    CList<SSrvRecord> lst;
    Visit<SSrvRecord>(rstrName, CDnsPacket::eSRV, [&](const SSrvRecord& rService) {
        const auto compare = [](const SSrvRecord& rA, const SSrvRecord& rB) {
            return rA.uPort == rB.uPort && IsSameDomainName(rA.strTarget, rB.strTarget) ? 0 : 1;
        };
        if (lst.Find(0, rService, compare) != lst.GetSize())
        {
            return;
        }
        SSrvRecord stService = rService;
        stService.lstSocketAddr = FindAddresses(rService.strTarget, eFamily);
        // A server without addresses is left out for now. If they were not asked for yet, Miss has
        // seen the gap, and a later search may bring the server in.
        if (!stService.lstSocketAddr.IsEmpty())
        {
            lst.Append(std::move(stService));
        }
    });
    Order(lst);
    return lst;
}

CList<SNaptrRecord> CDnsSearch::FindPointers(const CString& rstrName, CSocketAddr::EAddressFamily eFamily,
                                             const CVector<CString>& rvecServices)
{
    CList<SNaptrRecord> lst;
    const auto getRank = [](const SNaptrRecord& rPointer) {
        return std::tuple(rPointer.uOrder, rPointer.uPreference, DrawLot(rPointer.strReplacement));
    };
    // Pointers may lead to further domains, and back to those that were read.
    CList<CString> lstDomains{rstrName};
    // The list grows while the loop runs, and the loop goes on to the domains added. One that is
    // in the list already is not added again, which ends a circle.
    for (const CString& rstrDomain : lstDomains)
    {
        Visit<SNaptrRecord>(rstrDomain, CDnsPacket::eNAPTR, [&](const SNaptrRecord& rPointer) {
            if (LeadsToPointers(rPointer))
            {
                if (lstDomains.Find(0, rPointer.strReplacement) == lstDomains.GetSize())
                {
                    lstDomains.Append(rPointer.strReplacement);
                }
                return;
            }
            // Checked before FindServices, so that a service nobody wants costs no question.
            if (!rvecServices.IsEmpty() && rvecServices.Find(0, rPointer.strService) == rvecServices.GetSize())
            {
                return;
            }
            SNaptrRecord stPointer = rPointer;
            stPointer.lstSrvRecord = FindServices(rPointer.strReplacement, eFamily);
            if (!stPointer.lstSrvRecord.IsEmpty())
            {
                // By order, then preference, then lot: 10/50 comes before 10/100, and both before
                // 20/10.
                lst.InsertSorted(stPointer, [&](const SNaptrRecord& rA, const SNaptrRecord& rB) {
                    return getRank(rA) < getRank(rB) ? -1 : 1;
                });
            }
        });
    }
    return lst;
}

} // namespace JxTech
