#include "cp_Cwmp/CCwmpProvisionSupplier.h"

#include "Config/Validators.h"
#include "Mix/CMixManager.h"
#include "cp_Cwmp/CCwmpService.h"
#include "cp_Cwmp/CwmpText.h"

namespace JxTech
{

using namespace MixObject;

namespace
{

constexpr uint32_t uSTUN_PORT = 3478;

constexpr uint16_t auNEED_RESTART[] = {CwmpRootElement,        CwmpPeriodicInformEnable,
                                       CwmpPeriodicInformTime, CwmpPeriodicInformInterval,
                                       CwmpTr104Enable,        CwmpInteropParameterTypeValidation};

// The parameters that show a setting.
constexpr std::pair<uint16_t, const char*> aSHOWN_AS[] = {
    {CwmpUsername, "ManagementServer.Username"},
    {CwmpPassword, "ManagementServer.Password"},
    {CwmpPeriodicInformEnable, "ManagementServer.PeriodicInformEnable"},
    {CwmpPeriodicInformInterval, "ManagementServer.PeriodicInformInterval"},
    {CwmpPeriodicInformTime, "ManagementServer.PeriodicInformTime"},
    {CwmpTr111StunEnable, "ManagementServer.STUNEnable"},
    {CwmpTr111StunServerHost, "ManagementServer.STUNServerAddress"},
    {CwmpTr111StunServerHost, "ManagementServer.STUNServerPort"},
    {CwmpTr111StunKeepAlivePeriod, "ManagementServer.STUNMinimumKeepAlivePeriod"},
    {CwmpTr111StunUsername, "ManagementServer.STUNUsername"},
};

bool IsWellFormed(uint16_t uScalar, const CMixValue& rValue)
{
    switch (uScalar)
    {
    case CwmpAcsStaticUrl:
        return CwmpText::IsAcsUrl(rValue.GetText());
    case CwmpPeriodicInformTime:
        return CwmpText::IsDateTime(rValue.GetText());
    case CwmpTr111StunServerHost:
        return rValue.GetText().empty() || ValidateIpHostNamePort(CString(rValue.GetText()), false, false);
    case CwmpTr111StunKeepAlivePeriod:
        return rValue.GetText().empty() || CwmpText::ReadKeepAlivePeriod(rValue.GetText());
    default:
        return true;
    }
}

template <class TYPE, uint16_t uSCALAR>
bool Store(CMixNumberedScalar<CMixOwnerTyped<TYPE, CMixOwnerScalarBase>, uSCALAR>& rScalar,
           const typename TYPE::TValue& rNew)
{
    CMixValue value;
    TYPE::Read(rNew, value);
    if (!TYPE::Accepts(value) || !GetMixObject(uSCALAR).IsWithinRanges(&value) || !IsWellFormed(uSCALAR, value))
    {
        return false;
    }
    rScalar.Set(rNew, true);
    return true;
}

CFqdn Split(const CString& rstrServer)
{
    CFqdn server;
    ExtractIpHostNamePort(rstrServer, server, false);
    return server;
}

} // namespace

void CCwmpProvisionSupplier::InitializeObjects()
{
    Add(m_rootElement);
    Add(m_listeningPort);
    Add(m_urlSource);
    Add(m_staticUrl);
    Add(m_informEnable);
    Add(m_informInterval);
    Add(m_informTime);
    Add(m_username);
    Add(m_password);
    Add(m_manufacturer);
    Add(m_tr104Enable);
    Add(m_lanNetworkInterface);
    Add(m_stunEnable);
    Add(m_natDetected, CwmpTr111NatDetected, static_cast<IVornMixScalarImplementer*>(this));
    Add(m_stunServer);
    Add(m_stunKeepAlive);
    Add(m_stunUsername);
    Add(m_allowUnauthenticated);
    Add(m_typeValidation);
    m_bDeviceRoot = m_rootElement.Get() == m_rootElement.eDevice;
}

JxResult CCwmpProvisionSupplier::ValidateScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, CMixValue& rNew,
                                                CVornConfigRequestInfo& rReply, bool, bool)
{
    if (!IsWellFormed(uScalar, rNew))
    {
        const bool bStun = uScalar == CwmpTr111StunServerHost || uScalar == CwmpTr111StunKeepAlivePeriod;
        return bStun ? resFE_MIX_SYNTAX : resFE_MIX_VALUE_OUT_OF_RANGE;
    }
    rReply.m_bNeedRestart |= rOld != rNew && std::ranges::count(auNEED_RESTART, uint16_t{uScalar}) != 0;
    return resS_OK;
}

void CCwmpProvisionSupplier::ApplyScalar(SUnalignedUInt16 uScalar, const CMixValue&, const CMixValue& rNew,
                                         CVornConfigRequestInfo&, bool bRegistering, bool)
{
    if (bRegistering)
    {
        return;
    }
    if (uScalar == CwmpListeningPort)
    {
        m_rService.ResetListeningPortError();
        m_rService.UpdateCwmpClient(false);
    }
    else if (uScalar == CwmpAcsUrlConfigSource || uScalar == CwmpAcsStaticUrl)
    {
        m_rService.ResetDhcpFallBack();
        m_rService.UpdateCwmpClient(false);
    }
    else if (uScalar == CwmpTr106LanNetworkInterface && !rNew.GetText().empty())
    {
        m_rService.VerifyNetworkInterfaceValidity(CString(rNew.GetText()), true);
    }
    for (const auto& [uShown, pszParameter] : aSHOWN_AS)
    {
        if (uScalar == uShown)
        {
            m_rService.UpdateParameter(pszParameter);
        }
    }
}

JxResult CCwmpProvisionSupplier::GetScalarValue(SUnalignedUInt16, CMixValue& rValue)
{
    using CStatus = CMixOwnerScalar_Cwmp_Tr111NatDetected;
    rValue.SetInt32(m_rService.IsNatDetected() ? CStatus::eYes : CStatus::eNo);
    return resS_OK;
}

bool CCwmpProvisionSupplier::SetAcsStaticUrl(const CString& rstrUrl)
{
    return Store(m_staticUrl, rstrUrl) &&
           Store(m_urlSource, rstrUrl.IsEmpty() ? m_urlSource.eDhcp : m_urlSource.eStatic);
}

bool CCwmpProvisionSupplier::SetUsername(const CString& rstrName)
{
    return Store(m_username, rstrName);
}

bool CCwmpProvisionSupplier::SetPassword(const CString& rstrPassword)
{
    return Store(m_password, rstrPassword);
}

bool CCwmpProvisionSupplier::SetPeriodicInformEnable(bool bEnable)
{
    return Store(m_informEnable, bEnable);
}

bool CCwmpProvisionSupplier::SetPeriodicInformInterval(uint32_t uSeconds)
{
    return Store(m_informInterval, uSeconds);
}

bool CCwmpProvisionSupplier::SetPeriodicInformTime(const CString& rstrTime)
{
    return Store(m_informTime, rstrTime);
}

bool CCwmpProvisionSupplier::SetTr111StunEnable(bool bEnable)
{
    return Store(m_stunEnable, bEnable);
}

CString CCwmpProvisionSupplier::GetTr111StunHost() const
{
    const CString strServer = m_stunServer.Get();
    return strServer.IsEmpty() ? CwmpText::GetHost(m_rService.GetAcsUrl()) : Split(strServer).GetHost();
}

bool CCwmpProvisionSupplier::SetTr111StunHost(const CString& rstrHost)
{
    return Store(m_stunServer, rstrHost.IsEmpty() ? CString() : CwmpText::JoinHostPort(rstrHost, GetTr111StunPort()));
}

uint32_t CCwmpProvisionSupplier::GetTr111StunPort() const
{
    const uint32_t uPort = Split(m_stunServer.Get()).GetPort();
    return uPort != 0 ? uPort : uSTUN_PORT;
}

bool CCwmpProvisionSupplier::SetTr111StunPort(uint32_t uPort)
{
    return Store(m_stunServer, CwmpText::JoinHostPort(GetTr111StunHost(), uPort));
}

uint32_t CCwmpProvisionSupplier::GetTr111StunKeepAlivePeriod() const
{
    return CwmpText::ReadKeepAlivePeriod(m_stunKeepAlive.Get()).value_or(0);
}

bool CCwmpProvisionSupplier::SetTr111StunKeepAlivePeriod(uint32_t uSeconds)
{
    CString strPeriod;
    strPeriod.Format(0, "%u-%u", uSeconds, uSeconds);
    return Store(m_stunKeepAlive, strPeriod);
}

bool CCwmpProvisionSupplier::SetTr111StunUsername(const CString& rstrName)
{
    return Store(m_stunUsername, rstrName);
}

} // namespace JxTech
