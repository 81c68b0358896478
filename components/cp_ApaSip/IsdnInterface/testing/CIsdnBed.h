#pragma once

#include "CallManager/testing/CCallBed.h"
#include "CallRouter/CCallRouter.h"
#include "Csb/CVornThread.h"
#include "IsdnIe/CIsdnIeChannelIdentification.h"
#include "IsdnIe/IndicatorIes.h"
#include "IsdnIe/TextIes.h"
#include "IsdnInterface/CIsdnMultiplexer.h"
#include "TelIf/CIsdnEventMultiplexer.h"

namespace JxTech
{

// The multiplexer with one line, a BRI terminal unless m_config is changed before Start, between a phone and a stack
// that writes down what it is asked. Only numbers of four digits may be called. Link CallManager_testing, CallRouter
// and libs_testing.
class CIsdnBed : public IIsdnInterfaceProvision,
                 ICallServicesProvision,
                 IIsdnInterfaceEvent,
                 protected IIsdnCtrl,
                 ITelephonyLineStatusManager,
                 IIsdnCCbMessage
{
public:
    using C = CIsdnInterfaceConfig;

    CIsdnBed()
    {
        m_config.m_eIfType = eISDN_IF_TYPE_BRI;
        m_config.m_eSwitchType = eSWITCH_DSS1_BRI;
        m_config.m_eConnectionType = C::ePOINT_TO_POINT;
        m_config.m_eEndpointType = C::eUSER_SIDE;
        m_config.m_eLocation = eLOCATION_USER;
        m_config.m_bInbandToneGeneration = m_config.m_bOverlapDialing = m_config.m_bSendingComplete = true;
        m_config.m_stCalling.m_bPresent = m_config.m_bCallingSiByContext = m_config.m_stProgressIn.m_bSetup = true;
        m_config.m_vecLineChannels = {0, 1};
        m_thread.Activate("IsdnMultiplexer", 0);

        CCallRouteRule route;
        route.m_vecSources = {GetCallInterfaceId(1)};
        route.m_destination = m_rPhone.m_id;
        SRoutingRules stRules;
        stRules.m_routes.AppendRule(std::move(route));
        m_router.ReplaceRules(std::move(stRules));
        m_bed.m_spManager->RegisterCallRouter(&m_router);
    }

    static CIsdnIeChannelIdentification Channel(int nChannel)
    {
        CIsdnIeChannelIdentification id;
        id.m_bExclusive = true;
        id.AddChannelSet(nChannel);
        return id;
    }

    static CIsdnIeCalledPartyNumber Called(const char* pszDigits)
    {
        CIsdnIeCalledPartyNumber number;
        number.SetDigits(pszDigits);
        return number;
    }

    void Start()
    {
        m_pMux = new CIsdnMultiplexer({*this, *this, *this, *this, *this}, m_eventMux);
        m_pMux->Activate(CEComPtr<IEComUnknown>::Attach(m_thread.GetIEComUnknown()).Get(), {m_config}, this);
    }

    void Stop()
    {
        m_pMux->TerminateS();
        m_pMux->Release();
        m_thread.Deactivate();
        m_bed.m_spManager->UnregisterCallRouter(&m_router);
        m_bed.Heard();
    }

    // Each answers what has gone down to the stack: "Reject Request 28".
    std::string Sent()
    {
        for (int nRound = 0; nRound < 3; ++nRound)
        {
            m_thread.OnThread([] {});
            m_bed.Heard();
        }
        return m_thread.OnThread([this] { return std::exchange(m_strSent, {}); });
    }

    std::string Dial(bool bLedByPeer = false)
    {
        CCallProperties calling;
        CCallProperties called;
        calling.SetPropertyStr(uCP_E164, "101");
        calling.SetPropertyInt(uCP_LED_BY_PEER, bLedByPeer);
        called.SetPropertyStr(uCP_E164, "1001");
        {
            const CCallTableLock table = m_bed.LockTable();
            CCall& rCall = *table->CreateCall(m_rPhone.m_id, calling, called);
            rCall.GetDstCallPeer()->SetInterfaceId(GetCallInterfaceId(1));
            m_rPhone.m_uCallId = rCall.GetSrcCallId();
            m_uCallId = rCall.GetDstCallId();
        }
        m_pMux->CallSetup(m_uCallId);
        const std::string strSent = Sent();
        m_call = m_last.m_call;
        return strSent;
    }

    template <typename... TIes>
    std::string Up(EIsdnPrimitive ePrimitive, TIes... ies)
    {
        m_pMux->SendCCbMessage({m_call, ePrimitive, CIsdnIes(ies...)});
        return Sent();
    }

    void Connect()
    {
        Start();
        Dial();
        Up(eISDN_SETUP_CONFIRM, Channel(0));
    }

    std::string Tell(std::unique_ptr<ICallMessageInfo> pInfo)
    {
        m_pMux->CallMessage(m_uCallId, std::move(pInfo));
        return Sent();
    }

    struct SThread : CVornThread
    {
        using CVornThread::OnThread;
    };

    CCallRouter m_router;
    CCallBed m_bed;
    CCallBed::CLine& m_rPhone = m_bed.AddLine("A");
    SThread m_thread;
    CIsdnEventMultiplexer m_eventMux;
    C m_config;
    CIsdnMultiplexer* m_pMux = nullptr;
    CIsdnCCbCall m_call{0, 5, eISDN_INBOUND};
    CIsdnCCbMessage m_last{{}, eISDN_ABORT_INDICATION};
    unsigned m_uCallId = 0;
    std::string m_strSent;
    std::set<unsigned> m_reserved;
    std::map<unsigned, int> m_states;
    bool m_bLineReady = false;
    std::optional<CToneProfile::EEndPointTone> m_eTone; // That plays.
    EAllocation m_eAllocation = eASCENDING;

private:
    void SendCCbMessage(CIsdnCCbMessage message) override
    {
        const auto* const pCause = message.m_ies.GetIe<CIsdnIeCause>();
        m_strSent += (m_strSent.empty() ? "" : ", ") +
                     std::string(CIsdnCCbMessage::ConvertPrimitiveToText(message.m_ePrimitive)) +
                     (pCause ? ' ' + std::to_string(pCause->m_eValue) : "");
        m_last = std::move(message);
    }

    CCallInterfaceId GetCallInterfaceId(unsigned) override { return {"Bri1", CCallInterfaceId::nINT_TYPE_ISDN}; }
    std::vector<SBearerChannelInfo> GetBearerChannelInfos(unsigned) override
    {
        std::vector<SBearerChannelInfo> vecInfos;
        for (const unsigned uChannel : m_config.m_vecLineChannels)
        {
            const unsigned uNumber = vecInfos.size() + 1;
            vecInfos.push_back({0, uNumber, uChannel, uNumber, CString("Bri1/" + std::to_string(uNumber))});
        }
        return vecInfos;
    }
    void SetBChannelState(unsigned, unsigned uBChannel, EBChanState eState) override { m_states[uBChannel] = eState; }
    void SetPhysicalLinkState(unsigned, bool bUp) override { m_bLineReady = bUp; }
    bool ReserveChannel(unsigned uEndpoint, bool) override { return m_reserved.insert(uEndpoint).second; }
    void FreeChannel(unsigned uEndpoint) override { m_reserved.erase(uEndpoint); }
    void StartToneA(unsigned uEndpoint, CToneProfile::EEndPointTone eTone, bool, bool) override
    {
        StopToneA(uEndpoint);
        m_eTone = eTone;
    }
    void StopToneA(unsigned uEndpoint) override
    {
        JX_ASSERT(m_reserved.contains(uEndpoint));
        m_eTone.reset();
    }
    void GetAllowedCallRules(const CCallInterfaceId&, std::vector<SAllowedCallRule>& rvecRules) override
    {
        rvecRules = {{{}, "x", ""}};
        rvecRules.front().m_digitMap.Set("xxxx");
    }
    EAllocation GetChannelAllocationStrategy(unsigned) override { return m_eAllocation; }
    bool IsServiceEnabled(const CCallInterfaceId&, EService eService) override { return eService == eSERVICE_HOLD; }
    unsigned GetTimeout(const CCallInterfaceId&, ETimeout) override { return 60'000; }

    std::vector<C> GetInterfaceConfigs() override { return {}; }
    bool IsLineFramingUp(unsigned) override { return true; }
    unsigned AddStateChangeObserver(IIsdnStateChangeObserver*) override { return 0; }
    void RemoveStateChangeObserver(unsigned) override {}
    bool ApplyDeviceConfig(const C&) override { return true; }
    bool SaveDeviceConfig(const C&) override { return true; }
    void GetServiceTarget(const CCallInterfaceId&, EService, CCallProperties&) override {}
    void GetRefuseCallRules(const CCallInterfaceId&, std::vector<SRefuseCallRule>&) override {}
    void GetVoiceInfoRules(const CCallInterfaceId&, std::vector<SVoiceInfoRule>&) override {}
    void GetConfigRules(const CCallInterfaceId&, std::vector<SConfigRule>&) override {}
    bool GetConfigRule(const CCallInterfaceId&, EConfigRuleType, SConfigRule&) override { return false; }
    bool IsEmergencyCallWithoutServices() override { return false; }
    void NotifyEvent(uint32_t, TArguments) override {}
    void DialDtmfStringA(unsigned, const char* pszDigits, unsigned, unsigned, unsigned) override
    {
        m_strSent += pszDigits;
    }
    void StopDialDtmfStringA(unsigned) override {}
    void StartMusicOnHoldA(unsigned) override {}
    void StopMusicOnHoldA(unsigned) override {}
    bool SetIsdnMgr(IIsdnMgr*, const unsigned*) override { return true; }
    void SetDigitTypeA(unsigned, EDigitType) override {}
    void StartCallWaitingToneA(unsigned, const CCallerIdInfo*) override {}
    void StopToneS(unsigned) override {}
    void SetLineInUseA(const CCallInterfaceId&, bool) override {}
    void SetLineReadyA(const CCallInterfaceId&, bool) override {}
};

} // namespace JxTech
