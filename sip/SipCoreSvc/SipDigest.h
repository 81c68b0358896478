#pragma once

#include "Cap/CBlob.h"
#include "Cap/CString.h"
#include "SipParser/CSipHeader.h"

// Digest authentication after RFC 2617, with MD5 or MD5-sess and "auth", "auth-int" or no quality of protection.
//
// Hashes are 32 lower-case hexadecimal characters. An output is cleared first, and empty after a failure.
namespace JxTech
{

// Those around the text. A text that does not begin with one stays as it is.
void RemoveQuotationMarks(CString& rstrText);
CString AddQuotationMarks(std::string_view text);
// Of a challenge or of credentials, without quotation marks. False: it is not there.
bool ReadDigestParam(const CSipHeader& rHeader, const char* pszName, CString& rstrValue);

void JxCreateAuthA1(const CString& rstrUser, const CString& rstrRealm, const CString& rstrPassword, CString& rstrA1);
void JxCreateAuthA2(const CString& rstrMethod, const CString& rstrUri, CString& rstrA2);
// For "auth-int": with the hash of the body, which may be null.
JxResult JxCalculateAuthIntA2(const CString& rstrMethod, const CString& rstrUri, const CBlob* pBody, CString& rstrA2);
// For MD5-sess.
JxResult JxCreateMd5SessA1(const CString& rstrUser, const CString& rstrRealm, const CString& rstrPassword,
                           const CString& rstrNonce, const CString& rstrCnonce, CString& rstrA1);

// Appends the hash to the text.
JxResult JxCalculateMd5Checksum(const uint8_t* puData, unsigned uSize, CString& rstrText);
// H(A1), which serves in place of the password.
JxResult JxGetMd5HashA1(const CString& rstrUser, const CString& rstrRealm, const CString& rstrPassword,
                        CString& rstrHashA1);

// The hash that proves the knowledge of H(A1): of a request, or with an empty method of a response. An empty quality of
// protection is none; the nonce count and the cnonce count only with one, the body only for "auth-int".
JxResult JxCalculateDigest(const CString& rstrHashA1, const CString& rstrNonce, const CString& rstrNonceCount,
                           const CString& rstrCnonce, const CString& rstrQop, const CString& rstrMethod,
                           const CString& rstrUri, const CBlob* pBody, CString& rstrDigest);

// The value of the "response" parameter, in its quotation marks. An empty algorithm is MD5; any quality of protection
// but "auth" and "auth-int" stands for none. The nonce count is the text that goes into the message.
JxResult JxCalculateDigestResponse(const CString& rstrMethod, const CString& rstrUser, const CString& rstrRealm,
                                   const CString& rstrPassword, const CString& rstrUri, const CString& rstrQop,
                                   const CString& rstrAlgorithm, CString& rstrResponse, const CString& rstrNonce,
                                   const CString& rstrNonceCount, const CString& rstrCnonce, const CBlob* pBody);

} // namespace JxTech
