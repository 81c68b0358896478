/*
 * Hands out random bytes from OpenSSL's generator and feeds entropy into it. Initialization seeds
 * until the library reports that it has enough; each seed is a SHA-1 digest over bytes from the
 * kernel's devices and facts of the process. Later requests for a blob go through the raw-buffer
 * version of Generate. The only state kept here is the atomic seed counter, as the generator
 * itself lives in the library.
 */
#include "Crypto/CSecurePrng.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Crypto/CCrypto.h"
#include "Crypto/CHash.h"

#include <atomic>
#include <ctime>
#include <fcntl.h>
#include <openssl/crypto.h>
#include <openssl/rand.h>
#include <poll.h>
#include <sys/stat.h>
#include <unistd.h>

namespace JxTech
{

namespace
{

constexpr unsigned uMAX_SEEDS = 8; // A generator that still lacks entropy then has none to come.

JxResult Refuse(const char* pszText, JxResult res)
{
    JxTrace2(nullptr, g_stFrameworkCrypto, "CSecurePrngOpenSsl(static)::%s", pszText);
    return res;
}

// Reads what the device has to give at once.
unsigned ReadDevice(const char* pszPath, uint8_t* puBuffer, unsigned uSize)
{
    constexpr int nWAIT_MS = 10;

    // Opened without blocking, so that a device that has run dry cannot hang the caller.
    const int nFd = open(pszPath, O_RDONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC);
    if (nFd < 0)
    {
        return 0;
    }
    pollfd stPoll{nFd, POLLIN, 0};
    // A timeout, an error and an empty read all count as 0 bytes. A short read is fine too,
    // because the caller adds up what it gets.
    const ssize_t nRead = poll(&stPoll, 1, nWAIT_MS) == 1 ? read(nFd, puBuffer, uSize) : 0;
    close(nFd);
    return nRead > 0 ? static_cast<unsigned>(nRead) : 0;
}

} // namespace

JxResult CSecureSeedTavikFw::GenerateSeed(uint8_t* puSeed)
{
    static std::atomic<uint32_t> uCounter{0};

    if (puSeed == nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkCrypto, "CSecureSeedTavikFw(static)::GenerateSeed-Invalid argument.");
        return resFE_INVALID_ARGUMENT;
    }
    // The 32 bytes and four 4-byte numbers leave no gaps, so all 48 bytes that are hashed have a
    // defined value.
    struct
    {
        uint8_t m_auEntropy[32];
        uint32_t m_uProcess;
        uint32_t m_uUser;
        uint32_t m_uTime;
        uint32_t m_uCounter; // Seeds differ even when no device answers.
    } stFacts{{}, static_cast<uint32_t>(getpid()), getuid(), static_cast<uint32_t>(time(nullptr)), ++uCounter};

    unsigned uFilled = 0;
    for (const char* pszDevice : {"/dev/urandom", "/dev/random", "/dev/srandom"})
    {
        if (uFilled < sizeof(stFacts.m_auEntropy))
        {
            // Each device only fills what is still missing: after 20 bytes from the first, the
            // second is asked for 12 and writes them behind.
            uFilled += ReadDevice(pszDevice, stFacts.m_auEntropy + uFilled, sizeof(stFacts.m_auEntropy) - uFilled);
        }
    }

    CSha1 hash;
    JxResult res = hash.Begin();
    if (JxSucceeded(res))
    {
        hash.Update(reinterpret_cast<const uint8_t*>(&stFacts), sizeof(stFacts));
        res = hash.End(puSeed);
    }
    // An ordinary memset before the return could be optimized away. This runs after a failed hash
    // as well.
    OPENSSL_cleanse(&stFacts, sizeof(stFacts));
    return res;
}

JxResult CSecurePrng::Generate(unsigned uSize, uint8_t* puOut)
{
    // The library takes the size as an int, in which anything larger would turn negative.
    if (puOut == nullptr || uSize > INT32_MAX)
    {
        return Refuse("Generate-Invalid argument.", resFE_INVALID_ARGUMENT);
    }
    return RAND_bytes(puOut, static_cast<int>(uSize)) == 1
               ? resS_OK
               : RefuseCryptoWithError(g_stFrameworkCrypto, nullptr, "CSecurePrngOpenSsl", "Generate-", resFE_FAIL);
}

JxResult CSecurePrng::Generate(unsigned uSize, CBlob* pOut)
{
    if (pOut == nullptr)
    {
        return Refuse("Generate-Invalid argument.", resFE_INVALID_ARGUMENT);
    }
    CBlob blob(uSize);
    JxResult res = blob.Resize(uSize);
    if (JxSucceeded(res) && uSize != 0)
    {
        // Filled in a local blob, so the caller's blob changes only after success.
        res = Generate(uSize, blob.GetFirstIndexPtr());
    }
    if (JxSucceeded(res))
    {
        *pOut = std::move(blob);
    }
    return res;
}

uint32_t DrawRandom()
{
    uint32_t uRandom = 0;
    CSecurePrng::Generate(sizeof uRandom, reinterpret_cast<uint8_t*>(&uRandom));
    return uRandom;
}

JxResult CSecurePrng::SetSeed(unsigned uSize, const uint8_t* puSeed)
{
    if (puSeed == nullptr || uSize > INT32_MAX)
    {
        return Refuse("SetSeed-Invalid argument.", resFE_INVALID_ARGUMENT);
    }
    RAND_seed(puSeed, static_cast<int>(uSize));
    return RAND_status() == 1 ? resS_OK : Refuse("SetSeed-The generator lacks entropy.", resFE_FAIL);
}

JxResult InitializeCSecurePrng()
{
    for (unsigned uSeeds = 0; RAND_status() != 1; ++uSeeds)
    {
        uint8_t auSeed[CSecureSeedTavikFw::uSEED_SIZE];
        // Rounds 0 to 7 each add a seed. If the generator is still not ready at 8, this ends in a
        // failure instead of looping forever.
        const JxResult res = uSeeds < uMAX_SEEDS ? CSecureSeedTavikFw::GenerateSeed(auSeed) : resFE_FAIL;
        if (JxFailed(res))
        {
            return res;
        }
        RAND_seed(auSeed, sizeof(auSeed));
    }
    return resS_OK;
}

} // namespace JxTech
