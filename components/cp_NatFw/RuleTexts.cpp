/*
 * Translates filter and NAT rules between their settings and the words of iptables. For writing,
 * WriteMatch makes the arguments that both kinds share, and WriteRule or WriteNatRule adds what is
 * special to its kind, above all the target. For reading, one template splits each line of a
 * listing into words, takes the shared part from fixed columns and options, and leaves the rest to
 * the ReadTarget that fits the type of the rule. The keyword tables serve both directions, so the
 * order of their entries matters. Ports pass through ReadPorts both when they are checked and when
 * they are written.
 */
#include "cp_NatFw/RuleTexts.h"

#include "Mix/CTokenizer.h"

#include <algorithm>
#include <charconv>
#include <span>
#include <sstream>

namespace JxTech
{

namespace
{

using SMatch = CNatFwCtrl::SMatch;
using CWords = std::span<const std::string_view>;

constexpr std::string_view szANY_ADDRESS = "0.0.0.0/0";

struct SKeyword
{
    int32_t m_nValue;
    const char* m_pszWord;
};

// The first of each table stands for a value that is none of them. Some releases list a protocol by its number.
constexpr SKeyword ms_astPROTOCOLS[] = {{CNatFwCtrl::ePROTOCOL_ALL, "all"}, {CNatFwCtrl::ePROTOCOL_TCP, "tcp"},
                                        {CNatFwCtrl::ePROTOCOL_UDP, "udp"}, {CNatFwCtrl::ePROTOCOL_ICMP, "icmp"},
                                        {CNatFwCtrl::ePROTOCOL_ALL, "0"},   {CNatFwCtrl::ePROTOCOL_TCP, "6"},
                                        {CNatFwCtrl::ePROTOCOL_UDP, "17"},  {CNatFwCtrl::ePROTOCOL_ICMP, "1"}};
// The empty word lets AppendOption leave out the whole option, so a rule for all states asks for
// none.
constexpr SKeyword ms_astSTATES[] = {{CNatFwCtrl::eSTATE_ALL, ""},
                                     {CNatFwCtrl::eSTATE_NEW, "NEW"},
                                     {CNatFwCtrl::eSTATE_ESTABLISHED_OR_RELATED, "RELATED,ESTABLISHED"}};
constexpr SKeyword ms_astACTIONS[] = {
    {CNatFwCtrl::eACTION_DROP, "DROP"}, {CNatFwCtrl::eACTION_ACCEPT, "ACCEPT"}, {CNatFwCtrl::eACTION_REJECT, "REJECT"}};

// A listing has two lines of titles, then: packets, bytes, target, protocol, "--", in, out, source, destination ...
constexpr unsigned uTITLE_LINES = 2;
constexpr size_t uTARGET = 2;
constexpr size_t uPROTOCOL = 3;
constexpr size_t uSOURCE = 7;
constexpr size_t uDESTINATION = 8;
constexpr size_t uFIRST_OPTION = 9;

const char* GetKeyword(std::span<const SKeyword> keywords, int32_t nValue)
{
    // The first entry with the value wins, so TCP is written as "tcp" although "6" reads as TCP
    // too.
    const auto it = std::ranges::find(keywords, nValue, &SKeyword::m_nValue);
    return (JX_ASSERT(it != keywords.end()) ? *it : keywords.front()).m_pszWord;
}

void ReadKeyword(std::span<const SKeyword> keywords, std::string_view word, int32_t& rnValue)
{
    if (const auto it = std::ranges::find(keywords, word, &SKeyword::m_pszWord); it != keywords.end())
    {
        rnValue = it->m_nValue;
    }
}

CString ReplaceFirst(std::string_view text, char cOld, char cNew)
{
    CString strText(text);
    strText.SetAt(static_cast<unsigned>(std::min(text.find(cOld), text.size())), cNew);
    return strText;
}

// Of its leading digits; 0 when they are no port.
uint16_t ReadPort(std::string_view text)
{
    // from_chars leaves the 0 in place without digits and on overflow: "70000" gives 0,
    // "5060-5070" gives 5060.
    uint16_t uPort = 0;
    std::from_chars(text.data(), text.data() + text.size(), uPort);
    return uPort;
}

// Writing

// Anew, because the program takes "010" for 8.
CString WritePorts(std::string_view text, const char* pszSeparator)
{
    // Read as ports, an empty text would come out as 0 to 65535 and be written as an option.
    if (text.empty())
    {
        return {};
    }
    const SPorts st = ReadPorts(text);
    const std::string strFirst = std::to_string(st.m_uFirst);
    return CString(st.m_uLast == st.m_uFirst ? strFirst : strFirst + pszSeparator + std::to_string(st.m_uLast));
}

// An option whose value is empty is left out.
void AppendOption(CVector<CString>& rvecArguments, std::initializer_list<const char*> option, const CString& rstrValue)
{
    if (rstrValue.IsEmpty())
    {
        return;
    }
    for (const char* const pszWord : option)
    {
        rvecArguments.Append(pszWord);
    }
    rvecArguments.Append(rstrValue);
}

CVector<CString> WriteMatch(const SMatch& rstMatch)
{
    CVector<CString> vecArguments;
    AppendOption(vecArguments, {"-s"}, rstMatch.m_strSourceAddress);
    AppendOption(vecArguments, {"-d"}, rstMatch.m_strDestinationAddress);
    AppendOption(vecArguments, {"-p"}, GetKeyword(ms_astPROTOCOLS, rstMatch.m_nProtocol));
    // iptables knows these two options only once "-p" has named a protocol with ports, so they
    // follow it.
    if (HasPorts(rstMatch))
    {
        AppendOption(vecArguments, {"--sport"}, WritePorts(rstMatch.m_strSourcePort, ":"));
        AppendOption(vecArguments, {"--dport"}, WritePorts(rstMatch.m_strDestinationPort, ":"));
    }
    return vecArguments;
}

// Reading

JxResult Split(std::string& rstrLine, std::vector<std::string_view>& rvecWords)
{
    static constexpr const char* apszSEPARATORS[] = {" ", nullptr};
    CTokenizer tokenizer(rstrLine.data(), apszSEPARATORS, "\"\"", "\\", nullptr, false);
    for (;;)
    {
        char* pszWord = nullptr;
        unsigned uLength = 0;
        const JxResult res = tokenizer.GetToken(&pszWord, &uLength, nullptr, nullptr);
        // No word and no failure means the end of the line, and the result is then a success.
        if (JxFailed(res) || pszWord == nullptr)
        {
            return res;
        }
        rvecWords.emplace_back(pszWord, uLength);
    }
}

CString ReadAddress(std::string_view word)
{
    // The listing writes any address in this way, the settings as an empty text.
    return word == szANY_ADDRESS ? CString() : CString(word);
}

// What stands behind the colon of the option with one of these keys: "dpts:1000:2000". Those behind the state are the
// target's.
std::string_view FindOption(CWords words, std::initializer_list<std::string_view> keys)
{
    // Needs at least nine words, or else subspan is out of range; ReadRules pads the line for
    // this.
    for (const std::string_view option : words.subspan(uFIRST_OPTION))
    {
        if (option == "state")
        {
            break;
        }
        const size_t uColon = option.find(':');
        if (uColon != option.npos && std::ranges::find(keys, option.substr(0, uColon)) != keys.end())
        {
            return option.substr(uColon + 1);
        }
    }
    return {};
}

void ReadMatch(CWords words, SMatch& rstMatch)
{
    ReadKeyword(ms_astPROTOCOLS, words[uPROTOCOL], rstMatch.m_nProtocol);
    rstMatch.m_strSourceAddress = ReadAddress(words[uSOURCE]);
    rstMatch.m_strDestinationAddress = ReadAddress(words[uDESTINATION]);
    // The listing has a colon between the ports where the settings have a dash: "spts:1000:2000"
    // becomes "1000-2000".
    rstMatch.m_strSourcePort = ReplaceFirst(FindOption(words, {"spt", "spts"}), ':', '-');
    rstMatch.m_strDestinationPort = ReplaceFirst(FindOption(words, {"dpt", "dpts"}), ':', '-');
}

void ReadTarget(CWords words, CNatFwCtrl::SRule& rstRule)
{
    ReadKeyword(ms_astACTIONS, words[uTARGET], rstRule.m_nAction);
    // The distance is 0 when the word is missing and 1 when nothing follows it; it[1] exists in
    // neither case.
    if (const auto it = std::ranges::find(words, "state"); words.end() - it > 1)
    {
        ReadKeyword(ms_astSTATES, it[1], rstRule.m_nConnectionState);
    }
}

void ReadTarget(CWords words, CNatFwCtrl::SNatRule& rstRule)
{
    rstRule.m_strNewAddress = ReadAddress(FindOption(words, {"to"}));
}

template <class RULE>
JxResult ReadRules(const std::string& rstrListing, std::vector<RULE>& rvecRules)
{
    std::istringstream listing(rstrListing);
    std::string strLine;
    for (unsigned uLine = 0; std::getline(listing, strLine); ++uLine)
    {
        if (uLine < uTITLE_LINES)
        {
            continue;
        }
        std::vector<std::string_view> vecWords;
        if (const JxResult res = Split(strLine, vecWords); JxFailed(res))
        {
            // The rules of the lines before stay in the vector.
            return res;
        }
        // A short line is filled up with empty words, which match no protocol or action and leave
        // those fields at their defaults.
        vecWords.resize(std::max(vecWords.size(), uFIRST_OPTION));
        ReadMatch(vecWords, rvecRules.emplace_back());
        ReadTarget(vecWords, rvecRules.back());
    }
    return resS_OK;
}

} // namespace

bool IsValidPort(const CString& rstrText)
{
    const std::string_view text = rstrText;
    if (text.empty() || text.find_first_not_of("0123456789-") != text.npos)
    {
        return text.empty();
    }
    const SPorts st = ReadPorts(text);
    // The first port must not be 0, and a range has to rise: "5060" and "5060-5070" pass, while
    // "5070-5060", "5060-5060" and "5060-" do not.
    return st.m_uFirst != 0 && (st.m_uFirst < st.m_uLast || text.find('-') == text.npos);
}

SPorts ReadPorts(std::string_view text)
{
    if (text.empty())
    {
        return {};
    }
    const uint16_t uFirst = ReadPort(text);
    const size_t uDash = text.find('-');
    return {uFirst, uDash == text.npos ? uFirst : ReadPort(text.substr(uDash + 1))};
}

bool HasPorts(const SMatch& rstMatch)
{
    return rstMatch.m_nProtocol == CNatFwCtrl::ePROTOCOL_TCP || rstMatch.m_nProtocol == CNatFwCtrl::ePROTOCOL_UDP;
}

const char* GetActionKeyword(int32_t nAction)
{
    return GetKeyword(ms_astACTIONS, nAction);
}

CVector<CString> WriteRule(const CNatFwCtrl::SRule& rstRule)
{
    CVector<CString> vecArguments = WriteMatch(rstRule);
    AppendOption(vecArguments, {"-m", "state", "--state"}, GetKeyword(ms_astSTATES, rstRule.m_nConnectionState));
    AppendOption(vecArguments, {"-j"}, GetActionKeyword(rstRule.m_nAction));
    return vecArguments;
}

CVector<CString> WriteNatRule(const CNatFwCtrl::SNatRule& rstRule, CNatFwCtrl::ENatType eType)
{
    const std::string_view address = rstRule.m_strNewAddress;
    const size_t uColon = address.find(':');
    // Without a colon substr takes the whole text, npos being the length.
    CString strNewAddress(address.substr(0, uColon));
    if (uColon != address.npos && HasPorts(rstRule))
    {
        // The target wants a dash between the ports, where the match wants a colon.
        strNewAddress += ':' + WritePorts(address.substr(uColon + 1), "-");
    }

    CVector<CString> vecArguments = WriteMatch(rstRule);
    if (eType == CNatFwCtrl::eNAT_TYPE_SOURCE)
    {
        AppendOption(vecArguments, {"-j", "SNAT", "--to-source"}, strNewAddress);
    }
    else
    {
        // An unambiguous beginning is enough for iptables to know an option; this one is
        // "--to-destination".
        AppendOption(vecArguments, {"-j", "DNAT", "--to-dest"}, strNewAddress);
    }
    return vecArguments;
}

JxResult ReadListing(const std::string& rstrListing, std::vector<CNatFwCtrl::SRule>& rvecRules)
{
    return ReadRules(rstrListing, rvecRules);
}

JxResult ReadListing(const std::string& rstrListing, std::vector<CNatFwCtrl::SNatRule>& rvecRules)
{
    return ReadRules(rstrListing, rvecRules);
}

} // namespace JxTech
