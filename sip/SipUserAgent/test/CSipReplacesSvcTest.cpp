/*
 * Checks that a Replaces header in a new INVITE finds the dialog of a call that is up, and that a
 * header with the wrong dialog or form is refused before the session hears of the INVITE. A first
 * context answers a call, its real Call-ID and tags are written into the header, and a second
 * context gets the INVITE. Both managers write to the log of the bed, so one string shows the
 * outcome and the order of events.
 */
#include "SipUserAgent/Sessions/CSipReplacesSvc.h"

#include "SipUserAgent/testing/SUserAgentBed.h"

namespace JxTech
{

namespace
{

struct SReplacesMgr : ISipReplacesMgr
{
    void EvReplacesMatched(ISipReplacesSvc&, ISipUserAgentSvc& rReplaced, bool bEarlyOnly, const CSipPacket&,
                           void*& rpOpaque) override
    {
        CEComPtr<ISipContext> context;
        EXPECT_EQ(resS_OK, context.QueryFrom(&rReplaced));
        log << "matched:" << static_cast<const char*>(context->GetUserData()) << (bEarlyOnly ? ":early " : " ");
        // Comes out again at the end of the test through GetOpaque() of the session's server
        // control.
        rpOpaque = this;
    }
    void EvReplacesFailed(ISipReplacesSvc&, void*, const CSipPacket&, JxResult res) override
    {
        log << "failed:" << std::hex << res << std::dec << ' ';
    }

    std::ostream& log;
    explicit SReplacesMgr(std::ostream& rLog) : log(rLog) {}
};

TEST(SipReplaces, FindsTheDialogThatIsMeant)
{
    struct SCase
    {
        const char* pszReplaces;
        const char* pszEvents;
    };
    // Tags are meant from the receiver's view: to-tag is our local tag, so swapping the two gives
    // 481. A missing tag or a second value gives 400.
    constexpr SCase astCASES[] = {
        {"Replaces: CALL;to-tag=LOCAL;from-tag=REMOTE\r\n", "matched:first invited "},
        {"Replaces: CALL;from-tag=REMOTE;early-only;to-tag=LOCAL\r\n", "matched:first:early invited "},
        {"Replaces: CALL;to-tag=REMOTE;from-tag=LOCAL\r\n", "481 failed:80000001 "},
        {"Replaces: other;to-tag=LOCAL;from-tag=REMOTE\r\n", "481 failed:80000001 "},
        {"Replaces: CALL;to-tag=LOCAL\r\n", "400 failed:80000003 "},
        {"Replaces: CALL;to-tag=LOCAL;from-tag=REMOTE, CALL;to-tag=LOCAL;from-tag=REMOTE\r\n", "400 failed:80000003 "},
        {"", "invited "},
    };
    for (const SCase& rst : astCASES)
    {
        CRegisteredClasses<CSipReplacesSvc> classes;
        SUserAgentBed bed;
        SReplacesMgr mgr(bed.log);
        STestSessionMgr sessionMgr(bed);

        // A call that is there.
        ISipContext* const pFirst = bed.MakeUserAgent({"CSipSessionSvc"});
        pFirst->SetUserData(const_cast<char*>("first"));
        bed.Get<ISipSessionSvc>(pFirst)->SetManager(&sessionMgr);
        bed.Receive(*bed.MakeRequest("INVITE"));
        EXPECT_EQ(resS_OK, sessionMgr.Answer(200));
        bed.Receive(*bed.MakeRequest("ACK"));
        bed.Take();
        const CEComPtr<ISipUserAgentSvc> userAgent = bed.Get<ISipUserAgentSvc>(pFirst);
        std::string replaces = rst.pszReplaces;
        for (const auto& [name, pszValue] :
             {std::pair<std::string, const char*>{"CALL", userAgent->GetCallId().GetValue().CStr()},
              {"LOCAL", userAgent->GetLocalTag().CStr()},
              {"REMOTE", userAgent->GetRemoteTag().CStr()}})
        {
            // The search starts from the front after each replacement, so it ends only if the
            // inserted value does not contain the name.
            for (size_t u = replaces.find(name); u != std::string::npos; u = replaces.find(name))
            {
                replaces.replace(u, name.size(), pszValue);
            }
        }

        ISipContext* const pSecond = bed.MakeUserAgent({"CSipReplacesSvc", "CSipSessionSvc"});
        bed.Get<ISipSessionSvc>(pSecond)->SetManager(&sessionMgr);
        bed.Get<ISipReplacesSvc>(pSecond)->SetManager(&mgr);
        const std::string invite =
            SUserAgentBed::Print(*bed.MakeRequest("INVITE", "Contact: <sip:peer@10.0.0.1>\r\n" + replaces));
        std::string other = invite;
        // Both strings have 8 characters. Only the first occurrence changes, so a Call-ID copied
        // into Replaces further down still names the first call.
        other.replace(other.find("peercall"), 8, "newcall!");
        pSecond->ReceivePacket(*SUserAgentBed::Parse(other));
        EXPECT_EQ(rst.pszEvents, bed.Take()) << rst.pszReplaces;
        EXPECT_EQ(std::string(rst.pszEvents).starts_with("matched") ? &mgr : nullptr,
                  sessionMgr.serverControl->GetOpaque());
        sessionMgr.serverControl.Reset();
    }
}

} // namespace

} // namespace JxTech
