/*
 * Carries one file between the unit and a server, or to and from its own storage, by means of
 * libcurl. PrepareUpload or PrepareDownload turns the configuration into a URL and the options of
 * an easy handle; while the transfer runs, the library calls the static On functions with this
 * object. Afterwards GetError translates the library's result, for which it may need the handle,
 * and Finish frees the handle and puts an uploaded local file in its place. An error that the
 * preparation or a callback leaves in m_eError takes precedence over the library's result.
 */
#include "FileTransfer/CTransfer.h"

#include "Config/ReplaceFile.h"
#include "FileTransfer/ServerRevocation.h"
#include "Network/CSocketAddr.h"
#include "platform/Root.h"

#include <algorithm>
#include <filesystem>
#include <openssl/evp.h>
#include <openssl/ssl.h>

namespace JxTech
{

namespace
{

using EError = CTransfer::EError;

// The library counts each request after the first as a redirection. A login of NTLM begins anew with each connection,
// and would never end with a server that closes them.
constexpr long nMAX_LOGIN_STEPS = 5;
// Fixed values for TFTP: Prepare sets them after the configured silence and so replaces it.
constexpr long nTFTP_CONNECT_TIMEOUT_S = 10;
constexpr long nTFTP_SILENCE_S = 120;

// What the library's results mean. Every other one is eTM_COULDNT_CONNECT, also those by which it tells that the server
// has not answered in HTTP (an unsupported protocol) or has its own reason in TFTP (aborted by a callback).
constexpr struct
{
    CURLcode m_eResult;
    EError m_eError;
} ms_astERRORS[] = {{CURLE_OK, CTransferManager::eTM_NO_ERROR},
                    {CURLE_URL_MALFORMAT, CTransferManager::eTM_INVALID_CONFIGURATION},
                    {CURLE_FAILED_INIT, CTransferManager::eTM_INTERNAL_ERROR},
                    {CURLE_NOT_BUILT_IN, CTransferManager::eTM_INTERNAL_ERROR},
                    {CURLE_WRITE_ERROR, CTransferManager::eTM_INTERNAL_ERROR},
                    {CURLE_READ_ERROR, CTransferManager::eTM_INTERNAL_ERROR},
                    {CURLE_OUT_OF_MEMORY, CTransferManager::eTM_INTERNAL_ERROR},
                    {CURLE_FUNCTION_NOT_FOUND, CTransferManager::eTM_INTERNAL_ERROR},
                    {CURLE_BAD_FUNCTION_ARGUMENT, CTransferManager::eTM_INTERNAL_ERROR},
                    {CURLE_INTERFACE_FAILED, CTransferManager::eTM_INTERNAL_ERROR},
                    {CURLE_UNKNOWN_OPTION, CTransferManager::eTM_INTERNAL_ERROR},
                    {CURLE_SETOPT_OPTION_SYNTAX, CTransferManager::eTM_INTERNAL_ERROR},
                    {CURLE_SSL_ENGINE_NOTFOUND, CTransferManager::eTM_INTERNAL_ERROR},
                    {CURLE_SSL_ENGINE_SETFAILED, CTransferManager::eTM_INTERNAL_ERROR},
                    {CURLE_SSL_CIPHER, CTransferManager::eTM_INTERNAL_ERROR},
                    {CURLE_BAD_CONTENT_ENCODING, CTransferManager::eTM_INTERNAL_ERROR},
                    {CURLE_FILESIZE_EXCEEDED, CTransferManager::eTM_INTERNAL_ERROR},
                    {CURLE_USE_SSL_FAILED, CTransferManager::eTM_INTERNAL_ERROR},
                    {CURLE_PEER_FAILED_VERIFICATION, CTransferManager::eTM_UNTRUSTED_CERTIFICATE},
                    {CURLE_SSL_ISSUER_ERROR, CTransferManager::eTM_UNTRUSTED_CERTIFICATE},
                    {CURLE_COULDNT_RESOLVE_PROXY, CTransferManager::eTM_COULDNT_RESOLVE_HOST},
                    {CURLE_COULDNT_RESOLVE_HOST, CTransferManager::eTM_COULDNT_RESOLVE_HOST},
                    {CURLE_SSL_CERTPROBLEM, CTransferManager::eTM_AUTH_FAILED},
                    {CURLE_LOGIN_DENIED, CTransferManager::eTM_AUTH_FAILED},
                    {CURLE_TOO_MANY_REDIRECTS, CTransferManager::eTM_AUTH_FAILED},
                    {CURLE_TFTP_NOSUCHUSER, CTransferManager::eTM_AUTH_FAILED},
                    {CURLE_OPERATION_TIMEDOUT, CTransferManager::eTM_TIMEOUT},
                    {CURLE_REMOTE_ACCESS_DENIED, CTransferManager::eTM_FILE_NOT_FOUND},
                    {CURLE_FTP_COULDNT_RETR_FILE, CTransferManager::eTM_FILE_NOT_FOUND},
                    {CURLE_FILE_COULDNT_READ_FILE, CTransferManager::eTM_FILE_NOT_FOUND},
                    {CURLE_TFTP_NOTFOUND, CTransferManager::eTM_FILE_NOT_FOUND},
                    {CURLE_REMOTE_FILE_NOT_FOUND, CTransferManager::eTM_FILE_NOT_FOUND},
                    {CURLE_REMOTE_FILE_EXISTS, CTransferManager::eTM_FILE_EXISTS},
                    {CURLE_COULDNT_CONNECT, CTransferManager::eTM_HOST_OR_PORT_UNREACHABLE},
                    {CURLE_FTP_CANT_GET_HOST, CTransferManager::eTM_HOST_OR_PORT_UNREACHABLE}};

EError ConvertCurlCodeToTransferManagerError(CURLcode eResult)
{
    for (const auto& [eKnown, eError] : ms_astERRORS)
    {
        if (eKnown == eResult)
        {
            return eError;
        }
    }
    return CTransferManager::eTM_COULDNT_CONNECT;
}

// The unit has no ticket for Negotiate, which the library would try first and leave it at that.
unsigned long GetLoginMethods()
{
    constexpr unsigned long uMETHODS = CURLAUTH_ANY & ~CURLAUTH_NEGOTIATE;
    // Digest commonly rests on MD5, which is not available in FIPS mode.
    return EVP_default_properties_is_fips_enabled(nullptr) == 1 ? uMETHODS & ~CURLAUTH_DIGEST : uMETHODS;
}

// Replaces just the listed characters by their hexadecimal code: "a b#c" with " #<>" becomes
// "a%20b%23c". A percent sign stays unless it is listed.
CString EscapeUrl(std::string_view text, std::string_view escaped)
{
    CString strUrl;
    for (const char c : text)
    {
        if (escaped.find(c) == std::string_view::npos)
        {
            strUrl += c;
        }
        else
        {
            strUrl.Format(strUrl.GetSize(), "%%%02X", c);
        }
    }
    return strUrl;
}

} // namespace

EError CTransfer::PrepareUpload(CBlob&& rblobContent)
{
    if (IsHttp())
    {
        return CTransferManager::eTM_INVALID_CONFIGURATION;
    }
    m_blobUpload = std::move(rblobContent);
    // Fills in m_storeFile when the target is a local file, so the test below has to come after
    // it.
    Prepare();
    if (m_storeFile)
    {
        // The library reads the content through OnReadData and writes it to nowhere. Finish stores
        // it, and only after a success, so that a failed upload leaves the old file whole.
        Set(CURLOPT_URL, "file:///dev/null"); // The library would begin by emptying the old file.
    }
    Set(CURLOPT_UPLOAD, 1L);
    Set(CURLOPT_READFUNCTION, &OnReadData);
    Set(CURLOPT_READDATA, this);
    // The option reads a curl_off_t, which may be wider than the blob's size.
    Set(CURLOPT_INFILESIZE_LARGE, curl_off_t{m_blobUpload.GetSize()});
    return m_eError;
}

EError CTransfer::PrepareDownload(const char* pszFilePath)
{
    m_bToBeCollected = pszFilePath == nullptr;
    Prepare();
    if (m_eError != CTransferManager::eTM_NO_ERROR)
    {
        return m_eError; // The file that may be there stays as it is.
    }
    // Opening the file empties it, so this waits until the URL and all options have been accepted.
    m_spDownload = std::make_unique<CFileBlob>();
    return JxSucceeded(m_spDownload->InitializeForDownload(pszFilePath)) ? CTransferManager::eTM_NO_ERROR
                                                                         : CTransferManager::eTM_INTERNAL_ERROR;
}

// The first error of the preparation is the one that counts.
template <typename T>
void CTransfer::Set(CURLoption eOption, T value)
{
    // curl_easy_setopt takes variable arguments and cannot convert them: T must be just the type
    // that the option reads, hence 1L rather than 1. Without a handle each call counts as a failed
    // initialisation.
    const CURLcode eResult =
        m_spHandle == nullptr ? CURLE_FAILED_INIT : curl_easy_setopt(m_spHandle.get(), eOption, value);
    if (eResult != CURLE_OK && m_eError == CTransferManager::eTM_NO_ERROR)
    {
        m_eError = ConvertCurlCodeToTransferManagerError(eResult);
    }
}

void CTransfer::Prepare()
{
    // The handle comes first: BuildUrl may set an option of its own when the host is an address
    // with a scope.
    m_spHandle.reset(curl_easy_init());
    // The library copies strings, so the temporary may go after the call. For a local file that is
    // not accepted, BuildUrl has already set m_eError, and that reason is kept.
    Set(CURLOPT_URL, BuildUrl().CStr());
    Set(CURLOPT_PRIVATE, this);
    // The callbacks and their data point to this object, which must therefore stay where it is as
    // long as the handle is in use.
    Set(CURLOPT_WRITEFUNCTION, &OnWriteData);
    Set(CURLOPT_WRITEDATA, this);
    // Answers from 400 on end the transfer with CURLE_HTTP_RETURNED_ERROR instead of storing the
    // server's error page as the file.
    Set(CURLOPT_FAILONERROR, 1L);
    // The connection is closed after the transfer, so that no later one takes it over.
    Set(CURLOPT_FORBID_REUSE, 1L);
    // Timeouts in the library must not use signals, which would strike the whole process with its
    // threads.
    Set(CURLOPT_NOSIGNAL, 1L);
    Set(CURLOPT_QUICK_EXIT, 1L); // Else cancelling waits for dead name servers.
    Set(CURLOPT_PROXY, "");      // Whatever the process's environment names.
    if (!m_config.m_strUserName.IsEmpty() || !m_config.m_strPassword.IsEmpty())
    {
        Set(CURLOPT_USERNAME, m_config.m_strUserName.CStr());
        Set(CURLOPT_PASSWORD, m_config.m_strPassword.CStr());
    }
    if (m_config.m_uMaxSilenceS != 0)
    {
        Set(CURLOPT_CONNECTTIMEOUT, static_cast<long>(m_config.m_uMaxSilenceS));
        // Less than one byte per second for the whole time ends the transfer with
        // CURLE_OPERATION_TIMEDOUT, which becomes eTM_TIMEOUT. A configured silence of 0 leaves
        // the library's own limits in force.
        Set(CURLOPT_LOW_SPEED_LIMIT, 1L);
        Set(CURLOPT_LOW_SPEED_TIME, static_cast<long>(m_config.m_uMaxSilenceS));
    }

    switch (m_config.m_eProtocol)
    {
    case CTransferConfiguration::ePROTOCOL_FILE:
        break;
    case CTransferConfiguration::ePROTOCOL_FTP:
        // Over IPv4 the library then asks for a passive connection with PASV straight away,
        // without trying EPSV.
        Set(CURLOPT_FTP_USE_EPSV, 0L);
        break;
    case CTransferConfiguration::ePROTOCOL_TFTP:
        Set(CURLOPT_CONNECTTIMEOUT, nTFTP_CONNECT_TIMEOUT_S);
        Set(CURLOPT_LOW_SPEED_LIMIT, 1L);
        Set(CURLOPT_LOW_SPEED_TIME, nTFTP_SILENCE_S);
        Set(CURLOPT_TFTP_NO_OPTIONS, 1L); // The library refuses an empty file whose size the server tells.
        break;
    default:
        Set(CURLOPT_HTTPAUTH, GetLoginMethods());
        Set(CURLOPT_MAXREDIRS, nMAX_LOGIN_STEPS);
        if (!m_config.m_strUserAgent.IsEmpty())
        {
            Set(CURLOPT_USERAGENT, m_config.m_strUserAgent.CStr());
        }
        if (IsHttps())
        {
            SetTlsOptions();
        }
        break;
    }
}

void CTransfer::SetTlsOptions()
{
    const bool bVerify = m_config.m_eCertificateValidation != CTransferConfiguration::eVALIDATION_NONE;
    Set(CURLOPT_SSL_VERIFYPEER, bVerify ? 1L : 0L);
    // 2 demands that the certificate names the host. Together with the option above it is either
    // on or off; the modes of validation are not told apart here.
    Set(CURLOPT_SSL_VERIFYHOST, bVerify ? 2L : 0L);
    // Only the configured authorities are trusted: not the machine's, nor those of an earlier transfer.
    Set(CURLOPT_CAINFO, static_cast<const char*>(nullptr));
    Set(CURLOPT_CAPATH, static_cast<const char*>(nullptr));
    Set(CURLOPT_CA_CACHE_TIMEOUT, 0L);
    Set(CURLOPT_SSL_CTX_FUNCTION, &OnSslContext);
    Set(CURLOPT_SSL_CTX_DATA, this);
    if (m_config.m_eOcspMode != CTransferConfiguration::eOCSP_NONE)
    {
        // Called between the TLS handshake and the request, so that a revoked server does not get
        // the login or the name of the file.
        Set(CURLOPT_PREREQFUNCTION, &OnConnected);
        Set(CURLOPT_PREREQDATA, this);
    }
}

CString CTransfer::BuildUrl()
{
    CString strUrl;
    switch (m_config.m_eProtocol)
    {
    case CTransferConfiguration::ePROTOCOL_FILE:
        return BuildFileUrl();
    case CTransferConfiguration::ePROTOCOL_HTTP:
        strUrl = "http://";
        break;
    case CTransferConfiguration::ePROTOCOL_FTP:
        strUrl = "ftp://";
        break;
    case CTransferConfiguration::ePROTOCOL_TFTP:
        strUrl = "tftp://";
        break;
    default:
        strUrl = "https://";
        break;
    }

    // Two colons or more mean an IPv6 address, as a host name with a port has only one. Blanks and
    // brackets that were typed with it are taken off, and the URL gets its own brackets.
    if (std::ranges::count(m_config.m_strHost.View(), ':') >= 2)
    {
        CString strAddress = m_config.m_strHost;
        strAddress.TrimLeftSide(' ');
        strAddress.TrimLeftSide('[');
        strAddress.TrimRightSide(' ');
        strAddress.TrimRightSide(']');
        const CSocketAddr address(strAddress.CStr());
        strUrl += '[' + address.GetAddress(false) + ']';
        if (address.GetScopeId() != 0)
        {
            // The scope tells through which interface a link-local address is reached. It goes to
            // the library as a number, beside the URL.
            Set(CURLOPT_ADDRESS_SCOPE, static_cast<long>(address.GetScopeId()));
        }
    }
    else
    {
        strUrl += m_config.m_strHost;
    }
    // An empty port or "0" leaves the choice to the library, which takes the usual port of the
    // protocol.
    if (!m_config.m_strPort.IsEmpty() && !(m_config.m_strPort == "0"))
    {
        strUrl += ':' + m_config.m_strPort;
    }
    // With FTP, the folder "pub" and the file "a.bin" end the URL with "/pub/a.bin"; without a
    // folder it ends with "/a.bin". A folder that begins with a slash gives "//pub/a.bin" and is
    // sought from the root.
    if (m_config.m_eProtocol != CTransferConfiguration::ePROTOCOL_FTP || !m_config.m_strPath.IsEmpty())
    {
        strUrl += '/'; // Without a folder FTP stays in that of the login: a second slash would lead to the root.
    }
    // Operators may have typed "%20" themselves. In HTTP a "?" starts the query.
    strUrl += EscapeUrl(m_config.m_strPath + '/' + m_config.m_strFileName, IsHttp() ? " #<>" : " #<>?");
    return strUrl;
}

CString CTransfer::BuildFileUrl()
{
    // Kept in the object, because PrepareUpload and Finish tell by it that the target is local.
    m_storeFile = FindStoreFile(m_config);
    if (!m_storeFile)
    {
        m_eError = CTransferManager::eTM_ILLEGAL_FILE_PATH;
        return {};
    }
    const std::string strRootedPath = RootedPath(m_storeFile->m_strPath);
    std::error_code error;
    // The error code keeps the call from throwing. A path that does not exist is no directory and
    // passes: a download then fails in the library, and an upload may create the file.
    if (std::filesystem::is_directory(strRootedPath, error))
    {
        m_eError = CTransferManager::eTM_FILE_NOT_FOUND; // The library would read an empty file.
        return {};
    }
    // This is a real file name, so its percent signs are escaped too: "50%.txt" becomes
    // "50%25.txt" and is read back as it was.
    return "file://" + EscapeUrl(strRootedPath, " #<>?%");
}

EError CTransfer::GetError(CURLcode eResult) const
{
    // Comes first, since a callback that gives up makes the library report only a general failure.
    // A file over the limit would otherwise appear as eTM_INTERNAL_ERROR, from CURLE_WRITE_ERROR.
    if (m_eError != CTransferManager::eTM_NO_ERROR)
    {
        return m_eError;
    }
    if (IsHttp() && (eResult == CURLE_OK || eResult == CURLE_HTTP_RETURNED_ERROR))
    {
        // The library takes the page of a redirection for the file.
        long nCode = 0;
        curl_easy_getinfo(m_spHandle.get(), CURLINFO_RESPONSE_CODE, &nCode);
        // 200 is a success. 302 arrives here with CURLE_OK and becomes eTM_COULDNT_CONNECT, as
        // does 500, which arrives with CURLE_HTTP_RETURNED_ERROR.
        return nCode < 300                    ? CTransferManager::eTM_NO_ERROR
               : nCode == 401                 ? CTransferManager::eTM_AUTH_FAILED
               : nCode == 403 || nCode == 404 ? CTransferManager::eTM_FILE_NOT_FOUND
                                              : CTransferManager::eTM_COULDNT_CONNECT;
    }
    if (eResult == CURLE_PEER_FAILED_VERIFICATION)
    {
        // The library's answer while it has not come to the chain: the name was wrong.
        constexpr long nNOT_VERIFIED = 1;
        long nVerification = 0;
        curl_easy_getinfo(m_spHandle.get(), CURLINFO_SSL_VERIFYRESULT, &nVerification);
        return nVerification == nNOT_VERIFIED ? CTransferManager::eTM_CERTIFICATE_HOSTNAME_ERROR
                                              : CTransferManager::eTM_UNTRUSTED_CERTIFICATE;
    }
    return ConvertCurlCodeToTransferManagerError(eResult);
}

EError CTransfer::Finish(EError eError)
{
    // Ends the use of the handle, so GetError has to be called before. Downloads, uploads to a
    // server and failed transfers need nothing more.
    m_spHandle.reset();
    if (!IsUpload() || !m_storeFile || eError != CTransferManager::eTM_NO_ERROR)
    {
        return eError;
    }
    // In the service's own folder: any name beside the old file may be another file of the users.
    const EVornStorageType eStore = m_storeFile->m_eStore;
    // The folder has to exist before ReplaceFile can put the new content there on its way to the
    // old file's place.
    VornMakeRepositoryDir(eStore, eSTORAGE_CLASS_VARIABLE, eSTORAGE_ENTITY_SERVICES, m_strService.CStr());
    const CString strArrival =
        VornGetRepositoryPath(eStore, eSTORAGE_CLASS_VARIABLE, eSTORAGE_ENTITY_SERVICES, m_strService.CStr(), "upload");
    return JxFailed(ReplaceFile(m_storeFile->m_strPath, m_blobUpload.View(), strArrival))
               ? CTransferManager::eTM_INTERNAL_ERROR
               : eError;
}

size_t CTransfer::OnReadData(char* pBuffer, size_t uSize, size_t uCount, void* pThis)
{
    CBlob& rblobUpload = static_cast<CTransfer*>(pThis)->m_blobUpload;
    // With 20000 bytes to send and a buffer of 16384, the calls give 16384, then 3616, then 0. The
    // library takes 0 for the end of the content, so a failed read must return the abort code
    // instead.
    const size_t uRead = std::min<size_t>(uSize * uCount, rblobUpload.GetSize() - rblobUpload.GetReadIndex());
    return uRead == 0 || rblobUpload.Read(pBuffer, uRead) != nullptr ? uRead : CURL_READFUNC_ABORT;
}

size_t CTransfer::OnWriteData(char* pData, size_t uSize, size_t uCount, void* pThis)
{
    CTransfer& rThis = *static_cast<CTransfer*>(pThis);
    const size_t uWritten = uSize * uCount;
    if (rThis.m_spDownload == nullptr)
    {
        return CURL_WRITEFUNC_ERROR; // Nothing comes back from an upload.
    }
    // A limit of 0 means none. The sum is made in 64 bits so that it cannot wrap. With a limit of
    // 1000 and 900 bytes stored, 100 more are accepted; 200 more end the transfer, and none of
    // them is stored.
    if (rThis.m_config.m_uMaxFileSize != 0 &&
        rThis.m_spDownload->GetSize() + uint64_t{uWritten} > rThis.m_config.m_uMaxFileSize)
    {
        rThis.m_eError = CTransferManager::eTM_FILE_TOO_LARGE;
        return CURL_WRITEFUNC_ERROR;
    }
    // Any number other than uWritten would be a failure to the library, so a piece is either
    // stored whole or the transfer ends.
    return JxSucceeded(rThis.m_spDownload->Append(pData, uWritten)) ? uWritten : CURL_WRITEFUNC_ERROR;
}

CURLcode CTransfer::OnSslContext(CURL*, void* pSslContext, void* pThis)
{
    // The store still belongs to the TLS context and is not to be freed here. Each certificate
    // that is added gets a reference of its own, so those of the configuration stay valid.
    X509_STORE* const pStore = SSL_CTX_get_cert_store(static_cast<SSL_CTX*>(pSslContext));
    for (const CCertificate& rCertificate : static_cast<CTransfer*>(pThis)->m_config.m_vecCertificates)
    {
        if (!rCertificate.IsEmpty())
        {
            X509_STORE_add_cert(pStore, rCertificate.GetX509());
        }
    }
    return CURLE_OK;
}

// The server has proved who it is, and has not seen the request yet.
int CTransfer::OnConnected(void* pThis, char*, char*, int, int)
{
    CTransfer& rThis = *static_cast<CTransfer*>(pThis);
    const curl_tlssessioninfo* pstSession = nullptr;
    curl_easy_getinfo(rThis.m_spHandle.get(), CURLINFO_TLS_SSL_PTR, &pstSession);
    // A session that cannot be had counts like a revoked certificate: without it the server's
    // state cannot be checked.
    if (pstSession == nullptr || pstSession->internals == nullptr ||
        IsServerRevoked(static_cast<const SSL*>(pstSession->internals), rThis.m_config, rThis.m_strService,
                        rThis.m_rThread))
    {
        // Tells the reason. By itself the abort would reach GetError as CURLE_ABORTED_BY_CALLBACK
        // and become eTM_COULDNT_CONNECT.
        rThis.m_eError = CTransferManager::eTM_UNTRUSTED_CERTIFICATE;
        return CURL_PREREQFUNC_ABORT;
    }
    return CURL_PREREQFUNC_OK;
}

} // namespace JxTech
