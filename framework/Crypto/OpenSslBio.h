#pragma once

#include "Cap/CBlob.h"
#include "Crypto/COwned.h"

#include <openssl/bio.h>

namespace JxTech
{

using COwnedBio = COwned<BIO, BIO_free_all>;

// A BIO that reads the blob's bytes, which must outlive it.
COwnedBio ReadBlob(const CBlob& rblob);

// What was written into a memory BIO replaces the blob's content.
JxResult StoreBio(BIO* pBio, CBlob& rblob);

} // namespace JxTech
