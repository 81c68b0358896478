/*
 * Drives the whole played board as its host and its users would. SetUp boots the DSP through its
 * registers, opens two channels and lifts their phones. The tests queue orders with Send, command
 * the phones with Do and let time pass with Run, which steps the board, collects the DSP's reports
 * and carries packets from one channel to the other. They check the events that Run returns and
 * the reports in m_vecReports, and can change or drop packets through m_fnOnTheWay.
 */
#include "platform/Root.h"
#include "platform/played/CPlayedEvents.h"
#include "platform/testing/CBoardCopy.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <random>
#include <sys/socket.h>
#include <tiffio.h>

namespace JxTech
{

using namespace PlayedDsp;

namespace
{

using TWords = std::vector<uint16_t>;
using TEvents = std::vector<std::string>;

// The least that a host does: it boots the first DSP and serves its rings. Channel n has the phone Port(n+1), and the
// packets of channels 0 and 1 go to each other.
class CPlayedBoardTest : public testing::Test
{
protected:
    // m_uIndexes is the address of the write index, and the word behind it is the read index. Both
    // count words from m_uData; when they are equal the ring is empty.
    struct SRing
    {
        uint16_t m_uIndexes, m_uData, m_uSize;
    };
    // "Out" is from the DSP to the host. The data areas adjoin: 0x9040 + 0x200 = 0x9240, and
    // 0x9240 + 0x2000 = 0xB240.
    static constexpr SRing stMESSAGES_OUT{0x9021, 0x9040, 0x200}, stPACKETS_OUT{0x9023, 0x9240, 0x2000},
        stMESSAGES_IN{0x9025, 0xB240, 0x200}, stPACKETS_IN{0x9027, 0xB440, 0x2000};

    void SetUp() override
    {
        const int nFd = OpenDevice("/dev/dsp/dsp0", O_RDWR);
        m_upRegisters = MapDspRegisters(nFd);
        ASSERT_EQ(WriteDevice(nFd, "reset", 5), 5);
        close(nFd);
        Poke(0xF000, 0);
        // Each status of the boot has to be acknowledged with a 0 before the next step brings the
        // following one.
        for (const uint16_t uStatus : {4, 2, 2, 5})
        {
            ASSERT_EQ(Peek(0x87FF), uStatus);
            Poke(0x87FF, 0);
            m_board.Step();
        }
        Send(-1, eHW_CONFIG, {});
        Run(10);
        ASSERT_TRUE(m_board.GetDsp("/dev/dsp/dsp0")->IsReady());

        for (const uint16_t uChannel : {0, 1})
        {
            Send(uChannel, eOPEN_CHANNEL2, {});
            Send(uChannel, eTDM_CONFIG, {1, static_cast<uint16_t>(uChannel + 1)});
            Send(uChannel, eMFDET_CONFIG, {1, 0});
            Send(uChannel, eDIGIT_ACTIONS_CONFIG, {1});
            Do("Port" + std::to_string(uChannel + 1) + " lift");
        }
        Run(300);
        // Reports of the set-up must not count among those of a test.
        m_vecReports.clear();
    }

    uint16_t Peek(uint16_t uAddress)
    {
        // Register 4 selects the address for the next access through register 2, so the order
        // matters, here and in Poke.
        m_upRegisters->Write(4, uAddress);
        return m_upRegisters->Read(2);
    }
    void Poke(uint16_t uAddress, uint16_t uWord)
    {
        m_upRegisters->Write(4, uAddress);
        m_upRegisters->Write(2, uWord);
    }
    void Put(const SRing& rst, const TWords& rvecRecord)
    {
        for (const uint16_t uWord : rvecRecord)
        {
            // The word is stored before the write index moves on, so the index never covers a word
            // that is not there yet. The ring must have room for the record; an empty record
            // writes nothing.
            Poke(rst.m_uData + Peek(rst.m_uIndexes), uWord);
            Poke(rst.m_uIndexes, (Peek(rst.m_uIndexes) + 1) % rst.m_uSize);
        }
    }
    TWords Get(const SRing& rst)
    {
        TWords vecRecord;
        const uint16_t uRead = rst.m_uIndexes + 1;
        // A record begins with its length in bytes, that word included: 10 takes 5 words, and so
        // does 9. An empty ring gives an empty record, which ends the loops in Run.
        while (Peek(rst.m_uIndexes) != Peek(uRead) && (vecRecord.empty() || 2 * vecRecord.size() < vecRecord[0]))
        {
            vecRecord.push_back(Peek(rst.m_uData + Peek(uRead)));
            Poke(uRead, (Peek(uRead) + 1) % rst.m_uSize);
        }
        return vecRecord;
    }

    void Send(int nChannel, EOrder eId, TWords vecWords, uint16_t uTransaction = 0)
    {
        // Length in bytes, channel, order and transaction go in front: two words make 8 + 4 = 12
        // bytes. Channel 0 is 0x801, and -1 gives 0x800 for orders to no channel.
        vecWords.insert(vecWords.begin(), {static_cast<uint16_t>(8 + 2 * vecWords.size()),
                                           static_cast<uint16_t>(0x801 + nChannel), eId, uTransaction});
        Put(stMESSAGES_IN, vecWords);
    }
    void SendToBoth(EOrder eId, const TWords& rvecWords)
    {
        Send(0, eId, rvecWords);
        Send(1, eId, rvecWords);
    }
    void Talk()
    {
        SendToBoth(eVOICE_MODE2, {});
        SendToBoth(eCHANNEL_STATE, {1, 0x1F, 1, 0x1F});
    }
    void Do(const std::string& rstrCommand) { EXPECT_EQ(m_board.Do(rstrCommand), "") << rstrCommand; }

    // The events of that time.
    TEvents Run(uint32_t uMs)
    {
        // The time has to be a multiple of uSTEP_MS, since the unsigned count ends the loop only
        // at exactly 0.
        for (; uMs != 0; uMs -= uSTEP_MS)
        {
            m_board.Step();
            for (TWords vec; !(vec = Get(stMESSAGES_OUT)).empty();)
            {
                // Length and channel are left out, so the reports of both channels look alike.
                m_vecReports.emplace_back(vec.begin() + 2, vec.end());
            }
            for (TWords vec; !(vec = Get(stPACKETS_OUT)).empty();)
            {
                // Channel 1 becomes 2 and 2 becomes 1. m_fnOnTheWay thus sees the number of the
                // receiver, and loses a packet by emptying it.
                vec[1] ^= 3;
                m_fnOnTheWay(vec);
                Put(stPACKETS_IN, vec);
            }
        }
        return m_events.Take();
    }

    // The order matters: the copy is made before the board and outlives it, and m_events goes
    // before the board it refers to.
    CBoardCopy m_copy;
    CPlayedBoard m_board;
    CPlayedEvents m_events{m_board};
    std::unique_ptr<IDspRegisters> m_upRegisters;
    std::vector<TWords> m_vecReports; // Id, transaction, words.
    std::function<void(TWords&)> m_fnOnTheWay = [](TWords&) {};
};

TWords Tone(TWords vecHz, const TWords& rvecCadence)
{
    // Four frequencies, filled up with 0, four levels, a 1 and the cadence: {350, 440} and
    // {0x1300} become 350, 440, 0, 0, 3000 four times, 1, 0x1300.
    vecHz.resize(4);
    vecHz.insert(vecHz.end(), {3000, 3000, 3000, 3000, 1});
    vecHz.insert(vecHz.end(), rvecCadence.begin(), rvecCadence.end());
    return vecHz;
}

} // namespace

TEST_F(CPlayedBoardTest, AToneIsToldOnceWhateverItsCadence)
{
    // Frequencies are told in tens: 425 Hz as 430, 1004 Hz as 1000. Those that sound together
    // share one event, those that follow each other get their own.
    const std::pair<TWords, TEvents> aCases[] = {
        {Tone({350, 440}, {0x1300}), {"350+440"}},
        {Tone({440, 480}, {0x13C9, 0x10CB, 0x3000}), {"440+480"}},
        {Tone({480, 620}, {0x1364, 0x1064, 0x3000}), {"480+620"}},
        {Tone({350, 440}, {0x1314, 0x1014, 0x3002, 0x1300}), {"350+440"}},
        {Tone({400, 450}, {0x1350, 0x1028, 0x1350, 0x10C9, 0x3000}), {"400+450"}},
        {Tone({425}, {0x1132, 0x1032, 0x3000}), {"430"}},
        {Tone({1004}, {0x1100}), {"1000"}},
        {Tone({950, 1400, 1800}, {0x1142, 0x1242, 0x1442, 0x10C8, 0x3000}), {"950", "1400", "1800"}},
        {Tone({600, 440}, {0x11C8, 0x1014, 0x12C8, 0x1014, 0x1100}), {"600", "440", "600"}},
    };
    // A copy, because the port's name is put before the texts and the cases are const.
    for (auto [vecTone, vecHeard] : aCases)
    {
        for (std::string& rstr : vecHeard)
        {
            rstr = "Port1 hears " + rstr;
        }
        Send(0, eTONE_ON, vecTone);
        EXPECT_EQ(Run(13'000), vecHeard);
        Send(0, eTONE_OFF, {});
        // The silence has to be told here, or it would turn up among the events of the next case.
        EXPECT_EQ(Run(6000), TEvents{"Port1 hears silence"}) << vecHeard[0];
    }
}

TEST_F(CPlayedBoardTest, TheEndOfAToneIsReportedToWhoAsked)
{
    Send(0, eTONE_ON, Tone({440}, {0x1114, 0x1014, 0x3001, 0x5000}), 2);
    // The report has to come after 390 ms and by 410 ms. Its second word is the transaction 2 from
    // the order.
    Run(390);
    EXPECT_TRUE(m_vecReports.empty());
    Run(20);
    EXPECT_EQ(m_vecReports, (std::vector<TWords>{{eGEN_DONE, 2, 1, 16}}));
}

TEST_F(CPlayedBoardTest, AllDigitsAreFoundOverADialTone)
{
    Send(0, eTONE_ON, Tone({350, 440}, {0x1300}));
    Do("Port1 dial 0123456789ABCD*#");
    Run(3000);
    // 16 digits with two reports each: the fourth word is 1 when a digit begins and 0 when it
    // ends. The codes follow the order dialled, so 'A' is 10 and '*' is 14, unlike in strDIGITS,
    // where '*' is 10.
    ASSERT_EQ(m_vecReports.size(), 32u);
    for (uint16_t u = 0; u < 32; ++u)
    {
        EXPECT_EQ(TWords(m_vecReports[u].begin(), m_vecReports[u].begin() + 4),
                  (TWords{eDTMF_DIGIT, 0, static_cast<uint16_t>(u / 2), u % 2 == 0}));
    }
    Send(0, eTONE_OFF, {});
    EXPECT_EQ(Run(200), TEvents{"Port1 hears silence"}) << "after a key it is no pause";
}

TEST_F(CPlayedBoardTest, VoiceAndDigitsCrossInEitherForm)
{
    Talk();
    Do("Port1 tone 1000");
    EXPECT_EQ(Run(200), TEvents{"Port2 hears 1000"});
    // The tone goes on, but an unchanged sound brings no further event.
    EXPECT_EQ(Run(20'000), TEvents{});
    Do("Port1 tone 0");
    EXPECT_EQ(Run(300), TEvents{"Port2 hears silence"});

    const TEvents vecDigits{"Port2 hears digit 5", "Port2 hears digit 5", "Port2 hears digit #", "Port2 hears silence"};
    // With 0 and with 6 the digits reach Port2, the repeated 5 as two events. With 4 nothing gets
    // there, so not even a silence is told.
    for (const auto& [uActions, rvecHeard] : {std::pair{0, vecDigits}, {6, vecDigits}, {4, {}}})
    {
        Send(0, eDIGIT_ACTIONS_CONFIG, {static_cast<uint16_t>(uActions)});
        Do("Port1 dial 55#");
        EXPECT_EQ(Run(3000), rvecHeard) << uActions;
    }
}

TEST_F(CPlayedBoardTest, ARecordingCanBePlayedAndNoiseIsSound)
{
    // The fixed seed gives the same noise in each run.
    std::mt19937 random(1);
    CWaveWriter noise;
    ASSERT_TRUE(noise.Open(GetRoot() + "/noise.wav"));
    for (int n = 0; n < 100; ++n)
    {
        TFrame frame;
        // From -4000 to 3999. The cast comes before the subtraction, which in unsigned numbers
        // would wrap below 0.
        std::ranges::generate(frame, [&] { return static_cast<int16_t>(random() % 8000) - 4000; });
        noise.Write(frame);
    }
    // Only now does the header get its size; before that a reader would find 0 bytes of sound.
    noise.Close();

    Talk();
    Do("Port2 record heard.wav");
    Do("Port1 play noise.wav");
    EXPECT_EQ(Run(3000), (TEvents{"Port2 hears sound", "Port2 hears silence"}));
    Do("Port2 record off");
    Do("Port2 play heard.wav");
    EXPECT_EQ(Run(3000), (TEvents{"Port1 hears sound", "Port1 hears silence"}));
    // A device's file is no recording. Whatever the reason given, the answer must not be empty.
    EXPECT_NE(m_board.Do("Port1 play dev/dsp/dsp0"), "");
}

TEST_F(CPlayedBoardTest, SecureVoiceIsPlayedOnlyWhenItIsAuthentic)
{
    SendToBoth(eSECURITY_CTRL, {0, 0, 7, 5, 0, 5});
    // Both channels get the same key for both directions, so that each can check what the other
    // has protected.
    for (const uint16_t uDirection : {1, 2})
    {
        SendToBoth(eSECURITY_KEY_CTRL, {0, uDirection, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15});
    }
    Talk();
    Do("Port1 tone 1000");
    // 4 bytes of record head, 12 of RTP header, 160 of sound and 10 that the protection adds: 186.
    m_fnOnTheWay = [](TWords& rvec) { EXPECT_EQ(rvec[0], 4 + 12 + 160 + 10); };
    EXPECT_EQ(Run(4000), TEvents{"Port2 hears 1000"});
    // The sound takes the words 8 to 87, so this flips one bit of it. The packets must then be
    // refused, and Port2 falls silent.
    m_fnOnTheWay = [](TWords& rvec) { rvec[20] ^= 1; };
    EXPECT_EQ(Run(500), TEvents{"Port2 hears silence"});
}

TEST_F(CPlayedBoardTest, ARolloverCounterOutlastsAPauseOfTheProtection)
{
    // Direction 2 gets its key anew with each call, direction 1 only once, below. After the pause
    // the latter has to go on with what it kept.
    const auto protect = [&](uint16_t uControl) {
        SendToBoth(eSECURITY_CTRL, {0, 0, uControl, 5, 0, 5});
        SendToBoth(eSECURITY_KEY_CTRL, {0, 2, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15});
    };
    protect(7);
    SendToBoth(eSECURITY_KEY_CTRL, {0, 1, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15});
    Talk();
    // The sequence numbers start at 65500 and pass 65535 after 36 packets, well within the 4 s
    // that follow.
    SendToBoth(eENCAP_CONFIG, {0x80, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 65500});
    Do("Port1 tone 1000");
    EXPECT_EQ(Run(4000), TEvents{"Port2 hears 1000"});

    SendToBoth(eSECURITY_CTRL, {0, 0, 0, 0, 0, 0});
    protect(3);
    // Another frequency, because the 1000 Hz already told would bring no new event.
    Do("Port1 tone 1400");
    EXPECT_EQ(Run(4000), TEvents{"Port2 hears 1400"});
}

TEST_F(CPlayedBoardTest, APhoneRingsAndShowsItsCaller)
{
    // SetUp has lifted the phone, and it is to ring on its hook.
    Do("Port2 hangup");
    const int nFd = OpenDevice("/dev/fxx/signaling", O_RDWR);
    const auto takeReports = [&] {
        std::vector<std::array<uint32_t, 2>> vec;
        // MSG_DONTWAIT ends the loop as soon as no report is waiting.
        for (std::array<uint32_t, 2> au; recv(nFd, au.data(), sizeof au, MSG_DONTWAIT) > 0;)
        {
            vec.push_back(au);
        }
        return vec;
    };
    // Lines count from 0 here, so 1 is Port2.
    const uint32_t auRing[] = {1, CPlayedLine::eRING_ON};
    ASSERT_EQ(WriteDevice(nFd, auRing, sizeof auRing), 8);
    // A message of type 0x80 with 9 bytes: parameter 2, the number, with the 2 bytes "42", and
    // parameter 7, the name, with 3 bytes. The line feed in the name is shown as '?'. Transaction
    // 3 comes back in the report.
    Send(1, eCALLER_ID_CTRL, {1, 0, 0, 0x80, 9, 0x0202, '4' << 8 | '2', 0x0703, 'A' << 8 | '\n', 'n' << 8}, 3);

    EXPECT_EQ(Run(6500), (TEvents{"Port2 rings", "Port2 shows 42 A?n"}));
    EXPECT_EQ(m_vecReports, (std::vector<TWords>{{eCALLER_ID_RESPONSE, 3, 9}}));
    Do("Port2 lift");
    EXPECT_EQ(Run(10), TEvents{"Port2 stops ringing"});
    // Pairs of line and event. The first is of Port1, lifted since SetUp; the last follows from
    // lifting Port2 just now.
    EXPECT_EQ(takeReports(), (std::vector<std::array<uint32_t, 2>>{{0, 2}, {1, 4}, {1, 5}, {1, 4}, {1, 2}}));

    // Without current the line learns nothing of the handset.
    const uint32_t auPowerCut[] = {1, CPlayedLine::ePOWER, 1000};
    ASSERT_EQ(WriteDevice(nFd, auPowerCut, sizeof auPowerCut), 12);
    Run(100);
    Do("Port2 hangup");
    Run(800);
    // The cut lasts 1000 ms, of which 900 are over, so the hang-up is still unknown. The next 200
    // ms pass its end and bring it out.
    EXPECT_TRUE(takeReports().empty());
    Run(200);
    EXPECT_EQ(takeReports(), (std::vector<std::array<uint32_t, 2>>{{1, 7}, {1, 1}}));
    close(nFd);
}

TEST_F(CPlayedBoardTest, AFaxArrivesThoughEveryTenthDatagramIsLost)
{
    TIFF* pTiff = TIFFOpen((GetRoot() + "/page.tif").c_str(), "w");
    for (const auto& [uTag, nValue] : {std::pair{TIFFTAG_IMAGEWIDTH, 1728},
                                       {TIFFTAG_BITSPERSAMPLE, 1},
                                       {TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISWHITE}})
    {
        TIFFSetField(pTiff, uTag, nValue);
    }
    TIFFSetField(pTiff, TIFFTAG_XRESOLUTION, 204.0);
    TIFFSetField(pTiff, TIFFTAG_YRESOLUTION, 98.0);
    // 1728 pixels of one bit make 216 bytes a row.
    std::vector<uint8_t> vecRow(216, 0x0F);
    for (uint32_t uRow = 0; uRow < 50; ++uRow)
    {
        TIFFWriteScanline(pTiff, vecRow.data(), uRow);
    }
    TIFFClose(pTiff);

    // As a gateway does: each datagram repeats the packet before its own.
    std::vector<uint8_t> avecFormer[2];
    unsigned uCount = 0;
    m_fnOnTheWay = [&](TWords& rvec) {
        // The length without the 4 bytes of the record's head.
        std::vector<uint8_t> vecBytes(rvec[0] - 4);
        std::ranges::generate(vecBytes, [&, u = 0]() mutable { return SMessage{0, 0, rvec}.GetByte(2, u++); });
        // A long fax reaches numbers that begin like RTP, and the next one in the call may begin with them.
        const unsigned uNumber = ((rvec[1] & 1) != 0 ? 0x7FF0 : 0x9000) + (vecBytes[0] << 8 | vecBytes[1]);
        vecBytes[0] = static_cast<uint8_t>(uNumber >> 8);
        vecBytes[1] = static_cast<uint8_t>(uNumber);
        // Kept for each direction and without its number, before the loss below is decided, so
        // that the next datagram can still bring a lost packet.
        const std::vector<uint8_t> vecFormer =
            std::exchange(avecFormer[rvec[1] & 1], {vecBytes.begin() + 2, vecBytes.end()});
        // A 0 and the count of repeated packets: 0 in the first datagram of a direction, 1 from
        // then on.
        vecBytes.insert(vecBytes.end(), {0, !vecFormer.empty()});
        vecBytes.insert(vecBytes.end(), vecFormer.begin(), vecFormer.end());
        // An odd last byte takes a whole word, while the length counts true bytes: 7 bytes give 6
        // words and the length 11.
        rvec.resize(2 + (vecBytes.size() + 1) / 2);
        rvec[0] = 4 + vecBytes.size();
        PackBytes(vecBytes, std::span(rvec).subspan(2));
        // Both directions share the count. An emptied record is not put into the ring.
        rvec.resize(++uCount % 10 == 0 ? 0 : rvec.size());
    };
    SendToBoth(eMULTI_TONE_DETECT_CONFIG, {1, 0, 0x83, 0, 0x83});
    Do("Port1 fax send page.tif");
    Do("Port2 fax receive got.tif");
    Run(100);
    ASSERT_EQ(m_vecReports.size(), 2u);
    // The reports carry no channel here, so their order tells the caller's tone from the answer.
    EXPECT_EQ(m_vecReports[0][2], SSignalTone::eCALLING);
    EXPECT_EQ(m_vecReports[1][2], SSignalTone::eANSWER);

    SendToBoth(eFAX_RELAY_MODE2, {});
    // The last voice packet comes after the change, and reads as "training begins".
    Put(stPACKETS_IN, {4 + 12, 2, 0x8000, 0x010A, 0, 0, 0, 0});
    TEvents vecEvents = Run(60'000);
    // Either side may finish first.
    std::ranges::sort(vecEvents);
    EXPECT_EQ(vecEvents, (TEvents{"Port1 fax ok 1", "Port2 fax ok 1"}));
    EXPECT_EQ(m_vecReports.back()[0], eFAX_CLEARDOWN);

    pTiff = TIFFOpen((GetRoot() + "/got.tif").c_str(), "r");
    ASSERT_NE(pTiff, nullptr);
    std::vector<uint8_t> vecGot(216);
    for (uint32_t uRow = 0; uRow < 50; ++uRow)
    {
        ASSERT_EQ(TIFFReadScanline(pTiff, vecGot.data(), uRow), 1);
        ASSERT_EQ(vecGot, vecRow);
    }
    TIFFClose(pTiff);
}

TEST_F(CPlayedBoardTest, ARelayWithoutAFaxIsOverAfterAWhile)
{
    SendToBoth(eFAX_RELAY_MODE2, {});
    Run(60'000);
    EXPECT_TRUE(m_vecReports.empty());
    // Between 60 and 66 s both channels must give up, with one report each.
    Run(6000);
    EXPECT_EQ(m_vecReports, (std::vector<TWords>(2, {eFAX_CLEARDOWN, 0, 0})));
}

TEST_F(CPlayedBoardTest, SurvivesAHostThatWritesAnything)
{
    constexpr uint16_t auIDS[] = {5,    10,   45,   47,   56,   71,   76,   90,   2050,  2054,
                                  2057, 2058, 2059, 2060, 2062, 2067, 2072, 2085, 0x6000};
    std::mt19937 random(1);
    const auto makeWords = [&] {
        TWords vec(random() % 60);
        // The random shift makes small words common too, which would be rare among plain 16-bit
        // ones.
        std::ranges::generate(vec, [&] { return static_cast<uint16_t>(random() >> random() % 32); });
        return vec;
    };
    testing::internal::CaptureStderr();
    for (int n = 0; n < 5000; ++n)
    {
        Send(random() % 2, static_cast<EOrder>(auIDS[random() % std::size(auIDS)]), makeWords());
        TWords vecPacket = makeWords();
        const uint16_t uHead = n % 2 == 0 ? 0 : 0x8000; // Of a fax or of RTP.
        vecPacket.insert(vecPacket.begin(), {static_cast<uint16_t>(6 + 2 * vecPacket.size()), 0x7801, uHead});
        Put(stPACKETS_IN, vecPacket);
        // Every seventh round adds words without a head, so their first one is taken for a length
        // and the records lose their bounds. As 7 is odd, this strikes both rings in turn.
        Put(n % 2 == 0 ? stMESSAGES_IN : stPACKETS_IN, n % 7 == 0 ? makeWords() : TWords{});
        Run(uSTEP_MS);
    }
    testing::internal::GetCapturedStderr();
    // After all that the DSP must still answer an orderly request, exactly once and with its
    // transaction and words.
    Send(-1, eSTATUS_REQUEST, {1, 2, 3, 4}, 7);
    Run(500);
    EXPECT_EQ(std::ranges::count(m_vecReports, TWords{eSTATUS_RESPONSE, 7, 1, 2, 3, 4}), 1);
}

} // namespace JxTech
