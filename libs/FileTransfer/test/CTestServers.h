#pragma once

#include "Cap/CString.h"

#include <gtest/gtest.h>

#include <csignal>
#include <cstdio>
#include <string>
#include <sys/wait.h>
#include <unistd.h>

namespace JxTech
{

// Small servers for the files of one folder, on ports of the kernel's choice. They ask "user" for the password "secret"
// below "private/", and in FTP for every login. HTTP: "broken" answers 500, "cut" and "silent" what they say, and below
// "ntlm/" each connection is closed before its login is complete. FTP: a login begins in the folder, "/" is that of the
// machine, and who changes to "closed" is thrown out. TFTP: "broken" is an error that the protocol does not know.
//
// HTTPS takes "server", "server.key" and "intermediate" from the folder; "openssl ocsp" answers from its "index".
class CTestServers
{
public:
    explicit CTestServers(const std::string& folder)
    {
        int anPipe[2];
        EXPECT_EQ(0, pipe(anPipe));
        m_nProcess = fork();
        if (m_nProcess == 0)
        {
            setpgid(0, 0);
            dup2(anPipe[1], STDOUT_FILENO);
            if (chdir(folder.c_str()) == 0)
            {
                execlp("python3", "python3", SERVERS, nullptr);
            }
            _exit(1);
        }
        close(anPipe[1]);
        FILE* const pOutput = fdopen(anPipe[0], "r");
        EXPECT_EQ(5, std::fscanf(pOutput, "%d %d %d %d %d", &m_nHttp, &m_nHttps, &m_nFtp, &m_nTftp, &m_nOcsp));
        std::fclose(pOutput);
    }
    ~CTestServers()
    {
        kill(-m_nProcess, SIGKILL);
        waitpid(m_nProcess, nullptr, 0);
    }
    CTestServers(const CTestServers&) = delete;
    CTestServers& operator=(const CTestServers&) = delete;

    CString Http(const char* pszFile, const char* pszUser = "") const { return Url("http", pszUser, m_nHttp, pszFile); }
    CString Https(const char* pszFile) const { return Url("https", "", m_nHttps, pszFile); }
    CString Ftp(const char* pszFile, const char* pszUser = "user:secret@") const
    {
        return Url("ftp", pszUser, m_nFtp, pszFile);
    }
    CString Tftp(const char* pszFile) const { return Url("tftp", "", m_nTftp, pszFile); }
    CString Ocsp() const { return Url("http", "", m_nOcsp, ""); }
    int GetHttpsPort() const { return m_nHttps; }

private:
    static CString Url(const char* pszScheme, const char* pszUser, int nPort, const char* pszFile)
    {
        CString strUrl;
        strUrl.Format(0, "%s://%s127.0.0.1:%d/%s", pszScheme, pszUser, nPort, pszFile);
        return strUrl;
    }

    pid_t m_nProcess;
    int m_nHttp = 0;
    int m_nHttps = 0;
    int m_nFtp = 0;
    int m_nTftp = 0;
    int m_nOcsp = 0;
};

} // namespace JxTech
