#pragma once

#include "Config/CVornConfigId.h"
#include "Config/CVornConfigRequestInfo.h"

#include <memory>

namespace JxTech
{

class IConfCtrl;

// Whoever has a script run: hears what came of each statement, and says how to run it. The engine calls it on the
// thread that gave it the text.
class ILanguageEngineListener
{
public:
    // These answer whether the script goes on. Without the service there is no reply. Names are those that the
    // statement's aliases and macros stand for.
    //
    // The value reads "***" unless everybody may know it.
    virtual bool OnAssignResult(bool bServiceAvailable, const CVornConfigObjectId& rStatement, const CString& rstrValue,
                                const CVornConfigRequestInfo& rReply) = 0;
    virtual bool OnEvaluateResult(bool bServiceAvailable, const CVornConfigObjectId& rStatement,
                                  const CVornConfigRequestInfo& rReply) = 0;
    // bEntityValid: there is something of the entity's name. bReserved: the alias's own name means something else.
    virtual bool OnAddAliasResult(bool bEntityValid, bool bReserved, const CString& rstrAlias,
                                  const CString& rstrEntity, const CVornConfigRequestInfo& rReply) = 0;
    virtual bool OnRemoveAliasResult(const CString& rstrAlias, const CVornConfigRequestInfo& rReply) = 0;
    virtual bool OnParseError() = 0;

    virtual bool CheckServiceAvailable(const CString& rstrService) = 0; // Also asked for hardware components.
    virtual bool IsSimulatedRun() = 0;                                  // Statements are checked, and change nothing.
    virtual CString GetRequesterName() = 0;                             // The user whose rights apply.
    virtual std::shared_ptr<IConfCtrl> GetConfCtrl() = 0;               // Null: there are no aliases.

protected:
    ~ILanguageEngineListener() = default;
};

} // namespace JxTech
