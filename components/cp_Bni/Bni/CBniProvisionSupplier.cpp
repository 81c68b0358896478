/*
 * Keeps the settings of the network interfaces and stands between the configuration and the
 * service. A change is first validated, where it can be refused or answered with a message, and
 * then applied, where the row already has the new value and the service is told. The service in
 * turn reads the settings through the getters, by interface name, and reports networks, routers
 * and links for the status tables. Inserting a row adds a connection to the service and deleting
 * it removes that connection. What is loaded at the start passes the same methods with
 * bRegistering or bInitializing set, which skips most checks and notifications.
 */
#include "Bni/CBniProvisionSupplier.h"

#include "Bni/BniMessages.h"
#include "Bni/CBniService.h"
#include "Config/CVornCatalogManager.h"
#include "Config/FrameworkMessages.h"
#include "Config/Validators.h"
#include "Eth/CEthService.h"
#include "Mix/CMixRequest.h"
#include "Mix/NamedRows.h"
#include "NetLink/CNetworkUtils.h"

namespace JxTech
{

using namespace BniMessage;
using namespace MixObject;

namespace
{

using CActivation = CMixOwnerColumnar_Bni_NetworkInterfaces_Activation;
using CDelete = CMixOwnerColumnar_Bni_NetworkInterfaces_Delete;

// The number of the text in the catalog that heads an exported configuration.
constexpr uint16_t uTEXT_EXPORT_NOTE = 50030;

EConnType ToConnType(int32_t nSetting)
{
    using CType = CMixOwnerColumnar_Bni_NetworkInterfaces_ConnectionType;
    switch (nSetting)
    {
    case CType::eIpDhcp:
        return eCONN_TYPE_DHCP;
    case CType::eIp6Static:
        return eCONN_TYPE_IP6_STATIC;
    case CType::eIp6AutoConf:
        return eCONN_TYPE_IP6_AUTOCONF;
    case CType::ePppIpcp:
        return eCONN_TYPE_PPP;
    // Any value without a case of its own, also an unknown one, counts as static.
    default:
        return eCONN_TYPE_STATIC;
    }
}

bool IsHostAddress(const CString& rstrText)
{
    // An empty text is allowed and means that there is no address. An IPv6 address must not be
    // link-local, so "fe80::1/64" is refused.
    return rstrText.IsEmpty() || ValidateIpAddrMask(rstrText, false, false, nFAMILY_INET) ||
           (ValidateIpAddrMask(rstrText, true, true, nFAMILY_INET6) &&
            !CNetworkUtils::IsLinkLocal(SPrefixedAddress::Parse(rstrText).m_address));
}

bool IsRouterAddress(const CString& rstrText)
{
    // Without a mask, unlike a host address, and with no test for link-local ones, by which IPv6
    // routers are commonly reached.
    return rstrText.IsEmpty() || ValidateIpAddr(rstrText, nFAMILY_INET) || ValidateIpAddr(rstrText, nFAMILY_INET6);
}

} // namespace

void CBniProvisionSupplier::InitializeObjects()
{
    Add(m_identifierPresentation);
    Add(m_duplicateDetection);
    Add(m_classlessRoutes);
    Add(m_pppServiceName);
    Add(m_pppRetryInterval);
    Add(m_pppAuthentication);
    Add(m_pppIdentity);
    Add(m_pppSecret);
    Add(m_icmpRedirect);
    Add(m_rescueLinkName);
    Add(m_rescueConnectionType);
    Add(m_rescueStaticIpAddr);
    Add(m_rescuePriority);
    Add(m_maximumDhcp);
    Add(m_maximumPpp);
    Add(m_maximumDynamic);
    // The supplier implements this scalar itself, so writing it ends in SetScalarValue.
    Add(m_vendorClass, BniHiddenDhcpVendorClass, static_cast<IVornMixScalarImplementer*>(this));
    Add(m_networkStatusRows, BniNetworkInterfacesStatus, &m_networkStatus);
    // Starts with the links that exist now; LinkAdded and LinkRemoved keep the rows up to date
    // afterwards. The status table above gets its rows from NetworkAdded.
    Add(m_linkStatisticsRows, BniInterfaceStatistics, &m_linkStatistics,
        ToRows(m_rService.GetEthService().GetLinks(true)));
    Add(m_addNetwork);
    Add(m_disableAllNetworks);

    Add(m_interfaces); // Last: each row starts a machine.
    // Needs the rows just loaded, since ValidateRowInsertion lets every name pass while
    // registering.
    RepairNetworkInterfaceNames();
    CreateRescueNetwork();
}

// What the service reads and tells

CString CBniProvisionSupplier::GetNetworkLinkName(const CString& rstrName) const
{
    // Callers must ask for a name that has a row. JX_ASSERT yields its condition, so a missing row
    // leads to an empty name and not to a null pointer; the getters below fall back in the same
    // way.
    const CRow* const pRow = FindRow(m_interfaces, rstrName);
    return JX_ASSERT(pRow != nullptr) ? pRow->m_LinkName.Get() : CString();
}

EConnType CBniProvisionSupplier::GetConnectionType(const CString& rstrName) const
{
    const CRow* const pRow = FindRow(m_interfaces, rstrName);
    return JX_ASSERT(pRow != nullptr) ? ToConnType(pRow->m_ConnectionType.Get()) : eCONN_TYPE_STATIC;
}

SPrefixedAddress CBniProvisionSupplier::GetStaticIpAddr(const CString& rstrName) const
{
    const CRow* const pRow = FindRow(m_interfaces, rstrName);
    return JX_ASSERT(pRow != nullptr) ? SPrefixedAddress::Parse(pRow->m_StaticIpAddr.Get()) : SPrefixedAddress();
}

CString CBniProvisionSupplier::GetStaticDefaultRouter(const CString& rstrName) const
{
    const CRow* const pRow = FindRow(m_interfaces, rstrName);
    return JX_ASSERT(pRow != nullptr) ? pRow->m_StaticDefaultRouter.Get() : CString();
}

bool CBniProvisionSupplier::IsNetworkActivated(const CString& rstrName) const
{
    const CRow* const pRow = FindRow(m_interfaces, rstrName);
    // A missing row counts as not activated.
    return JX_ASSERT(pRow != nullptr) && pRow->m_Activation.Get() == CActivation::eEnable;
}

uint32_t CBniProvisionSupplier::GetNetworkPriority(const CString& rstrName) const
{
    const CRow* const pRow = FindRow(m_interfaces, rstrName);
    return JX_ASSERT(pRow != nullptr) ? pRow->m_Priority.Get() : 0;
}

CDhcpClient::EIdentifier CBniProvisionSupplier::GetDhcpClientIdentifierPresentation() const
{
    // Everything but the two values named here means the ASCII form.
    const int32_t nSetting = m_identifierPresentation.Get();
    return nSetting == m_identifierPresentation.eDisabled    ? CDhcpClient::eIDENTIFIER_DISABLED
           : nSetting == m_identifierPresentation.eMacBinary ? CDhcpClient::eIDENTIFIER_MAC_BINARY
                                                             : CDhcpClient::eIDENTIFIER_MAC_ASCII;
}

bool CBniProvisionSupplier::IsDhcpClientClasslessStaticRouteRequested() const
{
    return m_classlessRoutes.Get() == m_classlessRoutes.eRequest;
}

CPppDaemon::EAuthentication CBniProvisionSupplier::GetPppAuthenticationProtocol() const
{
    // CHAP is used unless PAP is chosen explicitly.
    return m_pppAuthentication.Get() == m_pppAuthentication.ePap ? CPppDaemon::eAUTHENTICATION_PAP
                                                                 : CPppDaemon::eAUTHENTICATION_CHAP;
}

bool CBniProvisionSupplier::AcceptsIpv6Redirects() const
{
    return m_icmpRedirect.Get() == m_icmpRedirect.eAcceptIpv4AndIpv6;
}

void CBniProvisionSupplier::NetworkAdded(const CString& rstrNetwork)
{
    m_networkStatusRows.AddRow(ToRow(rstrNetwork));
}

void CBniProvisionSupplier::NetworkRemoved(const CString& rstrNetwork)
{
    m_networkStatusRows.DeleteRow(ToRow(rstrNetwork));
}

void CBniProvisionSupplier::SetDefaultRouterStatus(const CString& rstrName, const CString& rstrRouter)
{
    m_networkStatus.SetDefaultRouter(rstrName, rstrRouter);
}

void CBniProvisionSupplier::LinkAdded(const CString& rstrLink)
{
    m_linkStatisticsRows.AddRow(ToRow(rstrLink));
}

void CBniProvisionSupplier::LinkRemoved(const CString& rstrLink)
{
    // The row goes first, so that no row is left that asks for the statistics of a forgotten link.
    m_linkStatisticsRows.DeleteRow(ToRow(rstrLink));
    m_linkStatistics.Forget(rstrLink);
}

CVector<CString> CBniProvisionSupplier::GetNames() const
{
    // A copy of the names lets the caller delete rows while it goes through them. Walking the
    // table by index would skip some: once the first of A, B and C is deleted, index 1 is C.
    CVector<CString> vecNames;
    for (unsigned u = 0; const CRow* const pRow = m_interfaces.GetRowAt(u); ++u)
    {
        vecNames.Append(pRow->m_InterfaceName.Get());
    }
    return vecNames;
}

// Scalars

void CBniProvisionSupplier::ApplyScalar(SUnalignedUInt16 uScalar, const CMixValue&, const CMixValue&,
                                        CVornConfigRequestInfo&, bool, bool bInitializing)
{
    // No machine runs yet that would have to be told. The interfaces are added last, and their
    // machines find the scalars loaded.
    if (bInitializing)
    {
        return;
    }
    switch (uScalar)
    {
    case BniDhcpClientIdentifierPresentation:
    case BniDhcpClientClasslessStaticRouteOption:
        return m_rService.OnDhcpConfigChanged();
    case BniPppServiceName:
    case BniPppAuthenticationProtocol:
    case BniPppIdentity:
    case BniPppSecret:
        return m_rService.OnPppConfigChanged();
    case BniIcmpRedirect:
        return m_rService.SetIcmpRedirect(AcceptsIpv6Redirects());
    // The maxima, for example, are read anew at each check, so nobody has to hear of a change.
    default:
        return;
    }
}

JxResult CBniProvisionSupplier::SetScalarValue(SUnalignedUInt16, const CMixValue& rValue, bool bRegistering, bool,
                                               CVornConfigRequestInfo*)
{
    // The vendor class can be set only while the configuration is being registered; later writes
    // are refused.
    if (!bRegistering)
    {
        return resFE_MIX_WRITE_FORBIDDEN;
    }
    m_rService.SetDhcpVendorClass(CString(rValue.GetText()));
    return resS_OK;
}

// Cells

JxResult CBniProvisionSupplier::Refuse(JxResult res, CVornConfigRequestInfo& rReply, const SVornMsgInfo& rstMessage,
                                       CVornMsgArguments arguments)
{
    // Fills in the reply and hands the result back, so that a check can refuse in a single return
    // statement.
    BuildReply(rReply, rstMessage, arguments);
    return res;
}

JxResult CBniProvisionSupplier::ValidateColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey,
                                                 SUnalignedUInt16 uColumnar, const CMixValue& rOld, CMixValue& rNew,
                                                 CVornConfigRequestInfo& rReply, bool bRegistering, bool)
{
    if (uColumnar == BniNetworkInterfacesDelete)
    {
        // Comes before the test for registering, so the rescue network is protected in both cases.
        // Other values of this cell ask for nothing.
        return rNew.GetInt32() == CDelete::eDelete ? ValidateRowDeletion(uTable, rKey, rReply) : resS_OK;
    }
    if (bRegistering)
    {
        if (uColumnar == BniNetworkInterfacesLinkName)
        {
            // Changes the value in place, so the row gets the resolved name. A link counts as
            // existing when its index is above 0.
            rNew.SetString(
                ResolveLinkName(CString(rNew.GetText()), [](const CString& r) { return GetLinkIfIndex(r) > 0; }));
        }
        return resS_OK;
    }
    if ((uColumnar == BniNetworkInterfacesStaticIpAddr && !IsHostAddress(CString(rNew.GetText()))) ||
        (uColumnar == BniNetworkInterfacesStaticDefaultRouter && !IsRouterAddress(CString(rNew.GetText()))))
    {
        return Refuse(resFE_MIX_VALUE_OUT_OF_RANGE, rReply, ms_stERR_SYNTAX);
    }
    // Writing the same value again does not repeat the messages about limits. These never refuse
    // the change, as the result stays resS_OK.
    if (const CRow* const pRow = m_interfaces.GetRow(&rKey); pRow != nullptr && rOld != rNew)
    {
        CheckDynamicConnectionLimits(*pRow, uColumnar, rNew, rReply);
    }
    return resS_OK;
}

// Copies the three cells that matter for the limits, so that CheckDynamicConnectionLimits can put
// in a new value without touching the row.
CBniProvisionSupplier::SConnection::SConnection(const CRow& rRow)
    : m_bEnabled(rRow.m_Activation.Get() == CActivation::eEnable), m_eType(ToConnType(rRow.m_ConnectionType.Get())),
      m_strLink(rRow.m_LinkName.Get())
{
}

void CBniProvisionSupplier::CheckDynamicConnectionLimits(const CRow& rRow, SUnalignedUInt16 uColumnar,
                                                         const CMixValue& rNew, CVornConfigRequestInfo& rReply)
{
    // The row still has the old value during validation. The switch puts the new one over it, to
    // judge the interface as it is going to be.
    SConnection stNew(rRow);
    switch (uColumnar)
    {
    case BniNetworkInterfacesActivation:
        stNew.m_bEnabled = rNew.GetBool();
        break;
    case BniNetworkInterfacesConnectionType:
        stNew.m_eType = ToConnType(rNew.GetInt32());
        break;
    case BniNetworkInterfacesLinkName:
        rNew.GetString(stNew.m_strLink);
        break;
    default:
        // No other column can add a dynamic connection or move one to another link.
        return;
    }
    if (!stNew.m_bEnabled || !IsDynamic(stNew.m_eType))
    {
        return;
    }

    const CString& rstrName = rRow.m_InterfaceName.Get();
    const bool bAutoConf = stNew.m_eType == eCONN_TYPE_IP6_AUTOCONF;
    const bool bDhcp = stNew.m_eType == eCONN_TYPE_DHCP;
    // For IPv6 autoconfiguration this value is not used: the test for connections of the same type
    // leaves it out.
    const int32_t nMaximumAlike = bDhcp ? m_maximumDhcp.Get() : m_maximumPpp.Get();
    int32_t nOthers = 0;
    int32_t nAlike = 0;
    for (unsigned u = 0; const CRow* const pOther = m_interfaces.GetRowAt(u); ++u)
    {
        const SConnection stOther(*pOther);
        // The interface itself is not counted, nor are those that are disabled or static.
        if (pOther == &rRow || !stOther.m_bEnabled || !IsDynamic(stOther.m_eType))
        {
            continue;
        }
        // Autoconfiguration collides only with its like, and so do DHCP and PPP among themselves.
        // DHCP and autoconfiguration may share "eth1", DHCP and PPP there give a message. The loop
        // goes on, since a limit may be exceeded as well.
        if (stOther.m_strLink == stNew.m_strLink && (stOther.m_eType == eCONN_TYPE_IP6_AUTOCONF) == bAutoConf)
        {
            BuildReply(rReply, bAutoConf ? stAUTOCONF_ON_SAME_LINK : stDYNAMIC_ON_SAME_LINK, {rstrName});
        }
        // Only the others are counted. With a maximum of 4, the fourth other one means that this
        // interface would be the fifth.
        if (++nOthers == m_maximumDynamic.Get())
        {
            return BuildReply(rReply, stTOO_MANY_DYNAMIC, {rstrName});
        }
        // Counts the others of the same type: with at most 2 DHCP connections, the second other
        // one makes this the third.
        if (!bAutoConf && stOther.m_eType == stNew.m_eType && ++nAlike >= nMaximumAlike)
        {
            return BuildReply(rReply, bDhcp ? stTOO_MANY_DHCP : stTOO_MANY_PPP, {rstrName, nMaximumAlike});
        }
    }
}

void CBniProvisionSupplier::ApplyColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16 uColumnar,
                                          const CMixValue&, const CMixValue& rNew, CVornConfigRequestInfo& rReply,
                                          bool bRegistering, bool)
{
    const CRow* const pRow = m_interfaces.GetRow(&rKey);
    // What is loaded at the start needs no event, as the machine reads its settings from the row.
    if (bRegistering || pRow == nullptr)
    {
        return;
    }
    // A copy, which stays valid even if the row is deleted below.
    const CString strName = GetRowName(rKey);
    const SConnection stRow(*pRow);
    // A disabled interface does not use these settings. It reads them from the row once it is
    // enabled, so the service need not hear of them before.
    const auto tellIfEnabled = [&](CBniService::EConfigElement eElement) {
        if (stRow.m_bEnabled)
        {
            m_rService.OnConfigChanged(strName, eElement);
        }
    };
    switch (uColumnar)
    {
    case BniNetworkInterfacesLinkName:
        // Only a warning: the name is kept, and the link may turn up later.
        if (GetLinkIfIndex(stRow.m_strLink) < 0)
        {
            BuildReply(rReply, stNEW_LINK_DOES_NOT_EXIST, {strName, stRow.m_strLink});
        }
        return m_rService.OnConfigChanged(strName, CBniService::eCONFIG_ELEMENT_LINK);
    case BniNetworkInterfacesActivation:
        if (!IsDynamic(stRow.m_eType))
        {
            CheckStaticAddress(*pRow, rReply);
        }
        // Told without tellIfEnabled, because the row already says disabled when an interface is
        // being switched off, and the service would never learn of it.
        return m_rService.OnConfigChanged(strName, CBniService::eCONFIG_ELEMENT_ACTIVATION);
    case BniNetworkInterfacesStaticIpAddr:
        CheckStaticAddress(*pRow, rReply);
        return tellIfEnabled(CBniService::eCONFIG_ELEMENT_STATIC_IP_ADDR);
    case BniNetworkInterfacesStaticDefaultRouter:
        return tellIfEnabled(CBniService::eCONFIG_ELEMENT_STATIC_DEFAULT_ROUTER);
    case BniNetworkInterfacesConnectionType:
        return tellIfEnabled(CBniService::eCONFIG_ELEMENT_CONNECTION_TYPE);
    case BniNetworkInterfacesPriority:
        return tellIfEnabled(CBniService::eCONFIG_ELEMENT_PRIORITY);
    case BniNetworkInterfacesDelete:
        if (rNew.GetInt32() == CDelete::eDelete)
        {
            // Writing the cell works as a command to delete its own row. pRow must not be used
            // after this.
            JX_ASSERT(JxSucceeded(m_interfaces.DeleteRow(uTable, &rKey, true, false, &rReply)));
        }
        return;
    default:
        return;
    }
}

void CBniProvisionSupplier::CheckStaticAddress(const CRow& rRow, CVornConfigRequestInfo& rReply)
{
    // An address that is not in use cannot collide; enabling the interface brings the check back.
    if (!SConnection(rRow).m_bEnabled)
    {
        return;
    }
    const CString& rstrName = rRow.m_InterfaceName.Get();
    const auto conflict = m_rService.IsIfAddressInConflict(GetStaticIpAddr(rstrName), rstrName);
    // If this interface wins, the other one gives way and there is nothing to warn of here. The
    // new address stays in the row in either case.
    if (conflict && conflict->m_bOtherWins)
    {
        BuildReply(rReply, stNEW_ADDRESS_CONFLICTS, {rstrName, rRow.m_StaticIpAddr.Get(), conflict->m_strNetwork});
    }
}

// Rows

JxResult CBniProvisionSupplier::ValidateRowInsertion(SUnalignedUInt16, const CMixKey& rKey, bool bRegistering,
                                                     CVornConfigRequestInfo& rReply)
{
    const CString strName = GetRowName(rKey);
    if (bRegistering)
    {
        return resS_OK; // Its name is repaired afterwards.
    }
    // Tested before the syntax, so that a reserved name gets its own message and result, even if
    // it is well formed.
    if (strName == "All" || strName == szNETWORK_LOOP || strName == szNETWORK_LOOP_V6)
    {
        return Refuse(resFE_MIX_OID_SUFFIX_RANGE, rReply, stFORBIDDEN_NAME, {strName});
    }
    return ValidateNetworkInterfaceName(strName)
               ? resS_OK
               : Refuse(resFE_MIX_VALUE_OUT_OF_RANGE, rReply, stINVALID_NAME, {strName});
}

JxResult CBniProvisionSupplier::ValidateRowDeletion(SUnalignedUInt16, const CMixKey& rKey,
                                                    CVornConfigRequestInfo& rReply)
{
    // Asked both for a row that is deleted directly and for a write to its delete cell.
    return GetRowName(rKey) == szNETWORK_RESCUE ? Refuse(resFE_MIX_ROW_DELETION_REFUSED, rReply, stCANNOT_DELETE_RESCUE)
                                                : resS_OK;
}

void CBniProvisionSupplier::ApplyRowInsertion(SUnalignedUInt16, const CMixKey& rKey, bool, bool,
                                              CVornConfigRequestInfo&)
{
    // Every row must have its connection in the service, since the service looks up its settings
    // by the same name.
    JX_ASSERT(JxSucceeded(m_rService.AddConn(GetRowName(rKey))));
}

void CBniProvisionSupplier::ApplyRowDeletion(SUnalignedUInt16, const CMixKey& rKey, CVornConfigRequestInfo&)
{
    m_rService.RemoveConn(GetRowName(rKey));
}

JxResult CBniProvisionSupplier::OnDeleteAllRowsRequest(CMixDeleteAllRowsRequest* pRequest,
                                                       CVornConfigRequestInfo& rReply)
{
    if (pRequest->m_uObject != BniNetworkInterfaces)
    {
        return resFE_MIX_NOT_SUPPORTED;
    }
    for (const CString& rstrName : GetNames())
    {
        const CMixKey key = ToKey(rstrName);
        // For the rescue network the first condition is already true, so DeleteRow is not called
        // and the row stays.
        JX_ASSERT(rstrName == szNETWORK_RESCUE ||
                  JxSucceeded(m_interfaces.DeleteRow(BniNetworkInterfaces, &key, true, false, &rReply)));
    }
    return resS_OK;
}

JxResult CBniProvisionSupplier::ExecuteCommand(SUnalignedUInt16 uCommand, const CMixValue& rArguments,
                                               CVornConfigRequestInfo& rReply)
{
    if (uCommand == BniDisableAllNetworks)
    {
        DisableAllNetworks();
        return resS_OK;
    }
    if (uCommand != BniAddNetwork)
    {
        return resFE_MIX_NOT_SUPPORTED;
    }
    // The name comes first: a table that is full, or a key that is none, would tell the operator less.
    const CMixKey key(rArguments.GetValueVector());
    // Validates as for an operator and not as for a stored row, so reserved and malformed names
    // are refused here.
    if (const JxResult res = ValidateRowInsertion(BniNetworkInterfaces, key, false, rReply); JxFailed(res))
    {
        return res;
    }
    return m_interfaces.InsertRow(BniNetworkInterfaces, &key, true, false, false, &rReply);
}

void CBniProvisionSupplier::DisableAllNetworks()
{
    for (unsigned u = 0; CRow* const pRow = m_interfaces.GetRowAt(u); ++u)
    {
        pRow->m_Activation.Set(CActivation::eDisable, true);
        // Sent for each row, the rescue network included, and also for those that were disabled
        // before.
        m_rService.OnConfigChanged(pRow->m_InterfaceName.Get(), CBniService::eCONFIG_ELEMENT_ACTIVATION);
    }
}

void CBniProvisionSupplier::ExportTable(SUnalignedUInt16 uTable, CVector<CVornConfigCommandId>& rvecLines)
{
    if (!JX_ASSERT_MSG(uTable == BniNetworkInterfaces, "Missing table exportation for Bni"))
    {
        return;
    }
    const char* const pszService = CBniService::szTEXT_KEY;
    rvecLines.Append(CVornConfigCommandId::Text(
        "# NOTE: " + CVornCatalogManager::Instance()->GetUiDisplayText(m_rService.GetComponentTextKey(), pszService,
                                                                       uTEXT_EXPORT_NOTE, eSTORAGE_ENTITY_COMPONENTS)));
    // Has to come before the AddNetwork lines, or else replaying the export would delete what it
    // has just added. It also removes interfaces that the export does not know.
    rvecLines.Append(CVornConfigCommandId::Command(pszService, "NetworkInterfaces", szMIX_PRIMITIVE_DELETEALLROWS));
    for (const CString& rstrName : GetNames())
    {
        // The rescue network survives the deletion above, so a line to add it would meet a row
        // that is already there.
        if (rstrName != szNETWORK_RESCUE)
        {
            CVornConfigCommandId line = CVornConfigCommandId::Command(pszService, "AddNetwork");
            line.AddParam("Name", rstrName);
            rvecLines.Append(line);
        }
    }
}

} // namespace JxTech
