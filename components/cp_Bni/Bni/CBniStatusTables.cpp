#include "Bni/CBniStatusTables.h"

#include "Bni/CBniService.h"
#include "Bni/SBniConnInfo.h"
#include "GeneratedDefs/Bni.h"
#include "Kernel/CTimer.h"
#include "NetLink/CNetworkUtils.h"

#include <algorithm>

namespace JxTech
{

using namespace MixObject;

namespace
{

using CStatus = CMixOwnerColumnar_Bni_NetworkInterfacesStatus_InterfaceStatus;

// In the order of EConnStatus.
constexpr int32_t ms_anSTATUS[] = {CStatus::eDisabled, CStatus::eNetworkConflict, CStatus::eLinkDown,
                                   CStatus::eActive,   CStatus::eWaitingResponse, CStatus::eInvalidConfig};

struct SCounter
{
    uint16_t m_uColumnar;
    uint32_t CNetLinkManager::SLinkStats::*m_puCount;
};
constexpr SCounter ms_astCOUNTERS[] = {
    {BniInterfaceStatisticsTxBytes, &CNetLinkManager::SLinkStats::uTxBytes},
    {BniInterfaceStatisticsRxBytes, &CNetLinkManager::SLinkStats::uRxBytes},
    {BniInterfaceStatisticsTxPackets, &CNetLinkManager::SLinkStats::uTxPackets},
    {BniInterfaceStatisticsRxPackets, &CNetLinkManager::SLinkStats::uRxPackets},
    {BniInterfaceStatisticsRxErrors, &CNetLinkManager::SLinkStats::uRxErrors},
};

bool ReadCounters(const CString& rstrLink, CNetLinkManager::SLinkStats& rstStats)
{
    const int nIfIndex = GetLinkIfIndex(rstrLink);
    return nIfIndex > 0 && CNetLinkManager::Instance()->GetLinkStats(nIfIndex, rstStats);
}

} // namespace

void CNetworkStatusTable::SetDefaultRouter(const CString& rstrInterface, const CString& rstrRouter)
{
    m_mapDefaultRouterStatus.erase(rstrInterface);
    if (!rstrRouter.IsEmpty())
    {
        m_mapDefaultRouterStatus.emplace(rstrInterface, rstrRouter);
    }
}

JxResult CNetworkStatusTable::GetColumnarValue(SUnalignedUInt16, const CMixValue& rRow, SUnalignedUInt16 uColumnar,
                                               CMixValue& rValue)
{
    const CString strNetwork(rRow.GetText());
    switch (uColumnar)
    {
    case BniNetworkInterfacesStatusInterfaceStatus:
        rValue.SetInt32(GetStatus(strNetwork));
        return resS_OK;
    case BniNetworkInterfacesStatusLinkName:
        rValue.SetString(GetLink(strNetwork));
        return resS_OK;
    case BniNetworkInterfacesStatusIpAddr:
        rValue.SetString(GetAddress(strNetwork));
        return resS_OK;
    case BniNetworkInterfacesStatusDefaultRouter:
    {
        const auto it = m_mapDefaultRouterStatus.find(CNetworkUtils::GetNetworkBaseName(strNetwork));
        rValue.SetString(it != m_mapDefaultRouterStatus.end() ? it->second : CString());
        return resS_OK;
    }
    case BniNetworkInterfacesStatusConnectionUptime:
    {
        uint64_t uUptimeMs = 0;
        CNetLinkManager::Instance()->GetNetworkUptime(strNetwork, uUptimeMs);
        rValue.SetUInt32(static_cast<uint32_t>(uUptimeMs / uMS_PER_SECOND));
        return resS_OK;
    }
    case BniNetworkInterfacesStatusVlanOverrideEnable:
        rValue.SetInt32(m_rService.IsVlanOverrideEnabled());
        return resS_OK;
    default:
        return resFE_MIX_ROW_NOT_FOUND;
    }
}

int32_t CNetworkStatusTable::GetStatus(const CString& rstrNetwork) const
{
    const SBniConnInfo* const pConn = m_rService.FindOwner(rstrNetwork);
    const EConnStatus eStatus =
        pConn != nullptr ? pConn->m_connStateMachine.GetStatus(rstrNetwork) : EConnStatus::eACTIVE;
    return ms_anSTATUS[static_cast<int>(eStatus)];
}

CString CNetworkStatusTable::GetLink(const CString& rstrNetwork) const
{
    if (const SBniConnInfo* const pConn = m_rService.FindOwner(rstrNetwork))
    {
        return pConn->m_connStateMachine.GetStatusLink();
    }
    unsigned uIfIndex = 0;
    CNetLinkManager::Instance()->GetNetworkIfIndex(rstrNetwork, uIfIndex);
    return GetLinkName(static_cast<int>(uIfIndex));
}

CString CNetworkStatusTable::GetAddress(const CString& rstrNetwork) const
{
    SPrefixedAddress st;
    SBniConnInfo* const pConn = m_rService.FindOwner(rstrNetwork);
    if (!CNetLinkManager::Instance()->GetNetworkIpAddr(rstrNetwork, st.m_address, &st.m_uPrefixLength) &&
        pConn != nullptr)
    {
        const SPrefixedAddress* const pstWanted = pConn->FindNetwork(rstrNetwork);
        st = pstWanted != nullptr ? *pstWanted : st;
    }
    return st.m_address.IsValidAddress() ? st.ToString() : CString();
}

JxResult CLinkStatisticsTable::GetColumnarValue(SUnalignedUInt16, const CMixValue& rRow, SUnalignedUInt16 uColumnar,
                                                CMixValue& rValue)
{
    const CString strLink(rRow.GetText());
    CNetLinkManager::SLinkStats stNow;
    if (!ReadCounters(strLink, stNow))
    {
        return resFE_MIX_OID_SUFFIX_RANGE;
    }
    const SLinkStats& rstThen = m_mapLinkStats[strLink];
    const SCounter* const pst = std::ranges::find(ms_astCOUNTERS, uColumnar, &SCounter::m_uColumnar);
    if (pst != std::end(ms_astCOUNTERS))
    {
        const uint32_t uCount = stNow.*pst->m_puCount - rstThen.*pst->m_puCount; // The kernel's counters wrap.
        rValue.SetUInt64(uCount);
    }
    else if (uColumnar == BniInterfaceStatisticsCollectTime)
    {
        rValue.SetUInt32(
            static_cast<uint32_t>((CTimer::GetSystemUpTimeMs() - rstThen.m_uResetTimeMs) / uMS_PER_SECOND));
    }
    else
    {
        rValue.SetInt32(CMixOwnerColumnar_Bni_InterfaceStatistics_ResetStat::eNoOp);
    }
    return resS_OK;
}

JxResult CLinkStatisticsTable::SetColumnarValue(SUnalignedUInt16, const CMixValue& rRow, SUnalignedUInt16 uColumnar,
                                                const CMixValue& rValue, bool bRegistering, bool bValidateOnly,
                                                CVornConfigRequestInfo*)
{
    if (bRegistering)
    {
        return resS_OK;
    }
    if (uColumnar != BniInterfaceStatisticsResetStat)
    {
        return resFE_MIX_WRITE_FORBIDDEN;
    }
    const CString strLink(rRow.GetText());
    SLinkStats stNow{{}, CTimer::GetSystemUpTimeMs()};
    if (!ReadCounters(strLink, stNow))
    {
        return resFE_MIX_OID_SUFFIX_RANGE;
    }
    if (!bValidateOnly && rValue.GetInt32() == CMixOwnerColumnar_Bni_InterfaceStatistics_ResetStat::eResetStat)
    {
        m_mapLinkStats[strLink] = stNow;
    }
    return resS_OK;
}

} // namespace JxTech
