#pragma once

#include "ComponentBed/CComponentBed.h"
#include "ConfService/CConfService.h"
#include "cp_Aaa/CAaaComponent.h"
#include "cp_Cert/CCertComponent.h"
#include "cp_Conf/CConfComponent.h"

namespace JxTech
{

// "Conf" with the services that it needs.
class CConfServiceTest : public CComponentBed
{
protected:
    using enum IConfigScriptsEvents::EConfigScriptsResult;
    static constexpr uint16_t uREQUESTER = 3900;

    void SetUp() override
    {
        m_spConf = Start<IConfCtrl>("Conf", {new CAaaComponent, new CCertComponent, new CConfComponent});
        RunJob("# Whatever the start has asked for comes before this.");
    }

    IConfigScriptsEvents::EConfigScriptsResult RunUrl(const CString& rstrUrl, const char* pszUser = "admin")
    {
        static uint32_t s_uRequest = 0;
        m_spConf->TransferAndRunScriptA(uREQUESTER, ++s_uRequest, pszUser, rstrUrl);
        uint32_t uRequest = 0;
        auto eResult = eSCRIPTS_INTERNAL_ERROR;
        EXPECT_TRUE(Eventually([&] {
            GetEventDispatcher<CConfigScriptsEventDispatcher>().GetLastConfigScriptsResult(uREQUESTER, uRequest,
                                                                                           eResult);
            return uRequest == s_uRequest &&
                   m_spConf->GetRequestStateS(uREQUESTER, uRequest) == IConfCtrl::eREQUEST_NONE;
        }));
        return eResult;
    }

    IConfigScriptsEvents::EConfigScriptsResult RunJob(const std::string& rstrScript, const char* pszUser = "admin")
    {
        m_board.Write("/vorn/persistent/Users/admin/usr/job.cfg", rstrScript);
        return RunUrl("file://job.cfg", pszUser);
    }

    std::string RunAtOnce(const char* pszScript) const
    {
        CVornConfigRequestInfo reply;
        reply.m_strRequester = "admin";
        EXPECT_TRUE(Eventually([&] {
            reply.m_eSeverity = eSEV_UNDEFINED;
            m_spConf->RunScriptForRequestS(pszScript, reply);
            return !(reply.m_strKey == "SyncCalledDeniedBusy");
        }));
        return reply.m_strKey.CStr();
    }

    void RunDailyAtThree()
    {
        GetEventDispatcher<CHostEventDispatcher>().EvTimeSynchronizationChangedA(0, 0, true);
        for (const auto& [pszName, pszValue] : {std::pair{"MinSeverity", "Info"},
                                                {"ScriptsTransferPeriodicTimeUnit", "Days"},
                                                {"ScriptsTransferTimeOfDay", "3"},
                                                {"ScriptsTransferPeriodicEnable", "Enable"}})
        {
            ASSERT_EQ(Set(Object("Conf", pszName), pszValue), "CsbOkWritten");
        }
    }

    const CVornConfigObjectId m_location = Object("Conf", "ImageLocation");
    std::shared_ptr<IConfCtrl> m_spConf;
};

} // namespace JxTech
