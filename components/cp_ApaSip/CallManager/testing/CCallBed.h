/*
 * Runs a call manager between played lines and gathers what the lines hear into one text that a
 * test can compare. A line's own deed runs on the shared runner thread while the test waits, and
 * what the manager tells a line is posted to that same thread, so the text needs no lock of its
 * own. Heard waits in turn for the manager and for the runner until a round brings nothing new.
 * Lines come from AddLine and stay registered until the bed goes.
 */
#pragma once

#include "CallManager/CCallManager.h"
#include "testing/CRunner.h"

#include <functional>
#include <list>
#include <set>
#include <string>
#include <thread>

namespace JxTech
{

// The call manager with played lines and gateways, which share one thread and write down what they hear, and with a
// permission that refuses the locked ones. For tests only: link CallManager_testing and libs_testing.
class CCallBed : private ICallPermission
{
public:
    // One side of one call at a time. Its own deeds return when they are done.
    class CLine final : public ICallInterface
    {
    public:
        CLine(CCallBed& rBed, const CCallInterfaceId& rId) : m_id(rId), m_rBed(rBed) {}
        ~CLine() override = default;

        void Dial(const CString& rstrNumber, const CCallProperties& rCaller = {})
        {
            CCallProperties called;
            called.SetPropertyStr(uCP_E164, rstrNumber);
            Dial(called, rCaller);
        }
        void Dial(const CCallProperties& rCalled, const CCallProperties& rCaller)
        {
            Do([&] {
                // The table lock is a temporary that ends with this statement, so CallSetup on the
                // next line runs without it.
                m_uCallId = m_rBed.LockTable()->CreateCall(m_id, rCaller, rCalled)->GetSrcCallId();
                m_rBed.m_spCalls->CallSetup(m_uCallId);
            });
        }
        void Ring()
        {
            Do([&] {
                m_rBed.m_spCalls->CallProgress(m_uCallId, std::make_unique<CCallProgressInfoRinging>(false, false));
            });
        }
        void Answer()
        {
            Do([&] { m_rBed.m_spCalls->CallConnect(m_uCallId, nullptr); });
        }
        void Press(const char* pszDigit)
        {
            Do([&] { m_rBed.m_spCalls->CallMessage(m_uCallId, std::make_unique<CCallMessageInfoDtmf>(pszDigit)); });
        }
        // Sends a message and releases nothing: the line keeps its reference to the call until a
        // release goes either way.
        void Disconnect()
        {
            Do([&] {
                m_rBed.m_spCalls->CallMessage(m_uCallId, std::make_unique<CCallMessageInfoDisconnect>(
                                                             false, uCAUSE_NORMAL_CLEARING, false, nullptr));
            });
        }
        void HangUp(unsigned uCause = uCAUSE_NORMAL_CLEARING, std::unique_ptr<ICallReleaseInfo> pInfo = nullptr)
        {
            Do([&] {
                // The reference goes back before the manager is told. A slow line skips this and
                // must call LetGo itself later.
                LetGoUnlessSlow(m_uCallId);
                m_rBed.m_spCalls->CallRelease(m_uCallId, uCause, std::move(pInfo));
            });
        }
        // Turns the call away with a release that carries the new number, so the other side can be
        // led there.
        void Forward(const CString& rstrNumber)
        {
            CCallProperties target;
            target.SetPropertyStr(uCP_E164, rstrNumber);
            HangUp(uCAUSE_CALL_REJECTED, std::make_unique<CCallReleaseInfoForward>(target));
        }
        // Gives back the reference a slow line has kept. It runs on the caller's thread, not
        // through the runner, and acts on the latest call only.
        void LetGo() { m_rBed.LockTable()->ReleaseCall(m_id, m_uCallId); }

        // The copy is made while the temporary lock still holds, so the result can be used after
        // the call has changed. The call must still be in the table.
        CCallProperties GetProperties() const { return m_rBed.LockTable()->GetCallPeer(m_uCallId)->GetProperties(); }

        const CCallInterfaceId m_id;
        unsigned m_uCallId = CCall::uINVALID_ID; // Of its latest call.
        bool m_bSlow = false;                    // Like a SIP gateway, it holds a released call until LetGo.
        // Runs on the shared thread, after the line has taken its reference and noted the setup.
        std::function<void()> m_onSetup;

    private:
        void CallSetup(unsigned uCallId) override
        {
            m_rBed.m_runner.Post([=, this] {
                // Set before Hear, so a setup is not marked as another call's. From here on,
                // events of an earlier call on this line are.
                m_uCallId = uCallId;
                // The called side takes its own reference here; LetGoUnlessSlow or LetGo gives it
                // back.
                m_rBed.LockTable()->AddRefCall(m_id, uCallId);
                Hear(uCallId, "setup");
                if (m_onSetup)
                {
                    m_onSetup();
                }
            });
        }
        void CallProgress(unsigned uCallId, std::unique_ptr<ICallProgressInfo> pInfo) override
        {
            // The info dies when this method returns, so its text is chosen now and only that is
            // posted. The pointer may be copied because it points to a literal.
            const auto* const pProgressing = CallInfoAs<CCallProgressInfoProgressing>(pInfo);
            const char* const pszText = CallInfoAs<CCallProgressInfoRinging>(pInfo) != nullptr ? "ringing"
                                        : pProgressing != nullptr && pProgressing->m_bTrying   ? "trying"
                                                                                               : "progress";
            m_rBed.m_runner.Post([=, this] { Hear(uCallId, pszText); });
        }
        void CallConnect(unsigned uCallId, std::unique_ptr<ICallConnectInfo>) override
        {
            m_rBed.m_runner.Post([=, this] { Hear(uCallId, "connect"); });
        }
        void CallMessage(unsigned uCallId, std::unique_ptr<ICallMessageInfo> pInfo) override
        {
            // Stays "message" for any info other than a digit or a disconnect. The digit 5 reads
            // "digit 5".
            std::string strText = "message";
            if (const auto* pDtmf = CallInfoAs<CCallMessageInfoDtmf>(pInfo))
            {
                strText = ("digit " + pDtmf->GetDtmf()).CStr();
            }
            else if (const auto* pDisconnect = CallInfoAs<CCallMessageInfoDisconnect>(pInfo))
            {
                strText = pDisconnect->IsInbandInfoAvail() ? "disconnect with sound" : "disconnect";
            }
            m_rBed.m_runner.Post([=, this] { Hear(uCallId, strText); });
        }
        void CallRelease(unsigned uCallId, unsigned uCause, std::unique_ptr<ICallReleaseInfo> pInfo) override
        {
            std::string strText = "release " + std::to_string(uCause);
            if (const auto* pForward = CallInfoAs<CCallReleaseInfoForward>(pInfo))
            {
                // With cause 16 and a forward to 1001 the line hears "release 16 to e164=1001".
                strText += (" to " + pForward->GetDstProperties().ToString()).CStr();
            }
            m_rBed.m_runner.Post([=, this] {
                LetGoUnlessSlow(uCallId);
                Hear(uCallId, strText);
            });
        }

        // Run returns once the deed is done, which is why deeds may capture the caller's arguments
        // by reference, even one that is moved from, as in HangUp.
        void Do(const std::function<void()>& deed) { m_rBed.m_runner.Run(deed); }
        void LetGoUnlessSlow(unsigned uCallId)
        {
            if (!m_bSlow)
            {
                m_rBed.LockTable()->ReleaseCall(m_id, uCallId);
            }
        }
        // Adds one entry such as "B release 16", with a comma before it unless it is the first. It
        // must run on the shared thread, which alone touches m_strHeard.
        void Hear(unsigned uCallId, const std::string& rstrWhat)
        {
            m_rBed.m_strHeard += (m_rBed.m_strHeard.empty() ? "" : ", ") + (m_id.GetName() + (' ' + rstrWhat)) +
                                 (uCallId == m_uCallId ? "" : " of another call");
        }

        CCallBed& m_rBed;
    };

    CCallBed()
    {
        PrepareProcess();
        m_spManager.CreateInstance(CLSID_CCallManager);
        // A second interface of the same object: m_spManager administers, m_spCalls carries the
        // calls.
        m_spCalls.QueryFrom(m_spManager.Get());
        m_spManager->RegisterCallPermission(this);
    }
    ~CCallBed() override
    {
        for (const CLine& rLine : m_lines)
        {
            m_spManager->UnregisterCallInterface(rLine.m_id);
        }
        m_spManager->UnregisterCallPermission(this);
        // An empty deed waits for those posted earlier. They use the lines, which are destroyed
        // before the runner because they are declared after it.
        m_runner.Run([] {});
    }

    static void PrepareProcess()
    {
        // A static local, so the process is initialised once however many beds a test program
        // makes.
        [[maybe_unused]] static const JxResult s_res = CCallManager::InitializeCCallManager();
    }

    CLine& AddLine(const char* pszName, int nType = CCallInterfaceId::nINT_TYPE_FXS)
    {
        // A list keeps its elements in place, so the pointer given to the manager and the returned
        // reference hold when more lines are added.
        CLine& rLine = m_lines.emplace_back(*this, CCallInterfaceId(pszName, nType));
        m_spManager->RegisterCallInterface(rLine.m_id, &rLine);
        return rLine;
    }

    // What the lines have heard since the last time, once all is quiet: "B release 16, A connect".
    std::string Heard()
    {
        for (std::string strAll;;)
        {
            m_spManager->RemoveCallObserver(&m_stranger); // It waits for the call manager, and changes nothing.
            std::string strNew;
            // Taken on the shared thread, so entries posted before it are included. Hearing
            // something can set off more calls, hence another round: "B setup" and then "A
            // ringing" return as "B setup, A ringing".
            m_runner.Run([&] { strNew = std::exchange(m_strHeard, {}); });
            if (strNew.empty())
            {
                return strAll;
            }
            strAll += (strAll.empty() ? "" : ", ") + strNew;
        }
    }

    // The same, when a timer is to make them hear that text.
    std::string HeardUntil(std::string_view text)
    {
        const auto limit = std::chrono::steady_clock::now() + std::chrono::milliseconds(uPATIENCE_MS);
        std::string strAll = Heard();
        // Searches all that was heard so far, so a text spread over two rounds is found too. When
        // the time runs out, the caller still gets what was heard, to show in the failed
        // comparison.
        while (strAll.find(text) == strAll.npos && std::chrono::steady_clock::now() < limit)
        {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            const std::string strNew = Heard();
            strAll += (strAll.empty() || strNew.empty() ? "" : ", ") + strNew;
        }
        return strAll;
    }

    // The table stays locked as long as the returned object lives; in LockTable()->X() that is to
    // the end of the statement.
    CCallTableLock LockTable() { return CCallTableLock(m_spManager->GetCallTable()); }

    CEComPtr<ICallManager> m_spManager;
    CEComPtr<ICallInterface> m_spCalls;
    std::set<std::string> m_locked; // Names of lines.
    CRunner m_runner{"Lines"};

private:
    // Never registered as an observer, so removing it leaves the manager's observers as they were.
    struct SStranger : ICallObserver
    {
        void OnCallSetup(unsigned) override {}
        void OnCallProgress(unsigned) override {}
        void OnCallConnect(unsigned) override {}
        void OnCallRelease(unsigned) override {}
    };

    bool IsCallAllowed(CCall* pCall, unsigned uDstIndex) override
    {
        // Only the called side is checked: a locked line can still dial out.
        return !m_locked.contains(pCall->GetDstCallPeer(uDstIndex)->GetInterfaceId().GetName());
    }

    std::list<CLine> m_lines;
    std::string m_strHeard;
    SStranger m_stranger;
};

} // namespace JxTech
