#pragma once

#include "Cap/CBlob.h"

namespace JxTech
{

class CString;

// How the media of a crypto session are protected: a list of SRTP parameters (RFC 3830, section 6.10).
//
// Parameters of unknown types are kept and compared like the others.
class CMikeySecurityPolicy
{
public:
    enum ESecurityProtocol : uint8_t
    {
        eSP_SRTP = 0 // The only one known.
    };

    // All sizes are in bits.
    enum EParameterType : uint8_t
    {
        eENCRYPTION_ALGORITHM = 0,
        eENCRYPTION_KEY_SIZE = 1,
        eAUTHENTICATION_ALGORITHM = 2,
        eAUTHENTICATION_KEY_SIZE = 3,
        eAUTHENTICATION_SALT_SIZE = 4, // Of the session's salt.
        ePSEUDO_RANDOM_FUNCTION = 5,
        eKEY_DERIVATION_RATE = 6,
        eSRTP_ENCRYPTION = 7,
        eSRTCP_ENCRYPTION = 8,
        eFEC_ORDER = 9,
        eSRTP_AUTHENTICATION = 10,
        eAUTHENTICATION_TAG_SIZE = 11,
        eSRTP_PREFIX_SIZE = 12,
        eNUMBER_OF_PARAMETER_TYPES
    };
    enum EEncryptionAlgorithm : uint8_t
    {
        eEA_NULL = 0,
        eEA_AES_CM = 1,
        eEA_AES_F8 = 2
    };
    enum EAuthenticationAlgorithm : uint8_t
    {
        eAA_NULL = 0,
        eAA_HMAC_SHA_1 = 1
    };

    // resS_NOT_FOUND leaves the value as it is, so that it can start as the default. A failure when the
    // parameter has no such value.
    JxResult GetParameter(EParameterType eType, uint32_t& ruValue) const;
    void SetParameter(EParameterType eType, uint32_t uValue);

    // The number that a parameter's bytes are; some senders put zeros in front.
    static JxResult ReadValue(std::span<const uint8_t> bytes, uint32_t& ruValue);

    // Calls with the type and the value's bytes of each parameter, up to the first failure, which is answered.
    template <typename TFunction>
    JxResult ForEachParameter(TFunction function) const;

    // The list as it travels.
    JxResult ParseParameters(std::span<const uint8_t> parameters);
    const CBlob& GetParameters() const { return m_blobParameters; }

    // The same parameters in the same order.
    bool Match(const CMikeySecurityPolicy& rOther) const { return m_blobParameters == rOther.m_blobParameters; }

    void DumpToString(CString& rstrText, bool bIndent) const;

    uint8_t m_uNumber = 0; // In a message, whose map refers to it.
    uint8_t m_uSecurityProtocol = eSP_SRTP;

private:
    static constexpr unsigned uHEADER_SIZE = 2; // Type and length of a parameter.

    CBlob m_blobParameters; // Always well-formed.
};

template <typename TFunction>
JxResult CMikeySecurityPolicy::ForEachParameter(TFunction function) const
{
    JxResult res = resS_OK;
    std::span<const uint8_t> rest = m_blobParameters.Span();
    while (!rest.empty() && JxSucceeded(res))
    {
        const unsigned uSize = rest[1];
        res = function(rest[0], rest.subspan(uHEADER_SIZE, uSize));
        rest = rest.subspan(uHEADER_SIZE + uSize);
    }
    return res;
}

} // namespace JxTech
