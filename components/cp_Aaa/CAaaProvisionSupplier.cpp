#include "cp_Aaa/CAaaProvisionSupplier.h"

#include "Config/CVornConfigurable.h"
#include "Config/Validators.h"
#include "Csb/CSynchronousCommand.h"
#include "Mix/CMixManager.h"
#include "Mix/NamedRows.h"

#include <algorithm>

namespace JxTech
{

namespace
{

using namespace MixObject;
using CAuthenticationType = CMixOwnerColumnar_Aaa_ServicesAaaType_AuthenticationType;
using CAccountingType = CMixOwnerColumnar_Aaa_ServicesAaaType_AccountingType;

constexpr SVornMsgInfo ms_stPASSWORD_CHANGED{"PasswordChanged", 20, eSEV_INFO};
constexpr SVornMsgInfo ms_stUSER_INSERTED{"UserInserted", 90, eSEV_INFO};
constexpr SVornMsgInfo ms_stUSER_REMOVED{"UserRemoved", 100, eSEV_INFO};
constexpr SVornMsgInfo ms_stDEFAULT_USERS_RESTORED{"DefaultUsersRestored", 110, eSEV_WARNING};
constexpr SVornMsgInfo ms_stBATCH_USER_REPLACED{"BatchUserReplaced", 120, eSEV_WARNING};
constexpr SVornMsgInfo ms_stBATCH_USER_LIMITED{"BatchUserLimited", 130, eSEV_WARNING};
constexpr SVornMsgInfo ms_stUSERS_TABLE_EMPTY{"UsersTableIsEmpty", 40000, eSEV_WARNING};
constexpr SVornMsgInfo ms_stUSER_EXISTS{"UserAlreadyExist", 40010, eSEV_ERROR};
constexpr SVornMsgInfo ms_stBATCH_USER_REFUSED{"BatchUserRefused", 40020, eSEV_ERROR};
constexpr SVornMsgInfo ms_stTOO_SHORT{"UserPasswordTooShort", 40050, eSEV_ERROR};
constexpr SVornMsgInfo ms_stNOT_BOTH_CASES{"UserPasswordNoUpperLowerCase", 40060, eSEV_ERROR};
constexpr SVornMsgInfo ms_stNO_NUMERAL{"UserPasswordNoNumeral", 40070, eSEV_ERROR};
constexpr SVornMsgInfo ms_stNO_SPECIAL{"UserPasswordNoSpecial", 40080, eSEV_ERROR};

CMixKey ToServerKey(const CString& rstrService, uint32_t uPriority)
{
    CMixKey_Aaa_RadiusServers key;
    key.Set_Service(&rstrService);
    key.Set_Priority(uPriority);
    return key;
}

// An exported script deletes all users and makes them anew, perhaps with fewer rights. So whoever takes his own rights
// keeps them until he logs in again or the service restarts; else the script would stop half-way.
bool IsOwnRequest(const CString& rstrUser, const CVornConfigRequestInfo& rReply)
{
    return rstrUser == rReply.m_strRequester;
}

} // namespace

void CAaaProvisionSupplier::InitializeObjects()
{
    Add(m_batchUser);
    Add(m_radiusTimeoutS);
    Add(m_radiusUserRights);
    Add(m_usersStatus, AaaUsersStatus, this);
    Add(m_users);
    Add(m_serviceTypes);
    Add(m_radiusServers);
    if (m_users.GetRowCount() == 0)
    {
        RestoreDefaultUsers();
    }
    // He may also be one who only reads: former firmware took him, and a restored image may have him.
    if (!m_batchUser.Get().IsEmpty() && !MayChangeSettings(m_batchUser.Get()))
    {
        if (FindAdministratorBesideBatchUser() == nullptr)
        {
            RestoreDefaultUsers();
        }
        ReplaceBatchUser();
    }
    Add(m_minimumLength);
    Add(m_requireBothCases);
    Add(m_requireNumeral);
    Add(m_requireSpecial);
    Add(m_insertUser);
}

std::optional<CString> CAaaProvisionSupplier::GetPassword(const CString& rstrUser) const
{
    const CMixOwnerLock lock(m_users.GetValidator());
    const CMixOwnerRow_Aaa_Users* const pRow = FindRow(m_users, rstrUser);
    return pRow == nullptr ? std::nullopt : std::optional(pRow->m_Password.Get());
}

JxResult CAaaProvisionSupplier::SetUserPassword(const CString& rstrUser, const CString& rstrPassword)
{
    const CMixOwnerLock lock(this);
    CVornConfigRequestInfo reply;
    if (rstrUser.IsEmpty() || JxFailed(ValidatePassword(rstrUser, rstrPassword, reply)))
    {
        return resFE_FAIL;
    }
    const CMixOwnerRow_Aaa_Users* const pRow = FindRow(m_users, rstrUser);
    return StoreUser(rstrUser, rstrPassword,
                     pRow == nullptr ? CUserRights::eADMIN : CUserRights::ELevel(pRow->m_AccessRights.Get()));
}

JxResult CAaaProvisionSupplier::StoreUser(const CString& rstrUser, const CString& rstrPassword,
                                          CUserRights::ELevel eLevel)
{
    // The next start would refuse such a password, and leave the user without any.
    CMixValue text;
    text.SetString(rstrUser + rstrPassword);
    if (!SMixString::Accepts(text))
    {
        return resFE_MIX_SYNTAX;
    }
    const bool bNew = FindRow(m_users, rstrUser) == nullptr;
    const CMixKey key = ToKey(rstrUser);
    if (const JxResult res =
            bNew ? m_users.InternalInsertRow(AaaUsers, &key, true, false, false, false, nullptr) : resS_OK;
        JxFailed(res))
    {
        return res;
    }
    CMixOwnerRow_Aaa_Users& rRow = *FindRow(m_users, rstrUser);
    rRow.m_Password.Set(rstrPassword, true);
    rRow.m_AccessRights.Set(eLevel, true);
    m_usersStatus.AddRow(ToRow(rstrUser));
    m_rights.Set(rstrUser, eLevel);
    GetConfigurable()->Notify(bNew ? ms_stUSER_INSERTED : ms_stPASSWORD_CHANGED, {rstrUser});
    return resS_OK;
}

JxResult CAaaProvisionSupplier::DeleteUser(const CString& rstrUser)
{
    const CMixOwnerLock lock(this);
    const CMixKey key = ToKey(rstrUser);
    if (JxFailed(m_users.InternalDeleteRow(AaaUsers, &key, true, false, false, nullptr)))
    {
        return resFE_FAIL;
    }
    m_usersStatus.DeleteRow(ToRow(rstrUser));
    m_rights.Remove(rstrUser);
    GetConfigurable()->SetNeedRestart(true);
    return resS_OK;
}

void CAaaProvisionSupplier::RestoreDefaultUsers()
{
    GetConfigurable()->Notify(ms_stDEFAULT_USERS_RESTORED);
    const CVornServiceConfigManager& rDefaults = GetConfigurable()->GetConfigManager();
    CVector<CMixKey> vecKeys;
    rDefaults.GetDefaultKeys(AaaUsers, vecKeys);
    for (const CMixKey& rKey : vecKeys)
    {
        CMixValue password;
        CMixValue level;
        rDefaults.GetDefaultValue(AaaUsersPassword, rKey, password);
        rDefaults.GetDefaultValue(AaaUsersAccessRights, rKey, level);
        if (FindRow(m_users, GetRowName(rKey)) == nullptr &&
            m_users.GetRowCount() >= GetMixObject(AaaUsers).GetMaxRowCount())
        {
            RemoveLeastUser();
        }
        JX_ASSERT(JxSucceeded(
            StoreUser(GetRowName(rKey), CString(password.GetText()), CUserRights::ELevel(level.GetInt32()))));
    }
}

// The table is full, and the default users must get in all the same. The batch user stays: servers rely on him.
void CAaaProvisionSupplier::RemoveLeastUser()
{
    const CMixOwnerRow_Aaa_Users* pLeast = nullptr;
    for (unsigned u = 0; u < m_users.GetRowCount(); ++u)
    {
        const CMixOwnerRow_Aaa_Users* const pRow = m_users.GetRowAt(u);
        if (!(pRow->m_UserName.Get() == m_batchUser.Get()) &&
            (pLeast == nullptr || pRow->m_AccessRights.Get() >= pLeast->m_AccessRights.Get()))
        {
            pLeast = pRow;
        }
    }
    const CString strUser = pLeast->m_UserName.Get();
    JX_ASSERT(JxSucceeded(DeleteUser(strUser)));
    GetConfigurable()->Notify(ms_stUSER_REMOVED, {strUser});
}

bool CAaaProvisionSupplier::MayChangeSettings(const CString& rstrUser) const
{
    const CMixOwnerRow_Aaa_Users* const pRow = FindRow(m_users, rstrUser);
    return pRow != nullptr && pRow->m_AccessRights.Get() != CUserRights::eOBSERVER;
}

const CMixOwnerRow_Aaa_Users* CAaaProvisionSupplier::FindAdministratorBesideBatchUser() const
{
    for (unsigned u = 0; const CMixOwnerRow_Aaa_Users* const pRow = m_users.GetRowAt(u); ++u)
    {
        if (pRow->m_AccessRights.Get() == CUserRights::eADMIN && pRow->m_UserName.Get() != m_batchUser.Get())
        {
            return pRow;
        }
    }
    return nullptr;
}

// Scripts and remote management run as the batch user. Without him they could not even name another one.
void CAaaProvisionSupplier::ReplaceBatchUser()
{
    if (const CMixOwnerRow_Aaa_Users* const pRow = FindAdministratorBesideBatchUser())
    {
        const CString strFormer = m_batchUser.Get();
        m_batchUser.Set(pRow->m_UserName.Get(), true);
        GetConfigurable()->Notify(ms_stBATCH_USER_REPLACED, {strFormer, m_batchUser.Get()});
    }
}

void CAaaProvisionSupplier::OnBatchUserRights(CUserRights::ELevel eLevel)
{
    if (eLevel == CUserRights::eOBSERVER)
    {
        ReplaceBatchUser();
    }
    else if (eLevel == CUserRights::eUSER)
    {
        GetConfigurable()->Notify(ms_stBATCH_USER_LIMITED, {m_batchUser.Get()});
    }
}

JxResult CAaaProvisionSupplier::RefuseBatchUser(const CString& rstrUser, CVornConfigRequestInfo& rReply)
{
    BuildReply(rReply, ms_stBATCH_USER_REFUSED, {rstrUser});
    return resFE_FAIL;
}

void CAaaProvisionSupplier::GrantLocalRights(const CString& rstrUser)
{
    const CMixOwnerLock lock(this);
    if (const CMixOwnerRow_Aaa_Users* const pRow = FindRow(m_users, rstrUser))
    {
        m_rights.Set(rstrUser, CUserRights::ELevel(pRow->m_AccessRights.Get()));
    }
}

void CAaaProvisionSupplier::GrantRadiusRights(const CString& rstrUser)
{
    const CMixOwnerLock lock(this);
    m_rights.Set(rstrUser, CUserRights::ELevel(m_radiusUserRights.Get()));
}

void CAaaProvisionSupplier::AddService(const CString& rstrService, EKind eKind)
{
    const CMixOwnerLock lock(this);
    m_setServices.emplace(rstrService, eKind);
    const CMixKey key = ToKey(rstrService);
    m_serviceTypes.InternalInsertRow(AaaServicesAaaType, &key, true, false, false, false, nullptr);
    for (uint32_t uPriority = 1; uPriority <= ms_uLOWEST_SERVER_PRIORITY; ++uPriority)
    {
        const CMixKey serverKey = ToServerKey(rstrService, uPriority);
        m_radiusServers.InternalInsertRow(AaaRadiusServers, &serverKey, true, false, false, false, nullptr);
    }
}

bool CAaaProvisionSupplier::UsesRadius(const CString& rstrService, EKind eKind) const
{
    const CMixOwnerLock lock(m_users.GetValidator());
    const auto* const pRow = FindRow(m_serviceTypes, rstrService);
    return pRow != nullptr &&
           (eKind == EKind::eAUTHENTICATION ? pRow->m_AuthenticationType.Get() == CAuthenticationType::eRadius
                                            : pRow->m_AccountingType.Get() == CAccountingType::eRadius);
}

CAaaProvisionSupplier::SRadiusServer CAaaProvisionSupplier::GetRadiusServer(const CString& rstrService,
                                                                            uint32_t uPriority, EKind eKind) const
{
    const CMixOwnerLock lock(m_users.GetValidator());
    const CMixKey key = ToServerKey(rstrService, uPriority);
    const auto* const pRow = m_radiusServers.GetRow(&key);
    if (pRow == nullptr)
    {
        return {};
    }
    return eKind == EKind::eAUTHENTICATION
               ? SRadiusServer{pRow->m_AuthenticationHost.Get(), pRow->m_AuthenticationSecret.Get()}
               : SRadiusServer{pRow->m_AccountingHost.Get(), pRow->m_AccountingSecret.Get()};
}

JxResult CAaaProvisionSupplier::ValidatePassword(const CString& rstrUser, std::string_view password,
                                                 CVornConfigRequestInfo& rReply)
{
    const auto has = [&](int (*pfnIsOfClass)(int)) {
        return std::ranges::any_of(password, [&](uint8_t u) { return pfnIsOfClass(u) != 0; });
    };
    const std::pair<bool, const SVornMsgInfo&> aFaults[] = {
        {password.size() < m_minimumLength.Get(), ms_stTOO_SHORT},
        {m_requireBothCases.Get() != 0 && !(has(isupper) && has(islower)), ms_stNOT_BOTH_CASES},
        {m_requireNumeral.Get() != 0 && !has(isdigit), ms_stNO_NUMERAL},
        {m_requireSpecial.Get() != 0 && !has([](int n) -> int { return isalnum(n) == 0; }), ms_stNO_SPECIAL}};
    for (const auto& [bBroken, rstMessage] : aFaults)
    {
        if (bBroken)
        {
            BuildReply(rReply, rstMessage, {rstrUser, m_minimumLength.Get()});
            return resFE_FAIL;
        }
    }
    return resS_OK;
}

JxResult CAaaProvisionSupplier::ValidateRadiusUse(const CString& rstrService, EKind eKind, bool bUsed) const
{
    return !bUsed || m_setServices.contains({rstrService, eKind}) ? resS_OK : resFE_MIX_ROW_NOT_FOUND;
}

JxResult CAaaProvisionSupplier::ValidateScalar(SUnalignedUInt16 uScalar, const CMixValue&, CMixValue& rNew,
                                               CVornConfigRequestInfo& rReply, bool bRegistering, bool)
{
    // A script that is only tried has not made its users.
    if (uScalar != AaaBatchUser || bRegistering || rReply.m_bValidateOnly || rNew.GetText().empty())
    {
        return resS_OK;
    }
    const CString strUser(rNew.GetText());
    return MayChangeSettings(strUser) ? resS_OK : RefuseBatchUser(strUser, rReply);
}

JxResult CAaaProvisionSupplier::ValidateColumnar(SUnalignedUInt16, const CMixKey& rKey, SUnalignedUInt16 uColumnar,
                                                 const CMixValue&, CMixValue& rNew, CVornConfigRequestInfo& rReply,
                                                 bool bRegistering, bool bInitializing)
{
    if (bRegistering || bInitializing)
    {
        return resS_OK;
    }
    const bool bAccounting =
        uColumnar == AaaRadiusServersAccountingHost || uColumnar == AaaRadiusServersAccountingSecret;
    const EKind eKind = bAccounting ? EKind::eACCOUNTING : EKind::eAUTHENTICATION;
    switch (uColumnar)
    {
    case AaaUsersPassword:
        return ValidatePassword(GetRowName(rKey), rNew.GetText(), rReply);
    case AaaUsersAccessRights:
        return rNew.GetInt32() == CUserRights::eOBSERVER && GetRowName(rKey) == m_batchUser.Get() &&
                       FindAdministratorBesideBatchUser() == nullptr && !rReply.m_bValidateOnly
                   ? RefuseBatchUser(GetRowName(rKey), rReply)
                   : resS_OK;
    case AaaServicesAaaTypeAuthenticationType:
        return ValidateRadiusUse(GetRowName(rKey), EKind::eAUTHENTICATION,
                                 rNew.GetInt32() == CAuthenticationType::eRadius);
    case AaaServicesAaaTypeAccountingType:
        return ValidateRadiusUse(GetRowName(rKey), EKind::eACCOUNTING, rNew.GetInt32() == CAccountingType::eRadius);
    case AaaRadiusServersAuthenticationHost:
    case AaaRadiusServersAccountingHost:
        return !rNew.GetText().empty() && !ValidateServer(CString(rNew.GetText()))
                   ? resFE_MIX_SYNTAX
                   : ValidateRadiusUse(GetRowName(rKey), eKind, !rNew.GetText().empty());
    case AaaRadiusServersAuthenticationSecret:
    case AaaRadiusServersAccountingSecret:
        return rNew.GetText().size() > CRadiusReqInfo::uMAX_SECRET_SIZE
                   ? resFE_MIX_LENGTH_OUT_OF_RANGE
                   : ValidateRadiusUse(GetRowName(rKey), eKind, !rNew.GetText().empty());
    default:
        return resS_OK;
    }
}

void CAaaProvisionSupplier::ApplyScalar(SUnalignedUInt16 uScalar, const CMixValue&, const CMixValue& rNew,
                                        CVornConfigRequestInfo&, bool bRegistering, bool)
{
    const auto* const pRow =
        uScalar == AaaBatchUser && !bRegistering ? FindRow(m_users, CString(rNew.GetText())) : nullptr;
    if (pRow != nullptr)
    {
        OnBatchUserRights(CUserRights::ELevel(pRow->m_AccessRights.Get()));
    }
}

void CAaaProvisionSupplier::ApplyColumnar(SUnalignedUInt16, const CMixKey& rKey, SUnalignedUInt16 uColumnar,
                                          const CMixValue&, const CMixValue& rNew, CVornConfigRequestInfo& rReply,
                                          bool bRegistering, bool bInitializing)
{
    // A row that is made later begins with the rights of an administrator: those count only once StoreUser has spoken.
    if (uColumnar == AaaUsersAccessRights && (bInitializing || !bRegistering))
    {
        m_usersStatus.AddRow(ToRow(GetRowName(rKey)));
        if (IsOwnRequest(GetRowName(rKey), rReply))
        {
            rReply.m_bNeedRestart = true;
        }
        else
        {
            m_rights.Set(GetRowName(rKey), CUserRights::ELevel(rNew.GetInt32()));
        }
        if (!bRegistering && GetRowName(rKey) == m_batchUser.Get())
        {
            OnBatchUserRights(CUserRights::ELevel(rNew.GetInt32()));
        }
    }
    else if (uColumnar == AaaUsersPassword && !bRegistering)
    {
        GetConfigurable()->Notify(ms_stPASSWORD_CHANGED, {GetRowName(rKey)});
    }
    else if (uColumnar == AaaUsersDelete && !bRegistering &&
             rNew.GetInt32() == CMixOwnerColumnar_Aaa_Users_Delete::eDelete)
    {
        JX_ASSERT(JxSucceeded(m_users.InternalDeleteRow(AaaUsers, &rKey, true, true, false, &rReply)));
        rReply.m_bNeedRestart = true;
        if (GetRowName(rKey) == m_batchUser.Get())
        {
            ReplaceBatchUser();
        }
    }
}

void CAaaProvisionSupplier::ApplyRowDeletion(SUnalignedUInt16 uTable, const CMixKey& rKey,
                                             CVornConfigRequestInfo& rReply)
{
    if (uTable != AaaUsers)
    {
        return;
    }
    const CString strUser = GetRowName(rKey);
    m_usersStatus.DeleteRow(ToRow(strUser));
    if (!IsOwnRequest(strUser, rReply))
    {
        m_rights.Remove(strUser);
    }
    GetConfigurable()->Notify(ms_stUSER_REMOVED, {strUser});
    if (m_users.GetRowCount() < 2)
    {
        BuildReply(rReply, ms_stUSERS_TABLE_EMPTY);
    }
}

JxResult CAaaProvisionSupplier::ExecuteCommand(SUnalignedUInt16, const CMixValue& rArguments,
                                               CVornConfigRequestInfo& rReply)
{
    const CString strUser(rArguments.GetValueVector()[m_insertUser.eUserName]->GetText());
    const CString strPassword(rArguments.GetValueVector()[m_insertUser.ePassword]->GetText());
    if (strUser.IsEmpty())
    {
        return resS_OK;
    }
    const CString& rstrRequester = rReply.m_strRequester;
    const CUserRights::ELevel eLevel =
        m_rights.Get(rstrRequester, rstrRequester.IsEmpty() ? CUserRights::eADMIN : CUserRights::eOBSERVER);
    if (const CMixOwnerRow_Aaa_Users* const pRow = FindRow(m_users, strUser))
    {
        // Nobody but an administrator may try passwords in this way.
        if (strPassword.IsEmpty() || (eLevel == CUserRights::eADMIN && pRow->m_Password.Get() == strPassword))
        {
            return resFE_MIX_DUPLICATE_ROW;
        }
        BuildReply(rReply, ms_stUSER_EXISTS, {strUser});
        return resFE_DUPLICATE;
    }
    if (const JxResult res = ValidatePassword(strUser, strPassword, rReply); JxFailed(res))
    {
        return res;
    }
    return StoreUser(strUser, strPassword, eLevel);
}

void CAaaProvisionSupplier::ExportTable(SUnalignedUInt16 uTable, CVector<CVornConfigCommandId>& rvecLines)
{
    if (uTable != AaaUsers)
    {
        return;
    }
    const CMixOwnerLock lock(this);
    CVornConfigRequestInfo reply;
    const bool bPasswordNeeded = JxFailed(ValidatePassword({}, {}, reply));
    rvecLines.Append(CVornConfigCommandId::Command("Aaa", "Users", szMIX_PRIMITIVE_DELETEALLROWS));
    for (unsigned u = 0; u < m_users.GetRowCount(); ++u)
    {
        CVornConfigCommandId line = CVornConfigCommandId::Command("Aaa", "InsertUser");
        line.AddParam("UserName", m_users.GetRowAt(u)->m_UserName.Get());
        if (bPasswordNeeded)
        {
            line.AddParam("Password", m_users.GetRowAt(u)->m_Password.Get());
        }
        rvecLines.Append(line);
    }
}

void CAaaProvisionSupplier::OnPartialReset()
{
    const CMixOwnerLock lock(this);
    RestoreDefaultUsers();
    if (const CMixOwnerRow_Aaa_Users* const pRow = FindRow(m_users, m_batchUser.Get());
        pRow == nullptr || pRow->m_AccessRights.Get() != CUserRights::eADMIN)
    {
        ReplaceBatchUser();
    }
    CSynchronousCommand("/sbin/remove_root_password").Execute();
    for (unsigned u = 0; u < m_serviceTypes.GetRowCount(); ++u)
    {
        m_serviceTypes.GetRowAt(u)->m_AuthenticationType.Set(CAuthenticationType::eLocal, true);
        m_serviceTypes.GetRowAt(u)->m_AccountingType.Set(CAccountingType::eNone, true);
    }
}

JxResult CAaaProvisionSupplier::GetColumnarValue(SUnalignedUInt16, const CMixValue& rRow, SUnalignedUInt16 uColumnar,
                                                 CMixValue& rValue)
{
    rValue.SetText(uColumnar == AaaUsersStatusUserName ? rRow.GetText() : "********");
    return resS_OK;
}

} // namespace JxTech
