/*
 * Builds a small chain of certificates with the openssl command line, for tests that need real
 * ones. The constructor makes the keys, then the extension files, then the root, and has Issue
 * sign the intermediate with the root and the server with the intermediate. Get reads one of them
 * back as a CCertificate. A step that fails is reported as a test failure but does not stop the
 * ones after it.
 */
#pragma once

#include "Crypto/test/COpenSslTool.h"
#include "Pki/CCertificate.h"

#include <gtest/gtest.h>
#include <string>

namespace JxTech
{

// A folder with a root, an intermediate authority and a server certificate: "root", "intermediate", "server",
// each with its ".key".
class CTestAuthority : public COpenSslTool
{
public:
    explicit CTestAuthority(const std::string& algorithm = "-algorithm EC -pkeyopt ec_paramgen_curve:P-256",
                            const std::string& digest = "-sha256", const std::string& serverExtensions = "")
    {
        // The doubled backslash reaches printf as an escape, and printf makes the line ends of the
        // extension file.
        const std::string authority = "basicConstraints=critical,CA:TRUE\\nkeyUsage=critical,keyCertSign,cRLSign\\n";
        for (const char* pszName : {"root", "intermediate", "server"})
        {
            EXPECT_TRUE(Run("openssl genpkey -out " + std::string(pszName) + ".key " + algorithm));
        }
        EXPECT_TRUE(Run("printf '" + authority + "' >authority.ext; printf 'basicConstraints=CA:FALSE\\n" +
                        serverExtensions + "' >server.ext"));
        EXPECT_TRUE(Run("openssl req -x509 -new -key root.key -out root -subj /CN=Root " + digest +
                        " -days 30 -addext keyUsage=critical,keyCertSign,cRLSign"));
        EXPECT_TRUE(Issue("intermediate", "root", "/C=CA/O=Works/CN=Intermediate", "authority.ext", digest));
        EXPECT_TRUE(
            Issue("server", "intermediate", "/O=Works/CN=server.example/CN=second.example", "server.ext", digest));
    }

    // Needs the key of the name, the issuer's certificate and key and the extension file to be
    // there already. The subject goes into the command unquoted, so it must hold no spaces.
    bool Issue(const std::string& name, const std::string& issuer, const std::string& subject,
               const std::string& extensions, const std::string& digest) const
    {
        return Run("openssl req -new -key " + name + ".key -out " + name + ".csr -subj " + subject +
                   " && openssl x509 -req -in " + name + ".csr -out " + name + " -CA " + issuer + " -CAkey " + issuer +
                   ".key -CAcreateserial -days 20 -extfile " + extensions + " " + digest);
    }

    CCertificate Get(const std::string& name) const
    {
        CCertificate certificate;
        const CBlob blob = Read(name);
        EXPECT_EQ(certificate.Restore(&blob), resS_OK) << name;
        return certificate;
    }
};

} // namespace JxTech
