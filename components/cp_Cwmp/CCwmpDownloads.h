#pragma once

#include "Config/CVornConfigurable.h"
#include "Events/IConfigScriptsEvents.h"
#include "Events/IFirmwarePackEvents.h"
#include "cp_Cwmp/CCwmpDatabase.h"

namespace JxTech
{

// Hands the downloads that the server asks for to "Fpu" and "Conf", one at a time, and keeps each result until the
// client has fetched it. None begins before the unit has started.
class CCwmpDownloads final : public IConfigScriptsEvents, public IFirmwarePackEvents
{
public:
    CCwmpDownloads(CCwmpDatabase& rDatabase, const CVornConfigurable& rNotifier)
        : m_rDatabase(rDatabase), m_rNotifier(rNotifier)
    {
    }

    void Reconcile(); // Finds out what has become of the download that ran when the service stopped.
    void Request(const CString& rstrCommandKey, const ICwmpClientMgr::SDownloadRequest& rstRequest);
    void ProcessNextDownload();
    ICwmpClientMgr::STransferStatus GetTransferStatus(const CString& rstrCommandKey); // A result is told once.

    void EvConfigScriptsResultA(uint16_t uRequester, uint32_t uRequestId, EConfigScriptsResult eResult) override;
    void EvInstallOperationResultA(EInstallResult eResult, uint16_t uRequester, uint32_t uRequestId) override;

private:
    CCwmpDatabase& m_rDatabase;
    const CVornConfigurable& m_rNotifier;
};

} // namespace JxTech
