#pragma once

#include "FileTransfer/CTransferConfiguration.h"

#include <openssl/types.h>

namespace JxTech
{

class CVornThread;

// Asks the issuers of a server's certificates, up to its root, whether they still hold. The service hears each answer,
// and the configuration says whether silence refuses the server too.
bool IsServerRevoked(const SSL* pSsl, const CTransferConfiguration& rConfig, const CString& rstrService,
                     CVornThread& rThread);

} // namespace JxTech
