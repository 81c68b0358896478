#include "FpuPacks/PackFiles.h"

#include "Csb/PlainFileName.h"
#include "FpuPacks/CFpuModuleManager.h"
#include "FpuPacks/XmlTree.h"

#include <algorithm>
#include <charconv>

namespace JxTech
{

namespace
{

bool IsNamed(const SXmlNode& rst)
{
    return IsPlainFileName(rst.Get("name")) && IsPlainFileName(rst.Get("version"));
}

bool ReadNumber(const std::string& rstrText, uint32_t& ruNumber)
{
    const char* const pcEnd = rstrText.data() + rstrText.size();
    const auto [pcRest, eError] = std::from_chars(rstrText.data(), pcEnd, ruNumber);
    return eError == std::errc() && pcRest == pcEnd;
}

CModule& GetModule(CFpuModuleManager& rManager, const SXmlNode& rst)
{
    return rManager.GetInMimDictionnary({rst.Get("name"), rst.Get("version")});
}

bool Describe(CModule& rModule, const SXmlNode& rst, const SMfpId& rstPack)
{
    const auto eUse =
        rst.Find("use") ? FromName<CModule::EUse>(CModule::ms_apszUSES, rst.Get("use")) : CModule::eUSE_REQUIRED;
    if (eUse == CModule::eUSE_INVALID)
    {
        return false;
    }
    rModule.m_eUse = std::max(rModule.m_eUse, eUse);
    rModule.m_strComponent = rst.Get("component");
    rModule.m_stPack = rstPack;
    return true;
}

bool ReadOperation(CFpuModuleManager& rManager, const SXmlNode& rst, CModuleOption& rOption)
{
    CInstallOp op{&rOption, FromName<CInstallOp::EOpType>(CInstallOp::ms_apszTYPES, rst.Get("op")), rst.Get("run"),
                  rst.Get("from"), rst.Get("to")};
    for (const SXmlNode& rstChild : rst.m_vecChildren)
    {
        if (rstChild.m_strName == "depends")
        {
            op.m_vecDependencies.push_back(&GetModule(rManager, rstChild));
        }
        else if (rstChild.m_strName == "file")
        {
            op.m_vecFilenames.push_back(rstChild.Get("name"));
        }
    }
    const std::string* const pstrTime = rst.Find("scriptmaxruntimesec");
    if (op.m_eType == CInstallOp::eOP_INVALID || !IsPlainFileName(op.m_strRun) ||
        !std::ranges::all_of(op.m_vecFilenames, IsPlainFileName) ||
        (pstrTime != nullptr && !ReadNumber(*pstrTime, op.m_uMaxRunTimeSec)))
    {
        return false;
    }
    rOption.m_vecOps.push_back(std::move(op));
    return true;
}

CModuleOption* ReadOption(CFpuModuleManager& rManager, const SXmlNode& rst, CModule& rModule)
{
    uint32_t uIndex;
    if (!ReadNumber(rst.Get("index"), uIndex))
    {
        return nullptr;
    }
    if (rModule.m_mapOptions.contains(uIndex))
    {
        return &rModule.GetOption(uIndex); // Installed and offered again: the first description holds.
    }
    CModuleOption& rOption = rModule.GetOption(uIndex);
    for (const SXmlNode& rstChild : rst.m_vecChildren)
    {
        if (rstChild.m_strName == "provides")
        {
            rOption.AddProvided(GetModule(rManager, rstChild));
        }
        else if (rstChild.m_strName == "depends")
        {
            rOption.m_vecDependencies.push_back(&GetModule(rManager, rstChild));
        }
        else if (rstChild.m_strName == "install" && !ReadOperation(rManager, rstChild, rOption))
        {
            return nullptr;
        }
    }
    return &rOption;
}

std::string Attribute(const char* pszName, std::string_view value)
{
    return std::string(" ") + pszName + "=\"" + ToXmlText(value) + '"';
}

std::string NameOf(const CModule& rModule)
{
    return Attribute("name", rModule.m_stId.m_strName) + Attribute("version", rModule.m_stId.m_strVersion);
}

} // namespace

CMfp* ReadPack(CFpuModuleManager& rManager, std::string_view text)
{
    SXmlNode stRoot;
    if (!ReadXmlTree(text, stRoot) || stRoot.m_strName != "pack" || !IsNamed(stRoot))
    {
        return nullptr;
    }
    CMfp& rPack = rManager.GetInMfpDictionnary({stRoot.Get("name").c_str(), stRoot.Get("version").c_str(), {}});
    rPack.m_bCancelInstallUnavailable = IsEqualNoCase(stRoot.Get("cancel"), "Unavailable");
    for (const SXmlNode& rst : stRoot.m_vecChildren)
    {
        if (rst.m_strName == "RollbackSupported")
        {
            rPack.m_bRollbackSupported = true;
        }
        else if (rst.m_strName == "hardware")
        {
            rPack.m_mapHardware[{rst.Get("name"), rst.Get("flavor")}] = {
                FromName<EBankingType>(g_apszBANKING_TYPES, rst.Get("BankingType")),
                FromName<EExecutionType>(g_apszEXECUTION_TYPES, rst.Get("ExecutionType"))};
        }
        else if (rst.m_strName == "module")
        {
            if (!IsNamed(rst) || !Describe(GetModule(rManager, rst), rst, rPack.m_stId))
            {
                return nullptr;
            }
            rPack.m_vecModules.push_back(&GetModule(rManager, rst));
        }
    }
    return &rPack;
}

CModuleOption* ReadManifest(CFpuModuleManager& rManager, std::string_view text)
{
    SXmlNode stRoot;
    if (!ReadXmlTree(text, stRoot) || stRoot.m_strName != "module" || !IsNamed(stRoot))
    {
        return nullptr;
    }
    CModule& rModule = GetModule(rManager, stRoot);
    if (rModule.m_stPack.m_strName.IsEmpty() &&
        !Describe(rModule, stRoot, {stRoot.Get("mfpname").c_str(), stRoot.Get("mfpversion").c_str(), {}}))
    {
        return nullptr;
    }
    CModuleOption* pLast = nullptr;
    for (const SXmlNode& rst : stRoot.m_vecChildren)
    {
        if (rst.m_strName == "option" && (pLast = ReadOption(rManager, rst, rModule)) == nullptr)
        {
            break;
        }
    }
    return pLast;
}

std::string WriteManifest(const CModuleOption& rOption)
{
    const CModule& rModule = rOption.m_rModule;
    std::string str = "<module" + NameOf(rModule) + Attribute("use", CModule::ms_apszUSES[rModule.m_eUse]) +
                      Attribute("component", rModule.m_strComponent) +
                      Attribute("mfpname", rModule.m_stPack.m_strName) +
                      Attribute("mfpversion", rModule.m_stPack.m_strVersion) + ">\n";
    str += "  <option" + Attribute("index", std::to_string(rOption.m_uIndex)) + ">\n";
    for (const CInstallOp::EOpType eType : CInstallOp::ms_aeOUTLIVING)
    {
        const CInstallOp* const pOp = rOption.FindInstallOp(eType);
        if (pOp == nullptr)
        {
            continue;
        }
        str += "    <install" + Attribute("run", pOp->m_strRun) + Attribute("op", CInstallOp::ms_apszTYPES[eType]) +
               Attribute("from", pOp->m_strFrom) + Attribute("to", pOp->m_strTo) +
               Attribute("scriptmaxruntimesec", std::to_string(pOp->m_uMaxRunTimeSec)) + ">\n";
        for (const CModule* const pNeeded : pOp->m_vecDependencies)
        {
            str += "      <depends" + NameOf(*pNeeded) + "/>\n";
        }
        for (const std::string& rstrFile : pOp->m_vecFilenames)
        {
            str += "      <file" + Attribute("name", rstrFile) + "/>\n";
        }
        str += "    </install>\n";
    }
    return str + "  </option>\n</module>\n";
}

} // namespace JxTech
