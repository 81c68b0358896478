#pragma once

#include "ApaSip/CHardwareInfo.h"
#include "CRout/CCRoutService.h"
#include "CallManager/testing/CCallBed.h"
#include "Events/IUsersConfigEvents.h"
#include "GeneratedDefs/MixMib.h"
#include "Interfaces/CApaSipComponentBase.h"
#include "LanguageEngine/CLanguageEngineCommands.h"
#include "Mix/CMixInitializer.h"
#include "Mix/CMixManager.h"
#include "PcmCore/CPcmCore.h"
#include "cp_Scm/CScmComponent.h"
#include "platform/testing/CBoardCopy.h"

namespace JxTech
{

// A unit that runs the routing service without any rules, for the phones Port1 and Port2, the network line Port3 and
// the gateway gw.
class CRoutingUnit : public CCallBed, private ILanguageEngineListener
{
public:
    CRoutingUnit()
    {
        for (const auto& [pszName, pszType] : {std::pair{"Port1", "fxs"}, {"Port2", "fxs"}, {"Port3", "fxo"}})
        {
            m_board.Write(
                "/dev/line",
                std::string("dsp[0].device=d\ndsp[0].timeslot=0\nspi[0].device=s\nslic_channel=0\nchipset=c\ntype=") +
                    pszType + '\n');
            CHardwareInfo::Instance()->AddLine(pszName, "/dev/line", "", 0);
        }
        CMixInitializer::Initialize(g_stMixMib);
        CMixManager::Instance()->Initialize(
            CEComPtr<IEComUnknown>::Attach(m_model.GetThread()->GetIEComUnknown()).Get());
        GetEventDispatcher<CUsersConfigEventDispatcher>().SetUserAccessRight("admin", false,
                                                                             IUsersConfigEvents::eRIGHTS_READ_WRITE);
        m_thread = std::thread([] {
            CPcmCore core;
            core.RegisterComponent(new CComponent, true, 0);
            core.Start(new CScmComponent);
            core.Run();
        });
        WaitUntil("Started");
        Script("CRout.AutoRoutingEnable=Disable\nCRout.DeleteAllRoutes\nCRout.DeleteAllMappingTypes\nCRout."
               "DeleteAllMappingExpressions\n"
               "CRout.DeleteAllHunts\nCRout.DeleteAllSignalingProperties\nCRout.ApplyConfig");
    }
    ~CRoutingUnit() override
    {
        QueryCtrl<IPcmCtrl>("Pcm")->ShutdownA();
        m_thread.join();
        CMixInitializer::Finalize();
        CHardwareInfo::Instance()->Clear();
    }

    void Restart()
    {
        Script("Scm.ServiceCommands[Name=CRout].Stop=Stop");
        WaitUntil("Stopped");
        Script("Scm.ServiceCommands[Name=CRout].Start=Start");
        WaitUntil("Started");
    }

    // What the lines of a script have read, and the keys of the replies that were no plain success; blanks between
    // them. The rows of a table end with ";", and its cells are parted by "|".
    std::string Script(const std::string& rstrScript)
    {
        m_strOutput.clear();
        m_result.SetValueVector();
        m_engine.ProcessText(rstrScript, true, &m_result);
        return m_strOutput;
    }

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

    bool m_bSimulated = false;
    CLine& m_rGateway = AddLine("gw", CCallInterfaceId::nINT_TYPE_SIP);
    CLine& m_rPort1 = AddLine("Port1");
    CLine& m_rPort2 = AddLine("Port2");

private:
    class CComponent final : public CApaSipComponentBase
    {
        void CreateServices() override { (new CCRoutService)->Initialize(this); }
    };

    void WaitUntil(const std::string& rstrState)
    {
        for (uint64_t uWaitedMs = 0; Script("Scm.ServicesInfo[Name=CRout].ExecState") != rstrState; ++uWaitedMs)
        {
            if (uWaitedMs > uPATIENCE_MS)
            {
                throw std::runtime_error("CRout is never " + rstrState);
            }
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
    }

    static std::string ToText(const CMixValue& rValue)
    {
        if (rValue.GetValueType() != eMIX_VT_VALUEVECTOR)
        {
            CString strText;
            rValue.ConvertToString(&strText);
            return strText.CStr();
        }
        std::string strRows;
        for (unsigned u = 1; u < rValue.GetValueVector().GetSize(); ++u)
        {
            for (const CMixValue& rCell : rValue.GetValueVector()[u]->GetValueVector())
            {
                strRows += ToText(rCell) + '|';
            }
            strRows.back() = ';';
        }
        return strRows;
    }
    bool Note(const std::string& rstrText)
    {
        m_strOutput += (m_strOutput.empty() || rstrText.empty() ? "" : " ") + rstrText;
        m_result.SetValueVector();
        return true;
    }
    bool Note(const CVornConfigRequestInfo& rReply)
    {
        return Note(rReply.m_eSeverity == eSEV_SUCCESS ? ToText(m_result) : rReply.m_strKey.CStr());
    }

    bool OnAssignResult(bool, const CVornConfigObjectId&, const CString&, const CVornConfigRequestInfo& rReply) override
    {
        return Note(rReply);
    }
    bool OnEvaluateResult(bool, const CVornConfigObjectId&, const CVornConfigRequestInfo& rReply) override
    {
        return Note(rReply);
    }
    bool OnAddAliasResult(bool, bool, const CString&, const CString&, const CVornConfigRequestInfo&) override
    {
        return false;
    }
    bool OnRemoveAliasResult(const CString&, const CVornConfigRequestInfo&) override { return false; }
    bool OnParseError() override { return Note("no statement"); }
    bool CheckServiceAvailable(const CString&) override { return true; }
    bool IsSimulatedRun() override { return m_bSimulated; }
    CString GetRequesterName() override { return "admin"; }
    std::shared_ptr<IConfCtrl> GetConfCtrl() override { return nullptr; }

    const CBoardCopy m_board;
    CRunner m_model{"Model"};
    std::thread m_thread;
    CLanguageEngineCommands m_engine{*this};
    CMixValue m_result;
    std::string m_strOutput;
};

} // namespace JxTech
