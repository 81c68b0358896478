/*
 * Checks the files of an update against a list of SHA-1 sums, and the list against a signature.
 * IsSignedBy works on the raw text and keeps nothing; ParseChecksums turns the text into a tree
 * and walks it into the map that ValidateFile looks up. A fault found on the walk clears m_bValid
 * for good but does not stop the walk, and ValidateFile does not ask for it, so callers must heed
 * the answer of ParseChecksums first.
 */
#include "FpuPacks/CFpuChecksumManager.h"

#include "Cap/CBlob.h"
#include "Cap/Text.h"
#include "Crypto/CPublicKey.h"
#include "Crypto/CRsa.h"
#include "FpuPacks/XmlTree.h"
#include "NlmCore/VornDiagnosticTrace.h"
#include "Pki/CCertificate.h"

namespace JxTech
{

namespace
{

CBlob Digest(CHash&& rHash, std::string_view content)
{
    CBlob blobDigest;
    rHash.Begin();
    rHash.Update(reinterpret_cast<const uint8_t*>(content.data()), content.size());
    rHash.End(&blobDigest);
    return blobDigest;
}

} // namespace

bool CFpuChecksumManager::IsSignedBy(std::string_view list, std::string_view signature, std::string_view certificate)
{
    const CBlob blobCertificate(certificate.data(), certificate.size());
    const CBlob blobSignature(signature.data(), signature.size());
    const CBlob blobDigest = Digest(CSha2(), list);
    CCertificate signer;
    CExtendedKeyUsage usage;
    CPublicKey key;
    // The order matters: the key is used only once the certificate has been read. Comparing with
    // resS_TRUE and resS_OK makes any other success code count as a no.
    return JxSucceeded(signer.Restore(&blobCertificate)) && signer.GetExtendedKeyUsageExtension(&usage) == resS_TRUE &&
           usage.GetFlag(CExtendedKeyUsage::eCODE_SIGNING) == resS_TRUE && JxSucceeded(signer.GetPublicKey(&key)) &&
           CRsa().Verify(&key, &blobSignature, &blobDigest, CHash::eHASH_SHA256) == resS_OK;
}

bool CFpuChecksumManager::ParseChecksums(std::string_view list)
{
    m_bChecksumsLoaded = true;
    SXmlNode stRoot;
    if (!ReadXmlTree(list, stRoot))
    {
        return false;
    }
    Read(stRoot, {});
    return m_bValid;
}

void CFpuChecksumManager::Read(const SXmlNode& rstElement, std::string_view within)
{
    const std::string& rstrName = rstElement.m_strName;
    if (rstrName != "MfpSum" && rstrName != "Sum")
    {
        VornDiagnosticTrace(ePACKAGE_ADMIN, eTRACE_WARNING, "FPU Checksum file: Unknown element <%s>",
                            rstrName.c_str());
    }
    else if (within != (rstrName == "Sum" ? "MfpSum" : ""))
    {
        VornDiagnosticTrace(ePACKAGE_ADMIN, eTRACE_ERROR, "FPU Checksum file: Element <%s> not where it should be",
                            rstrName.c_str());
        m_bValid = false;
    }
    else
    {
        within = rstrName;
        ReadAttributes(rstElement, rstrName == "Sum" ? "File" : "Algo");
    }
    for (const SXmlNode& rstChild : rstElement.m_vecChildren)
    {
        // An unknown element hands on what it was given: a Sum inside an Other inside the MfpSum
        // still counts, while a Sum at the root is an error.
        Read(rstChild, within);
    }
}

void CFpuChecksumManager::ReadAttributes(const SXmlNode& rstElement, std::string_view known)
{
    const char* const pszElement = rstElement.m_strName.c_str();
    for (const auto& [strName, strValue] : rstElement.m_vecAttributes)
    {
        if (strName != known)
        {
            VornDiagnosticTrace(ePACKAGE_ADMIN, eTRACE_WARNING,
                                "FPU Checksum file: Unknown attribute \"%s\" for element <%s>", strName.c_str(),
                                pszElement);
        }
        else if (strName == "File")
        {
            // Of two entries for the same file the first one counts.
            m_mapChecksums.try_emplace(strValue, rstElement.GetText());
        }
        else if (strValue != "SHA1")
        {
            VornDiagnosticTrace(ePACKAGE_ADMIN, eTRACE_ERROR, "FPU Checksum file: Unsupported digest algorithm");
            m_bValid = false;
        }
    }
    if (known == "File" && rstElement.Find(known) == nullptr)
    {
        VornDiagnosticTrace(ePACKAGE_ADMIN, eTRACE_ERROR,
                            "FPU Checksum file: Missing attribute \"File\" for element <%s>", pszElement);
        m_bValid = false;
    }
}

bool CFpuChecksumManager::ValidateFile(std::string_view path, std::string_view name, std::string_view content) const
{
    // The prefix is cut by length, not compared. With the prefix "/packs", the path
    // "/packs/Series/2.0" and the name "a.mfp" give the key "/Series/2.0/a.mfp".
    path.remove_prefix(std::min(m_uPathPrefixLength, path.size()));
    const auto it = m_mapChecksums.find(std::string(path).append("/").append(name));
    const CBlob blobDigest = Digest(CSha1(), content);
    CString strDigest;
    for (const uint8_t uByte : blobDigest.View())
    {
        strDigest.Format(strDigest.GetSize(), "%02x", uByte);
    }
    // Without the check for an empty digest, an entry without digits would match a hash that gave
    // nothing.
    return it != m_mapChecksums.end() && !strDigest.IsEmpty() && IsEqualNoCase(it->second, strDigest);
}

} // namespace JxTech
