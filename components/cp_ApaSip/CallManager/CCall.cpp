#include "CallManager/CCall.h"

#include "Basic/JxAssert.h"
#include "Cap/CBlob.h"

#include <atomic>
#include <cstdio>
#include <ranges>

namespace JxTech
{

namespace
{

std::atomic<unsigned> ms_uNextCallId{1};

unsigned TakeCallId()
{
    const unsigned uCallId = ms_uNextCallId++;
    return uCallId != CCall::uINVALID_ID ? uCallId : ms_uNextCallId++;
}

CBlob Describe(const CCallPeer& rPeer)
{
    CBlob text;
    rPeer.AppendTo(text);
    text.Append("", 1);
    return text;
}

const char* AsText(const CBlob& rText)
{
    return reinterpret_cast<const char*>(rText.GetFirstIndexPtr());
}

} // namespace

CCall::CCall()
{
    m_src.SetCallId(TakeCallId());
    m_vecpDst.reserve(2); // Nearly every call is routed.
    m_vecpDst.push_back(std::make_unique<CCallPeer>());
    m_vecpDst.front()->SetCallId(TakeCallId());
}

CCallPeer* CCall::GetDstCallPeer(unsigned uIndex) const
{
    return uIndex < m_vecpDst.size() ? m_vecpDst[uIndex].get() : nullptr;
}

CCallPeer* CCall::FindDst(unsigned uCallId) const
{
    const auto it = std::ranges::find(m_vecpDst, uCallId, &CCallPeer::GetCallId);
    return it != m_vecpDst.end() ? it->get() : nullptr;
}

CCallPeer* CCall::GetCallPeer(unsigned uCallId)
{
    return uCallId == GetSrcCallId() ? &m_src : FindDst(uCallId);
}

unsigned CCall::GetPeerCallId(unsigned uCallId) const
{
    if (uCallId == GetSrcCallId())
    {
        return GetDstCallId();
    }
    const CCallPeer* pDst = FindDst(uCallId);
    return pDst != nullptr && pDst->m_uCallGroupId == GetDstCallPeer()->m_uCallGroupId ? GetSrcCallId() : uINVALID_ID;
}

bool CCall::NextHop()
{
    return GetDstCallPeer()->m_uHops++ < uMAX_HOPS;
}

bool CCall::NoteForwarder()
{
    const CCallInterfaceId& rForwarder = GetDstCallPeer()->GetInterfaceId();
    if (std::ranges::count(m_vecForwarders, rForwarder) != 0)
    {
        return false;
    }
    m_vecForwarders.push_back(rForwarder);
    return true;
}

CCallPeer* CCall::InsertDst(const CCallPeer* pPeer)
{
    CCallPeer& rNew = **m_vecpDst.insert(m_vecpDst.begin() + 1, std::make_unique<CCallPeer>());
    if (pPeer != nullptr)
    {
        rNew = *pPeer;
    }
    rNew.SetCallId(TakeCallId());
    return &rNew;
}

void CCall::CopyPropertiesToNextDst()
{
    if (IsOtherDst())
    {
        m_vecpDst[1]->SetProperties(m_vecpDst[0]->GetProperties());
    }
}

void CCall::BindSourceToNextDst(const CCallProperties& rFormer)
{
    if (IsOtherDst() && m_src.GetProperties() != rFormer)
    {
        m_vecpDst[1]->m_vecpSourceChanges.push_back(
            std::make_shared<const SSourceChange>(rFormer, m_src.GetProperties()));
    }
}

bool CCall::UseNextDst()
{
    if (!IsOtherDst())
    {
        return false;
    }
    const auto vecpFormer = std::move(m_vecpDst.front()->m_vecpSourceChanges);
    ClearDestination(0);
    const auto& rvecpNext = m_vecpDst.front()->m_vecpSourceChanges;

    const auto [itFormer, itNext] = std::ranges::mismatch(vecpFormer, rvecpNext);
    for (const auto& rpUndone : std::ranges::subrange(itFormer, vecpFormer.end()) | std::views::reverse)
    {
        m_src.GetProperties().Change(rpUndone->m_after, rpUndone->m_before);
    }
    for (const auto& rpDone : std::ranges::subrange(itNext, rvecpNext.end()))
    {
        m_src.GetProperties().Change(rpDone->m_before, rpDone->m_after);
    }
    return true;
}

bool CCall::PutOffDst(unsigned uCallId)
{
    const CCallPeer* const pSlow = FindDst(uCallId);
    if (pSlow == nullptr || !IsOtherDst() || m_vecpDst[1]->m_bPutOff)
    {
        return false;
    }
    CCallPeer& rAgain = *m_vecpDst.emplace_back(std::make_unique<CCallPeer>());
    rAgain = *pSlow;
    rAgain.SetCallId(TakeCallId());
    rAgain.RemoveReference(rAgain.GetInterfaceId());
    rAgain.SetHuntTimeoutMs(0);
    rAgain.GetProperties().ClearPropertyInt(uCP_HAIRPINNED);
    rAgain.m_bPutOff = true;
    return true;
}

void CCall::ClearDestination(unsigned uIndex)
{
    if (JX_ASSERT(uIndex < GetDstCount() && IsOtherDst()))
    {
        m_vecpDst.erase(m_vecpDst.begin() + uIndex);
    }
}

void CCall::ClearAllOtherDst(unsigned uCallId)
{
    const unsigned uKept = FindDst(uCallId) != nullptr ? uCallId : GetDstCallId();
    std::erase_if(m_vecpDst, [&](const auto& rpDst) { return rpDst->GetCallId() != uKept; });
}

void CCall::SyslogCall(EJxPackageId ePackage) const
{
    VornDiagnosticTrace(ePackage, eTRACE_DEBUG, "Src=[%s]", AsText(Describe(m_src)));
    for (unsigned u = 0; u < GetDstCount(); ++u)
    {
        VornDiagnosticTrace(ePackage, eTRACE_DEBUG, "Dst%d/%d=[%s]", u + 1, GetDstCount(),
                            AsText(Describe(*m_vecpDst[u])));
    }
}

void CCall::Print(const CString& rstrPrefix) const
{
    std::printf("%s- Src:\n", rstrPrefix.CStr());
    m_src.Print(rstrPrefix + "  ");
    std::printf("%s- Dst:\n", rstrPrefix.CStr());
    for (unsigned u = 0; u < GetDstCount(); ++u)
    {
        std::printf("%s  - %d\n", rstrPrefix.CStr(), u + 1);
        m_vecpDst[u]->Print(rstrPrefix + "    ");
    }
}

} // namespace JxTech
