/*
 * Sets up a small configurable service with its supplier and a test fixture that drives both
 * through the published controls. Start builds the service on m_runner and Stop takes it down in
 * the opposite order; Restart does both, so that only what was saved outlives it. Set and Request
 * go through the service's control as an outside caller would, and leave the full answer in
 * m_reply for a test to look at. The supplier owns the values and makes the odd decisions that the
 * tests look for: a refused level, a cut name and a mode that needs a restart.
 */
#pragma once

#include "Config/CVornConfigurable.h"
#include "Config/CVornProfile.h"
#include "Config/CVornProvisionSupplier.h"
#include "Csb/VornStorage.h"
#include "DemoObjects/Demo.h"
#include "DemoObjects/DemoMib.h"
#include "Mix/CMixInitializer.h"
#include "Mix/CMixManager.h"
#include "platform/testing/CBoardCopy.h"
#include "testing/CRunner.h"

#include <gtest/gtest.h>
#include <string>

namespace JxTech
{

using namespace MixObject;

// Owns the objects of the Demo service. A new one is made at each Start, so its counters begin at
// 0 and tell only what has happened since then.
class CDemoSupplier : public CVornProvisionSupplier
{
public:
    unsigned m_uDeletions = 0; // Asked for by the action.
    unsigned m_uPartialResets = 0;

    void OnPartialReset() override { ++m_uPartialResets; }

    void InitializeObjects() override
    {
        Add(m_name);
        Add(m_level);
        Add(m_mode);
        Add(m_secret);
        Add(m_peers);
        Add(m_addPeer);
        // The rows of Lines are fixed when the table is added; the tests expect a request to
        // delete them to be refused.
        CVector<CMixKey> vecLines;
        for (const char* pszLine : {"Phone1", "Phone2"})
        {
            CMixKey_Demo_Lines key;
            key.Set_Line(pszLine);
            vecLines.Append(key);
        }
        Add(m_lines, &vecLines);
    }

    void ExportTable(SUnalignedUInt16 uTable, CVector<CVornConfigCommandId>& rvecLines) override
    {
        // Deleting comes first, so that running the lines gives exactly these rows, whatever was
        // there before.
        rvecLines.Append(CVornConfigCommandId::Command("Demo", "Peers", szMIX_PRIMITIVE_DELETEALLROWS));
        for (unsigned u = 0; u < m_peers.GetRowCount(); ++u)
        {
            rvecLines.Append(CVornConfigCommandId::Command("Demo", "AddPeer"));
            // Only the name goes in here, as ExecuteCommand uses no other argument.
            rvecLines[rvecLines.GetSize() - 1]->AddParam("Name", m_peers.GetRowAt(u)->m_Name.Get());
        }
    }
    void ExportCommands(CVector<CVornConfigCommandId>& rvecLines) override
    {
        rvecLines.Append(CVornConfigCommandId::Command("Demo", "Apply"));
    }

private:
    JxResult ValidateScalar(SUnalignedUInt16 uScalar, const CMixValue&, CMixValue& rNew, CVornConfigRequestInfo& rReply,
                            bool bRegistering, bool) override
    {
        // The tests expect 13 to pass the model's own range check, so this refusal with its own
        // reply can come only from the service.
        if (uScalar == DemoLevel && rNew.GetInt32() == 13)
        {
            BuildReply(rReply, {"UnluckyLevel", 110, eSEV_ERROR}, {rNew.GetInt32()});
            return resFE_MIX_VALUE_OUT_OF_RANGE;
        }
        // A value that is loaded at the start is no change, so it must not ask for another
        // restart.
        if (uScalar == DemoMode && !bRegistering)
        {
            rReply.m_bNeedRestart = true;
        }
        // Changes rNew itself, so the shortened text is what gets stored. One blank is cut: "name
        // " becomes "name".
        if (uScalar == DemoName && rNew.GetText().ends_with(' '))
        {
            rNew.SetText(rNew.GetText().substr(0, rNew.GetText().size() - 1));
        }
        return resS_OK;
    }
    JxResult ValidateColumnar(SUnalignedUInt16, const CMixKey&, SUnalignedUInt16 uColumnar, const CMixValue&,
                              CMixValue& rNew, CVornConfigRequestInfo& rReply, bool bRegistering, bool) override
    {
        // A request that only validates must have no effect, and the count is one.
        if (uColumnar == DemoPeersDelete && !rReply.m_bValidateOnly && rNew.GetInt32() != 0)
        {
            ++m_uDeletions; // And leaves the value, as a careless service would.
        }
        return resS_OK;
    }
    JxResult ExecuteCommand(SUnalignedUInt16, const CMixValue& rArguments, CVornConfigRequestInfo&) override
    {
        CMixKey_Demo_Peers key;
        // The first argument is the name. The temporary CString lives until Set_Name returns.
        key.Set_Name(CString(rArguments.GetValueVector()[0]->GetText()).CStr());
        return m_peers.InternalInsertRow(DemoPeers, &key, true, false, false, false, nullptr);
    }

    CMixOwnerScalar_Demo_Name m_name;
    CMixOwnerScalar_Demo_Level m_level;
    CMixOwnerScalar_Demo_Mode m_mode;
    CMixOwnerScalar_Demo_Secret m_secret;
    CMixOwnerTable_Demo_Peers m_peers;
    CMixOwnerCommand_Demo_AddPeer m_addPeer;
    CMixOwnerTable_Demo_Lines m_lines;
};

class CDemoService final : public CVornConfigurable
{
public:
    uint16_t GetNumKey() const override { return 7; }
    const char* GetTextKey() const override { return "Demo"; }
    const char* GetComponentTextKey() const override { return "CP_Demo"; }
    EVornStorageEntity GetCatalogEntity() const override { return eSTORAGE_ENTITY_COMPONENTS; }
    EVornStorageEntity GetStorageEntity() const override { return eSTORAGE_ENTITY_SERVICES; }

    void EvTimerServiceMgrAwaken(bool, unsigned, void*) override {} // As a service with timers of its own.
};

// The service on a board of its own, with an administrator "admin" and a user "guest". Everything runs on its thread.
class CDemoTest : public testing::Test
{
protected:
    // The model must be ready before a service registers anything, so it is set up here and not in
    // Start.
    CDemoTest()
    {
        EXPECT_EQ(CMixInitializer::Initialize(g_stDemoMib), resS_OK);
        EXPECT_EQ(CMixManager::Instance()->Initialize(
                      CEComPtr<IEComUnknown>::Attach(m_model.GetThread()->GetIEComUnknown()).Get()),
                  resS_OK);
        // The rights are emptied first, because a test may add users, as one does with "other",
        // and not take them away.
        GetEventDispatcher<CUsersConfigEventDispatcher>().SetUserAccessRightsS({});
        GetEventDispatcher<CUsersConfigEventDispatcher>().SetUserAccessRight("admin", true,
                                                                             IUsersConfigEvents::eRIGHTS_READ_WRITE);
        GetEventDispatcher<CUsersConfigEventDispatcher>().SetUserAccessRight("admin", false,
                                                                             IUsersConfigEvents::eRIGHTS_READ_WRITE);
        // "guest" gets a right for false only, and only to read; the tests expect Secret and
        // Password to stay hidden from him.
        GetEventDispatcher<CUsersConfigEventDispatcher>().SetUserAccessRight("guest", false,
                                                                             IUsersConfigEvents::eRIGHTS_READ);
    }
    ~CDemoTest() override
    {
        // Stop still needs the runner, and the model may go only when the service and its supplier
        // have gone.
        Stop();
        m_runner.Stop();
        CMixInitializer::Finalize();
    }

    // As when the process begins.
    void Start()
    {
        // The profile is read anew each time and before the service exists, so a test can write
        // one before it calls Start.
        CVornProfile::Instance()->Load();
        m_runner.Run([&] {
            m_pService = new CDemoService;
            // The order matters: the supplier needs an initialized service, and its objects must
            // be in place before StartConfig. A failed ASSERT leaves only this lambda, and the
            // test goes on.
            ASSERT_EQ(m_pService->Initialize(m_runner.GetThread(), CVornConfigurable::uMODE_PARTIAL_RESET), resS_OK);
            ASSERT_EQ(m_pService->RegisterConfig(), resS_OK);
            m_pSupplier = std::make_unique<CDemoSupplier>();
            ASSERT_EQ(m_pSupplier->Initialize(m_pService), resS_OK);
            ASSERT_TRUE(m_pService->StartConfig());
        });
    }
    void Stop()
    {
        m_runner.Run([&] {
            // Makes a second Stop harmless: the destructor calls it again after tests that have
            // stopped the service themselves.
            if (m_pService != nullptr)
            {
                m_pService->StopConfig();
                // The supplier was initialized with the service, so it goes while the service
                // still exists.
                m_pSupplier.reset();
                m_pService->UnregisterConfig();
                std::exchange(m_pService, nullptr)->Release();
            }
        });
    }
    void Restart()
    {
        Stop();
        Start();
    }

    // "Demo.Name", "Demo.Peers[Name=a].Port": the key of the reply.
    std::string Set(const CVornConfigObjectId& rObject, const char* pszValue, const char* pszUser = "admin")
    {
        CMixValue value;
        value.SetText(pszValue);
        // Clears the flags of the last answer, which the tests read from m_reply after the call.
        m_reply = {};
        m_reply.m_strRequester = pszUser;
        QueryCtrl<IVornConfigCtrl>("Demo")->SetValueS(rObject, value, m_reply);
        return m_reply.m_strKey.CStr();
    }
    // What is read, as text; else the key of the reply.
    std::string Request(const CVornConfigObjectId& rObject, const char* pszArguments = "",
                        const char* pszUser = "admin")
    {
        CMixValue value;
        m_reply = {};
        m_reply.m_strRequester = pszUser;
        const JxResult res = QueryCtrl<IVornConfigCtrl>("Demo")->RequestS(rObject, pszArguments, m_reply, value);
        return JxFailed(res) ? std::string(m_reply.m_strKey) : ToText(value);
    }
    static std::string ToText(const CMixValue& rValue)
    {
        std::string strText;
        if (rValue.GetValueType() != eMIX_VT_VALUEVECTOR)
        {
            CString str;
            rValue.ConvertToString(&str);
            return str.CStr();
        }
        for (const CMixValue& rElement : rValue.GetValueVector())
        {
            // An empty element leaves two blanks: a row b without address and password reads "[b
            // 5060  noOp]". Tables are vectors of rows, so the call nests.
            strText += (strText.empty() ? "" : " ") + ToText(rElement);
        }
        return "[" + strText + "]";
    }

    // Declared first, the board is there before the runners and goes after them.
    CBoardCopy m_board;
    CRunner m_model{"Model"};
    CRunner m_runner;
    CDemoService* m_pService = nullptr;
    std::unique_ptr<CDemoSupplier> m_pSupplier;
    CVornConfigRequestInfo m_reply;
};

} // namespace JxTech
