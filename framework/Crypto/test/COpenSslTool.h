#pragma once

#include "Cap/CBlob.h"

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

namespace JxTech
{

// A folder of its own in which the "openssl" program makes and reads files.
class COpenSslTool
{
public:
    COpenSslTool()
    {
        char szPath[] = "/tmp/openssl.XXXXXX";
        m_path = mkdtemp(szPath);
    }
    ~COpenSslTool() { std::filesystem::remove_all(m_path); }
    COpenSslTool(const COpenSslTool&) = delete;
    COpenSslTool& operator=(const COpenSslTool&) = delete;

    const std::string& GetPath() const { return m_path; }

    // Runs a shell command in the folder; true when it succeeded.
    bool Run(const std::string& command) const
    {
        return std::system(("cd " + m_path + " && { " + command + "; } >>log 2>&1 </dev/null").c_str()) == 0;
    }

    CBlob Read(const std::string& name) const
    {
        std::ifstream file(m_path + "/" + name, std::ios::binary);
        const std::string text{std::istreambuf_iterator<char>(file), {}};
        return CBlob(text.data(), static_cast<unsigned>(text.size()));
    }

    void Write(const std::string& name, const CBlob& rblob) const
    {
        std::ofstream(m_path + "/" + name, std::ios::binary) << rblob.View();
    }

private:
    std::string m_path;
};

} // namespace JxTech
