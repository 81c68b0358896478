#pragma once

#include "Basic/Result.h"

#include <string>
#include <vector>

namespace JxTech
{

// The script that runs when the process has ended: it does what cannot be done under a running firmware.
class CFpuPostFpuScript
{
public:
    // Made by the script, taken away by the next start.
    static constexpr char szMOVING_BANKS[] = "/flash/.fpu_moving_banks";
    static constexpr char szUPDATE_COMPLETED[] = "/flash/.fpu_update_completed";
    // For an update station: "-1" pending, "0" success, "-2" damaged.
    static constexpr char szRESULT[] = "/tmp/.TlrFpuResult";
    static constexpr char szFLASH_INFO[] = "/flash/flash_info";
    // With a single bank: the old one meanwhile, and the SHA-1 sums of the new one's files.
    static constexpr char szBACKUP[] = "/tmp/flash_backup";
    static constexpr char szINTEGRITY_SUMS[] = "/tmp/flash_integrity.sum";

    struct SMove
    {
        std::string m_strTarget; // What the installation has filled.
        std::string m_strBank;   // What it is to be.
    };

    explicit CFpuPostFpuScript(std::string strFolder) : m_strFolder(std::move(strFolder)) {}

    JxResult CreateFile() const;                     // Anew.
    JxResult WriteFile(std::string_view text) const; // Appends.
    JxResult WriteBankSwitch(const std::vector<SMove>& rvecFileSystems, bool bSingleBanking) const;

private:
    std::string GetPath() const { return m_strFolder + "/post_fpu.ash"; }

    const std::string m_strFolder;
};

} // namespace JxTech
