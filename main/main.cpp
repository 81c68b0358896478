#include "platform/Root.h"

#include <csignal>
#include <cstdio>

// Starts and ends in order; no component has joined it yet.
int main()
{
    // A supervisor on a pipe reads line by line.
    setvbuf(stdout, nullptr, _IOLBF, 0);

    const std::string strObstacle = JxTech::FindStartObstacle();
    if (!strObstacle.empty())
    {
        fprintf(stderr, "Not started: %s.\n", strObstacle.c_str());
        return 1;
    }

    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGINT);
    sigprocmask(SIG_BLOCK, &signals, nullptr);
    puts("Boot up completed");

    int nSignal;
    sigwait(&signals, &nSignal);
    puts("Shutdown initiated");
    puts("Shutdown completed");
}
