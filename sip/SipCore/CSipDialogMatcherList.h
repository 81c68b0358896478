#pragma once

#include "ECom/CEComPtr.h"
#include "SipCore/CSipLateAnswers.h"

#include <string>
#include <unordered_map>
#include <vector>

namespace JxTech
{

class CSipDialogMatcherList;

// A dialog that recognises its packets.
class ISipDialogMatcher : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipDialogMatcher"};

    // A failure: the packet is not for this dialog, and untouched.
    virtual JxResult OnPacketReceived(const CSipPacket& rPacket) = 0;
    // For diagnostics.
    virtual void GetDialogIdentifiers(CString& rstrCallId, CString& rstrLocalTag, CString& rstrRemoteTag) = 0;

    // Where it registers, to be set before there is a dialog. Null: in the stack's default list, which may be missing.
    void SetDialogMatcherList(CSipDialogMatcherList* pList) { m_pDialogMatcherList = pList; }
    CSipDialogMatcherList* GetDialogMatcherList() const;

protected:
    ~ISipDialogMatcher() = default;

private:
    CSipDialogMatcherList* m_pDialogMatcherList = nullptr;
};

// Finds the dialog that a received packet belongs to, by its Call-ID. Several dialogs may share one.
//
// The application makes the list, on the core thread, and offers it what EvPacketReceived brings. The dialogs enter and
// leave it on their own; it holds a reference on each.
class CSipDialogMatcherList
{
public:
    CSipDialogMatcherList() = default;
    ~CSipDialogMatcherList(); // It should be empty.
    CSipDialogMatcherList(const CSipDialogMatcherList&) = delete;
    CSipDialogMatcherList& operator=(const CSipDialogMatcherList&) = delete;

    JxResult RegisterSipDialogMatcher(ISipDialogMatcher& rMatcher, const CToken& rtokCallId);
    JxResult UnregisterSipDialogMatcher(ISipDialogMatcher& rMatcher, const CToken& rtokCallId);

    // In the order of their registration.
    std::vector<CEComPtr<ISipDialogMatcher>> GetDialogMatchers(std::string_view callId) const;

    // resSW_SIPCORE_NO_MATCHING_DIALOG: nobody took it.
    JxResult OnPacketReceived(const CSipPacket& rPacket);
    // For the INVITEs whose dialogs are no longer in the list, or never were.
    CSipLateAnswers& GetLateAnswers() { return m_lateAnswers; }

private:
    struct SHash
    {
        using is_transparent = void;
        size_t operator()(std::string_view text) const { return std::hash<std::string_view>()(text); }
    };
    using CMatchers = std::vector<CEComPtr<ISipDialogMatcher>>;

    bool IsRegistered(const ISipDialogMatcher& rMatcher, std::string_view callId) const;

    std::unordered_map<std::string, CMatchers, SHash, std::equal_to<>> m_mapDialogs;
    CSipLateAnswers m_lateAnswers;
};

} // namespace JxTech
