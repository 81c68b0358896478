/*
 * Prints the state of DSPs, channels, TCIDs, limits and layouts to the console or the spy output,
 * and clears counters on request. A Show function checks its words, lets Chosen turn one into a
 * single number or a whole range, looks the numbers up in the shared dim_mcb and prints what it
 * finds. Counters are described by tables of names and member pointers, so that PrintOrClear
 * serves DSPs and channels alike. ShowVersions, ShowPollPeriods and ShowLimits hold a CKitLock
 * while they read.
 */
#include "Dim/Core/Codecs.h"
#include "Dim/Debug/Debug.h"

namespace JxTech
{
namespace
{

// Ties a printed name to a member of the counters. A row without a member keeps its place in the
// listing, where it shows 0.
template <class TCounters>
struct SCounterRow
{
    const char* m_pszName;
    CCounter TCounters::*m_pCounter = nullptr; // Null: nothing in this kit counts it.
};

constexpr SCounterRow<SDspCounters> astDSP_COUNTERS[] = {
    {"to_dsp_ctl_msgs", &SDspCounters::to_dsp_ctl_msgs},
    {"to_dsp_sig_msgs", &SDspCounters::to_dsp_sig_msgs},
    {"to_dsp_lo_prio_msgs", &SDspCounters::to_dsp_lo_prio_msgs},
    {"from_dsp_ctl_msgs", &SDspCounters::from_dsp_ctl_msgs},
    {"from_dsp_sig_msgs", &SDspCounters::from_dsp_sig_msgs},
    {"from_dsp_lo_prio_msgs", &SDspCounters::from_dsp_lo_prio_msgs},
    {"to_dsp_msgs_dropped", &SDspCounters::to_dsp_msgs_dropped},
    {"from_dsp_msgs_dropped", &SDspCounters::from_dsp_msgs_dropped},
    {"dsp_not_responding", &SDspCounters::dsp_not_responding},
    {"dsp_download_retries"},
    {"dsp_dnld_chksum_error"},
    {"dsp_wait_dnld_ack"},
    {"to_dsp_dnld_msgs"},
    {"from_dsp_dnld_acks"},
    {"dsp_congestions", &SDspCounters::dsp_congestions}};

constexpr SCounterRow<SChannelCounters> astCHANNEL_COUNTERS[] = {
    {"from_dsp_no_reads"},
    {"from_dsp_reads"},
    {"from_dsp", &SChannelCounters::from_dsp},
    {"from_dsp_ctrl_pkts"},
    {"from_dsp_frames"},
    {"from_dsp_bad_chn", &SChannelCounters::from_dsp_bad_chn},
    {"from_dsp_bad_len"},
    {"from_dsp_err", &SChannelCounters::from_dsp_err},
    {"from_dsp_bad_frag"},
    {"from_dsp_wrong_seq"},
    {"to_net", &SChannelCounters::to_net},
    {"to_net_err", &SChannelCounters::to_net_err},
    {"to_net_no_buff", &SChannelCounters::to_net_no_buff},
    {"from_net", &SChannelCounters::from_net},
    {"from_net_err"},
    {"from_net_bad_len", &SChannelCounters::from_net_bad_len},
    {"from_net_bad_state", &SChannelCounters::from_net_bad_state},
    {"to_dsp", &SChannelCounters::to_dsp},
    {"to_dsp_ctrl_pkts"},
    {"to_dsp_frames"},
    {"to_dsp_bad_length"},
    {"to_dsp_no_tcid", &SChannelCounters::to_dsp_no_tcid},
    {"to_dsp_soguard_drop"},
    {"to_dsp_bad_state"},
    {"to_dsp_not_ready", &SChannelCounters::to_dsp_not_ready},
    {"to_dsp_err", &SChannelCounters::to_dsp_err},
    {"to_dsp_queued", &SChannelCounters::to_dsp_queued},
    {"to_dsp_de_queued", &SChannelCounters::to_dsp_de_queued},
    {"to_dsp_queue_flush", &SChannelCounters::to_dsp_queue_flush},
    {"to_dsp_queue_drop", &SChannelCounters::to_dsp_queue_drop},
    {"to_dsp_queue_error", &SChannelCounters::to_dsp_queue_error},
    {"layout_mgr_err_m2d", &SChannelCounters::layout_mgr_err_m2d},
    {"layout_mgr_err_d2m", &SChannelCounters::layout_mgr_err_d2m},
    {"vbd_from_dsp", &SChannelCounters::vbd_from_dsp},
    {"vbd_to_dsp", &SChannelCounters::vbd_to_dsp},
    {"vbd_from_client", &SChannelCounters::vbd_from_client},
    {"vbd_to_client", &SChannelCounters::vbd_to_client},
    {"vbd_errs_from_dsp", &SChannelCounters::vbd_errs_from_dsp},
    {"vbd_errs_from_client", &SChannelCounters::vbd_errs_from_client},
    {"vbd_msgs_reassembled", &SChannelCounters::vbd_msgs_reassembled}};

// The number of rows comes from the array's type, so a table can grow without a change here.
// Printing shows a 0 for a row without a counter, and clearing passes it over. Names are padded to
// the width: at 25, "dsp_congestions" gets ten blanks before the equals sign.
template <class TCounters, size_t uROWS>
void PrintOrClear(TCounters& rstCounters, const SCounterRow<TCounters> (&rastRows)[uROWS], int nWidth, bool bClear)
{
    for (const auto& [pszName, pCounter] : rastRows)
    {
        if (!bClear)
        {
            XdbgPrintf(" %-*s= %u\n", nWidth, pszName, pCounter != nullptr ? (rstCounters.*pCounter).Get() : 0);
        }
        else if (pCounter != nullptr)
        {
            (rstCounters.*pCounter).Clear();
        }
    }
}

// The comparison is unsigned, so a negative number turns into a very large one and gets the other
// text as well.
template <size_t uCOUNT>
const char* NameOf(const char* const (&rapszNames)[uCOUNT], size_t uIndex, const char* pszOther)
{
    return uIndex < uCOUNT ? rapszNames[uIndex] : pszOther;
}

// The type is tried in two tables, and both must follow the order of EDimProcType. The first
// covers 0 to 17, the second starts at eRURA: type 2 is "C5420", and eRURA plus 3 is "C5320". The
// second lookup runs first, as it supplies the fallback; for a type below eRURA its index wraps to
// a huge number and gives "Undefined".
const char* TypeName(const SDsp& rDsp)
{
    constexpr const char* apszDSPS[] = {"Unknown", "C549",  "C5420", "C5402",      "C5410", "HERC",
                                        "C5409",   "C5421", "ORION", "C549/C5409", "C5441", "C5510",
                                        "C5561",   "VDSP",  "C5440", "TITAN",      "C6416", "DSP_ON_HOST"};
    constexpr const char* apszFROM_RURA[] = {"RURA", "Undefined", "Undefined", "C5320", "C5444"};

    const size_t uType = static_cast<size_t>(rDsp.GetType());
    return NameOf(apszDSPS, uType,
                  NameOf(apszFROM_RURA, uType - static_cast<size_t>(EDimProcType::eRURA), "Undefined"));
}

const char* CoreName(const SDsp& rDsp)
{
    using enum EDimProcType;
    constexpr EDimProcType aeMULTI_CORE[] = {eC5420, eC5421, eC5441, eC5561, eVDSP, eC5440, eC6416, eC5320, eC5444};
    constexpr const char* apszCORES[] = {"Core A", "Core B", "Core C", "Core D",
                                         "Core E", "Core F", "Core G", "Core H"};

    // The count of cores runs downwards: core 1 becomes index 0, "Core A", and core 0 becomes
    // index 1, "Core B". Core 2 wraps to a huge index and ends as "Core Unknown".
    const size_t uIndex = 1 - rDsp.m_pNode->core;
    // The first two indexes print nothing on a type that is not in the list above; from index 2 on
    // a name is printed whatever the type.
    return uIndex < 2 && std::ranges::count(aeMULTI_CORE, rDsp.GetType()) == 0
               ? ""
               : NameOf(apszCORES, uIndex, "Core Unknown");
}

// The number that the word is, or all below the count.
auto Chosen(std::string_view strWord, size_t uCount)
{
    // "3" gives just 3, and "all" with a count of 4 gives 0 to 3. A single number is not held
    // against the count, so callers must handle a lookup that finds nothing. The zero is a size_t
    // because both arms need the same type of view.
    const size_t uNumber = ParseNumber(strWord);
    return strWord == "all" ? std::views::iota(size_t{0}, uCount) : std::views::iota(uNumber, uNumber + 1);
}

// Calls the function for the DSPs that exist. Gaps in the numbering are passed over in silence for
// "all", but a number given by hand that has no DSP is reported.
template <class TFunction>
void ForChosenDsps(CArguments arguments, TFunction fn)
{
    if (arguments.empty())
    {
        XdbgPutS(szBAD_PARAMETERS);
        return;
    }
    for (const size_t uDsp : Chosen(arguments[0], dim_mcb.m_dspsByNumber.size()))
    {
        if (const SDsp* pDsp = dim_mcb.FindDsp(uDsp))
        {
            fn(*pDsp);
        }
        else if (arguments[0] != "all")
        {
            XdbgPrintf("DIM: %zu, Invalid dsp number\n", uDsp);
        }
    }
}

void PrintHardware(int nDsp, const DIM_HW_CONFIG& w, bool bClockLow)
{
    constexpr const char* apszLAWS[] = {"A-Law", "Mu-Law", "Linear"};
    // For these two words zero means enabled, the reverse of words 9 to 11 below.
    const auto Enabled = [](uint16_t uWord) { return uWord == 0 ? "Enabled" : "Disabled"; };
    const auto Hint = [&](unsigned uBit, const char* pszText) { return HasBit(w[9], uBit) ? pszText : ""; };

    XdbgPrintf(" DIM %d: Num fsx_fsr %d\n", nDsp, w[1]);
    // With the clock low, half the multiplier is shown, rounded down but at least 1: 5 gives 2,
    // and 1 gives 1.
    XdbgPrintf(" DIM %d: Clk multiplier %d(%s)\n", nDsp, bClockLow ? std::max(w[0] / 2, 1) : w[0],
               bClockLow ? "low" : "normal");
    XdbgPrintf(" DIM %d: Power mgmt timer period %d, Wake up interrupt mask %d\n", nDsp, w[3], w[4]);
    XdbgPrintf(" DIM %d: HW Companding %s, Serial Port Config %s\n", nDsp, NameOf(apszLAWS, w[5], "Unknown"),
               w[6] == 0 ? "8 Bit" : "16 Bit");
    XdbgPrintf(" DIM %d: Sync Interrupt %s, Clock Out %s\n", nDsp, Enabled(w[7]), Enabled(w[8]));
    // Each bit of word 9 adds a text that ends in a comma, and the backspace puts the cursor back
    // on the last one. A value of 5 lists voice packets and regular messages.
    XdbgPrintf(" DIM %d: HINT %s%s%s%s%s%s\n", nDsp, w[9] != 0 ? "Enabled for" : "Disabled", Hint(0, " Voice Packets,"),
               Hint(1, " Signaling messages,"), Hint(2, " Regular messages,"), Hint(3, " Interrupt every voice pkt,"),
               w[9] != 0 ? "\b" : "");
    XdbgPrintf(" DIM %d: BDX Delay Control: %s\n", nDsp, w[10] != 0 ? "YES" : "NO");
    XdbgPrintf(" DIM %d: HW Gain Control: %s\n\n", nDsp, w[11] != 0 ? "YES" : "NO");
}

void PrintDsp(const SDsp& rDsp)
{
    constexpr const char* apszSTATES[] = {"unconfigured", "normal", "dnld", "powerdown", "diag mode"};

    const int nDsp = rDsp.m_uNumber;
    const std::optional<DIM_HW_CONFIG> auConfig = rDsp.GetHardwareConfig();
    // The line is left open for the image text, which is why the branch for a missing
    // configuration starts with a line break.
    XdbgPrintf(" DIM %d: Dsp Type %s %s", nDsp, TypeName(rDsp), CoreName(rDsp));
    if (!auConfig)
    {
        XdbgPrintf("\n DIM %d: Dsp not configured\n\n", nDsp);
        return;
    }
    const int nState = static_cast<int>(rDsp.m_eState.load());
    // Copied once, so that the test and the printed number use the same value.
    const uint32_t uImage = rDsp.m_uImageId;
    uImage == SDsp::uNO_IMAGE ? XdbgPutS(" No image loaded\n") : XdbgPrintf(" Image Id loaded 0x%X\n", uImage);
    // The state is used directly as the index, so the five texts must match the values of
    // EDspState in order and number.
    XdbgPrintf(" DIM %d: Dsp state %s (%d)\n", nDsp, apszSTATES[nState], nState);
    XdbgPrintf(" DIM %d: Num channels %d, Max channels %zu\n", nDsp, rDsp.m_uChannels.load(),
               rDsp.m_allChannels.size());
    if (!rDsp.IsControlProcessor())
    {
        PrintHardware(nDsp, *auConfig, rDsp.m_bClockLow);
    }
}

void dimp_disp_profile_define_info(const SChannel& rChannel, int nLevel)
{
    // One copy serves the whole display, so that the counts and the tables they measure belong to
    // the same profile.
    const SChannelSetUp stSetUp = rChannel.GetSetUp();
    const CProfileWords profiles(stSetUp.m_auProfile);
    const SMessageView w{.m_words = stSetUp.m_auProfile};
    // Word 0 packs the counts: bits 5 to 9 hold the payload rows and bits 10 to 12 the codec rows.
    // 0x0862 gives 3 payload and 2 codec rows.
    const size_t uVoice = profiles.GetVoiceProfiles(), uPayload = w[0] >> 5 & 0x1F, uCodec = w[0] >> 10 & 7;
    DimSpy(nLevel,
           "DIM: %d:%d, --- num_vp=%zu, num_pp=%zu, num_cp=%zu, initTxCodec=%zu(0 based), initRxCodec=%zu(0 based)",
           rChannel.m_pDsp->m_uNumber, rChannel.m_uNumber, uVoice, uPayload, uCodec, profiles.GetTxIndex(),
           profiles.GetRxIndex());
    DimSpy(nLevel, "DIM: %d:%d, --- pktViolFilter=0x%x, pktViolThrottle=%d, hostPktThrottle=%d",
           rChannel.m_pDsp->m_uNumber, rChannel.m_uNumber, w[2], w[3], w[4]);

    // Hands the first two words of each row to the row's printer and steps on by the width. The
    // heading comes with the first row, so an empty table prints nothing at all, and neither does
    // a channel whose encapsulation is not RTP.
    const auto Table = [&](const char* pszHeading, size_t uFirst, size_t uRows, size_t uWidth, auto fnRow) {
        for (size_t uRow = 0; uRow < uRows && rChannel.m_uEncap == DIM_ENCAP_RTP; ++uRow)
        {
            if (uRow == 0)
            {
                DimSpy(nLevel, "%s", pszHeading);
            }
            fnRow(uRow, w[uFirst + uRow * uWidth], w[uFirst + uRow * uWidth + 1]);
        }
    };
    // The three tables lie one behind the other, so each start depends on the rows before it. With
    // 2 voice and 3 payload rows, payload begins 4 words and codec 10 words behind uFIRST_PROFILE.
    const size_t uFirstPayload = CProfileWords::uFIRST_PROFILE + 2 * uVoice, uFirstCodec = uFirstPayload + 2 * uPayload;
    Table(" codeT ploadT frmSize pktSize (txVif) cpIndex", CProfileWords::uFIRST_PROFILE, uVoice, 2,
          [&](size_t uRow, int a, int b) {
              // The second word holds three fields: 0x49 prints frame size 1, packet size 2 and
              // codec profile index 1. The vif does not come from these two words but from
              // GetVoiceProfile, and only this printer needs the row number for that.
              DimSpy(nLevel, " %4d  %4d      %1d     %4d   %5d     %2d", a >> 8, a & 0x7F, b & 3, b >> 2 & 15,
                     profiles.GetVoiceProfile(uRow)->vif, b >> 6 & 7);
          });
    Table(" 1stRxPT flt numType Route 1stNSESubtype", uFirstPayload, uPayload, 2, [&](size_t, int a, int b) {
        // A first word of 0x01E5 prints as payload type 101, filter 1 and number type 1.
        DimSpy(nLevel, "  %4d   %2d   %4d   %3d     %4d", a & 0x7F, a >> 7 & 1, a >> 8 & 0x3F, b & 15, b >> 8);
    });
    // Codec rows have three words but a printer gets two, so the table is printed in two passes:
    // words 0 and 1 here, word 2 in the next.
    Table(" PayldFmt PackOpts StartRate RateMask ", uFirstCodec, uCodec, 3, [&](size_t, int a, int b) {
        DimSpy(nLevel, "     %1d       %2d        %2d     0x%04x", a & 7, a >> 3 & 15, b & 15, b >> 4);
    });
    // Starts at the third word of the first codec row and steps by whole rows, so it meets the
    // same word in each.
    Table(" VadType PostFlt CodecFmt NoiseSupp ttyTdd", uFirstCodec + 2, uCodec, 3, [&](size_t, int a, int) {
        DimSpy(nLevel, "    %1d       %1d       %1d         %1d       %d", a & 7, a >> 3 & 1, a >> 4 & 3, a >> 6 & 3,
               a >> 8 & 3);
    });
}

} // namespace

void ShowVersions(CArguments)
{
    CKitLock lock;
    for (const SDsp& rDsp : dim_mcb.m_dsps)
    {
        XdbgPrintf("DSP %d: version = %s\n", rDsp.m_uNumber, rDsp.m_szVersion.data());
    }
}

void ShowStatistics(CArguments arguments)
{
    if (arguments.empty())
    {
        XdbgPutS("  dim stats <dsp> [\"clear\"]              -- Display/Clear Dsp Stats\n"
                 "  dim stats <dsp> <chan|\"all\"> [\"clear\"] -- Display/Clear Channel Stats\n");
        return;
    }
    const uint32_t uDsp = ParseNumber(arguments[0]);
    SDsp* pDsp = dim_mcb.FindDsp(uDsp);
    if (pDsp == nullptr)
    {
        // A number within the table has no DSP behind it, one beyond the table is wrong
        // altogether; the lookup gives null for both.
        uDsp < dim_mcb.m_dspsByNumber.size() ? XdbgPutS("Err: Dsp instance p_dsp NULL\n")
                                             : XdbgPrintf("Err: Invalid dsp num %d\n", uDsp);
        return;
    }
    // Only the last word can ask for clearing. There is one, since an empty list was turned away
    // above.
    const bool bClear = arguments.back() == "clear";
    // The count of words decides what is meant: "2" and "2 clear" concern the DSP's own counters,
    // while "2 all" and "2 5 clear" go on to the channels.
    if (arguments.size() == (bClear ? 2u : 1u))
    {
        XdbgPrintf(bClear ? "DSP %d Stats Cleared.\n" : "\nDIM: DSP %d Stats:\n", uDsp);
        PrintOrClear(pDsp->m_stCounters, astDSP_COUNTERS, 25, bClear);
        return;
    }
    // A lone "clear" also gets this far with just one word, so the index is held to the last word
    // that exists.
    for (const size_t uChannel : Chosen(arguments[std::min<size_t>(1, arguments.size() - 1)], pDsp->m_uChannels))
    {
        SChannel* pChannel = pDsp->FindChannel(uChannel);
        if (pChannel == nullptr)
        {
            XdbgPrintf("Invalid channel num %zu\n", uChannel);
            // The first missing channel ends the command, and channels handled before it stay
            // printed or cleared.
            return;
        }
        XdbgPrintf(bClear ? "DSP %d, Chan %zu Stats Cleared.\n" : "\nDIM: DSP %d, Chan %zu Stats:\n", uDsp, uChannel);
        PrintOrClear(pChannel->m_stCounters, astCHANNEL_COUNTERS, 21, bClear);
        if (bClear)
        {
            // This counter has no row in the table, so PrintOrClear does not reach it.
            pChannel->m_stCounters.from_net_hw_xfer.Clear();
        }
    }
}

void ShowConfiguration(CArguments arguments)
{
    constexpr const char* apszMODES[] = {"Interrupt Data", "Polled", "Interrupt All"};

    const DIM_CONFIG& rst = dim_mcb.m_stConfig;
    const auto Power = [&](uint32_t uBit) { return (rst.power_ctrl & uBit) != 0 ? "on" : "off"; };
    XdbgPrintf("DIM config info:\n DIM: Num dsps %d, Max chan per dsp %d, Total tcids %d\n", rst.no_of_dsps,
               rst.max_chan_per_dsp, rst.num_tcids);
    // The mode is the index into the three texts, which must therefore follow the values of the
    // mode constants.
    XdbgPrintf(" DIM: Opmode = %s(%d), To-tele queue depth %d\n", apszMODES[dim_mcb.m_uOpmode],
               dim_mcb.m_uOpmode.load(), rst.to_tele_q_depth);
    XdbgPrintf(" DIM: DSP power control:(idle2=%s/clk_ctrl=%s)\n", Power(DIM_CONFIG::POWER_IDLE2),
               Power(DIM_CONFIG::POWER_CLK_CTRL));
    XdbgPrintf(" DIM: Maximum number of simultaneous downloads = %d\n\n", rst.max_dnlds);
    if (arguments.empty())
    {
        return;
    }
    // Here "all" runs to the configured number of DSPs, not to the size of the table as in the
    // other displays, and a number without an instance gets a line of its own.
    for (const size_t uDsp : Chosen(arguments[0], rst.no_of_dsps))
    {
        const SDsp* pDsp = dim_mcb.FindDsp(uDsp);
        pDsp != nullptr ? PrintDsp(*pDsp) : XdbgPrintf(" DIM %zu: no dsp instance\n", uDsp);
    }
}

void ShowProcessorTree(CArguments)
{
    XdbgPutS("  Processor tree:\n       Number   Type        Parent  Sibling  Elder\n\n");
    // The first column only counts the rows; the DSP's own number stands next to it and need not
    // be the same.
    for (int nIndex = 0; const SDsp& rDsp : dim_mcb.m_dsps)
    {
        XdbgPrintf("%3d.    %3d     %-11s %5d   %5d     %s\n", nIndex++, rDsp.m_uNumber, TypeName(rDsp),
                   rDsp.m_pNode->parent, rDsp.m_pNode->sibling, CoreName(rDsp));
    }
}

void ShowTcids(CArguments arguments)
{
    // The state is the index, and the texts "0" and "11" fill places without a name, so that 12
    // still meets "Clear Data".
    constexpr const char* apszSTATES[] = {
        "0",       "Closed",  "Idle",         "Voice",       "Digit", "Fax Relay",  "Modem/Fax/Data Termination",
        "Opening", "Closing", "Overlay Dnld", "Modem Relay", "11",    "Clear Data", "Bert",
        "Audio"};

    const size_t uFirst = arguments.empty() ? 0 : ParseNumber(arguments[0]);
    // Without a count the list runs to the end of the table, and a count that is too large is cut
    // there: start 10 and count 5 in a table of 12 list 10 and 11.
    const size_t uEnd =
        std::min(arguments.size() > 1 ? uFirst + ParseNumber(arguments[1]) : SIZE_MAX, dim_mcb.m_tcids.size());
    if (uFirst >= dim_mcb.m_tcids.size())
    {
        XdbgPrintf("Invalid Start TCID %zu\n", uFirst);
        return;
    }
    XdbgPutS("DIM active TCIDs:\nTCID    DSP     Channel    Timeslot      CP      FIFO    State\n"
             "                            Rx / Tx      \n");
    for (size_t uTcid = uFirst; uTcid < uEnd; ++uTcid)
    {
        // TCIDs without a channel are left out, so the printed numbers may have gaps.
        if (const SChannel* pChannel = dim_mcb.FindChannel(uTcid))
        {
            const SChannelSetUp stSetUp = pChannel->GetSetUp();
            const uint16_t uParent = pChannel->m_pDsp->m_pNode->parent;
            XdbgPrintf("%3zu     %3d     %3d        %3d /%3d      ", uTcid, pChannel->m_pDsp->m_uNumber,
                       pChannel->m_uNumber, stSetUp.m_uRxTimeslot, stSetUp.m_uTxTimeslot);
            uParent == DIM_NO_PROC ? XdbgPutS("none    ") : XdbgPrintf("%3d     ", uParent);
            XdbgPrintf("none    %s\n", apszSTATES[static_cast<int>(pChannel->m_eState.load())]);
        }
    }
}

void ShowPollPeriods(CArguments arguments)
{
    if (arguments.empty() || arguments[0] != "stats")
    {
        return XdbgPutS(szBAD_PARAMETERS);
    }
    // Held to the end, so that the figures of a DSP and of its channels are read under the same
    // lock.
    CKitLock lock;
    XdbgPrintf("DIM Poll stats:\n DIM: Poll period %d\n", dim_mcb.m_uPollPeriodMs.load());
    if (arguments.size() < 2)
    {
        return;
    }
    for (const size_t uDsp : Chosen(arguments[1], dim_mcb.m_dspsByNumber.size()))
    {
        const SDsp* pDsp = dim_mcb.FindDsp(uDsp);
        if (pDsp == nullptr)
        {
            XdbgPrintf(uDsp < dim_mcb.m_dspsByNumber.size() ? "DSP %zu: No dsp instance\n" : " DIM: Invalid dsp %zu\n",
                       uDsp);
            // Unlike a bad channel in ShowStatistics, a missing DSP does not end the list.
            continue;
        }
        XdbgPrintf(" DIM: %zu: Req poll period %d, Total Bytes per msec %d\n", uDsp, pDsp->m_stDemand.m_uPeriodMs,
                   pDsp->m_stDemand.m_uBytesPerMs);
        for (const SChannel& r : pDsp->GetChannels())
        {
            // Channels are shown only when a third word asks for them. A number that fits no
            // channel prints nothing.
            if (arguments.size() > 2 && (arguments[2] == "all" || ParseNumber(arguments[2]) == r.m_uNumber))
            {
                XdbgPrintf(" DIM: %zu:%d. Poll period %d, Bytes per msec %d\n", uDsp, r.m_uNumber,
                           r.m_stDemand.m_uPeriodMs, r.m_stDemand.m_uBytesPerMs);
            }
        }
    }
}

void ShowProfile(CArguments arguments)
{
    if (arguments.empty())
    {
        return XdbgPutS("Invalid number of arguments\n  dim prof_define <tcid>     -- Display the active profile\n");
    }
    const uint32_t uTcid = ParseNumber(arguments[0]);
    const SChannel* pChannel = dim_mcb.FindChannel(uTcid);
    if (pChannel == nullptr)
    {
        return XdbgPrintf(uTcid < dim_mcb.m_tcids.size() ? "DIM: TCID %d not associated with channel\n"
                                                         : "DIM: Invalid TCID %d\n",
                          uTcid);
    }
    // Goes to the spy output at level 3, the same level that is passed on for the profile, so that
    // both appear or stay away together.
    DimSpy(3, "DIM: %d, Profile define info. encap=%d", uTcid, pChannel->m_uEncap.load());
    dimp_disp_profile_define_info(*pChannel, 3);
}

void ShowLimits(CArguments arguments)
{
    ForChosenDsps(arguments, [](const SDsp& rDsp) {
        constexpr const char* apszMODES[] = {"none", "hpi", "msg"};

        // Taken anew for each DSP and released before the next, so it is not held over the whole
        // list.
        CKitLock lock;
        const SLayoutLimits& rst = rDsp.m_stLimits;
        const int nMode = static_cast<int>(rst.dnld_mode);
        XdbgPrintf("DIM: %d, Lo_details. max_msglen_b=%d, max_hiprio_msglen_b=%d,\n         max_loprio_msglen_b=%d, "
                   "dnld_mode=%s(%d)\n",
                   rDsp.m_uNumber, rst.max_msglen_b, rst.max_hiprio_msglen_b, rst.max_loprio_msglen_b,
                   NameOf(apszMODES, nMode, "unknown"), nMode);
    });
}

void ShowLayout(CArguments arguments)
{
    ForChosenDsps(arguments, [](const SDsp& rDsp) {
        // The order matters: PrintDetails is called only once both pointers are known to be set. A
        // false from it leads to the same text as a missing layout.
        if (rDsp.m_pLayout == nullptr || !rDsp.m_ownLayout || !rDsp.m_ownLayout->PrintDetails())
        {
            XdbgPrintf("DIM: %2d, hpi_details failed. Try to download first!\n", rDsp.m_uNumber);
        }
    });
}

} // namespace JxTech
