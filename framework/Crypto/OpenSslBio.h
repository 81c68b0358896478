#pragma once

#include "Cap/CBlob.h"

#include <memory>
#include <openssl/bio.h>

namespace JxTech
{

struct SBioRelease
{
    void operator()(BIO* pBio) const { BIO_free_all(pBio); }
};
using COwnedBio = std::unique_ptr<BIO, SBioRelease>;

// A BIO that reads the blob's bytes, which must outlive it.
COwnedBio ReadBlob(const CBlob& rblob);

// What was written into a memory BIO replaces the blob's content.
JxResult StoreBio(BIO* pBio, CBlob& rblob);

} // namespace JxTech
