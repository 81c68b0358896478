/*
 * Runs the certificate component on real certificates that openssl makes anew for each test, and
 * checks what it stores, refuses, selects and still knows after a restart. The fixture makes a
 * root, a middle one issued by it and three host certificates issued by the middle one, then moves
 * the clock so that one of them has run out. A test calls Run, hands files over with Store or
 * StoreAll, and reads the outcome as a reply key or as the string of names from Select. Stop
 * followed by Run shows what has outlived the process.
 */
#include "ComponentBed/CComponentBed.h"
#include "Config/IVornIEConfigCtrl.h"
#include "Pki/CCertificateChain.h"
#include "Services/ICertCtrl.h"
#include "Time/CTime.h"
#include "cp_Cert/CCertComponent.h"
#include "platform/Root.h"

#include <filesystem>

namespace JxTech
{

using enum ICertificateEvents::ECertificateType;

class CCertServiceTest : public CComponentBed
{
protected:
    CCertServiceTest()
    {
        GetEventDispatcher<CUsersConfigEventDispatcher>().SetUserAccessRight("admin", false,
                                                                             IUsersConfigEvents::eRIGHTS_READ_WRITE);
        // The order counts: -CA reads the files of the issuer, so root comes before middle, and
        // middle before the three host certificates. Root and stranger sign themselves.
        Make("root", "-days 900");
        Make("stranger", "-days 900");
        Make("middle", "-days 900 -CA root.crt -CAkey root.key");
        // The host certificates are no authorities and have a single key usage. Of the three,
        // expired gets no extended key usage, so it names no purpose at all.
        const std::string strHost =
            " -CA middle.crt -CAkey middle.key -addext basicConstraints=CA:FALSE -addext keyUsage=digitalSignature";
        Make("expired", "-days 1" + strHost);
        Make("client", "-days 30 -addext extendedKeyUsage=clientAuth" + strHost);
        Make("server", "-days 60 -addext extendedKeyUsage=serverAuth,clientAuth" + strHost);

        CTime::SetSystemTime();
        // Two days ahead, the certificate made for 1 day has run out, while client has about 28
        // days left and server about 58. That difference decides their order when valid ones are
        // selected.
        CTime later(true);
        later.SetMoment(later.GetMoment(true) + 2 * CTime::uMS_PER_DAY, true);
        CTime::SetSystemTime(later);
    }

    // Files that the component is to find at its start must be written before this. After Stop it
    // has to be called again, as m_spCert would otherwise not belong to the new component.
    void Run() { m_spCert = Start<ICertCtrl>("Cert", {new CCertComponent}); }

    void Make(const std::string& rstrName, const std::string& rstrOptions) const
    {
        // The .crt holds the certificate alone, the .pem its private key and then the certificate,
        // which is what storing a host certificate takes.
        const std::string strCommand = "cd " + RootedPath("/tmp") + " && n=" + rstrName +
                                       " && openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -subj "
                                       "/CN=$n -keyout $n.key -out $n.crt " +
                                       rstrOptions + " 2>/dev/null && cat $n.key $n.crt >$n.pem";
        // ASSERT_EQ leaves only this method, so after a failure the constructor still goes on with
        // the next certificate.
        ASSERT_EQ(system(strCommand.c_str()), 0);
    }

    // Answers the key of the reply, which is empty when the certificate has been stored.
    std::string Store(const CString& rstrName, const std::string& rstrFile, ICertCtrl::ECertificateType eType) const
    {
        const std::string strContent = m_board.Read("/tmp/" + rstrFile);
        CVornConfigRequestInfo reply;
        m_spCert->StoreCertificateS(rstrName, CBlob(strContent.data(), strContent.size()), eType, reply);
        return reply.m_strKey.CStr();
    }

    void StoreAll() const
    {
        for (const std::string strName : {"expired", "client", "server"})
        {
            EXPECT_EQ(Store(strName.c_str(), strName + ".pem", eHOST_CERTIFICATE), "");
        }
        for (const std::string strName : {"stranger", "root", "middle"})
        {
            EXPECT_EQ(Store(strName.c_str(), strName + ".crt", eOTHER_CERTIFICATE), "");
        }
    }

    std::string Select(bool bValidOnly, unsigned uUsage, unsigned uKeyUsages = 0) const
    {
        CVector<CString> vecPaths;
        m_spCert->GetHostCertificatePathS(vecPaths, bValidOnly, uUsage, uKeyUsages);
        std::string strNames;
        for (const CString& rstrPath : vecPaths)
        {
            // The slash stays in front of each name and separates them: paths that end in
            // "/server" and "/client" give "/server/client", in the order in which the service
            // lists them.
            strNames += rstrPath.View().substr(rstrPath.View().rfind('/'));
        }
        return strNames;
    }

    std::shared_ptr<ICertCtrl> m_spCert;
};

TEST_F(CCertServiceTest, RefusesWhatIsNoCertificateOrLeavesTheStore)
{
    Run();
    EXPECT_EQ(Store("a", "root.crt", eHOST_CERTIFICATE), "PrivateKeyMissing");
    EXPECT_EQ(Store("a", "root.key", eHOST_CERTIFICATE), "InvalidCertificate");
    // A key is there, but it is root's and does not belong to the certificate of server. That
    // counts as no key.
    m_board.Write("/tmp/mixed.pem", m_board.Read("/tmp/root.key") + m_board.Read("/tmp/server.crt"));
    EXPECT_EQ(Store("a", "mixed.pem", eHOST_CERTIFICATE), "PrivateKeyMissing");
    for (const char* pszName : {"", ".", "..", "../apf"})
    {
        EXPECT_EQ(Store(pszName, "root.crt", eOTHER_CERTIFICATE), "UnableToStoreFileNameInvalid");
    }
    EXPECT_EQ(Store(std::string(51, 'a').c_str(), "root.crt", eOTHER_CERTIFICATE), "UnableToStoreFileNameTooLong");
    // The same name is free once and taken afterwards, even for a different certificate.
    EXPECT_EQ(Store("a", "root.crt", eOTHER_CERTIFICATE), "");
    EXPECT_EQ(Store("a", "middle.crt", eOTHER_CERTIFICATE), "UnableToStoreCertificateExists");

    // A plain file where the folder of the host certificates belongs makes writing fail. The
    // failed certificate must not be listed either.
    m_board.Write("/vorn/persistent/Services/Cert/var/Host", "No folder.");
    EXPECT_EQ(Store("a", "server.pem", eHOST_CERTIFICATE), "UnableToTransferInternalError");
    EXPECT_EQ(Select(false, 0), "");
}

TEST_F(CCertServiceTest, AnExportWithTheFirstValuesOfACertificateThatIsNotHereDoesNotFail)
{
    Run();
    // Both values meet a missing certificate and get the same key. Only the severity differs:
    // "Enable" is reported as information, "Disable" as an error, so the reply is examined here
    // directly.
    for (const auto& [pszValue, eSeverity] : {std::pair{"Enable", eSEV_INFO}, {"Disable", eSEV_ERROR}})
    {
        CVornConfigRequestInfo reply;
        reply.m_strRequester = "admin";
        CMixValue value;
        value.SetText(pszValue);
        QueryCtrl<IVornConfigCtrl>("Cert")->SetValueS({"Cert", "HostCertificateAssociation", "Sip", "FileName=server"},
                                                      value, reply);
        EXPECT_STREQ("CsbErrNotFound", reply.m_strKey.CStr());
        EXPECT_EQ(eSeverity, reply.m_eSeverity) << pszValue;
    }
}

TEST_F(CCertServiceTest, SelectsByValidityUsageAndAssociationAlsoAfterARestart)
{
    Run();
    StoreAll();
    EXPECT_EQ(Set({"Cert", "HostCertificateAssociation", "Eap", "FileName=server"}, "Disable"), "CsbOkWritten");
    EXPECT_EQ(Set({"Cert", "CertificateAuthorities", "OverrideIssuedCertificateOcspUrl", "FileName=root"}, "ftp://x.y"),
              "CsbErrSyntax");
    EXPECT_EQ(
        Set({"Cert", "CertificateAuthorities", "OverrideIssuedCertificateOcspUrl", "FileName=root"}, "http://ocsp"),
        "CsbOkWritten");
    // Everything below is asked of a new component, so the certificates, the association and the
    // URL must have been read back from storage.
    Stop();
    Run();

    // Without the wish for valid ones, the expired certificate is listed too, and the order is
    // that of the names. With it, the one that expires later comes first.
    EXPECT_EQ(Select(false, 0), "/client/expired/server");
    EXPECT_EQ(Select(true, ICertCtrl::eUSAGE_SIP), "/server/client");
    // The extended key usage of client names only clientAuth, so it does not serve for the web,
    // and enabling that association is refused further down.
    EXPECT_EQ(Select(true, ICertCtrl::eUSAGE_WEB), "/server");
    // The association of server with EAP was disabled before the restart, and expired has no
    // clientAuth. Only client is left.
    EXPECT_EQ(Select(false, ICertCtrl::eUSAGE_EAP, ICertCtrl::uKEY_USAGE_CLIENT_AUTH), "/client");
    // No host certificate has this key usage bit, as they were made with digitalSignature only.
    EXPECT_EQ(Select(false, 0, 0x0004), "");
    EXPECT_EQ(Set({"Cert", "HostCertificateAssociation", "Web", "FileName=client"}, "Enable"),
              "HostAssociationDoesNotMatchUsage");
    EXPECT_EQ(Get({"Cert", "HostCertificatesInfo", "Usage", "FileName=server"}), "TlsClient, TlsServer");
    EXPECT_EQ(Get({"Cert", "HostCertificatesInfo", "IssuedBy", "FileName=server"}), "middle");

    CVector<CCertificate> vecCertificates;
    CVector<CString> vecUrls;
    m_spCert->GetHostCertificateFileNamesS(vecCertificates, true, &vecUrls);
    ASSERT_EQ(vecUrls.GetSize(), 3u);
    // The URL was set for root, yet it is found for a host certificate that middle has issued: it
    // reaches down the whole chain.
    EXPECT_EQ(*vecUrls[1], "http://ocsp");

    // The stranger does not spoil the chain, and the root is not sent.
    CVector<CCertificateChain> vecChains;
    m_spCert->GetHostCertificateChainsS(vecChains, ICertCtrl::eUSAGE_SIP, 0);
    ASSERT_EQ(vecChains.GetSize(), 2u);
    // The vector was filled by the call further up, and only the certificates of the first chain
    // are to be counted: the host certificate and middle.
    vecCertificates.EraseAll();
    vecChains[0]->GetCertificates(&vecCertificates);
    EXPECT_EQ(vecCertificates.GetSize(), 2u);
}

TEST_F(CCertServiceTest, ACertificateOfTheProfileStaysDeleted)
{
    std::filesystem::create_directories(RootedPath("/vorn/persistent/profile/Certificates/Others"));
    // The profile has to be in place before the first start, which takes the certificate from
    // there. The second start must not bring it back after it was deleted.
    m_board.Write("/vorn/persistent/profile/Certificates/Others/root", m_board.Read("/tmp/root.crt"));
    Run();
    const CVornConfigObjectId isAuthority{"Cert", "OthersCertificatesInfo", "CertificateAuthority", "FileName=root"};
    EXPECT_EQ(Get(isAuthority), "Yes");
    EXPECT_EQ(Set({"Cert", "OthersCertificatesInfo", "Delete", "FileName=root"}, "Delete"), "CsbOkWritten");
    Stop();
    Run();
    EXPECT_EQ(Get(isAuthority), "CsbErrNotFound");
}

TEST_F(CCertServiceTest, AnImageBringsCertificatesBackWithTheirKeys)
{
    Run();
    StoreAll();
    const auto spImage = QueryCtrl<IVornIEConfigCtrl>("Cert");
    CVector<IVornIEConfigCtrl::SExternalFile> vecFiles;
    ASSERT_EQ(spImage->ExportExternalFileS(1, vecFiles), resS_OK);
    // The image still has server. Its content is stored again under another name, so "later" in a
    // selection shows that the store is as it was before an import, and "server" that the image
    // has been taken over.
    m_spCert->DeleteCertificate("server", eHOST_CERTIFICATE);
    Store("later", "server.pem", eHOST_CERTIFICATE);

    // Only the copy gets the name that leads out of the folder; vecFiles stays as exported for the
    // imports below.
    CVector<IVornIEConfigCtrl::SExternalFile> vecEvil = vecFiles;
    vecEvil[0]->m_strName = "../x";
    EXPECT_TRUE(JxFailed(spImage->ImportExternalFileS(1, vecEvil)));
    EXPECT_EQ(Select(true, 0), "/later/client");

    // One that cannot be written costs no other.
    const std::string strInTheWay = RootedPath("/vorn/persistent/Services/Cert/var/Host/server.new");
    // A folder with the name of the temporary file keeps server from being written. It is removed
    // before the restart, so that the next import can succeed.
    std::filesystem::create_directory(strInTheWay);
    EXPECT_TRUE(JxFailed(spImage->ImportExternalFileS(1, vecFiles)));
    std::filesystem::remove(strInTheWay);
    Stop();
    Run();
    EXPECT_EQ(Select(true, 0), "/later/client");

    EXPECT_EQ(QueryCtrl<IVornIEConfigCtrl>("Cert")->ImportExternalFileS(1, vecFiles), resS_OK);
    Stop();
    Run();
    // The import that succeeds replaces what was there: server is back with its key, and later,
    // which the image does not have, is gone.
    EXPECT_EQ(Select(true, 0), "/server/client");
}

} // namespace JxTech
