#pragma once

#include "LanguageEngine/CLanguageEngineCommands.h"

#include <functional>

namespace JxTech
{

class CConfService;

// Runs a script on the caller's thread, tells the operator of every line that fails, and keeps the worst reply.
//
// A line that ends the process is the last one that this manager runs, of whatever script.
class CConfigScriptManager final : private ILanguageEngineListener
{
public:
    enum class EMode
    {
        eSIMULATION, // Changes nothing; ends at the first error.
        eREQUEST,    // Ends at the first error.
        eJOB         // Goes on after errors, and pauses behind a line that restarts services.
    };

    enum class EOutcome
    {
        eCOMPLETE,
        ePAUSED,
        eBROKEN_OFF // Lines are left that will not run.
    };

    // onStatement shows the watchdog that the thread is alive.
    CConfigScriptManager(CConfService& rService, std::function<void()> onStatement)
        : m_rService(rService), m_onStatement(std::move(onStatement))
    {
    }

    EOutcome RunScript(const CString& rstrName, std::string_view text, EMode eMode, const CString& rstrUser);
    EOutcome ContinueCurrentScript(); // After ePAUSED.

    const CVornConfigRequestInfo& GetReply() const { return m_reply; } // Of the script so far.

private:
    bool OnAssignResult(bool bServiceAvailable, const CVornConfigObjectId& rStatement, const CString& rstrValue,
                        const CVornConfigRequestInfo& rReply) override;
    bool OnEvaluateResult(bool bServiceAvailable, const CVornConfigObjectId& rStatement,
                          const CVornConfigRequestInfo& rReply) override;
    bool OnAddAliasResult(bool bEntityValid, bool bReserved, const CString& rstrAlias, const CString& rstrEntity,
                          const CVornConfigRequestInfo& rReply) override;
    bool OnRemoveAliasResult(const CString& rstrAlias, const CVornConfigRequestInfo& rReply) override;
    bool OnParseError() override;
    bool CheckServiceAvailable(const CString& rstrService) override;
    bool IsSimulatedRun() override { return m_eMode == EMode::eSIMULATION; }
    CString GetRequesterName() override { return m_reply.m_strRequester; }
    std::shared_ptr<IConfCtrl> GetConfCtrl() override;

    // pstrValue: null for a line that assigns nothing.
    bool OnResult(bool bServiceAvailable, const CVornConfigObjectId& rStatement, const CString* pstrValue,
                  CVornConfigRequestInfo reply);
    void AwaitCertificate(CVornConfigRequestInfo& rReply);
    bool AccumulateResult(const CVornConfigRequestInfo& rReply); // Answers whether the script goes on.
    bool IsProcessEnding() const;
    void Warn(const SVornMsgInfo& rstMessage, CVornMsgArguments arguments); // As reply and as notification.
    CString GetText(const SVornMsgInfo& rstMessage, CVornMsgArguments arguments = {}) const;

    CConfService& m_rService;
    const std::function<void()> m_onStatement;
    CLanguageEngineCommands m_engine{*this};
    CString m_strName;
    EMode m_eMode = EMode::eSIMULATION;
    EOutcome m_eOutcome = EOutcome::eCOMPLETE;
    CVornConfigRequestInfo m_reply;
    bool m_bStopMark = false;
};

} // namespace JxTech
