// What call control and the services ask of the line engine: each request goes to its endpoint, on the own thread.

#include "Basic/JxAssert.h"
#include "Dim/Dim.h"
#include "EndPoints/CIsdnEndPoint.h"
#include "EndPoints/CPotsEndPoint.h"
#include "LineEngine/CLineEngine.h"
#include "LineEngine/CMohStream.h"

#include <functional>

#define EngineTrace(level, ...) VornDiagnosticTrace(ePACKAGE_LINE_ENGINE, level, __VA_ARGS__)

namespace JxTech
{

namespace
{

constexpr size_t uMAX_DIAL_STRING = 29;

// The sides of a DSP channel.
constexpr bool bLINE = false;
constexpr bool bNETWORK = true;

// The line and the first call, which are on channel A, each with the second call on channel B.
std::array<DIM_TCID_PAIR, 4> GetConferencePaths(uint16_t uA, uint16_t uB)
{
    return {{{uA, bNETWORK, uB, bNETWORK},
             {uB, bNETWORK, uA, bNETWORK},
             {uA, bLINE, uB, bNETWORK},
             {uB, bNETWORK, uA, bLINE}}};
}

CEndPoint::EMuting ToMuting(bool bSet, bool bMute)
{
    return !bSet ? CEndPoint::eUNCHANGED : bMute ? CEndPoint::eMUTED : CEndPoint::eOPEN;
}

bool CheckConference(bool bHolds, const char* pszVerb, unsigned uFirst, unsigned uSecond, const char* pszOtherwise)
{
    if (!JX_ASSERT_MSG(bHolds, pszOtherwise))
    {
        EngineTrace(eTRACE_ERROR, "Cannot %s conference for endpoints EP%d and EP%d. %s", pszVerb, uFirst, uSecond,
                    pszOtherwise);
    }
    return bHolds;
}

} // namespace

bool CLineEngine::IsEndPointNumber(unsigned uEndPointNumber) const
{
    return JX_ASSERT(uEndPointNumber != 0 && uEndPointNumber <= GetTotalUsableChannelCount());
}

CEndPoint* CLineEngine::FindReserved(unsigned uEndPointNumber, const char* pszHandler) const
{
    CEndPoint* pEndPoint = FindEndPoint(uEndPointNumber);
    if (pszHandler != nullptr && (pEndPoint == nullptr || !pEndPoint->IsChannelOpen()))
    {
        EngineTrace(eTRACE_WARNING, "EP%d %s trying to use non-reserved endpoint", uEndPointNumber, pszHandler);
    }
    return pEndPoint;
}

template <typename TCall>
void CLineEngine::PostToEndPoint(unsigned uEndPointNumber, const char* pszHandler, TCall call)
{
    if (IsEndPointNumber(uEndPointNumber))
    {
        PostToThread([this, uEndPointNumber, pszHandler, call = std::move(call)] {
            if (CEndPoint* pEndPoint = FindReserved(uEndPointNumber, pszHandler))
            {
                call(*pEndPoint);
            }
        });
    }
}

template <typename TCall>
void CLineEngine::PostToPair(unsigned uFirst, unsigned uSecond, const char* pszHandler, TCall call)
{
    PostToThread([=, this] {
        CEndPoint* pFirst = FindReserved(uFirst, pszHandler);
        CEndPoint* pSecond = FindReserved(uSecond, pszHandler);
        if (pFirst != nullptr && pSecond != nullptr)
        {
            call(*pFirst, *pSecond);
        }
    });
}

template <typename TCall>
void CLineEngine::PostSetting(TCall call)
{
    PostToThread([this, call] {
        if (m_pProvision != nullptr)
        {
            call(*m_pProvision);
        }
    });
}

// Channels

bool CLineEngine::ReserveChannel(unsigned uEndPointNumber, bool bUseReserve)
{
    return IsEndPointNumber(uEndPointNumber) && OnThread([&] {
               CEndPoint* pEndPoint = FindEndPoint(uEndPointNumber);
               if (pEndPoint == nullptr || !pEndPoint->Reserve(false, bUseReserve))
               {
                   EngineTrace(eTRACE_ERROR,
                               "EP%d Cannot reserve DSP channel. The DSP has reached its maximum process capacity or "
                               "channel already reserved.",
                               uEndPointNumber);
                   return false;
               }
               EngineTrace(eTRACE_DEBUG, "EP%d Reserved.", uEndPointNumber);
               return true;
           });
}

void CLineEngine::FreeChannel(unsigned uEndPointNumber)
{
    IsEndPointNumber(uEndPointNumber);
    OnThread([&] {
        if (CEndPoint* pEndPoint = FindEndPoint(uEndPointNumber); pEndPoint != nullptr && pEndPoint->IsChannelOpen())
        {
            m_pMohStream->Remove(static_cast<uint16_t>(uEndPointNumber));
            pEndPoint->Free();
            EngineTrace(eTRACE_DEBUG, "EP%d Released.", uEndPointNumber);
        }
    });
}

// Tones and digits

void CLineEngine::StartToneA(unsigned uEndPointNumber, CToneProfile::EEndPointTone eTone, bool bTowardsTelephony,
                             bool bTowardsPacket)
{
    PostToEndPoint(uEndPointNumber, "InternalStartToneA",
                   [=](CEndPoint& rEndPoint) { rEndPoint.PlayTone(eTone, bTowardsTelephony, bTowardsPacket); });
}

void CLineEngine::StopToneA(unsigned uEndPointNumber)
{
    PostToEndPoint(uEndPointNumber, "InternalStopToneA", [=](CEndPoint& rEndPoint) {
        EngineTrace(eTRACE_DEBUG, "EP%d StopTone", uEndPointNumber);
        rEndPoint.StopTone();
    });
}

void CLineEngine::StopToneS(unsigned uEndPointNumber)
{
    StopToneA(uEndPointNumber);
    OnThread([] {}); // Served behind it.
}

void CLineEngine::StartCallWaitingToneA(unsigned uEndPointNumber, const CCallerIdInfo* pCallId)
{
    const bool bWithCallerId = pCallId != nullptr && pCallId->IsValid();
    const char* pszHandler = bWithCallerId ? "InternalStartCallWaitingToneWithCidA" : "InternalStartCallWaitingToneA";
    PostToEndPoint(uEndPointNumber, pszHandler,
                   [=, this, given = bWithCallerId ? *pCallId : CCallerIdInfo()](CEndPoint& rEndPoint) {
                       EngineTrace(eTRACE_DEBUG, "EP%d %s", uEndPointNumber, pszHandler);
                       rEndPoint.PlayCallWaitingToneWithCid(WithDefaults(given, CCallerIdInfo::eOFFHOOK_DEFAULT));
                   });
}

void CLineEngine::DialDtmfStringA(unsigned uEndPointNumber, const char* pszDigits, unsigned uAttenuationDb,
                                  unsigned uOnMs, unsigned uOffMs)
{
    const CString strDigits = pszDigits;
    if (!JX_ASSERT(strDigits.GetSize() <= uMAX_DIAL_STRING))
    {
        EngineTrace(eTRACE_ERROR, "EP%d Dial DTMF String - DTMF string too long! (ignored)", uEndPointNumber);
        return;
    }
    PostToEndPoint(uEndPointNumber, "InternalDialDtmfStringA", [=](CEndPoint& rEndPoint) {
        EngineTrace(eTRACE_DEBUG, "EP%d Dial DTMF String \"%s\")", uEndPointNumber, strDigits.CStr());
        rEndPoint.DialDtmf(strDigits, static_cast<uint8_t>(uAttenuationDb), uOnMs, uOffMs);
    });
}

void CLineEngine::StopDialDtmfStringA(unsigned uEndPointNumber)
{
    PostToEndPoint(uEndPointNumber, "InternalStopDialDtmfA", std::mem_fn(&CEndPoint::StopDialDtmf));
}

void CLineEngine::SetDigitTypeA(unsigned uEndPointNumber, EDigitType eDigitType)
{
    PostToEndPoint(uEndPointNumber, "InternalSetDigitTypeA",
                   [=](CEndPoint& rEndPoint) { rEndPoint.SetDigitType(eDigitType); });
}

// Phones

CCallerIdInfo CLineEngine::WithDefaults(CCallerIdInfo callId, CCallerIdInfo::ETransmissionType eWhenUndefined) const
{
    if (!callId.IsValid())
    {
        return callId;
    }
    const CCountryProperty::SCallerIdKinds stKinds = m_pProvision->GetLineSettings().m_stCallerId;
    if (callId.GetModulationType() == CCallerIdInfo::eMODULATION_DEFAULT)
    {
        callId.SetModulationType(stKinds.m_eModulation);
    }
    const CCallerIdInfo::ETransmissionType eType =
        callId.GetTransmissionType() == CCallerIdInfo::eUNDEFINED ? eWhenUndefined : callId.GetTransmissionType();
    callId.SetTransmissionType(eType == CCallerIdInfo::eONHOOK_RING_DEFAULT      ? stKinds.m_eWithRing
                               : eType == CCallerIdInfo::eONHOOK_NO_RING_DEFAULT ? stKinds.m_eWithoutRing
                               : eType == CCallerIdInfo::eOFFHOOK_DEFAULT        ? stKinds.m_eOffHook
                                                                                 : eType);
    return callId;
}

void CLineEngine::StartRingA(unsigned uEndPointNumber, ERingType eRingType, const CCallerIdInfo* pCallId)
{
    if (pCallId != nullptr && pCallId->IsValid())
    {
        CCallerIdInfo callId = *pCallId;
        if (eRingType == RING_SPLASH)
        {
            callId.SetTransmissionType(CCallerIdInfo::eONHOOK_NO_RING_RING_PULSE);
        }
        DataTransmissionA(uEndPointNumber, callId, eRingType);
    }
    else if (JX_ASSERT(eRingType < RING_MAX))
    {
        PostToEndPoint(uEndPointNumber, "InternalStartRingA",
                       [=](CEndPoint& rEndPoint) { rEndPoint.StartRing(eRingType); });
    }
}

void CLineEngine::StopRingA(unsigned uEndPointNumber)
{
    PostToEndPoint(uEndPointNumber, "InternalStopRingA", std::mem_fn(&CEndPoint::StopRing));
}

void CLineEngine::DataTransmissionA(unsigned uEndPointNumber, const CCallerIdInfo& rCallId, ERingType eRingType)
{
    if (JX_ASSERT(eRingType < RING_MAX))
    {
        PostToEndPoint(uEndPointNumber, "InternalDataTransmissionA", [=, this](CEndPoint& rEndPoint) {
            rEndPoint.DataTransmission(WithDefaults(rCallId, CCallerIdInfo::eONHOOK_RING_DEFAULT), eRingType);
        });
    }
}

void CLineEngine::SetVmwiA(unsigned uEndPointNumber, bool bOn, const CCallerIdInfo* pCallId)
{
    CCallerIdInfo lamp = pCallId != nullptr ? *pCallId : CCallerIdInfo();
    lamp.CreateVMWIRawData(bOn, lamp.IsValid());
    lamp.SetModulationType(CCallerIdInfo::eMODULATION_DEFAULT);
    lamp.SetTransmissionType(CCallerIdInfo::eONHOOK_NO_RING_DEFAULT);
    lamp.m_bIsVmwi = true;

    PostToEndPoint(uEndPointNumber, "InternalDataTransmissionA", [=, this](CEndPoint& rEndPoint) {
        // Digits can light no lamp.
        const CCallerIdInfo data = WithDefaults(lamp, CCallerIdInfo::eONHOOK_NO_RING_DEFAULT);
        data.IsModulationDtmfBased() ? rEndPoint.VbdGenerationEvent(CPotsEndPoint::uGENERATION_DONE)
                                     : rEndPoint.DataTransmission(data, RING_NOT_DEFINED);
    });
}

void CLineEngine::PowerDenialA(unsigned uEndPointNumber, bool bPowerDown)
{
    PostToEndPoint(uEndPointNumber, "InternalPowerDenialA", [=](CEndPoint& rEndPoint) {
        EngineTrace(eTRACE_DEBUG, "EP%d InternalPowerDenialA, powerdown=%d", uEndPointNumber, bPowerDown);
        rEndPoint.PowerDenial(bPowerDown);
    });
}

void CLineEngine::LineReversalA(unsigned uEndPointNumber, bool bReversed)
{
    PostToEndPoint(uEndPointNumber, "InternalLineReversalA", [=](CEndPoint& rEndPoint) {
        EngineTrace(eTRACE_DEBUG, "EP%d InternalLineReversalA, DoLineReversal=%d", uEndPointNumber, bReversed);
        rEndPoint.LineReversal(bReversed);
    });
}

void CLineEngine::StartMeterPulseA(unsigned uEndPointNumber, unsigned uPulses, unsigned uOnMs, unsigned uOffMs)
{
    PostToEndPoint(uEndPointNumber, "InternalStartMeterPulseA", [=](CEndPoint& rEndPoint) {
        EngineTrace(eTRACE_DEBUG, "EP%d InternalStartMeterPulseA uNbrPulse=%d, uTimeOnMs=%d, uTimeOffMs=%d",
                    uEndPointNumber, uPulses, uOnMs, uOffMs);
        rEndPoint.StartMeterPulse(uPulses, uOnMs, uOffMs);
    });
}

void CLineEngine::StopMeterPulseA(unsigned uEndPointNumber)
{
    PostToEndPoint(uEndPointNumber, "InternalStopMeterPulseA", [=](CEndPoint& rEndPoint) {
        EngineTrace(eTRACE_DEBUG, "EP%d InternalStopMeterPulseA", uEndPointNumber);
        rEndPoint.StopMeterPulse();
    });
}

// Network lines

void CLineEngine::TakeLineA(unsigned uEndPointNumber)
{
    PostToEndPoint(uEndPointNumber, "InternalTakeLineA", [=](CEndPoint& rEndPoint) {
        EngineTrace(eTRACE_DEBUG, "EP%d TakeLine", uEndPointNumber);
        rEndPoint.TakeLine();
    });
}

void CLineEngine::ReleaseLineA(unsigned uEndPointNumber)
{
    PostToEndPoint(uEndPointNumber, "InternalReleaseLineA", std::mem_fn(&CEndPoint::ReleaseLine));
}

void CLineEngine::GenerateFlashA(unsigned uEndPointNumber)
{
    PostToEndPoint(uEndPointNumber, "InternalGenerateFlashA", [=](CEndPoint& rEndPoint) {
        EngineTrace(eTRACE_DEBUG, "internal generate flash EP:%d", uEndPointNumber);
        rEndPoint.GenerateFlash(false);
    });
}

void CLineEngine::GSEventA(unsigned uEndPointNumber, unsigned uEvent)
{
    PostToEndPoint(uEndPointNumber, "InternalGSEventA", [=](CEndPoint& rEndPoint) {
        EngineTrace(eTRACE_DEBUG, "InternalGSEventA EP=%d Event=%d", uEndPointNumber, uEvent);
        rEndPoint.GSEvent(uEvent);
    });
}

// Voice and fax

void CLineEngine::StartVoiceCommunicationA(unsigned uEndPointNumber, const CConnectionOptions& rOptions)
{
    PostToEndPoint(uEndPointNumber, "InternalStartVoiceCommunicationA", [=](CEndPoint& rEndPoint) {
        EngineTrace(eTRACE_DEBUG, "EP%d StartVoiceCommunication: Algo %d", uEndPointNumber, rOptions.m_uCodec);
        rEndPoint.StartVoiceCommunication(rOptions);
    });
}

void CLineEngine::StopVoiceCommunicationA(unsigned uEndPointNumber, uint32_t uConnectionId)
{
    PostToEndPoint(uEndPointNumber, "InternalStopVoiceCommunicationA", [=](CEndPoint& rEndPoint) {
        EngineTrace(eTRACE_DEBUG, "EP%d StopVoiceCommunication", uEndPointNumber);
        rEndPoint.StopVoiceCommunication();
    });
}

void CLineEngine::ChangeConnectionPropertiesA(unsigned uEndPointNumber, const CConnectionOptions& rOptions)
{
    PostToEndPoint(uEndPointNumber, "InternalChangeConnectionPropertiesA",
                   [=](CEndPoint& rEndPoint) { rEndPoint.ChangeConnectionProperties(rOptions); });
}

void CLineEngine::IsVoiceStartedS(unsigned uEndPointNumber, bool* pbStarted)
{
    *pbStarted = IsEndPointNumber(uEndPointNumber) && OnThread([&] {
                     const CEndPoint* pEndPoint = FindReserved(uEndPointNumber, "InternalIsVoiceStartedS");
                     return pEndPoint != nullptr && pEndPoint->IsVoiceStarted();
                 });
}

void CLineEngine::MuteDspA(unsigned uEndPointNumber, bool bSetToNetwork, bool bMuteToNetwork, bool bSetToLine,
                           bool bMuteToLine)
{
    PostToEndPoint(uEndPointNumber, "InternalMuteDspA", [=](CEndPoint& rEndPoint) {
        rEndPoint.MuteDsp(ToMuting(bSetToNetwork, bMuteToNetwork), ToMuting(bSetToLine, bMuteToLine));
    });
}

void CLineEngine::SetAutomaticDspMutingControlA(unsigned uEndPointNumber, bool bAutomatic)
{
    if (uEndPointNumber - 1 < GetTotalUsableChannelCount())
    {
        PostToEndPoint(uEndPointNumber, "InternalSetAutomaticDspMutingControl",
                       [=](CEndPoint& rEndPoint) { rEndPoint.SetAutomaticDspMutingControl(bAutomatic); });
    }
}

void CLineEngine::SetPcmEncodingA(unsigned uEndPointNumber, EPcmEncoding eEncoding)
{
    PostToEndPoint(uEndPointNumber, "InternalSetPcmEncoding",
                   [=](CEndPoint& rEndPoint) { rEndPoint.SetPcmEncoding(eEncoding); });
}

void CLineEngine::StartT38FirewallKeepAliveA(unsigned uEndPointNumber)
{
    PostToEndPoint(uEndPointNumber, "InternalStartT38FirewallKeepAlive",
                   std::mem_fn(&CEndPoint::StartT38FirewallKeepAlive));
}

void CLineEngine::StopT38FirewallKeepAliveA(unsigned uEndPointNumber)
{
    PostToEndPoint(uEndPointNumber, "InternalStopT38FirewallKeepAlive",
                   std::mem_fn(&CEndPoint::StopT38FirewallKeepAlive));
}

void CLineEngine::T38PathIsFunctionnalA(unsigned uEndPointNumber)
{
    PostToEndPoint(uEndPointNumber, "InternalT38PathIsFunctionnalA", std::mem_fn(&CEndPoint::T38PathIsFunctionnal));
}

void CLineEngine::ProcessIncomingPacket(uint16_t uChannelId, uint32_t uConnectionId,
                                        std::unique_ptr<CRtpPacket> pPacket)
{
    IsEndPointNumber(uChannelId);
    CMutexLock lock(m_mutexTable);
    if (CEndPoint* pEndPoint = FindEndPoint(uChannelId))
    {
        pEndPoint->ReceivePacket(uConnectionId, std::move(pPacket));
    }
}

void CLineEngine::ProcessIncomingPacket(uint16_t uChannelId, uint32_t uSessionId, std::span<const uint8_t> datagram,
                                        bool bFromPeer)
{
    IsEndPointNumber(uChannelId);
    CMutexLock lock(m_mutexTable);
    if (CEndPoint* pEndPoint = FindEndPoint(uChannelId);
        pEndPoint != nullptr && pEndPoint->ReceiveT38Packet(uSessionId, datagram, bFromPeer))
    {
        PostToEndPoint(uChannelId, nullptr, std::mem_fn(&CEndPoint::ReceiveT38PacketSwitchToT38));
    }
}

bool CLineEngine::StartVoiceLoopbackA(unsigned uEndPointNumber, const CConnectionOptions& rOptions)
{
    PostToPair(uEndPointNumber, rOptions.m_uConnectionId, "InternalStartVoiceLoopback",
               [=](CEndPoint& rOne, CEndPoint& rOther) {
                   EngineTrace(eTRACE_DEBUG, "EP%d - EP%d: Starting voice loopback", rOne.GetNumber(),
                               rOther.GetNumber());
                   rOne.SetLoopbackEndPointId(rOther.GetNumber());
                   rOther.SetLoopbackEndPointId(rOne.GetNumber());
                   if (&rOne != &rOther)
                   {
                       rOne.StartVoiceCommunication(rOptions);
                       rOther.StartVoiceCommunication(rOptions);
                   }
               });
    return true;
}

void CLineEngine::StopVoiceLoopbackA(unsigned uEndPointNumber, const CConnectionOptions& rOptions)
{
    PostToPair(
        uEndPointNumber, rOptions.m_uConnectionId, "InternalStopVoiceLoopback", [](CEndPoint& rOne, CEndPoint& rOther) {
            EngineTrace(eTRACE_DEBUG, "EP%d - EP%d: Stopping voice loopback", rOne.GetNumber(), rOther.GetNumber());
            for (CEndPoint* pEndPoint : {&rOne, &rOther})
            {
                if (pEndPoint->IsVoiceStarted())
                {
                    pEndPoint->StopVoiceCommunication();
                }
                pEndPoint->SetLoopbackEndPointId(0);
            }
        });
}

// Music on hold

void CLineEngine::StartMusicOnHoldA(unsigned uEndPointNumber)
{
    PostToEndPoint(uEndPointNumber, "InternalStartMusicOnHoldA", [=, this](CEndPoint& rEndPoint) {
        const CString strPath = m_pProvision->GetMohStreamingFifoPath();
        if (!JX_ASSERT(m_pMohStream->Open(strPath)))
        {
            EngineTrace(eTRACE_ERROR, "EP%d: Cannot open pipe %s to read MOH stream", uEndPointNumber, strPath.CStr());
            return;
        }
        rEndPoint.EnterMohMode();
        m_pMohStream->Add(static_cast<uint16_t>(uEndPointNumber));
    });
}

void CLineEngine::StopMusicOnHoldA(unsigned uEndPointNumber)
{
    PostToEndPoint(uEndPointNumber, "InternalStopMusicOnHoldA", [=, this](CEndPoint& rEndPoint) {
        if (m_pMohStream->Remove(static_cast<uint16_t>(uEndPointNumber)))
        {
            rEndPoint.ExitMohMode();
        }
    });
}

// Conferences

bool CLineEngine::ReserveConferenceChannel(unsigned uEndPointNumber, unsigned* puExtraEndPointNumber)
{
    IsEndPointNumber(uEndPointNumber);
    return OnThread([&] {
        const CEndPoint* pLine = FindEndPoint(uEndPointNumber);
        unsigned uIndex = static_cast<unsigned>(m_vecPorts.size());
        while (FindEndPoint(uIndex + 1) != nullptr)
        {
            ++uIndex;
        }
        if (pLine == nullptr || !JX_ASSERT(uIndex < m_vecEndPoints.size()))
        {
            return false;
        }

        InstallEndPoint(uIndex, std::make_unique<CIsdnEndPoint>(uIndex, pLine->GetDsp(), -1, *m_pContext));
        CEndPoint& rExtra = *m_vecEndPoints[uIndex];
        rExtra.m_bCompressedCodecAllowed = pLine->m_bCompressedCodecAllowed.load();
        rExtra.m_bSrtpAllowed = pLine->m_bSrtpAllowed.load();
        m_pProvision->SetConferencePair(static_cast<int>(uEndPointNumber) - 1, uIndex);
        ComputeMaxChannelPerDsp();
        if (!rExtra.Reserve(true, true))
        {
            EngineTrace(
                eTRACE_ERROR,
                "EP%d Cannot reserve DSP channel for conference.The DSP has reached its maximum process capacity.",
                uEndPointNumber);
            RemoveEndPoint(uIndex);
            m_pProvision->SetConferencePair(-1, uIndex);
            return false;
        }
        *puExtraEndPointNumber = rExtra.GetNumber();
        EngineTrace(eTRACE_DEBUG, "EP%d Reserved extra channel (EP%d) for conference", uEndPointNumber, uIndex + 1);
        return true;
    });
}

bool CLineEngine::FreeConferenceChannel(unsigned uExtraEndPointNumber)
{
    JX_ASSERT(uExtraEndPointNumber >= m_vecPorts.size() && uExtraEndPointNumber <= GetTotalUsableChannelCount());
    return OnThread([&] {
        if (uExtraEndPointNumber <= m_vecPorts.size() || FindEndPoint(uExtraEndPointNumber) == nullptr)
        {
            EngineTrace(eTRACE_ERROR, "EP%d Could not release conference endpoint: Endpoint not found.",
                        uExtraEndPointNumber);
            return false;
        }
        RemoveEndPoint(uExtraEndPointNumber - 1);
        m_pProvision->SetConferencePair(-1, uExtraEndPointNumber - 1);
        EngineTrace(eTRACE_DEBUG, "EP%d Conference endpoint released.", uExtraEndPointNumber);
        return true;
    });
}

void CLineEngine::StartConferenceA(unsigned uEndPointNumber, unsigned uExtraEndPointNumber)
{
    PostToThread([=, this] {
        const auto check = [&](bool bHolds, const char* pszOtherwise) {
            return CheckConference(bHolds, "start", uEndPointNumber, uExtraEndPointNumber, pszOtherwise);
        };
        CEndPoint* pLine = FindReserved(uEndPointNumber, "InternalStartConference");
        CEndPoint* pExtra = FindReserved(uExtraEndPointNumber, "InternalStartConference");
        if (!check(pLine != nullptr && pExtra != nullptr, "One or more endpoint(s) do not exist.") ||
            !check(pLine->IsVoiceStarted() && pExtra->IsVoiceStarted(),
                   "Voice is not started on one or more endpoint(s)."))
        {
            return;
        }

        // The extra channel has no line.
        const uint16_t uExtra = pExtra->GetTcid();
        const DIM_TCID_PAIR astOwnPaths[] = {{uExtra, bLINE, uExtra, bNETWORK}, {uExtra, bNETWORK, uExtra, bLINE}};
        const DIM_CHN_REQ_IF& rRequests = *m_pContext->m_pDimChanIf;
        check(rRequests.dim_disconnect_tcids(std::span(astOwnPaths)) == DIM_OK, "Link disconnect failed at DSP level.");
        check(rRequests.dim_connect_tcids(GetConferencePaths(pLine->GetTcid(), uExtra)) == DIM_OK,
              "Link connect failed at DSP level.");
        pLine->EnterConferenceMode();
        pExtra->EnterConferenceMode();
    });
}

void CLineEngine::StopConferenceA(unsigned uEndPointNumber, unsigned uExtraEndPointNumber)
{
    PostToThread([=, this] {
        CEndPoint* pLine = FindReserved(uEndPointNumber, "InternalStopConference");
        CEndPoint* pExtra = FindReserved(uExtraEndPointNumber, "InternalStopConference");
        if (pLine != nullptr && pExtra != nullptr)
        {
            const auto astPaths = GetConferencePaths(pLine->GetTcid(), pExtra->GetTcid());
            CheckConference(m_pContext->m_pDimChanIf->dim_disconnect_tcids(astPaths) == DIM_OK, "stop", uEndPointNumber,
                            uExtraEndPointNumber, "Link disconnect failed at DSP level.");
        }
        for (CEndPoint* pEndPoint : {pLine, pExtra})
        {
            if (pEndPoint != nullptr)
            {
                pEndPoint->ExitConferenceMode();
            }
        }
    });
}

// Settings

void CLineEngine::RefreshLineSettingsS()
{
    OnThread([this] { ConfigureLines(); });
}

void CLineEngine::SetFxsFlashHookDetectionTimingA(bool bUseCountry, uint16_t uMinMs, uint16_t uMaxMs)
{
    PostSetting([=, this](CLineEngineProvision& rProvision) {
        rProvision.SetFXSFlashHookDetectionTiming(bUseCountry, uMinMs, uMaxMs);
        std::ranges::for_each(GetPortEndPoints(), &CEndPoint::SetFlashHookDetectionTiming);
    });
}

void CLineEngine::SetFxsDcLoopCurrentA(bool bUseCountry, uint16_t uCurrentMa)
{
    PostSetting([=, this](CLineEngineProvision& rProvision) {
        rProvision.SetFXSDcLoopCurrent(bUseCountry, uCurrentMa);
        for (CPotsEndPoint* pPhone : GetPhones())
        {
            pPhone->SetLoopCurrent(0);
        }
    });
}

void CLineEngine::SetFxsLoopCurrentA(unsigned uPort, uint16_t uCurrentMa)
{
    PostSetting([=, this](CLineEngineProvision& rProvision) {
        rProvision.SetFxsLoopCurrent(uPort, uCurrentMa);
        if (CPotsEndPoint* pPhone = FindPhone(uPort))
        {
            pPhone->SetLoopCurrent(uCurrentMa);
        }
    });
}

void CLineEngine::SetFxsRingAmplitudeA(unsigned uPort, CLineEngineProvision::ERingAmplitude eAmplitude)
{
    PostSetting([=, this](CLineEngineProvision& rProvision) {
        rProvision.SetFxsRingAmplitude(uPort, eAmplitude);
        if (CPotsEndPoint* pPhone = FindPhone(uPort))
        {
            pPhone->SetRingAmplitude(eAmplitude);
        }
    });
}

bool CLineEngine::SetFxsHookThresholdsA(unsigned uPort, int nActiveMa, int nRingMa)
{
    return OnThread([&] {
        CPotsEndPoint* pPhone = FindPhone(uPort);
        return pPhone != nullptr && pPhone->SetHookThresholds(nActiveMa, nRingMa);
    });
}

void CLineEngine::SetCallerIdGenerationTypeA(bool bUseCountry, CLineEngineProvision::ECallerIdStandard eStandard)
{
    PostSetting(
        [=](CLineEngineProvision& rProvision) { rProvision.SetCallerIdGenerationType(bUseCountry, eStandard); });
}

void CLineEngine::SetCallerIdOnHookRingingTransmissionTypeA(CCallerIdInfo::ETransmissionType eType)
{
    PostSetting([=](CLineEngineProvision& rProvision) { rProvision.SetCallerIdTransmissionType(eType); });
}

void CLineEngine::SetFxoToneDetectionServiceA(EToneDetectionTypeMsg eType, bool bEnable, bool bUseCountry,
                                              uint16_t uFrequency, const uint16_t* auCadence, uint16_t uRepetitions)
{
    std::array<uint16_t, 6> auTimes{};
    std::copy_n(auCadence, auCadence != nullptr ? auTimes.size() : 0, auTimes.begin());
    PostSetting([=](CLineEngineProvision& rProvision) {
        rProvision.SetFxoToneDetectionService(eType, bEnable, bUseCountry, uFrequency, auTimes.data(), uRepetitions);
    });
}

// Diagnosis

void CLineEngine::EnableVoicePlayoutStatisticA(unsigned uEndPointNumber, bool bEnable)
{
    PostToEndPoint(uEndPointNumber, nullptr,
                   [=](CEndPoint& rEndPoint) { rEndPoint.EnableVoicePlayoutStatistic(bEnable); });
}

void CLineEngine::GetAveragePlayoutDelayS(unsigned uEndPointNumber, int* pnDelayMs)
{
    IsEndPointNumber(uEndPointNumber);
    *pnDelayMs = OnThread([&] {
        const CEndPoint* pEndPoint = FindReserved(uEndPointNumber, "InternalGetAveragePlayoutDelayS");
        return pEndPoint != nullptr ? static_cast<int>(pEndPoint->m_uAveragePlayoutDelay) : 0;
    });
}

void CLineEngine::StartBertA(unsigned uEndPointNumber, uint16_t uPattern)
{
    PostToEndPoint(uEndPointNumber, "InternalStartBertA", [=](CEndPoint& rEndPoint) { rEndPoint.StarBERT(uPattern); });
}

void CLineEngine::EnablePcmCaptureA(unsigned uEndPointNumber, bool bEnable)
{
    SpecialCommandA(uEndPointNumber, ePCM_CAPTURE, CBlob(&bEnable, 1));
}

void CLineEngine::SpecialCommandA(unsigned uEndPointNumber, ESpecialCommand command, const CBlob& rblobArguments)
{
    if (JX_ASSERT(command < eMAX_SPECIAL_COMMAND))
    {
        PostToEndPoint(uEndPointNumber, "InternalSpecialCommandA", [=, this](CEndPoint& rEndPoint) {
            RunSpecialCommand(rEndPoint, command, rblobArguments.Span());
        });
    }
}

void CLineEngine::RunSpecialCommand(CEndPoint& rEndPoint, ESpecialCommand eCommand, std::span<const uint8_t> arguments)
{
    CByteReader reader(arguments);
    if (eCommand == ePCM_CAPTURE)
    {
        if (uint8_t uEnable; reader.ReadInto(uEnable))
        {
            CapturePcm(rEndPoint, uEnable != 0);
        }
    }
    else if (eCommand == eMUTE_DSP)
    {
        if (uint16_t auFlags[4]; reader.ReadInto(auFlags[0], auFlags[1], auFlags[2], auFlags[3]))
        {
            rEndPoint.MuteDsp(ToMuting(auFlags[0] != 0, auFlags[1] != 0), ToMuting(auFlags[2] != 0, auFlags[3] != 0));
        }
    }
    else
    {
        rEndPoint.SetEcanAndNlp(eCommand == eECAN_ON_NLP_ON || eCommand == eECAN_ON_NLP_OFF,
                                eCommand == eECAN_ON_NLP_ON || eCommand == eECAN_OFF_NLP_ON, false);
    }
}

void CLineEngine::CapturePcm(CEndPoint& rEndPoint, bool bEnable)
{
    // Also when it is the same one: the destination may be new.
    if (CEndPoint* pFormer = FindEndPoint(m_uPcmCaptureEndPoint))
    {
        pFormer->EnablePcmCapture(false);
    }
    rEndPoint.EnablePcmCapture(bEnable);
    m_uPcmCaptureEndPoint = bEnable ? rEndPoint.GetNumber() : 0;
}

void CLineEngine::SetDimTraceLevelA(EDimTraceLevel eLevel)
{
    PostSetting([=, this](CLineEngineProvision&) {
        constexpr int anKIT_LEVELS[] = {3, 1, SPY_OFF};
        EngineTrace(eTRACE_DEBUG, "InternalSetDimTraceLevelA DimTraceLevel=%d", eLevel);
        if (JX_ASSERT(eLevel < std::size(anKIT_LEVELS)))
        {
            m_nDimTraceLevel = anKIT_LEVELS[eLevel];
        }
        ApplyDimTraceLevel();
    });
}

} // namespace JxTech
