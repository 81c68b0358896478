/*
 * Turns the bank and installation records into two small XML texts and reads such texts back into
 * the same object. Reading first builds a node tree; CInfoReader then walks it from the root,
 * checks names, parents and attributes, and stores the text in the chosen bank or in the fields
 * that belong to no bank. Set m_eCurrentBank before reading for eBANK_CURRENT, or packs and date
 * land in a scratch bank that the next lookup empties.
 */
#include "FpuBanks/CFpuDatabaseInfo.h"

#include "Config/CSimpleXmlQuery.h"
#include "FpuPacks/PartitionType.h"
#include "FpuPacks/XmlTree.h"
#include "NlmCore/VornDiagnosticTrace.h"

#include <algorithm>

namespace JxTech
{

namespace
{

// The values index apszTAGS, so both lists must keep one order, with eINVALID right behind the
// last name. Order also carries meaning: tags from eRETRY_COUNT on belong to no bank, and Take
// compares against that.
enum ETag : unsigned
{
    eROOT,
    eINSTALLED_INFO,
    eNAME,
    eVERSION,
    ePROFILE_NAME,
    eROLLBACK_SUPPORTED,
    eLAST_DATE,
    eRETRY_COUNT,
    eROLLBACK_IN_PROGRESS,
    eLAST_RESULT,
    eCURRENT_DATE,
    eURL,
    eREQUESTER,
    eREQUEST_ID,
    eFORCE_AUTO_REBOOT,
    eALLOW_RETRY,
    eINVALID,
    eDOCUMENT
};
constexpr const char* apszTAGS[] = {"JX_FpuInfoFile",
                                    "MfpInstalledInfo",
                                    "MfpName",
                                    "MfpVersion",
                                    "MfpProfileName",
                                    "MfpRollbackSupported",
                                    "MfpLastInstallationDateTime",
                                    "MfpRetryCount",
                                    "MfpRollbackInProgress",
                                    "MfpLastInstallationResult",
                                    "MfpCurrentInstallationDateTime",
                                    "MfpInstallationUrl",
                                    "MfpInstallationRequesterNumKey",
                                    "MfpInstallationRequestId",
                                    "MfpInstallationForceAutoReboot",
                                    "MfpInstallationAllowRetry"};

// GetPack fills the list up to the index it is given, so this bound keeps a file from growing it
// beyond 256 packs.
constexpr unsigned uMAX_PACK_INDEX = 255;
constexpr unsigned uMAX_PROFILE_SIZE = 8192;

std::string Line(ETag eTag, std::string_view text)
{
    return std::string("<") + apszTAGS[eTag] + '>' + ToXmlText(text) + "</" + apszTAGS[eTag] + ">\n";
}

// Flags and unsigned values come here too. A request id of 4294967295 is written as -1, and the
// cast in Take restores it.
std::string Line(ETag eTag, int32_t nNumber)
{
    return Line(eTag, std::to_string(nNumber));
}

std::string Document(const std::string& rstrContent)
{
    return "<?xml version=\"1.0\" encoding=\"US-ASCII\" standalone=\"yes\"?>\n"
           "<JX_FpuInfoFile FileId=\"JX_FPUINFO_FILE\" Version=\"1.0\">\n" +
           rstrContent + "</JX_FpuInfoFile>\n";
}

// eDOCUMENT stands above the root, so a second root inside the first is refused. Only the root and
// the pack entry can be parents, which keeps the recursion of CInfoReader::Read shallow.
constexpr ETag ParentOf(ETag eTag)
{
    return eTag == eROOT                                                ? eDOCUMENT
           : eTag == eNAME || eTag == eVERSION || eTag == ePROFILE_NAME ? eINSTALLED_INFO
                                                                        : eROOT;
}

class CInfoReader
{
public:
    CInfoReader(CFpuDatabaseInfo& rInfo, CFpuDatabaseInfo::EBank eBank)
        : m_rInfo(rInfo), m_rstBank(rInfo.GetBank(eBank)), m_bWhole(eBank == CFpuDatabaseInfo::eBANK_CURRENT)
    {
    }

    // False means that something in this subtree was wrong, not that nothing was stored. An
    // unknown or misplaced tag is dropped with all its children.
    bool Read(const SXmlNode& rst, ETag eParent)
    {
        const ETag eTag = FromName<ETag>(apszTAGS, rst.m_strName);
        if (eTag == eINVALID)
        {
            VornDiagnosticTrace(ePACKAGE_ADMIN, eTRACE_ERROR, "Invalid tag %s.", rst.m_strName.c_str());
            return false;
        }
        if (ParentOf(eTag) != eParent)
        {
            VornDiagnosticTrace(ePACKAGE_ADMIN, eTRACE_ERROR, "Tag %s within invalid parent.", rst.m_strName.c_str());
            return false;
        }
        bool bValid = ReadAttributes(rst, eTag);
        if (!bValid)
        {
            VornDiagnosticTrace(ePACKAGE_ADMIN, eTRACE_ERROR, "Bad attribute witin tag %s.", rst.m_strName.c_str());
            // Without a usable index the names below would go to the wrong pack, so the whole
            // entry is skipped. A bad attribute on the root only spoils the result.
            if (eTag == eINSTALLED_INFO)
            {
                return false;
            }
        }
        Take(eTag, rst.GetText().c_str());
        for (const SXmlNode& rstChild : rst.m_vecChildren)
        {
            // The &= does not short-circuit, so the children after a faulty one are still read.
            bValid &= Read(rstChild, eTag);
        }
        return bValid;
    }

private:
    bool ReadAttributes(const SXmlNode& rst, ETag eTag)
    {
        const auto& rvec = rst.m_vecAttributes;
        if (eTag != eINSTALLED_INFO)
        {
            return eTag != eROOT || std::ranges::all_of(rvec, [](const auto& rPair) {
                       return IsEqualNoCase(rPair.first, "FileId") || IsEqualNoCase(rPair.first, "Version");
                   });
        }
        if (rvec.size() != 1 || !IsEqualNoCase(rvec[0].first, "Index"))
        {
            return false;
        }
        m_uIndex = strtoul(rvec[0].second.c_str(), nullptr, 10);
        return m_uIndex <= uMAX_PACK_INDEX;
    }

    SMfpId& GetPack()
    {
        // Entries may come in any order or with gaps: index 2 on an empty list appends packs 0, 1
        // and 2, and the first two stay blank until their own entries are read.
        while (m_rstBank.m_vecPacks.GetSize() <= m_uIndex)
        {
            m_rstBank.m_vecPacks.Append(SMfpId());
        }
        return *m_rstBank.m_vecPacks[m_uIndex];
    }

    void Take(ETag eTag, const char* pszText)
    {
        // Parsing in 64 bits lets negative and large unsigned numbers both survive: a stored -2
        // becomes 4294967294 here and is -2 again once assigned to the signed last result.
        const auto uNumber = static_cast<uint32_t>(strtoll(pszText, nullptr, 10));
        if (eTag >= eRETRY_COUNT && !m_bWhole)
        {
            return;
        }
        switch (eTag)
        {
        case eNAME:
            GetPack().m_strName = pszText;
            break;
        case eVERSION:
            GetPack().m_strVersion = pszText;
            break;
        case ePROFILE_NAME:
            GetPack().m_strProfileName = pszText;
            break;
        case eROLLBACK_SUPPORTED:
            m_rstBank.m_bRollbackSupported = uNumber != 0;
            break;
        case eLAST_DATE:
            m_rstBank.m_strInstallationDateTime = pszText;
            break;
        case eRETRY_COUNT:
            m_rInfo.m_uRetryCount = uNumber;
            break;
        case eROLLBACK_IN_PROGRESS:
            m_rInfo.m_bRollbackInProgress = uNumber != 0;
            break;
        case eLAST_RESULT:
            m_rInfo.m_eLastInstallationResult = uNumber;
            break;
        case eCURRENT_DATE:
            m_rInfo.m_strCurrentInstallationDateTime = pszText;
            break;
        case eURL:
            m_rInfo.m_stRequest.m_strUrl = pszText;
            break;
        case eREQUESTER:
            m_rInfo.m_stRequest.m_uRequesterNumKey = uNumber;
            break;
        case eREQUEST_ID:
            m_rInfo.m_stRequest.m_uRequestId = uNumber;
            break;
        case eFORCE_AUTO_REBOOT:
            m_rInfo.m_stRequest.m_bForceAutoReboot = uNumber != 0;
            break;
        case eALLOW_RETRY:
            m_rInfo.m_stRequest.m_bAllowRetry = uNumber != 0;
            break;
        default:
            break;
        }
    }

    CFpuDatabaseInfo& m_rInfo;
    CFpuDatabaseInfo::SBank& m_rstBank;
    const bool m_bWhole;
    unsigned long m_uIndex = 0; // Of the pack that is being read.
};

} // namespace

CFpuDatabaseInfo::SBank& CFpuDatabaseInfo::GetBank(EBank eBank)
{
    switch (eBank == eBANK_CURRENT ? m_eCurrentBank : eBank)
    {
    case eBANK_MAIN:
        return m_stMain;
    case eBANK_RECOVERY:
        return m_stRecovery;
    default:
        // Cleared on each such call, so whatever was written through an earlier reference is gone.
        return m_stNone = {};
    }
}

bool CFpuDatabaseInfo::CheckProfile(EBank eBank, const CString& rstrProfileFile)
{
    // The null test covers a bank without packs. A profile name already present is kept; otherwise
    // Name "Abc" and Version "1.2" give "Abc-1.2".
    SMfpId* const pstFirst = GetBank(eBank).m_vecPacks[0];
    if (pstFirst == nullptr || !pstFirst->m_strProfileName.IsEmpty())
    {
        return false;
    }
    CSimpleXmlQuery profile;
    CString strName, strVersion;
    profile.ReadFile(rstrProfileFile, uMAX_PROFILE_SIZE);
    profile.GetAttribute("Profile", "Name", strName);
    profile.GetAttribute("Profile", "Version", strVersion);
    pstFirst->m_strProfileName = strName + '-' + strVersion;
    return true;
}

std::string CFpuDatabaseInfo::GetDatabaseInstalledInfo(const SBank& rstBank)
{
    std::string str;
    unsigned uIndex = 0;
    for (const SMfpId& rst : rstBank.m_vecPacks)
    {
        str += "<MfpInstalledInfo Index=\"" + std::to_string(uIndex++) + "\">\n" + Line(eNAME, rst.m_strName) +
               Line(eVERSION, rst.m_strVersion) + Line(ePROFILE_NAME, rst.m_strProfileName) + "</MfpInstalledInfo>\n";
    }
    // The flag is written only when set, as a fresh SBank already holds false. The installation
    // date is missing here because the status text carries it.
    return Document(rstBank.m_bRollbackSupported ? str + Line(eROLLBACK_SUPPORTED, 1) : str);
}

// Read this back with eBANK_CURRENT: for a named bank, Take would accept the date and ignore the
// rest.
std::string CFpuDatabaseInfo::GetDatabaseStatusInfo()
{
    return Document(Line(eRETRY_COUNT, m_uRetryCount) + Line(eROLLBACK_IN_PROGRESS, m_bRollbackInProgress) +
                    Line(eLAST_RESULT, m_eLastInstallationResult) +
                    Line(eLAST_DATE, GetBank(eBANK_CURRENT).m_strInstallationDateTime) +
                    Line(eCURRENT_DATE, m_strCurrentInstallationDateTime) + Line(eURL, m_stRequest.m_strUrl) +
                    Line(eREQUESTER, m_stRequest.m_uRequesterNumKey) + Line(eREQUEST_ID, m_stRequest.m_uRequestId) +
                    Line(eFORCE_AUTO_REBOOT, m_stRequest.m_bForceAutoReboot) +
                    Line(eALLOW_RETRY, m_stRequest.m_bAllowRetry));
}

// Fields whose tags are absent keep their earlier values, so both files can be read in turn into
// one object.
bool CFpuDatabaseInfo::Read(std::string_view text, EBank eBank)
{
    SXmlNode stRoot;
    const bool bWellFormed = ReadXmlTree(text, stRoot);
    // The reader stands left of the && so that it also runs on malformed text and takes what the
    // tree holds.
    return CInfoReader(*this, eBank).Read(stRoot, eDOCUMENT) && bWellFormed;
}

} // namespace JxTech
