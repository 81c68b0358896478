/*
 * Checks ISDN line settings as they are registered, loaded or changed, and keeps the current link
 * and channel states that the status tables show. InitializeObjects fills the state maps first,
 * because the rows of those tables are made from their keys. Later the line code reports through
 * the Set methods, which write the maps under m_mutexStatus, tell observers and raise
 * notifications. GetColumnarValue reads the maps under the same mutex. Commands and their two
 * scalars go straight to the auto-configuration of the service.
 */
#include "Isdn/CIsdnProvisionSupplier.h"

#include "ApaSip/CApaSipProvisionUtility.h"
#include "EpAdm/CEpAdmService.h"
#include "Events/IHwConfigEvents.h"
#include "Isdn/CIsdnService.h"
#include "IsdnDevice/IIsdnDevicesCtrl.h"

#include <charconv>
#include <ranges>

namespace JxTech
{

using namespace MixObject;

namespace
{

constexpr SVornMsgInfo ms_stDEPRECATED_MSN{"UsingDeprecatedMsnVariable", 500, eSEV_WARNING};

bool HasOnly(std::string_view text, const char* pszCharacters)
{
    // An empty text passes, so callers that need at least one character check for that themselves.
    return text.find_first_not_of(pszCharacters) == text.npos;
}

// One that is too large for its type is the largest.
std::optional<unsigned> ParseNumber(std::string_view text)
{
    // from_chars leaves its target untouched on overflow, so the preset UINT_MAX survives and
    // later range checks refuse it. It also stops quietly at the first other character, as in
    // "12a", hence the separate check for digits.
    unsigned uNumber = UINT_MAX;
    std::from_chars(text.begin(), text.end(), uNumber);
    return !text.empty() && HasOnly(text, "0123456789") ? std::optional(uNumber) : std::nullopt;
}

// "3-7", or "3".
std::optional<std::pair<unsigned, unsigned>> ParseRange(std::string_view text)
{
    const size_t uHyphen = text.find('-');
    const auto uFirst = ParseNumber(text.substr(0, uHyphen));
    // Without a hyphen, the first number is also the last. "3-" and "-7" give nothing, since one
    // side is empty. The order of the two numbers is left for the caller to check.
    const auto uLast = uHyphen == text.npos ? uFirst : ParseNumber(text.substr(uHyphen + 1));
    return uFirst && uLast ? std::optional(std::pair(*uFirst, *uLast)) : std::nullopt;
}

JxResult ValidateList(std::string_view text, unsigned uHighest, bool bInitializing)
{
    std::vector<unsigned> vecNumbers;
    const JxResult res = CIsdnProvisionSupplier::ParseList(text, uHighest, vecNumbers);
    // During initialization a syntax error is reported as out of range too.
    return JxFailed(res) && bInitializing ? resFE_MIX_VALUE_OUT_OF_RANGE : res;
}

CHardwareInfo::SLine GetLine(unsigned uLineId)
{
    return CHardwareInfo::Instance()->GetLine(uLineId);
}

CString GetLineName(unsigned uLineId)
{
    CString strName;
    const bool bFound = CHardwareInfo::Instance()->GetLineNameFromLineId(uLineId, strName);
    JX_ASSERT(bFound);
    return strName;
}

template <typename TMap>
CVector<CMixValue> GetRows(const TMap& rmap)
{
    // The rows follow the order of the map's keys.
    CVector<CMixValue> vecRows;
    for (const CString& rstrKey : std::views::keys(rmap))
    {
        CMixValue key;
        key.SetString(rstrKey);
        vecRows.Append(key);
    }
    return vecRows;
}

} // namespace

JxResult CIsdnProvisionSupplier::ParseList(std::string_view text, unsigned uHighest, std::vector<unsigned>& rvecNumbers)
{
    std::string strItems(text);
    // Spaces are dropped before splitting, so "1 - 3, 5" reads as "1-3,5" and gives 1, 2, 3, 5. An
    // empty text has no items and gives an empty list with success.
    std::erase(strItems, ' ');
    rvecNumbers.clear();

    std::vector<unsigned> vecNumbers;
    for (const auto item : std::views::split(strItems, ','))
    {
        const auto range = ParseRange({item.begin(), item.end()});
        // Bounds come before order, so with a highest of 30 both "0-3" and "40-35" are out of
        // range, while "5-3" is a syntax error.
        if (range && (std::min(range->first, range->second) < 1 || std::max(range->first, range->second) > uHighest))
        {
            return resFE_MIX_VALUE_OUT_OF_RANGE;
        }
        // Each item must begin above the last number taken. This refuses "1-15,15" as well as
        // "7,3", and keeps the list rising and without duplicates.
        if (!range || range->second < range->first || (!vecNumbers.empty() && range->first <= vecNumbers.back()))
        {
            return resFE_MIX_SYNTAX;
        }
        // The upper end of iota is exclusive, hence the + 1. It cannot overflow, as the check
        // above has limited the number to uHighest.
        std::ranges::copy(std::views::iota(range->first, range->second + 1), std::back_inserter(vecNumbers));
    }
    // The result is handed over only here, so a failure at a later item does not leave the earlier
    // ones behind.
    rvecNumbers = std::move(vecNumbers);
    return resS_OK;
}

CIsdnProvisionSupplier::CIsdnProvisionSupplier(CIsdnService& rService, CEpAdmService& rEpAdm, unsigned uEndpoints)
    : m_rService(rService), m_rEpAdm(rEpAdm), m_uEndpoints(uEndpoints)
{
    Initialize(&rService);
}

void CIsdnProvisionSupplier::InitializeObjects()
{
    const std::vector<CHardwareInfo::SLine> vecLines = CHardwareInfo::Instance()->GetIsdnLinesInfo();
    std::vector<CHardwareInfo::SLine> vecBri;
    std::vector<CHardwareInfo::SLine> vecPri;
    for (const CHardwareInfo::SLine& rstLine : vecLines)
    {
        (rstLine.m_uType == CHardwareInfo::eLINE_BRI ? vecBri : vecPri).push_back(rstLine);
        // Links start as down, so the first report of a link that is up counts as a change.
        m_mapPhysical[rstLine.m_strName] = m_mapSignaling[rstLine.m_strName] = false;
        for (unsigned uBChannel = 1; uBChannel <= rstLine.m_vecChannels.size(); ++uBChannel)
        {
            m_mapChannels[NameChannel(rstLine.m_strName, uBChannel)] = eB_DISABLED;
        }
        // Channel ids count from 1 across the endpoints of the line engine: with 32 endpoints, a
        // line with the ids 25 to 40 has 8 channels unserved. One notification per line carries
        // that number.
        const auto nUnserved = std::ranges::count_if(
            rstLine.m_vecChannels, [this](const auto& rstChannel) { return rstChannel.m_uId > m_uEndpoints; });
        if (nUnserved > 0)
        {
            m_rService.NotifyEvent(eISDN_NOTE_CHANNELS_WITHOUT_DSP, {rstLine.m_strName, static_cast<int>(nUnserved)});
        }
    }
    // Without this control m_uMaxChannels stays 0, which ValidateChannelRange takes as no limit of
    // its own.
    if (const auto spDevices = QueryCtrl<IIsdnDevicesCtrl>("Dcm"))
    {
        spDevices->GetMaxChannelsS(m_uMaxChannels);
    }

    // The keys decide which lines have a row in which table. ValidateColumnar relies on it when it
    // looks a line up in m_bri to learn its type.
    const CVector<CMixKey> vecAllKeys = CApaSipProvisionUtility::GenerateLineKeys(vecLines);
    const CVector<CMixKey> vecBriKeys = CApaSipProvisionUtility::GenerateLineKeys(vecBri);
    const CVector<CMixKey> vecPriKeys = CApaSipProvisionUtility::GenerateLineKeys(vecPri);
    Add(m_pri, &vecPriKeys);
    Add(m_priInterop, &vecPriKeys);
    Add(m_bri, &vecBriKeys);
    Add(m_briInterop, &vecBriKeys);
    Add(m_signaling, &vecAllKeys);
    Add(m_signalingInterop, &vecAllKeys);
    Add(m_physicalLink, &vecAllKeys);
    Add(m_autoConfigure);
    Add(m_cancelAutoConfigure);
    Add(m_autoConfigureStatus, IsdnAutoConfigureStatus, this);
    Add(m_lastAutoConfigureResult, IsdnLastAutoConfigureResult, this);
    Add(m_bearerChannelInfo, IsdnBearerChannelInfo, this, GetRows(m_mapChannels));
    Add(m_signalingChannelInfo, IsdnSignalingChannelInfo, this, GetRows(m_mapSignaling));
    Add(m_physicalLinkInfo, IsdnPhysicalLinkInfo, this, GetRows(m_mapPhysical));

    for (const CIsdnInterfaceConfig& rConfig : GetInterfaceConfigs())
    {
        m_rEpAdm.DisableEndpointWhenLineNotOperationalA(GetLineName(rConfig.GetLineId()),
                                                        IsLinkMonitored(rConfig.GetLineId()));
        // No line is ready until SetPhysicalLinkState reports its link as up.
        m_rEpAdm.SetLineReadyA(GetCallInterfaceId(rConfig.GetLineId()), false);
        ApplyDeviceConfig(rConfig);
    }
    CHardwareInfo::Instance()->RefreshIsdnLineInfo();
}

// Checks

JxResult CIsdnProvisionSupplier::ValidateColumnar(SUnalignedUInt16, const CMixKey& rKey, SUnalignedUInt16 uColumnar,
                                                  const CMixValue& rOld, CMixValue& rNew,
                                                  CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing)
{
    using CProtocol = CMixOwnerColumnar_Isdn_SignalingChannel_Protocol;

    // True for a change requested at run time. Only such a change can be refused for its channel
    // range, warn about the old MSN variables or ask for a restart.
    const bool bNormal = !bRegistering && !bInitializing;
    JxResult res = resS_OK;
    switch (uColumnar)
    {
    case IsdnPrimaryRateInterfaceChannelRange:
        res = ValidateChannelRange(rNew, !bNormal);
        break;
    case IsdnPrimaryRateInterfaceIncomingChannelRange:
    case IsdnPrimaryRateInterfaceOutgoingChannelRange:
        res = bRegistering ? resS_OK : ValidateList(rNew.GetText(), uHIGHEST_CHANNEL, bInitializing);
        break;
    case IsdnSignalingChannelAcceptedProgressCauses:
    case IsdnSignalingChannelAcceptedStatusCauses:
        res = ValidateList(rNew.GetText(), uHIGHEST_CAUSE, bInitializing);
        break;
    case IsdnBasicRateInterfaceMsn:
        res = HasOnly(rNew.GetText(), "0123456789, ") ? resS_OK : resFE_MIX_SYNTAX;
        break;
    case IsdnBasicRateInterfaceMsn2:
    case IsdnBasicRateInterfaceMsn3:
        res = HasOnly(rNew.GetText(), "0123456789*#") ? resS_OK : resFE_MIX_SYNTAX;
        if (!bNormal || rNew.GetText().empty()) // An exported script names them for each line.
        {
            break;
        }
        // The reply carries the warning even when the request only validates. The notification is
        // sent only when the value is really being set.
        BuildReply(rReply, ms_stDEPRECATED_MSN, {rKey[0]->GetText()});
        if (!rReply.m_bValidateOnly)
        {
            m_rService.Notify(ms_stDEPRECATED_MSN, {rKey[0]->GetText()});
        }
        break;
    case IsdnSignalingChannelProtocol:
        // Only BRI lines have a row in m_bri, and they accept no protocols but these two.
        if (m_bri.GetRow(&rKey) != nullptr && rNew.GetInt32() != CProtocol::eDss1 &&
            rNew.GetInt32() != CProtocol::eQSig)
        {
            res = resFE_MIX_VALUE_OUT_OF_RANGE;
        }
        break;
    }
    // Only an accepted value that differs from the old one asks for a restart. The |= keeps what
    // other settings in the same request have already asked for.
    rReply.m_bNeedRestart |= bNormal && JxSucceeded(res) && !(rOld == rNew);
    return res;
}

// A stored range may be that of other hardware: it is corrected, not refused.
JxResult CIsdnProvisionSupplier::ValidateChannelRange(CMixValue& rNew, bool bCorrect) const
{
    // A hyphen is required here, unlike in a list: "5" alone counts as no range.
    const auto range = rNew.GetText().find('-') == std::string_view::npos ? std::nullopt : ParseRange(rNew.GetText());
    auto [uFirst, uLast] = range.value_or(std::pair(1u, uHIGHEST_CHANNEL));
    const unsigned uMaxCount = m_uMaxChannels == 0 ? uHIGHEST_CHANNEL : m_uMaxChannels;
    if (bCorrect)
    {
        uFirst = std::clamp(uFirst, 1u, uHIGHEST_CHANNEL);
        // A last channel that is too high or below the first shrinks the range to its first
        // channel, so "5-40" becomes "5-5". A valid one is cut to the permitted count: with a
        // maximum of 15, "1-30" becomes "1-15". A text that is no range starts from 1-30 and is
        // cut likewise.
        uLast = uLast > uHIGHEST_CHANNEL || uLast < uFirst ? uFirst : std::min(uLast, uFirst + uMaxCount - 1);
        rNew.SetText(std::to_string(uFirst) + '-' + std::to_string(uLast));
        return resS_OK;
    }
    // With a maximum of 15, "1-15" passes (15 - 1 is below 15) and "1-16" does not. The order is
    // tested before subtracting because the unsigned difference of a reversed range would wrap.
    // Such a range, if within bounds, ends as a syntax error below.
    if (range && (uFirst == 0 || uLast > uHIGHEST_CHANNEL || (uLast >= uFirst && uLast - uFirst >= uMaxCount)))
    {
        return resFE_MIX_VALUE_OUT_OF_RANGE;
    }
    return range && uLast >= uFirst ? resS_OK : resFE_MIX_SYNTAX;
}

// Auto-configuration

JxResult CIsdnProvisionSupplier::ExecuteCommand(SUnalignedUInt16 uCommand, const CMixValue&, CVornConfigRequestInfo&)
{
    // Success says nothing about the outcome of the run, which is read through the two scalars.
    uCommand == IsdnAutoConfigure ? m_rService.GetAutoConfig().StartA() : m_rService.GetAutoConfig().StopA();
    return resS_OK;
}

JxResult CIsdnProvisionSupplier::GetScalarValue(SUnalignedUInt16 uScalar, CMixValue& rValue)
{
    // The symbols go in hundreds.
    const CIsdnAutoConfig& rAutoConfig = m_rService.GetAutoConfig();
    // The status is 100 when idle and 200 during a run. The result is 100 for eNONE, 200 for
    // eSUCCESS, 300 for eFAIL and 400 for eABORTED, so the order of EResult is part of the
    // interface.
    rValue.SetInt32(100 * (1 + (uScalar == IsdnAutoConfigureStatus ? int{rAutoConfig.IsInProgress()}
                                                                   : int{rAutoConfig.GetLastResult()})));
    return resS_OK;
}

// States

JxResult CIsdnProvisionSupplier::GetColumnarValue(SUnalignedUInt16 uTable, const CMixValue& rRow, SUnalignedUInt16,
                                                  CMixValue& rValue)
{
    enum : int32_t
    {
        nIDLE = 100,
        nIN_USE = 200,
        nMAINTENANCE = 300,
        nERROR = 400,
        nDISABLED = 500,
        nUP = 100,
        nDOWN = 200
    };
    // Indexed by EBChanState: a change to the order or number of its values must be repeated here.
    static constexpr int32_t anCHANNEL[] = {nDISABLED, nIDLE, nIN_USE, nIN_USE, nIN_USE, nMAINTENANCE, nERROR};
    // Indexed by the bool of the link maps, so down comes first.
    static constexpr int32_t anLINK[] = {nDOWN, nUP};

    // Generic, because channels and links have maps of different types.
    const auto read = [&](const auto& rmapStates, const int32_t* pnSymbols) {
        const CMutexLock lock(m_mutexStatus);
        const auto it = rmapStates.find(CString(rRow.GetText()));
        if (it == rmapStates.end())
        {
            return resFE_MIX_ROW_NOT_FOUND;
        }
        rValue.SetInt32(pnSymbols[it->second]);
        return resS_OK;
    };
    return uTable == IsdnBearerChannelInfo
               ? read(m_mapChannels, anCHANNEL)
               : read(uTable == IsdnPhysicalLinkInfo ? m_mapPhysical : m_mapSignaling, anLINK);
}

CCallInterfaceId CIsdnProvisionSupplier::GetCallInterfaceId(unsigned uLineId)
{
    return {GetLineName(uLineId), CCallInterfaceId::nINT_TYPE_ISDN};
}

void CIsdnProvisionSupplier::SetBChannelState(unsigned uLineId, unsigned uBChannel, EBChanState eState)
{
    const CString strLine = GetLineName(uLineId);
    const CMutexLock lock(m_mutexStatus);
    // Repeating the same state is silent.
    if (std::exchange(m_mapChannels[NameChannel(strLine, uBChannel)], eState) != eState)
    {
        // This depends on the order of EBChanState. A step from one used state to another is still
        // a change and sends the used notification again; any state outside the range sends the
        // free one.
        const bool bUsed = eState >= eB_SETTING_UP && eState <= eB_CLEARING;
        m_rService.NotifyEvent(bUsed ? eISDN_NOTE_CHANNEL_USED : eISDN_NOTE_CHANNEL_FREE,
                               {strLine, static_cast<int>(uBChannel)});
    }
}

bool CIsdnProvisionSupplier::SetLink(TLinks& rmapLinks, unsigned uLineId, bool bUp,
                                     void (IIsdnStateChangeObserver::*pfnTell)(unsigned, bool))
{
    // Held during the callbacks, so that RemoveStateChangeObserver, called on another thread,
    // returns only when no observer is being called.
    const CMutexLock lock(m_mutexStatus);
    // Observers hear every report, even one that repeats the known state, and they hear it before
    // the map is updated. Only the return value tells whether the state is new.
    for (IIsdnStateChangeObserver* const pObserver : m_vecpObservers)
    {
        if (pObserver != nullptr)
        {
            (pObserver->*pfnTell)(uLineId, bUp);
        }
    }
    return std::exchange(rmapLinks[GetLineName(uLineId)], bUp) != bUp;
}

void CIsdnProvisionSupplier::SetSignalingState(unsigned uLineId, bool bUp)
{
    if (SetLink(m_mapSignaling, uLineId, bUp, &IIsdnStateChangeObserver::OnSignalingStateChanged))
    {
        m_rService.NotifyEvent(bUp ? eISDN_NOTE_SIGNALING_UP : eISDN_NOTE_SIGNALING_DOWN, {GetLineName(uLineId)});
    }
}

void CIsdnProvisionSupplier::SetPhysicalLinkState(unsigned uLineId, bool bUp)
{
    if (!SetLink(m_mapPhysical, uLineId, bUp, &IIsdnStateChangeObserver::OnPhysicalLinkStateChanged))
    {
        return;
    }
    const CHardwareInfo::SLine stLine = GetLine(uLineId);
    // Only BRI ports have this event, which names the port by its location and not by its line.
    if (stLine.m_uType == CHardwareInfo::eLINE_BRI)
    {
        GetEventDispatcher<CHwConfigEventsDispatcher>().EvIsdnPortStatusChangedA(stLine.m_uLocationId);
    }
    m_rEpAdm.SetLineReadyA(GetCallInterfaceId(uLineId), bUp);
    m_rService.NotifyEvent(bUp ? eISDN_NOTE_LINK_UP : eISDN_NOTE_LINK_DOWN, {stLine.m_strName});
}

unsigned CIsdnProvisionSupplier::AddStateChangeObserver(IIsdnStateChangeObserver* pObserver)
{
    const CMutexLock lock(m_mutexStatus);
    // The first free place is used again, otherwise the end: after handle 1 of 0, 1 and 2 is
    // removed, the next observer gets 1. The resize below therefore only ever grows the vector.
    const size_t uHandle = std::ranges::find(m_vecpObservers, nullptr) - m_vecpObservers.begin();
    m_vecpObservers.resize(std::max(m_vecpObservers.size(), uHandle + 1));
    m_vecpObservers[uHandle] = pObserver;
    return uHandle;
}

void CIsdnProvisionSupplier::RemoveStateChangeObserver(unsigned uHandle)
{
    const CMutexLock lock(m_mutexStatus);
    if (JX_ASSERT(uHandle < m_vecpObservers.size()))
    {
        // The place is emptied, not erased, because erasing would shift the handles of the
        // observers behind it.
        m_vecpObservers[uHandle] = nullptr;
    }
}

} // namespace JxTech
