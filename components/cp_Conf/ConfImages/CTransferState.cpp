/*
 * Runs one transfer: ActivatedAction starts it, EvTransferResult ends it, and ExitAction cancels
 * it if it still runs. They share m_uTransfer, where 0 means that none is under way.
 */
#include "ConfImages/CTransferState.h"

#include "ConfBase/UnitText.h"

#include <utility>

namespace JxTech
{

void CTransferState::ActivatedAction()
{
    if (m_rService.IsShuttingDown() || m_rService.IsStopDeferred())
    {
        m_onDone(false);
        return;
    }
    ReplaceMacros(m_rTransfer);
    CTransferManager& rManager = m_rService.GetTransferManager();
    m_uTransfer = m_bUpload ? rManager.StartUpload(m_rTransfer, m_rblobContent) : rManager.StartDownload(m_rTransfer);
    if (m_uTransfer == 0)
    {
        // Both numbers are 0 here, so the failure passes the check for foreign results.
        EvTransferResult(0, false);
    }
}

void CTransferState::ExitAction()
{
    if (m_uTransfer != 0)
    {
        m_rService.GetTransferManager().CancelTransfer(std::exchange(m_uTransfer, 0));
    }
}

void CTransferState::EvTransferResult(uint32_t uTransfer, bool bSuccess)
{
    if (uTransfer != m_uTransfer)
    {
        return;
    }
    // Cleared before m_onDone, which may leave this state: ExitAction must not cancel a finished
    // transfer.
    m_uTransfer = 0;
    bSuccess =
        bSuccess && (m_bUpload || m_rService.GetTransferManager().GetDownloadedContent(uTransfer, m_rblobContent));
    if (!bSuccess)
    {
        m_rService.NotifyLastTransferError();
    }
    m_onDone(bSuccess);
}

} // namespace JxTech
