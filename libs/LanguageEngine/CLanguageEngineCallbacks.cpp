#include "LanguageEngine/CLanguageEngineCallbacks.h"

#include "Config/CVornCatalogManager.h"
#include "Config/FrameworkMessages.h"
#include "Config/IVornConfigCtrl.h"
#include "FileTransfer/WithoutLogin.h"
#include "LanguageEngine/IConfCtrl.h"
#include "Mix/CMixManager.h"
#include "Mix/CompareNames.h"

#include <algorithm>
#include <cstring>

namespace JxTech
{

namespace
{

CString ToText(const CVornConfigObjectId& rObject)
{
    CString strText = rObject.m_strService;
    for (const CString& rstr : {rObject.m_strObject, rObject.m_strColumn})
    {
        if (!rstr.IsEmpty())
        {
            strText += '.' + rstr;
        }
    }
    return strText;
}

// Whether the system has a service, object or column of this name.
bool Exists(const CVornConfigObjectId& rObject)
{
    // Every service has this one.
    const CString strName =
        rObject.m_strObject.IsEmpty() ? CString("MinSeverity") : rObject.m_strObject + rObject.m_strColumn;
    return CompareNames(rObject.m_strColumn, szMIX_PRIMITIVE_DELETEALLROWS) == 0 ||
           CMixManager::Instance()->GetMibInformation().GetObjectIndex(rObject.m_strService, strName, false) != 0;
}

// What an alias replaces: the last of the names.
CString& GetLastName(CVornConfigObjectId& rObject)
{
    return !rObject.m_strColumn.IsEmpty()   ? rObject.m_strColumn
           : !rObject.m_strObject.IsEmpty() ? rObject.m_strObject
                                            : rObject.m_strService;
}

// Whose aliases these are: the names before the last one.
CString GetContext(const CVornConfigObjectId& rObject)
{
    return !rObject.m_strColumn.IsEmpty()   ? rObject.m_strService + '.' + rObject.m_strObject
           : !rObject.m_strObject.IsEmpty() ? rObject.m_strService
                                            : CString(CLanguageEngineCallbacks::ms_pszGLOBAL_CONTEXT);
}

bool IsKeyword(const CString& rstrName)
{
    const auto isIt = [&](const char* pszWord) { return CompareNames(rstrName, pszWord) == 0; };
    return isIt(szSTATEMENT_ADD_ALIAS) || isIt(szSTATEMENT_REMOVE_ALIAS) ||
           std::ranges::any_of(CLanguageEngineCallbacks::ms_astMACROS, isIt,
                               &CLanguageEngineCallbacks::SMacro::m_pszName);
}

// A refused URL may lack its scheme, so the name of the setting tells too.
CString WithoutLoginOfUrl(const SStatement& rstAssignment)
{
    const CString strName = ToText(rstAssignment.m_object);
    const CString& rstrValue = rstAssignment.m_strText;
    const bool bUrl =
        rstrValue.View().find("://") != std::string_view::npos || strcasestr(strName.CStr(), "Url") != nullptr;
    return bUrl ? WithoutLogin(rstrValue) : rstrValue;
}

void BuildReply(CVornConfigRequestInfo& rReply, const SVornMsgInfo& rstMessage)
{
    rReply.m_strKey = rstMessage.m_pszKey;
    rReply.m_uId = rstMessage.m_uId;
    rReply.m_eSeverity = rstMessage.m_eSeverity;
    rReply.m_strText =
        CVornCatalogManager::Instance()->GetMessageDisplayText("Csb", "Csb", rstMessage, eSTORAGE_ENTITY_LIBRARIES);
}

} // namespace

bool CLanguageEngineCallbacks::Run(std::string strLine, CMixValue* pResult)
{
    std::optional<SStatement> statement = ParseStatement(std::move(strLine));
    if (!statement)
    {
        return m_rListener.OnParseError();
    }
    switch (statement->m_eKind)
    {
    case SStatement::EKind::eADD_ALIAS:
        return AddAlias(*statement);
    case SStatement::EKind::eREMOVE_ALIAS:
        return RemoveAlias(statement->m_strText);
    default:
        return Request(*statement, pResult);
    }
}

void CLanguageEngineCallbacks::Reset()
{
    m_vecSimulatedAliases.EraseAll();
    m_bCommandSimulated = false;
}

// Values and commands

bool CLanguageEngineCallbacks::Request(SStatement& rstStatement, CMixValue* pResult)
{
    CVornConfigObjectId& rObject = rstStatement.m_object;
    Resolve(rObject);

    CVornConfigRequestInfo reply;
    reply.m_strRequester = m_rListener.GetRequesterName();
    reply.m_bValidateOnly = m_rListener.IsSimulatedRun();
    const bool bAssignment = rstStatement.m_eKind == SStatement::EKind::eASSIGNMENT;
    if (m_rListener.CheckServiceAvailable(rObject.m_strService))
    {
        if (const auto spService = QueryCtrl<IVornConfigCtrl>(rObject.m_strService))
        {
            CMixValue value;
            if (bAssignment)
            {
                value.SetString(rstStatement.m_strText);
                spService->SetValueS(rObject, value, reply);
            }
            else
            {
                spService->RequestS(rObject, rstStatement.m_strText, reply, pResult == nullptr ? value : *pResult);
            }
        }
    }
    const bool bAvailable = reply.m_eSeverity != eSEV_UNDEFINED; // It may also have stopped in between.

    // A row that nobody has made, because nothing is really done, is no fault of the script.
    const bool bNotFound = reply.m_uId == ms_stERR_NOT_FOUND.m_uId;
    if (reply.m_bValidateOnly)
    {
        if (bNotFound && m_bCommandSimulated && !rObject.m_strKey.IsEmpty() && Exists(rObject))
        {
            BuildReply(reply, bAssignment ? ms_stOK_WRITTEN : ms_stOK_EXECUTED);
        }
        m_bCommandSimulated |= !bAssignment;
    }

    if (!bAssignment)
    {
        return m_rListener.OnEvaluateResult(bAvailable, rObject, reply);
    }
    // Only the service knows what is secret, and whoever mistypes a password's name has written a password.
    const bool bPublic = bAvailable && !bNotFound && !reply.m_bSecret;
    return m_rListener.OnAssignResult(bAvailable, rObject, bPublic ? WithoutLoginOfUrl(rstStatement) : CString("***"),
                                      reply);
}

// Names

void CLanguageEngineCallbacks::Resolve(CVornConfigObjectId& rObject) const
{
    CVornConfigObjectId known;
    const auto resolve = [&](CString CVornConfigObjectId::*pstrName) {
        CString& rstrName = rObject.*pstrName;
        known.*pstrName = rstrName;
        if (!rstrName.IsEmpty() && !Exists(known))
        {
            ReplaceAlias(GetContext(known), rstrName);
            known.*pstrName = rstrName;
        }
    };
    resolve(&CVornConfigObjectId::m_strService);
    resolve(&CVornConfigObjectId::m_strObject);
    resolve(&CVornConfigObjectId::m_strColumn);

    const CString strName = ToText(rObject);
    const auto isIt = [&](const SMacro& rst) { return CompareNames(strName, rst.m_pszName) == 0; };
    const SMacro* const pstMacro = std::ranges::find_if(ms_astMACROS, isIt);
    if (pstMacro != std::end(ms_astMACROS) && pstMacro->m_stEntity.m_pszService != nullptr)
    {
        rObject.m_strService = pstMacro->m_stEntity.m_pszService;
        rObject.m_strObject = pstMacro->m_stEntity.m_pszObject;
        rObject.m_strColumn = pstMacro->m_stEntity.m_pszColumn;
    }
}

void CLanguageEngineCallbacks::ReplaceAlias(const CString& rstrContext, CString& rstrName) const
{
    for (const SAlias& rst : m_vecSimulatedAliases)
    {
        if (CompareNames(rst.m_strName, rstrName) == 0 && CompareNames(rst.m_strContext, rstrContext) == 0)
        {
            rstrName = rst.m_strEntity;
            return;
        }
    }
    CString strEntity;
    const auto spConf = m_rListener.GetConfCtrl();
    if (spConf != nullptr && spConf->GetAliasEntityS(rstrName, rstrContext, strEntity))
    {
        rstrName = strEntity;
    }
}

bool CLanguageEngineCallbacks::AddAlias(SStatement& rstStatement)
{
    CVornConfigObjectId& rObject = rstStatement.m_object;
    const CString& rstrAlias = rstStatement.m_strText;
    const CString strEntity = ToText(rObject);
    Resolve(rObject);
    const bool bEntityValid = Exists(rObject);

    // Names that exist are never looked up among the aliases.
    CVornConfigObjectId namesake(rObject);
    GetLastName(namesake) = rstrAlias;
    const bool bReserved = IsKeyword(rstrAlias) || Exists(namesake);

    bool bAdded = false;
    if (bEntityValid && !bReserved)
    {
        const SAlias stAlias{rstrAlias, GetContext(rObject), GetLastName(rObject)};
        if (m_rListener.IsSimulatedRun())
        {
            bAdded = JxSucceeded(m_vecSimulatedAliases.Append(stAlias));
        }
        else if (const auto spConf = m_rListener.GetConfCtrl())
        {
            bAdded = spConf->AddAliasS(m_rListener.GetRequesterName(), stAlias.m_strName, stAlias.m_strEntity,
                                       stAlias.m_strContext);
        }
    }
    CVornConfigRequestInfo reply;
    BuildReply(reply, bAdded ? ms_stOK_EXECUTED : bEntityValid ? ms_stERR_FAILED : ms_stERR_NOT_FOUND);
    return m_rListener.OnAddAliasResult(bEntityValid, bReserved, rstrAlias, strEntity, reply);
}

bool CLanguageEngineCallbacks::RemoveAlias(const CString& rstrName)
{
    const auto spConf = m_rListener.GetConfCtrl();
    const bool bRemoved = m_rListener.IsSimulatedRun() ||
                          (spConf != nullptr && spConf->RemoveAliasS(m_rListener.GetRequesterName(), rstrName));
    CVornConfigRequestInfo reply;
    BuildReply(reply, bRemoved ? ms_stOK_EXECUTED : ms_stERR_NOT_FOUND);
    return m_rListener.OnRemoveAliasResult(rstrName, reply);
}

} // namespace JxTech
