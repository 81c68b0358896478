#pragma once

#include "Cap/CVector.h"
#include "LanguageEngine/ILanguageEngineListener.h"
#include "LanguageEngine/SStatement.h"
#include "Mix/CMixValue.h"

namespace JxTech
{

// Carries out a script's statements: finds out what their names stand for, asks the service, and tells the listener.
class CLanguageEngineCallbacks
{
public:
    // A name that always stands for another one. Without an entity there is nothing in its place any more.
    struct SMacro
    {
        const char* m_pszName;
        const char* m_pszDescription;
        struct
        {
            const char* m_pszService;
            const char* m_pszObject;
            const char* m_pszColumn;
        } m_stEntity;
    };
    static constexpr SMacro ms_astMACROS[] = {
        {"Reboot", "Reboot unit", {"Pcm", "Restart", ""}},
        {"Restart", "Restart service", {"Scm", "RestartRequiredServices", ""}},
        {"Isdn.primaryRateInterface.LineType", "PrimaryRateInterface.LineType is moved", {}},
        {"Hoc.sntpTimeZone", "SntpTimeZone is moved", {"Hoc", "StaticTimeZone", ""}},
        {"Lfw.LocalRules.State", "State renamed in Activation", {"Lfw", "LocalRules", "Activation"}},
        {"Isdn.BasicRateInterface.Msn1", "Msn1 renamed in Msn", {"Isdn", "BasicRateInterface", "Msn"}},
        {"Isdn.SignalingChannelInterop.Dms100CnipDelivery",
         "Dms100CnipDelivery renamed in CallingNameDelivery",
         {"Isdn", "SignalingChannelInterop", "CallingNameDelivery"}},
    };
    static constexpr char ms_pszGLOBAL_CONTEXT[] = "Global"; // Of the aliases of services.

    explicit CLanguageEngineCallbacks(ILanguageEngineListener& rListener) : m_rListener(rListener) {}

    // Takes a clean line. Answers whether the script goes on.
    bool Run(std::string strLine, CMixValue* pResult);
    void Reset(); // Another script begins.

private:
    struct SAlias
    {
        CString m_strName;
        CString m_strContext;
        CString m_strEntity;
    };

    bool Request(SStatement& rstStatement, CMixValue* pResult);
    bool AddAlias(SStatement& rstStatement);
    bool RemoveAlias(const CString& rstrName);

    void Resolve(CVornConfigObjectId& rObject) const;
    void ReplaceAlias(const CString& rstrContext, CString& rstrName) const;

    ILanguageEngineListener& m_rListener;

    // What a simulated run would have changed by now, as far as later statements need it.
    CVector<SAlias> m_vecSimulatedAliases;
    bool m_bCommandSimulated = false;
};

} // namespace JxTech
