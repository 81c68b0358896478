#pragma once

#include <map>
#include <string>

namespace JxTech
{

// What an update asks of its files, the least first.
enum class EIntegrity
{
    eOPTIONAL, // A checksum list counts when there is one.
    eCHECKSUM,
    eSIGNATURE // The list must be signed.
};

struct SXmlNode;

// The list that vouches for every file of an update, by its path below the packs' location:
//
//     <MfpSum Algo="SHA1"><Sum File="/Series/FirmwarePacks/Gateway/2.0/Gateway.mfp">40 hexadecimal
//     digits</Sum></MfpSum>
class CFpuChecksumManager
{
public:
    // Whether the signature (RSA over SHA-256) is that of the certificate, and this one is meant to sign code. Its
    // dates do not count: a unit without a clock must be able to update.
    static bool IsSignedBy(std::string_view list, std::string_view signature, std::string_view certificate);

    void SetPathPrefix(std::string_view prefix) { m_uPathPrefixLength = prefix.size(); }
    bool ParseChecksums(std::string_view list);
    bool IsLoaded() const { return m_bChecksumsLoaded; } // Also after a failure.
    bool ValidateFile(std::string_view path, std::string_view name, std::string_view content) const;

private:
    void Read(const SXmlNode& rstElement, std::string_view within);
    void ReadAttributes(const SXmlNode& rstElement, std::string_view known);

    std::map<std::string, std::string> m_mapChecksums;
    bool m_bValid = true;
    bool m_bChecksumsLoaded = false;
    size_t m_uPathPrefixLength = 0;
};

} // namespace JxTech
