/*
 * Writes the shell script that swaps freshly installed banks into place once the process has
 * ended. CreateFile lays down the folder and the head, and the other methods append to them, so it
 * must come first. In the script, INSTALLATION_INTEGRITY_STATUS carries a failure from the moves
 * to the steps that revert, replace boot files or report success.
 */
#include "FpuBanks/CFpuPostFpuScript.h"

#include "Config/ReplaceFile.h"
#include "Csb/ShellWord.h"
#include "FpuBanks/FlashFiles.h"

namespace JxTech
{

namespace
{

constexpr char szHEAD[] = "#!/bin/ash \n"
                          "# Fpu Service Post execution script file\n\n"
                          "# These commands will be executed when the FPU and the vorn application terminates\n\n";
// Once the old banks are gone the script must not just exit: it notes the failure, and later steps
// react to it.
constexpr char szOR_FAIL[] = " || INSTALLATION_INTEGRITY_STATUS=-1\n";
constexpr char szIF_SOUND[] = "[ $INSTALLATION_INTEGRITY_STATUS = 0 ]";

// Needs the backup made before the removals. The sums name files under a placeholder, which sed
// swaps for the bank's final path, with bars as delimiters because paths hold slashes. Without a
// sums file, only a failed move leads to the revert.
std::string CheckOrRevert(const std::string& rstrBank)
{
    const std::string strSums = ShellPath(CFpuPostFpuScript::szINTEGRITY_SUMS);
    const std::string strTest = ShellPath("/tmp/test.sum");
    const std::string strBank = ShellPath(rstrBank);
    return "if [ -e " + strSums + " ]; then sed 's|VORN_TARGET_FILESYSTEM|'" + strBank + "'|g' " + strSums + " >" +
           strTest + " && sha1sum -c -w " + strTest + " >/dev/null 2>&1 || INSTALLATION_INTEGRITY_STATUS=-1; fi\n" +
           "if ! " + szIF_SOUND + "; then echo 'Flash Integrity check failed. Reverting installation.'; rm -rf " +
           strBank + "; mv " + ShellPath(CFpuPostFpuScript::szBACKUP) + ' ' + strBank + "; echo -2 >" +
           ShellPath(CFpuPostFpuScript::szRESULT) + "; fi\n";
}

// A pack need not bring a kernel, and none may boot a bank that did not arrive.
std::string ReplaceBootFile(const std::string& rstrFile)
{
    const std::string strNew = ShellPath(rstrFile + ".new");
    return std::string("if ") + szIF_SOUND + " && [ -e " + strNew + " ]; then mv -f " + strNew + ' ' +
           ShellPath(rstrFile) + " || INSTALLATION_INTEGRITY_STATUS=-1; fi\n";
}

} // namespace

JxResult CFpuPostFpuScript::CreateFile() const
{
    return MakeFolderTree(m_strFolder) ? WritePrivateFile(GetPath(), szHEAD) : resFE_FAIL;
}

JxResult CFpuPostFpuScript::WriteFile(std::string_view text) const
{
    std::string strScript;
    ReadWholeFile(GetPath().c_str(), strScript);
    return WritePrivateFile(GetPath(), strScript.append(text));
}

JxResult CFpuPostFpuScript::WriteBankSwitch(const std::vector<SMove>& rvecFileSystems, bool bSingleBanking) const
{
    // Collected apart so that, with two file systems, both new banks are checked before either old
    // one is removed.
    std::string strChecks, strRemovals, strMoves;
    for (const auto& [strTarget, strBank] : rvecFileSystems)
    {
        // This also spares the new bank when the script runs a second time.
        strChecks += "[ -d " + ShellPath(strTarget) + " ] || exit 1\n";
        // Given a bank folder that still exists, mv would put the new one inside it.
        strRemovals += "rm -rf " + ShellPath(strBank) + '\n';
        strMoves += "mv " + ShellPath(strTarget) + ' ' + ShellPath(strBank) + szOR_FAIL;
    }
    const std::string& rstrFirstBank = rvecFileSystems.front().m_strBank;

    // The new bank must have reached the flash before anything relies on it.
    std::string str = strChecks + "sync\n";
    if (bSingleBanking)
    {
        str += "cp -a " + ShellPath(rstrFirstBank) + ' ' + ShellPath(szBACKUP) + " || exit 1\n";
    }
    str += strRemovals + "INSTALLATION_INTEGRITY_STATUS=0\n";
    str += std::string("echo BankingType=") + (bSingleBanking ? "VornSingle" : "VornDouble") + " >" +
           ShellPath(szFLASH_INFO) + '\n';
    // Found without the completed mark, this one shows a switch that failed or was cut short.
    str += "touch " + ShellPath(szMOVING_BANKS) + '\n' + strMoves;
    str += bSingleBanking ? CheckOrRevert(rstrFirstBank)
                          : ReplaceBootFile("/flash/bootline") + ReplaceBootFile("/flash/kernel.gz");
    // After a failure no 0 is written, so the -2 of a revert stands.
    return WriteFile(str + "sync\nif " + szIF_SOUND + "; then touch " + ShellPath(szUPDATE_COMPLETED) + "; echo 0 >" +
                     ShellPath(szRESULT) + "; fi\n");
}

} // namespace JxTech
