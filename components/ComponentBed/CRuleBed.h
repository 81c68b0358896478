#pragma once

#include "ComponentBed/CComponentBed.h"
#include "EthDevice/IEthDevicesCtrl.h"
#include "Events/IIfTableEvents.h"
#include "NetLink/CNetLinkManager.h"
#include "platform/testing/COwnNetwork.h"

#include <regex>
#include <set>

namespace JxTech
{

// For the components that program the kernel from tables of rules: in a network of the test's own, whose networks the
// test brings and takes.
class CRuleBed : public CComponentBed
{
protected:
    void SetUp() override
    {
        if (!ms_network.IsEntered())
        {
            GTEST_SKIP() << "This machine refuses a network namespace.";
        }
        GetEventDispatcher<CUsersConfigEventDispatcher>().SetUserAccessRight("admin", false,
                                                                             IUsersConfigEvents::eRIGHTS_READ_WRITE);
        CVornRegistry::Instance()->RegisterCtrlInterface("Dcm/IEthDevicesCtrl", m_spDevices);
    }

    void TearDown() override
    {
        Stop();
        CVornRegistry::Instance()->UnregisterCtrlInterface("Dcm/IEthDevicesCtrl");
        while (!m_setNetworks.empty())
        {
            RemoveNetwork(std::string(*m_setNetworks.begin()));
        }
    }

    void Start(CVornComponent* pComponent, std::initializer_list<std::string> services)
    {
        CComponentBed::Start<IVornConfigCtrl>(services.begin()->c_str(), {pComponent});
        for (const std::string& rstrService : services)
        {
            ASSERT_TRUE(
                Eventually([&] { return Ask("Scm.ServicesInfo[Name=" + rstrService + "].ExecState") == "Started"; }));
        }
    }

    // A line as in a script. Answers what it has read, a table without its titles as "1,a,b;2,c,d;"; or else the key of
    // the refusal, or nothing.
    static std::string Ask(const std::string& rstrLine, bool bValidateOnly = false)
    {
        static const std::regex s_line(R"((\w+)\.(\w+)(?:\[(.*)\])?(?:\.(\w+))?(?:=(.*))?)");
        std::smatch match;
        std::regex_match(rstrLine, match, s_line);
        const CVornConfigObjectId object{CString(match.str(1)), CString(match.str(2)), CString(match.str(4)),
                                         CString(match.str(3))};
        const auto spService = QueryCtrl<IVornConfigCtrl>(object.m_strService);
        if (spService == nullptr)
        {
            return "not running";
        }
        CVornConfigRequestInfo reply;
        reply.m_strRequester = "admin";
        reply.m_bValidateOnly = bValidateOnly;
        CMixValue written;
        CMixValue read;
        written.SetText(match.str(5));
        read.SetText("");
        const JxResult res = match[5].matched ? spService->SetValueS(object, written, reply)
                                              : spService->RequestS(object, {}, reply, read);
        return JxFailed(res) ? reply.m_strKey.CStr() : Show(read);
    }

    static void Do(const std::string& rstrLine) { EXPECT_EQ(Ask(rstrLine), "") << rstrLine; }

    // "Lfw.LocalRules[Priority=1]", "Protocol=Tcp DestinationPort=22"
    static void Fill(const std::string& rstrRow, const std::string& rstrSettings)
    {
        std::istringstream settings(rstrSettings);
        for (std::string strSetting; settings >> strSetting;)
        {
            Do(rstrRow + '.' + strSetting);
        }
    }

    // With the prefix length 24. Requests that follow find the event served.
    void AddNetwork(const std::string& rstrName, const char* pszLink, const char* pszAddress)
    {
        CSocketAddr address;
        address.SetAddress(pszAddress, 0, CSocketAddr::eBASE_BY_PREFIX, true);
        int nIfIndex = -1;
        ASSERT_TRUE(CNetLinkManager::Instance()->GetLinkIfIndex(pszLink, nIfIndex));
        ASSERT_TRUE(CNetLinkManager::Instance()->AddNetwork(nIfIndex, address, 24, CString(rstrName)));
        m_setNetworks.insert(rstrName);
        GetEventDispatcher<CIfTableEventDispatcher>().EvNetworkAddedA(nIfIndex, address, CString(rstrName));
    }

    void RemoveNetwork(const std::string& rstrName)
    {
        m_setNetworks.erase(rstrName);
        CSocketAddr address;
        CNetLinkManager::Instance()->GetNetworkIpAddr(CString(rstrName), address);
        CNetLinkManager::Instance()->RemoveNetwork(CString(rstrName));
        GetEventDispatcher<CIfTableEventDispatcher>().EvNetworkRemovedA(0, address, CString(rstrName));
    }

    struct SDevices final : IEthDevicesCtrl
    {
        void GetPortsInfoS(CVector<SPortInfo>&) override {}
        void GetNumberOfPortsS(uint32_t&) override {}
        void GetLinksInfoS(CVector<SLinkInfo>&) override {}
        void GetNumberOfLinksS(uint32_t& ruCount) override { ruCount = m_uLinks; }

        uint32_t m_uLinks = 2;
    };
    const std::shared_ptr<SDevices> m_spDevices = std::make_shared<SDevices>();

private:
    static std::string Show(const CMixValue& rValue)
    {
        CString strText;
        if (rValue.GetValueType() != eMIX_VT_VALUEVECTOR)
        {
            rValue.ConvertToString(&strText);
            return strText.CStr();
        }
        std::string strRows;
        for (unsigned u = 1; u < rValue.GetValueVector().GetSize(); ++u)
        {
            for (const CMixValue& rCell : rValue.GetValueVector()[u]->GetValueVector())
            {
                strRows += Show(rCell) + ',';
            }
            strRows.back() = ';';
        }
        return strRows;
    }

    static inline const COwnNetwork ms_network;
    std::set<std::string> m_setNetworks;
};

} // namespace JxTech
