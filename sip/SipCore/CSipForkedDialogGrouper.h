#pragma once

#include "SipCore/CoreThread.h"
#include "SipCore/ISipForkedDialogGrouper.h"

#include <vector>

namespace JxTech
{

// Groups the dialogs that one request makes: several responses to a forked INVITE, or the NOTIFYs of several notifiers.
//
// The context that sent the request keeps the first dialog; its manager finds a context for each further one. Packets
// of a known dialog go to its context. An early dialog that gets no final response ends with that of the others, or
// with a 408 made here when none comes. On the core thread; it is made by std::make_shared.
class CSipForkedDialogGrouper : public ISipForkedDialogGrouper,
                                public std::enable_shared_from_this<CSipForkedDialogGrouper>
{
public:
    // Packets of further dialogs are absorbed: whoever answers can invent any number of them.
    static constexpr size_t uMAX_DIALOGS = 32;

    // Without a creating method, the responses to the request are grouped; with it, received requests of that method.
    CSipForkedDialogGrouper(ISipForkedDialogGrouperMgr& rMgr, IPrivateSipContext& rOriginatorContext,
                            const CToken* ptokCreatingMethod);
    virtual ~CSipForkedDialogGrouper();

    // For the request context: whether the group waits for the answers to this very request, and how it begins to.
    bool IsActiveFor(const CSipPacket& rRequest) const;
    JxResult Activate(const CSipPacket& rRequest);
    // It goes out anew, to another server, as this packet: the answers have its branch.
    void FollowRequest(const CSipPacket& rRequest);
    // Lets go of all contexts; nobody hears anything.
    void Abort();

    JxResult ContextCreated(ISipContext& rNewContext, const CSipPacket& rPacket, void* pOpaque) override;
    JxResult OnPacketReceived(const CSipPacket& rPacket) override;
    void ContextCleared(IPrivateSipContext& rContext) override;
    bool MatchPacket(const CSipPacket& rPacket) const override;
    const CToken& GetCreatingMethod() const override { return m_tokCreatingMethod; }
    void* GetCurrentOpaque() const override { return m_pCurrentOpaque; }

    ISipForkedDialogGrouperMgr& GetMgr() const { return m_rMgr; }
    CEComPtr<IPrivateSipContext> GetOriginatorContext() const
    {
        return m_originatorContext;
    } // Null once it was cleared.
    bool IsGroupingResponses() const { return static_cast<bool>(m_initialRequest); }

private:
    enum class EState
    {
        eNO_FINAL_RESPONSE,
        eSUCCEEDED,
        eFAILED
    };

    struct SDialog
    {
        CString m_strRemoteTag;                 // Compared without regard to case.
        CEComPtr<IPrivateSipContext> m_context; // Null once it was cleared: its packets are absorbed.
        bool m_bPending;                        // Still without a final response.
    };

    bool DoIdentifiersMatch(const CSipPacket& rPacket) const;
    bool MatchResponse(const CSipPacket& rResponse) const;
    SDialog* FindDialog(const CString& rstrRemoteTag);
    JxResult OnFirstPacket(const CSipPacket& rPacket, const CString& rstrRemoteTag);
    void OnSuccess(const CString& rstrRemoteTag);
    void Detach(IPrivateSipContext& rContext);
    std::vector<SDialog> ReleaseContexts();
    void TerminateGrouper(const CSipPacket* pFinalResponse);

    ISipForkedDialogGrouperMgr& m_rMgr;
    CEComPtr<IPrivateSipContext> m_originatorContext;
    CSipPacketPtr m_initialRequest;
    CToken m_tokCallId{CToken::eCS_SIP_HEADER};
    CToken m_tokLocalTag{CToken::eCS_SIP_HEADER};
    CToken m_tokCreatingMethod{CToken::eCS_SIP_HEADER};
    CToken m_tokSequenceNumber{CToken::eCS_SIP_HEADER};
    EState m_eState = EState::eNO_FINAL_RESPONSE;
    std::vector<SDialog> m_vecDialogs;
    void* m_pCurrentOpaque = nullptr;
    CCoreTimer m_timer{[this] { TerminateGrouper(nullptr); }}; // From the first 2xx on.
};

} // namespace JxTech
