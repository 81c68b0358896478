/*
 * Connects blobs with OpenSSL's memory BIOs: reading uses the blob's bytes in place, writing
 * copies the BIO's bytes out.
 */
#include "Crypto/OpenSslBio.h"

namespace JxTech
{

COwnedBio ReadBlob(const CBlob& rblob)
{
    // The library refuses a null pointer even for no bytes.
    return COwnedBio(BIO_new_mem_buf(rblob.IsEmpty() ? static_cast<const void*>("") : rblob.GetFirstIndexPtr(),
                                     static_cast<int>(rblob.GetSize())));
}

JxResult StoreBio(BIO* pBio, CBlob& rblob)
{
    char* pcText = nullptr;
    const unsigned uSize = static_cast<unsigned>(BIO_get_mem_data(pBio, &pcText));
    // Room is made before the old content goes, so a failed allocation leaves the blob unchanged.
    const JxResult res = rblob.ReserveCapacity(uSize);
    if (JxFailed(res))
    {
        return res;
    }
    rblob.EraseAll();
    return rblob.Append(pcText, uSize);
}

} // namespace JxTech
