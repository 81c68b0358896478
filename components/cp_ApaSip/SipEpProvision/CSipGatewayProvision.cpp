#include "SipEpProvision/CSipGatewayProvision.h"

#include "ApaSip/CHardwareInfo.h"
#include "Cap/Text.h"
#include "Config/Stubs/CVornMixTableStub.h"
#include "Config/Validators.h"
#include "Interfaces/IEpServProvision.h"
#include "Interfaces/ITelIfService.h"
#include "NetLink/CNetLinkManager.h"
#include "Services/IHocCtrl.h"
#include "SipBase/SipText.h"
#include "SipEpProvision/CSipEpObjects.h"
#include "SipEpProvision/EffectiveSettings.h"

#include <algorithm>
#include <atomic>
#include <set>

namespace JxTech
{

using namespace MixObject;
using namespace SipEpRows;

namespace
{

using SAuthEntityId = ISipGatewayProvision::SAuthEntityId;

constexpr char szALL_GATEWAYS[] = "all";
constexpr char szFIRST_GATEWAY[] = "default"; // The one that each unit is shipped with.

std::atomic<unsigned> g_uNextTlsConnectionId{0};

// Without a key, which takes memory: a call asks for these again and again.
const CMixOwnerRow_SipEp_TransportConfig* FindTransports(const CSipEpObjects& rObjects, const CString& rstrGateway)
{
    for (const auto* pRow : Rows(rObjects.m_transports))
    {
        if (pRow->m_GatewayName.Get() == rstrGateway)
        {
            return pRow;
        }
    }
    return nullptr;
}

CString GetLineName(unsigned uLineId)
{
    CString strName;
    CHardwareInfo::Instance()->GetLineNameFromLineId(uLineId, strName);
    return strName;
}

// The any address while it has none.
CSocketAddr GetNetworkAddress(const CString& rstrNetwork)
{
    const CNetLinkManager& rNetLink = *CNetLinkManager::Instance();
    CSocketAddr address;
    if (!rNetLink.GetNetworkIpAddr(rstrNetwork, address))
    {
        return {};
    }
    const std::span<const uint8_t> bytes = address.GetBytes();
    const bool bLinkLocal =
        address.GetAddressFamily() == CSocketAddr::eINET6 && bytes[0] == 0xFE && (bytes[1] & 0xC0) == 0x80;
    if (unsigned uIfIndex = 0; bLinkLocal && rNetLink.GetNetworkIfIndex(rstrNetwork, uIfIndex))
    {
        address.SetScopeId(uIfIndex);
    }
    return address;
}

CString AskHoc(void (IHocCtrl::*pfnAsk)(CString&))
{
    CString strName;
    if (const auto pHoc = QueryCtrl<IHocCtrl>("Hoc"))
    {
        (*pHoc.*pfnAsk)(strName);
    }
    return strName;
}

// "10@example.org" serves every user that begins with "10".
bool ServesUser(std::string_view credentialsUser, std::string_view user)
{
    const size_t uAt = credentialsUser.find('@');
    return credentialsUser == user ||
           (uAt != credentialsUser.npos && uAt != 0 && user.starts_with(credentialsUser.substr(0, uAt)));
}

CString WithoutPlus(std::string_view text)
{
    CString strRest;
    for (const char c : text | std::views::filter([](char cAny) { return cAny != '+'; }))
    {
        strRest += c;
    }
    return strRest;
}

// Under which user name a row of credentials serves the request; none when it does not.
std::optional<CString> MatchCredentials(const CMixOwnerRow_SipEp_Authentication& rRow, const CString& rstrGateway,
                                        const CString& rstrEndpoint, const CString& rstrUserName, bool bIgnorePlus)
{
    using CApplyTo = CMixOwnerColumnar_SipEp_Authentication_ApplyTo;

    const CString& rstrUser = rRow.m_Username.Get();
    if (rstrUser.IsEmpty())
    {
        return std::nullopt; // The operator has not filled it in.
    }
    const auto userIf = [&](bool bServes) { return bServes ? std::optional(rstrUser) : std::nullopt; };
    switch (rRow.m_ApplyTo.Get())
    {
    case CApplyTo::eEndpoint:
        return userIf(rRow.m_EpId.Get() == rstrEndpoint);
    case CApplyTo::eGateway:
        return userIf(rRow.m_GatewayName.Get() == rstrGateway ||
                      IsEqualNoCase(rRow.m_GatewayName.Get(), szALL_GATEWAYS));
    case CApplyTo::eUsername:
        if (bIgnorePlus && !ServesUser(rstrUser, rstrUserName) &&
            ServesUser(WithoutPlus(rstrUser), WithoutPlus(rstrUserName)))
        {
            return WithoutPlus(rstrUser);
        }
        return userIf(ServesUser(rstrUser, rstrUserName));
    default:
        return rstrUser;
    }
}

} // namespace

CSipGatewayProvision::CSipGatewayProvision(const CSipEpObjects& rObjects, CVornMixTableStub& rTlsConnectionRows)
    : m_rObjects(rObjects), m_rTlsConnectionRows(rTlsConnectionRows),
      m_uTlsRetryIntervalMs(rObjects.GetNumber(SipEpTransportTlsPersistentRetryInterval) * 1000)
{
    CMutexLock lock(m_rObjects.m_rMutex);
    ReadSettings();
    for (const auto* pRow : Rows(m_rObjects.m_gateways))
    {
        m_mapGateways[pRow->m_Name.Get()] = ReadGatewayConfig(m_rObjects, pRow->m_Name.Get());
    }
    ShareOutPorts();

    auto uLocalPort = static_cast<uint16_t>(m_rObjects.GetNumber(SipEpTransportTlsPersistentBasePort));
    for (const auto& [rstrName, rstConfig] : m_mapGateways)
    {
        for (STlsPersistentConnectionInfo& rstInfo : PlanTlsConnections(rstConfig))
        {
            AddTlsConnection(rstrName, rstInfo, uLocalPort);
        }
        ++uLocalPort;
    }
}

// Who adds a gateway without a port of its own must not lose the one that he has, whichever starts first.
void CSipGatewayProvision::ShareOutPorts()
{
    std::set<std::pair<CString, uint16_t>> setTaken;
    for (const bool bFirst : {true, false})
    {
        for (auto& [rstrName, rst] : m_mapGateways)
        {
            if ((rstrName == szFIRST_GATEWAY) == bFirst)
            {
                rst.m_bPortTaken = !setTaken.emplace(rst.m_strNetworkInterface, rst.GetListeningPort()).second;
            }
        }
    }
}

// Settings

void CSipGatewayProvision::ReadSettings()
{
    CMutexLock lock(m_rObjects.m_rMutex);
    m_stSettings = ReadSipSettings(m_rObjects, m_bUnitUsable);
}

void CSipGatewayProvision::UpdateUnitUsageState(bool bUsable)
{
    CMutexLock lock(m_rObjects.m_rMutex);
    m_bUnitUsable = bUsable;
    ReadSettings();
}

SSipSettings CSipGatewayProvision::GetSettings() const
{
    CMutexLock lock(m_rObjects.m_rMutex);
    return m_stSettings;
}

std::optional<unsigned> CSipGatewayProvision::GetErrorMappingSipToCause(unsigned uSipCode) const
{
    CMutexLock lock(m_rObjects.m_rMutex);
    const auto* const pRow = FindRow(m_rObjects.m_sipToCause, uSipCode);
    return pRow != nullptr ? std::optional(pRow->m_Cause.Get()) : std::nullopt;
}

std::optional<unsigned> CSipGatewayProvision::GetErrorMappingCauseToSip(unsigned uCause) const
{
    CMutexLock lock(m_rObjects.m_rMutex);
    const auto* const pRow = FindRow(m_rObjects.m_causeToSip, uCause);
    return pRow != nullptr ? std::optional(pRow->m_SipCode.Get()) : std::nullopt;
}

std::optional<EBehaviorOnT38InviteNotAccepted> CSipGatewayProvision::GetBehaviorOnT38InviteNotAccepted(
    unsigned uSipCode) const
{
    CMutexLock lock(m_rObjects.m_rMutex);
    const auto* const pRow = FindRow(m_rObjects.m_t38NotAccepted, uSipCode);
    return pRow != nullptr
               ? std::optional(CSipEpObjects::ToEnum<EBehaviorOnT38InviteNotAccepted>(pRow->m_Behavior.Get()))
               : std::nullopt;
}

// Gateways

std::vector<CString> CSipGatewayProvision::GetGatewayNames() const
{
    const auto names = m_mapGateways | std::views::keys;
    return {names.begin(), names.end()};
}

unsigned CSipGatewayProvision::GetTransports() const
{
    unsigned uTransports = 0;
    for (const SGatewayConfig& rst : m_mapGateways | std::views::values)
    {
        uTransports |= rst.m_uTransports;
    }
    return (uTransports & eTLS) != 0 ? eTLS : uTransports;
}

const SGatewayConfig& CSipGatewayProvision::Find(const CString& rstrGateway) const
{
    static const SGatewayConfig ms_stNEUTRAL;
    const auto it = m_mapGateways.find(rstrGateway);
    return JX_ASSERT(it != m_mapGateways.end()) ? it->second : ms_stNEUTRAL;
}

SGatewayConfig CSipGatewayProvision::GetGatewayConfig(const CString& rstrGateway) const
{
    return Find(rstrGateway);
}

// A gateway that the operator has deleted runs on without its row, until the restart.
bool CSipGatewayProvision::IsContactTransportEnable(const CString& rstrGateway) const
{
    CMutexLock lock(m_rObjects.m_rMutex);
    const auto* const pRow = FindTransports(m_rObjects, rstrGateway);
    return pRow != nullptr && pRow->m_ContactEnable.Get() != 0;
}

bool CSipGatewayProvision::IsRegistrationTransportEnable(const CString& rstrGateway) const
{
    CMutexLock lock(m_rObjects.m_rMutex);
    const auto* const pRow = FindTransports(m_rObjects, rstrGateway);
    return pRow != nullptr && pRow->m_RegistrationEnable.Get() != 0;
}

// Addresses

CSocketAddr CSipGatewayProvision::GetLocalAddress(const CString& rstrGateway, bool bSecure) const
{
    const SGatewayConfig& rstConfig = Find(rstrGateway);
    CSocketAddr address = GetNetworkAddress(rstConfig.m_strNetworkInterface);
    address.SetPort(bSecure ? rstConfig.m_uSecurePort : rstConfig.m_uPort);
    return address;
}

bool CSipGatewayProvision::IsTlsListeningPort(uint16_t uPort) const
{
    return std::ranges::any_of(m_mapGateways | std::views::values, [=](const SGatewayConfig& rst) {
        return (rst.m_uTransports & eTLS) != 0 && rst.GetListeningPort() == uPort;
    });
}

std::vector<CSipGatewayProvision::SMediaNetwork> CSipGatewayProvision::GetMediaNetworks(
    const CString& rstrGateway) const
{
    CString strNames;
    {
        CMutexLock lock(m_rObjects.m_rMutex);
        const auto* const pRow = FindRow(m_rObjects.m_gateways, rstrGateway);
        strNames.Assign(pRow != nullptr ? Trim(pRow->m_MediaNetworks.Get()) : "");
    }
    CVector<CString> vecstrNames;
    ExtractVectorFromString(strNames.IsEmpty() ? Find(rstrGateway).m_strNetworkInterface : strNames, ',', vecstrNames);

    std::vector<SMediaNetwork> vecstNetworks;
    for (const CString& rstrName : vecstrNames)
    {
        const CSocketAddr address = GetNetworkAddress(rstrName);
        const auto isOfFamily = [&](const SMediaNetwork& rst) {
            return rst.m_address.GetAddressFamily() == address.GetAddressFamily();
        };
        if (address.IsValidAddress() && std::ranges::none_of(vecstNetworks, isOfFamily))
        {
            vecstNetworks.push_back({rstrName, address});
        }
    }
    return vecstNetworks;
}

std::vector<CSocketAddr> CSipGatewayProvision::GetMediaAddresses(const CString& rstrGateway) const
{
    std::vector<CSocketAddr> vecAddresses;
    std::ranges::transform(GetMediaNetworks(rstrGateway), std::back_inserter(vecAddresses), &SMediaNetwork::m_address);
    return vecAddresses;
}

CString CSipGatewayProvision::GetDomainName() const
{
    return AskHoc(&IHocCtrl::GetDomainNameS);
}

CString CSipGatewayProvision::GetHostName() const
{
    return AskHoc(&IHocCtrl::GetHostNameS);
}

// Users

bool CSipGatewayProvision::IsOnGateway(const CString& rstrWanted, const CString& rstrGateway) const
{
    return rstrWanted == rstrGateway || (rstrWanted == szALL_GATEWAYS && !Find(rstrGateway).IsInternal());
}

std::vector<CString> CSipGatewayProvision::GetRegistrationUsers(const CString& rstrGateway) const
{
    CMutexLock lock(m_rObjects.m_rMutex);
    std::vector<CString> vecstrIds;
    for (const auto* pRow : Rows(m_rObjects.m_userAgents))
    {
        if (pRow->m_Register.Get() != 0 && IsOnGateway(pRow->m_GatewayName.Get(), rstrGateway))
        {
            vecstrIds.push_back(pRow->m_EpId.Get());
        }
    }
    std::ranges::copy(GetUnitRegistrations(rstrGateway), std::back_inserter(vecstrIds));
    return vecstrIds;
}

std::vector<CString> CSipGatewayProvision::GetUnitRegistrations(const CString& rstrGateway) const
{
    CMutexLock lock(m_rObjects.m_rMutex);
    std::vector<CString> vecstrIds;
    for (const auto* pRow : Rows(m_rObjects.m_registrationUsers))
    {
        const CString strId = CString(ms_szUNIT_PREFIX) + pRow->m_Username.Get();
        if (IsOnGateway(pRow->m_GatewayName.Get(), rstrGateway) && std::ranges::count(vecstrIds, strId) == 0)
        {
            vecstrIds.push_back(strId);
        }
    }
    return vecstrIds;
}

std::vector<CString> CSipGatewayProvision::GetMwiSubscriptionUsers(const CString& rstrGateway) const
{
    CMutexLock lock(m_rObjects.m_rMutex);
    std::vector<CString> vecstrEndpoints;
    for (const auto* pRow : Rows(m_rObjects.m_userAgents))
    {
        if (pRow->m_MwiSubscribe.Get() != 0 && IsOnGateway(pRow->m_GatewayName.Get(), rstrGateway))
        {
            vecstrEndpoints.push_back(pRow->m_EpId.Get());
        }
    }
    return vecstrEndpoints;
}

unsigned CSipGatewayProvision::GetNbSupportedRegistrations() const
{
    return m_rObjects.GetNumber(SipEpHiddenMaxNbRegistration);
}

bool CSipGatewayProvision::IsEndpointRegistrationEnable(const CString& rstrGateway, const CString& rstrEndpoint) const
{
    CMutexLock lock(m_rObjects.m_rMutex);
    const auto* const pRow = FindRow(m_rObjects.m_userAgents, rstrEndpoint);
    return !Find(rstrGateway).m_bUnregisteredBehavior && (!JX_ASSERT(pRow != nullptr) || pRow->m_Register.Get() != 0);
}

ISipGatewayProvision::SRegistrationUser CSipGatewayProvision::GetRegistrationUser(const CString& rstrId) const
{
    if (rstrId.View().starts_with(ms_szUNIT_PREFIX))
    {
        return {CString(rstrId.View().substr(ms_szUNIT_PREFIX.size())), {}};
    }
    CMutexLock lock(m_rObjects.m_rMutex);
    const auto* const pRow = FindRow(m_rObjects.m_userAgents, rstrId);
    return pRow != nullptr ? SRegistrationUser{pRow->m_Username.Get(), pRow->m_FriendlyName.Get()}
                           : SRegistrationUser();
}

CString CSipGatewayProvision::GetUserAgentDomain(unsigned uLineId) const
{
    const CString strLine = GetLineName(uLineId);
    CMutexLock lock(m_rObjects.m_rMutex);
    const auto* const pRow = FindRow(m_rObjects.m_userAgents, strLine);
    return pRow != nullptr ? pRow->m_ContactDomain.Get() : CString();
}

std::optional<ISipGatewayProvision::SCredentials> CSipGatewayProvision::AuthGetNextUserPass(
    const CString& rstrGateway, const SAuthEntityId& rstEntity, const CString& rstrRealm, const CString& rstrUserName,
    unsigned& ruCursor) const
{
    const CString strEndpoint = rstEntity.m_uLineId != 0 ? GetLineName(rstEntity.m_uLineId) : rstEntity.m_strEndpoint;
    CMutexLock lock(m_rObjects.m_rMutex);
    const bool bIgnorePlus = m_rObjects.IsOn(SipEpInteropIgnorePlusInUsername);
    const auto hasOwnRow = [&](const CString& rstrUser) {
        return std::ranges::any_of(Rows(m_rObjects.m_authentication), [&](const auto* pRow) {
            return pRow->m_ApplyTo.Get() == CMixOwnerColumnar_SipEp_Authentication_ApplyTo::eUsername &&
                   MatchCredentials(*pRow, rstrGateway, strEndpoint, rstrUser, bIgnorePlus);
        });
    };
    // A caller may hide his name, or be somebody from outside: then the name of his line serves.
    const auto* const pLine = FindRow(m_rObjects.m_userAgents, strEndpoint);
    const CString strUserName =
        pLine == nullptr || hasOwnRow(rstrUserName) ? rstrUserName : CString(pLine->m_Username.Get());
    while (const auto* const pRow = FindRow(m_rObjects.m_authentication, ++ruCursor))
    {
        if (pRow->m_ValidateRealm.Get() != 0 && pRow->m_Realm.Get() != rstrRealm)
        {
            continue;
        }
        if (const std::optional<CString> user =
                MatchCredentials(*pRow, rstrGateway, strEndpoint, strUserName, bIgnorePlus))
        {
            return SCredentials{*user, pRow->m_Password.Get()};
        }
    }
    return std::nullopt;
}

// What other services know of a line

void CSipGatewayProvision::SetEpServProvision(IEpServProvision* pProvision)
{
    CMutexLock lock(m_mutexNeighbours);
    m_pEpServProvision = pProvision;
}

void CSipGatewayProvision::SetTelIfProvision(ITelIfProvision* pProvision)
{
    CMutexLock lock(m_mutexNeighbours);
    m_pTelIfProvision = pProvision;
}

bool CSipGatewayProvision::IsHookFlashRelayedViaRtp(unsigned uLineId) const
{
    CMutexLock lock(m_mutexNeighbours);
    return m_pEpServProvision != nullptr && m_pEpServProvision->IsHookFlashRelayedViaRtp(uLineId);
}

bool CSipGatewayProvision::IsHookFlashRelayedViaProtocol(unsigned uLineId) const
{
    CMutexLock lock(m_mutexNeighbours);
    return m_pEpServProvision != nullptr && m_pEpServProvision->IsHookFlashTransmitted(uLineId);
}

unsigned CSipGatewayProvision::GetMachineDetectionConfiguration(unsigned uLineId, unsigned uWanted) const
{
    CMutexLock lock(m_mutexNeighbours);
    unsigned uEnabled = 0;
    for (const auto eKind : {ITelIfProvision::eDETECT_CNG, ITelIfProvision::eDETECT_CED, ITelIfProvision::eDETECT_V21})
    {
        const unsigned uBit = 1u << eKind;
        if ((uWanted & uBit) != 0 && m_pTelIfProvision != nullptr &&
            m_pTelIfProvision->IsMachineDetectionEnabled(uLineId, eKind))
        {
            uEnabled |= uBit;
        }
    }
    return uEnabled;
}

// TLS connections

void CSipGatewayProvision::AddTlsConnection(const CString& rstrGateway, STlsPersistentConnectionInfo& rstInfo,
                                            uint16_t uLocalPort)
{
    rstInfo.m_uId = g_uNextTlsConnectionId++;
    rstInfo.m_uLocalPort = uLocalPort;
    m_mapTlsConnections[rstInfo.m_uId] = {rstrGateway, rstInfo};
}

bool CSipGatewayProvision::AddTlsPersistentConnection(const CString& rstrGateway, STlsPersistentConnectionInfo& rstInfo)
{
    CMutexLock lock(m_rObjects.m_rMutex);
    const std::vector<STlsPersistentConnectionInfo> vecstKnown = GetTlsPersistentConnections(rstrGateway);
    if (vecstKnown.empty())
    {
        return false;
    }
    AddTlsConnection(rstrGateway, rstInfo, vecstKnown[0].m_uLocalPort);
    m_rTlsConnectionRows.AddRow(ToValue(rstInfo.m_uId));
    return true;
}

bool CSipGatewayProvision::RemoveTlsPersistentConnection(const CString& rstrGateway, unsigned uId)
{
    CMutexLock lock(m_rObjects.m_rMutex);
    const auto it = m_mapTlsConnections.find(uId);
    if (it == m_mapTlsConnections.end() || it->second.m_strGateway != rstrGateway)
    {
        return false;
    }
    m_rTlsConnectionRows.DeleteRow(ToValue(uId));
    m_mapTlsConnections.erase(it);
    return true;
}

std::vector<ISipGatewayProvision::STlsPersistentConnectionInfo> CSipGatewayProvision::GetTlsPersistentConnections(
    const CString& rstrGateway) const
{
    CMutexLock lock(m_rObjects.m_rMutex);
    std::vector<STlsPersistentConnectionInfo> vecstInfos;
    for (const STlsConnection& rst : m_mapTlsConnections | std::views::values)
    {
        if (rst.m_strGateway == rstrGateway)
        {
            vecstInfos.push_back(rst.m_stInfo);
        }
    }
    return vecstInfos;
}

std::optional<ISipGatewayProvision::STlsPersistentConnectionInfo> CSipGatewayProvision::GetTlsPersistentConnection(
    unsigned uId) const
{
    CMutexLock lock(m_rObjects.m_rMutex);
    const auto it = m_mapTlsConnections.find(uId);
    return it != m_mapTlsConnections.end() ? std::optional(it->second.m_stInfo) : std::nullopt;
}

CString CSipGatewayProvision::GetTlsPersistentConnectionGateway(unsigned uId) const
{
    CMutexLock lock(m_rObjects.m_rMutex);
    const auto it = m_mapTlsConnections.find(uId);
    return it != m_mapTlsConnections.end() ? it->second.m_strGateway : CString();
}

std::vector<unsigned> CSipGatewayProvision::GetAllTlsPersistentConnections() const
{
    CMutexLock lock(m_rObjects.m_rMutex);
    const auto ids = m_mapTlsConnections | std::views::keys;
    return {ids.begin(), ids.end()};
}

} // namespace JxTech
