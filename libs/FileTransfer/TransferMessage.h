#pragma once

#include "Config/SVornMsgInfo.h"
#include "FileTransfer/CTransferManager.h"

namespace JxTech
{

// How a service tells its operator that a transfer has failed: every failure has a message. Their texts stand in the
// service's own catalog, and their numbers begin with uFirstId.
SVornMsgInfo GetTransferMessage(CTransferManager::ETransferManagerError eError, uint16_t uFirstId);

} // namespace JxTech
