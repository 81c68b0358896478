#pragma once

#include "Pki/CCertificate.h"

namespace JxTech
{

bool IsValidNow(const CCertificate& rCertificate);
bool ExpiresLater(const CCertificate& rFirst, const CCertificate& rSecond);
bool IsAuthority(const CCertificate& rCertificate);

// Whether its extended key usage names this CExtendedKeyUsage::EFlag; without the extension it names none.
bool HasPurpose(const CCertificate& rCertificate, unsigned uPurpose);

// Bits as ICertCtrl takes them. Without the key usage extension a certificate has none, not even an extended one.
bool HasKeyUsages(const CCertificate& rCertificate, unsigned uKeyUsages);

} // namespace JxTech
