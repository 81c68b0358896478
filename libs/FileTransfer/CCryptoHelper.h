#pragma once

#include "Cap/CBlob.h"
#include "FileTransfer/CTransferConfiguration.h"

namespace JxTech
{

// Files that lie enciphered on a server. Their first byte names the algorithm, so that the key is enough to read them.
//
// Both answer resFE_INVALID_ARGUMENT when the key is missing or not usable, and resFE_FAIL for everything else. Without
// a key, a content that does not look enciphered is handed through.
class CCryptoHelper
{
public:
    static JxResult Encrypt(CTransferConfiguration::EEncryptionAlgo eAlgo, const CString& rstrKey,
                            const CBlob& rblobPlain, CBlob& rblobCipher);
    static JxResult Decrypt(const CString& rstrKey, const uint8_t* puData, unsigned uSize, CBlob& rblobPlain);
};

} // namespace JxTech
