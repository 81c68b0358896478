#pragma once

#include "Mikey/CMikeyCryptoSessionBundle.h"
#include "SdpParser/CSdpKeyManagementParameterMikey.h"

namespace JxTech
{

// a=key-mgmt:mikey. Turns a crypto session bundle into the message that the attribute carries, and a received message
// back into the bundle.
//
// To offer: SetMikeyCryptoSessionBundle, SetSdpKeyMgmtIds, Serialize(). On a received attribute:
// SetMikeyCryptoSessionBundle, ParseMikey; then, to answer, Serialize(). Copies share the bundle.
class CSdpFieldAttributeKeyMgmtMikey final : public CSdpFieldAttributeKeyMgmt
{
public:
    static constexpr const char* pszPROTOCOL_ID = "mikey";

    CSdpFieldAttributeKeyMgmtMikey() { m_strProtocolId = pszPROTOCOL_ID; }
    explicit CSdpFieldAttributeKeyMgmtMikey(const CSdpFieldAttributeKeyMgmt& rParsed)
        : CSdpFieldAttributeKeyMgmt(rParsed)
    {
    }

    std::unique_ptr<CSdpFieldAttributeKeyMgmt> Clone() const override
    {
        return std::make_unique<CSdpFieldAttributeKeyMgmtMikey>(*this);
    }
    std::unique_ptr<CSdpKeyManagementParameter> CreateKeyManagementParameter() const override
    {
        return std::make_unique<CSdpKeyManagementParameterMikey>();
    }
    void Reset() override; // Ends the exchange and lets go of the bundle. The text stays.

    void SetMikeyCryptoSessionBundle(std::shared_ptr<CMikeyCryptoSessionBundle> pBundle)
    {
        m_pMikeyCryptoSessionBundle = std::move(pBundle);
    }
    const std::shared_ptr<CMikeyCryptoSessionBundle>& GetMikeyCryptoSessionBundle() const
    {
        return m_pMikeyCryptoSessionBundle;
    }

    // The protocols that the description names, for the message to confirm (RFC 4567).
    void SetSdpKeyMgmtIds(const CBlob& rblobIds) { m_blobSdpKeyMgmtIds = rblobIds; }
    const CBlob& GetSdpKeyMgmtIds() const { return m_blobSdpKeyMgmtIds; }
    // Whether the parsed message confirms these.
    JxResult ValidateSdpKeyMgmtIds(const CBlob& rblobExpected) const
    {
        return m_blobSdpKeyMgmtIds == rblobExpected ? resS_OK : resFE_FAIL;
    }

    // Hands the message to the bundle. When the other side refused, the result is its reason. An initiation that
    // fails is answered with an error message.
    JxResult ParseMikey();

    // Makes the next Serialize() refuse the initiation. Takes errors of MIKEY only.
    JxResult SetErrorData(JxResult resError);
    // Why the exchange has failed, on either side; resFE_INVALID_STATE while it has not.
    JxResult GetErrorData() const
    {
        return m_eMikeyState == eMIKEY_EXCHANGE_ERROR ? m_resErrorData : resFE_INVALID_STATE;
    }

    // Puts the message that is due into the text. A failure leaves the text as it is.
    JxResult Serialize();
    using CSdpFieldAttributeKeyMgmt::Serialize;

private:
    enum EMikeyExchangeState
    {
        eMIKEY_EXCHANGE_IDLE,
        eMIKEY_EXCHANGE_INITIATE_SENT,
        eMIKEY_EXCHANGE_RESPONSE_DUE,
        eMIKEY_EXCHANGE_ERROR
    };

    JxResult Decode(CMikeyMessage& rMessage);
    JxResult Generate(CMikeyMessage& rMessage);
    JxResult ProcessMessage(const CMikeyMessage& rMessage);
    void Refuse(JxResult resError); // An error message is due.

    EMikeyExchangeState m_eMikeyState = eMIKEY_EXCHANGE_IDLE;
    std::shared_ptr<CMikeyCryptoSessionBundle> m_pMikeyCryptoSessionBundle;
    bool m_bVerificationRequested = true;
    JxResult m_resErrorData = resS_OK;
    CBlob m_blobSdpKeyMgmtIds;
};

} // namespace JxTech
