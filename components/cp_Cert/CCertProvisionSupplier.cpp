/*
 * Presents the host and other certificate stores as configuration tables, and turns edits and
 * commands into calls on the service or into certificate events. The two info tables hold file
 * names as their rows, and GetColumnarValue() reads the other cells from the certificate on
 * request. The association and authority tables hold settings, which IsAssociated() and
 * GetOverrideIssuedCertificateOcspUrl() look up by file name. ShowStores() brings the rows of all
 * four in line with the stores, so it has to run after a store has changed.
 */
#include "cp_Cert/CCertProvisionSupplier.h"

#include "Config/CVornCatalogManager.h"
#include "Config/Validators.h"
#include "Mix/MixTableUtilities.h"
#include "Time/FormatLocalTime.h"
#include "cp_Cert/CCertService.h"
#include "cp_Cert/CertificateFacts.h"

namespace JxTech
{

namespace
{

using namespace MixObject;
using enum ICertificateEvents::ECertificateType;
using CDelete = CMixOwnerColumnar_Cert_HostCertificatesInfo_Delete;
using CIsAuthority = CMixOwnerColumnar_Cert_OthersCertificatesInfo_CertificateAuthority;

// A warning and not an error: the association is kept all the same.
constexpr SVornMsgInfo ms_stNOT_FOR_SERVERS{"HostAssociationDoesNotMatchUsage", 160, eSEV_WARNING};

// With their texts in the catalog.
constexpr std::pair<unsigned, uint16_t> aPURPOSES[] = {{CExtendedKeyUsage::eCLIENT_AUTHENTICATION, 50000},
                                                       {CExtendedKeyUsage::eSERVER_AUTHENTICATION, 50010}};

// Whatever is not the host table counts as the other one, so a third info table would need a case
// here.
ICertCtrl::ECertificateType TypeOf(SUnalignedUInt16 uInfoTable)
{
    return uInfoTable == CertHostCertificatesInfo ? eHOST_CERTIFICATE : eOTHER_CERTIFICATE;
}

// The result points into the table and is null when no row has that name. Callers take the owner
// lock first and hold it while they use the row.
template <class TABLE>
auto* FindRow(const TABLE& rTable, const CString& rstrFileName)
{
    CMixKey_Cert_HostCertificateAssociation key; // The other table's is alike.
    key.Set_FileName(&rstrFileName);
    return rTable.GetRow(&key);
}

CVector<CMixValue> ListNames(const CCertificateStore& rStore, bool bAuthoritiesOnly)
{
    CVector<CMixValue> vecNames;
    for (const CCertificateStore::SCertificateDescriptor& rst : rStore.GetAll())
    {
        if (!bAuthoritiesOnly || IsAuthority(rst.m_certificate))
        {
            CMixValue name;
            name.SetString(rst.m_strFileName);
            vecNames.Append(name);
        }
    }
    return vecNames;
}

// The getter passed in chooses subject or issuer, and its argument gives NAME. If it fails, the
// text stays empty.
template <class NAME>
CString GetCommonName(const CCertificate& rCertificate, JxResult (CCertificate::*pfnGet)(NAME*) const)
{
    NAME name;
    CString strName;
    bool bFound;
    if (JxSucceeded((rCertificate.*pfnGet)(&name)))
    {
        name.GetName(CCertificateName::eCOMMON_NAME, &strName, &bFound);
    }
    return strName;
}

// Empty when the certificate does not yield the time.
CString GetLocalTime(const CCertificate& rCertificate, JxResult (CCertificate::*pfnGet)(CTime*) const)
{
    CTime time(false);
    return JxSucceeded((rCertificate.*pfnGet)(&time)) ? FormatLocalTime(time) : CString();
}

bool IsResponderUrl(std::string_view url)
{
    constexpr std::string_view SCHEME = "http://";
    return url.size() >= SCHEME.size() + 2 && url.find(SCHEME) != url.npos &&
           ValidateIpHostNamePort(CString(url.substr(SCHEME.size())), false, true);
}

} // namespace

void CCertProvisionSupplier::InitializeObjects()
{
    // This object is handed over as the source of the info tables' cells, so GetColumnarValue()
    // and SetColumnarValue() serve both and tell them apart by table number.
    Add(m_hostInfo, CertHostCertificatesInfo, this, {}, {CertHostCertificatesInfoDelete});
    Add(m_othersInfo, CertOthersCertificatesInfo, this, {}, {CertOthersCertificatesInfoDelete});
    Add(m_associations);
    Add(m_authorities);
    Add(m_download);
}

void CCertProvisionSupplier::ShowStores()
{
    // One lock spans all four updates, so whoever takes it sees either the former rows or the new
    // ones in every table.
    const CMixOwnerLock lock(this);
    const CVector<CMixValue> vecHostNames = ListNames(m_rService.GetStore(eHOST_CERTIFICATE), false);
    m_hostInfo.SetAllRows(vecHostNames);
    UpdateTable(m_associations, vecHostNames);
    m_othersInfo.SetAllRows(ListNames(m_rService.GetStore(eOTHER_CERTIFICATE), false));
    // Settings for an authority make sense for authorities alone, so other certificates get no row
    // here.
    UpdateTable(m_authorities, ListNames(m_rService.GetStore(eOTHER_CERTIFICATE), true));
}

// Several usages can be asked for at once, and one that is switched off is enough for a no: SIP
// and WEB together fail when only WEB is off. A file without a row counts as associated with
// everything.
bool CCertProvisionSupplier::IsAssociated(const CString& rstrHostFile, unsigned uUsages) const
{
    const CMixOwnerLock lock(m_associations.GetValidator());
    const auto* const pRow = FindRow(m_associations, rstrHostFile);
    const auto refuses = [&](ICertCtrl::EUsage eUsage, const auto& rCell) {
        return (uUsages & eUsage) != 0 && rCell.Get() == 0;
    };
    return pRow == nullptr ||
           !(refuses(ICertCtrl::eUSAGE_SIP, pRow->m_Sip) || refuses(ICertCtrl::eUSAGE_WEB, pRow->m_Web) ||
             refuses(ICertCtrl::eUSAGE_EAP, pRow->m_Eap));
}

void CCertProvisionSupplier::DisableForWeb(const CString& rstrHostFile)
{
    const CMixOwnerLock lock(this);
    // Without a row nothing is stored, and IsAssociated() goes on answering yes for that file.
    if (auto* const pRow = FindRow(m_associations, rstrHostFile))
    {
        pRow->m_Web.Set(0, true);
    }
}

// An empty result means either that there is no such authority or that its URL is not set; callers
// cannot tell the two apart.
CString CCertProvisionSupplier::GetOverrideIssuedCertificateOcspUrl(const CString& rstrOthersFile) const
{
    const CMixOwnerLock lock(m_authorities.GetValidator());
    const auto* const pRow = FindRow(m_authorities, rstrOthersFile);
    return pRow == nullptr ? CString() : pRow->m_OverrideIssuedCertificateOcspUrl.Get();
}

JxResult CCertProvisionSupplier::ValidateColumnar(SUnalignedUInt16, const CMixKey&, SUnalignedUInt16 uColumnar,
                                                  const CMixValue&, CMixValue& rNew, CVornConfigRequestInfo&,
                                                  bool bRegistering, bool)
{
    // Values being registered pass unchecked, and so does an empty one, which clears the override.
    const bool bUrl = uColumnar == CertCertificateAuthoritiesOverrideIssuedCertificateOcspUrl && !bRegistering &&
                      !rNew.GetText().empty();
    return !bUrl || IsResponderUrl(rNew.GetText()) ? resS_OK : resFE_MIX_SYNTAX;
}

void CCertProvisionSupplier::ApplyColumnar(SUnalignedUInt16, const CMixKey& rKey, SUnalignedUInt16 uColumnar,
                                           const CMixValue&, const CMixValue& rNew, CVornConfigRequestInfo& rReply,
                                           bool bRegistering, bool)
{
    // Registering is no change to a certificate, so no event goes out.
    if (bRegistering)
    {
        return;
    }
    // Both tables have the file name as their first key.
    const CString strFileName(rKey[0]->GetText());
    auto& rEvents = GetEventDispatcher<CCertificateEventDispatcher>();
    if (uColumnar == CertCertificateAuthoritiesOverrideIssuedCertificateOcspUrl)
    {
        rEvents.EvCertificateChangedA(strFileName, eOTHER_CERTIFICATE);
    }
    else
    {
        const CCertificate* const pCertificate = m_rService.GetStore(eHOST_CERTIFICATE).Find(strFileName);
        CExtendedKeyUsage usage;
        // Warns when a certificate is switched on for the web although its extended key usage
        // leaves servers out. One without that extension is not restricted and gives no warning.
        // The results are compared with resS_TRUE, because a plain success would not say that the
        // answer is yes.
        if (uColumnar == CertHostCertificateAssociationWeb && rNew.GetBool() && pCertificate != nullptr &&
            pCertificate->GetExtendedKeyUsageExtension(&usage) == resS_TRUE &&
            usage.GetFlag(CExtendedKeyUsage::eSERVER_AUTHENTICATION) != resS_TRUE)
        {
            BuildReply(rReply, ms_stNOT_FOR_SERVERS);
        }
        // Sent after a warning too, as the new value applies either way.
        rEvents.EvCertificateChangedA(strFileName, eHOST_CERTIFICATE);
    }
}

// The arguments are found by their positions in the command. A type other than host sends the file
// to the other store.
JxResult CCertProvisionSupplier::ExecuteCommand(SUnalignedUInt16, const CMixValue& rArguments,
                                                CVornConfigRequestInfo& rReply)
{
    const auto text = [&](unsigned uPosition) { return CString(rArguments.GetValueVector()[uPosition]->GetText()); };
    const bool bHost = rArguments.GetValueVector()[m_download.eType]->GetInt32() == m_download.eTypeHost;
    return m_rService.StartDownload(text(m_download.eFileUrl), text(m_download.eUserName), text(m_download.ePassword),
                                    bHost ? eHOST_CERTIFICATE : eOTHER_CERTIFICATE, rReply);
}

JxResult CCertProvisionSupplier::GetColumnarValue(SUnalignedUInt16 uTable, const CMixValue& rRow,
                                                  SUnalignedUInt16 uColumnar, CMixValue& rValue)
{
    const CCertificate* const pCertificate = m_rService.GetStore(TypeOf(uTable)).Find(CString(rRow.GetText()));
    // A row can be asked for after its certificate has left the store and before ShowStores() has
    // run.
    if (pCertificate == nullptr)
    {
        return resFE_MIX_ROW_NOT_FOUND;
    }
    // Matching columns of the two tables share a branch; the store was already chosen above.
    switch (uColumnar)
    {
    case CertHostCertificatesInfoFileName:
    case CertOthersCertificatesInfoFileName:
        rValue = rRow;
        break;
    case CertHostCertificatesInfoIssuedTo:
    case CertOthersCertificatesInfoIssuedTo:
        rValue.SetString(GetCommonName(*pCertificate, &CCertificate::GetSubject));
        break;
    case CertHostCertificatesInfoIssuedBy:
    case CertOthersCertificatesInfoIssuedBy:
        rValue.SetString(GetCommonName(*pCertificate, &CCertificate::GetIssuer));
        break;
    case CertHostCertificatesInfoValidFrom:
    case CertOthersCertificatesInfoValidFrom:
        rValue.SetString(GetLocalTime(*pCertificate, &CCertificate::GetNotBeforeTime));
        break;
    case CertHostCertificatesInfoValidTo:
    case CertOthersCertificatesInfoValidTo:
        rValue.SetString(GetLocalTime(*pCertificate, &CCertificate::GetNotAfterTime));
        break;
    case CertHostCertificatesInfoUsage:
    case CertOthersCertificatesInfoUsage:
        rValue.SetString(DescribeUsage(*pCertificate));
        break;
    case CertOthersCertificatesInfoCertificateAuthority:
        rValue.SetInt32(IsAuthority(*pCertificate) ? CIsAuthority::eYes : CIsAuthority::eNo);
        break;
    default:
        rValue.SetInt32(0); // The action, which is never under way.
        break;
    }
    return resS_OK;
}

JxResult CCertProvisionSupplier::SetColumnarValue(SUnalignedUInt16 uTable, const CMixValue& rRow,
                                                  SUnalignedUInt16 uColumnar, const CMixValue& rValue,
                                                  bool bRegistering, bool bValidateOnly, CVornConfigRequestInfo*)
{
    // The cells come from the certificates, so there is nothing to take over.
    if (bRegistering)
    {
        return resS_OK;
    }
    if (uColumnar != CertHostCertificatesInfoDelete && uColumnar != CertOthersCertificatesInfoDelete)
    {
        return resFE_MIX_WRITE_FORBIDDEN;
    }
    // Must stay ahead of the deletion: a mere validation may not remove anything, and a value
    // other than eDelete asks for nothing.
    if (bValidateOnly || rValue.GetInt32() != CDelete::eDelete)
    {
        return resS_OK;
    }
    const CString strFileName(rRow.GetText());
    m_rService.DeleteCertificate(strFileName, TypeOf(uTable));
    // Success is judged by looking again, so a certificate that is still in the store makes the
    // command fail, and a name that was not there counts as deleted.
    return m_rService.GetStore(TypeOf(uTable)).Find(strFileName) == nullptr ? resS_OK : resFE_FAIL;
}

// Names the purposes in the order of aPURPOSES, parted by commas; a certificate for both gives the
// client text and then the server text. With neither, the cell is empty.
CString CCertProvisionSupplier::DescribeUsage(const CCertificate& rCertificate) const
{
    CString strUsage;
    for (const auto& [uPurpose, uText] : aPURPOSES)
    {
        if (HasPurpose(rCertificate, uPurpose))
        {
            strUsage += strUsage.IsEmpty() ? "" : ", ";
            strUsage += CVornCatalogManager::Instance()->GetUiDisplayText(
                m_rService.GetComponentTextKey(), m_rService.GetTextKey(), uText, m_rService.GetCatalogEntity());
        }
    }
    return strUsage;
}

} // namespace JxTech
