#pragma once

#include "Basic/Result.h"

#include <openssl/types.h>

namespace JxTech
{

class CTime;

// Reads the time forms that certificates use; resFE_FAIL for any other, and the time stays.
JxResult ReadAsn1Time(const ASN1_TIME* pAsn1Time, CTime* pTime);

} // namespace JxTech
