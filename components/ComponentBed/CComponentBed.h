/*
 * Runs components in a thread of their own and lets a test talk to them through their control
 * interfaces. Start prepares the model, the manager, the profile and the registry, launches the
 * thread and waits for the service; Stop shuts it down, joins the thread and finalizes the model.
 * Set, Execute and Get send configuration requests and give back plain text. They look up the
 * service at each call, so they belong between Start and Stop.
 */
#pragma once

#include "Config/CVornProfile.h"
#include "DcmCore/IDcmCtrl.h"
#include "Events/IUsersConfigEvents.h"
#include "GeneratedDefs/MixMib.h"
#include "Mix/CMixInitializer.h"
#include "Mix/CMixManager.h"
#include "PcmCore/CPcmCore.h"
#include "cp_Scm/CScmComponent.h"
#include "platform/testing/CBoardCopy.h"
#include "testing/CRunner.h"

#include <gtest/gtest.h>
#include <thread>

namespace JxTech
{

// Some components under the real service control, on a board of their own that has no hardware. Link ComponentBed and
// libs_testing.
class CComponentBed : public testing::Test
{
protected:
    // Covers tests that do not stop by themselves. A thread still joinable at its destruction
    // would end the program.
    void TearDown() override { Stop(); }

    // Returns when the service offers the interface.
    template <class INTERFACE>
    std::shared_ptr<INTERFACE> Start(const char* pszService, const std::vector<CVornComponent*>& rvecComponents)
    {
        CMixInitializer::Initialize(g_stMixMib);
        CMixManager::Instance()->Initialize(
            CEComPtr<IEComUnknown>::Attach(m_model.GetThread()->GetIEComUnknown()).Get());
        CVornProfile::Instance()->Load();
        // Registered before the thread starts, so that components find it from their first moment.
        CVornRegistry::Instance()->RegisterCtrlInterface("Dcm/IDcmCtrl", std::make_shared<CDcmCtrlSerializer>());
        // The pointers are copied, since the caller's vector may be gone while the thread still
        // runs. The core is created, run and destroyed within that thread.
        m_thread = std::thread([vecComponents = rvecComponents] {
            CPcmCore core;
            for (CVornComponent* const pComponent : vecComponents)
            {
                core.RegisterComponent(pComponent, true, 0);
            }
            core.Start(new CScmComponent);
            core.Run();
        });
        // The thread is still starting up at this point. The configuration interface is awaited
        // too, because Set, Execute and Get depend on it.
        EXPECT_TRUE(
            Eventually([&] { return QueryCtrl<INTERFACE>(pszService) && QueryCtrl<IVornConfigCtrl>(pszService); }));
        // A timeout fails the test but does not end it, so the result may then be null.
        return QueryCtrl<INTERFACE>(pszService);
    }

    // What is saved stays for the next Start.
    void Stop()
    {
        // Joinable only after a Start, so a second Stop, or one without a Start, does nothing.
        if (m_thread.joinable())
        {
            QueryCtrl<IPcmCtrl>("Pcm")->ShutdownA();
            // Must come before the two steps below, as the components may use the registry and the
            // model until their thread has ended.
            m_thread.join();
            CVornRegistry::Instance()->UnregisterCtrlInterface("Dcm/IDcmCtrl");
            CMixInitializer::Finalize();
        }
    }

    static bool Eventually(const std::function<bool()>& condition)
    {
        const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(uPATIENCE_MS);
        // The condition is tried before the time is looked at, so it gets at least one try, and
        // one more after the last sleep.
        while (!condition())
        {
            if (std::chrono::steady_clock::now() > end)
            {
                return false;
            }
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        }
        return true;
    }

    // These two answer the key of the reply.
    static std::string Set(const CVornConfigObjectId& rObject, std::string_view text, const char* pszUser = "admin")
    {
        // The same object carries the requester in and the key of the answer out.
        CVornConfigRequestInfo reply;
        reply.m_strRequester = pszUser;
        CMixValue value;
        value.SetText(text);
        QueryCtrl<IVornConfigCtrl>(rObject.m_strService)->SetValueS(rObject, value, reply);
        return reply.m_strKey.CStr();
    }
    static std::string Execute(const CVornConfigObjectId& rObject, const CString& rstrArguments = {},
                               const char* pszUser = "admin")
    {
        CMixValue value;
        return Request(rObject, rstrArguments, pszUser, value).m_strKey.CStr();
    }

    // The value, or else the key of the refusal.
    static std::string Get(const CVornConfigObjectId& rObject, const char* pszUser = "admin")
    {
        CMixValue value;
        const CVornConfigRequestInfo reply = Request(rObject, {}, pszUser, value);
        CString strText = reply.m_strKey;
        // Larger severities are the milder ones here: above eSEV_ERROR the value replaces the key,
        // otherwise the key stays as the answer.
        if (reply.m_eSeverity > eSEV_ERROR)
        {
            value.ConvertToString(&strText);
        }
        return strText.CStr();
    }

    static CVornConfigObjectId Object(const char* pszService, const char* pszObject)
    {
        return {pszService, pszObject, {}, {}};
    }

    // Declared ahead of the runner and the thread, so it is constructed before them and destroyed
    // after them.
    CBoardCopy m_board;

private:
    static CVornConfigRequestInfo Request(const CVornConfigObjectId& rObject, const CString& rstrArguments,
                                          const char* pszUser, CMixValue& rValue)
    {
        CVornConfigRequestInfo reply;
        reply.m_strRequester = pszUser;
        QueryCtrl<IVornConfigCtrl>(rObject.m_strService)->RequestS(rObject, rstrArguments, reply, rValue);
        return reply;
    }

    CRunner m_model;
    std::thread m_thread;
};

} // namespace JxTech
