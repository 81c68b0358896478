#pragma once

#include "ApaSip/CHardwareInfo.h"
#include "CallManager/testing/CCallBed.h"
#include "GeneratedDefs/MixMib.h"
#include "Interfaces/CApaSipComponentBase.h"
#include "LanguageEngine/CLanguageEngineCommands.h"
#include "Mix/CMixInitializer.h"
#include "Mix/CMixManager.h"
#include "PcmCore/CPcmCore.h"
#include "Services/CVornService.h"
#include "cp_Scm/CScmComponent.h"
#include "platform/testing/CBoardCopy.h"
#include "testing/CRunner.h"

#include <gtest/gtest.h>
#include <thread>

namespace JxTech
{

// Some services of "CP_ApaSip" under the real service control, on a board of their own, led by scripts. An assertion
// that fails meanwhile fails the test. Link ServiceBed and libs_testing.
//
// Add the lines, then Start. A derived class whose members the services use calls Stop in its destructor.
class CServiceBed : private ILanguageEngineListener
{
public:
    // Whoever creates the services tells it where they are.
    class CComponent final : public CApaSipComponentBase
    {
    public:
        using CCreate = std::function<void(CComponent&)>;

        explicit CComponent(CCreate create) : m_create(std::move(create)) {}

        template <typename TService>
        TService* Create()
        {
            auto* const pService = new TService;
            pService->Initialize(this);
            return pService;
        }

        using CApaSipComponentBase::m_pEpAdmService;
        using CApaSipComponentBase::m_pEpServService;
        using CApaSipComponentBase::m_pMiptService;
        using CApaSipComponentBase::m_pPotsCallCompletionCtrl;
        using CApaSipComponentBase::m_pSipEpCallCompletionCtrl;
        using CApaSipComponentBase::m_pTelIfService;
        using CApaSipComponentBase::OnThread;

    private:
        void CreateServices() override { m_create(*this); }

        const CCreate m_create;
    };

    CServiceBed()
    {
        CCallBed::PrepareProcess();
        const SAssertTraceHandler stFail{
            [](void*, const char* pszExpression, int, const char*, const char* pszFile, unsigned uLine) {
                ADD_FAILURE_AT(pszFile, uLine) << "Assertion: " << pszExpression;
            },
            nullptr};
        m_stFormerHandler = JxAssertSetTraceHandler(&stFail);
    }
    virtual ~CServiceBed()
    {
        Stop();
        CHardwareInfo::Instance()->Clear();
        JxAssertSetTraceHandler(&m_stFormerHandler);
    }

    // A line that nothing plays: "fxs", "fxo" or "bri".
    void AddLine(const char* pszName, const std::string& rstrType, uint8_t uLocation = 0)
    {
        m_board.Write("/dev/line",
                      "type=" + rstrType +
                          "\ndsp[0].device=d\ndsp[0].timeslot=0\nspi[0].device=s\nslic_channel=0\nchipset=c\n"
                          "timeslot_first=0\ntimeslot_count=2\nD_channel=d\n");
        CHardwareInfo::Instance()->AddLine(pszName, "/dev/line", "", uLocation);
    }

    // Returns when that service runs.
    void Start(const std::string& rstrService, const CComponent::CCreate& create)
    {
        CMixInitializer::Initialize(g_stMixMib);
        CMixManager::Instance()->Initialize(
            CEComPtr<IEComUnknown>::Attach(m_model.GetThread()->GetIEComUnknown()).Get());
        for (const bool bAdmin : {false, true})
        {
            GetEventDispatcher<CUsersConfigEventDispatcher>().SetUserAccessRight(
                "admin", bAdmin, IUsersConfigEvents::eRIGHTS_READ_WRITE);
        }
        m_pComponent = new CComponent(create);
        m_thread = std::thread([this] {
            CPcmCore core;
            core.RegisterComponent(m_pComponent, true, 0);
            core.Start(new CScmComponent);
            core.Run();
        });
        WaitFor(rstrService, "Started");
    }
    // What is saved stays for the next Start.
    void Stop()
    {
        if (m_thread.joinable())
        {
            QueryCtrl<IPcmCtrl>("Pcm")->ShutdownA();
            m_thread.join();
            CMixInitializer::Finalize();
        }
    }

    void StopService(const std::string& rstrService) { Order(rstrService, "Stop", "Stopped"); }
    void StartService(const std::string& rstrService) { Order(rstrService, "Start", "Started"); }
    void Restart(const std::string& rstrService)
    {
        StopService(rstrService);
        StartService(rstrService);
    }

    // On the services' thread, after all that was posted to it.
    template <typename TCall>
    auto OnServiceThread(const TCall& call)
    {
        return m_pComponent->OnThread(call);
    }
    // Until what was posted has been served, with what that posts in turn.
    void Settle()
    {
        for (int nHops = 4; nHops > 0; --nHops)
        {
            OnServiceThread([] {});
        }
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

    // Answers the last thing that it gave, which is the wanted one unless the patience has run out.
    template <typename TRead>
    static std::string Await(const TRead& read, const std::string& rstrWanted)
    {
        const auto limit = std::chrono::steady_clock::now() + std::chrono::milliseconds(uPATIENCE_MS);
        std::string strRead;
        while ((strRead = read()) != rstrWanted && std::chrono::steady_clock::now() < limit)
        {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        return strRead;
    }
    std::string AwaitValue(const std::string& rstrObject, const std::string& rstrWanted)
    {
        return Await([&] { return Script(rstrObject); }, rstrWanted);
    }

    const CBoardCopy m_board;
    bool m_bSimulated = false;
    std::string m_strLastRefusal; // In the words of the catalog.

private:
    void Order(const std::string& rstrService, const std::string& rstrOrder, const char* pszState)
    {
        Script("Scm.ServiceCommands[Name=" + rstrService + "]." + rstrOrder + '=' + rstrOrder);
        WaitFor(rstrService, pszState);
    }
    void WaitFor(const std::string& rstrService, const char* pszState)
    {
        ASSERT_EQ(AwaitValue("Scm.ServicesInfo[Name=" + rstrService + "].ExecState", pszState), pszState)
            << rstrService;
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
        if (rReply.m_eSeverity == eSEV_SUCCESS)
        {
            return Note(ToText(m_result));
        }
        m_strLastRefusal = rReply.m_strText.CStr();
        return Note(rReply.m_strKey.CStr());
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

    SAssertTraceHandler m_stFormerHandler{};
    CRunner m_model{"Model"};
    CComponent* m_pComponent = nullptr;
    std::thread m_thread;
    CLanguageEngineCommands m_engine{*this};
    CMixValue m_result;
    std::string m_strOutput;
};

// What fakes have been told, from whatever thread.
class CDiary
{
public:
    void Write(const std::string& rstrEntry)
    {
        const CMutexLock lock(m_mutex);
        m_strText += (m_strText.empty() ? "" : ", ") + rstrEntry;
    }
    std::string Take()
    {
        const CMutexLock lock(m_mutex);
        return std::exchange(m_strText, {});
    }

private:
    CMutex m_mutex;
    std::string m_strText;
};

} // namespace JxTech
