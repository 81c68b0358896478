/*
 * Derives the SNMPv3 authentication key of a password and checks the digest of a message with such
 * a key. Net-SNMP does the derivation in two steps, password to user key and user key to the key
 * of one engine. An empty blob stands for failure, and the digest check refuses it as a key.
 */
#include "cp_Aaa/SnmpV3Keys.h"

#include "Crypto/CHMac.h"

#include <openssl/crypto.h>

// The library's configuration must come before its other headers.
#include <net-snmp/net-snmp-config.h>

#include <net-snmp/net-snmp-includes.h>

namespace JxTech
{

namespace
{

constexpr unsigned uDIGEST_SIZE = 12;
constexpr size_t uMAX_KEY_SIZE = 512;
constexpr size_t uMIN_PASSWORD_SIZE = 8; // The library refuses shorter ones too, but says so on the console.

// The size is tested first, so the comparison cannot read past a shorter digest. Of the full MAC,
// 16 bytes for MD5 or 20 for SHA-1, the first 12 count. CRYPTO_memcmp takes the same time wherever
// the bytes differ.
bool IsDigestValid(CHMac&& rMac, const CBlob& rblobKey, const CBlob& rblobMessage, const CBlob& rblobDigest)
{
    CBlob blobMac;
    return rblobDigest.GetSize() == uDIGEST_SIZE && !rblobKey.IsEmpty() && JxSucceeded(rMac.Begin(&rblobKey)) &&
           JxSucceeded(rMac.Update(&rblobMessage)) && JxSucceeded(rMac.End(&blobMac)) &&
           CRYPTO_memcmp(blobMac.GetFirstIndexPtr(), rblobDigest.GetFirstIndexPtr(), uDIGEST_SIZE) == 0;
}

} // namespace

CBlob GenerateSnmpV3Key(IAaaCtrl::ESnmpV3Protocol eProtocol, const CString& rstrPassword, const CBlob& rblobEngineId)
{
    // The last number of the object identifier names the protocol: 2 is HMAC-MD5, 3 is HMAC-SHA.
    const oid auProtocol[] = {1, 3, 6, 1, 6, 3, 10, 1, 1, eProtocol == IAaaCtrl::eSNMP_HMAC_MD5 ? 2u : 3u};
    uint8_t auUserKey[uMAX_KEY_SIZE];
    uint8_t auLocalKey[uMAX_KEY_SIZE];
    // Both sizes go in as the room in the buffer and come back as the length of the key, so they
    // must be set before the calls.
    size_t uUserKeySize = sizeof auUserKey;
    size_t uLocalKeySize = sizeof auLocalKey;
    const bool bMade =
        rstrPassword.GetSize() >= uMIN_PASSWORD_SIZE &&
        generate_Ku(auProtocol, std::size(auProtocol), reinterpret_cast<const uint8_t*>(rstrPassword.CStr()),
                    rstrPassword.GetSize(), auUserKey, &uUserKeySize) == SNMPERR_SUCCESS &&
        generate_kul(auProtocol, std::size(auProtocol), rblobEngineId.GetFirstIndexPtr(), rblobEngineId.GetSize(),
                     auUserKey, uUserKeySize, auLocalKey, &uLocalKeySize) == SNMPERR_SUCCESS;
    return bMade ? CBlob(auLocalKey, static_cast<unsigned>(uLocalKeySize)) : CBlob();
}

bool IsSnmpV3DigestValid(IAaaCtrl::ESnmpV3Protocol eProtocol, const CBlob& rblobKey, const CBlob& rblobMessage,
                         const CBlob& rblobDigest)
{
    return eProtocol == IAaaCtrl::eSNMP_HMAC_MD5 ? IsDigestValid(CMd5Mac(), rblobKey, rblobMessage, rblobDigest)
                                                 : IsDigestValid(CSha1Mac(), rblobKey, rblobMessage, rblobDigest);
}

} // namespace JxTech
