// What the classes cost on one voice packet, against the same work with the bare library.

#include "Crypto/CAes.h"
#include "Crypto/CHMac.h"

#include <chrono>
#include <cstdio>
#include <fstream>
#include <openssl/core_names.h>
#include <openssl/evp.h>
#include <string>
#include <unistd.h>

namespace
{

using namespace JxTech;

constexpr unsigned uPACKET = 160;
constexpr unsigned uPACKETS = 1000000;
// HMAC uses all 20 bytes, AES only the first 16.
constexpr uint8_t auKEY[20] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18, 19, 20};

uint8_t g_auPacket[uPACKET];

// The least time for a packet of several rounds, in nanoseconds.
template <typename TWork>
double Measure(const TWork& work)
{
    // Far above any real result, so that the first round replaces it.
    double fBest = 1e9;
    for (int nRound = 0; nRound < 5; ++nRound)
    {
        const auto start = std::chrono::steady_clock::now();
        for (unsigned u = 0; u < uPACKETS; ++u)
        {
            work();
        }
        const std::chrono::duration<double, std::nano> elapsed = std::chrono::steady_clock::now() - start;
        // The least is kept because other load on the machine can only add time.
        fBest = std::min(fBest, elapsed.count() / uPACKETS);
    }
    return fBest;
}

void Report(const char* pszName, double fOwn, double fBare)
{
    // The ratio is the cost of the class: 600 ns against 500 ns prints 1.20.
    std::printf("%-9s %6.0f ns, bare library %6.0f ns, ratio %.2f\n", pszName, fOwn, fBare, fOwn / fBare);
}

long GetMemoryPages()
{
    long nTotal = 0;
    long nResident = 0;
    // The second number is the resident size in pages; the first is read only to get past it.
    std::ifstream("/proc/self/statm") >> nTotal >> nResident;
    return nResident;
}

} // namespace

int main()
{
    uint8_t auIv[16] = {};

    CAes aes;
    const auto encrypt = [&] {
        unsigned uSize = 0;
        // Another IV for each packet, here and in the bare version, so both pay for setting it.
        ++auIv[0];
        aes.Begin(CCipher::eACTION_ENCRYPT, CCipher::eMODE_CTR, auKEY, 16, auIv, 16);
        aes.Update(g_auPacket, uPACKET, g_auPacket, &uSize);
        // The packet is ten whole blocks, so End has no tail to write. With one, this address
        // would overwrite the start of the packet.
        aes.End(g_auPacket, &uSize);
    };
    // Fetched once and outside the timed work, so the bare figure holds no lookup of the
    // algorithm.
    EVP_CIPHER* const pCipher = EVP_CIPHER_fetch(nullptr, "AES-128-CTR", nullptr);
    EVP_CIPHER_CTX* const pCipherContext = EVP_CIPHER_CTX_new();
    const double fBareAes = Measure([&] {
        int nSize = 0;
        ++auIv[0];
        EVP_EncryptInit_ex2(pCipherContext, pCipher, auKEY, auIv, nullptr);
        EVP_EncryptUpdate(pCipherContext, g_auPacket, &nSize, g_auPacket, uPACKET);
        EVP_EncryptFinal_ex(pCipherContext, g_auPacket, &nSize);
    });
    Report("CAes", Measure(encrypt), fBareAes);

    CSha1Mac mac;
    uint8_t auMac[20];
    const auto authenticate = [&] {
        mac.Begin(auKEY, sizeof(auKEY));
        mac.Update(g_auPacket, uPACKET);
        mac.End(auMac);
    };
    EVP_MAC* const pMac = EVP_MAC_fetch(nullptr, "HMAC", nullptr);
    EVP_MAC_CTX* const pMacContext = EVP_MAC_CTX_new(pMac);
    char szDigest[] = "SHA1";
    // A length of 0 lets the library measure the text itself.
    const OSSL_PARAM astParameters[] = {OSSL_PARAM_construct_utf8_string(OSSL_MAC_PARAM_DIGEST, szDigest, 0),
                                        OSSL_PARAM_construct_end()};
    EVP_MAC_CTX_set_params(pMacContext, astParameters);
    const double fBareMac = Measure([&] {
        size_t uSize = 0;
        // The key is given anew for each packet, to match the Begin of the class.
        EVP_MAC_init(pMacContext, auKEY, sizeof(auKEY), nullptr);
        EVP_MAC_update(pMacContext, g_auPacket, uPACKET);
        EVP_MAC_final(pMacContext, auMac, &uSize, sizeof(auMac));
    });
    Report("CSha1Mac", Measure(authenticate), fBareMac);

    // Taken after the measurements, when first-time allocations are done. A leak of one byte per
    // packet would then show as roughly 9,800 KB.
    const long nBefore = GetMemoryPages();
    for (unsigned u = 0; u < 10 * uPACKETS; ++u)
    {
        encrypt();
        authenticate();
    }
    // Pages become kilobytes: 3 pages of 4096 bytes print as 12.
    std::printf("Memory grew by %ld KB over 10 million packets\n",
                (GetMemoryPages() - nBefore) * sysconf(_SC_PAGESIZE) / 1024);

    EVP_MAC_CTX_free(pMacContext);
    EVP_MAC_free(pMac);
    EVP_CIPHER_CTX_free(pCipherContext);
    EVP_CIPHER_free(pCipher);
    return 0;
}
