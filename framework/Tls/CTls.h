#pragma once

#include "Basic/Result.h"

#include <openssl/ssl.h>

namespace JxTech
{

// Starts the TLS library, before anybody else uses it. It stays to the end of the process: it cannot start twice,
// and threads that still run then may be using it.
inline JxResult InitializeCTls()
{
    return OPENSSL_init_ssl(OPENSSL_INIT_NO_ATEXIT, nullptr) == 1 ? resS_OK : resFE_FAIL;
}

} // namespace JxTech
