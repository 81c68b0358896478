#pragma once

#include "Config/SVornMsgInfo.h"
#include "FileTransfer/CTransferManager.h"
#include "FileTransfer/ITransferCallback.h"

namespace JxTech
{

class CVornConfigurable;

// How a service tells its operator that a transfer has failed: every failure has a message. Their texts stand in the
// service's own catalog, and their numbers begin with uFirstId.
SVornMsgInfo GetTransferMessage(CTransferManager::ETransferManagerError eError, uint16_t uFirstId);

// The same for what was heard of a server's certificate. The names of the statuses stand in the catalog from
// uFirstStatusText on.
void NotifyOcspStatus(const CVornConfigurable& rService, uint16_t uFirstId, uint16_t uFirstStatusText,
                      const CString& rstrResponderUrl, const CString& rstrSubject,
                      ITransferCallback::EOcspStatus eStatus);

} // namespace JxTech
