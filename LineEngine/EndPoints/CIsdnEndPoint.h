#pragma once

#include "EndPoints/CEndPoint.h"

namespace JxTech
{

// A B channel, or the extra channel of a conference, which has the time slot -1.
//
// A call that is not connected yet may keep both directions muted; its voice then starts when one is opened.
class CIsdnEndPoint final : public CEndPoint
{
public:
    CIsdnEndPoint(unsigned uIndex, CDsp* pDsp, int nTimeSlot, const SEndPointContext& rContext)
        : CEndPoint(uIndex, eEND_POINT_ISDN, pDsp, nTimeSlot, rContext)
    {
    }

    void SetIsdnMgr(IIsdnMgr* pMgr) override;
    void ConfigureGains() override;

    void StartVoiceCommunication(const CConnectionOptions& rOptions) override;
    void StopVoiceCommunication() override;
    void MuteDsp(EMuting eToNetwork, EMuting eToLine) override;
    void SetAutomaticDspMutingControl(bool bAutomatic) override { m_bAutomaticDspMutingControl = bAutomatic; }

    void DigitDetected(char cDigit, bool bOn) override;
    void DigitGenerationDone(uint16_t uStatus) override;

private:
    void SendDtmfEventToManager(char cDigit, bool bOn) override;
    void FirstRtpPacketReceived() override;

    IIsdnMgr* m_pIsdnMgr = nullptr; // Changed under m_mtxChannel.
    bool m_bAutomaticDspMutingControl = true;
    EMuting m_eToNetwork = eMUTED;
    EMuting m_eToLine = eMUTED;
    std::optional<CConnectionOptions> m_pendingOptions;
};

} // namespace JxTech
