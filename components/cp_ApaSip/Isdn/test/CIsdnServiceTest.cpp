#include "Isdn/CIsdnService.h"

#include "EpAdm/CEpAdmService.h"
#include "EpServ/CEpServService.h"
#include "Mipt/CMiptService.h"
#include "ServiceBed/CServiceBed.h"
#include "TelIf/CMwiCtrl.h"
#include "TelIf/CTelIfService.h"
#include "platform/played/CPlayedBoard.h"

namespace JxTech
{

namespace
{

// No unit has a PRI port, so here is one: twelve channels, of which its DSP serves ten, with nothing plugged in.
class CIsdnServiceTest : public testing::Test, protected CServiceBed
{
protected:
    CIsdnServiceTest()
    {
        m_board.Write("/dev/userport/userport0", "pri[0].device=/dev/isdn/pri-0\n");
        m_board.Write("/dev/isdn/pri-0", "type=pri\ndsp[0].device=/dev/dsp/dsp0\ntimeslot_first=1\ntimeslot_count=12\n"
                                         "D_channel=/dev/isdn/d-0\nD_channel_number=16\nline_mode=HDB3 CRC4\n");
        m_played.emplace();
        CHardwareInfo::Instance()->AddLine("Pri1", "/dev/isdn/pri-0", "", 0);

        CMwiCtrl::InitializeCMwiCtrl();
        Start("Isdn", [](CComponent& rComponent) {
            rComponent.Create<CIsdnService>();
            rComponent.m_pEpAdmService = rComponent.Create<CEpAdmService>();
            rComponent.m_pEpServService = rComponent.Create<CEpServService>();
            rComponent.m_pMiptService = rComponent.Create<CMiptService>();
            rComponent.m_pTelIfService = rComponent.Create<CTelIfService>();
        });
    }
    ~CIsdnServiceTest() override
    {
        Stop();
        CMwiCtrl::FinalizeCMwiCtrl();
    }

    std::string Set(const std::string& rstrColumn, const std::string& rstrValue)
    {
        return Script("Isdn.PrimaryRateInterface[Name=Pri1]." + rstrColumn + "=\"" + rstrValue + '"');
    }

    void ExpectChannels(std::initializer_list<std::pair<int, const char*>> channels)
    {
        for (const auto& [nChannel, pszState] : channels)
        {
            EXPECT_EQ(Script("Isdn.BearerChannelInfo[Index=\"Pri1/" + std::to_string(nChannel) + "\"].State"),
                      pszState);
        }
    }

    std::optional<CPlayedBoard> m_played;
};

TEST_F(CIsdnServiceTest, ChecksRangesOfChannels)
{
    constexpr struct
    {
        const char* m_pszColumn;
        const char* m_pszValue;
        const char* m_pszReply;
    } astCASES[] = {
        {"ChannelRange", "1-31", "CsbErrRange"},         {"ChannelRange", "0-5", "CsbErrRange"},
        {"ChannelRange", "10-5", "CsbErrSyntax"},        {"ChannelRange", "a-5", "CsbErrSyntax"},
        {"ChannelRange", "5", "CsbErrSyntax"},           {"ChannelRange", "1-20", ""},
        {"IncomingChannelRange", "1-10, 12,14-20", ""},  {"IncomingChannelRange", "5,3", "CsbErrSyntax"},
        {"OutgoingChannelRange", "1-31", "CsbErrRange"}, {"OutgoingChannelRange", "4294967297", "CsbErrRange"}};
    for (const auto& [pszColumn, pszValue, pszReply] : astCASES)
    {
        EXPECT_EQ(Set(pszColumn, pszValue), pszReply) << pszColumn << '=' << pszValue;
    }
}

TEST_F(CIsdnServiceTest, ARestartProgramsThePortAndLeavesChannelsOutOfTheRangeUnused)
{
    Set("ChannelRange", "2-7");
    Set("EndpointType", "Nt");
    Set("LineCoding", "Ami");
    Set("LineFraming", "NoCrc4");
    Restart("Isdn");

    const std::string strPort = m_board.Read("/dev/isdn/pri-0");
    for (const char* pszLine :
         {"port_mode=NT", "port_pinout=NT", "clock_mode=master", "line_mode=AMI !CRC4", "T3=3000", "activation=on"})
    {
        EXPECT_NE(strPort.find(pszLine), std::string::npos) << pszLine << " in " << strPort;
    }
    ExpectChannels({{1, "Disabled"}, {2, "Idle"}, {7, "Idle"}, {8, "Disabled"}});
}

TEST_F(CIsdnServiceTest, ChannelsWithoutADspStayUnused)
{
    ExpectChannels({{1, "Idle"}, {10, "Idle"}, {11, "Disabled"}, {12, "Disabled"}});
}

} // namespace

} // namespace JxTech
