#pragma once

#include "Config/Stubs/CVornMixTableStub.h"
#include "GeneratedDefs/Cert.h"
#include "Pki/CCertificate.h"

namespace JxTech
{

class CCertService;

// Shows the operator the stored certificates, and keeps what he has said about each. On the service's thread.
class CCertProvisionSupplier final : public CVornProvisionSupplier, private IVornMixTableImplementer
{
public:
    explicit CCertProvisionSupplier(CCertService& rService) : m_rService(rService) {}

    void ShowStores(); // Makes the rows those of the files; rows that stay keep their settings.

    bool IsAssociated(const CString& rstrHostFile, unsigned uUsages) const; // With all these ICertCtrl::EUsage.
    void DisableForWeb(const CString& rstrHostFile);
    CString GetOverrideIssuedCertificateOcspUrl(const CString& rstrOthersFile) const; // Empty without one.

private:
    void InitializeObjects() override;
    JxResult ValidateColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16 uColumnar,
                              const CMixValue& rOld, CMixValue& rNew, CVornConfigRequestInfo& rReply, bool bRegistering,
                              bool bInitializing) override;
    void ApplyColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16 uColumnar, const CMixValue& rOld,
                       const CMixValue& rNew, CVornConfigRequestInfo& rReply, bool bRegistering,
                       bool bInitializing) override;
    JxResult ExecuteCommand(SUnalignedUInt16 uCommand, const CMixValue& rArguments,
                            CVornConfigRequestInfo& rReply) override;
    JxResult GetColumnarValue(SUnalignedUInt16 uTable, const CMixValue& rRow, SUnalignedUInt16 uColumnar,
                              CMixValue& rValue) override;
    JxResult SetColumnarValue(SUnalignedUInt16 uTable, const CMixValue& rRow, SUnalignedUInt16 uColumnar,
                              const CMixValue& rValue, bool bRegistering, bool bValidateOnly,
                              CVornConfigRequestInfo* pReply) override;

    CString DescribeUsage(const CCertificate& rCertificate) const;

    CCertService& m_rService;
    CVornMixTableStub m_hostInfo;
    CVornMixTableStub m_othersInfo;
    CMixOwnerTable_Cert_HostCertificateAssociation m_associations;
    CMixOwnerTable_Cert_CertificateAuthorities m_authorities;
    CMixOwnerCommand_Cert_DownloadCertificate m_download;
};

} // namespace JxTech
