/*
 * Runs one sub-command of the console command "dim": dimp_dbg_cmd finds the second word in
 * astCOMMANDS and calls that row's function with the words behind it, or prints the help texts
 * when nothing matches. The functions turn words into numbers, look up a DSP or channel in the
 * shared dim_mcb, and then change settings, read or write DSP memory, or queue a message. Words
 * are reached by index, so a function must check their count before it reads one.
 */
#include "Dim/Boot/BootLoader.h"
#include "Dim/Boot/Layout.h"
#include "Dim/Channel/Converters.h"
#include "Dim/Core/Failure.h"
#include "Dim/Core/Queues.h"
#include "Dim/Core/Tables.h"
#include "Dim/Debug/Debug.h"
#include "Dim/Dim.h"

namespace JxTech
{
namespace
{

// An existing layout is kept; dimp_find_and_init_lo_mgr runs only while the pointer is null.
bool EnsureLayout(SDsp& rDsp)
{
    return rDsp.m_pLayout != nullptr || dimp_find_and_init_lo_mgr(rDsp);
}

// Code that an emulator has loaded waits for this in the boot status.
bool PrepareForEmulator(SDsp& rDsp)
{
    // These DSPs need no preparation. True lets the all_of in SetOptions go on to the next DSP,
    // while a false would end it.
    if (rDsp.m_eState != EDspState::eUNCONFIGURED || !rDsp.IsOwnRoute() || rDsp.GetType() == EDimProcType::eC5561)
    {
        return true;
    }
    if (!EnsureLayout(rDsp))
    {
        return DimRefuse(false, 4, "DIM: %d:*, Cannot init the layout manager!", rDsp.m_uNumber);
    }
    dimp_set_boot_status(rDsp, 0x55AA);
    return true;
}

void SetOptions(CArguments arguments)
{
    // The names are printed in this order. A bit that has no row here still shows in the hex
    // value, just without a name.
    constexpr std::pair<uint32_t, const char*> astOPTIONS[] = {
        {DIM_OPT_NO_RESET, "DIM_OPT_NO_RESET"},
        {DIM_OPT_DNLD_TIMEOUT_DISABLE, "DIM_OPT_DNLD_TIMEOUT_DISABLE"},
        {DIM_OPT_DNLD_EMULATOR, "DIM_OPT_DNLD_EMULATOR"},
        {DIM_OPT_NO_STATUS, "DIM_OPT_NO_STATUS"},
        {DIM_OPT_DNLD_VERIFY, "DIM_OPT_DNLD_VERIFY"},
        {DIM_OPT_INIT_DSP_MEM, "DIM_OPT_INIT_DSP_MEM"},
        {DIM_OPT_DUMMY_BLK_ACCESS, "DIM_OPT_DUMMY_BLK_ACCESS"},
        {DIM_OPT_DIAG_MODE, "DIM_OPT_DIAG_MODE"},
        {DIM_OPT_SEND_SIMPLE_MSGS, "DIM_OPT_SEND_SIMPLE_MSGS"},
        {DIM_OPT_SPY_FULL_MSG, "DIM_OPT_SPY_FULL_MSG"},
        {DIM_OPT_ERROR_IND_FATAL, "DIM_OPT_ERROR_IND_FATAL"},
        {DIM_OPT_NO_DNLD_CHKSUM, "DIM_OPT_NO_DNLD_CHKSUM"}};

    if (!arguments.empty())
    {
        // The word is read as hex and replaces the whole set, so options that are left out are
        // switched off: "30" leaves exactly bits 0x10 and 0x20 set. Without a word the options are
        // only listed.
        dim_mcb.m_uOptions = ParseNumber(arguments[0], 16);
        // The new options are already stored at this point. If a DSP cannot be prepared, they stay
        // in force, the DSPs after it are not tried and the listing is skipped.
        if (dim_mcb.HasOption(DIM_OPT_DNLD_EMULATOR) && !std::ranges::all_of(dim_mcb.m_dsps, PrepareForEmulator))
        {
            return;
        }
    }
    // Read once, so that the value and the names below it belong together even if the options
    // change meanwhile.
    const uint32_t uOptions = dim_mcb.m_uOptions;
    uOptions == 0 ? XdbgPutS("DIM Options: None set\n") : XdbgPrintf("DIM Options: 0x%x\n", uOptions);
    for (const auto& [uOption, pszName] : astOPTIONS)
    {
        if ((uOptions & uOption) != 0)
        {
            XdbgPrintf("\t%s\n", pszName);
        }
    }
}

// A DSP, a word address, a count of words and a kind of address.
struct SMemoryRange
{
    // Needs at least three words, which the callers check first. A missing fourth word counts as
    // kind 0. The DSP is looked up only for a good kind, so one test of m_pDsp tells the caller
    // whether both were right, and the reason is already printed.
    explicit SMemoryRange(CArguments arguments)
        : m_uAddress(ParseNumber(arguments[1])), m_uWords(ParseNumber(arguments[2]))
    {
        const uint32_t uDsp = ParseNumber(arguments[0]);
        if (const uint32_t uKind = arguments.size() > 3 ? ParseNumber(arguments[3]) : 0; uKind > 1)
        {
            XdbgPrintf("DIM: Invalid addr_type(%d). Valid types: 0=Data, 1=Prog\n", uKind);
        }
        else if ((m_pDsp = dim_mcb.FindDsp(uDsp)) == nullptr)
        {
            XdbgPrintf("DIM: Invalid dsp num(%d)\n", uDsp);
        }
    }

    // Must not be called while m_pDsp is null. The byte offset is twice the word address: word
    // 0x1000 is byte 0x2000.
    void Print() const
    {
        XdbgPrintf("dsp=%d, dsp_addr_w=0x%x, hpi_offset_b=0x%x, len_w=%d\n", m_pDsp->m_uNumber, m_uAddress,
                   2 * m_uAddress, m_uWords);
    }

    SDsp* m_pDsp = nullptr; // Null when the words are wrong.
    uint32_t m_uAddress;
    uint32_t m_uWords;
};

void ReadMemory(CArguments arguments)
{
    if (arguments.size() < 3)
    {
        return XdbgPrintf("%s  dim dump <dsp> <dsp_word_addr> <length(words)> [addr_type(0=data, 1=prog)] [data_page]\n"
                          "         -- Display dsp memory at specified dsp word address\n"
                          "         -- To use \"dump\", platform should support HPI access to dsp\n",
                          szBAD_PARAMETERS);
    }
    const SMemoryRange st(arguments);
    if (st.m_pDsp == nullptr)
    {
        return;
    }
    st.Print();
    // The counter has 64 bits because a 32 bit one could wrap to a small number near the largest
    // length and never reach the end.
    for (uint64_t uDone = 0; uDone < st.m_uWords; uDone += uWORDS_PER_LINE)
    {
        std::array<uint16_t, uWORDS_PER_LINE> auWords;
        // The last line may be shorter than the others: when 3 words remain and a line holds more,
        // the span covers 3 words and 6 bytes are read.
        const auto line = std::span(auWords).first(std::min<uint64_t>(uWORDS_PER_LINE, st.m_uWords - uDone));
        const uint32_t uAt = static_cast<uint32_t>(st.m_uAddress + uDone);
        // The hardware call counts in bytes, hence the doubled address and size_bytes. A false
        // answer ends the dump, and lines that were read before it stay on the console.
        if (!CallIfSet(st.m_pDsp->m_pHardware, &DIM_HW_IF::hw_copy_dsp2mic, st.m_pDsp->m_pHandle, line.data(), 2 * uAt,
                       Low(line.size_bytes()), true))
        {
            return XdbgPrintf("DIM: %d:*, hw_iface or hw_iface->hw_copy_dsp2mic NULL\n", st.m_pDsp->m_uNumber);
        }
        XdbgPrintf("%08X: %s\r\n", uAt, FormatWords(line).data());
    }
}

// The values are the numbers typed as the fill type, so the order of the names is part of the
// command.
enum EFill
{
    eREPEAT,
    eASCEND,
    eDESCEND,
    eSPECIFIED
};

// Checks only the upper limits: one value to repeat, a start and a step to ascend or descend, and
// exactly one value for each word when they are specified, so length 4 needs four. That there is
// at least one value follows from the count of seven words that WriteMemory demands.
bool CheckFill(uint32_t uFill, size_t uValues, uint32_t uWords)
{
    if (uFill > eSPECIFIED)
    {
        XdbgPrintf("DIM: Invalid type (%d).\n     Valid types: 0=repeat,1=ascend,2=descend,3=specified\n", uFill);
    }
    else if (uFill == eSPECIFIED && uValues != uWords)
    {
        XdbgPrintf("DIM: len_w (%d) != num_words supplied (%zu)\n", uWords, uValues);
    }
    else if (uFill != eSPECIFIED && uValues > (uFill == eREPEAT ? 1u : 2u))
    {
        XdbgPrintf("DIM: Too many arguments (%zu) for type %d\n", uValues, uFill);
    }
    else
    {
        return true;
    }
    return false;
}

void WriteMemory(CArguments arguments)
{
    // Six fixed words and at least one value, so that values[0] below exists.
    if (arguments.size() < 7)
    {
        return XdbgPrintf("%s  dim wr_mem <dsp> <dsp_word_addr> <length(words)> <addr_type(0=data,1=prog)>\n"
                          "      <data_page> <type:0=repeat,1=ascend,2=descend,3=specified> <params>\n"
                          "      type 0 params: <pattern>\n"
                          "      type 1 params: <start_pattern> [inc(default=1)]\n"
                          "      type 2 params: <start_pattern> [dec(default=1)]\n"
                          "      type 3 params: <word1> <word2> <word3>..<wordn>\n"
                          " To use \"wr_mem\", platform should support HPI access to dsp(s)\n"
                          " BE CAUTIOUS WITH THIS UTILITY !!!\n",
                          szBAD_PARAMETERS);
    }
    const SMemoryRange st(arguments);
    const uint32_t uFill = ParseNumber(arguments[5]);
    const CArguments values = arguments.subspan(6);
    if (st.m_pDsp == nullptr || !CheckFill(uFill, values.size(), st.m_uWords))
    {
        return;
    }
    // Comes after the checks, so that a mistyped command does not set up a layout.
    if (!EnsureLayout(*st.m_pDsp))
    {
        return XdbgPrintf("DIM: %d:*, Cannot init the DSP layout manager!\n", st.m_pDsp->m_uNumber);
    }
    st.Print();
    // The product is unsigned, so a step down is a large number that wraps when added: start 10
    // with a decrement of 2 gives 10, 8, 6. Repeat has step 0 and leaves the value as it is.
    const uint32_t uStep = (uFill == eASCEND    ? 1
                            : uFill == eDESCEND ? -1
                                                : 0) *
                           (values.size() > 1 ? ParseNumber(values[1]) : 1);
    for (uint32_t uIndex = 0; uIndex < st.m_uWords; ++uIndex)
    {
        // Words are written singly, each at its own byte address: address 0x100 and index 3 give
        // 0x206. With specified values the index stays in range because CheckFill has compared
        // their count with the length.
        WriteDspWords(*st.m_pDsp, 2 * (st.m_uAddress + uIndex),
                      Words(ParseNumber(values[uFill == eSPECIFIED ? uIndex : 0]) + uIndex * uStep));
    }
}

void GrantSync(CArguments arguments)
{
    if (arguments.size() < 2)
    {
        return XdbgPutS(szBAD_PARAMETERS);
    }
    // The second word is doubled on its way: 10 is handed over as 20.
    dim_comm_req_if.dim_grant_sync(Low(ParseNumber(arguments[0])), Low(2 * ParseNumber(arguments[1])));
}

// Calls the client's silence callback directly, without a message from the DSP, so that the
// client's reaction can be tried from the console.
void PretendSilence(CArguments arguments)
{
    if (arguments.empty())
    {
        return XdbgPutS(szBAD_PARAMETERS);
    }
    const uint32_t uTcid = ParseNumber(arguments[0]);
    const SChannel* pChannel = dim_mcb.FindChannel(uTcid);
    if (pChannel == nullptr)
    {
        // The lookup gives null both for a TCID beyond the table and for one without a channel;
        // the size of the table tells them apart.
        return XdbgPrintf(uTcid < dim_mcb.m_tcids.size() ? "Cannot find session for this TCID (= %d)\n"
                                                         : "Invalid TCID provided (= %d)\n",
                          uTcid);
    }
    CallIfSet(pChannel->GetInterfaces().legacy, &DIM_CHN_RESP_IF::silence_detected, Low(uTcid));
}

void ExplainPcmTrace(CArguments)
{
    XdbgPutS("Use 'dim msg <dsp> <chan> 71 <trans_id> <0:Trace Off|1:Trace On>'\n");
}

void SetPollPeriod(CArguments arguments)
{
    if (arguments.empty())
    {
        return XdbgPutS("dim set_poll <msecs>\n");
    }
    const uint16_t uMs = Low(ParseNumber(arguments[0]));
    // The exchange stores the new period and answers the one it replaced in a single step, so the
    // printed pair is right even if another thread sets it too. The host is told afterwards, when
    // the kit's own period has already changed.
    XdbgPrintf("Setting DIM poll period (current=%d, new=%d)\n", dim_mcb.m_uPollPeriodMs.exchange(uMs), uMs);
    CallIfSet(dim_mcb.m_pHost, &DIM_HOST_CB_IF::set_poll_period, uMs);
}

void SetVoicePoll(CArguments arguments)
{
    // Lets only the exact words "on" and "off" through, so the assignment below can take whatever
    // is not "on" as "off".
    if (arguments.empty() || (arguments[0] != "on" && arguments[0] != "off"))
    {
        return XdbgPutS(szBAD_PARAMETERS);
    }
    // "off" selects interrupt data whatever the mode was before.
    dim_mcb.m_uOpmode = arguments[0] == "on" ? DIM_OPMODE_POLLED : DIM_OPMODE_INTERRUPT_DATA;
}

// Answers what is wrong, or an empty text.
const char* PostMessage(CArguments arguments, EWork eQueue)
{
    // The texts end with a line break because the table's two callers print them as they are; the
    // empty one prints nothing.
    if (arguments.size() < 3)
    {
        return "need at least dsp, channel, and msgid\n";
    }
    const SDsp* pDsp = dim_mcb.FindDsp(ParseNumber(arguments[0]));
    if (pDsp == nullptr)
    {
        return "bad dsp number\n";
    }
    // For "*" the result of this lookup is ignored: the check lets a null pass, and the message
    // goes to the address of the DSP instead of a channel's.
    const SChannel* pChannel = pDsp->FindChannel(ParseNumber(arguments[1]));
    if (arguments[1] != "*" && pChannel == nullptr)
    {
        return "bad channel number\n";
    }
    std::array<uint16_t, 59> auWords;
    // Parameters begin at the fifth word. With only three words the offset is held to 3, which
    // gives an empty span, where 4 would lie beyond the end.
    const CArguments words = arguments.subspan(std::min<size_t>(4, arguments.size()));
    if (words.size() > auWords.size())
    {
        return "Too many params\n";
    }
    // The count was checked against the array above, so this cannot run over it. Elements behind
    // the last parameter stay unset, and the span given to the builder leaves them out.
    std::ranges::transform(words, auWords.begin(), [](std::string_view strWord) { return Low(ParseNumber(strWord)); });

    // The parts of a compound are trusted, so none is made by hand.
    const uint16_t uId = Low(ParseNumber(arguments[2]));
    CMessagePtr spMessage = dimp_build_dsp_ctl_msg(arguments[1] == "*" ? pDsp->GetAddress() : pChannel->GetAddress(),
                                                   uId, {auWords.data(), words.size()});
    if (spMessage == nullptr || uId == eMSG_COMPOUND_MSG)
    {
        return "build message failed\n";
    }
    // Without a fourth word the transaction id is 0. It must be set before the message is moved
    // away.
    spMessage->m_uTransId = Low(arguments.size() > 3 ? ParseNumber(arguments[3]) : 0);
    return dimp_msg_to_dim(std::move(spMessage), eQueue) == DIM_OK ? "" : "Queue Full\n";
}

void RequestNduStatistics(CArguments arguments)
{
    constexpr uint32_t uNDU_STATISTICS = 0x40000;

    if (arguments.empty())
    {
        return XdbgPutS("Invalid number of arguments\n"
                        "  dim ndu_stat <dsp>  [clear:0=no,1=yes] -- Request NDU stats for specified dsp\n");
    }
    const uint32_t uDsp = ParseNumber(arguments[0]);
    SDsp* pDsp = dim_mcb.FindDsp(uDsp);
    // The null test has to come first, since the second test uses the DSP.
    if (pDsp == nullptr || !dimp_dsp_downloaded(*pDsp))
    {
        return DimSpy(4, "DIM: %d, %s", uDsp, pDsp == nullptr ? "Invalid dsp number" : "dsp not ready");
    }
    const std::string_view strClear = arguments.size() > 1 ? arguments[1] : "";
    // "clear", "yes" and the number 1 all ask for the counters to be cleared.
    dimp_stat_req_to_dim2({*pDsp, 0, 0},
                          {uNDU_STATISTICS, strClear == "clear" || strClear == "yes" || ParseNumber(strClear) == 1});
}

// A row without help can be run by its name but adds nothing to the list of commands.
struct SCommand
{
    std::string_view m_strName;
    void (*m_pfnRun)(CArguments);
    const char* m_pszHelp = "";
};

// The search takes the first row with the name, so a second row of the same name would not be
// reached. Two names may share a function, as "dump" and "rd_mem" do. The help is printed in the
// order of the rows.
constexpr SCommand astCOMMANDS[] = {
    {"opt", SetOptions,
     "  dim opt <opt_value hex>    -- Set a DSP Option\n"
     "     opt     1 --> OPT_NO_RESET   -- Don't reset on DSP failure\n"
     "     opt     8 --> OPT_DNLD_TIMEOUT_DISABLE -- Disable timeout in DSP download states\n"
     "     opt    10 --> DIM_OPT_DNLD_EMULATOR -- Use emulator to download code (before Micro's download)\n"
     "     opt    20 --> DIM_OPT_NO_STATUS   -- Don't send status requests, don't expect responses\n"
     "     opt    40 --> DIM_OPT_VERIFY_DNLD -- Verify download\n"
     "     opt    80 --> DIM_OPT_INIT_DSP_MEM -- Init dsp memory before download\n"
     "     opt   100 --> DIM_OPT_DUMMY_BLK_ACCESS -- Do dummy access on each block before download\n"
     "     opt   200 --> DIM_OPT_DIAG_MODE -- DSP Diagnostic Code is running\n"
     "     opt   400 --> DIM_OPT_SEND_SIMPLE_MSGS -- Send only simple msgs to dsp\n"
     "     opt   800 --> DIM_OPT_NO_DNLD_CHKSUM -- Disable image checksum verification\n"
     "     opt  1000 --> DIM_OPT_SPY_FULL_MSG -- Spy all params in msgs\n"
     "     opt  2000 --> DIM_OPT_ERROR_IND_FATAL -- Treat all error_ind from dsp as fatal\n"
     "        To set more than one option simply OR the valid options above.\n"},
    {"ver", ShowVersions, "  dim ver                    -- Display the version of each dsp\n"},
    {"stats", ShowStatistics,
     "  dim stats <dsp> [\"clear\"]              -- Display/Clear Dsp Stats\n"
     "  dim stats <dsp> <chan|\"all\"> [\"clear\"] -- Display/Clear Channel Stats\n"},
    {"dump", ReadMemory,
     "  dim dump <dsp> <dsp_word_addr> <length(words)> [addr_type(0=data, 1=prog)] [data_page]\n"
     "         -- Display dsp memory at specified dsp word address\n"
     "         -- To use \"dump\", platform should support HPI access to dsp\n"},
    {"rd_mem", ReadMemory},
    {"wr_mem", WriteMemory},
    {"pcm_trace", ExplainPcmTrace},
    {"silence", PretendSilence, "  dim silence <tcid>         -- Report silence on a channel\n"},
    {"cfg", ShowConfiguration, "  dim cfg [dsp | \"all\"]      -- Display the configuration\n"},
    {"pt", ShowProcessorTree, "  dim pt                     -- Display the processor tree\n"},
    {"tcids", ShowTcids, "  dim tcids [start [count]]  -- Display the active TCIDs\n"},
    {"poll", ShowPollPeriods, "  dim poll stats [dsp | \"all\" [chan | \"all\"]] -- Display the poll periods\n"},
    {"set_poll", SetPollPeriod, "  dim set_poll <msecs>       -- Set the poll period\n"},
    {"set_voice_poll", SetVoicePoll, "  dim set_voice_poll <on | off> -- Poll for voice packets or not\n"},
    {"gsync", GrantSync, "  dim gsync <tcid> <msecs>   -- Send a packet sync\n"},
    {"msg", [](CArguments arguments) { XdbgPutS(PostMessage(arguments, eWORK_CONTROL)); },
     "  dim msg <dsp> <chan> <msgid> [trans_id [params]] -- Send a control message\n"},
    {"sig", [](CArguments arguments) { XdbgPutS(PostMessage(arguments, eWORK_SIGNALLING)); },
     "  dim sig <dsp> <chan> <msgid> [trans_id [params]] -- Send a signaling message\n"
     "      for msg & sig\n"
     "          dsp & chan are 0 based, use * for chan for non-channel assoc\n"
     "          all arguments are decimal unless prefixed by 0x\n"},
    {"ndu_stat", RequestNduStatistics,
     "  dim ndu_stat <dsp>  [clear:0=no,1=yes] -- Request NDU stats for specified dsp\n"},
    {"prof_define", ShowProfile, "  dim prof_define <tcid>     -- Display the active profile\n"},
    {"lo_details", ShowLimits, "  dim lo_details <dsp | \"all\">    -- Message limits for specified dsp(s)\n"},
    {"hpi_details", ShowLayout,
     "  dim hpi_details <dsp | \"all\">   -- HPI layout info for specified dsp(s). VALID ONLY AFTER DOWNLOAD\n"}};

} // namespace

void dimp_dbg_cmd(std::span<const std::string_view> words)
{
    const SCommand* pstCommand = std::ranges::find(astCOMMANDS, words.size() > 1 ? words[1] : "", &SCommand::m_strName);
    if (pstCommand != std::end(astCOMMANDS))
    {
        // A match is possible only with a second word, so there are at least two words to skip
        // here.
        pstCommand->m_pfnRun(words.subspan(2));
        return;
    }
    XdbgPutS("DIM Debug Commands:\n");
    for (const SCommand& rstCommand : astCOMMANDS)
    {
        XdbgPutS(rstCommand.m_pszHelp);
    }
}

} // namespace JxTech
