#pragma once

#include "Config/Stubs/CVornMixTableStub.h"
#include "GeneratedDefs/Aaa.h"
#include "Radius/RadiusRecords.h"
#include "cp_Aaa/CUserRights.h"

#include <optional>
#include <set>

namespace JxTech
{

// The local users with their rights and the rules for their passwords, and the RADIUS servers of each service that
// logs users in. On the service's thread.
class CAaaProvisionSupplier final : public CVornProvisionSupplier, private IVornMixTableImplementer
{
public:
    static constexpr uint32_t ms_uLOWEST_SERVER_PRIORITY = 3; // 1 is asked first.

    using EKind = CRadiusReqInfo::ERequestType;

    struct SRadiusServer
    {
        CString m_strServer; // Perhaps with a port.
        CString m_strSecret;
    };

    CString GetBatchUser() const { return m_batchUser.Get(); }
    std::optional<CString> GetPassword(const CString& rstrUser) const;
    JxResult SetUserPassword(const CString& rstrUser, const CString& rstrPassword); // A new user is an administrator.
    JxResult DeleteUser(const CString& rstrUser);

    void GrantLocalRights(const CString& rstrUser); // Those of his row.
    void GrantRadiusRights(const CString& rstrUser);

    // From then on the operator may give the service servers of this kind.
    void AddService(const CString& rstrService, EKind eKind);
    bool UsesRadius(const CString& rstrService, EKind eKind) const;
    SRadiusServer GetRadiusServer(const CString& rstrService, uint32_t uPriority, EKind eKind) const;
    uint16_t GetRadiusTimeoutS() const { return static_cast<uint16_t>(m_radiusTimeoutS.Get()); }

private:
    void InitializeObjects() override;
    JxResult ValidateScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, CMixValue& rNew,
                            CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing) override;
    JxResult ValidateColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16 uColumnar,
                              const CMixValue& rOld, CMixValue& rNew, CVornConfigRequestInfo& rReply, bool bRegistering,
                              bool bInitializing) override;
    void ApplyScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, const CMixValue& rNew,
                     CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing) override;
    void ApplyColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16 uColumnar, const CMixValue& rOld,
                       const CMixValue& rNew, CVornConfigRequestInfo& rReply, bool bRegistering,
                       bool bInitializing) override;
    void ApplyRowDeletion(SUnalignedUInt16 uTable, const CMixKey& rKey, CVornConfigRequestInfo& rReply) override;
    JxResult ExecuteCommand(SUnalignedUInt16 uCommand, const CMixValue& rArguments,
                            CVornConfigRequestInfo& rReply) override;
    void ExportTable(SUnalignedUInt16 uTable, CVector<CVornConfigCommandId>& rvecLines) override;
    void OnPartialReset() override;

    JxResult GetColumnarValue(SUnalignedUInt16 uTable, const CMixValue& rRow, SUnalignedUInt16 uColumnar,
                              CMixValue& rValue) override;
    JxResult SetColumnarValue(SUnalignedUInt16, const CMixValue&, SUnalignedUInt16, const CMixValue&, bool bRegistering,
                              bool, CVornConfigRequestInfo*) override
    {
        return bRegistering ? resS_OK : resFE_MIX_WRITE_FORBIDDEN;
    }

    JxResult StoreUser(const CString& rstrUser, const CString& rstrPassword, CUserRights::ELevel eLevel);
    void RestoreDefaultUsers();
    void RemoveLeastUser();
    bool MayChangeSettings(const CString& rstrUser) const;
    const CMixOwnerRow_Aaa_Users* FindAdministratorBesideBatchUser() const; // The first one.
    void ReplaceBatchUser();                                                // By that administrator, if there is one.
    void OnBatchUserRights(CUserRights::ELevel eLevel);
    JxResult RefuseBatchUser(const CString& rstrUser, CVornConfigRequestInfo& rReply);
    JxResult ValidatePassword(const CString& rstrUser, std::string_view password, CVornConfigRequestInfo& rReply);
    JxResult ValidateRadiusUse(const CString& rstrService, EKind eKind, bool bUsed) const;

    CUserRights m_rights;
    std::set<std::pair<CString, EKind>> m_setServices;

    CMixOwnerScalar_Aaa_BatchUser m_batchUser;
    CMixOwnerScalar_Aaa_RadiusServersTimeoutS m_radiusTimeoutS;
    CMixOwnerScalar_Aaa_RadiusUserAccessRights m_radiusUserRights;
    CMixOwnerTable_Aaa_Users m_users;
    CVornMixTableStub m_usersStatus;
    CMixOwnerTable_Aaa_ServicesAaaType m_serviceTypes;
    CMixOwnerTable_Aaa_RadiusServers m_radiusServers;
    CMixOwnerScalar_Aaa_HiddenUserPasswordMinimumLength m_minimumLength;
    CMixOwnerScalar_Aaa_HiddenUserPasswordRequireUpperAndLowerCase m_requireBothCases;
    CMixOwnerScalar_Aaa_HiddenUserPasswordRequireNumeral m_requireNumeral;
    CMixOwnerScalar_Aaa_HiddenUserPasswordRequireSpecial m_requireSpecial;
    CMixOwnerCommand_Aaa_InsertUser m_insertUser;
};

} // namespace JxTech
