/*
 * Turns text commands into what a person does at a telephone, and lets that be heard in the time
 * slots. Do finds the command in a table, and its handler only sets up keys, tone, speech,
 * recording or fax; Speak then uses them up step by step, the fax machine coming first once the
 * keys are done, then keys, speech and tone. Listen records the line and hands it to the fax
 * machine or, without one, to the ear, whose news goes to the port.
 */
#include "platform/played/Lines/CHandset.h"

#include "platform/Root.h"

#include <algorithm>

namespace JxTech
{

namespace
{

// Files are named from the board's folder.
std::string GetFilePath(std::string_view file)
{
    return file.starts_with('/') ? std::string(file) : GetRoot() + '/' + std::string(file);
}

} // namespace

std::string CHandset::Do(std::string_view verb, std::string_view argument)
{
    struct SCommand
    {
        std::string_view m_verb;
        std::string (CHandset::*m_pfnDo)(std::string_view);
        bool m_bLifted; // It needs the handset lifted.
    };
    // Tone and record also work with the handset down: a tone set then is heard as soon as it is
    // lifted.
    static constexpr SCommand astCOMMANDS[] = {
        {"dial", &CHandset::Dial, true},      {"tone", &CHandset::SetTone, false}, {"play", &CHandset::Play, true},
        {"record", &CHandset::Record, false}, {"fax", &CHandset::Fax, true},
    };

    const SCommand* const pstCommand = std::ranges::find(astCOMMANDS, verb, &SCommand::m_verb);
    if (pstCommand == std::end(astCOMMANDS))
    {
        return m_rPort.GetName() + " cannot \"" + std::string(verb) + "\"; see help";
    }
    if (pstCommand->m_bLifted && !m_bLifted)
    {
        return m_rPort.GetName() + " is not lifted";
    }
    return (this->*pstCommand->m_pfnDo)(argument);
}

void CHandset::SetLifted(bool bLifted)
{
    m_bLifted = bLifted;
    m_ear.Reset();
    Hesitate();
    // The recording is not ended here; Listen goes on writing silence to it.
    if (!bLifted)
    {
        m_keys.Stop();
        m_tone.Set(0, 0);
        m_vecSpeech = {};
        EndFax();
    }
}

void CHandset::Hesitate()
{
    constexpr uint32_t uHESITATION_MS = 200;
    m_uHesitationMs = uHESITATION_MS;
}

std::string CHandset::Dial(std::string_view digits)
{
    constexpr uint32_t uKEY_MS = 80;
    // All keys are checked before the first is pressed, so one wrong character dials nothing.
    if (digits.empty() || digits.find_first_not_of(strDIGITS) != digits.npos)
    {
        return "the keys are 0 to 9, *, # and A to D";
    }
    m_keys.Dial(digits, uKEY_MS, uKEY_MS, GetPeak(-9), GetPeak(-7));
    return {};
}

std::string CHandset::SetTone(std::string_view hz)
{
    const std::optional<uint32_t> uHz = ToNumber(hz);
    if (!uHz || *uHz >= 4000)
    {
        return "tone takes a frequency below 4000 Hz, or 0";
    }
    // Speech goes before the tone in Speak and would cover it. The old position may stay, as no
    // position lies below a length of 0.
    m_vecSpeech = {};
    m_tone.Set(static_cast<float>(*uHz), GetPeak(-13));
    return {};
}

std::string CHandset::Play(std::string_view file)
{
    // The file is read into a vector of its own, so that a faulty one leaves the present tone or
    // speech as it is.
    std::vector<int16_t> vecSpeech;
    if (const char* const pszFault = ReadWaveFile(GetFilePath(file), vecSpeech))
    {
        return std::string(file) + ": " + pszFault;
    }
    m_tone.Set(0, 0);
    m_vecSpeech = std::move(vecSpeech);
    m_uSpoken = 0;
    return {};
}

std::string CHandset::Record(std::string_view file)
{
    // The old recording ends in any case, also when the new file cannot be opened. A file called
    // "off" needs a path, such as "./off".
    m_recording.Close();
    return file == "off" || m_recording.Open(GetFilePath(file)) ? "" : std::string(file) + ": it cannot be written";
}

std::string CHandset::Fax(std::string_view argument)
{
    const std::string_view role = TakeWord(argument);
    if ((role != "send" && role != "receive") || argument.empty())
    {
        return "it is \"fax send FILE\" or \"fax receive FILE\"";
    }
    // This must come before CheckFile, which empties a file that is to be received, perhaps the
    // very one that the running machine is writing.
    if (m_upFax != nullptr)
    {
        return "the fax machine is busy";
    }
    if (const char* const pszFault = CFaxMachine::CheckFile(GetFilePath(argument), role == "send"))
    {
        return std::string(argument) + ": " + pszFault;
    }
    m_upFax = std::make_unique<CFaxMachine>(GetFilePath(argument), role == "send");
    return {};
}

void CHandset::EndFax()
{
    if (m_upFax != nullptr)
    {
        const std::string strOutcome = m_upFax->Finish();
        m_upFax.reset(); // Who hears of it finds the file whole.
        m_rPort.Tell("fax " + strOutcome);
    }
}

void CHandset::Speak(STimeSlot& rSlot, bool bConnected)
{
    if (!m_bLifted || !bConnected)
    {
        return;
    }
    // The fax machine waits for the keys, so "fax" may follow "dial" at once.
    if (m_upFax != nullptr && !m_keys.IsBusy())
    {
        m_upFax->Speak(rSlot);
        return;
    }

    // The min stops the countdown at 0 instead of letting it wrap. An unconnected line has
    // returned above, so the hesitation runs only while connected.
    m_uHesitationMs -= std::min(m_uHesitationMs, uSTEP_MS);
    // A key takes the place of the microphone.
    if (m_keys.IsBusy() && m_uHesitationMs == 0)
    {
        m_keys.AddTo(rSlot.m_fromLine);
        // Said again in every step of dialling, because the ear forgets it with the next tone that
        // it reports.
        m_ear.ExpectChange();
    }
    else if (m_uSpoken < m_vecSpeech.size())
    {
        const size_t uCount = std::min<size_t>(uFRAME_SAMPLES, m_vecSpeech.size() - m_uSpoken);
        std::copy_n(m_vecSpeech.begin() + m_uSpoken, uCount, rSlot.m_fromLine.begin());
        // The position moves only when speech is really heard: keys interrupt a file but skip
        // nothing of it.
        m_uSpoken += uCount;
    }
    else
    {
        m_tone.AddTo(rSlot.m_fromLine);
    }
}

void CHandset::Listen(STimeSlot& rSlot, bool bConnected)
{
    static constexpr TFrame silence{};
    // Silence stands in when nothing gets through, so that the recording keeps time with the line.
    const TFrame& rHeard = m_bLifted && bConnected ? rSlot.m_toLine : silence;
    m_recording.Write(rHeard);
    if (m_upFax != nullptr)
    {
        if (!m_upFax->Listen(rSlot))
        {
            EndFax();
        }
    }
    else if (m_bLifted)
    {
        if (const std::string strNews = m_ear.Listen(rHeard); !strNews.empty())
        {
            m_rPort.Tell("hears " + strNews);
        }
    }
}

} // namespace JxTech
