/*
 * Finds the dialog for a packet by its Call-ID. Dialogs forked from one request share that value,
 * so it maps to several matchers, which are offered the packet in the order of their registration
 * until one accepts; m_lateAnswers comes last. The list holds a reference on each matcher, so a
 * matcher stays alive until it is unregistered with the same Call-ID.
 */
#include "SipCore/CSipDialogMatcherList.h"

#include "Basic/JxAssert.h"
#include "SipCore/SipCoreResults.h"
#include "SipCore/SipStackObjects.h"

#include <algorithm>

namespace JxTech
{

CSipDialogMatcherList* ISipDialogMatcher::GetDialogMatcherList() const
{
    return m_pDialogMatcherList != nullptr ? m_pDialogMatcherList : g_pSipDefaultDialogMatcherList;
}

CSipDialogMatcherList::~CSipDialogMatcherList()
{
    if (!m_mapDialogs.empty())
    {
        JxTrace2(nullptr, g_stSipNode<CSipDialogMatcherList>,
                 "CSipDialogMatcherList(%p)::~CSipDialogMatcherList-Premature deletion of CSipDialogMatcherList", this);
        JX_ASSERT(m_mapDialogs.empty());
    }
}

JxResult CSipDialogMatcherList::RegisterSipDialogMatcher(ISipDialogMatcher& rMatcher, const CToken& rtokCallId)
{
    // The first matcher of a Call-ID creates its entry. Duplicates are not looked for: a matcher
    // registered twice has to be unregistered twice.
    m_mapDialogs[std::string(rtokCallId.View())].push_back(CEComPtr<ISipDialogMatcher>::Share(&rMatcher));
    return resS_OK;
}

JxResult CSipDialogMatcherList::UnregisterSipDialogMatcher(ISipDialogMatcher& rMatcher, const CToken& rtokCallId)
{
    const auto itDialog = m_mapDialogs.find(rtokCallId.View());
    if (itDialog == m_mapDialogs.end())
    {
        JxTrace2(nullptr, g_stSipNode<CSipDialogMatcherList>,
                 "CSipDialogMatcherList(%p)::UnregisterSipDialogMatcher-Cannot unregister ISipDialogMatcher (%p) "
                 "because no dialog with "
                 "Call-ID: %s is registered",
                 this, &rMatcher, rtokCallId.CStr());
        return resFE_UNEXPECTED;
    }

    CMatchers& rvecMatchers = itDialog->second;
    const auto itMatcher = std::find_if(rvecMatchers.begin(), rvecMatchers.end(),
                                        [&](const auto& rOther) { return rOther.Get() == &rMatcher; });
    if (itMatcher == rvecMatchers.end())
    {
        JxTrace2(nullptr, g_stSipNode<CSipDialogMatcherList>,
                 "CSipDialogMatcherList(%p)::UnregisterSipDialogMatcher-Cannot unregister ISipDialogMatcher (%p) "
                 "because this dialog was not "
                 "found in the dialogs registered with Call-ID: %s",
                 this, &rMatcher, rtokCallId.CStr());
        return resFE_UNEXPECTED;
    }
    const CEComPtr<ISipDialogMatcher> released = std::move(*itMatcher); // Its release may come back to this list.
    rvecMatchers.erase(itMatcher);
    // Without this, entries of ended calls would pile up, and the destructor would report them as
    // dialogs still registered.
    if (rvecMatchers.empty())
    {
        m_mapDialogs.erase(itDialog);
    }
    return resS_OK;
}

// Returns a copy with its own references, so the caller can go through it while the list changes.
// An unknown Call-ID gives an empty one.
std::vector<CEComPtr<ISipDialogMatcher>> CSipDialogMatcherList::GetDialogMatchers(std::string_view callId) const
{
    const auto itDialog = m_mapDialogs.find(callId);
    return itDialog == m_mapDialogs.end() ? CMatchers() : itDialog->second;
}

JxResult CSipDialogMatcherList::OnPacketReceived(const CSipPacket& rPacket)
{
    const std::string_view callId = rPacket.GetFirstWord(eHDR_CALL_ID);

    // A matcher may take others out of the list before it refuses: those are not asked any more.
    for (const CEComPtr<ISipDialogMatcher>& rMatcher : GetDialogMatchers(callId))
    {
        // If A unregisters B and then refuses the packet, B is still alive in the copy but is
        // skipped here. A matcher registered meanwhile is not in the copy and not asked.
        if (IsRegistered(*rMatcher, callId) && JxSucceeded(rMatcher->OnPacketReceived(rPacket)))
        {
            return resS_OK;
        }
    }
    return m_lateAnswers.OnPacketReceived(rPacket) ? resS_OK : resSW_SIPCORE_NO_MATCHING_DIALOG;
}

// Searches the map afresh each time, because the call before may have removed the matcher or the
// whole entry.
bool CSipDialogMatcherList::IsRegistered(const ISipDialogMatcher& rMatcher, std::string_view callId) const
{
    const auto itDialog = m_mapDialogs.find(callId);
    return itDialog != m_mapDialogs.end() && std::any_of(itDialog->second.begin(), itDialog->second.end(),
                                                         [&](const auto& rOther) { return rOther.Get() == &rMatcher; });
}

} // namespace JxTech
