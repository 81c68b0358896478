#include "Daemons/CPppDaemon.h"

#include "Csb/CKernelModule.h"
#include "Daemons/DaemonFiles.h"

#include <algorithm>
#include <cctype>

namespace JxTech
{

using namespace DaemonFiles;

namespace
{

constexpr char szPROGRAM[] = "pppd";
constexpr char szOPTIONS[] = "options.tollenar";
constexpr uint32_t uPPPOE_MTU = 1492;

CString GetProtocol(const CPppDaemon::SSettings& rstSettings)
{
    return rstSettings.m_eAuthentication == CPppDaemon::eAUTHENTICATION_CHAP ? "chap" : "pap";
}

CString GetSecretsPath(const CString& rstrProtocol)
{
    return GetRunPath(rstrProtocol + "-secrets.tollenar");
}

// Exactly one word for the daemon, which would take a second one for an option.
CString AsWord(const CString& rstrValue)
{
    const bool bPlain = !rstrValue.IsEmpty() && std::ranges::all_of(rstrValue.View(), [](unsigned char c) {
        return std::isalnum(c) || std::string_view("._@-").find(c) != std::string_view::npos;
    });
    return bPlain ? rstrValue : Quote(rstrValue);
}

} // namespace

bool CPppDaemon::StartPppDaemon(const SSettings& rstSettings)
{
    const CVector<CString> vecOptions = {"file", Rooted(GetRunPath(szOPTIONS))};
    const CString strFifo = GetRunPath("daemons_bni_fifo_" + rstSettings.m_strLink);
    const CVector<CString> vecReports = {"pipe", Rooted(strFifo), "addlabel", ":@" + rstSettings.m_strNetwork, "notdb"};

    // Before the FIFO is made: its last words are not for this connection.
    EndLeftoverDaemon(szPROGRAM, vecOptions);
    Prepare(szPROGRAM, strFifo);
    JX_ASSERT(WritePppOptionsFile(rstSettings));
    JX_ASSERT(WritePppSecretsFile(rstSettings));
    CKernelModule("pppoe").Load();
    m_daemon->AppendArguments(vecOptions);
    return Start(vecReports);
}

bool CPppDaemon::WritePppOptionsFile(const SSettings& rstSettings)
{
    CString strText = "plugin " + Rooted(GetProgramPath("pppoe.so")) + '\n' + AsWord(rstSettings.m_strLink) + '\n';
    if (!rstSettings.m_strServiceName.IsEmpty())
    {
        strText += "pppoe_srv_name " + AsWord(rstSettings.m_strServiceName) + '\n';
    }
    strText.Format(strText.GetSize(), "mtu %u\nmru %u\n", std::min(rstSettings.m_uMtu, uPPPOE_MTU), uPPPOE_MTU);

    const CString strProtocol = GetProtocol(rstSettings);
    strText += strProtocol + "_name " + AsWord(rstSettings.m_strIdentity) + '\n';
    strText += strProtocol + "_user " + AsWord(rstSettings.m_strIdentity) + '\n';
    strText += strProtocol + "_secrets " + Rooted(GetSecretsPath(strProtocol)) + '\n';
    strText += "nodefaultroute\nusepeerdns\nlcp-echo-interval 10\nlcp-echo-failure 3\nnodetach\nnopersist\n";
    if (const CString strLast = ReadLastIpAddress(rstSettings.m_strLink, false); !strLast.IsEmpty())
    {
        strText += strLast + ":\n";
    }
    return Write(GetRunPath(szOPTIONS), strText + "ipcp-accept-local\n");
}

bool CPppDaemon::WritePppSecretsFile(const SSettings& rstSettings)
{
    Remove(GetSecretsPath(rstSettings.m_eAuthentication == eAUTHENTICATION_CHAP ? "pap" : "chap"));
    return Write(GetSecretsPath(GetProtocol(rstSettings)),
                 Quote(rstSettings.m_strIdentity) + " * " + Quote(rstSettings.m_strSecret) + " *\n");
}

} // namespace JxTech
