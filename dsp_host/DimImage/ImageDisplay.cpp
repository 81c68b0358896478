/*
 * Prints a firmware image on the console, in more detail the higher the level. dspi_display_image
 * leads the way: first the build, then the capabilities, the codecs and the sections, with the
 * code itself walked by CCodeListing from level 3 on. The capabilities come from single bits of
 * the image's information page, which the tables at the top tie to names, and the order of their
 * rows is the order of printing. The same tables serve the two functions at the end that turn a
 * codec or encapsulation number into its name.
 */
#include "Cap/ByteCursor.h"
#include "DimImage/ImageList.h"
#include "DimOs/Spy.h"

#include <algorithm>
#include <cstdio>
#include <utility>

namespace JxTech
{
namespace
{

// As wide as a lead such as the one for the input file, so the lines that follow it begin in the
// same column.
constexpr char szINDENT[] = "                    ";

// An image has the codec when the word of its page has the mask, and its feature word the features.
struct SCodec
{
    uint8_t m_uWord;
    // All bits of the mask must be set, not just one of them.
    uint16_t m_uMask;
    uint16_t m_uFeatures;
    // These are bits of the feature word, compared with m_uFeature of an encapsulation. 0x1803,
    // for one, stands for FRF 11, RTP, AAL2 and DSPKIT-3.
    uint16_t m_uEncaps;
    // The key may occur in several rows, such as 128 for the fax relays. Those rows must have the
    // same name, because a search by key stops at the first.
    uint16_t m_uKey;
    const char* m_pszName;
};

// No row of astENCAPS has this bit as its feature, so it works only through the separate test in
// Supports.
constexpr uint16_t uEVERY_ENCAP = 0x0008;

// A codec has a second row where another encapsulation goes with other conditions. G711 A-law, for
// example, has one row for 0x1803 and another for AAL1, which also asks for feature 0x0004.
constexpr SCodec astCODECS[] = {
    {0, 0x0004, 0, 0x1803, 81, "G723 6.3K        "},      {0, 0x0008, 0, 0x1803, 80, "G723 5.3K        "},
    {0, 0x0010, 0, 0x1803, 68, "G729AB           "},      {0, 0x0020, 0, 0x1803, 67, "G729B            "},
    {0, 0x0040, 0x0010, 0x1803, 21, "G727 40K         "}, {0, 0x0080, 0x0010, 0x1803, 20, "G727 32K         "},
    {0, 0x0100, 0x0010, 0x1803, 73, "G727 24K         "}, {0, 0x0200, 0x0010, 0x1803, 72, "G727 16K         "},
    {0, 0x0400, 0x0010, 0x1803, 13, "G726 40K         "}, {0, 0x0800, 0x0010, 0x1803, 12, "G726 32K         "},
    {0, 0x1000, 0x0010, 0x1803, 11, "G726 24K         "}, {0, 0x2000, 0x0010, 0x1803, 10, "G726 16K         "},
    {0, 0x0400, 0x0010, 0x0002, 17, "G726 40K MSBF    "}, {0, 0x0800, 0x0010, 0x0002, 16, "G726 32K MSBF    "},
    {0, 0x1000, 0x0010, 0x0002, 15, "G726 24K MSBF    "}, {0, 0x2000, 0x0010, 0x0002, 14, "G726 16K MSBF    "},
    {0, 0x4000, 0, 0x1803, 8, "G711 A-law       "},       {0, 0x4000, 0x0004, 0x0004, 8, "G711 A-law       "},
    {0, 0x8000, 0, 0x1803, 9, "G711 mu-law      "},       {0, 0x8000, 0x0004, 0x0004, 9, "G711 mu-law      "},
    {0, 0x8000, 0, 0x1803, 144, "Clear Channel    "},     {11, 0x0001, 0, 0x1803, 66, "G728 16K         "},
    {11, 0x0008, 0, 0x1803, 69, "G729E            "},     {11, 0x0010, 0, 0x0008, 176, "V.90 & V.34      "},
    {11, 0x0020, 0, 0x0008, 177, "<=V.32           "},    {11, 0x0040, 0, 0x1803, 74, "GSM EFR          "},
    {11, 0x0080, 0, 0x1803, 75, "GSM FR           "},     {11, 0x0200, 0, 0x0008, 180, "Fax Temination   "},
    {11, 0x0400, 0, 0x0008, 181, "Clear Data       "},    {11, 0x1000, 0, 0x1803, 178, "V.22 Modem Relay "},
    {11, 0x8000, 0, 0x1803, 203, "ILBC             "},    {15, 0x0001, 0, 0x1803, 96, "G722 64K         "},
    {15, 0x0002, 0, 0x1803, 97, "G722 56K         "},     {15, 0x0004, 0, 0x1803, 98, "G722 48K         "},
    {15, 0x2000, 0, 0x0008, 179, "K56Flex          "},    {15, 0x8000, 0, 0x0008, 183, "V.92             "},
    {20, 0x0800, 0, 0x0002, 112, "EVRC             "},    {20, 0x1000, 0, 0x0002, 113, "SMV              "},
    {10, 0x0200, 0, 0x0008, 182, "Signaling Only   "},    {19, 0x0001, 0, 0x0002, 128, "Fax Relay        "},
    {19, 0x0002, 0, 0x0001, 128, "Fax Relay        "},    {19, 0x0004, 0, 0x0800, 128, "Fax Relay        "},
    {19, 0x0008, 0, 0x0002, 129, "T.38 Fax Relay   "},    {19, 0x0020, 0, 0x0002, 99, "GSM AMR          "},
    {19, 0x0010, 0, 0x0002, 100, "GSM WBAMR        "},
};

struct SEncap
{
    uint16_t m_uFeature;
    uint16_t m_uId;
    const char* m_pszName;
};

// No codec names 0x8000 in its m_uEncaps. UDP is therefore listed only for codecs with
// uEVERY_ENCAP and for T.38.
constexpr SEncap astENCAPS[] = {{0x0001, 2, "FRF 11     "}, {0x0002, 3, "RTP        "}, {0x1000, 1, "DSPKIT-3   "},
                                {0x8000, 4, "UDP        "}, {0x0800, 5, "AAL2       "}, {0x0004, 7, "AAL1       "}};

// Names one bit of the information page, as the number of a word and of a bit in it.
struct SFlag
{
    const char* m_pszName;
    uint8_t m_uWord;
    uint8_t m_uBit;
};

constexpr SFlag astDETECTORS[] = {{"tone_detect:", 10, 9},
                                  {"tone_detect: V21", 16, 0},
                                  {"tone_detect: V25", 16, 1},
                                  {"tone_detect: CPT", 16, 2},
                                  {"tone_detect: V18A", 16, 3},
                                  {"tone_detect: SS7_COT", 16, 4},
                                  {"tone_detect: SF", 16, 5},
                                  {"tone_detect: CNG", 16, 6},
                                  {"tone_detect: SS7_COR", 16, 7},
                                  {"tone_detect: TT1K", 16, 8},
                                  {"tone_detect: CID_CAS", 16, 9},
                                  {"tone_detect: V21 CM", 16, 15},
                                  {"digit_relay:", 10, 10},
                                  {"ecu:", 10, 13},
                                  {"aer:", 10, 14},
                                  {"conf:", 10, 7}};
constexpr SFlag astCODING[] = {{"Multi Simul Codec Sup:", 15, 8},
                               {"ADPCM:", 10, 4},
                               {"Long Tail EC:", 10, 8},
                               {"AAL2:", 10, 11},
                               {"HDLC mode:", 11, 11}};
// The first three are the same bits of word 19 that the three Fax Relay rows of astCODECS test as
// masks 0x0001, 0x0002 and 0x0004.
constexpr SFlag astRELAYS[] = {
    {"Proprietary fax relay:", 19, 0}, {"FRF11 fax relay:", 19, 1}, {"AAL2 fax relay:", 19, 2},
    {"T.38 fax relay:", 19, 3},        {"VQMON stat:", 10, 3},      {"PLC(G711 Appendix I):", 19, 6},
    {"NMU(G711 Appendix II):", 19, 7}, {"Mips Agent:", 19, 8}};
// These names bring their own semicolon, because they are printed one after another on a single
// line.
constexpr SFlag astCALLER_IDS[] = {{"US Gen;", 17, 0},   {"US Det;", 17, 1},   {"NTT Gen;", 17, 2},
                                   {"NTT Det;", 17, 3},  {"ETSI Gen;", 17, 4}, {"ETSI Det;", 17, 5},
                                   {"YDN Gen;", 19, 11}, {"YDN Det;", 19, 12}, {"BT Gen;", 19, 13},
                                   {"BT Det;", 19, 14},  {"AUS Gen;", 9, 11},  {"AUS Det;", 9, 12}};
constexpr SFlag astSECURITY[] = {{"SRTP:", 18, 7}, {"Packet Cable:", 18, 6}, {"RTCP:", 17, 11}};

// The month is the index, with 0 for an unknown one, so it has to lie between 0 and 12.
constexpr const char* apszMONTHS[] = {"unk", "Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                      "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
// The position is the DSP type of the information page, so a new name may not shift the others;
// DSP_ON_HOST must stay at 17. The last entry serves all types beyond the table.
constexpr const char* apszDSPS[] = {"C542",
                                    "C548F/C549F",
                                    "C5420",
                                    "C5402",
                                    "C5410",
                                    "HERC",
                                    "C5409",
                                    "C5421",
                                    "C5472",
                                    "C549/5409",
                                    "C5441",
                                    "C5510",
                                    "C5560",
                                    "VDSP",
                                    "C5440",
                                    "TITAN",
                                    "C6416",
                                    "DSP_ON_HOST",
                                    "Unknown Processor!"};

void PrintValue(const char* pszName, const char* pszValue)
{
    XdbgPrintf("  %-23s%s\n", pszName, pszValue);
}

void PrintValue(const char* pszName, int nValue)
{
    XdbgPrintf("  %-23s%d\n", pszName, nValue);
}

void PrintFlags(const SInfoPage& rstInfo, std::span<const SFlag> flags)
{
    for (const SFlag& rstFlag : flags)
    {
        PrintValue(rstFlag.m_pszName, rstInfo.Has(rstFlag.m_uWord, rstFlag.m_uBit) ? "Supported" : "Not Supported");
    }
}

// Cuts a line into pieces of 58 characters, without regard to words. A line of 130 characters
// gives pieces of 58, 58 and 14.
void PrintWrapped(const char* pszLead, std::string_view strLine)
{
    constexpr size_t uWIDTH = 58;
    // The test comes at the end so that an empty line still prints its lead.
    do
    {
        const std::string_view strPiece = strLine.substr(0, uWIDTH);
        // The exchange hands out the lead once and the indentation from then on. The precision is
        // needed because a piece has no terminating zero.
        XdbgPrintf("%s%.*s\n", std::exchange(pszLead, szINDENT), static_cast<int>(strPiece.size()), strPiece.data());
        strLine.remove_prefix(strPiece.size());
    }
    while (!strLine.empty());
}

// Returns the text up to the next line break and removes both from rstrText, so repeated calls
// walk through the lines. From "ab\ncd" it returns "ab" and leaves "cd".
std::string_view TakeLine(std::string_view& rstrText)
{
    const std::string_view strLine = rstrText.substr(0, rstrText.find('\n'));
    // Without a line break the line is the whole text, and the minimum keeps the removal from
    // going one character past its end.
    rstrText.remove_prefix(std::min(strLine.size() + 1, rstrText.size()));
    return strLine;
}

void PrintBuild(const char* pszLead, const SInfoPage& rst, int nLevel)
{
    char szLine[320];
    const auto szName = rst.GetBuildName();
    // The seconds are stored in units of two, so a stored 14 prints as 28. The length returned is
    // where the details of level 2 are appended, which means this first part has to fit in szLine.
    const int nUsed = snprintf(szLine, sizeof(szLine), "Build:%s Rel:%d.%d.%d.%d, Id:%d %s:%02d:%d %02d:%02d:%02d",
                               szName[0] != '\0' ? szName.data() : "????", rst[2], rst[3], rst[4], rst[5],
                               rst.GetBuildId(), apszMONTHS[rst.GetMonth()], rst.GetDay(), rst.GetYear(),
                               rst.GetHours(), rst.GetMinutes(), 2 * rst.GetDoubleSeconds());
    if (nLevel >= 2)
    {
        // A DSP type beyond the table is held to its last entry, so a type of 25 prints as
        // unknown.
        snprintf(szLine + nUsed, sizeof(szLine) - nUsed,
                 ", %s, Codecs 0x%4.4X, Codecs2 0x%4.4X, Features 0x%4.4X, Cap4 0x%4.4X, Cap5 0x%4.4X, Cap6 0x%4.4X, "
                 "Cap7 0x%4.4X",
                 apszDSPS[std::min<size_t>(rst[SInfoPage::uDSP_TYPE], std::size(apszDSPS) - 1)], rst[0], rst[11],
                 rst[10], rst[15], rst[16], rst[17], rst[19]);
    }
    PrintWrapped(pszLead, szLine);
}

void PrintCapabilities(const SInfoPage& rst)
{
    // The kinds are used as indexes directly, so GetAudioKind must stay below 3 and GetFrameKind
    // below 4.
    constexpr const char* apszAUDIO[] = {"Not Supported", "Transparent Mode", "Transparent Mode/MP3"};
    constexpr const char* apszFRAMES[] = {"5 ms", "5.5 ms", "10 ms", "unknown"};
    // Only the low six bits are the count, which limits it to 63. It is printed twice, under two
    // names.
    const int nSecureChannels = rst[SInfoPage::uSECURITY] & 0x3F;

    PrintValue("num_channels:", rst[SInfoPage::uCHANNELS]);
    PrintValue("num_pcm_only_channels:", rst[SInfoPage::uPCM_ONLY_CHANNELS]);
    PrintValue("num_aes_channels:", nSecureChannels);
    PrintValue("ec_tail:", rst[SInfoPage::uEC_TAIL]);
    PrintFlags(rst, astDETECTORS);
    PrintValue("aer_tail:", rst[SInfoPage::uAER_TAIL]);
    PrintFlags(rst, astCODING);
    PrintValue("PCM/LBRC config:", rst.Has(15, 3) ? "OVERLAY" : "standard");
    PrintFlags(rst, astRELAYS);
    PrintValue("Audio:", apszAUDIO[rst.GetAudioKind()]);
    PrintValue("frame size:", apszFRAMES[rst.GetFrameKind()]);
    PrintValue("Max playout segments:", rst.GetPlayoutSegments());
    XdbgPutS("  cid:                   Supported: ");
    for (const SFlag& rstFlag : astCALLER_IDS)
    {
        XdbgPutS(rst.Has(rstFlag.m_uWord, rstFlag.m_uBit) ? rstFlag.m_pszName : "");
    }
    XdbgPutS("\n");
    PrintValue("No. Security Channels:", nSecureChannels);
    PrintFlags(rst, astSECURITY);
    PrintValue("Max conference chans:", rst.GetConferenceChannels());

    for (size_t uInstance = 0; uInstance < SInfoPage::uAER_INSTANCES; ++uInstance)
    {
        const size_t uWord = SInfoPage::uFIRST_AER_INSTANCE + uInstance;
        const auto Usage = [&](unsigned uBit, const char* pszName) { return rst.Has(uWord, uBit) ? pszName : ""; };
        // A word of zero means that there is no such instance. A word of 0xA040 prints a tail of
        // 64 ms and, for bits 15 and 13, the usages hs and hf.
        if (rst[uWord] != 0)
        {
            XdbgPrintf("  AER inst %zu:            tail=%d ms,usage=[%s%s%s%s%s ]\n", uInstance, rst[uWord] & 0xFF,
                       Usage(15, " hs"), Usage(14, " hes"), Usage(13, " hf"), Usage(12, " gl_hs"),
                       Usage(11, " gl_hes"));
        }
    }
}

// Tells whether the image has the codec and can carry it in this encapsulation. G711 mu-law over
// RTP, for example, needs 0x8000 in word 0 and 0x0002 in the feature word.
bool Supports(const SInfoPage& rstInfo, const SCodec& rstCodec, const SEncap& rstEncap)
{
    constexpr uint16_t uUDP = 4;
    constexpr uint16_t uT38 = 129;

    const uint16_t uFeatures = rstInfo[SInfoPage::uFEATURES];
    return (rstInfo[rstCodec.m_uWord] & rstCodec.m_uMask) == rstCodec.m_uMask &&
           (uFeatures & rstCodec.m_uFeatures) == rstCodec.m_uFeatures &&
           ((rstCodec.m_uEncaps & uEVERY_ENCAP) != 0 || (rstEncap.m_uFeature & uFeatures & rstCodec.m_uEncaps) != 0 ||
            (rstEncap.m_uId == uUDP && rstCodec.m_uKey == uT38));
}

// Tries each codec row with each encapsulation and prints a line for each pair that fits. The
// heading is part of the first such line, so without a match nothing is printed.
void PrintCodecs(const SInfoPage& rstInfo)
{
    const char* pszLead = "\n  Codecs:           ";
    for (const SCodec& rstCodec : astCODECS)
    {
        for (const SEncap& rstEncap : astENCAPS)
        {
            if (Supports(rstInfo, rstCodec, rstEncap))
            {
                XdbgPrintf("%s%s %s vif=0\n", std::exchange(pszLead, szINDENT),
                           dspld_codec_type_to_string(rstCodec.m_uKey), dspld_encap_to_string(rstEncap.m_uId));
            }
        }
    }
}

// Keeps the low 32 bits to suit the eight digits of the output. On a 64-bit host the result only
// helps to compare places in a listing and cannot be turned back into a pointer.
unsigned LowAddress(const uint8_t* p)
{
    return static_cast<unsigned>(reinterpret_cast<uintptr_t>(p));
}

// Lists the code of one section of an image.
class CCodeListing
{
public:
    CCodeListing(const SImageSection& rstSection, int nLevel)
        : m_reader(rstSection.m_data), m_uFormat(rstSection.m_uFormat), m_bWithWords(nLevel >= 4)
    {
    }

    // Walks through the code from front to back, so it can run only once for each object. A raw
    // section is nothing but words; any other is a list of blocks, each with size, address and
    // page before its data, then a size of zero and a checksum.
    void Print()
    {
        if ((m_uFormat & uRAW) != 0)
        {
            PrintWords(0, m_reader.GetRemaining() / 2);
            return;
        }
        // Only a size of zero ends this loop.
        while (const uint32_t uSize = ReadLong())
        {
            const uint32_t uAddress = ReadLong();
            const int nPage = ReadWord();
            XdbgPrintf("                        Section addr=%8.8X size=%8.8X code/data=%d\n", uAddress, uSize, nPage);
            // The size is in units of the format and is rounded up to whole words: 5 bytes make 3
            // words. The product is formed in 64 bits because a large size times 4 would overflow
            // 32.
            PrintWords(uAddress, (uint64_t{uSize} * GetUnit() + 1) / 2);
        }
        // The stored checksum is read here and not by PrintWords, so it does not enter the sum it
        // is compared with. The sizes, addresses and pages are left out of the sum in the same
        // way.
        const uint16_t uStored = ReadWord();
        if (m_reader.HasFailed())
        {
            XdbgPutS("\n*********************** Data ends before section\n");
            return;
        }
        XdbgPrintf("%sCalc Chksum=%4.4X  Read ChkSum=%4.4X\n",
                   uStored == m_uChecksum ? "                        " : "*********************** ", m_uChecksum,
                   uStored);
        // Bytes behind the checksum belong to no block and are reported by their place in memory.
        if (const std::span<const uint8_t> rest = m_reader.GetRest(); !rest.empty())
        {
            XdbgPrintf("*********************** Extra data in overlay at %8.8X to %8.8X\n", LowAddress(rest.data()),
                       LowAddress(rest.data() + rest.size()));
        }
    }

private:
    static constexpr uint32_t uRAW = 1;
    static constexpr uint32_t uBYTE_UNITS = 2;
    static constexpr uint32_t uLONG_UNITS = 4;
    static constexpr uint32_t uLITTLE_ENDIAN = 8;

    // The bit for bytes wins when both are set, and with neither a unit is two bytes.
    uint32_t GetUnit() const { return (m_uFormat & uBYTE_UNITS) != 0 ? 1 : (m_uFormat & uLONG_UNITS) != 0 ? 4 : 2; }

    uint16_t ReadWord()
    {
        const uint16_t uWord = m_reader.Read<uint16_t>();
        // The swap comes before anything uses the word, so sizes, checksum and printed words all
        // follow the order of the section.
        return (m_uFormat & uLITTLE_ENDIAN) != 0 ? __builtin_bswap16(uWord) : uWord;
    }

    uint32_t ReadLong()
    {
        // The low word comes first: 0x5678 and then 0x1234 give 0x12345678. Reading it in a
        // statement of its own fixes the order, which the operands of one expression would leave
        // open.
        const uint32_t uLow = ReadWord();
        return uint32_t{ReadWord()} << 16 | uLow;
    }

    // Reads the words and adds them to the checksum even when they are not printed, so level 3
    // checks the code without listing it.
    void PrintWords(uint32_t uAddress, uint64_t uWords)
    {
        // Asking for a failure on each line keeps a wrong, huge size from running on long after
        // the data have ended.
        for (uint64_t uDone = 0; uDone < uWords && !m_reader.HasFailed(); uDone += uWORDS_PER_LINE)
        {
            std::array<uint16_t, uWORDS_PER_LINE> auWords;
            // The last line may be shorter, and only this part of the array is ever filled.
            const auto line = std::span(auWords).first(std::min<uint64_t>(uWORDS_PER_LINE, uWords - uDone));
            for (uint16_t& ruWord : line)
            {
                ruWord = ReadWord();
                m_uChecksum ^= ruWord;
            }
            if (m_bWithWords && !m_reader.HasFailed())
            {
                // The address counts in units of the format. Eight words further on it has grown
                // by 16 for bytes, by 8 for words and by 4 for longs.
                XdbgPrintf("%8.8X: %s\n", static_cast<unsigned>(uAddress + 2 * uDone / GetUnit()),
                           FormatWords(line).data());
            }
        }
    }

    CByteReader m_reader;
    const uint32_t m_uFormat;
    const bool m_bWithWords;
    uint16_t m_uChecksum = 0;
};

void PrintSections(const SImage& rstImage, int nLevel)
{
    const auto PrintCode = [&](const SImageSection& rstSection) {
        XdbgPrintf("p_data=0x%8.8X  size=0x%8.8zX\n", LowAddress(rstSection.m_data.data()), rstSection.m_data.size());
        if (nLevel >= 3)
        {
            // Each section gets a listing of its own, so its checksum starts from zero.
            CCodeListing(rstSection, nLevel).Print();
        }
    };

    // The section with key 0 is the core code, and all others are overlays. If it is absent or
    // empty, its heading is left out too.
    if (const SImageSection* pstMain = rstImage.FindSection(0); pstMain != nullptr && !pstMain->m_data.empty())
    {
        XdbgPutS("  Core code:        ");
        PrintCode(*pstMain);
    }
    const char* pszLead = "  Overlays:          ";
    for (const SImageSection& rstSection : rstImage.m_sections)
    {
        if (rstSection.m_uKey != 0)
        {
            XdbgPrintf("%sID=0x%8.8X ", std::exchange(pszLead, szINDENT), rstSection.m_uKey);
            PrintCode(rstSection);
        }
    }
    XdbgPutS("\n");
}

} // namespace

// Below level 1 nothing is printed. At level 1 the output ends after the build, except for an
// image of type DSP_ON_HOST, which goes on to its capabilities, codecs and sections at any level
// from 1.
void dspi_display_image(const SImage& rstImage, int nLevel)
{
    constexpr uint16_t uDSP_ON_HOST = 17;

    if (nLevel < 1)
    {
        return;
    }
    XdbgPrintf("Image ID=0x%8.8X \n", rstImage.m_uId);
    if (rstImage.m_stInfo[SInfoPage::uDSP_TYPE] == uDSP_ON_HOST)
    {
        PrintBuild("", rstImage.m_stInfo, nLevel);
    }
    else
    {
        std::string_view strText = rstImage.m_strText;
        // The text has the title, the input file and the command line as its first three lines.
        // Each TakeLine removes one, so the order of these calls decides which line gets which
        // heading.
        const std::string_view strFirst = TakeLine(strText);
        // There is no line break here, because PrintBuild continues on the same line.
        XdbgPrintf("%.*s", static_cast<int>(strFirst.size()), strFirst.data());
        PrintBuild(" ", rstImage.m_stInfo, nLevel);
        if (nLevel == 1)
        {
            return;
        }
        PrintWrapped("  Input File:       ", TakeLine(strText));
        PrintWrapped("  Command Line:     ", TakeLine(strText));
        XdbgPutS("  \n");
    }
    PrintCapabilities(rstImage.m_stInfo);
    PrintCodecs(rstImage.m_stInfo);
    PrintSections(rstImage, nLevel);
}

// The result is a constant string that the caller must not free. Known names are padded with
// blanks to line up in the codec list, so a comparison has to allow for them.
const char* dspld_codec_type_to_string(uint16_t uCodec)
{
    const SCodec* pstCodec = std::ranges::find(astCODECS, uCodec, &SCodec::m_uKey);
    return pstCodec != std::end(astCODECS) ? pstCodec->m_pszName : "(unknown codec type)";
}

const char* dspld_encap_to_string(uint16_t uEncap)
{
    const SEncap* pstEncap = std::ranges::find(astENCAPS, uEncap, &SEncap::m_uId);
    // 0xFFFF stands for no encapsulation and is kept apart from a number that is merely not in the
    // table.
    return pstEncap != std::end(astENCAPS) ? pstEncap->m_pszName : uEncap == 0xFFFF ? "(N/A)      " : "(unknown encap)";
}

} // namespace JxTech
