/*
 * Sets up the configuration objects of "SipEp", checks and applies changes to them, and runs the
 * actions that hide behind some table columns. InitializeObjects adds the scalars and tables
 * first, then builds the provisions and the status from them, and the status tables last. A change
 * passes through a Validate method, which may refuse it, ask for a restart or run an action, and
 * through an Apply method, which tells the owner, the call manager or the message waiting control.
 * Two rules are kept throughout: all gateways share one set of transport values, and the
 * authentication table has at least its minimum of rows.
 */
#include "SipEp/CSipEpProvisionSupplier.h"

#include "ApaSip/CApaSipProvisionUtility.h"
#include "Config/CVornConfigurable.h"
#include "Mix/CMixManager.h"
#include "Mix/CMixRequest.h"
#include "Mix/MixTableUtilities.h"
#include "SipBase/SipText.h"
#include "SipEp/SipEpRules.h"

namespace JxTech
{

using namespace MixObject;
using namespace SipEpRows;

namespace
{

constexpr int32_t nNO_OP = 0;

// Writing to one of these columns is a command and not a setting: ValidateColumnar runs it and
// puts the value back. Each needs its case in RunAction, whose default deletes from m_causeToSip.
constexpr uint16_t ms_auACTIONS[] = {SipEpGatewayDelete,
                                     SipEpAuthenticationUp,
                                     SipEpAuthenticationDown,
                                     SipEpAuthenticationInsert,
                                     SipEpAuthenticationDelete,
                                     SipEpRegistrationUsersDelete,
                                     SipEpErrorMappingSipToCauseDelete,
                                     SipEpErrorMappingCauseToSipDelete};
// These are the columns that AddTables compares with their defaults and makes equal for all
// gateways at the start.
constexpr uint16_t ms_auTRANSPORT_COLUMNS[] = {
    SipEpTransportConfigRegistrationEnable, SipEpTransportConfigContactEnable, SipEpTransportConfigUdpEnable,
    SipEpTransportConfigTcpEnable,          SipEpTransportConfigTlsEnable,     SipEpTransportConfigUdpQValue,
    SipEpTransportConfigTcpQValue,          SipEpTransportConfigTlsQValue};

// Exchanges the listed cells of two rows, which must both be of type TRow. Cells that are not
// listed stay where they are, so a new column has to join the list if it is to move with its row.
template <typename TRow, auto... pCELLS>
void SwapCells(CMixOwnerRowBase* pFirst, CMixOwnerRowBase* pSecond)
{
    const auto swap = [](auto& rFirst, auto& rSecond) {
        // This must be a copy, because the next line overwrites the cell it came from.
        const auto value = rFirst.Get();
        rFirst.Set(rSecond.Get(), true);
        rSecond.Set(value, true);
    };
    (swap(static_cast<TRow*>(pFirst)->*pCELLS, static_cast<TRow*>(pSecond)->*pCELLS), ...);
}

using CAuthRow = CMixOwnerRow_SipEp_Authentication;
using CUserRow = CMixOwnerRow_SipEp_RegistrationUsers;
constexpr MixSwapRows pfnSWAP_CREDENTIALS =
    &SwapCells<CAuthRow, &CAuthRow::m_ApplyTo, &CAuthRow::m_EpId, &CAuthRow::m_GatewayName, &CAuthRow::m_ValidateRealm,
               &CAuthRow::m_Realm, &CAuthRow::m_Username, &CAuthRow::m_Password>;
constexpr MixSwapRows pfnSWAP_USERS = &SwapCells<CUserRow, &CUserRow::m_Username, &CUserRow::m_GatewayName>;

// Checks a value against the rule of its object and notes whether the change needs a restart. The
// check is left out while registering. The restart is asked for only if the value really differs
// and the start is over; writing 5 over 5 asks for nothing. The flag is only ever added, so what
// an earlier change in the same request asked for stays.
JxResult ApplyRule(uint16_t uObject, const CMixValue& rOld, const CMixValue& rNew, CVornConfigRequestInfo& rReply,
                   bool bRegistering, bool bInitializing)
{
    const SSipEpRule stRule = FindSipEpRule(uObject);
    if (!bRegistering && stRule.m_pfnCheck != nullptr && !stRule.m_pfnCheck(CString(rNew.GetText())))
    {
        return resFE_MIX_VALUE_OUT_OF_RANGE;
    }
    rReply.m_bNeedRestart |= stRule.m_eEffect == SSipEpRule::eRESTART && !bInitializing && !(rOld == rNew);
    return resS_OK;
}

} // namespace

// The objects

void CSipEpProvisionSupplier::InitializeObjects()
{
    // Both come first, since SendInterfaceInfo uses them for each user agent further down.
    m_pCallManager.CreateInstance(CLSID_CCallManager);
    m_pMwiCtrl.CreateInstance(CLSID_CMwiCtrl);

    const CHardwareInfo& rHardware = *CHardwareInfo::Instance();
    AddScalars(!rHardware.GetIsdnLinesInfo().empty());
    AddTables(CApaSipProvisionUtility::GenerateLineKeys(rHardware.GetLinesInfo()));
    Add(m_insertGateway);
    Add(m_registrationRefresh);
    Add(m_mwiSubscriptionRefresh);
    Add(m_registrationInsertUser);
    Add(m_insertAuthentication);
    Add(m_insertSipToCause);
    Add(m_insertCauseToSip);

    std::set<CString> setEndpoints;
    for (const auto* pRow : Rows(m_objects.m_userAgents))
    {
        setEndpoints.insert(pRow->m_EpId.Get());
        SendInterfaceInfo(*pRow);
    }
    // The order counts: the engine provision takes the transports of the gateway provision, the
    // status takes the gateway provision too, and AddStatusTables reads both the latter and the
    // status.
    m_gatewayProvision.emplace(m_objects, m_tlsConnectionStatus);
    m_engineProvision.emplace(m_objects, m_gatewayProvision->GetTransports());
    m_status.emplace(m_rOwner, *m_gatewayProvision, std::move(setEndpoints));
    AddStatusTables();
}

void CSipEpProvisionSupplier::UninitializeObjects()
{
    if (m_pMwiCtrl)
    {
        // Takes back what SendInterfaceInfo announced, with the same line and user name, while the
        // rows and the control are still there.
        for (const auto* pRow : Rows(m_objects.m_userAgents))
        {
            m_pMwiCtrl->SetMwiUser(pRow->m_EpId.Get(), pRow->m_Username.Get(), false);
        }
    }
    m_pMwiCtrl.Reset();
    m_pCallManager.Reset();
}

// The list of rules decides which scalars exist, and the value type decides which map holds them.
// A type other than the two integer ones lands among the texts.
void CSipEpProvisionSupplier::AddScalars(bool bHasIsdn)
{
    for (const SSipEpRule& rstRule : GetSipEpScalarRules())
    {
        const uint16_t uScalar = rstRule.m_uObject;
        // Without ISDN lines this scalar is not added at all, so its entry is missing from the
        // map.
        if (uScalar == SipEpInteropCodecVsBearerCapabilitiesMappingPreferredCodecChoice && !bHasIsdn)
        {
            continue;
        }
        const auto addTo = [&](auto& rmapScalars) { Add(rmapScalars.try_emplace(uScalar, uScalar).first->second); };
        switch (GetMixObject(uScalar).GetValueType())
        {
        case eMIX_VT_INT32:
            addTo(m_objects.m_mapSigned);
            break;
        case eMIX_VT_UINT32:
            addTo(m_objects.m_mapUnsigned);
            break;
        default:
            addTo(m_objects.m_mapTexts);
        }
    }
}

void CSipEpProvisionSupplier::AddTables(const CVector<CMixKey>& rvecLines)
{
    Add(m_objects.m_gateways);
    Add(m_objects.m_userAgents, &rvecLines);
    Add(m_objects.m_authentication);
    // Fills the table up at once, so that later code finds the minimum of rows even when fewer
    // were stored.
    RestoreAuthenticationRows();
    Add(m_objects.m_registrationUsers);
    Add(m_objects.m_sipToCause);
    Add(m_objects.m_causeToSip);
    const CVector<CMixKey> vecRefusals{ToKey(406u), ToKey(488u), ToKey(606u)};
    Add(m_objects.m_t38NotAccepted, &vecRefusals);

    // The tables below get one row per gateway, so the gateway table has to be added before the
    // names are collected.
    CVector<CMixKey> vecGateways;
    for (const auto* pRow : Rows(m_objects.m_gateways))
    {
        vecGateways.Append(ToKey(pRow->m_Name.Get()));
    }
    Add(m_objects.m_mwi, &vecGateways);
    Add(m_objects.m_conferences, &vecGateways);
    Add(m_objects.m_eventHandling, &vecGateways);
    Add(m_objects.m_proxies, &vecGateways);
    Add(m_objects.m_registrations, &vecGateways);
    Add(m_objects.m_diversions, &vecGateways);
    Add(m_objects.m_transports, &vecGateways);
    Add(m_objects.m_keepAliveDestinations, &vecGateways);

    // The stack has one set of transports. A file may say otherwise: the first gateway that wants something wins.
    for (auto* pRow : Rows(m_objects.m_transports))
    {
        // One column off its default is enough to win, and the whole row is then copied. If the
        // first gateway has only defaults and the second has changed TLS alone, the second one's
        // eight values go to every gateway, and what a third had set is overwritten.
        if (!std::ranges::all_of(ms_auTRANSPORT_COLUMNS,
                                 [pRow](uint16_t uColumnar) { return pRow->GetColumnar(uColumnar)->IsDefaultValue(); }))
        {
            CopyTransportRow(*pRow);
            break;
        }
    }
}

void CSipEpProvisionSupplier::AddStatusTables()
{
    // The gateway and connection keys are collected once, here. The registration and MWI tables
    // take their rows from m_statusTables instead.
    CVector<CMixValue> vecGateways;
    for (const CString& rstrName : m_gatewayProvision->GetGatewayNames())
    {
        vecGateways.Append(ToValue(rstrName));
    }
    CVector<CMixValue> vecConnections;
    for (const unsigned uId : m_gatewayProvision->GetAllTlsPersistentConnections())
    {
        vecConnections.Append(ToValue(uId));
    }

    CSipEpStatusTables& rTables = m_statusTables.emplace(*GetConfigurable(), *m_gatewayProvision, *m_status);
    Add(m_registrationStatus, SipEpRegistrationStatus, &rTables, &rTables.m_registrationRows);
    Add(m_gatewayStatus, SipEpGatewayStatus, &rTables, vecGateways);
    Add(m_tlsConnectionStatus, SipEpTlsPersistentConnectionStatus, &rTables, vecConnections);
    Add(m_mwiStatus, SipEpMwiStatus, &rTables, &rTables.m_mwiRows);
}

// Changes

JxResult CSipEpProvisionSupplier::ValidateScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, CMixValue& rNew,
                                                 CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing)
{
    // Switching the validation off is allowed but answered with a message, and only when the value
    // changes, so that writing it again stays quiet.
    if (uScalar == SipEpInteropTlsCertificateValidation && !(rOld == rNew) &&
        rNew.GetInt32() == CMixOwnerScalar_SipEp_InteropTlsCertificateValidation::eNoValidation)
    {
        BuildReply(rReply, g_stNO_TLS_VALIDATION);
    }
    return ApplyRule(uScalar, rOld, rNew, rReply, bRegistering, bInitializing);
}

void CSipEpProvisionSupplier::ApplyScalar(SUnalignedUInt16 uScalar, const CMixValue&, const CMixValue&,
                                          CVornConfigRequestInfo&, bool, bool bInitializing)
{
    // The scalars are added before m_gatewayProvision is built, so during the start there is
    // nothing here to refresh yet.
    if (bInitializing)
    {
        return;
    }
    // The settings are read again before the owner is told, so that whoever reacts to the notice
    // finds the new ones.
    m_gatewayProvision->ReadSettings();
    if (const auto engineItem = FindSipEpRule(uScalar).m_engineItem)
    {
        m_rOwner.NotifySipEngineConfigurationChanged(*engineItem);
    }
}

JxResult CSipEpProvisionSupplier::ValidateColumnar(SUnalignedUInt16, const CMixKey& rKey, SUnalignedUInt16 uColumnar,
                                                   const CMixValue& rOld, CMixValue& rNew,
                                                   CVornConfigRequestInfo& rReply, bool bRegistering,
                                                   bool bInitializing)
{
    if (uColumnar == SipEpUserAgentPublish && rNew.GetBool())
    {
        return resFE_MIX_VALUE_OUT_OF_RANGE; // The unit publishes nothing.
    }
    const JxResult res = ApplyRule(uColumnar, rOld, rNew, rReply, bRegistering, bInitializing);
    if (std::ranges::count(ms_auACTIONS, uint16_t{uColumnar}) == 0)
    {
        return res;
    }
    // This has to be worked out before the value is reset. A request that only validates, or a
    // value read at the start, must not run the action.
    const bool bAct = rNew.GetInt32() != nNO_OP && !bInitializing && !rReply.m_bValidateOnly;
    // The command itself is not kept in the cell, so the same one can be given again later.
    rNew.SetInt32(nNO_OP);
    return bAct ? RunAction(uColumnar, rKey) : res;
}

// The key is a copy, for its row may go.
JxResult CSipEpProvisionSupplier::RunAction(uint16_t uColumnar, CMixKey key)
{
    // Told before the rows change, and also when the action then fails. An owner that read the
    // tables within this call would still see the old rows.
    m_rOwner.OnUsersChanged();
    switch (uColumnar)
    {
    case SipEpGatewayDelete:
        DeleteRow(m_objects.m_gateways, key);
        // The rows of these tables carry the gateway's name as their key, so the one key serves
        // for all of them.
        for (CMixOwnerTableBase* pTable : m_objects.GetGatewayTables())
        {
            // That one waits for a gateway of the same name, until the next start.
            if (pTable != &m_objects.m_diversions)
            {
                DeleteRow(*pTable, key);
            }
        }
        return resS_OK;
    case SipEpAuthenticationUp:
        return MixTableRowUp(key, pfnSWAP_CREDENTIALS, m_objects.m_authentication);
    case SipEpAuthenticationDown:
        return MixTableRowDown(key, pfnSWAP_CREDENTIALS, m_objects.m_authentication);
    case SipEpAuthenticationInsert:
        return MixTableRowInsert(key, pfnSWAP_CREDENTIALS, m_objects.m_authentication);
    case SipEpAuthenticationDelete:
    {
        const JxResult res = MixTableRowDelete(key, pfnSWAP_CREDENTIALS, m_objects.m_authentication);
        // A delete can leave the table one short of its minimum; the missing index comes back as a
        // new row.
        RestoreAuthenticationRows();
        return res;
    }
    case SipEpRegistrationUsersDelete:
        return MixTableRowDelete(key, pfnSWAP_USERS, m_objects.m_registrationUsers);
    case SipEpErrorMappingSipToCauseDelete:
        return DeleteRow(m_objects.m_sipToCause, key);
    default:
        return DeleteRow(m_objects.m_causeToSip, key);
    }
}

void CSipEpProvisionSupplier::ApplyColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16 uColumnar,
                                            const CMixValue& rOld, const CMixValue& rNew, CVornConfigRequestInfo&,
                                            bool bRegistering, bool bInitializing)
{
    // During the start InitializeObjects announces the user agents itself, once all the tables are
    // there.
    if (bInitializing || bRegistering)
    {
        return;
    }
    if (!(rOld == rNew))
    {
        m_rOwner.OnUsersChanged();
    }
    if (uColumnar == SipEpUserAgentUsername || uColumnar == SipEpUserAgentFriendlyName)
    {
        // The router and the message waiting control hold their own idea of these names, so both
        // are told again.
        SendInterfaceInfo(*m_objects.m_userAgents.GetRow(&rKey));
    }
    else if (uTable == SipEpTransportConfig)
    {
        // A change for one gateway goes to all of them, which keeps the single set of transports
        // that AddTables established.
        CopyTransportColumn(uColumnar, rNew);
    }
}

JxResult CSipEpProvisionSupplier::OnDeleteAllRowsRequest(CMixDeleteAllRowsRequest* pRequest,
                                                         CVornConfigRequestInfo& rReply)
{
    // The base class deletes first, as the restart depends on its result and the authentication
    // rows can only be refilled afterwards. The refill runs for any table and does nothing where
    // no row is missing.
    const JxResult res = CVornProvisionSupplier::OnDeleteAllRowsRequest(pRequest, rReply);
    rReply.m_bNeedRestart |= pRequest->m_uObject == SipEpGateway && JxSucceeded(res);
    m_rOwner.OnUsersChanged();
    RestoreAuthenticationRows();
    return res;
}

void CSipEpProvisionSupplier::RestoreAuthenticationRows()
{
    // Indexes count from 1 and include the last. With rows 1 to 17 present, 18, 19 and 20 are
    // added; rows that exist keep their credentials.
    for (unsigned uIndex = 1; uIndex <= uMIN_AUTHENTICATION_ROWS; ++uIndex)
    {
        if (FindRow(m_objects.m_authentication, uIndex) == nullptr)
        {
            InsertRow(m_objects.m_authentication, ToKey(uIndex));
        }
    }
}

void CSipEpProvisionSupplier::CopyTransportColumn(uint16_t uColumnar, const CMixValue& rValue)
{
    for (auto* pRow : Rows(m_objects.m_transports))
    {
        RestoreCell(*pRow, uColumnar, rValue);
    }
}

void CSipEpProvisionSupplier::CopyTransportRow(const CMixOwnerRowBase& rFrom)
{
    for (const uint16_t uColumnar : ms_auTRANSPORT_COLUMNS)
    {
        CMixValue value;
        // The value is taken out into a local first, because the copy writes to all rows, rFrom
        // among them.
        rFrom.GetValue(uColumnar, false, nullptr, &value);
        CopyTransportColumn(uColumnar, value);
    }
}

// The router finds the line by these names, and the waiting messages of its user find it too.
void CSipEpProvisionSupplier::SendInterfaceInfo(const CMixOwnerRow_SipEp_UserAgent& rUserAgent)
{
    const CString& rstrUser = rUserAgent.m_Username.Get();
    CString strE164;
    if (!ConvertToE164(rstrUser, true, &strE164))
    {
        // A user name that is no E.164 number is no error: the line is then announced with an
        // empty number, whatever the conversion left behind.
        strE164.EraseAll();
    }
    CCallInterfaceId id;
    if (JX_ASSERT(m_pCallManager && CApaSipProvisionUtility::LineNameToEpId(rUserAgent.m_EpId.Get(), id)))
    {
        // The router gets the user name up to the first semicolon: "200;x=1" becomes "200".
        // Without a semicolon, find gives npos and substr keeps the whole name.
        m_pCallManager->SetInterfaceInfo(id, strE164, CString(rstrUser.View().substr(0, rstrUser.View().find(';'))),
                                         rUserAgent.m_FriendlyName.Get());
    }
    if (m_pMwiCtrl)
    {
        // This one gets the name uncut, the same text with which UninitializeObjects takes it
        // back.
        m_pMwiCtrl->SetMwiUser(rUserAgent.m_EpId.Get(), rstrUser, true);
    }
}

} // namespace JxTech
