/*
 * Packs DNS records and messages into byte strings, and answers the resolver's look-ups from a
 * table that the test fills. A call of res_query goes to the static Query, which finds the current
 * server under ms_mutex and passes the lock on to the member Query. That one logs the look-up,
 * keeps it waiting if Hold has named it, and then copies out the stored message. ms_changed serves
 * both directions: it tells the test that a look-up is held, and the look-up that it may go on.
 */
#include "Resolver/test/CNameServer.h"

#include "Resolver/CDnsSearch.h"

#include <cstring>
#include <gtest/gtest.h>
#include <netdb.h>

namespace JxTech
{

namespace
{

// Its lots put 192.0.2.4 before 192.0.2.2, and leave 192.0.2.1 to 192.0.2.3 in their order.
constexpr uint32_t uSEED = 23;

} // namespace

// Writes the highest byte first, as DNS wants it: 5060 is 0x13C4 and becomes 0x13, 0xC4. Higher
// bits that do not fit into uBytes are dropped; uBytes may be 4 at most.
std::string Number(uint32_t u, size_t uBytes)
{
    std::string str;
    while (uBytes-- > 0)
    {
        str += static_cast<char>(u >> 8 * uBytes);
    }
    return str;
}

// One length byte and then the characters, which serves for labels as well as for character
// strings. The text must not be longer than 255 bytes.
std::string Text(std::string_view text)
{
    return static_cast<char>(text.size()) + std::string(text);
}

// "a.b" becomes 1 'a' 1 'b' 0. An empty name gives the lone zero of the root, and a final dot
// changes nothing.
std::string Name(std::string_view name)
{
    std::string str;
    while (!name.empty())
    {
        // find gives npos for the last label; the limit makes that the rest of the name and keeps
        // uDot + 1 below from overflowing.
        const size_t uDot = std::min(name.find('.'), name.size());
        str += Text(name.substr(0, uDot));
        name.remove_prefix(std::min(uDot + 1, name.size()));
    }
    return str + '\0';
}

std::string Record(std::string_view name, uint16_t uType, const std::string& strData)
{
    return Name(name) + Number(uType) + Number(1) + Number(3600, 4) + Number(strData.size()) + strData;
}

// The type follows from the address: four bytes make an A record, other sizes an AAAA record.
std::string Address(std::string_view name, const char* pszAddress)
{
    CSocketAddr address;
    EXPECT_EQ(resS_OK, address.SetAddress(pszAddress));
    const auto bytes = address.GetBytes();
    return Record(name, bytes.size() == 4 ? CDnsPacket::eA : CDnsPacket::eAAAA,
                  std::string(bytes.begin(), bytes.end()));
}

std::string Alias(std::string_view name, std::string_view canonical)
{
    return Record(name, CDnsPacket::eCNAME, Name(canonical));
}

std::string Server(std::string_view name, uint16_t uPriority, uint16_t uWeight, uint16_t uPort, std::string_view target)
{
    return Record(name, CDnsPacket::eSRV, Number(uPriority) + Number(uWeight) + Number(uPort) + Name(target));
}

std::string Pointer(std::string_view name, uint16_t uOrder, uint16_t uPreference, std::string_view flags,
                    std::string_view service, std::string_view replacement)
{
    return Record(name, CDnsPacket::eNAPTR,
                  Number(uOrder) + Number(uPreference) + Text(flags) + Text(service) + Text("") + Name(replacement));
}

// The sections must follow in the order of the header's counts: one question, the answers, no
// authorities, the additionals. The identifier is always 7, which the packet tests rely on.
std::string Message(std::string_view name, uint16_t uType, uint16_t uFlags, const CRecords& answers,
                    const CRecords& additionals)
{
    std::string str = Number(7) + Number(uFlags) + Number(1) + Number(answers.size()) + Number(0) +
                      Number(additionals.size()) + Name(name) + Number(uType) + Number(1);
    for (const CRecords* pRecords : {&answers, &additionals})
    {
        for (const std::string& rstr : *pRecords)
        {
            str += rstr;
        }
    }
    return str;
}

// One server at a time: a second one would take the place of the first, and the end of either
// would leave none.
CNameServer::CNameServer()
{
    CDnsSearch::ms_uSeed = uSEED;
    std::lock_guard lock(ms_mutex);
    ms_pServer = this;
}

// LetGo takes the mutex itself, so it must run before the lock here. A thread that was held still
// uses the members after it wakes, but it keeps the mutex until its Query is done, so the wait
// cannot end before that.
CNameServer::~CNameServer()
{
    LetGo();
    std::unique_lock lock(ms_mutex);
    ms_changed.wait(lock, [this] { return m_uHeld == 0; });
    ms_pServer = nullptr;
}

void CNameServer::Answer(std::string_view name, uint16_t uType, const CRecords& answers, const CRecords& additionals)
{
    AnswerMessage(name, uType, Message(name, uType, 0x8180, answers, additionals));
}

void CNameServer::AnswerMessage(std::string_view name, uint16_t uType, const std::string& strMessage)
{
    std::lock_guard lock(ms_mutex);
    m_mapMessages[{std::string(name), uType}] = strMessage;
}

// An m_strHeld that is empty holds nothing, and type 0 stands for all types. Look-ups held already
// stay so under a new name, because they wait for m_strHeld to become empty.
void CNameServer::Hold(std::string_view name, uint16_t uType)
{
    std::lock_guard lock(ms_mutex);
    m_strHeld = name;
    m_uHeldType = uType;
}

// Counts the threads held at this moment, not those held before, and waits without a time limit.
void CNameServer::WaitUntilHeld(unsigned uLookups)
{
    std::unique_lock lock(ms_mutex);
    ms_changed.wait(lock, [=, this] { return m_uHeld >= uLookups; });
}

void CNameServer::LetGo()
{
    std::lock_guard lock(ms_mutex);
    m_strHeld.clear();
    ms_changed.notify_all();
}

std::string CNameServer::GetQueries()
{
    std::lock_guard lock(ms_mutex);
    return m_strQueries;
}

// With no server the look-up fails as a temporary error and not as a missing name, since h_errno
// is set beforehand.
int CNameServer::Query(const char* pszName, int nType, unsigned char* puAnswer, int nSize)
{
    std::unique_lock lock(ms_mutex);
    h_errno = TRY_AGAIN;
    return ms_pServer == nullptr ? -1 : ms_pServer->Query(lock, pszName, nType, puAnswer, nSize);
}

int CNameServer::Query(std::unique_lock<std::mutex>& rLock, const char* pszName, int nType, unsigned char* puAnswer,
                       int nSize)
{
    // Logged before the hold, so that GetQueries shows a held look-up too.
    m_strQueries += std::string(pszName) + "/" + std::to_string(nType) + " ";
    // With ".test" held, "a.test" matches but "test" does not.
    const bool bHeld =
        m_strHeld.starts_with('.') ? std::string_view(pszName).ends_with(m_strHeld) : m_strHeld == pszName;
    if (bHeld && (m_uHeldType == 0 || m_uHeldType == nType))
    {
        ++m_uHeld;
        ms_changed.notify_all();
        // The wait gives up the mutex; otherwise neither LetGo nor another look-up could get in.
        ms_changed.wait(rLock, [this] { return m_strHeld.empty(); });
        --m_uHeld;
        ms_changed.notify_all();
    }
    const auto it = m_mapMessages.find({pszName, static_cast<uint16_t>(nType)});
    const bool bFound = it != m_mapMessages.end();
    const std::string strMessage = bFound ? it->second : Message(pszName, static_cast<uint16_t>(nType), 0x8183, {});
    // The copy is cut to the buffer while the full size is returned, so a result above nSize tells
    // of the cut. For an unknown name the buffer gets a name error message, although the result is
    // -1.
    std::memcpy(puAnswer, strMessage.data(), std::min<size_t>(strMessage.size(), nSize));
    h_errno = bFound ? 0 : HOST_NOT_FOUND;
    return bFound ? static_cast<int>(strMessage.size()) : -1;
}

} // namespace JxTech

// Takes the place of the C library's.
extern "C" int res_query(const char* pszName, int, int nType, unsigned char* puAnswer, int nSize)
{
    // The class is dropped: look-ups are told apart by name and type alone.
    return JxTech::CNameServer::Query(pszName, nType, puAnswer, nSize);
}
