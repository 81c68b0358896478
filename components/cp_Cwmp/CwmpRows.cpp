#include "cp_Cwmp/CwmpRows.h"

#include "Cap/ByteCursor.h"
#include "Config/Validators.h"
#include "Kernel/CTimer.h"
#include "Services/IAaaCtrl.h"
#include "cp_Cwmp/CCwmpService.h"
#include "cp_Cwmp/CwmpText.h"

#include <algorithm>

namespace JxTech
{

namespace
{

using enum ICwmpClientCtrl::EParameterType;
using enum SCwmpRow::EFlag;
using SValue = ICwmpClientCtrl::SParameterValue;
using SParameter = SCwmpParameter;
using CSettings = CCwmpProvisionSupplier;

constexpr SVornMsgInfo ms_stNO_REQUEST_PASSWORD{"CannotGetRequestPassword", 80, eSEV_ERROR};

constexpr auto Scalar = &CCwmpVornInterface::Scalar;
constexpr auto Cell = &CCwmpVornInterface::Cell;

SValue ToValue(const CString& rstrText)
{
    return {eTYPE_STRING, rstrText};
}

SValue ToValue(uint32_t uNumber)
{
    return {eTYPE_UNSIGNED_INT, {}, uNumber};
}

SValue ToValue(std::same_as<bool> auto bOn)
{
    return {eTYPE_BOOLEAN, {}, bOn};
}

CString GetText(const SParameter& r, const CVornConfigObjectId& rObject)
{
    return r.m_rService.GetConfig().GetText(rObject);
}

SValue ReadNumber(const SParameter& r, const CVornConfigObjectId& rObject)
{
    return ToValue(r.m_rService.GetConfig().GetNumber(rObject));
}

bool Set(const SParameter& r, const CVornConfigObjectId& rObject, const auto& rValue)
{
    return r.m_rService.GetConfig().Set(rObject, rValue);
}

// What the row's argument tells

SValue Constant(const SParameter& r)
{
    return ToValue(r.m_rRow.m_pszArgument);
}

template <auto VALUE>
SValue Constant(const SParameter&)
{
    return ToValue(VALUE);
}

SValue UnitInfo(const SParameter& r)
{
    return ToValue(GetText(r, Scalar("Dcm", r.m_rRow.m_pszArgument)));
}

SValue Host(const SParameter& r)
{
    return ToValue(GetText(r, Scalar("Hoc", r.m_rRow.m_pszArgument)));
}

bool SetHost(const SParameter& r, const SValue& rValue)
{
    return Set(r, Scalar("Hoc", r.m_rRow.m_pszArgument), rValue.m_strValue);
}

// What the service keeps itself: Get<&CSettings::GetUsername>

template <class OWNER>
OWNER& GetOwner(const SParameter& r)
{
    if constexpr (std::is_same_v<OWNER, CSettings>)
    {
        return r.m_rService.GetProvision();
    }
    else
    {
        return r.m_rService.GetDatabase();
    }
}

template <class OWNER, typename T>
SValue Fetch(const SParameter& r, T (OWNER::*pfnGet)() const)
{
    return ToValue((GetOwner<OWNER>(r).*pfnGet)());
}

template <class OWNER, typename TResult, typename T>
TResult Store(const SParameter& r, TResult (OWNER::*pfnSet)(T), const SValue& rValue)
{
    if constexpr (std::is_integral_v<T>)
    {
        return (GetOwner<OWNER>(r).*pfnSet)(rValue.m_uValue);
    }
    else
    {
        return (GetOwner<OWNER>(r).*pfnSet)(rValue.m_strValue);
    }
}

template <auto GET>
SValue Get(const SParameter& r)
{
    return Fetch(r, GET);
}

template <auto SET>
bool Put(const SParameter& r, const SValue& rValue)
{
    return Store(r, SET, rValue);
}

// The database refuses nothing.
template <auto SET>
bool Keep(const SParameter& r, const SValue& rValue)
{
    Store(r, SET, rValue);
    return true;
}

// The unit and its time

CString GetProduct(const SParameter& r)
{
    return GetText(r, Scalar("Dcm", "UnitInfoProductName"));
}

CString GetFirmware(const SParameter& r, const char* pszColumn)
{
    return GetText(r, Cell("Fpu", "MfpInstalledInfo", pszColumn, "Index", "0"));
}

SValue Description(const SParameter& r)
{
    return ToValue(GetProduct(r) + " v" + GetFirmware(r, "MfpVersion") + ' ' + GetFirmware(r, "MfpProfileName"));
}

SValue HardwareVersion(const SParameter& r)
{
    return ToValue(GetProduct(r) + ' ' + GetText(r, Scalar("Dcm", "UnitInfoHardwareRevision")));
}

SValue SoftwareVersion(const SParameter& r)
{
    return ToValue(GetFirmware(r, "MfpVersion"));
}

SValue UpTime(const SParameter&)
{
    return ToValue(static_cast<uint32_t>(CTimer::GetSystemUpTimeMs() / 1000));
}

CFqdn GetServer(const SParameter& r, const CVornConfigObjectId& rObject, bool bWithoutBrackets)
{
    CFqdn server;
    ExtractIpHostNamePort(GetText(r, rObject), server, bWithoutBrackets);
    return server;
}

SValue NtpServer(const SParameter& r)
{
    return ToValue(GetServer(r, Scalar("Hoc", "SntpServerHostInfo"), false).GetHost());
}

bool SetNtpServer(const SParameter& r, const SValue& rValue)
{
    const CVornConfigObjectId source = Scalar("Hoc", "SntpConfigSource");
    return rValue.m_strValue.IsEmpty()
               ? Set(r, source, "Automatic")
               : Set(r, Scalar("Hoc", "StaticSntpServerHost"), rValue.m_strValue) && Set(r, source, "Static");
}

SValue LocalTime(const SParameter& r)
{
    return {eTYPE_DATE_TIME, CwmpText::ConvertSystemTime(GetText(r, Scalar("Hoc", "SystemTime")))};
}

// The network

CVornConfigObjectId NetworkStatus(const char* pszColumn, const CString& rstrNetwork)
{
    return Cell("Bni", "NetworkInterfacesStatus", pszColumn, "InterfaceName", rstrNetwork);
}

CVornConfigObjectId LanStatus(const SParameter& r, const char* pszColumn)
{
    return NetworkStatus(pszColumn, r.m_rService.GetLanNetworkInterface());
}

CString GetAddressPart(const CString& rstrWithPrefix)
{
    CSocketAddr address;
    uint8_t uPrefix = 0;
    return ExtractIpAddrMask(rstrWithPrefix, address, uPrefix) ? address.GetAddress(false) : CString();
}

SValue AddressingType(const SParameter& r)
{
    const CString strType = GetText(
        r, Cell("Bni", "NetworkInterfaces", "ConnectionType", "InterfaceName", r.m_rService.GetLanNetworkInterface()));
    return ToValue(strType == "IpDhcp" ? "DHCP" : strType == "IpStatic" ? "Static" : "");
}

SValue LanAddress(const SParameter& r)
{
    return ToValue(GetAddressPart(GetText(r, LanStatus(r, "IpAddr"))));
}

SValue SubnetMask(const SParameter& r)
{
    constexpr unsigned uBITS = 32;
    CSocketAddr address;
    uint8_t uPrefix = 0;
    if (!ExtractIpAddrMask(GetText(r, LanStatus(r, "IpAddr")), address, uPrefix))
    {
        return {};
    }
    const uint32_t uMask = uPrefix == 0 || uPrefix > uBITS ? UINT32_MAX : UINT32_MAX << (uBITS - uPrefix);
    return ToValue(CSocketAddr(ToBigEndian(uMask).data(), sizeof uMask, CSocketAddr::eINET).GetAddress(false));
}

SValue DnsServers(const SParameter& r)
{
    return ToValue(r.m_rService.GetConfig().GetAllRows(Scalar("Hoc", "DnsServersInfo"), "IpAddress", ", "));
}

SValue ConnectionUpTime(const SParameter& r)
{
    return ReadNumber(r, LanStatus(r, "ConnectionUptime"));
}

SValue Counter(const SParameter& r)
{
    const CString strLink = GetText(r, LanStatus(r, "LinkName"));
    return ReadNumber(r, Cell("Bni", "InterfaceStatistics", r.m_rRow.m_pszArgument, "LinkName", strLink));
}

// The management server

SValue AcsUrl(const SParameter& r)
{
    return ToValue(r.m_rService.GetAcsUrlInUse());
}

bool SetAcsUrl(const SParameter& r, const SValue& rValue)
{
    if (!r.m_rService.GetProvision().SetAcsStaticUrl(rValue.m_strValue))
    {
        return false;
    }
    r.m_rService.ResetDhcpFallBack();
    r.m_rService.UpdateCwmpClient(false);
    return true;
}

SValue InformTime(const SParameter& r)
{
    return {eTYPE_DATE_TIME, r.m_rService.GetProvision().GetPeriodicInformTime()};
}

SValue RequestUrl(const SParameter& r)
{
    return ToValue(r.m_rService.GetConnectionRequestUrl());
}

SValue RequestUser(const SParameter& r)
{
    const bool bAnybody = r.m_rService.GetProvision().IsUnauthenticatedUdpConnectionRequestAllowed();
    return ToValue(bAnybody ? CString() : CCwmpVornInterface::GetBatchUser());
}

// The old batch user goes last: it takes his rights to name the new one, and a failure must leave one of them.
bool SetRequestUser(const SParameter& r, const SValue& rValue)
{
    const auto spAaa = QueryCtrl<IAaaCtrl>("Aaa");
    if (!JX_ASSERT(spAaa != nullptr))
    {
        return false;
    }
    const CString strOld = CCwmpVornInterface::GetBatchUser();
    const CString& rstrNew = rValue.m_strValue;
    if (rstrNew == strOld)
    {
        return true;
    }
    CString strPassword;
    if (spAaa->IsUserExistingS(rstrNew) || JxFailed(spAaa->GetBatchUserPasswordS(strPassword)) ||
        JxFailed(spAaa->SetUserPasswordS(rstrNew, strPassword)))
    {
        return false;
    }
    const bool bNamed = Set(r, Scalar("Aaa", "BatchUser"), rstrNew);
    spAaa->DeleteUserS(bNamed ? strOld : rstrNew);
    return bNamed;
}

SValue RequestPassword(const SParameter& r)
{
    CString strPassword;
    if (const auto spAaa = QueryCtrl<IAaaCtrl>("Aaa");
        JX_ASSERT(spAaa != nullptr) && JxFailed(spAaa->GetBatchUserPasswordS(strPassword)))
    {
        r.m_rService.Notify(ms_stNO_REQUEST_PASSWORD);
    }
    return ToValue(strPassword);
}

bool SetRequestPassword(const SParameter&, const SValue& rValue)
{
    const auto spAaa = QueryCtrl<IAaaCtrl>("Aaa");
    return JX_ASSERT(spAaa != nullptr) && JxSucceeded(spAaa->SetBatchUserPasswordS(rValue.m_strValue));
}

SValue NatDetected(const SParameter& r)
{
    return ToValue(r.m_rService.GetProvision().IsTr111StunEnabled() && r.m_rService.IsNatDetected());
}

bool SetNatDetected(const SParameter& r, const SValue& rValue)
{
    r.m_rService.SetNatDetected(rValue.m_uValue != 0);
    return true;
}

// Voice: the whole unit

CVornConfigObjectId FirstDigitMap()
{
    return Cell("EpServ", "CallDtmfMapAllowed", "DtmfMap", "Index", "1");
}

CVornConfigObjectId Gateway(const char* pszColumn)
{
    return Cell("SipEp", "Gateway", pszColumn, "Name", "default");
}

// In the order of preference.
constexpr std::pair<const char*, const char*> aTRANSPORTS[] = {
    {"TLS", "TlsEnable"}, {"UDP", "UdpEnable"}, {"TCP", "TcpEnable"}};

CVornConfigObjectId TransportConfig(const char* pszColumn)
{
    return Cell("SipEp", "TransportConfig", pszColumn, "GatewayName", "default");
}

SValue LineCount(const SParameter& r)
{
    return ToValue(r.m_rService.GetParameters().GetLineCount());
}

SValue DigitMap(const SParameter& r)
{
    return ToValue(GetText(r, FirstDigitMap()));
}

bool SetDigitMap(const SParameter& r, const SValue& rValue)
{
    return Set(r, FirstDigitMap(), rValue.m_strValue);
}

CFqdn GetSipServer(const SParameter& r)
{
    return GetServer(r, Scalar("SipEp", r.m_rRow.m_pszArgument), true);
}

bool SetSipServer(const SParameter& r, const CString& rstrServer)
{
    r.m_rService.RestartServicesSoon();
    return Set(r, Scalar("SipEp", r.m_rRow.m_pszArgument), rstrServer);
}

SValue SipHost(const SParameter& r)
{
    return ToValue(GetSipServer(r).GetHost());
}

bool SetSipHost(const SParameter& r, const SValue& rValue)
{
    const CString& rstrHost = rValue.m_strValue;
    return SetSipServer(r,
                        rstrHost.IsEmpty() ? CString() : CwmpText::JoinHostPort(rstrHost, GetSipServer(r).GetPort()));
}

SValue SipPort(const SParameter& r)
{
    return ToValue(uint32_t{GetSipServer(r).GetPort()});
}

bool SetSipPort(const SParameter& r, const SValue& rValue)
{
    const CString strHost = GetSipServer(r).GetHost();
    const bool bNone = strHost.IsEmpty() && rValue.m_uValue == 0; // As it reads while there is no such server.
    return SetSipServer(r, bNone ? CString() : CwmpText::JoinHostPort(strHost, rValue.m_uValue));
}

SValue AgentPort(const SParameter& r)
{
    return ReadNumber(r, Gateway("Port"));
}

bool SetAgentPort(const SParameter& r, const SValue& rValue)
{
    r.m_rService.RestartServicesSoon();
    return Set(r, Gateway("Port"), rValue.m_uValue) && Set(r, Gateway("SecurePort"), rValue.m_uValue);
}

SValue Transport(const SParameter& r)
{
    for (const auto& [pszName, pszColumn] : aTRANSPORTS)
    {
        if (GetText(r, TransportConfig(pszColumn)) == "Enable")
        {
            return ToValue(pszName);
        }
    }
    return {};
}

bool SetTransport(const SParameter& r, const SValue& rValue)
{
    const auto isChosen = [&](const auto& rTransport) { return IsEqualNoCase(rTransport.first, rValue.m_strValue); };
    const auto pChosen = std::ranges::find_if(aTRANSPORTS, isChosen);
    if (pChosen == std::end(aTRANSPORTS))
    {
        return false;
    }
    r.m_rService.RestartServicesSoon();
    // The new one first: the gateway is never without any.
    return Set(r, TransportConfig(pChosen->second), "Enable") &&
           std::ranges::all_of(aTRANSPORTS, [&](const auto& rTransport) {
               return isChosen(rTransport) || Set(r, TransportConfig(rTransport.second), "Disable");
           });
}

// Voice: each phone

CVornConfigObjectId UserAgent(const SParameter& r, const char* pszColumn)
{
    return Cell("SipEp", "UserAgent", pszColumn, "EpId", r.m_strEndpoint);
}

CVornConfigObjectId Authentication(const SParameter& r, const char* pszColumn)
{
    return Cell("SipEp", "Authentication", pszColumn, "Index", std::to_string(r.m_uLine).c_str());
}

std::vector<const SParameter*> GetUris(const SParameter& r)
{
    return r.m_rService.GetParameters().Select(szCWMP_LINE_URI);
}

// A phone whose URI names no domain has that of the whole unit.
bool ApplyEndpointContactDomains(const SParameter& r)
{
    r.m_rService.RefreshRegistrationsSoon();
    const CCwmpDatabase& rDatabase = r.m_rService.GetDatabase();
    return std::ranges::all_of(GetUris(r), [&](const SParameter* pUri) {
        const CString strUri = rDatabase.GetEndpointUri(pUri->m_strName);
        const size_t uAt = strUri.View().find('@');
        return Set(r, UserAgent(*pUri, "ContactDomain"),
                   uAt == std::string_view::npos ? rDatabase.GetUserAgentDomain()
                                                 : CString(strUri.View().substr(uAt + 1)));
    });
}

// A domain that the phones refuse is not kept: it would be read back as if it were in force.
bool ChangeDomains(const auto& store, const SParameter& r, const CString& rstrOld, const CString& rstrNew)
{
    store(rstrNew);
    const bool bTaken = ApplyEndpointContactDomains(r);
    if (!bTaken)
    {
        store(rstrOld);
        ApplyEndpointContactDomains(r);
    }
    return bTaken;
}

bool SetAgentDomain(const SParameter& r, const SValue& rValue)
{
    CCwmpDatabase& rDatabase = r.m_rService.GetDatabase();
    const auto store = [&](const CString& rstrDomain) { rDatabase.SetUserAgentDomain(rstrDomain); };
    const bool bTaken = ChangeDomains(store, r, rDatabase.GetUserAgentDomain(), rValue.m_strValue);
    r.m_rService.UpdateParameter(szCWMP_LINE_URI);
    return bTaken;
}

SValue DirectoryNumber(const SParameter& r)
{
    return ToValue(GetText(r, UserAgent(r, "FriendlyName")));
}

bool SetDirectoryNumber(const SParameter& r, const SValue& rValue)
{
    r.m_rService.RefreshRegistrationsSoon();
    return Set(r, UserAgent(r, "FriendlyName"), rValue.m_strValue);
}

SValue AuthUser(const SParameter& r)
{
    return ToValue(GetText(r, Authentication(r, "Username")));
}

bool SetCredential(const SParameter& r, const SValue& rValue)
{
    r.m_rService.RefreshRegistrationsSoon();
    return Set(r, Authentication(r, r.m_rRow.m_pszArgument), rValue.m_strValue) &&
           Set(r, Authentication(r, "ApplyTo"), "Endpoint") && Set(r, Authentication(r, "EpId"), r.m_strEndpoint);
}

// It is also the phone's name, until that gets a URI.
bool SetAuthUser(const SParameter& r, const SValue& rValue)
{
    const CString strUri = r.m_rService.GetDatabase().GetEndpointUri(GetUris(r)[r.m_uLine - 1]->m_strName);
    return SetCredential(r, rValue) && (!strUri.IsEmpty() || Set(r, UserAgent(r, "Username"), rValue.m_strValue));
}

SValue Uri(const SParameter& r)
{
    CString strDomain = GetText(r, UserAgent(r, "ContactDomain"));
    if (strDomain.IsEmpty())
    {
        strDomain = GetAddressPart(GetText(r, NetworkStatus("IpAddr", GetText(r, Gateway("NetworkInterface")))));
    }
    return ToValue(GetText(r, UserAgent(r, "Username")) + '@' + strDomain);
}

bool SetUri(const SParameter& r, const SValue& rValue)
{
    const std::string_view uri = rValue.m_strValue;
    const CString strUser = uri.empty() ? AuthUser(r).m_strValue : CString(uri.substr(0, uri.find('@')));
    const CVornConfigObjectId user = UserAgent(r, "Username");
    const CString strOldUser = GetText(r, user);
    if (!Set(r, user, strUser))
    {
        return false;
    }
    CCwmpDatabase& rDatabase = r.m_rService.GetDatabase();
    const auto store = [&](const CString& rstrUri) { rDatabase.SetEndpointUri(r.m_strName, rstrUri); };
    const bool bTaken = ChangeDomains(store, r, rDatabase.GetEndpointUri(r.m_strName), rValue.m_strValue);
    if (!bTaken)
    {
        Set(r, user, strOldUser);
    }
    return bTaken;
}

// The rows

constexpr unsigned uBOTH = eDEVICE | eGATEWAY;
constexpr unsigned uFIXED = eREADABLE;
constexpr unsigned uSTATUS = eREADABLE | eASKED_FOR;
constexpr unsigned uSETTING = uSTATUS | eWRITABLE;
constexpr unsigned uSECRET = eASKED_FOR | eWRITABLE;
constexpr unsigned uCOUNTER = uSTATUS | ePASSIVE | eEVER_CHANGING;

#define INFO "DeviceInfo."
#define SERVER "ManagementServer."
#define VOICE "Services.VoiceService.1"
#define PROFILE VOICE ".VoiceProfile.1"
#define LINE PROFILE ".Line.%NbFxsLine%"

// clang-format off
constexpr SCwmpRow astROWS[] = {
    {"",                         uBOTH},
    {"DeviceSummary",            eDEVICE | uFIXED | ePASSIVE | eFORCED, Constant, nullptr, "Device:1.0[](Baseline:1)"},
    {"DeviceSummary",            eGATEWAY | uFIXED | ePASSIVE, Constant, nullptr,
                                 "InternetGatewayDevice:1.0[](Baseline:1)"},
    {"LANDeviceNumberOfEntries", eGATEWAY | uFIXED, Constant<0u>},
    {"WANDeviceNumberOfEntries", eGATEWAY | uFIXED, Constant<0u>},

    {INFO,                    uBOTH},
    {INFO "Manufacturer",     uBOTH | uFIXED | ePASSIVE, Get<&CSettings::GetHiddenManufacturer>},
    {INFO "ManufacturerOUI",  uBOTH | uFIXED | ePASSIVE, Constant, nullptr, "0A1B2C"},
    {INFO "ModelName",        uBOTH | uFIXED | ePASSIVE, UnitInfo, nullptr, "UnitInfoProductName"},
    {INFO "Description",      uBOTH | uFIXED | ePASSIVE, Description},
    {INFO "ProductClass",     uBOTH | uFIXED | ePASSIVE, UnitInfo, nullptr, "UnitInfoProductName"},
    {INFO "SerialNumber",     uBOTH | uFIXED | ePASSIVE, UnitInfo, nullptr, "UnitInfoSerialNumber"},
    {INFO "HardwareVersion",  uBOTH | uFIXED | ePASSIVE | eFORCED, HardwareVersion},
    {INFO "SoftwareVersion",  uBOTH | uFIXED | eACTIVE | eFORCED, SoftwareVersion},
    {INFO "DeviceStatus",     eDEVICE | uFIXED | ePASSIVE, Constant, nullptr, "UP"},
    {INFO "SpecVersion",      eGATEWAY | uFIXED | ePASSIVE, Constant, nullptr, "1.0"},
    {INFO "ProvisioningCode", eGATEWAY | uSETTING | eACTIVE,
                              Get<&CCwmpDatabase::GetProvisioningCode>, Keep<&CCwmpDatabase::SetProvisioningCode>},
    {INFO "UpTime",           uBOTH | uCOUNTER, UpTime},

    {"Time.",                 eDEVICE},
    {"Time.NTPServer1",       eDEVICE | uSETTING | eACTIVE, NtpServer, SetNtpServer},
    {"Time.CurrentLocalTime", eDEVICE | uCOUNTER, LocalTime},
    {"Time.LocalTimeZone",    eDEVICE | uSETTING | eACTIVE, Host, SetHost, "StaticTimeZone"},

    {"LAN.",                           eDEVICE},
    {"LAN.AddressingType",             eDEVICE | uSTATUS | ePASSIVE, AddressingType},
    {"LAN.IPAddress",                  eDEVICE | uSTATUS | eACTIVE | eFORCED, LanAddress},
    {"LAN.SubnetMask",                 eDEVICE | uSTATUS | ePASSIVE, SubnetMask},
    {"LAN.DefaultGateway",             eDEVICE | uSTATUS | ePASSIVE, Host, nullptr, "DefaultRouterInfo"},
    {"LAN.DNSServers",                 eDEVICE | uSTATUS | ePASSIVE, DnsServers},
    {"LAN.MACAddress",                 eDEVICE | uSTATUS | ePASSIVE, UnitInfo, nullptr, "UnitInfoMacAddress"},
    {"LAN.Stats.",                     eDEVICE},
    {"LAN.Stats.ConnectionUpTime",     eDEVICE | uCOUNTER, ConnectionUpTime},
    {"LAN.Stats.TotalBytesSent",       eDEVICE | uCOUNTER, Counter, nullptr, "TxBytes"},
    {"LAN.Stats.TotalBytesReceived",   eDEVICE | uCOUNTER, Counter, nullptr, "RxBytes"},
    {"LAN.Stats.TotalPacketsSent",     eDEVICE | uCOUNTER, Counter, nullptr, "TxPackets"},
    {"LAN.Stats.TotalPacketsReceived", eDEVICE | uCOUNTER, Counter, nullptr, "RxPackets"},

    {SERVER,                               uBOTH},
    {SERVER "URL",                         uBOTH | uSETTING | ePASSIVE, AcsUrl, SetAcsUrl},
    {SERVER "Username",                    uBOTH | uSETTING | ePASSIVE,
        Get<&CSettings::GetUsername>, Put<&CSettings::SetUsername>},
    {SERVER "Password",                    uBOTH | uSECRET | ePASSIVE,
        Get<&CSettings::GetPassword>, Put<&CSettings::SetPassword>},
    {SERVER "PeriodicInformEnable",        uBOTH | uSETTING | ePASSIVE,
        Get<&CSettings::IsPeriodicInformEnabled>, Put<&CSettings::SetPeriodicInformEnable>},
    {SERVER "PeriodicInformInterval",      uBOTH | uSETTING | ePASSIVE,
        Get<&CSettings::GetPeriodicInformInterval>, Put<&CSettings::SetPeriodicInformInterval>},
    {SERVER "PeriodicInformTime",          uBOTH | uSETTING | ePASSIVE,
        InformTime, Put<&CSettings::SetPeriodicInformTime>},
    {SERVER "ParameterKey",                uBOTH | uSETTING | eFORCED,
        Get<&CCwmpDatabase::GetParameterKey>, Keep<&CCwmpDatabase::SetParameterKey>},
    {SERVER "ConnectionRequestURL",        uBOTH | uFIXED | eACTIVE | eFORCED, RequestUrl},
    {SERVER "ConnectionRequestUsername",   uBOTH | uSETTING | eACTIVE, RequestUser, SetRequestUser},
    {SERVER "ConnectionRequestPassword",   uBOTH | uSECRET | ePASSIVE, RequestPassword, SetRequestPassword},
    {SERVER "UpgradesManaged",             uBOTH | uSETTING | ePASSIVE,
        Get<&CCwmpDatabase::IsUpgradesManaged>, Keep<&CCwmpDatabase::SetUpgradesManaged>},
    {SERVER "UDPConnectionRequestAddress", uBOTH | uFIXED | eACTIVE, Constant, nullptr, ""},
    {SERVER "STUNEnable",                  uBOTH | uSETTING | eACTIVE,
        Get<&CSettings::IsTr111StunEnabled>, Put<&CSettings::SetTr111StunEnable>},
    {SERVER "STUNServerAddress",           uBOTH | uSETTING | eACTIVE,
        Get<&CSettings::GetTr111StunHost>, Put<&CSettings::SetTr111StunHost>},
    {SERVER "STUNServerPort",              uBOTH | uSETTING | eACTIVE,
        Get<&CSettings::GetTr111StunPort>, Put<&CSettings::SetTr111StunPort>},
    {SERVER "NATDetected",                 uBOTH | uSTATUS | eACTIVE, NatDetected, SetNatDetected}, // By the client.
    {SERVER "STUNMinimumKeepAlivePeriod",  uBOTH | uSETTING | eACTIVE,
        Get<&CSettings::GetTr111StunKeepAlivePeriod>, Put<&CSettings::SetTr111StunKeepAlivePeriod>},
    {SERVER "STUNUsername",                uBOTH | uSETTING | eACTIVE,
        Get<&CSettings::GetTr111StunUsername>, Put<&CSettings::SetTr111StunUsername>},

    {"Services.",                              eDEVICE},
    {"Services.VoiceServiceNumberOfEntries",   eDEVICE | uFIXED, Constant<1u>},
    {"Services.VoiceService",                  eDEVICE},
    {VOICE,                                    eDEVICE},
    {VOICE ".Capabilities",                    eDEVICE},
    {VOICE ".Capabilities.MaxProfileCount",    eDEVICE | uFIXED, Constant<1u>},
    {VOICE ".Capabilities.MaxLineCount",       eDEVICE | uFIXED, LineCount},
    {VOICE ".Capabilities.SignalingProtocols", eDEVICE | uFIXED, Constant, nullptr, "SIP/2.0"},
    {VOICE ".Capabilities.DigitMap",           eDEVICE | uFIXED, Constant<true>},
    {VOICE ".Capabilities.SIP",                eDEVICE},
    {VOICE ".Capabilities.SIP.Role",           eDEVICE | uFIXED, Constant, nullptr, "UserAgent"},
    {VOICE ".Capabilities.SIP.Transports",     eDEVICE | uFIXED, Constant, nullptr, "UDP, TCP, TLS"},
    {VOICE ".Capabilities.SIP.URISchemes",     eDEVICE | uFIXED, Constant, nullptr, "sip"},
    {VOICE ".Capabilities.SIP.DigitMap",       eDEVICE | uSETTING, DigitMap, SetDigitMap},
    {VOICE ".VoiceProfile",                    eDEVICE},
    {VOICE ".VoiceProfileNumberOfEntries",     eDEVICE | uFIXED, Constant<1u>},

    {PROFILE,                            eDEVICE},
    {PROFILE ".SIP",                     eDEVICE},
    {PROFILE ".SIP.ProxyServer",         eDEVICE | uSETTING, SipHost, SetSipHost, "DefaultStaticProxyHomeDomainHost"},
    {PROFILE ".SIP.ProxyServerPort",     eDEVICE | uSETTING, SipPort, SetSipPort, "DefaultStaticProxyHomeDomainHost"},
    {PROFILE ".SIP.RegistrarServer",     eDEVICE | uSETTING, SipHost, SetSipHost, "DefaultStaticRegistrarServerHost"},
    {PROFILE ".SIP.RegistrarServerPort", eDEVICE | uSETTING, SipPort, SetSipPort, "DefaultStaticRegistrarServerHost"},
    {PROFILE ".SIP.OutboundProxy",       eDEVICE | uSETTING, SipHost, SetSipHost, "DefaultStaticProxyOutboundHost"},
    {PROFILE ".SIP.OutboundProxyPort",   eDEVICE | uSETTING, SipPort, SetSipPort, "DefaultStaticProxyOutboundHost"},
    {PROFILE ".SIP.UserAgentDomain",     eDEVICE | uSETTING, Get<&CCwmpDatabase::GetUserAgentDomain>, SetAgentDomain},
    {PROFILE ".SIP.UserAgentPort",       eDEVICE | uSETTING, AgentPort, SetAgentPort},
    {PROFILE ".SIP.UserAgentTransport",  eDEVICE | uSETTING, Transport, SetTransport},
    {PROFILE ".Line",                    eDEVICE},

    {LINE,                     eDEVICE},
    {LINE ".DirectoryNumber",  eDEVICE | uSETTING, DirectoryNumber, SetDirectoryNumber},
    {LINE ".SIP",              eDEVICE},
    {LINE ".SIP.AuthUserName", eDEVICE | uSETTING, AuthUser, SetAuthUser, "Username"},
    {LINE ".SIP.AuthPassword", eDEVICE | uSECRET, [](const SParameter&) { return SValue(); }, SetCredential, "Password"},
    {szCWMP_LINE_URI,          eDEVICE | uSETTING | eACTIVE, Uri, SetUri},
};
// clang-format on

} // namespace

std::span<const SCwmpRow> GetCwmpRows()
{
    return astROWS;
}

} // namespace JxTech
