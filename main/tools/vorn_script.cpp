// vorn_script < SCRIPT: runs the lines of a script in a gateway of its own and prints the replies. The gateway stands
// on the played board in $VORN_ROOT, or on a fresh one.

#include "Events/IServiceEvents.h"
#include "Events/IUsersConfigEvents.h"
#include "LanguageEngine/CLanguageEngineCommands.h"
#include "LanguageEngine/IConfCtrl.h"
#include "PcmCore/CPcmCore.h"
#include "main/RunGateway.h"
#include "platform/Root.h"
#include "platform/testing/CBoardCopy.h"

#include <grp.h>
#include <iostream>
#include <optional>
#include <sched.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

namespace JxTech
{

namespace
{

constexpr char szUSER[] = "admin";

class CScriptRunner final : private ILanguageEngineListener
{
public:
    // A line's reply comes before the next line is read.
    void Run()
    {
        for (std::string strLine; m_bGoOn && std::getline(std::cin, strLine);)
        {
            m_result.SetValueVector(); // Only what is read fills it.
            m_engine.ProcessText(strLine, true, &m_result);
        }
    }

private:
    bool OnAssignResult(bool bAvailable, const CVornConfigObjectId&, const CString&,
                        const CVornConfigRequestInfo& rReply) override
    {
        return Print(bAvailable, rReply);
    }
    bool OnEvaluateResult(bool bAvailable, const CVornConfigObjectId&, const CVornConfigRequestInfo& rReply) override
    {
        return Print(bAvailable, rReply);
    }
    bool OnAddAliasResult(bool, bool, const CString&, const CString&, const CVornConfigRequestInfo& rReply) override
    {
        return Print(true, rReply);
    }
    bool OnRemoveAliasResult(const CString&, const CVornConfigRequestInfo& rReply) override
    {
        return Print(true, rReply);
    }
    bool OnParseError() override
    {
        std::cout << m_engine.GetLineNumber() << ": This is no statement." << std::endl;
        return true;
    }
    bool CheckServiceAvailable(const CString&) override { return true; }
    bool IsSimulatedRun() override { return false; }
    CString GetRequesterName() override { return szUSER; }
    std::shared_ptr<IConfCtrl> GetConfCtrl() override { return QueryCtrl<IConfCtrl>("Conf"); }

    // The rows of a table, the cells of a row, or a value.
    static void PrintValue(const CMixValue& rValue)
    {
        if (rValue.GetValueType() != eMIX_VT_VALUEVECTOR)
        {
            CString strText;
            rValue.ConvertToString(&strText);
            std::cout << '\t' << strText.CStr();
            return;
        }
        for (const CMixValue& rElement : rValue.GetValueVector())
        {
            std::cout << (rElement.GetValueType() == eMIX_VT_VALUEVECTOR ? "\n" : "");
            PrintValue(rElement);
        }
    }

    bool Print(bool bAvailable, const CVornConfigRequestInfo& rReply)
    {
        std::cout << m_engine.GetLineNumber() << ": "
                  << (bAvailable ? rReply.m_strText.CStr() : "The service does not run.");
        PrintValue(m_result);
        std::cout << std::endl;
        m_bGoOn = !rReply.m_bStop;
        return m_bGoOn;
    }

    CLanguageEngineCommands m_engine{*this};
    CMixValue m_result;
    bool m_bGoOn = true;
};

// Runs the script when all services have started, and then ends the process.
class CScriptComponent final : public CVornComponent, private IServiceEvents
{
public:
    CScriptComponent() { Initialize("CP_Script", 65000, 100000000); }

private:
    void OnComponentStarting() override { GetEventDispatcher<CServiceEventDispatcher>().RegisterListener(this, this); }
    void OnComponentStopped() override { GetEventDispatcher<CServiceEventDispatcher>().UnregisterListener(this); }

    void EvServicesInitialStartCompletedA() override
    {
        // Nobody waits for it: it may sit at the keyboard.
        std::thread([] {
            CScriptRunner().Run();
            if (const auto spPcm = QueryCtrl<IPcmCtrl>("Pcm"))
            {
                spPcm->ShutdownA();
            }
        }).detach();
    }
};

// Root's rights end with the network of its own, so root takes those that the board's files ask for.
void BecomeOwnerOfBoard()
{
    struct stat stBoard;
    if (geteuid() == 0 && stat(GetRoot().c_str(), &stBoard) == 0 && stBoard.st_uid != 0 &&
        (setgroups(0, nullptr) != 0 || setgid(stBoard.st_gid) != 0 || setuid(stBoard.st_uid) != 0))
    {
        perror("not as the board's owner");
    }
}

void Join(CPcmCore& rCore)
{
    // Before any service asks for the rights. Whoever manages the users replaces them.
    for (const bool bAdmin : {false, true})
    {
        GetEventDispatcher<CUsersConfigEventDispatcher>().SetUserAccessRight(szUSER, bAdmin,
                                                                             IUsersConfigEvents::eRIGHTS_READ_WRITE);
    }
    rCore.RegisterComponent(new CScriptComponent, true, CPcmCore::uWATCHDOG_MS);
}

} // namespace

} // namespace JxTech

int main()
{
    std::optional<JxTech::CBoardCopy> board;
    if (JxTech::GetRoot().empty())
    {
        board.emplace();
    }
    JxTech::BecomeOwnerOfBoard();
    // Its addresses and ports are nobody else's business.
    if (unshare(CLONE_NEWUSER | CLONE_NEWNET) != 0)
    {
        perror("no network of its own");
    }
    return JxTech::RunGateway(JxTech::Join);
}
