/*
 * Owns the calls of one interface and supplies headers, causes and free call references for its
 * messages. A call lives from CreateCall to ReleaseCall, which destroys it and leaves references
 * to it dangling.
 */
#include "IsdnL3/CIsdnInterface.h"

#include "IsdnIe/IndicatorIes.h"

#include <algorithm>

namespace JxTech
{

namespace
{

CIsdnInterfaceInfo Adjust(CIsdnInterfaceInfo info)
{
    constexpr int nNO_TEI = 255;
    if (info.IsQsig())
    {
        // QSIG overrides whatever was configured for these two.
        info.m_eConnectionType = CIsdnInterfaceInfo::ePOINT_TO_POINT;
        info.m_eEndpointType = CIsdnInterfaceInfo::eUSER_SIDE;
    }
    if (info.m_nTei == nNO_TEI)
    {
        info.m_nTei = 0;
    }
    return info;
}

EIsdnProtocolDiscriminator GetMaintenancePd(ESwitchType eSwitchType)
{
    if (eSwitchType == eSWITCH_NI2)
    {
        return eISDN_PD_MAINTENANCE_NI2;
    }
    return eSwitchType == eSWITCH_DMS100 || eSwitchType == eSWITCH_5ESS ? eISDN_PD_MAINTENANCE : eISDN_PD_Q931;
}

} // namespace

CIsdnInterface::CIsdnInterface(const CIsdnInterfaceInfo& rInfo)
    : m_info(Adjust(rInfo)), m_eMaintenancePd(GetMaintenancePd(rInfo.m_eSwitchType))
{
}

CIsdnHeader CIsdnInterface::MakeHeader(int nCallRef, EIsdnCallDirection eDirection,
                                       EIsdnProtocolDiscriminator ePd) const
{
    return {nCallRef, GetCallRefLength(), eDirection == eISDN_INBOUND, ePd};
}

CIsdnIes CIsdnInterface::MakeCause(EIsdnIeCauseValue eCause, std::span<const uint8_t> diagnostics) const
{
    CIsdnIeCause cause(m_info.m_eLocation, eCause);
    cause.SetDiagnostics(diagnostics);
    return CIsdnIes(std::move(cause));
}

CIsdnIes CIsdnInterface::MakeExpiryCause(EIsdnL3TimerId eTimer) const
{
    const auto* puName = reinterpret_cast<const uint8_t*>(ConvertTimerToText(eTimer));
    // Skips the first character and takes three: "T316" gives "316". Shorter names would be read
    // past their end.
    return MakeCause(eISDN_CAUSE_TIMER_EXPIRY, {puName + 1, 3});
}

int CIsdnInterface::GetNextCallRef()
{
    return TakeCallRef(m_nNextCallRef, m_info.IsBasicRate(), [this](int nCallRef) {
        return std::ranges::any_of(m_vecpCall, [=](const std::unique_ptr<CIsdnCall>& rpCall) {
            // Numbers of inbound calls are the peer's choice and may coincide, since the direction
            // tells such calls apart.
            return rpCall->m_eDirection == eISDN_OUTBOUND && rpCall->m_nCallRef == nCallRef;
        });
    });
}

CIsdnCall& CIsdnInterface::CreateCall(int nCallRef, EIsdnCallDirection eDirection, bool bBroadcast, int nTei)
{
    // Each call has its own allocation, so the reference stays valid when the vector grows.
    return *m_vecpCall.emplace_back(std::make_unique<CIsdnCall>(*this, nCallRef, eDirection, bBroadcast, nTei));
}

bool CIsdnInterface::ReleaseCall(const CIsdnCall& rCall)
{
    return std::erase_if(m_vecpCall, [pCall = &rCall](const auto& rpCall) { return rpCall.get() == pCall; }) != 0;
}

CIsdnCall* CIsdnInterface::GetIsdnCall(EIsdnCallDirection eDirection, int nCallRef, int nTei) const
{
    const auto it = std::ranges::find_if(m_vecpCall, [&](const std::unique_ptr<CIsdnCall>& rpCall) {
        // A broadcast call belongs to no single link. Otherwise call reference 5 on TEI 64 and on
        // TEI 65 are two different calls.
        return rpCall->m_nCallRef == nCallRef && rpCall->m_eDirection == eDirection &&
               (m_info.IsTerminalOfBus() || rpCall->m_bBroadcast || rpCall->m_nTei == nTei);
    });
    return it == m_vecpCall.end() ? nullptr : it->get();
}

CIsdnCall* CIsdnInterface::GetIsdnCall(size_t uIndex) const
{
    // Index 0 thus also tells whether there is any call.
    return uIndex < m_vecpCall.size() ? m_vecpCall[uIndex].get() : nullptr;
}

} // namespace JxTech
