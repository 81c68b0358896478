#pragma once

#include "Pki/CCertificate.h"

namespace JxTech
{

// One file to fetch or to store: where it is, as whom, and on what conditions.
class CTransferConfiguration
{
public:
    enum EProtocol : uint32_t
    {
        ePROTOCOL_HTTP = 100,
        ePROTOCOL_HTTPS = 200,
        ePROTOCOL_TFTP = 300,
        ePROTOCOL_FTP = 400,
        ePROTOCOL_FILE = 500 // A file of the unit's own users.
    };

    enum EEncryptionAlgo : uint32_t
    {
        eENCRYPTION_NONE = 100,
        eENCRYPTION_BLOWFISH_CBC = 200, // The key is any text.
        eENCRYPTION_BLOWFISH_ECB = 300  // The key is hexadecimal.
    };

    enum ECertificateValidation : uint32_t
    {
        eVALIDATION_NONE = 100,
        eVALIDATION_PEER_AND_HOST = 200
    };

    enum EOcspMode : uint32_t
    {
        eOCSP_NONE = 100,
        eOCSP_OPTIONAL = 200, // Only a revoked certificate is refused.
        eOCSP_MANDATORY = 300 // Every one is that is not known to be good.
    };

    virtual ~CTransferConfiguration() = default;

    // Everything back to its default but the OCSP responders.
    virtual void Clear();

    // Clears the configuration and takes protocol, host, port, path, file name, user and password from the URL:
    //
    //     http://user:password@host:8080/folder/a.cfg
    //     file://Persistent:folder/a.cfg    (or Volatile: or External:)
    //
    // Within user and password, "%2F", "%3A" and "%25" stand for "/", ":" and "%".
    //
    // resFE_FAIL when it is none; what was understood is filled in all the same. An empty URL changes nothing.
    virtual JxResult ParseUrl(const CString& rstrUrl, bool bAllowIpv6);

    // For a download that somebody orders: his login, if he names one, takes the place of the URL's. resFE_FAIL for a
    // file of the unit's own users too.
    JxResult SetDownload(const CString& rstrUrl, const CString& rstrUser, const CString& rstrPassword);

    // A user or a password as it stands in a URL, and back.
    static CString EscapeLogin(std::string_view text);
    static CString UnescapeLogin(std::string_view text);

    EProtocol m_eProtocol = ePROTOCOL_HTTPS;
    CString m_strHost;       // An IPv6 address stands in brackets.
    CString m_strPort = "0"; // "0" or nothing: the protocol's own.
    CString m_strPath;       // The folder, without the "/" before the file name.
    CString m_strFileName;
    CString m_strUserName;
    CString m_strPassword;
    CString m_strUserAgent;                               // For downloads over HTTP.
    uint32_t m_uMaxFileSize = 0;                          // Of a download, in bytes; 0: any.
    uint32_t m_uMaxSilenceS = 0;                          // Of a server, also of one that does not connect; 0: any.
    EEncryptionAlgo m_eEncryptionAlgo = eENCRYPTION_NONE; // Of an upload. A download tells its own.
    CString m_strEncryptionKey;
    CString m_strRequester;                  // The text key of the service that wants it.
    CVector<CCertificate> m_vecCertificates; // The only authorities that are trusted.
    CVector<CString>
        m_vecOcspUrls; // The responder for what the certificate at the same index has issued. None: as certified.
    ECertificateValidation m_eCertificateValidation = eVALIDATION_PEER_AND_HOST;
    EOcspMode m_eOcspMode = eOCSP_NONE;

private:
    JxResult ExtractInfo(const CString& rstrUrl, bool bAllowIpv6);
    JxResult ParseAsFileProto(const CString& rstrUrl);
    JxResult SetProtocol(std::string_view scheme);
    void SeparateFileNameAndPath(std::string_view path);
};

} // namespace JxTech
