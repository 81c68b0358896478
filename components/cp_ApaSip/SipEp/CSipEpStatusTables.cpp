#include "SipEp/CSipEpStatusTables.h"

#include "Config/CVornCatalogManager.h"
#include "Config/CVornConfigurable.h"
#include "SipBase/SipText.h"
#include "SipEpProvision/CSipEpObjects.h"
#include "SipEpProvision/CSipGatewayProvision.h"

namespace JxTech
{

using namespace MixObject;
using namespace SipEpRows;

namespace
{

using CTlsState = CMixOwnerColumnar_SipEp_TlsPersistentConnectionStatus_State;
using CRegState = CMixOwnerColumnar_SipEp_RegistrationStatus_State; // A subscription's symbols have the same numbers.

// Each by the value of its enumeration.
constexpr uint16_t ms_auGATEWAY_STATE_TEXTS[] = {50020, 50010, 50030, 50000, 50040, 50050, 50055};
constexpr int32_t ms_anTLS_STATES[] = {CTlsState::eDown, CTlsState::eWaitingShutdown, CTlsState::eWaitingUp,
                                       CTlsState::eUp};
constexpr int32_t ms_anBINDING_STATES[] = {
    CRegState::eUnregistered,   CRegState::eUnregistered, CRegState::eUnregistered, CRegState::eUnregistering,
    CRegState::eRegistering,    CRegState::eRefreshing,   CRegState::eRegistered,   CRegState::eUnreachable,
    CRegState::eAuthFailed,     CRegState::eRejected,     CRegState::eConfigError,  CRegState::eUnregistered,
    CRegState::eInvalidResponse};
static_assert(std::size(ms_anBINDING_STATES) == IRegistrationObserver::eREGSTATUS_INVALID_RESPONSE + 1);

CMixValue ToSymbol(int32_t nSymbol)
{
    CMixValue value;
    value.SetInt32(nSymbol);
    return value;
}

} // namespace

CString GetUiText(const CVornConfigurable& rService, uint16_t uTextId)
{
    return CVornCatalogManager::Instance()->GetUiDisplayText(rService.GetComponentTextKey(), rService.GetTextKey(),
                                                             uTextId, rService.GetCatalogEntity());
}

JxResult CSipEpStatusTables::GetColumnarValue(SUnalignedUInt16 uTable, const CMixValue& rRow,
                                              SUnalignedUInt16 uColumnar, CMixValue& rValue)
{
    CCell cell;
    switch (uTable)
    {
    case SipEpGatewayStatus:
        cell = GetGatewayCell(CString(rRow.GetText()), uColumnar);
        break;
    case SipEpTlsPersistentConnectionStatus:
        cell = GetTlsConnectionCell(rRow.GetUInt32(), uColumnar);
        break;
    default:
        cell = GetBindingCell(uTable == SipEpMwiStatus ? m_mwiRows : m_registrationRows, rRow.GetUInt32(), uColumnar);
    }
    if (!cell)
    {
        return resFE_MIX_ROW_NOT_FOUND;
    }
    rValue = std::move(*cell);
    return resS_OK;
}

CSipEpStatusTables::CCell CSipEpStatusTables::GetGatewayCell(const CString& rstrGateway, uint16_t uColumnar) const
{
    const std::optional<CSipEpStatus::EGwOperationalState> state = m_rStatus.GetGwState(rstrGateway);
    if (!state)
    {
        return std::nullopt;
    }
    const SGatewayConfig stConfig = m_rProvision.GetGatewayConfig(rstrGateway);
    switch (uColumnar)
    {
    case SipEpGatewayStatusNetworkInterface:
        return ToValue(stConfig.m_strNetworkInterface);
    case SipEpGatewayStatusMediaNetworks:
    {
        std::vector<CString> vecstrNames;
        std::ranges::transform(m_rProvision.GetMediaNetworks(rstrGateway), std::back_inserter(vecstrNames),
                               &CSipGatewayProvision::SMediaNetwork::m_strName);
        return ToValue(JoinNames(vecstrNames));
    }
    case SipEpGatewayStatusPort:
        return ToValue(stConfig.m_uPort);
    case SipEpGatewayStatusSecurePort:
        return ToValue(stConfig.m_uSecurePort);
    case SipEpGatewayStatusDomain:
        return ToValue(stConfig.m_strDomain.IsEmpty() ? ConvertToDisplay(stConfig.m_homeDomainProxy)
                                                      : stConfig.m_strDomain);
    case SipEpGatewayStatusState:
        return ToValue(GetUiText(m_rService, ms_auGATEWAY_STATE_TEXTS[*state]));
    default:
        return ToValue(rstrGateway);
    }
}

CSipEpStatusTables::CCell CSipEpStatusTables::GetTlsConnectionCell(unsigned uId, uint16_t uColumnar) const
{
    const auto planned = m_rProvision.GetTlsPersistentConnection(uId);
    if (!planned)
    {
        return std::nullopt;
    }
    // One that was just added has reported nothing yet.
    const CSipEpStatus::STlsConnection* const pstReported = m_rStatus.FindTlsConnection(uId);
    const auto stStatus = pstReported != nullptr ? *pstReported : CSipEpStatus::STlsConnection();
    switch (uColumnar)
    {
    case SipEpTlsPersistentConnectionStatusGateway:
        return ToValue(m_rProvision.GetTlsPersistentConnectionGateway(uId));
    case SipEpTlsPersistentConnectionStatusLocalPort:
        return ToValue(planned->m_uLocalPort);
    case SipEpTlsPersistentConnectionStatusRemoteHost:
        return ToValue(ConvertToDisplay(planned->m_peer));
    case SipEpTlsPersistentConnectionStatusRemoteHostIpAddr:
        return ToValue(stStatus.m_remoteAddr.IsValidAddress() && stStatus.m_remoteAddr.GetPort() != 0
                           ? ConvertToDisplay(ToFqdn(stStatus.m_remoteAddr))
                           : CString());
    case SipEpTlsPersistentConnectionStatusState:
        return ToSymbol(ms_anTLS_STATES[static_cast<int>(stStatus.m_eState)]);
    default:
        return ToValue(uId);
    }
}

CSipEpStatusTables::CCell CSipEpStatusTables::GetBindingCell(const CBindingRows& rRows, unsigned uRow,
                                                             uint16_t uColumnar)
{
    const auto* const pEntry = rRows.Find(uRow);
    if (pEntry == nullptr)
    {
        return std::nullopt;
    }
    const auto& [rstrGateway, rstrId] = pEntry->first;
    switch (uColumnar)
    {
    case SipEpRegistrationStatusGateway:
    case SipEpMwiStatusGatewayName:
        return ToValue(rstrGateway);
    case SipEpRegistrationStatusEndpoint:
    case SipEpMwiStatusEndpoint:
        return ToValue(rstrId.View().starts_with(ISipGatewayProvision::ms_szUNIT_PREFIX) ? CString() : rstrId);
    case SipEpRegistrationStatusState:
    case SipEpMwiStatusSubscriptionState:
        return ToSymbol(ms_anBINDING_STATES[pEntry->second.m_eState]);
    case SipEpRegistrationStatusRegistrar:
    case SipEpMwiStatusMessagingHost:
        return ToValue(pEntry->second.m_strServer);
    case SipEpRegistrationStatusUsername:
    case SipEpMwiStatusUsername:
        return ToValue(pEntry->second.m_strUsername);
    default:
        return ToValue(uRow);
    }
}

const CSipEpStatus::CBindings::value_type* CSipEpStatusTables::CBindingRows::Find(unsigned uRow) const
{
    return Has(uRow) ? &*std::next(m_rmapBindings.begin(), uRow - 1) : nullptr;
}

JxResult CSipEpStatusTables::CBindingRows::GetRowExistence(const CMixKey& rKey, bool& rbExists)
{
    rbExists = Has(rKey[0]->GetUInt32());
    return resS_OK;
}

JxResult CSipEpStatusTables::CBindingRows::GetTableSize(unsigned& ruSize)
{
    ruSize = GetCount();
    return resS_OK;
}

JxResult CSipEpStatusTables::CBindingRows::MoveTo(unsigned uRow, CMixKey& rKey, bool& rbEnd) const
{
    rbEnd = !Has(uRow);
    if (!rbEnd)
    {
        rKey = ToKey(uRow);
    }
    return resS_OK;
}

JxResult CSipEpStatusTables::CBindingRows::Step(int nStep, CMixKey& rKey, bool& rbEnd) const
{
    const unsigned uRow = rKey[0]->GetUInt32();
    return Has(uRow) ? MoveTo(uRow + nStep, rKey, rbEnd) : resFE_MIX_ENTRY_NOT_FOUND;
}

} // namespace JxTech
