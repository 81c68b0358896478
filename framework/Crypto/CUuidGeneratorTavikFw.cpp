/*
 * Makes hexadecimal identifiers by hashing the machine id, a name, the up-time, a counter and
 * sixteen random bytes drawn once per run. The initialization must come before SetMachineId and
 * Generate, since it clears the id and the counter and draws the random bytes. The mutex guards
 * the id, and the counter is atomic.
 */
#include "Crypto/CUuidGeneratorTavikFw.h"

#include "Basic/JxStringFormat.h"
#include "Kernel/CTimer.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <sys/random.h>

namespace JxTech
{

namespace
{

std::mutex ms_machineIdMutex; // The id may be set while others generate.
char ms_szMachineId[50];
std::atomic<uint32_t> ms_uCounter{0};
uint8_t ms_auRun[16]; // Up-time and counter alone repeat from boot to boot, and others can guess them.

JxResult Digest(CHash& rHash, const CString& rstrName, uint8_t* puDigest)
{
    // The counter tells apart two calls with the same name within one millisecond.
    const uint32_t auMoment[] = {static_cast<uint32_t>(CTimer::GetSystemUpTimeMs()), ++ms_uCounter};

    const JxResult res = rHash.Begin();
    if (JxFailed(res))
    {
        return res;
    }
    const std::lock_guard lock(ms_machineIdMutex);
    for (const std::string_view text : {std::string_view(ms_szMachineId), rstrName.View()})
    {
        rHash.Update(reinterpret_cast<const uint8_t*>(text.data()), static_cast<unsigned>(text.size()));
    }
    rHash.Update(reinterpret_cast<const uint8_t*>(auMoment), sizeof(auMoment));
    rHash.Update(ms_auRun, sizeof(ms_auRun));
    return rHash.End(puDigest);
}

} // namespace

void CUuidGeneratorTavikFw::SetMachineId(const CString& rstrMachineId)
{
    const std::lock_guard lock(ms_machineIdMutex);
    JxSnprintf(ms_szMachineId, sizeof(ms_szMachineId), "%s", rstrMachineId.CStr());
}

void CUuidGeneratorTavikFw::Generate(CHash::EAlgorithm eAlgorithm, const CString& rstrName, unsigned uLength,
                                     CString& rstrUuid)
{
    uint8_t auDigest[CHash::uMAX_DIGEST_SIZE];
    // Two characters for each byte of the longest digest, and the NUL.
    char acText[2 * CHash::uMAX_DIGEST_SIZE + 1];
    size_t uSize = 0;
    const auto generate = [&](CHash&& rHash) {
        if (JxSucceeded(Digest(rHash, rstrName, auDigest)))
        {
            uSize = JxByteArrayToHexString(false, auDigest, rHash.GetDigestSize(), acText, sizeof(acText));
        }
    };
    if (eAlgorithm == CHash::eHASH_MD5)
    {
        generate(CMd5());
    }
    else if (eAlgorithm == CHash::eHASH_SHA1)
    {
        generate(CSha1());
    }
    // The size is still 0 after a failed digest or for another algorithm, which gives an empty
    // text. With MD5, a length of 8 keeps the first 8 characters and a length of 50 gives all 32.
    rstrUuid.Assign({acText, uLength == 0 ? uSize : std::min<size_t>(uLength, uSize)});
}

JxResult InitializeCUuidGeneratorTavikFw()
{
    ms_szMachineId[0] = '\0';
    ms_uCounter = 0;
    return getrandom(ms_auRun, sizeof(ms_auRun), 0) == sizeof(ms_auRun) ? resS_OK : resFE_FAIL;
}

} // namespace JxTech
