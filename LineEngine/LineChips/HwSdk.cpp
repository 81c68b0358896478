/*
 * Turns calls that name a port by its number into operations on the CDuSlic of that port.
 * HWSDK_FXXsetup makes the ports, HWSDK_FXXinit gives each its chip, and HWSDK_FXXterminate takes
 * all down again. In between, calls pass through TryPort, which locks the port and checks the kind
 * of its chip. Ports on the same SPI device share one entry of a list that has its own lock. Setup
 * and termination change the vector of ports itself, which no lock guards, so they must not
 * overlap with other calls.
 */
#include "LineChips/HwSdk.h"

#include "LineChips/CDuSlic.h"

#include <algorithm>
#include <cstdio>
#include <list>
#include <optional>
#include <vector>

namespace JxTech
{

namespace
{

// Of the loop current, in mA.
struct SLimits
{
    // The default members are the widest range allowed: 24 to 28 is valid and 18 to 30 is not.
    // Equal ends are valid, which lets HWSDK_SlicSetCurrent test a single value.
    bool IsValid() const { return m_uMin >= SLimits().m_uMin && m_uMin <= m_uMax && m_uMax <= SLimits().m_uMax; }

    unsigned m_uMin = 20;
    unsigned m_uMax = 32;
};

// The line engine configures a port while the poll thread reads its hook.
struct SPort
{
    CMutex m_mutex{CMutex::EProtocol::ePRIORITY_INHERITANCE};
    std::optional<CDuSlic> m_chip; // From its initialisation on.
    SLimits m_stLimits;
    int m_nOffsetMa = 0;
};

struct SChipset
{
    std::string_view m_name;
    EChipKind m_eKind;
};

// The name gives the kind, and the kind decides on the coefficient file, on the calls that the
// port accepts and on whether the chip starts as FXO or FXS.
constexpr SChipset astCHIPSETS[] = {{"PEF4264", EChipKind::eSLIC_WITH_THRESHOLDS},
                                    {"PEF4364", EChipKind::eSLIC_WITH_THRESHOLDS},
                                    {"PEF4268", EChipKind::eSLIC},
                                    {"CPC5622", EChipKind::eDAA}};

// A list, since pointers to its entries are handed out and must stay valid when another device is
// added.
std::list<SSpiInfo> g_lstSpiDevices;
std::vector<SPort> g_vecPorts;
// Kept for the two getters below. A current is clamped to the limits of its port and not to these.
SLimits g_stGlobalLimits;

using KindTest = bool (*)(EChipKind);

bool IsAny(EChipKind)
{
    return true;
}
bool IsDaa(EChipKind eKind)
{
    return eKind == EChipKind::eDAA;
}
bool IsSlic(EChipKind eKind)
{
    return !IsDaa(eKind);
}
bool HasThresholds(EChipKind eKind)
{
    return eKind == EChipKind::eSLIC_WITH_THRESHOLDS;
}

EHwSdkResult ToResult(bool bSucceeded)
{
    return bSucceeded ? HWSDK_SUCCESS : HWSDK_FAILURE;
}

// Nothing when the port has no such chip.
template <typename TOperation>
std::optional<bool> TryPort(unsigned uPort, KindTest pfnIsMeant, TOperation operation)
{
    if (uPort >= g_vecPorts.size())
    {
        return std::nullopt;
    }
    SPort& rstPort = g_vecPorts[uPort];
    CMutexLock lock(rstPort.m_mutex);
    // The kind is tested under the lock, because HWSDK_FXXinit may be replacing the chip. An empty
    // answer means no chip of that kind, and false means that the operation itself failed.
    return rstPort.m_chip && pfnIsMeant(rstPort.m_chip->GetKind()) ? std::optional(operation(rstPort)) : std::nullopt;
}

template <typename TOperation>
EHwSdkResult OnPort(unsigned uPort, KindTest pfnIsMeant, TOperation operation)
{
    // Whoever names a single port expects a chip there, so an empty answer is a failure.
    return ToResult(TryPort(uPort, pfnIsMeant, operation).value_or(false));
}

enum EOnFailure
{
    eSTOP,
    eGO_ON
};

template <typename TOperation>
EHwSdkResult OnPorts(unsigned uPort, KindTest pfnIsMeant, TOperation operation, EOnFailure eOnFailure = eSTOP)
{
    if (uPort != uHWSDK_ALL_PORTS)
    {
        return OnPort(uPort, pfnIsMeant, operation);
    }
    bool bAll = true;
    // With eSTOP the ports after the first failure keep their old setting. With eGO_ON each port
    // is tried, and one failure still makes the whole result a failure.
    for (unsigned u = 0; u < g_vecPorts.size() && (bAll || eOnFailure == eGO_ON); ++u)
    {
        // Among all ports, one without a fitting chip is passed over and counts as a success. With
        // SLICs on ports 0 and 1 and DAAs on 2 and 3, a DAA call for all ports touches only the
        // last two.
        bAll &= TryPort(u, pfnIsMeant, operation).value_or(true);
    }
    return ToResult(bAll);
}

// An operation of the chip as one of the port.
template <typename... TParameters>
auto Chip(bool (CDuSlic::*pfnOperation)(TParameters...), std::type_identity_t<TParameters>... arguments)
{
    // Captures by value, because the lambda is used after this function has returned. The
    // parameter types come from the member function alone, which lets a caller pass a braced list
    // for an array.
    return [=](SPort& rstPort) { return (*rstPort.m_chip.*pfnOperation)(arguments...); };
}

// Null when it does not open.
SSpiInfo* AttachSpiDevice(const char* pszPath)
{
    CMutexLock lock(g_mutexSpiInfo);
    const auto it = std::ranges::find(g_lstSpiDevices, pszPath, &SSpiInfo::m_strPath);
    SSpiInfo& rstSpi = it != g_lstSpiDevices.end() ? *it : g_lstSpiDevices.emplace_back(SSpiInfo{pszPath});
    // An entry that did not open stays in the list, and a later port with the same path tries it
    // again.
    return HWSDK_SpiInit(rstSpi) == HWSDK_SUCCESS ? &rstSpi : nullptr;
}

// A null pointer gets no value and gives false. The global getters turn that into a failure, while
// the getter of the threshold limits ignores it.
bool Give(int* pnOut, int nValue)
{
    if (pnOut != nullptr)
    {
        *pnOut = nValue;
    }
    return pnOut != nullptr;
}

} // namespace

EHwSdkResult HWSDK_FXXsetup(unsigned uPortCount)
{
    // Replaces all ports, so the chips and limits of an earlier setup go with them.
    g_vecPorts = std::vector<SPort>(uPortCount);
    return HWSDK_SUCCESS;
}

EHwSdkResult HWSDK_FXXinit(unsigned uPort, SFxxInfo stInfo)
{
    SSpiInfo* pstSpi = uPort < g_vecPorts.size() ? AttachSpiDevice(stInfo.m_pszSpiDevice) : nullptr;
    if (pstSpi == nullptr)
    {
        return HWSDK_FAILURE;
    }
    const SChipset* pstChipset = std::ranges::find(astCHIPSETS, stInfo.m_pszChipset, &SChipset::m_name);
    if (pstChipset == std::end(astCHIPSETS))
    {
        std::printf("ERROR: Unsupported FXX chipset \"%s\"\n", stInfo.m_pszChipset);
        return HWSDK_FAILURE;
    }
    // Loaded before the lock is taken, so the reading of the file does not hold up a thread that
    // polls the hook of this port.
    auto pCoefficients = LoadCoefficientSet(pstChipset->m_eKind);
    if (pCoefficients == nullptr)
    {
        return HWSDK_FAILURE;
    }

    CMutexLock lock(g_vecPorts[uPort].m_mutex);
    // Destroys an earlier chip of the port first. The new one stays in the port whatever its
    // initialisation answers.
    CDuSlic& rChip = g_vecPorts[uPort].m_chip.emplace(pstChipset->m_eKind, *pstSpi, stInfo, std::move(pCoefficients));
    return ToResult(IsDaa(rChip.GetKind()) ? rChip.InitFXO() : rChip.InitFXS());
}

EHwSdkResult HWSDK_FXXterminate()
{
    // Powers the chips down while their SPI devices are still open, and goes on after a failure so
    // that one bad chip does not leave the others powered.
    bool bAll =
        OnPorts(uHWSDK_ALL_PORTS, IsAny, Chip(&CDuSlic::SetMode, eSLIC_MODE_POWER_DOWN), eGO_ON) == HWSDK_SUCCESS;
    // The chips were built on entries of the SPI list, so they go before the list is closed and
    // cleared.
    g_vecPorts.clear();

    CMutexLock lock(g_mutexSpiInfo);
    for (SSpiInfo& rstSpi : g_lstSpiDevices)
    {
        bAll &= HWSDK_SpiClose(rstSpi) == HWSDK_SUCCESS;
    }
    g_lstSpiDevices.clear();
    return ToResult(bAll);
}

EHwSdkResult HWSDK_SlicSetCountry(ESlicCountry eCountry, unsigned uPort)
{
    return OnPorts(uPort, IsSlic, Chip(&CDuSlic::SetConfiguration, eCountry));
}

EHwSdkResult HWSDK_SlicSetGain(ESlicGainDirection eDirection, int nDb, unsigned uPort)
{
    return OnPorts(uPort, IsSlic, Chip(&CDuSlic::SetGain, eDirection, nDb));
}

EHwSdkResult HWSDK_SlicSetCurrent(unsigned uMa, unsigned uPort)
{
    // A request outside 20 to 32 mA is refused. One inside that range but outside the limits of
    // the port is bent to the nearest limit.
    if (!SLimits{uMa, uMa}.IsValid())
    {
        return HWSDK_FAILURE;
    }
    return OnPorts(uPort, IsSlic, [&](SPort& rstPort) {
        // The offset is added after the clamp and can lead out of the limits: with limits of 22 to
        // 26 and an offset of -2, a request for 20 becomes 22 and the chip is given 20.
        return rstPort.m_chip->SetCurrent(std::clamp(uMa, rstPort.m_stLimits.m_uMin, rstPort.m_stLimits.m_uMax) +
                                          rstPort.m_nOffsetMa);
    });
}

EHwSdkResult HWSDK_SlicSetCurrentLimits(bool bOn, int nOffsetMa, unsigned uMinMa, unsigned uMaxMa, unsigned uPort)
{
    // Switching the limits off brings back 20 to 32 and ignores both bounds, but the offset is
    // still taken over.
    const SLimits stLimits = bOn ? SLimits{uMinMa, uMaxMa} : SLimits();
    if (!stLimits.IsValid())
    {
        return HWSDK_FAILURE;
    }
    // Only stores the values. The chip keeps its current until the next HWSDK_SlicSetCurrent.
    return OnPorts(uPort, IsSlic, [&](SPort& rstPort) {
        rstPort.m_stLimits = stLimits;
        rstPort.m_nOffsetMa = nOffsetMa;
        return true;
    });
}

EHwSdkResult HWSDK_SlicSetRingAmplitude(ESlicRingAmplitude eAmplitude, unsigned uPort)
{
    return OnPorts(uPort, IsSlic, Chip(&CDuSlic::SetRingAmplitude, eAmplitude));
}

EHwSdkResult HWSDK_SlicTtxConfig(ETtxFreq eFrequency, unsigned uPort)
{
    return OnPorts(uPort, IsSlic, Chip(&CDuSlic::TtxConfig, eFrequency));
}

EHwSdkResult HWSDK_SlicSetHookThresholdCurrents(int nPowerDown, int nActive, int nRing, int nAcRingTrip,
                                                int nMessageWaiting, unsigned uPort)
{
    // The braces fill a HookThresholds, so the order must be that of its five places.
    return OnPorts(
        uPort, HasThresholds,
        Chip(&CDuSlic::SetHookThresholdCurrents, {nPowerDown, nActive, nRing, nAcRingTrip, nMessageWaiting}));
}

EHwSdkResult HWSDK_SlicSetMode(ESlicMode eMode, unsigned uPort)
{
    // OnPort does not spread a call over all ports, so the mode is set for one port at a time.
    return OnPort(uPort, IsAny, Chip(&CDuSlic::SetMode, eMode));
}

EHwSdkResult HWSDK_SlicSetPolarity(ESlicPolarity ePolarity, unsigned uPort)
{
    return OnPort(uPort, IsAny, Chip(&CDuSlic::SetPolarity, ePolarity));
}

EHwSdkResult HWSDK_SlicSetCompanding(ESlicCompanding eCompanding, unsigned uPort)
{
    return OnPort(uPort, IsAny, Chip(&CDuSlic::SetCompanding, eCompanding));
}

// CCasTick calls this at each tick of a running phone line, so a long operation on the same port
// delays the tick.
EHwSdkResult HWSDK_SlicReadHookState(EHookState* peState, unsigned uPort)
{
    return OnPort(uPort, IsAny,
                  [&](SPort& rstPort) { return peState != nullptr && rstPort.m_chip->GetHookState(*peState); });
}

EHwSdkResult HWSDK_SlicTtxEnable(ETtxState eState, unsigned uPort)
{
    return OnPort(uPort, IsAny, Chip(&CDuSlic::TtxEnable, eState));
}

EHwSdkResult HWSDK_SlicSetVmwiNeon(ESlicVmwiNeonCmd eCommand, unsigned uPort)
{
    return OnPort(uPort, IsAny, Chip(&CDuSlic::SetVmwiNeon, eCommand));
}

EHwSdkResult HWSDK_SlicGetHookThresholdCurrentsLimits(int* pnPowerDownMin, int* pnPowerDownMax, int* pnActiveMin,
                                                      int* pnActiveMax, int* pnRingMin, int* pnRingMax,
                                                      int* pnAcRingTripMin, int* pnAcRingTripMax,
                                                      int* pnMessageWaitingMin, int* pnMessageWaitingMax,
                                                      unsigned uPort)
{
    // The limits are constants, but they go through OnPort so that only a port whose chip has
    // thresholds answers. Null pointers are skipped without a failure.
    return OnPort(uPort, HasThresholds, [&](SPort&) {
        int* const apnMin[] = {pnPowerDownMin, pnActiveMin, pnRingMin, pnAcRingTripMin, pnMessageWaitingMin};
        int* const apnMax[] = {pnPowerDownMax, pnActiveMax, pnRingMax, pnAcRingTripMax, pnMessageWaitingMax};
        for (size_t u = 0; u < anMAX_HOOK_THRESHOLDS.size(); ++u)
        {
            Give(apnMin[u], 0);
            Give(apnMax[u], anMAX_HOOK_THRESHOLDS[u]);
        }
        return true;
    });
}

EHwSdkResult HWSDK_SlicSetGlobalCurrentLimits(bool bOn, unsigned uMinMa, unsigned uMaxMa)
{
    const SLimits stLimits = bOn ? SLimits{uMinMa, uMaxMa} : SLimits();
    // Invalid limits leave the old ones in force, and the call reports a failure.
    g_stGlobalLimits = stLimits.IsValid() ? stLimits : g_stGlobalLimits;
    return ToResult(stLimits.IsValid());
}

EHwSdkResult HWSDK_SlicGetGlobalMinCurrent(int* pnMa)
{
    return ToResult(Give(pnMa, static_cast<int>(g_stGlobalLimits.m_uMin)));
}

EHwSdkResult HWSDK_SlicGetGlobalMaxCurrent(int* pnMa)
{
    return ToResult(Give(pnMa, static_cast<int>(g_stGlobalLimits.m_uMax)));
}

EHwSdkResult HWSDK_DaaSetCompanding(ESlicCompanding eCompanding, unsigned uPort)
{
    // Goes on after a failure, unlike the calls for SLICs, so one failing DAA does not keep the
    // others from their setting.
    return OnPorts(uPort, IsDaa, Chip(&CDuSlic::SetCompanding, eCompanding), eGO_ON);
}

EHwSdkResult HWSDK_DaaSetGain(ESlicGainDirection eDirection, int nDb, unsigned uPort)
{
    return OnPorts(uPort, IsDaa, Chip(&CDuSlic::SetGain, eDirection, nDb), eGO_ON);
}

EHwSdkResult HWSDK_DaaSetCountry(ESlicCountry eCountry, unsigned uPort)
{
    return OnPorts(uPort, IsDaa, Chip(&CDuSlic::SetConfiguration, eCountry), eGO_ON);
}

} // namespace JxTech
