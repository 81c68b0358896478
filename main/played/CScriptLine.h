#pragma once

#include "LanguageEngine/ILanguageEngineListener.h"
#include "Mix/CMixValue.h"

#include <string>

namespace JxTech
{

// A line of the script language that was typed at the console: the constructor runs it for the batch user, as scripts
// do.
class CScriptLine final : private ILanguageEngineListener
{
public:
    explicit CScriptLine(std::string_view line);

    // "Written.", a value, the lines of a table, or "error: WHY". Empty for a comment.
    const std::string& GetReply() const { return m_strReply; }
    bool MovesServices() const { return m_bMovesServices; }
    bool EndsTheProcess() const { return m_bEndsTheProcess; }

private:
    bool OnAssignResult(bool bAvailable, const CVornConfigObjectId& rObject, const CString&,
                        const CVornConfigRequestInfo& rReply) override;
    bool OnEvaluateResult(bool bAvailable, const CVornConfigObjectId& rObject,
                          const CVornConfigRequestInfo& rReply) override;
    bool OnAddAliasResult(bool, bool, const CString&, const CString&, const CVornConfigRequestInfo& rReply) override;
    bool OnRemoveAliasResult(const CString&, const CVornConfigRequestInfo& rReply) override;
    bool OnParseError() override;
    bool CheckServiceAvailable(const CString&) override { return true; }
    bool IsSimulatedRun() override { return false; }
    CString GetRequesterName() override;
    std::shared_ptr<IConfCtrl> GetConfCtrl() override;

    bool Take(const CVornConfigRequestInfo& rReply, const CString& rstrService = {});

    CMixValue m_result;
    std::string m_strReply;
    bool m_bMovesServices = false;
    bool m_bEndsTheProcess = false;
};

} // namespace JxTech
