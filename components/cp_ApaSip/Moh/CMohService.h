#pragma once

#include "Events/IServiceEvents.h"
#include "FileTransfer/ITransferCallback.h"
#include "Interfaces/CApaSipComponentBase.h"
#include "Services/CVornService.h"

namespace JxTech
{

class CMohProvisionSupplier;
class CMp3Player;
class CTransferConfiguration;
class CTransferManager;

// "Moh": fetches one MP3 file and plays it, round and round, into the FIFO from which lines on hold are fed.
//
// The file is fetched once the unit has booted, at the reload interval, and on command. The music is silent from the
// start of a download until one has brought a valid file.
class CMohService final : public CVornService, private ITransferCallback, private IServiceEvents
{
public:
    static constexpr char szTEXT_KEY[] = "Moh";
    static constexpr uint16_t uNUM_KEY = 1550;

    CMohService();
    JxResult Initialize(CApaSipComponentBase* pComponent);

    // From its supplier. A refusal is told to the operator as well as in the reply.
    JxResult StartDownload(CVornConfigRequestInfo& rReply); // Without a URL there is nothing to do.
    JxResult CancelDownload(CVornConfigRequestInfo& rReply);
    void OnReloadIntervalChanged(unsigned uHours); // 0: never.

private:
    static constexpr unsigned uTIMER_RELOAD = 0;
    static constexpr unsigned uTIMER_SOUND_DUE = 1;

    ~CMohService() override;

    void OnServiceStarting() override;
    void StartServiceA() override;
    void StopServiceA() override { NotifyStopCompleted(true); }
    void OnServiceStopped() override;
    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;
    void EvServicesInitialStartCompletedA() override;
    void NotifyTransferCompletedA(uint32_t uTransfer, bool bSuccess) override;

    void Reload();
    void CompleteConfiguration(CTransferConfiguration& rConfig) const;
    void OnFileArrived();
    bool Play();
    void StopSilentDecoder();
    void ReportTransferFailure(CVornConfigRequestInfo& rReply);
    JxResult Refuse(CVornConfigRequestInfo& rReply, const SVornMsgInfo& rstMessage, CVornMsgArguments arguments = {});

    CApaSipComponentBase* m_pComponent = nullptr;
    CString m_strMp3Path;
    std::unique_ptr<CMohProvisionSupplier> m_pSupplier;
    std::unique_ptr<CMp3Player> m_pPlayer;
    std::unique_ptr<CTransferManager> m_pTransferManager;
    CVornPublishedCtrl<CTransferCallbackCtrlSerializer> m_transferCallback;
    uint32_t m_uTransfer = 0; // 0: none runs.
    bool m_bWaitingForBoot = false;
};

} // namespace JxTech
