/*
 * Reads the configuration rows of ISDN lines into the settings for the signalling stack, stores
 * settings back into those rows, and programs the line's driver. Access to the rows goes through
 * CLineRows, which locks the supplier's mutex and finds a column by its number in whichever table
 * has it. A full read goes from the common settings to signalling and then to BRI or PRI, as the
 * BRI step amends what signalling has set. SaveDeviceConfig changes only the rows and
 * ApplyDeviceConfig only the driver, so a caller that wants both has to call both.
 */
#include "Isdn/CIsdnProvisionSupplier.h"

#include "ApaSip/CApaSipProvisionUtility.h"
#include "DcmCore/CDriverParser.h"
#include "Isdn/CIsdnService.h"

#include <ranges>

namespace JxTech
{

// A column that BRI and PRI lines have alike, each in a table of their own.
#define EITHER(column) Either(IsdnBasicRateInterface##column, IsdnPrimaryRateInterface##column)

using namespace MixObject;

namespace
{

using C = CIsdnInterfaceConfig;

constexpr SVornMsgInfo ms_stINVALID_CLOCK_MODE{"InvalidClockMode", 305, eSEV_WARNING};
// A line with exactly this many channels gets its timeslots shifted by one in GetStackChannel.
constexpr unsigned uT1_CHANNELS = 23;
constexpr int nSYMBOL_STEP = 100;

// By the order of their symbols.
constexpr EIsdnLocation ms_aeLOCATIONS[] = {eLOCATION_USER, eLOCATION_PRIVATE_LOCAL, eLOCATION_PUBLIC_LOCAL,
                                            eLOCATION_TRANSIT, eLOCATION_INTERNATIONAL};
// DSS1 stands here in its PRI form for both kinds of line; ReadBri exchanges it for the BRI form
// afterwards.
constexpr ESwitchType ms_aePROTOCOLS[] = {eSWITCH_DSS1_PRI, eSWITCH_DMS100, eSWITCH_NI2, eSWITCH_5ESS, eSWITCH_QSIG};
constexpr EIsdnIeLayer1Protocol ms_aeLAWS[] = {eLAYER1_G711_ALAW, eLAYER1_G711_ULAW};
constexpr EIsdnIeTypeOfNumber ms_aeTONS[] = {eTON_UNKNOWN,          eTON_INTERNATIONAL, eTON_NATIONAL,
                                             eTON_NETWORK_SPECIFIC, eTON_SUBSCRIBER,    eTON_ABBREVIATED};
constexpr EIsdnIeNumberingPlan ms_aeNPIS[] = {eNPI_UNKNOWN, eNPI_ISDN_TELEPHONY,    eNPI_DATA,
                                              eNPI_TELEX,   eNPI_NATIONAL_STANDARD, eNPI_PRIVATE};
// The last two symbols give the same screening value, so the value alone can't tell them apart;
// ReadSignaling looks at the index as well.
constexpr EIsdnIeScreening ms_aeSIS[] = {eSCREENING_NOT_SCREENED, eSCREENING_PASSED, eSCREENING_FAILED,
                                         eSCREENING_NETWORK_PROVIDED, eSCREENING_NETWORK_PROVIDED};

// Maps a B channel, counted from 1, to the channel number of the stack. On BRI, channels 1 and 2
// become 0 and 1. On PRI it is the channel's timeslot, plus one if the line has 23 channels: there
// timeslot 0 becomes 1, while with 30 channels timeslot 17 stays 17. The caller must keep
// uBChannel between 1 and the number of channels, because it indexes the vector.
unsigned GetStackChannel(const CHardwareInfo::SLine& rstLine, unsigned uBChannel)
{
    const auto& rvecChannels = rstLine.m_vecChannels;
    return rstLine.m_uType == CHardwareInfo::eLINE_BRI
               ? uBChannel - 1
               : rvecChannels[uBChannel - 1].m_uTimeslot + (rvecChannels.size() == uT1_CHANNELS);
}

// These two answer what has gone wrong; nothing when all is well.
CString Write(CDriverParser& rDriver, const char* pszKey, const CString& rstrValue, const char* pszName)
{
    return rDriver.SetScalarValue(pszKey, rstrValue.CStr())
               ? CString()
               : CString("Failed to set ") + pszName + " (" + rstrValue + ')';
}

// Programs the port while its line is off. The line is still off on return, whether or not there
// was an error, so the caller has to switch it on again.
CString ProgramPort(CDriverParser& rDriver, const C& rConfig)
{
    // Both tables are indexed by enum values, so their order must follow ECoding and EFraming. The
    // empty entries belong to the NONE values, which are refused before the tables are used. The
    // blank after the coding separates the two words: B8ZS and ESF yield "B8ZS ESF".
    constexpr const char* apszCODINGS[] = {"", "B8ZS ", "HDB3 ", "AMI "};
    constexpr const char* apszFRAMINGS[] = {"", "SF", "ESF", "CRC4", "!CRC4"};

    if (!rDriver.SetScalarValue("activation", "off"))
    {
        return "Failed to deactivate the line";
    }
    if (rConfig.m_eEndpointType == C::eENDPOINT_NONE)
    {
        return "Invalid port mode configuration";
    }

    const bool bNetwork = rConfig.IsNetworkSide();
    // The network side is clock master unless it is set to slave. The user side is master only if
    // set so, and only on PRI: a BRI port in TE mode runs as slave even when the configuration
    // says master.
    const bool bMaster =
        bNetwork ? rConfig.m_eClock != C::eCLOCK_SLAVE : rConfig.m_eClock == C::eCLOCK_MASTER && !rConfig.IsBasicRate();
    const bool bNetworkPins = rConfig.m_ePinout == C::ePINOUT_AUTO ? bNetwork : rConfig.m_ePinout == C::ePINOUT_NT;
    CString strError;
    // Once a write has failed, the later ones are skipped and strError keeps the first failure.
    const auto write = [&](const char* pszKey, const CString& rstrValue, const char* pszName) {
        strError = strError.IsEmpty() ? Write(rDriver, pszKey, rstrValue, pszName) : strError;
    };
    write("port_mode", bNetwork ? "NT" : "TE", "port mode");
    write("clock_mode", bMaster ? "master" : "slave", "clock mode");
    if (!strError.IsEmpty())
    {
        return strError;
    }
    write("port_pinout", bNetworkPins ? "NT" : "TE", "port pinout");
    if (rConfig.IsBasicRate())
    {
        // Only the pinout can have failed at this point, since errors of the two earlier writes
        // have already returned. Clearing the text also lets T3 be written, which the lambda would
        // otherwise skip.
        strError.EraseAll(); // Not every BRI port can change its pins.
    }
    else if (rConfig.m_eCoding == C::eCODING_NONE || rConfig.m_eFraming == C::eFRAMING_NONE)
    {
        return "Invalid line mode configuration";
    }
    else
    {
        write("line_mode", CString(apszCODINGS[rConfig.m_eCoding]) + apszFRAMINGS[rConfig.m_eFraming], "line mode");
    }
    write("T3", std::to_string(rConfig.m_uT3Ms).c_str(), "timer T3");
    return strError;
}

// Traces the error, if there is one, and returns true only for an empty text, so callers can pass
// the result on as their own success.
bool Report(const CHardwareInfo::SLine& rstLine, const char* pszAction, const CString& rstrError)
{
    if (!rstrError.IsEmpty())
    {
        VornDiagnosticTrace(ePACKAGE_ISDN_PROV, eTRACE_ERROR, "%s ISDN device %s: %s", rstLine.m_strName.CStr(),
                            pszAction, rstrError.CStr());
    }
    return rstrError.IsEmpty();
}

} // namespace

// One line's rows of all tables. It holds the supplier's mutex.
class CIsdnProvisionSupplier::CLineRows
{
public:
    // The hardware data is fetched before the mutex is locked, because m_stLine is declared ahead
    // of m_lock. The lock lasts as long as the object, so the row pointers must not be used beyond
    // its life.
    CLineRows(CIsdnProvisionSupplier& rOwner, unsigned uLineId)
        : m_stLine(CHardwareInfo::Instance()->GetLine(uLineId)), m_lock(rOwner.GetMutex())
    {
        CMixKey key;
        CApaSipProvisionUtility::LineIdToMixKey(uLineId, &key);
        for (const CMixOwnerTableBase* const pTable : std::initializer_list<CMixOwnerTableBase*>{
                 &rOwner.m_pri, &rOwner.m_priInterop, &rOwner.m_bri, &rOwner.m_briInterop, &rOwner.m_signaling,
                 &rOwner.m_signalingInterop, &rOwner.m_physicalLink})
        {
            // A table without a row for this line is left out, and Find won't see its columns.
            if (CMixOwnerRowBase* const pRow = pTable->GetRow(&key))
            {
                m_vecpRows.push_back(pRow);
            }
        }
    }

    bool IsBri() const { return m_stLine.m_uType == CHardwareInfo::eLINE_BRI; }
    uint16_t Either(uint16_t uOfBri, uint16_t uOfPri) const { return IsBri() ? uOfBri : uOfPri; }

    bool IsOn(uint16_t uColumn) const { return Get(uColumn).GetBool(); }
    unsigned Number(uint16_t uColumn) const { return Get(uColumn).GetUInt32(); }
    CString Text(uint16_t uColumn) const { return CString(Get(uColumn).GetText()); }

    // The symbols of a column go in hundreds.
    template <typename TEnum = int>
    TEnum Choice(uint16_t uColumn, int nFirst = 0) const
    {
        // Symbol 100 becomes 0 and 300 becomes 2, ready for use as an enum value or as an index
        // into the tables above. As a bool, 100 is false and 200 is true. nFirst is for enums
        // whose first selectable value isn't 0.
        return static_cast<TEnum>(Get(uColumn).GetInt32() / nSYMBOL_STEP - 1 + nFirst);
    }

    std::vector<unsigned> List(uint16_t uColumn, unsigned uHighest) const
    {
        std::vector<unsigned> vecNumbers;
        ParseList(Text(uColumn), uHighest, vecNumbers);
        return vecNumbers;
    }

    // Past the checks, and without a need to restart.
    template <typename TCell, typename TValue>
    void Store(uint16_t uColumn, TValue value) const
    {
        // A cell that already has the value is not set again. TCell must be the real type of the
        // column's cell, as static_cast does not check it.
        if (auto* const pCell = static_cast<TCell*>(Find(uColumn)); pCell != nullptr && pCell->Get() != value)
        {
            pCell->Set(value, true);
        }
    }

    // The inverse of Choice, but without its shift: 0 is stored as 100 and 2 as 300. For an enum
    // that doesn't start at 0 the caller subtracts the first value itself.
    void StoreChoice(uint16_t uColumn, int nChoice) const
    {
        Store<CMixOwnerInt32Columnar>(uColumn, (nChoice + 1) * nSYMBOL_STEP);
    }

    void ReadInterface(C& rConfig) const;
    void ReadSignaling(C& rConfig) const;
    void ReadBri(C& rConfig) const;
    void ReadPri(C& rConfig) const;

    const CHardwareInfo::SLine m_stLine;

private:
    // Takes the first row that has the column, so callers needn't know its table, but column
    // numbers must differ between the tables. A column that none of the line's rows has trips the
    // assertion; hence the use of Either, or a test of IsBri, before reading a column that belongs
    // to one kind of line.
    CMixOwnerColumnarBase* Find(uint16_t uColumn) const
    {
        const auto it = std::ranges::find_if(
            m_vecpRows, [=](CMixOwnerRowBase* pRow) { return pRow->GetColumnar(uColumn) != nullptr; });
        return JX_ASSERT(it != m_vecpRows.end()) ? (*it)->GetColumnar(uColumn) : nullptr;
    }

    CMixValue Get(uint16_t uColumn) const
    {
        CMixValue value;
        if (const CMixOwnerColumnarBase* const pCell = Find(uColumn))
        {
            pCell->GetValue(uColumn, false, nullptr, &value);
        }
        return value;
    }

    const CMutexLock m_lock;
    std::vector<CMixOwnerRowBase*> m_vecpRows;
};

void CIsdnProvisionSupplier::CLineRows::ReadInterface(C& rConfig) const
{
    using CClip = CMixOwnerColumnar_Isdn_BasicRateInterface_ClipEnable;

    // Lines count from 1, the interfaces of the stack from 0.
    rConfig.m_nIfNum = m_stLine.m_uId - 1;
    rConfig.m_strDevice = m_stLine.m_strSignalingDevice;
    for (unsigned uBChannel = 1; uBChannel <= m_stLine.m_vecChannels.size(); ++uBChannel)
    {
        rConfig.m_vecLineChannels.push_back(GetStackChannel(m_stLine, uBChannel));
    }
    // Must be read before the CLIP setting below, which asks for the side of the line.
    rConfig.m_eEndpointType = Choice<C::EEndpointType>(EITHER(EndpointType));
    rConfig.m_eLocation = ms_aeLOCATIONS[Choice(EITHER(NetworkLocation))];
    rConfig.m_bOverlapDialing = IsOn(EITHER(OverlapDialingEnable));
    rConfig.m_bInbandDtmfDialing = IsOn(EITHER(InbandDtmfDialingEnable));
    rConfig.m_bSignalIe = IsOn(EITHER(SignalInformationElementEnable));
    rConfig.m_bInbandToneGeneration = IsOn(EITHER(InbandToneGenerationEnable));
    rConfig.m_ePreferredEncoding = ms_aeLAWS[Choice(EITHER(PreferredEncodingScheme))];
    rConfig.m_eFallbackEncoding = ms_aeLAWS[Choice(EITHER(FallbackEncodingScheme))];
    rConfig.m_uMaxActiveCalls = Number(EITHER(MaxActiveCalls));
    rConfig.m_uMaxCallingNameLength = Number(EITHER(CallingNameMaxLength));
    rConfig.m_bExclusiveChannel = IsOn(EITHER(ExclusiveBChannelSelectionEnable));
    rConfig.m_bSendingComplete = IsOn(EITHER(SendingCompleteEnable));
    const int nClip = Get(EITHER(ClipEnable)).GetInt32();
    // With eUserOnly, CLIP is on for the user side and off for the network side. Otherwise only
    // eEnable turns it on.
    rConfig.m_stCalling = {nClip == CClip::eUserOnly ? !rConfig.IsNetworkSide() : nClip == CClip::eEnable,
                           IsOn(EITHER(ClirEnable)), IsOn(EITHER(ClirOverrideEnable))};
    rConfig.m_bRestartOnStartup = IsOn(EITHER(SendRestartOnStartupEnable));
    rConfig.m_stProgressIn = {IsOn(EITHER(InteropProgressIndicatorInSetupEnable)),
                              IsOn(EITHER(InteropProgressIndicatorInSetupAckEnable)),
                              IsOn(EITHER(InteropProgressIndicatorInCallProgressForSetupEnable)),
                              IsOn(EITHER(InteropProgressIndicatorInProgressEnable)),
                              IsOn(EITHER(InteropProgressIndicatorInAlertingEnable)),
                              IsOn(EITHER(InteropProgressIndicatorInConnectEnable))};
    rConfig.m_uFacilityWaitingDelayMs = Number(EITHER(InteropMaximumFacilityWaitingDelay));
    rConfig.m_bImplicitInbandInfo = IsOn(EITHER(InteropUseImplicitInbandInfoEnable));
    // The physical link table serves both kinds of line, so these two columns need no EITHER.
    rConfig.m_eClock = Choice<C::EClock>(IsdnPhysicalLinkClockMode);
    rConfig.m_uT3Ms = Number(IsdnPhysicalLinkL1TimerT3);
}

void CIsdnProvisionSupplier::CLineRows::ReadSignaling(C& rConfig) const
{
    rConfig.m_eSwitchType = ms_aePROTOCOLS[Choice(IsdnSignalingChannelProtocol)];
    rConfig.m_bFacilityServices = IsOn(IsdnSignalingChannelFacilityServicesEnable);
    rConfig.m_bPermanentLink = Choice<bool>(IsdnSignalingChannelLinkEstablishment);
    rConfig.m_eAocESupport = Choice<C::EAocESupport>(IsdnSignalingChannelAocESupport);
    rConfig.m_eCallRerouting = Choice<C::ECallRerouting>(IsdnSignalingChannelCallReroutingBehavior);
    rConfig.m_stConnected = {IsOn(IsdnSignalingChannelColpEnable), IsOn(IsdnSignalingChannelColrEnable),
                             IsOn(IsdnSignalingChannelColrOverrideEnable)};
    rConfig.m_bOutgoingNotify = IsOn(IsdnSignalingChannelOutgoingNotifyEnable);
    // The field holds milliseconds: a column value of 5 gives 5000.
    rConfig.m_uAutoCancelTimeoutMs = 1000 * Number(IsdnSignalingChannelAutoCancelTimeout);
    // Inverted: the first symbol, 100, reads as false and thus gives graceful maintenance, while
    // 200 turns it off.
    rConfig.m_bGracefulMaintenance = !Choice<bool>(IsdnSignalingChannelMaintenanceServiceCallTermination);
    rConfig.m_vecAcceptedStatusCauses = List(IsdnSignalingChannelAcceptedStatusCauses, uHIGHEST_CAUSE);
    rConfig.m_vecAcceptedProgressCauses = List(IsdnSignalingChannelAcceptedProgressCauses, uHIGHEST_CAUSE);
    rConfig.m_eSendProgress = Choice<C::ESendProgress>(IsdnSignalingChannelSendIsdnProgress);
    rConfig.m_bInbandProgressOnly = Choice<bool>(IsdnSignalingChannelSendProgressIndicatorIE);
    rConfig.m_eCalledTon = ms_aeTONS[Choice(IsdnSignalingChannelDefaultCalledTon)];
    rConfig.m_eCalledNpi = ms_aeNPIS[Choice(IsdnSignalingChannelDefaultCalledNpi)];
    rConfig.m_eCallingTon = ms_aeTONS[Choice(IsdnSignalingChannelDefaultCallingTon)];
    rConfig.m_eCallingNpi = ms_aeNPIS[Choice(IsdnSignalingChannelDefaultCallingNpi)];
    rConfig.m_eCallingPi = Choice<EIsdnIePresentation>(IsdnSignalingChannelDefaultCallingPi);
    rConfig.m_eCallingSi = ms_aeSIS[Choice(IsdnSignalingChannelDefaultCallingSi)];
    // Symbol 500 has index 4, which lies above eSCREENING_NETWORK_PROVIDED, 3 in Q.931. Symbol 400
    // has index 3 and leaves the flag false, though both give the same m_eCallingSi.
    rConfig.m_bCallingSiByContext = Choice(IsdnSignalingChannelDefaultCallingSi) > eSCREENING_NETWORK_PROVIDED;
    rConfig.m_uCallProceedingDelayMs = Number(IsdnSignalingChannelInteropCallProceedingDelay);
    // A delay of 0 means no delay at all, so the flag follows from the number.
    rConfig.m_bCallProceedingDelay = rConfig.m_uCallProceedingDelayMs != 0;
    rConfig.m_eNameDelivery = Choice<C::ENameDelivery>(IsdnSignalingChannelInteropCallingNameDelivery);
    rConfig.m_bRingbackWithoutMedia = IsOn(IsdnSignalingChannelInteropInteropPlayLocalRingbackWhenNoMediaStream);
}

void CIsdnProvisionSupplier::CLineRows::ReadBri(C& rConfig) const
{
    rConfig.m_eIfType = eISDN_IF_TYPE_BRI;
    // Relies on ReadSignaling having set the switch type before. Protocols other than DSS1 stay as
    // they were read.
    rConfig.m_eSwitchType = rConfig.IsDss1() ? eSWITCH_DSS1_BRI : rConfig.m_eSwitchType;
    rConfig.m_eConnectionType = Choice<C::EConnectionType>(IsdnBasicRateInterfaceConnectionType);
    rConfig.m_bKeepTei = Choice<bool>(IsdnBasicRateInterfaceTeiNegotiation);
    rConfig.m_bTeiBroadcastInPtp = IsOn(IsdnBasicRateInterfaceInteropAllowTeiBroadcastInPtpEnable);
    rConfig.m_strHookFlashKeypad = Text(IsdnBasicRateInterfaceHookFlashKeypad);
    rConfig.m_uKeypadTimeoutMs = 1000 * Number(IsdnBasicRateInterfaceKeypadReceptionTimeout);

    // This column may list several numbers. Blanks go first and empty parts are dropped: "555
    // 1234,,200" gives 5551234 and 200. The other two MSN columns are taken whole, without
    // splitting.
    std::string strMsns(Text(IsdnBasicRateInterfaceMsn).View());
    std::erase(strMsns, ' ');
    for (const auto number : std::views::split(strMsns, ','))
    {
        if (!number.empty())
        {
            rConfig.m_vecMsns.emplace_back(std::string_view(number.begin(), number.end()));
        }
    }
    rConfig.m_vecMsns.push_back(Text(IsdnBasicRateInterfaceMsn2));
    rConfig.m_vecMsns.push_back(Text(IsdnBasicRateInterfaceMsn3));
}

void CIsdnProvisionSupplier::CLineRows::ReadPri(C& rConfig) const
{
    // E1 or T1 is not a setting here but follows from the number of channels the hardware reports.
    rConfig.m_eIfType = m_stLine.m_vecChannels.size() == uHIGHEST_CHANNEL ? eISDN_IF_TYPE_PRI_E1 : eISDN_IF_TYPE_PRI_T1;
    rConfig.m_eConnectionType = C::ePOINT_TO_POINT;
    rConfig.m_vecIncomingChannels = List(IsdnPrimaryRateInterfaceIncomingChannelRange, uHIGHEST_CHANNEL);
    rConfig.m_vecOutgoingChannels = List(IsdnPrimaryRateInterfaceOutgoingChannelRange, uHIGHEST_CHANNEL);
    rConfig.m_ePinout = Choice<C::EPinout>(IsdnPrimaryRateInterfacePortPinout);
    // The shift makes symbol 100 mean eB8ZS, and eSF below, so that no symbol stands for the NONE
    // values, which ProgramPort refuses on a PRI line.
    rConfig.m_eCoding = Choice<C::ECoding>(IsdnPrimaryRateInterfaceLineCoding, C::eB8ZS);
    rConfig.m_eFraming = Choice<C::EFraming>(IsdnPrimaryRateInterfaceLineFraming, C::eSF);
}

std::vector<C> CIsdnProvisionSupplier::GetInterfaceConfigs()
{
    std::vector<C> vecConfigs;
    for (const CHardwareInfo::SLine& rstLine : CHardwareInfo::Instance()->GetIsdnLinesInfo())
    {
        // Built anew for each line, so the mutex is free between two lines and is not held over
        // the whole list.
        const CLineRows rows(*this, rstLine.m_uId);
        C& rConfig = vecConfigs.emplace_back();
        rows.ReadInterface(rConfig);
        rows.ReadSignaling(rConfig);
        rows.IsBri() ? rows.ReadBri(rConfig) : rows.ReadPri(rConfig);
    }
    return vecConfigs;
}

std::vector<SBearerChannelInfo> CIsdnProvisionSupplier::GetBearerChannelInfos(unsigned uLineId)
{
    const CLineRows rows(*this, uLineId);
    const CHardwareInfo::SLine& rstLine = rows.m_stLine;
    // Stays at its defaults on a BRI line. Its channel lists are then empty, which makes both
    // channels usable in both directions below.
    C config;
    if (!rows.IsBri())
    {
        rows.ReadPri(config);
    }

    std::vector<SBearerChannelInfo> vecInfos;
    for (const unsigned uBChannel :
         rows.IsBri() ? std::vector{1u, 2u} : rows.List(IsdnPrimaryRateInterfaceChannelRange, uHIGHEST_CHANNEL))
    {
        // The configured range may name channels that the line doesn't have, and a channel's
        // endpoint may lie beyond m_uEndpoints; both are left out. The size test must stay in
        // front, as it guards the index in the second one.
        if (uBChannel <= rstLine.m_vecChannels.size() && rstLine.m_vecChannels[uBChannel - 1].m_uId <= m_uEndpoints)
        {
            // The search needs lists in ascending order. A channel in both lists or in neither
            // serves both directions: with 1 to 10 incoming and 11 to 20 outgoing, channel 5 is
            // incoming, 15 outgoing and 25 both.
            const bool bIncoming = std::ranges::binary_search(config.m_vecIncomingChannels, uBChannel);
            const bool bOutgoing = std::ranges::binary_search(config.m_vecOutgoingChannels, uBChannel);
            vecInfos.push_back({uLineId - 1, uBChannel, GetStackChannel(rstLine, uBChannel),
                                rstLine.m_vecChannels[uBChannel - 1].m_uId, NameChannel(rstLine.m_strName, uBChannel),
                                bIncoming == bOutgoing ? SBearerChannelInfo::eBOTH
                                : bIncoming            ? SBearerChannelInfo::eINCOMING
                                                       : SBearerChannelInfo::eOUTGOING});
        }
    }
    return vecInfos;
}

IIsdnInterfaceProvision::EAllocation CIsdnProvisionSupplier::GetChannelAllocationStrategy(unsigned uLineId)
{
    const CLineRows rows(*this, uLineId);
    return rows.Choice<EAllocation>(rows.EITHER(ChannelAllocationStrategy));
}

bool CIsdnProvisionSupplier::IsLinkMonitored(unsigned uLineId)
{
    // The temporary keeps the mutex locked until the value has been read.
    return CLineRows(*this, uLineId).IsOn(IsdnPhysicalLinkMonitorLinkStateEnable);
}

// The checks come before the first store, so a refused configuration leaves the rows as they were.
bool CIsdnProvisionSupplier::SaveDeviceConfig(const C& rConfig)
{
    const CLineRows rows(*this, rConfig.GetLineId());
    // The pinout of a BRI line is not stored, so one that contradicts the side is refused instead
    // of being dropped silently. ePINOUT_AUTO passes.
    if (rows.IsBri() && rConfig.m_ePinout == (rConfig.IsNetworkSide() ? C::ePINOUT_TE : C::ePINOUT_NT))
    {
        return Report(rows.m_stLine, "save config", "Port pinout must follow endpoint type");
    }
    if (rows.IsBri() && !rConfig.IsNetworkSide() && rConfig.m_eClock == C::eCLOCK_MASTER)
    {
        return Report(rows.m_stLine, "save config", "TE endpoint doesn't support clock mode set to master");
    }

    rows.StoreChoice(rows.EITHER(EndpointType), rConfig.m_eEndpointType);
    rows.StoreChoice(IsdnPhysicalLinkClockMode, rConfig.m_eClock);
    rows.Store<CMixOwnerUInt32Columnar>(IsdnPhysicalLinkL1TimerT3, rConfig.m_uT3Ms);
    if (!rows.IsBri())
    {
        rows.StoreChoice(IsdnPrimaryRateInterfacePortPinout, rConfig.m_ePinout);
        // Undoes the shift of ReadPri: eB8ZS is stored as 100 and the coding after it as 200.
        rows.StoreChoice(IsdnPrimaryRateInterfaceLineCoding, rConfig.m_eCoding - C::eB8ZS);
        rows.StoreChoice(IsdnPrimaryRateInterfaceLineFraming, rConfig.m_eFraming - C::eSF);
    }
    return true;
}

// Works from rConfig and the hardware data alone; it neither reads the rows nor takes the mutex
// through CLineRows.
bool CIsdnProvisionSupplier::ApplyDeviceConfig(const C& rConfig)
{
    const CHardwareInfo::SLine stLine = CHardwareInfo::Instance()->GetLine(rConfig.GetLineId());
    if (rConfig.IsBasicRate() && !rConfig.IsNetworkSide() && rConfig.m_eClock == C::eCLOCK_MASTER)
    {
        // Only a notice: the configuration is still applied, and ProgramPort sets such a port to
        // slave.
        m_rService.Notify(ms_stINVALID_CLOCK_MODE, {stLine.m_strName, "TE"});
    }
    CDriverParser driver(stLine.m_strDevice);
    const CString strError = ProgramPort(driver, rConfig);
    // The line is switched on again even if programming has failed. If switching on fails as well,
    // that message replaces the earlier one.
    return Report(stLine, "config", driver.SetScalarValue("activation", "on") ? strError : "Failed to reactivate line");
}

// A failure reaches only the trace; the caller isn't told.
void CIsdnProvisionSupplier::ActivateLine(unsigned uLineId, bool bOn)
{
    const CHardwareInfo::SLine stLine = CHardwareInfo::Instance()->GetLine(uLineId);
    if (!CDriverParser(stLine.m_strDevice).SetScalarValue("activation", bOn ? "on" : "off"))
    {
        Report(stLine, "config", bOn ? "Failed to activate the line" : "Failed to deactivate the line");
    }
}

bool CIsdnProvisionSupplier::IsLineFramingUp(unsigned uLineId)
{
    CString strState;
    CDriverParser(CHardwareInfo::Instance()->GetLineDevice(uLineId))
        .GetScalarValue("line_framing_state", strState, false);
    // An empty state counts as up, so a driver that yields no framing state doesn't make the line
    // look down.
    return strState.IsEmpty() || strState == "up";
}

} // namespace JxTech
