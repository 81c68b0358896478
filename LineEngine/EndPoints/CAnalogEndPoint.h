#pragma once

#include "EndPoints/CEndPoint.h"
#include "EndPoints/CFxxSignaling.h"
#include "LineChips/HwSdk.h"

namespace JxTech
{

// What phones and network lines have in common. Either a driver runs the line, which takes messages and lines of
// text, or the CAS service does, which plays profiles on the line's chip.
class CAnalogEndPoint : public CEndPoint, private IFxxSignalingUser
{
public:
    // For a line without a driver: sets the CAS service up, whose step the caller then runs in each tick.
    HSZCASSRV* StartCas();
    void CASStop();

    void StartVoiceCommunication(const CConnectionOptions& rOptions) override;
    void SetPcmEncoding(EPcmEncoding eEncoding) override;
    void ConfigureGains() override;
    void SetFlashHookDetectionTiming() override;

protected:
    // What is done alike to both kinds of line, with other values.
    struct SKind
    {
        EEndPointType m_eType;
        EJxPackageId m_eTracePackage;
        CCountryProperty::SGains CCountryProperty::SCountry::*m_pCountryGains;
        EHwSdkResult (*m_pfnSetGain)(ESlicGainDirection, int, unsigned);
        EHwSdkResult (*m_pfnSetCompanding)(ESlicCompanding, unsigned);
    };

    CAnalogEndPoint(unsigned uIndex, const SKind& rstKind, CDsp* pDsp, const SLinePort& rPort,
                    const SEndPointContext& rContext);

    virtual void RegisterToCas() = 0;
    virtual void ConfigureCas() = 0;
    virtual void SendCasFlashTiming() = 0;
    virtual void OnVoiceStarted() {}
    void ReceiveSignalingMsg(const SFxxSignalingMsg& rstMessage) override; // Of a type that the line does not know.
    void EnterClearChannelMode(bool bEchoCanceller) override;

    bool HasDriver() const { return m_rPort.m_pSignaling != nullptr; }
    void SendToDriver(EFxxSignalingType eType, std::initializer_list<uint32_t> values = {});
    // False with errno.
    [[gnu::format(printf, 2, 3)]] bool WriteToLine(const char* pszFormat, ...);
    // The country's values. A phone's line also has a loop current and a ringing voltage.
    void WriteLineParameters();

    // They answer the CAS service's status, 0 for success.
    int send_CAS_cmd(ECasCommand eCommand, uint16_t uValue, uint16_t uValue2 = 0);
    int SendCasProfile(const HSZCASPROFILE& rstProfile);
    static HSZCASPROFILE MakeCasProfile(std::initializer_list<HSZCASPROFILE::SState> states);
    static void CheckChip(EHwSdkResult result);

    const SLinePort& m_rPort;

private:
    const SKind m_stKind;
    HSZCASSRV m_stCasService;
};

} // namespace JxTech
