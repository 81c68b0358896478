#include "Dim/Boot/Version.h"

namespace JxTech
{
namespace
{

constexpr const char* apszMONTHS[] = {"unkn", "Jan", "Feb",  "Mar", "Apr", "May", "June",
                                      "July", "Aug", "Sept", "Oct", "Nov", "Dec"};
constexpr const char* apszDSPS[] = {"C542",
                                    "C548/C549",
                                    "C5420",
                                    "C5402",
                                    "C5410",
                                    "HERC",
                                    "C5409",
                                    "C5421",
                                    "C5472",
                                    "549/5409",
                                    "5441",
                                    "5510",
                                    "5560",
                                    "VDSP",
                                    "5440",
                                    "T1050",
                                    "6416",
                                    "DSP_ON_HOST",
                                    "Unknown Processor!"};
constexpr const char* apszAUDIO[] = {"None", "Transparent", "/MP3"};
constexpr const char* apszFRAMES[] = {"5ms", "5.5ms", "10ms", "unknown"};

std::array<char, 128> DescribeRelease(const SInfoPage& rst)
{
    std::array<char, 128> szText;
    snprintf(szText.data(), szText.size(), "Rel %d.%d.%d.%d, Build %s, Id:%d %s:%02d:%d %02d:%02d:%02d, DSP %s", rst[2],
             rst[3], rst[4], rst[5], rst.GetBuildName().data(), rst.GetBuildId(), apszMONTHS[rst.GetMonth()],
             rst.GetDay(), rst.GetYear(), rst.GetHours(), rst.GetMinutes(), rst.GetDoubleSeconds(),
             apszDSPS[std::min<size_t>(rst[SInfoPage::uDSP_TYPE], std::size(apszDSPS) - 1)]);
    return szText;
}

void Trace(int nDsp, const SInfoPage& rst)
{
    Xspy(SPY_DIM_DNLD, 2, "DIM: %d:*, Restart Ind Params. %s ...", nDsp, DescribeRelease(rst).data());
    Xspy(SPY_DIM_DNLD, 2,
         "DIM: %d:*, ----  Cap 0x%x, Cap2 0x%x, Cap3 0x%x, Cap4 0x%x, Cap5 0x%x, Cap6 0x%x, Cap7 0x%x, Cap8 0x%x ...",
         nDsp, rst[0], rst[10], rst[11], rst[15], rst[16], rst[17], rst[19], rst[31]);
    Xspy(SPY_DIM_DNLD, 2,
         "DIM: %d:*, ----  Chans %d, PCM only chans %d, Security info 0x%x, AER tail len %d, EC tail len %d", nDsp,
         rst[SInfoPage::uCHANNELS], rst[SInfoPage::uPCM_ONLY_CHANNELS], rst[SInfoPage::uSECURITY],
         rst[SInfoPage::uAER_TAIL], rst[SInfoPage::uEC_TAIL]);
    Xspy(SPY_DIM_DNLD, 2,
         "DIM: %d:*, ----  audio %s, frame size %s, Max playout segments %d, cid fragment max size %d(bytes) "
         "Max conference channels %d",
         nDsp, apszAUDIO[rst.GetAudioKind()], apszFRAMES[rst.GetFrameKind()], rst.GetPlayoutSegments(),
         rst[SInfoPage::uCID_FRAGMENT], rst.GetConferenceChannels());
}

} // namespace

void SetFirmwareInfo(SDsp& rDsp, const SInfoPage& rst)
{
    char szText[768]; // Room for the longest; it is cut afterwards.
    size_t uUsed = snprintf(
        szText, sizeof(szText),
        "Cap 0x%x, AER tail len %d, %s, Cap2 0x%x,Cap3 0x%x, Chans %d, Security info 0x%x, EC tail len %d, "
        "PCM only chans %d, Cap4 0x%x, Cap5 0x%x, Cap6 0x%x, Cap7 0x%x, Cap8 0x%x, Audio %s, frame size %s, "
        "Max playout segments %d, Max conference chans %d",
        rst[0], rst[SInfoPage::uAER_TAIL], DescribeRelease(rst).data(), rst[10], rst[11], rst[SInfoPage::uCHANNELS],
        rst[SInfoPage::uSECURITY], rst[SInfoPage::uEC_TAIL], rst[SInfoPage::uPCM_ONLY_CHANNELS], rst[15], rst[16],
        rst[17], rst[19], rst[31], apszAUDIO[rst.GetAudioKind()], apszFRAMES[rst.GetFrameKind()],
        rst.GetPlayoutSegments(), rst.GetConferenceChannels());
    const char* pszLead = ", AER ";
    for (size_t uInstance = 0; uInstance < SInfoPage::uAER_INSTANCES; ++uInstance)
    {
        if (const uint16_t uWord = rst[SInfoPage::uFIRST_AER_INSTANCE + uInstance])
        {
            uUsed += snprintf(szText + uUsed, sizeof(szText) - uUsed, "%sinst %zu (%d,0x%x)",
                              std::exchange(pszLead, ", "), uInstance, uWord & 0xFF, uWord & 0xF800);
        }
    }
    SetVersionText(rDsp, szText);
    Trace(rDsp.m_uNumber, rst);

    CKitLock lock;
    rDsp.m_stInfo = rst;
}

void SetVersionText(SDsp& rDsp, std::string_view strText)
{
    CKitLock lock;
    rDsp.m_szVersion = {};
    strText.copy(rDsp.m_szVersion.data(), rDsp.m_szVersion.size() - 1);
}

} // namespace JxTech
