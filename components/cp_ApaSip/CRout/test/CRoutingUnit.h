#pragma once

#include "CRout/CCRoutService.h"
#include "ServiceBed/CServiceBed.h"

namespace JxTech
{

// A unit that runs the routing service without any rules, for the phones Port1 and Port2, the network line Port3 and
// the gateway gw.
class CRoutingUnit : public CCallBed, public CServiceBed
{
public:
    using CCallBed::AddLine;

    CRoutingUnit()
    {
        for (const auto& [pszName, pszType] : {std::pair{"Port1", "fxs"}, {"Port2", "fxs"}, {"Port3", "fxo"}})
        {
            CServiceBed::AddLine(pszName, pszType);
        }
        Start("CRout", [](CComponent& rComponent) { rComponent.Create<CCRoutService>(); });
        Script("CRout.AutoRoutingEnable=Disable\nCRout.DeleteAllRoutes\nCRout.DeleteAllMappingTypes\n"
               "CRout.DeleteAllMappingExpressions\nCRout.DeleteAllHunts\nCRout.DeleteAllSignalingProperties\n"
               "CRout.ApplyConfig");
    }

    void Restart() { CServiceBed::Restart("CRout"); }

    // Appends a row: AddRow("Hunt", {"Name=h", "Timeout=5"}).
    std::string AddRow(const std::string& rstrTable, const std::vector<std::string>& rvecCells)
    {
        std::string strScript = "CRout.Insert" + rstrTable + '\n';
        const auto uRow = std::ranges::count(Script("CRout." + rstrTable), ';') + 1;
        for (const std::string& rstrCell : rvecCells)
        {
            const size_t uEquals = rstrCell.find('=');
            strScript += "CRout." + rstrTable + "[Index=" + std::to_string(uRow) + "]." + rstrCell.substr(0, uEquals) +
                         "=\"" + rstrCell.substr(uEquals + 1) + "\"\n";
        }
        return Script(strScript);
    }

    CLine& m_rGateway = AddLine("gw", CCallInterfaceId::nINT_TYPE_SIP);
    CLine& m_rPort1 = AddLine("Port1");
    CLine& m_rPort2 = AddLine("Port2");
};

} // namespace JxTech
