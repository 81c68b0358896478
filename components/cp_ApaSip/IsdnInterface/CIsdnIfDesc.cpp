#include "IsdnInterface/CIsdnIfDesc.h"

#include "IsdnInterface/CIsdnCallContext.h"

#include <algorithm>

namespace JxTech
{

namespace
{

using CConfig = CIsdnInterfaceConfig;

constexpr unsigned uMAX_CALLING_NAME = 82;

// What a protocol cannot do.
struct SProtocol
{
    const char* m_pszName;
    bool m_bNoSendingComplete;
    bool m_bNoKeypadOverlap;
    unsigned m_uRefusedNames; // A bit for each delivery.
    const char* m_pszRefusedNames;
};

constexpr unsigned uFACILITY = 1 << CConfig::eNAME_FACILITY;
constexpr unsigned uDISPLAY = 1 << CConfig::eNAME_DISPLAY;
constexpr unsigned uUSER_USER = 1 << CConfig::eNAME_USER_USER;

// By ESwitchType.
constexpr SProtocol ms_astPROTOCOLS[] = {
    {"DSS1 signaling protocol", false, false, uDISPLAY | uFACILITY, "Display IE or Facility IE"},
    {"DSS1 signaling protocol", false, false, uDISPLAY | uFACILITY, "Display IE or Facility IE"},
    {"National ISDN 2 signaling protocol", true, true, uDISPLAY | uUSER_USER, "Display IE or User-User IE"},
    {"DMS-100 signaling protocol", true, false, uUSER_USER, "User-User IE"},
    {"5ESS signaling protocol", false, false, uDISPLAY, "Display IE"},
    {"QSIG signaling protocol", false, true, uDISPLAY | uUSER_USER, "Display IE or User-User IE"},
};

void RefuseKeypadOverlap(CConfig& rConfig, const char* pszWhere)
{
    if (rConfig.m_eOutgoingOverlap == CConfig::eOVERLAP_KEYPAD)
    {
        IsdnLineTrace(rConfig, eTRACE_WARNING,
                      "Cannot use Keypad Facility IE for overlap dialing of outgoing calls in %s, falling back to "
                      "Called Party Number IEs.",
                      pszWhere);
        rConfig.m_eOutgoingOverlap = CConfig::eOVERLAP_CALLED_NUMBER;
    }
}

} // namespace

bool CIsdnBearer::Reserve(unsigned& ruCause)
{
    if (m_bReserved)
    {
        IsdnCallTrace(*this, eTRACE_WARNING, "Cannot reserve bearer: Already reserved.");
        ruCause = uCAUSE_CHANNEL_UNAVAILABLE;
        return false;
    }
    m_bReserved = m_rEnv.m_rIsdnCtrl.ReserveChannel(m_uEndpoint, true);
    if (!m_bReserved)
    {
        IsdnCallTrace(*this, eTRACE_DEBUG, "Cannot allocate channel ressource: Equipment congestion or limit reached.");
    }
    ruCause = m_bReserved ? uCAUSE_NONE : uCAUSE_CONGESTION;
    return m_bReserved;
}

void CIsdnBearer::Free()
{
    if (std::exchange(m_bReserved, false))
    {
        m_rEnv.m_rIsdnCtrl.FreeChannel(m_uEndpoint);
    }
}

void CIsdnBearer::SetBearerState(IIsdnInterfaceProvision::EBChanState eState) const
{
    const bool bMaintenance = eState == IIsdnInterfaceProvision::eB_IDLE && IsBlocked();
    m_rEnv.m_rProvision.SetBChannelState(GetLineId(), m_uBChannel,
                                         bMaintenance ? IIsdnInterfaceProvision::eB_MAINTENANCE : eState);
}

CIsdnIfDesc::CIsdnIfDesc(const CIsdnInterfaceConfig& rConfig, const SIsdnEnvironment& rEnv)
    : m_rEnv(rEnv), m_config(rConfig), m_id(rEnv.m_rProvision.GetCallInterfaceId(rConfig.GetLineId())),
      m_eAllocation(rEnv.m_rProvision.GetChannelAllocationStrategy(rConfig.GetLineId()))
{
    ValidateIfCfg();

    for (const SBearerChannelInfo& rstInfo : rEnv.m_rProvision.GetBearerChannelInfos(GetLineId()))
    {
        m_vecpBearer.emplace_back(std::make_unique<CIsdnBearer>(rstInfo, rEnv))
            ->SetBearerState(IIsdnInterfaceProvision::eB_IDLE);
        rEnv.m_rIsdnCtrl.FreeChannel(rstInfo.m_uEndpoint);
    }
    std::ranges::sort(m_vecpBearer, {}, [](const auto& rpBearer) { return rpBearer->m_uStackBearerId; });
    if (m_eAllocation == IIsdnInterfaceProvision::eDESCENDING ||
        m_eAllocation == IIsdnInterfaceProvision::eROUND_ROBIN_DESCENDING)
    {
        std::ranges::reverse(m_vecpBearer);
    }
    if (m_config.m_uMaxActiveCalls == 0)
    {
        m_config.m_uMaxActiveCalls = m_vecpBearer.size();
    }
}

void CIsdnIfDesc::ValidateIfCfg()
{
    if (JX_ASSERT(m_config.m_eSwitchType < eSWITCH_NONE))
    {
        ValidateForProtocol();
    }
    if (m_config.IsNetworkSide())
    {
        RefuseKeypadOverlap(m_config, "NT uni-side mode");
    }
    if (m_config.IsMultipoint() && std::exchange(m_config.m_bRestartOnStartup, false))
    {
        IsdnLineTrace(*this, eTRACE_WARNING, "Invalid Restart On StartUp in multi-point operation, disabling!");
    }
    if (m_config.m_uMaxCallingNameLength > uMAX_CALLING_NAME)
    {
        IsdnLineTrace(*this, eTRACE_WARNING, "Reducing maximum calling party name length from %d to %d.",
                      m_config.m_uMaxCallingNameLength, uMAX_CALLING_NAME);
        m_config.m_uMaxCallingNameLength = uMAX_CALLING_NAME;
    }
}

void CIsdnIfDesc::ValidateForProtocol()
{
    const SProtocol& rstProtocol = ms_astPROTOCOLS[m_config.m_eSwitchType];
    if (rstProtocol.m_bNoSendingComplete && std::exchange(m_config.m_bSendingComplete, false))
    {
        IsdnLineTrace(*this, eTRACE_WARNING, "Sending Complete IE is not supported in %s, disabling.",
                      rstProtocol.m_pszName);
    }
    if (m_config.m_eSwitchType == eSWITCH_NI2 && m_config.IsNetworkSide() && !std::exchange(m_config.m_bSignalIe, true))
    {
        IsdnLineTrace(*this, eTRACE_WARNING,
                      "Enabling the sending of the SIGNAL IE, mandatory in the n -> u direction for %s.",
                      rstProtocol.m_pszName);
    }
    if (rstProtocol.m_bNoKeypadOverlap)
    {
        RefuseKeypadOverlap(m_config, rstProtocol.m_pszName);
    }
    if (m_config.IsQsig() && m_config.m_eConnectionType == CConfig::ePOINT_TO_MULTIPOINT)
    {
        IsdnLineTrace(
            *this, eTRACE_WARNING,
            "Cannot set the connection type to point-to-multipoint in %s, falling backto point-to-point instead",
            rstProtocol.m_pszName);
        m_config.m_eConnectionType = CConfig::ePOINT_TO_POINT;
    }
    if ((rstProtocol.m_uRefusedNames & 1 << m_config.m_eNameDelivery) != 0)
    {
        IsdnTrace(eTRACE_WARNING, "Cannot use %s for outgoing calls in %s, falling back to protocol default method.",
                  rstProtocol.m_pszRefusedNames, rstProtocol.m_pszName);
        m_config.m_eNameDelivery = CConfig::eNAME_BY_PROTOCOL;
    }
}

void CIsdnIfDesc::Notify(EIsdnNotification eId, IIsdnInterfaceEvent::TArguments more) const
{
    more.emplace(more.begin(), CString(GetName()));
    m_rEnv.m_rEvents.NotifyEvent(eId, std::move(more));
}

bool CIsdnIfDesc::IsRestartInProgress() const
{
    return std::ranges::all_of(m_vecpBearer, [](const auto& rpBearer) { return rpBearer->m_bRestarting; });
}

bool CIsdnIfDesc::IsCurrentlyHeldContext() const
{
    return std::ranges::any_of(m_vecpCallContext, [](const auto* pCall) { return pCall->IsIn(eISDN_CALL_HELD); });
}

bool CIsdnIfDesc::HasCalls() const
{
    return !std::ranges::all_of(m_vecpCallContext, &CIsdnCallContext::IsFree);
}

unsigned CIsdnIfDesc::GetNumberReservedBearer() const
{
    return std::ranges::count_if(m_vecpBearer, [](const auto& rpBearer) { return rpBearer->m_bReserved; });
}

CIsdnBearer* CIsdnIfDesc::GetBearerFromStackBearerId(unsigned uStackBearerId) const
{
    const auto it =
        std::ranges::find(m_vecpBearer, uStackBearerId, [](const auto& rp) { return rp->m_uStackBearerId; });
    return it == m_vecpBearer.end() ? nullptr : it->get();
}

int CIsdnIfDesc::GetNextCallRef()
{
    // Held calls need no channel, so all references may be taken: the stack then refuses the call.
    return TakeCallRef(m_nNextCallRef, m_config.IsBasicRate(), [this](int nCallRef) {
        return std::ranges::any_of(m_vecpCallContext, [=](const auto* pCall) {
            return !pCall->m_bInbound && pCall->GetCallRef() == nCallRef;
        });
    });
}

} // namespace JxTech
