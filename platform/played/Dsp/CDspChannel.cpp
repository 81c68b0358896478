/*
 * Carries sound, digits, tones, line data and fax between a time slot and the network, as the
 * host's messages direct. Obey turns a message into settings or a job, and Receive takes in a
 * network packet. In a step, Listen fetches the sound of both sides and runs the detectors, then
 * Speak adds what the generators make and hands the result to the slot and the voice. Fax bypasses
 * the sound and passes as packets between network and slot. Jobs keep the host's transaction, so
 * that a later report can be matched to its order.
 */
#include "platform/played/Dsp/CDspChannel.h"

#include <algorithm>
#include <spandsp.h>
#include <utility>

namespace JxTech::PlayedDsp
{

namespace
{

constexpr std::string_view strDIGIT_CODES = "0123456789ABCD*#"; // As the host numbers them.
constexpr size_t uMOST_LINE_BYTES = 108;                        // In one message.

// A length of X.691 and as many bytes, taken off the front; empty when they are not there.
std::span<const uint8_t> TakeOpenType(std::span<const uint8_t>& rRest)
{
    // A set top bit announces a length of two bytes with 14 bits: 0x81 0x05 means 261. Otherwise
    // the first byte is the length itself, and 0 is a valid one.
    const size_t uHead = !rRest.empty() && rRest[0] & 0x80 ? 2 : 1;
    const size_t uSize = rRest.size() < uHead ? 0 : uHead == 1 ? rRest[0] : (rRest[0] & 0x3F) << 8 | rRest[1];
    if (rRest.size() < uHead + uSize)
    {
        return rRest = {};
    }
    const std::span<const uint8_t> bytes = rRest.subspan(uHead, uSize);
    rRest = rRest.subspan(uHead + uSize);
    return bytes;
}

} // namespace

// What the host asks

void CDspChannel::Obey(const SMessage& rst)
{
    constexpr uint16_t uMUTED = 0x100;
    switch (rst.m_uId)
    {
    case eIDLE_MODE:
        return SetMode(eIDLE);
    case eVOICE_MODE2:
        return SetMode(eVOICE);
    case eFAX_RELAY_MODE2:
        return SetMode(eFAX_RELAY);
    case eTDM_CONFIG:
        m_uSlot = rst.Has(0) ? rst[1] : rst.Has(1) ? rst[2] : m_uSlot;
        m_bMuLawSlot = rst.Has(2) ? rst[3] == 1 : m_bMuLawSlot;
        break;
    case eCHANNEL_STATE:
        m_bOpenToNetwork = rst[0] != 0 ? (rst[1] & uMUTED) == 0 : m_bOpenToNetwork;
        m_bOpenToLine = rst[2] != 0 ? (rst[3] & uMUTED) == 0 : m_bOpenToLine;
        break;
    case eTONE_ON:
        m_uToneTransaction = rst.m_uTransaction;
        return m_tone.Start(rst);
    case eTONE_OFF:
        return m_tone.Stop();
    case eDIGITSIG_RQST:
        return Dial(rst);
    case eCALLER_ID_CTRL:
        return ControlLineData(rst);
    case eMFDET_CONFIG:
        m_bDetectDigits = rst.Has(0) ? rst[1] == 0 : m_bDetectDigits;
        break;
    case eDIGIT_ACTIONS_CONFIG:
        m_uDigitActions = rst[0];
        break;
    case eMULTI_TONE_DETECT_CONFIG:
        // The first long is a mask, the second the new bits: 0110 watched, mask 0011 and bits 0001
        // give 0101, so tones outside the mask keep their state.
        m_uWatchedTones = (m_uWatchedTones & ~rst.GetLong(1)) | (rst.GetLong(1) & rst.GetLong(3));
        break;
    case eENABLE_TONE_DET:
        m_uWatchedTones |= 1u << rst[0] % 32;
        break;
    case eDISABLE_TONE_DET:
        m_uWatchedTones &= ~(1u << rst[0] % 32);
        break;
    case eBIDIR_SIL_DET:
        m_silenceWatch = rst[2] != 0 ? std::optional(SJob{rst.m_uTransaction, rst[2]}) : std::nullopt;
        m_uSilentMs = 0;
        break;
    case eSTATS_REQ:
        return ReportStatistics(rst);
    case ePCMPKT_TRACE:
        m_uTracedDirections = rst[0];
        break;
    default:
        return m_voice.Obey(rst);
    }
}

// A tone goes on: when the far end hangs up, the host stops the voice and starts the busy tone in either order.
void CDspChannel::SetMode(EMode eMode)
{
    // An order for the mode already in force must change nothing, or a running fax would lose its
    // waiting packets and its count of sent ones.
    if (std::exchange(m_eMode, eMode) != eMode)
    {
        m_voice.Stop();
        m_uFaxPauseMs = 0;
        m_uNextFaxSent = 0;
        m_uLastFaxReceived.reset();
        m_vecFaxReceived.clear();
    }
}

void CDspChannel::Dial(const SMessage& rst)
{
    constexpr uint16_t uSTOP = 0xFFFF;
    constexpr size_t uDIGITS_AT = 16;
    m_dialler.Stop();
    if (rst[0] == uSTOP)
    {
        return;
    }
    // Another kind of digits takes its time, in silence.
    std::string strDigits(std::clamp<size_t>(rst[15], 1, 2 * rst.m_words.size() + 1), ' ');
    // The count is the host's and may exceed the message, so the string is limited by its words:
    // 60000 digits claimed in 20 words give 41 places. A count of 0 leaves a single blank.
    for (size_t u = 0; u < std::min<size_t>(rst[15], strDigits.size()) && rst[1] == 0; ++u)
    {
        strDigits[u] = strDIGIT_CODES[rst.GetByte(uDIGITS_AT, u) % strDIGIT_CODES.size()];
    }
    m_uDialTransaction = rst.m_uTransaction;
    m_dialler.Dial(strDigits, rst[5], rst[6], static_cast<int16_t>(rst[3]), static_cast<int16_t>(rst[4]));
}

void CDspChannel::ControlLineData(const SMessage& rst)
{
    m_dataJob.reset();
    m_dataToSend.reset();
    // An odd order sends, another that is not 0 listens for rst[3] ms, and 0 just cancels what was
    // going on. A listening time of 0 has no limit, as ExchangeLineData counts down only from a
    // positive one.
    if (rst[0] % 2 == 1)
    {
        std::vector<uint8_t> vecBytes(std::min<size_t>(rst[4], uMOST_LINE_BYTES));
        for (size_t u = 0; u < vecBytes.size(); ++u)
        {
            vecBytes[u] = rst.GetByte(5, u);
        }
        // The modem's preamble, then ten bits a byte at 1200 a second.
        m_dataJob = {rst.m_uTransaction, static_cast<uint32_t>((480 + 10 * vecBytes.size()) * 1000 / 1200)};
        m_dataToSend = {static_cast<uint8_t>(rst[3]), std::move(vecBytes)};
    }
    else if (rst[0] != 0)
    {
        m_dataJob = {rst.m_uTransaction, rst[3]};
    }
}

void CDspChannel::ReportStatistics(const SMessage& rst)
{
    struct SField
    {
        size_t m_uAt;
        uint32_t m_uValue;
        bool m_bLong = true;
    };
    const auto report = [&](unsigned uBit, EReport eId, size_t uWords, std::initializer_list<SField> fields) {
        std::array<uint16_t, 52> auWords{};
        for (const SField& rstField : fields)
        {
            // The high half must be written first: in a field of one word both indexes are equal,
            // and the low half then replaces it.
            auWords[rstField.m_uAt] = static_cast<uint16_t>(rstField.m_uValue >> 16);
            auWords[rstField.m_uAt + rstField.m_bLong] = static_cast<uint16_t>(rstField.m_uValue);
        }
        if (rst.GetLong(0) >> uBit & 1)
        {
            m_rHost.SendMessage(m_uChannel, eId, rst.m_uTransaction, {auWords.data(), uWords});
        }
    };

    CDspVoice::SCounters& r = m_voice.GetCounters();
    report(0, eERROR_STAT, 25, {{0, r.m_uUnreadable}, {14, r.m_uNotAuthentic}});
    report(1, eRXTX_STAT, 52, {{0, r.m_uReceived}, {2, r.m_uSent}, {14, r.m_uSentOctets}, {16, r.m_uReceivedOctets}});
    report(2, eVP_STAT, 16, {{0, m_voice.GetDelayMs(), false}, {5, r.m_uLate}, {7, r.m_uReceived}});
    report(5, eFAX_RELAY_STAT, 22, {{0, m_uNextFaxSent, false}, {1, m_uFaxCount, false}});
    report(12, eVQM_STAT, 23, {{16, r.m_uLate}, {18, r.m_uReceived}});
    report(14, eSECURITY_STATS, 24, {{0, 1, false}});
    // Clearing comes after the reports, which thus still carry the old figures. It reaches the
    // voice's own counters through the reference. m_uNextFaxSent stays, because it also numbers
    // the datagrams.
    if (rst[2] == 1)
    {
        r = {};
        m_uFaxCount = 0;
    }
}

void CDspChannel::Receive(std::span<uint8_t> packet)
{
    if (m_eMode == eFAX_RELAY)
    {
        ReceiveFax(packet);
    }
    else if (m_eMode == eVOICE && m_voice.Receive(packet))
    {
        // m_voice.Receive is true just for the first packet of a flash, so its repeats give the
        // host no second report.
        Report(eRECEIVE_P2P_PACKET, 0, {0, 0, 0, 0, 0, 4, 0, 0, 0, 0, 0x1080, 0x0FA0});
    }
}

// A step

STimeSlot* CDspChannel::GetSlot(TTimeSlots& raSlots) const
{
    return m_uSlot >= 1 && m_uSlot <= raSlots.size() ? &raSlots[m_uSlot - 1] : nullptr;
}

void CDspChannel::Report(EReport eId, uint16_t uTransaction, std::initializer_list<uint16_t> words)
{
    m_rHost.SendMessage(m_uChannel, eId, uTransaction, words);
}

void CDspChannel::Listen(TTimeSlots& raSlots, TFrame& rFromLine, TFrame& rFromNetwork)
{
    m_uNowMs += uSTEP_MS;
    STimeSlot* const pSlot = GetSlot(raSlots);
    rFromLine = pSlot != nullptr ? pSlot->m_fromLine : TFrame{};
    rFromNetwork = m_voice.Play();
    // Play has already run, so the playout and the digits it holds move on while the line is
    // closed; otherwise old sound would come out on opening.
    if (!m_bOpenToLine)
    {
        rFromNetwork = {};
    }

    // Trace and silence watch come before DetectDigits, which may blank the frame.
    TracePcm(0, rFromLine);
    if (m_silenceWatch)
    {
        DetectSilence(IsSilent(rFromLine) && IsSilent(rFromNetwork));
    }
    DetectDigits(rFromLine);
    if (pSlot != nullptr)
    {
        DetectTone(pSlot->m_tone);
        ExchangeLineData(*pSlot);
        RelayFax(*pSlot);
    }
}

void CDspChannel::Speak(TTimeSlots& raSlots, TFrame toLine, TFrame toNetwork)
{
    constexpr uint16_t uA_TONE = 16;
    // Dialled digits replace the mixed sound instead of joining it. The dialler is asked again
    // after AddTo, so the report goes out once, in the step that takes the last of the digits.
    if (m_dialler.IsBusy())
    {
        toLine = {};
        m_dialler.AddTo(toLine);
        if (!m_dialler.IsBusy())
        {
            Report(eGEN_DONE, m_uDialTransaction, {1, 0});
        }
    }
    if (m_tone.AddTo(toLine, toNetwork) && m_uToneTransaction != 0)
    {
        Report(eGEN_DONE, m_uToneTransaction, {1, uA_TONE});
    }

    TracePcm(1, toLine);
    if (STimeSlot* const pSlot = GetSlot(raSlots))
    {
        AddSound(pSlot->m_toLine, toLine);
    }
    if (m_eMode == eVOICE)
    {
        m_voice.Send(m_bOpenToNetwork ? &toNetwork : nullptr);
    }
}

// A digit that has begun is followed to its end, whatever the host orders meanwhile.
void CDspChannel::DetectDigits(TFrame& rFromLine)
{
    if (!m_bDetectDigits && m_detector.GetDigit() == 0)
    {
        return;
    }
    const CDigitDetector::SEdges stEdges = m_detector.Listen(rFromLine);
    const auto toCode = [](char cDigit) { return static_cast<uint16_t>(strDIGIT_CODES.find(cDigit)); };
    // The end is handled before the beginning: when one digit follows another in the same frame,
    // m_uDigitBeganMs and m_bDigitTold still belong to the first.
    if (stEdges.m_cEnded != 0)
    {
        m_voice.EndEvent();
        if (m_bDigitTold)
        {
            // The cast keeps the duration right when the clock wraps: begun at 65530 and ended at
            // 44 gives 50 ms.
            Report(eDTMF_DIGIT, 0, {toCode(stEdges.m_cEnded), 0, static_cast<uint16_t>(m_uNowMs - m_uDigitBeganMs), 0});
        }
    }
    if (stEdges.m_cBegun != 0)
    {
        m_uDigitBeganMs = m_uNowMs;
        // Kept until the end, so that the host is told of the end exactly if it was told of the
        // beginning, even when the actions change in between.
        m_bDigitTold = m_uDigitActions & eTELL_HOST;
        if (m_bDigitTold)
        {
            Report(eDTMF_DIGIT, 0, {toCode(stEdges.m_cBegun), 1, 0, 0});
        }
        if (m_uDigitActions & eSEND_EVENTS && m_eMode == eVOICE && m_bOpenToNetwork)
        {
            m_voice.BeginEvent(stEdges.m_cBegun);
        }
    }
    // From the first suspicion on: what has left before is too short to be a digit to anybody.
    if (m_uDigitActions & eKEEP_OUT_OF_VOICE && m_detector.MayBeDigit())
    {
        rFromLine = {};
        m_voice.Unsay();
    }
}

void CDspChannel::DetectTone(const std::optional<SSignalTone>& rTone)
{
    const auto isWatched = [this](const std::optional<SSignalTone>& r) {
        return r && m_uWatchedTones >> r->m_eNumber & 1;
    };
    const auto report = [this](const SSignalTone& r, bool bBegins) {
        constexpr uint16_t uWIDTH_HZ = 20;
        Report(eTONE_DETECT, 0,
               {r.m_eNumber, bBegins, m_uNowMs, static_cast<uint16_t>(r.m_nDbm), r.m_auHz[0], r.m_auHz[1], uWIDTH_HZ,
                r.m_auHz[1] != 0 ? uWIDTH_HZ : uint16_t{0}});
    };

    if (m_toldTone != rTone && isWatched(m_toldTone))
    {
        report(*m_toldTone, false);
    }
    if (m_toldTone != rTone && isWatched(rTone))
    {
        report(*rTone, true);
    }
    // An unwatched tone is stored as none. If the host starts watching it while it sounds, the
    // next step therefore reports its beginning; if the host stops watching, no end is reported.
    m_toldTone = isWatched(rTone) ? rTone : std::nullopt;
}

void CDspChannel::DetectSilence(bool bSilent)
{
    m_uSilentMs = bSilent ? m_uSilentMs + uSTEP_MS : 0;
    if (m_uSilentMs >= m_silenceWatch->m_uLeftMs)
    {
        Report(eSILENCE_DETECTED, m_silenceWatch->m_uTransaction, {});
        m_silenceWatch.reset();
    }
}

void CDspChannel::ExchangeLineData(STimeSlot& rSlot)
{
    constexpr uint16_t uNOTHING_HEARD = 2;
    constexpr uint16_t uSENT = 9;
    if (!m_dataJob)
    {
        return;
    }
    if (!m_dataToSend && rSlot.m_dataFromLine)
    {
        ReportLineData(*std::exchange(rSlot.m_dataFromLine, std::nullopt));
        m_dataJob.reset();
    }
    else if (m_dataJob->m_uLeftMs > uSTEP_MS)
    {
        m_dataJob->m_uLeftMs -= uSTEP_MS;
    }
    else if (m_dataJob->m_uLeftMs != 0)
    {
        // The report must precede the exchange, which empties m_dataToSend and would make a
        // sending job look like one that heard nothing. With steps of 10 ms, a job of 25 ms goes
        // to 15 and 5 and ends here in the third step.
        Report(eCALLER_ID_RESPONSE, m_dataJob->m_uTransaction, {m_dataToSend ? uSENT : uNOTHING_HEARD});
        rSlot.m_dataToLine = std::exchange(m_dataToSend, std::nullopt);
        m_dataJob.reset();
    }
}

void CDspChannel::ReportLineData(const SLineData& rstData)
{
    constexpr uint16_t uBEGINS = 1;
    constexpr uint16_t uLAST_PIECE = 0x8000;
    constexpr size_t uHEAD = 6;

    Report(eCALLER_ID_RESPONSE, m_dataJob->m_uTransaction, {uBEGINS});
    std::span<const uint8_t> rest = rstData.m_vecBytes;
    // At least one piece goes out, even for no bytes, so that the host gets its last-piece mark.
    // 250 bytes travel as 108, 108 and 34, and each piece repeats the type and the total size.
    do
    {
        const std::span<const uint8_t> piece = rest.first(std::min(rest.size(), uMOST_LINE_BYTES));
        rest = rest.subspan(piece.size());
        std::array<uint16_t, uHEAD + uMOST_LINE_BYTES / 2> auWords{0,
                                                                   rest.empty() ? uLAST_PIECE : uint16_t{0},
                                                                   0,
                                                                   0,
                                                                   rstData.m_uType,
                                                                   static_cast<uint16_t>(rstData.m_vecBytes.size())};
        const size_t uWords = uHEAD + PackBytes(piece, std::span(auWords).subspan(uHEAD));
        m_rHost.SendMessage(m_uChannel, eCALLER_ID_RESPONSE, m_dataJob->m_uTransaction, {auWords.data(), uWords});
    }
    while (!rest.empty());
}

// A datagram of UDPTL: its number, its own packet, and then the ones before it, the latest first.
void CDspChannel::ReceiveFax(std::span<const uint8_t> datagram)
{
    constexpr size_t uMOST_WAITING = 256;
    constexpr int uRTP_VERSION = 2;
    constexpr int nFAR_OFF = 0x4000;
    // RelayFax empties the waiting packets but runs only with a slot, so the limit stops them from
    // piling up on a channel without one.
    if (datagram.size() < 3 || m_vecFaxReceived.size() > uMOST_WAITING)
    {
        return;
    }
    const uint16_t uNumber = static_cast<uint16_t>(datagram[0] << 8 | datagram[1]);
    // The change of mode may have overtaken a voice packet. Its head reads as a number of a long fax, and the rest as
    // any signal of a fax machine. But it is far from the fax's numbers, and does not count up.
    const bool bFollows = uNumber == static_cast<uint16_t>(std::exchange(m_uLastDatagram, uNumber) + 1);
    // The signed difference sees across the wrap: after 65534 the number 3 is 5 ahead, thus near.
    const bool bNear = m_uLastFaxReceived && std::abs(static_cast<int16_t>(uNumber - *m_uLastFaxReceived)) < nFAR_OFF;
    // This can concern just the numbers 0x8000 to 0xBFFF, whose top bits look like RTP's version.
    // A fax that begins there is taken up from its second datagram, which follows the first.
    if (datagram[0] >> 6 == uRTP_VERSION && !bNear && !bFollows)
    {
        return;
    }

    std::span<const uint8_t> rest = datagram.subspan(2);
    std::vector<std::span<const uint8_t>> vecPackets{TakeOpenType(rest)};
    if (rest.size() >= 2 && (rest[0] & 0x80) == 0)
    {
        const size_t uRepeated = rest[1];
        // The bound is inclusive because the datagram's own packet is already in the list. A
        // broken length empties the rest and ends the loop early.
        for (rest = rest.subspan(2); vecPackets.size() <= uRepeated && !rest.empty();)
        {
            vecPackets.push_back(TakeOpenType(rest));
        }
    }

    // The oldest comes first, so that lost packets are put back in order: with 10 received,
    // datagram 12 carrying two earlier ones skips 10 and adds 11 and 12.
    for (size_t uBack = vecPackets.size(); uBack-- != 0;)
    {
        const uint16_t uOwn = static_cast<uint16_t>(uNumber - uBack);
        // Only a recent number is a repeat: a peer may begin anew.
        const bool bRepeat = m_uLastFaxReceived && static_cast<uint16_t>(*m_uLastFaxReceived - uOwn) < uMOST_WAITING;
        if (!vecPackets[uBack].empty() && !bRepeat)
        {
            m_uLastFaxReceived = uOwn;
            m_vecFaxReceived.push_back({uOwn, {vecPackets[uBack].begin(), vecPackets[uBack].end()}});
            ++m_uFaxCount;
        }
    }
}

void CDspChannel::RelayFax(STimeSlot& rSlot)
{
    constexpr uint32_t uPATIENCE_MS = 65'000; // A machine waits for another for 60 s.
    const auto isSignal = [](const SFaxPacket& rst) { return rst.m_vecIfp != std::vector<uint8_t>{0}; };
    if (m_eMode != eFAX_RELAY)
    {
        return;
    }
    // This is judged before the lists are handed on and the heads are put before the bytes. A
    // packet that is the single byte 0 counts as pause.
    const bool bPause =
        std::ranges::none_of(m_vecFaxReceived, isSignal) && std::ranges::none_of(rSlot.m_vecFaxFromLine, isSignal);
    m_uFaxPauseMs = bPause ? m_uFaxPauseMs + uSTEP_MS : 0;

    rSlot.m_bFaxRelay = true;
    rSlot.m_vecFaxToLine = std::exchange(m_vecFaxReceived, {});
    // Each packet becomes a datagram in place: its number in two bytes, its length, then its
    // bytes. Number 258 and 3 bytes start with 1, 2, 3.
    for (SFaxPacket& rstPacket : rSlot.m_vecFaxFromLine)
    {
        std::vector<uint8_t>& rvecBytes = rstPacket.m_vecIfp;
        if (rvecBytes.size() <= UINT8_MAX)
        {
            rvecBytes.insert(rvecBytes.begin(),
                             {static_cast<uint8_t>(m_uNextFaxSent >> 8), static_cast<uint8_t>(m_uNextFaxSent),
                              static_cast<uint8_t>(rvecBytes.size())});
            ++m_uNextFaxSent;
            m_rHost.SendPacket(m_uChannel, rvecBytes);
        }
    }
    // Where a voice was taken for a fax, there is no machine to say so.
    if (rSlot.m_bFaxOver || m_uFaxPauseMs >= uPATIENCE_MS)
    {
        // Starting over keeps a lasting pause from being reported in every step; the next report
        // for it takes another 65 s.
        m_uFaxPauseMs = 0;
        Report(eFAX_CLEARDOWN, 0, {0});
    }
}

// Two blocks of 5 ms.
void CDspChannel::TracePcm(uint16_t uDirection, const TFrame& rFrame)
{
    constexpr uint16_t uSTREAM = 0x0280;
    constexpr size_t uBLOCK_BYTES = uFRAME_SAMPLES / 2;
    constexpr size_t uBLOCK_WORDS = 2 + uBLOCK_BYTES / 2;
    if ((m_uTracedDirections >> uDirection & 1) == 0)
    {
        return;
    }
    std::array<uint8_t, uFRAME_SAMPLES> auCoded;
    std::ranges::transform(rFrame, auCoded.begin(), [this](int16_t nSample) {
        return m_bMuLawSlot ? linear_to_ulaw(nSample) : linear_to_alaw(nSample);
    });
    std::array<uint16_t, 2 * uBLOCK_WORDS> auWords;
    for (size_t uBlock = 0; uBlock < 2; ++uBlock)
    {
        const std::span<uint16_t> block = std::span(auWords).subspan(uBlock * uBLOCK_WORDS);
        block[0] = uSTREAM + uDirection;
        block[1] = m_auTraceNumbers[uDirection]++;
        PackBytes(std::span(auCoded).subspan(uBlock * uBLOCK_BYTES, uBLOCK_BYTES), block.subspan(2));
    }
    m_rHost.SendMessage(m_uChannel, ePCM_SAMPLES, 0, auWords);
}

} // namespace JxTech::PlayedDsp
