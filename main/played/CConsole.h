#pragma once

#include "main/played/CConsoleClient.h"

#include <list>

namespace JxTech
{

// The test bench's hands on the played board: the process's own input and output, and the socket "console" in the
// board's folder. Each client gets every event, and the replies to its own lines.
class CConsole
{
public:
    explicit CConsole(CPlayedBoard& rBoard);
    ~CConsole();

private:
    void Listen();
    void Accept();
    void Add(int nInput, int nOutput);

    CPlayedBoard& m_rBoard;
    const int m_nFolder;
    const int m_nListener;

    std::mutex m_mutex; // Taken under the board's.
    std::list<CConsoleClient> m_lstClients;
    std::thread m_acceptor;
};

} // namespace JxTech
