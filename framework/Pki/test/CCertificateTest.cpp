/*
 * Checks what a certificate tells about itself and how it is stored, copied, compared and
 * verified. Most certificates come from a test authority run with the openssl tool; where exact
 * bytes matter, one is built directly with OpenSSL calls. The getters share one convention that
 * the tests rely on: resS_TRUE and resS_FALSE tell whether an extension or flag is there, while
 * the resFE codes stand for misuse or unreadable data.
 */
#include "Cap/CMarshaler.h"
#include "Pki/test/CTestAuthority.h"

#include <openssl/err.h>
#include <openssl/x509.h>

namespace JxTech
{

namespace
{

// A certificate that names its subject only, byte for byte.
CCertificate MakeNamed(std::initializer_list<std::string_view> commonNames)
{
    X509* const pX509 = X509_new();
    for (const std::string_view name : commonNames)
    {
        // The length is passed explicitly, so a null byte inside a name is kept. The last two
        // arguments append each name as an entry of its own.
        X509_NAME_add_entry_by_NID(X509_get_subject_name(pX509), NID_commonName, V_ASN1_UTF8STRING,
                                   reinterpret_cast<const unsigned char*>(name.data()), static_cast<int>(name.size()),
                                   -1, 0);
    }
    CCertificate certificate(pX509);
    // Gives up the local reference; the certificate must have secured its own hold on the X509 by
    // now.
    X509_free(pX509);
    return certificate;
}

} // namespace

TEST(CCertificate, ComesBackFromEveryFormAsTheSame)
{
    const CTestAuthority authority;
    const CCertificate server = authority.Get("server");
    for (const CCertificate::EEncoding eEncoding : {CCertificate::eENCODING_DER, CCertificate::eENCODING_PEM})
    {
        CBlob blob;
        CCertificate restored;
        ASSERT_EQ(server.Store(&blob, eEncoding), resS_OK);
        // Restore is not told the encoding and has to recognise DER and PEM by itself.
        ASSERT_EQ(restored.Restore(&blob), resS_OK);
        EXPECT_TRUE(restored == server);
        EXPECT_FALSE(restored == authority.Get("root"));
    }
    ASSERT_EQ(InitializeCMarshaler(), resS_OK);
    CCertificate received;
    {
        CMarshaler marshaler; // It goes before the pool that its segments come from.
        marshaler << server;
        marshaler >> received;
    }
    EXPECT_TRUE(received == server);

    const CBlob blobGarbage("no certificate", 14);
    EXPECT_EQ(received.Restore(&blobGarbage), resFE_FAIL);
    EXPECT_TRUE(received == server) << "a failure keeps the former one";
    // OpenSSL keeps one error queue for each thread, and SSL_get_error looks into it, so the
    // failed parse must not leave an entry behind.
    EXPECT_EQ(ERR_peek_error(), 0u) << "a TLS connection on this thread would take it for its own";
    FinalizeCMarshaler();
}

TEST(CCertificate, TellsNamesAndExtensions)
{
    // These extensions go into the server certificate; the checks below depend on their order and
    // number.
    const CTestAuthority authority(
        "-algorithm EC -pkeyopt ec_paramgen_curve:P-256", "-sha256",
        "keyUsage=digitalSignature,keyAgreement\\nextendedKeyUsage=clientAuth,serverAuth\\n"
        "subjectAltName=DNS:server.example,IP:192.0.2.7,email:a@server.example\\n"
        "authorityInfoAccess=caIssuers;URI:http://ca.example/,OCSP;URI:http://ocsp.example/\\n"
        "subjectKeyIdentifier=hash\\nauthorityKeyIdentifier=keyid:always\\n");
    const CCertificate server = authority.Get("server");
    const CCertificate intermediate = authority.Get("intermediate");

    CCertificateSubject subject;
    CCertificateIssuer issuer;
    CVector<CString> vecNames;
    // The text and the flag start with values that a search without result must leave or change:
    // the text stays, the flag turns false.
    CString strText("as it was");
    bool bFound = true;
    ASSERT_EQ(server.GetSubject(&subject), resS_OK);
    ASSERT_EQ(server.GetIssuer(&issuer), resS_OK);
    EXPECT_EQ(subject.GetNames(CCertificateName::eCOMMON_NAME, &vecNames), resS_OK);
    EXPECT_TRUE(vecNames == CVector<CString>({"server.example", "second.example"}));
    // A missing name is no error. The result is resS_OK, and only the flag tells.
    EXPECT_EQ(subject.GetName(CCertificateName::eLOCALITY_NAME, &strText, &bFound), resS_OK);
    EXPECT_FALSE(bFound);
    EXPECT_EQ(strText, "as it was");
    EXPECT_EQ(issuer.GetName(CCertificateName::eCOMMON_NAME, &strText, &bFound), resS_OK);
    EXPECT_EQ(strText, "Intermediate");
    EXPECT_FALSE(issuer == subject);

    CKeyUsage usage;
    ASSERT_EQ(server.GetKeyUsageExtension(&usage), resS_TRUE);
    EXPECT_EQ(usage.GetFlag(CKeyUsage::eDIGITAL_SIGNATURE | CKeyUsage::eKEY_AGREEMENT), resS_TRUE);
    // Several flags in one question must all be set. The signature flag is there but certificate
    // signing is not, so the answer is false.
    EXPECT_EQ(usage.GetFlag(CKeyUsage::eDIGITAL_SIGNATURE | CKeyUsage::eKEY_CERTIFICATE_SIGNING), resS_FALSE);
    EXPECT_EQ(usage.GetFlag(CKeyUsage::eDECIPHER_ONLY), resS_FALSE);
    EXPECT_EQ(usage.IsCritical(), resS_FALSE);

    CExtendedKeyUsage extendedUsage;
    ASSERT_EQ(server.GetExtendedKeyUsageExtension(&extendedUsage), resS_TRUE);
    EXPECT_EQ(extendedUsage.GetFlag(CExtendedKeyUsage::eSERVER_AUTHENTICATION), resS_TRUE);
    EXPECT_EQ(extendedUsage.GetFlag(CExtendedKeyUsage::eOCSP_SIGNING), resS_FALSE);

    CBasicConstraints constraints;
    // Starts at 7 to show that the value is written even when there is no constraint.
    unsigned uPathLength = 7;
    ASSERT_EQ(intermediate.GetBasicConstraintsExtension(&constraints), resS_TRUE);
    EXPECT_EQ(constraints.IsACertificateAuthority(), resS_TRUE);
    // Without a constraint the length reads 0, the same as for pathlen:0, so the two can be told
    // apart by the result code alone.
    EXPECT_EQ(constraints.GetPathLengthConstraint(&uPathLength), resS_FALSE);
    EXPECT_EQ(uPathLength, 0u);

    CSubjectAlternateName names;
    unsigned uCount = 0;
    CCertificateExtension::ENameType eType = CCertificateExtension::eNAME_TYPE_OTHER;
    ASSERT_EQ(server.GetSubjectAlternateNameExtension(&names), resS_TRUE);
    EXPECT_EQ(names.GetNameCount(&uCount), resS_OK);
    EXPECT_EQ(uCount, 3u);
    EXPECT_EQ(names.GetNameType(1, &eType), resS_OK);
    EXPECT_EQ(eType, CCertificateExtension::eNAME_TYPE_IP_ADDRESS);
    EXPECT_EQ(names.GetDnsName(0, &strText), resS_OK);
    EXPECT_EQ(strText, "server.example");
    EXPECT_EQ(names.GetIpAddress(1, &strText), resS_OK);
    EXPECT_EQ(strText, "192.0.2.7");
    // Name 1 is the IP address. Asking for it as a DNS name is refused in the same way as index 3,
    // which lies past the last of the three names.
    EXPECT_EQ(names.GetDnsName(1, &strText), resFE_INVALID_ARGUMENT);
    EXPECT_EQ(names.GetDnsName(3, &strText), resFE_INVALID_ARGUMENT);

    CAuthorityInformationAccess access;
    CString strUri;
    ASSERT_EQ(server.GetAuthorityInformationAccess(&access), resS_TRUE);
    // The caIssuers entry comes first in the extension, so the entry has to be chosen by its
    // method and not by its position.
    EXPECT_EQ(access.GetOcspAccessLocationUri(&strUri), resS_TRUE);
    EXPECT_EQ(strUri, "http://ocsp.example/");

    CAuthorityKeyIdentifier authorityKey;
    CSubjectKeyIdentifier intermediateKey;
    CBlob blobAuthorityKey;
    ASSERT_EQ(server.GetAuthorityKeyIdentifierExtension(&authorityKey), resS_TRUE);
    EXPECT_EQ(authorityKey.GetKeyIdentifier(&blobAuthorityKey), resS_OK);
    // The hash method of openssl makes the identifier a SHA-1 value, which has 20 bytes.
    EXPECT_EQ(blobAuthorityKey.GetSize(), 20u);
    EXPECT_EQ(authorityKey.GetCertificateIssuerCount(&uCount), resS_OK);
    // The extension was made with a key identifier alone and names no issuer.
    EXPECT_EQ(uCount, 0u);
    EXPECT_EQ(intermediate.GetExtendedKeyUsageExtension(&extendedUsage), resS_FALSE);
}

TEST(CCertificate, ReadsAnExtensionOnlyAsWhatItIs)
{
    const CTestAuthority authority;
    const CCertificate root = authority.Get("root");
    CCertificateExtension extension;
    ASSERT_EQ(root.GetExtensionByType(CCertificateExtension::eTYPE_KEY_USAGE, &extension), resS_TRUE);
    CKeyUsage usage;
    CSubjectAlternateName names;
    EXPECT_EQ(extension.GetAs(&usage), resS_OK);
    // A key usage cannot be read as a list of names, so the conversion itself fails.
    EXPECT_EQ(extension.GetAs(&names), resFE_FAIL);
    EXPECT_TRUE(extension == usage);

    // The object of one type, pointed to an extension of another.
    unsigned uCount = 0;
    ASSERT_EQ(root.GetExtensionCount(&uCount), resS_OK);
    for (unsigned u = 0; u < uCount; ++u)
    {
        CAuthorityInformationAccess access;
        CString strUri;
        // GetExtension accepts an object of any extension type without complaint. The mismatch
        // shows when the content is asked for, and there it must be a failure and not a misread
        // value.
        ASSERT_EQ(root.GetExtension(u, &access), resS_OK);
        ASSERT_EQ(root.GetExtension(u, &names), resS_OK);
        EXPECT_EQ(access.GetOcspAccessLocationUri(&strUri), resFE_FAIL);
        EXPECT_EQ(names.GetDnsName(0, &strUri), resFE_FAIL);
    }
    // Valid indexes end at the count minus one.
    EXPECT_EQ(root.GetExtension(uCount, &extension), resFE_INVALID_ARGUMENT);
}

TEST(CCertificateExtension, ComparesByContent)
{
    constexpr struct
    {
        const char* pszOwn;
        const char* pszOther;
        bool bEqual;
    } astCASES[] = {
        {"extendedKeyUsage=clientAuth,serverAuth", "extendedKeyUsage=serverAuth,clientAuth", true},
        {"extendedKeyUsage=clientAuth,serverAuth", "extendedKeyUsage=serverAuth", false},
        {"keyUsage=digitalSignature", "keyUsage=digitalSignature", true},
        {"keyUsage=digitalSignature", "keyUsage=digitalSignature,decipherOnly", false},
        {"keyUsage=digitalSignature", "keyUsage=critical,digitalSignature", false},
        {"keyUsage=digitalSignature", "extendedKeyUsage=serverAuth", false},
        {"basicConstraints=CA:TRUE,pathlen:0", "basicConstraints=CA:TRUE", false},
        {"basicConstraints=CA:TRUE", "basicConstraints=CA:FALSE", false},
        {"nsCertType=server", "nsCertType=client", false},
        {"subjectAltName=DNS:a.example,IP:::1", "subjectAltName=DNS:a.example,IP:::1", true},
        {"subjectAltName=DNS:a.example", "subjectAltName=DNS:b.example", false},
        {"subjectAltName=DNS:a.example", "subjectAltName=email:a.example", false},
    };
    const COpenSslTool tool;
    ASSERT_TRUE(tool.Run("openssl genpkey -algorithm ED25519 -out key"));
    // Builds a self-signed certificate around one extension and returns that extension. The checks
    // inside are EXPECT, because the ASSERT macros return without a value and cannot stand in a
    // function that returns one.
    const auto make = [&](const char* pszExtension) {
        // The ext section holds just the line under test, which is read back as extension 0. The
        // doubled backslashes become line ends in the shell's printf.
        EXPECT_TRUE(
            tool.Run(std::string("printf '[req]\\ndistinguished_name=dn\\nx509_extensions=ext\\n[dn]\\n[ext]\\n") +
                     pszExtension +
                     "\\n' >config && openssl req -x509 -new -key key -subj /CN=x -config config -out certificate"));
        const CBlob blob = tool.Read("certificate");
        CCertificate certificate;
        CCertificateExtension extension;
        EXPECT_EQ(certificate.Restore(&blob), resS_OK);
        EXPECT_EQ(certificate.GetExtension(0, &extension), resS_OK);
        // The certificate ends with this call, so the extension has to stay usable without it.
        return extension;
    };
    for (const auto& rstCase : astCASES)
    {
        // Both sides use the same key and subject and overwrite the same files, so each must be
        // read completely before the other is made.
        EXPECT_EQ(make(rstCase.pszOwn) == make(rstCase.pszOther), rstCase.bEqual)
            << rstCase.pszOwn << " and " << rstCase.pszOther;
    }
}

TEST(CCertificate, PassesOverNamesThatWouldBeCutShort)
{
    // The length of 26 is 12 for "good.example", 1 for the null byte and 13 for ".evil.example".
    // Without it the view would end at the null byte, and so would a C string made from the whole
    // name.
    const std::string_view forged("good.example\0.evil.example", 26);
    CCertificateSubject subject;
    CVector<CString> vecNames;
    CString strName;
    bool bFound = true;

    ASSERT_EQ(MakeNamed({forged}).GetSubject(&subject), resS_OK);
    EXPECT_EQ(subject.GetName(CCertificateName::eCOMMON_NAME, &strName, &bFound), resS_OK);
    // The name is treated as absent. Handing out "good.example" would let a certificate pass for a
    // host it does not name.
    EXPECT_FALSE(bFound);
    EXPECT_EQ(subject.GetNames(CCertificateName::eCOMMON_NAME, &vecNames), resS_OK);
    EXPECT_TRUE(vecNames.IsEmpty());

    ASSERT_EQ(MakeNamed({forged, "honest.example"}).GetSubject(&subject), resS_OK);
    EXPECT_EQ(subject.GetNames(CCertificateName::eCOMMON_NAME, &vecNames), resS_OK);
    // Only the name with the null byte is dropped; the one after it is still found.
    EXPECT_TRUE(vecNames == CVector<CString>({"honest.example"}));
}

TEST(CCertificate, KeepsItsPrivateKeyToItself)
{
    const CTestAuthority authority;
    const CBlob blobKey = authority.Read("server.key");
    CCertificate server = authority.Get("server");
    CPrivateKey key;
    CPrivateKey attached;
    // A certificate read from its file has no key attached, which is an error of state and not an
    // empty key.
    EXPECT_EQ(server.GetPrivateKey(&attached), resFE_INVALID_STATE);
    ASSERT_EQ(key.RestorePem(&blobKey, nullptr), resS_OK);

    // Copied before the key is attached. The later SetPrivateKey must not reach this copy, even if
    // both use the same certificate data.
    const CCertificate before = server;
    ASSERT_EQ(server.SetPrivateKey(&key), resS_OK);
    EXPECT_EQ(server.GetPrivateKey(&attached), resS_OK);
    EXPECT_TRUE(attached == key);
    EXPECT_EQ(before.GetPrivateKey(&attached), resFE_INVALID_STATE);
    // Equality looks at the certificate alone, so one with a key equals one without.
    EXPECT_TRUE(before == server);
}

TEST(CCertificate, VerifiesWhoSignedIt)
{
    const CTestAuthority authority;
    const CCertificate root = authority.Get("root");
    const CCertificate intermediate = authority.Get("intermediate");
    const CCertificate server = authority.Get("server");
    const CCertificate none;
    EXPECT_EQ(server.IsIssuedBy(&intermediate), resS_TRUE);
    EXPECT_EQ(server.IsIssuedBy(&root), resS_FALSE);
    EXPECT_EQ(root.IsIssuedBy(&root), resS_TRUE);
    // An empty issuer is an error here, not a "no", so callers have to tell resS_FALSE from a
    // failure.
    EXPECT_EQ(server.IsIssuedBy(&none), resFE_INVALID_STATE);
    EXPECT_EQ(server.VerifySignature(&intermediate), resS_OK);
    // Unlike IsIssuedBy, which answers resS_FALSE for the wrong issuer, VerifySignature reports a
    // signature that does not match as a failure.
    EXPECT_EQ(server.VerifySignature(&root), resFE_FAIL);
    EXPECT_EQ(server.VerifySignature(&none), resFE_INVALID_STATE);
}

} // namespace JxTech
