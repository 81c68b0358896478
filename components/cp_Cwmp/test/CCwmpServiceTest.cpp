#include "cp_Cwmp/CCwmpService.h"

#include "ComponentBed/CComponentBed.h"
#include "Config/ReplaceFile.h"
#include "LanguageEngine/IConfCtrl.h"
#include "NetLink/CNetLinkManager.h"
#include "Services/IAaaCtrl.h"
#include "Services/ICertCtrl.h"
#include "Services/ICwmpCtrl.h"
#include "Services/IDhcpClientCtrl.h"
#include "Services/IFpuCtrl.h"
#include "Services/IHocCtrl.h"
#include "cp_Cwmp/CCwmpComponent.h"
#include "cp_Cwmp/CwmpBase.h"

#include <deque>

namespace JxTech
{

namespace
{

using enum ICwmpClientCtrl::ECommandResult;

// What the service has asked of its clients and its neighbours, in order.
class CJournal
{
public:
    void Add(const CString& rstrEntry)
    {
        CMutexLock lock(m_mutex);
        m_entries.push_back(rstrEntry.CStr());
        m_semEntries.Signal();
    }
    std::string Next(uint64_t uWaitMs = uPATIENCE_MS)
    {
        if (!m_semEntries.Wait(uWaitMs))
        {
            return "";
        }
        CMutexLock lock(m_mutex);
        const std::string strNext = m_entries.front();
        m_entries.pop_front();
        return strNext;
    }

    ICwmpClientCtrl::SStart m_stStart;   // Of the last client.
    std::atomic<bool> m_bLeaving{false}; // Clients report their stop by themselves.

private:
    CMutex m_mutex;
    CSemaphore m_semEntries{0, 1000};
    std::deque<std::string> m_entries;
};
CJournal* g_pJournal = nullptr;

class CRecordingClient final : public CEComDelegatingUnknown, public ICwmpClientCtrl
{
public:
    JX_ECOM_UNKNOWN
    explicit CRecordingClient(IEComUnknown* pOuter) : CEComDelegatingUnknown(pOuter) {}

private:
    JxResult NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface) override
    {
        return OfferIf<ICwmpClientCtrl>(this, riid, ppInterface) ? resS_OK : resFE_FAIL;
    }
    void StartA(const SStart& rst) override
    {
        m_spMgr = rst.m_spMgr;
        g_pJournal->m_stStart = rst;
        g_pJournal->Add("start " + rst.m_mapParameters.at("Device.ManagementServer.URL").m_strValue);
    }
    void StopA() override { g_pJournal->m_bLeaving ? m_spMgr->EvClientStoppedA() : g_pJournal->Add("stop"); }
    void UpdateParameterValueA(const CString&, const SParameterValue&) override {}
    void SetTraceLevelA(int) override {}

    std::shared_ptr<ICwmpClientMgr> m_spMgr;
};

struct SHoc final : IHocCtrl
{
    void GetManagementInterfaceS(CString& rstrName) override { rstrName = "Lan"; }
    void GetAutomaticConfigurationInterfaceS(CString& rstrName, uint8_t) override { rstrName = "Uplink"; }
    void GetHostNameS(CString&) override {}
    void GetDomainNameS(CString&) override {}
    void GetHttpUserAgentS(CString&) override {}
};

struct SDhcp final : IDhcpClientCtrl
{
    void RestartDhcpClientA(const CString& rstrNetwork) override { g_pJournal->Add("DHCP on " + rstrNetwork); }
};

struct SFpu final : IFpuCtrl
{
    void StartInstallationA(uint16_t, uint32_t, const CString& rstrUrl, bool, bool) override
    {
        g_pJournal->Add("install " + rstrUrl);
    }
    bool GetCurrentInstallationRequestS(uint16_t&, uint32_t&) override { return false; }
    void GetInstalledMfpS(CVector<SMfpId>&) override {}
    void GetProductSeriesS(CString&) override {}
};

struct SCert final : ICertCtrl
{
    void GetHostCertificateFileNamesS(CVector<CCertificate>& rvec, bool, CVector<CString>*) override
    {
        for (unsigned u = m_uAuthorities; u > 0; --u)
        {
            rvec.Append(CCertificate());
        }
    }
    void GetHostCertificateS(CVector<CCertificate>&, bool, unsigned, unsigned) override {}
    void GetHostCertificatePathS(CVector<CString>&, bool, unsigned, unsigned) override {}
    void GetHostCertificateChainsS(CVector<CCertificateChain>&, unsigned, unsigned) override {}
    void GetIssuedCertificateOcspUrlS(const CCertificate&, CString&) override {}
    void StoreCertificateS(const CString&, const CBlob&, ECertificateType, CVornConfigRequestInfo&) override {}
    void DeleteCertificate(const CString&, ECertificateType) override {}
    bool IsDownloadingS(CVornConfigRequestInfo&) override { return false; }

    std::atomic<unsigned> m_uAuthorities{0};
};

class CNeighbours final : public CVornComponent
{
public:
    CNeighbours() { Initialize("CP_Neighbours", 1, 1); }

private:
    void CreateServices() override
    {
        constexpr std::pair<const char*, uint16_t> aSERVICES[] = {{"Aaa", 1000}, {"Bni", 200}, {"Conf", 800},
                                                                  {"Fpu", 1300}, {"Hoc", 700}, {"Cert", 2300}};
        for (const auto& [pszName, uKey] : aSERVICES)
        {
            (new CVornService)->Initialize({pszName, uKey, this});
        }
    }
};

class CCwmpServiceTest : public CComponentBed
{
protected:
    void SetUp() override
    {
        g_pJournal = &m_journal;
        RegisterECom(CLSID_CCwmpDimarkClient, &CreateEComObject<CRecordingClient>);
        for (const auto& [pszName, spCtrl] : m_aNeighbours)
        {
            CVornRegistry::Instance()->RegisterCtrlInterface(pszName, spCtrl);
        }
        auto& rUsers = GetEventDispatcher<CUsersConfigEventDispatcher>();
        rUsers.SetUserAccessRight("admin", true, IUsersConfigEvents::eRIGHTS_READ_WRITE);
        rUsers.SetUserAccessRight("admin", false, IUsersConfigEvents::eRIGHTS_READ_WRITE);
        rUsers.SetUserAccessRight("ann", false, IUsersConfigEvents::eRIGHTS_READ_WRITE);
        CNetLinkManager::Instance()->AddNetworkInfo("Lan", CSocketAddr("10.0.0.1"), 24, 1);
        GetEventDispatcher<CHostEventDispatcher>().EvTimeSynchronizationChangedA(0, 0, false);
        Learn("");
    }
    void TearDown() override
    {
        StopUnit();
        for (const auto& [pszName, spCtrl] : m_aNeighbours)
        {
            CVornRegistry::Instance()->UnregisterCtrlInterface(pszName);
        }
        UnregisterECom(CLSID_CCwmpDimarkClient);
        g_stCwmpTimes = {};
    }

    void StartUnit()
    {
        m_journal.m_bLeaving = false;
        Start<ICwmpCtrl>("Cwmp", {new CNeighbours, new CCwmpComponent});
    }
    void StopUnit()
    {
        m_journal.m_bLeaving = true;
        Stop();
    }
    static void SetStaticUrl(const char* pszUrl)
    {
        EXPECT_EQ(Set(Object("Cwmp", "AcsStaticUrl"), pszUrl), "CsbOkWritten");
        EXPECT_EQ(Set(Object("Cwmp", "AcsUrlConfigSource"), "Static"), "CsbOkWritten");
    }
    static void Learn(std::string_view url)
    {
        CMap<uint8_t, CBlob> mapOptions;
        mapOptions.Insert(uint8_t{1}, CBlob(url.data(), url.size()));
        GetEventDispatcher<CAutoConfigEventDispatcher>().SetVendorOptionsReceived("Uplink", mapOptions);
        GetEventDispatcher<CAutoConfigEventDispatcher>().EvVendorOptionsReceivedA("Uplink");
    }

    ICwmpClientMgr& Mgr() const { return *m_journal.m_stStart.m_spMgr; }
    void ExpectStart(const std::string& rstrUrl, JxResult res = resS_OK)
    {
        ASSERT_EQ(m_journal.Next(), "start " + rstrUrl);
        std::shared_ptr(m_journal.m_stStart.m_spMgr)->EvClientStartedA(res);
    }
    void ExpectStop()
    {
        ASSERT_EQ(m_journal.Next(), "stop");
        std::shared_ptr(m_journal.m_stStart.m_spMgr)->EvClientStoppedA();
    }
    void ExpectNothing()
    {
        Get(Object("Cwmp", "Username")); // Behind all that it has been told.
        EXPECT_EQ(m_journal.Next(0), "");
    }
    void Download(const char* pszKey, const char* pszUrl, const char* pszUser = "", const char* pszPassword = "")
    {
        Mgr().EvDownloadRequestedA(pszKey, {ICwmpClientMgr::eFILE_FIRMWARE, pszUrl, pszUser, pszPassword});
    }
    std::pair<int, int> Status(const char* pszKey)
    {
        const ICwmpClientMgr::STransferStatus st = Mgr().GetTransferStatusS(pszKey);
        return {st.m_eState, st.m_eFault};
    }

    CJournal m_journal;
    const std::shared_ptr<SCert> m_spCert = std::make_shared<SCert>();
    const std::pair<const char*, std::shared_ptr<IVornCtrl>> m_aNeighbours[6] = {
        {"Hoc/IHocCtrl", std::make_shared<SHoc>()},
        {"Bni/IDhcpClientCtrl", std::make_shared<SDhcp>()},
        {"Fpu/IFpuCtrl", std::make_shared<SFpu>()},
        {"Aaa/IAaaCtrl", std::make_shared<CAaaCtrlSerializer>()},
        {"Conf/IConfCtrl", std::make_shared<CConfCtrlSerializer>()},
        {"Cert/ICertCtrl", m_spCert}};
};

} // namespace

TEST_F(CCwmpServiceTest, RunsAClientWhileItHasAServerAndAnAddress)
{
    StartUnit();
    Learn("telnet://acs");
    ExpectNothing();
    Learn(std::string_view("http://acs\0", 11));
    ExpectStart("http://acs");
    EXPECT_EQ(m_journal.m_stStart.m_listeningAddress, CSocketAddr("10.0.0.1", 7547));
    Learn("http://acs");
    ExpectNothing();

    Mgr().EvClientDeadA();
    ExpectStop();
    ASSERT_EQ(m_journal.Next(), "start http://acs");
    GetEventDispatcher<CHostConfigEventDispatcher>().EvManagementInterfaceChangedA("Nowhere");
    ExpectNothing(); // Not before it has reported its start.
    Mgr().EvClientStartedA(resS_OK);
    ExpectStop();
    ExpectNothing();
    EXPECT_EQ(Mgr().SetParameterValueS("Device.ManagementServer.Username", {}), eINTERNAL_ERROR);
}

TEST_F(CCwmpServiceTest, OnlyAdministratorsNameTheServer)
{
    StartUnit();
    EXPECT_EQ(Set(Object("Cwmp", "AcsStaticUrl"), "http://mine", "ann"), "CsbErrWriteForbidden");
    EXPECT_EQ(Set(Object("Cwmp", "AcsUrlConfigSource"), "Static", "ann"), "CsbErrWriteForbidden");
    EXPECT_EQ(Set(Object("Cwmp", "Username"), "unit", "ann"), "CsbOkWritten");
    EXPECT_EQ(Set(Object("Cwmp", "Password"), "secret"), "CsbOkWritten");
    EXPECT_NE(Get(Object("Cwmp", "Password"), "ann"), "secret");
    EXPECT_EQ(Set(Object("Cwmp", "AcsStaticUrl"), "http://unit:secret@acs"), "CsbOkWritten");
    EXPECT_NE(Get(Object("Cwmp", "AcsStaticUrl"), "ann"), "http://unit:secret@acs");
}

TEST_F(CCwmpServiceTest, TellsWhyASettingIsRefused)
{
    constexpr const char* aapszCASES[][3] = {{"AcsStaticUrl", "ftp://acs", "CsbErrRange"},
                                             {"PeriodicInformTime", "2026-01-01 00:00:00Z", "CsbErrRange"},
                                             {"Tr111StunServerHost", "stun:65536", "CsbErrSyntax"},
                                             {"Tr111StunKeepAlivePeriod", "30-60", "CsbErrSyntax"}};
    StartUnit();
    for (const auto& [pszName, pszValue, pszReply] : aapszCASES)
    {
        EXPECT_EQ(Set(Object("Cwmp", pszName), pszValue), pszReply) << pszName;
    }
}

TEST_F(CCwmpServiceTest, WaitsBeforeItTriesAnotherClient)
{
    g_stCwmpTimes.m_uRetryMs = 10 * uPATIENCE_MS;
    StartUnit();
    SetStaticUrl("http://acs");
    ExpectStart("http://acs", resFE_FAIL);
    ExpectNothing();

    g_stCwmpTimes.m_uRetryMs = 20;
    Set(Object("Cwmp", "ListeningPort"), "8000");
    ExpectStart("http://acs");
    Mgr().EvClientErrorA();
    ExpectStop();
    ExpectStart("http://acs", resFE_FAIL);
    ExpectStart("http://acs");
}

TEST_F(CCwmpServiceTest, HttpsNeedsTheTimeAndAnAuthority)
{
    const auto trust = [&](unsigned uAuthorities) {
        m_spCert->m_uAuthorities = uAuthorities;
        GetEventDispatcher<CCertificateEventDispatcher>().EvCertificateChangedA("ca",
                                                                                ICertificateEvents::eOTHER_CERTIFICATE);
    };
    StartUnit();
    SetStaticUrl("HTTPS://acs");
    trust(1);
    ExpectNothing();
    GetEventDispatcher<CHostEventDispatcher>().EvTimeSynchronizationChangedA(0, 0, true);
    ExpectStart("HTTPS://acs");
    GetEventDispatcher<CCertificateEventDispatcher>().EvCertificateChangedA("own",
                                                                            ICertificateEvents::eHOST_CERTIFICATE);
    ExpectNothing();
    trust(2);
    ExpectStop();
    ExpectStart("HTTPS://acs");
    EXPECT_EQ(m_journal.m_stStart.m_vecAuthorities.GetSize(), 2u);
    trust(0);
    ExpectStop();
    ExpectNothing();
}

TEST_F(CCwmpServiceTest, FallsBackToDhcpOnlyWhenItsFirstServerCameFromThere)
{
    StartUnit();
    Learn("http://learned");
    ExpectStart("http://learned");
    SetStaticUrl("http://static");
    ExpectStop();
    ExpectStart("http://static");
    Mgr().EvAcsSessionStatusA(true, "http://static");
    ExpectNothing();

    EXPECT_EQ(Mgr().SetParameterValueS("Device.ManagementServer.URL", {}), eSUCCESS);
    ExpectStop();
    ExpectStart("http://learned");
    Mgr().EvAcsSessionStatusA(false, "http://learned");
    SetStaticUrl("http://static");
    ExpectStop();
    ExpectStart("http://static");
    g_stCwmpTimes.m_uDhcpRestartMs = 20;
    Mgr().EvAcsSessionStatusA(true, "http://static");
    ExpectStop();
    ExpectStart("http://learned");
    Mgr().EvAcsSessionStatusA(true, "http://learned");
    EXPECT_EQ(m_journal.Next(), "DHCP on Uplink");
    EXPECT_EQ(m_journal.Next(), "DHCP on Uplink");

    GetEventDispatcher<CAutoConfigEventDispatcher>().SetVendorOptionsReceived("Uplink", {});
    std::string strNext = m_journal.Next();
    for (unsigned u = 0; u < 100 && strNext == "DHCP on Uplink"; ++u)
    {
        strNext = m_journal.Next();
    }
    ASSERT_EQ(strNext, "stop");
    std::shared_ptr(m_journal.m_stStart.m_spMgr)->EvClientStoppedA();
    ExpectStart("http://static");
}

TEST_F(CCwmpServiceTest, AttributesLastUntilTheServerIsAnother)
{
    constexpr char szNAME[] = "Device.DeviceInfo.UpTime";
    const auto getNotification = [&] { return m_journal.m_stStart.m_mapParameters.at(szNAME).m_uNotification; };
    StartUnit();
    Learn("http://one");
    ExpectStart("http://one");
    Mgr().EvAcsSessionStatusA(false, "http://one");
    EXPECT_EQ(Mgr().SetParameterAttributesS(szNAME, 1), eSUCCESS);
    EXPECT_EQ(Mgr().SetParameterAttributesS("Device.Nothing", 1), eINVALID_PARAMETER_NAME);

    StopUnit();
    StartUnit();
    ExpectStart("http://one");
    EXPECT_EQ(getNotification(), 9u);
    EXPECT_FALSE(m_journal.m_stStart.m_bEraseEvents);
    Learn("http://two");
    ExpectStop();
    ExpectStart("http://two");
    EXPECT_EQ(getNotification(), 8u);
    EXPECT_TRUE(m_journal.m_stStart.m_bEraseEvents);
}

TEST_F(CCwmpServiceTest, DownloadsRunInTurnAndTheirResultsOutlastAReboot)
{
    auto& rFirmware = GetEventDispatcher<CFirmwarePackEventDispatcher>();
    StartUnit();
    Learn("http://acs");
    ExpectStart("http://acs");
    Download("a", "ftp://files/a", "me", "12/ss");
    Download("bad", "files/b");
    Download("c", "ftp://files/c", "me");
    EXPECT_EQ(m_journal.Next(), "install ftp://me:12%2Fss@files/a");
    rFirmware.EvInstallOperationResultA(IFirmwarePackEvents::eINSTALL_SUCCESS, 800, 1);
    EXPECT_EQ(Status("a"), std::pair(0, 0));

    rFirmware.EvInstallOperationResultA(IFirmwarePackEvents::eINSTALL_NOT_GENUINE, uCWMP_SERVICE, 1);
    EXPECT_EQ(m_journal.Next(), "install ftp://me@files/c");
    EXPECT_EQ(Status("a"), std::pair(1, 9018));
    EXPECT_EQ(Status("a"), std::pair(2, 9002));

    StopUnit();
    rFirmware.EvInstallOperationResultA(IFirmwarePackEvents::eINSTALL_SUCCESS, uCWMP_SERVICE, 3);
    StartUnit();
    ExpectStart("http://acs");
    EXPECT_EQ(Status("bad"), std::pair(1, 9013));
    EXPECT_EQ(Status("c"), std::pair(1, 0));
    Mgr().EvDownloadRequestedA("script", {ICwmpClientMgr::eFILE_CONFIGURATION, "ftp://files/script", "", ""});
    EXPECT_EQ(Status("script"), std::pair(0, 0));
    StopUnit();
    GetEventDispatcher<CConfigScriptsEventDispatcher>().EvConfigScriptsResultA(uCWMP_SERVICE, 4,
                                                                               IConfigScriptsEvents::eSCRIPTS_SUCCESS);
    StartUnit();
    ExpectStart("http://acs");
    EXPECT_EQ(Status("script"), std::pair(1, 0));

    // Of this one nobody knows anything afterwards.
    Download("d", "ftp://me:secret@files/d");
    EXPECT_EQ(m_journal.Next(), "install ftp://me:secret@files/d");
    StopUnit();
    std::string strSaved;
    EXPECT_TRUE(ReadWholeFile("/vorn/persistent/Services/Cwmp/var/database.cfg", strSaved));
    EXPECT_EQ(strSaved.find("secret"), strSaved.npos);
    StartUnit();
    ExpectStart("http://acs");
    EXPECT_EQ(Status("d"), std::pair(2, 9002));
}

} // namespace JxTech
