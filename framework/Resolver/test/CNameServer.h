#pragma once

#include "Resolver/CDnsPacket.h"

#include <condition_variable>
#include <map>
#include <mutex>
#include <string>
#include <vector>

namespace JxTech
{

// Records and messages as they travel.
std::string Number(uint32_t u, size_t uBytes = 2);
std::string Name(std::string_view name);
std::string Text(std::string_view text);
std::string Record(std::string_view name, uint16_t uType, const std::string& strData);
std::string Address(std::string_view name, const char* pszAddress);
std::string Alias(std::string_view name, std::string_view canonical);
std::string Server(std::string_view name, uint16_t uPriority, uint16_t uWeight, uint16_t uPort,
                   std::string_view target);
std::string Pointer(std::string_view name, uint16_t uOrder, uint16_t uPreference, std::string_view flags,
                    std::string_view service, std::string_view replacement);

using CRecords = std::vector<std::string>;
std::string Message(std::string_view name, uint16_t uType, uint16_t uFlags, const CRecords& answers,
                    const CRecords& additionals = {});

// Stands in for the C library's resolver: it answers what the test has told it, and "no such name" to the rest.
class CNameServer
{
public:
    CNameServer();
    ~CNameServer();

    void Answer(std::string_view name, uint16_t uType, const CRecords& answers, const CRecords& additionals = {});
    void AnswerMessage(std::string_view name, uint16_t uType, const std::string& strMessage);

    // Keeps the look-ups of this name until they are let go: all, or those of one type. ".test" is all names that end
    // so.
    void Hold(std::string_view name, uint16_t uType = 0);
    void WaitUntilHeld(unsigned uLookups = 1);
    void LetGo();

    // "name/type " for each look-up.
    std::string GetQueries();

    static int Query(const char* pszName, int nType, unsigned char* puAnswer, int nSize);

private:
    int Query(std::unique_lock<std::mutex>& rLock, const char* pszName, int nType, unsigned char* puAnswer, int nSize);

    // The thread that asks may outlive the server.
    static inline std::mutex ms_mutex;
    static inline std::condition_variable ms_changed;
    static inline CNameServer* ms_pServer = nullptr;

    std::map<std::pair<std::string, uint16_t>, std::string> m_mapMessages;
    std::string m_strHeld;
    uint16_t m_uHeldType = 0;
    unsigned m_uHeld = 0; // Threads that ask for it now.
    std::string m_strQueries;
};

} // namespace JxTech
