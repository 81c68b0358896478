/*
 * Carries a MIKEY exchange in the text of a key-mgmt attribute. ParseMikey decodes the text and
 * gives the message to the crypto session bundle; Serialize lets the bundle generate the message
 * that the state asks for and encodes it into the text. The offering side goes from idle to
 * initiate sent and back with the response, the answering side from idle to response due and back
 * with its own. A refusal makes an error message the next one. Both calls need a bundle.
 */
#include "SdpParser/CSdpFieldAttributeKeyMgmtMikey.h"

#include "Crypto/CBase64.h"
#include "Mikey/CMikeyMessageTracer.h"

namespace JxTech
{

namespace
{

constexpr uint8_t uSDP_IDS_EXTENSION = 1;

JxResult Transcode(CCipher::EAction eAction, const CBlob& rblobIn, CBlob& rblobOut)
{
    CBase64 base64;
    JxResult res = base64.Begin(eAction);
    // The first failure is kept and the steps behind it are left out.
    res = JxFailed(res) ? res : base64.Update(&rblobIn, &rblobOut, false);
    return JxFailed(res) ? res : base64.End(&rblobOut, true);
}

} // namespace

void CSdpFieldAttributeKeyMgmtMikey::Reset()
{
    m_pMikeyCryptoSessionBundle.reset();
    m_eMikeyState = eMIKEY_EXCHANGE_IDLE;
}

JxResult CSdpFieldAttributeKeyMgmtMikey::ParseMikey()
{
    if (m_pMikeyCryptoSessionBundle == nullptr)
    {
        return resFE_INVALID_STATE;
    }
    CMikeyMessage message;
    JxResult res = Decode(message);
    if (JxFailed(res))
    {
        // The next Serialize then answers with an error message. ProcessMessage calls Refuse by
        // itself, depending on the message type.
        Refuse(res);
    }
    else
    {
        res = ProcessMessage(message);
    }
    if (JxFailed(res))
    {
        CMikeyMessageTracer::Trace("MIKEY exchange failed. This side:", *m_pMikeyCryptoSessionBundle);
    }
    // A failure takes the valid flag away, but success does not grant it.
    m_bIsValid = m_bIsValid && JxSucceeded(res);
    return res;
}

JxResult CSdpFieldAttributeKeyMgmtMikey::Decode(CMikeyMessage& rMessage)
{
    CBlob blobMessage;
    JxResult res =
        Transcode(CCipher::eACTION_DECRYPT, CBlob(m_strKeyMgmtData.CStr(), m_strKeyMgmtData.GetSize()), blobMessage);
    if (JxSucceeded(res))
    {
        res = rMessage.ParseMessage(blobMessage.Span());
    }

    // Done after a failure too, so that no identifiers of an earlier message remain.
    m_blobSdpKeyMgmtIds.EraseAll();
    for (const CMikeyMessage::SGeneralExtension& rstExtension : rMessage.m_vecGeneralExtensions)
    {
        if (rstExtension.m_uType == uSDP_IDS_EXTENSION)
        {
            // A second extension of this kind fails the message if the one before held data.
            res = m_blobSdpKeyMgmtIds.IsEmpty() ? res : resFE_FAIL;
            m_blobSdpKeyMgmtIds = rstExtension.m_blobData;
        }
    }
    return res;
}

JxResult CSdpFieldAttributeKeyMgmtMikey::ProcessMessage(const CMikeyMessage& rMessage)
{
    JxResult res = resFE_FAIL;
    switch (rMessage.GetMessageType())
    {
    case CMikeyMessage::eMT_INITIATE:
        res = m_pMikeyCryptoSessionBundle->ParseInitiate(rMessage, m_bVerificationRequested);
        if (JxSucceeded(res))
        {
            m_eMikeyState = eMIKEY_EXCHANGE_RESPONSE_DUE;
        }
        else
        {
            Refuse(res);
        }
        return res;

    case CMikeyMessage::eMT_RESPONSE:
        res = m_pMikeyCryptoSessionBundle->ParseResponse(rMessage);
        // A failed response does not call Refuse, so no error message follows from it.
        m_eMikeyState = JxSucceeded(res) ? eMIKEY_EXCHANGE_IDLE : m_eMikeyState;
        return res;

    case CMikeyMessage::eMT_ERROR:
    {
        std::vector<JxResult> vecReasons;
        std::vector<CMikeySecurityPolicy> vecPolicies;
        res = m_pMikeyCryptoSessionBundle->ParseError(rMessage, vecReasons, vecPolicies);
        if (JxSucceeded(res))
        {
            // An error message that was read well is still a failed exchange; its first reason
            // becomes the result.
            res = vecReasons.empty() ? resFE_MIKEY_UNSPECIFIED_ERROR : vecReasons.front();
            Refuse(res);
        }
        return res;
    }

    default:
        Refuse(res);
        return res;
    }
}

JxResult CSdpFieldAttributeKeyMgmtMikey::SetErrorData(JxResult resError)
{
    if (!JxIsMikeyError(resError))
    {
        return resFE_INVALID_ARGUMENT;
    }
    Refuse(resError);
    return resS_OK;
}

void CSdpFieldAttributeKeyMgmtMikey::Refuse(JxResult resError)
{
    m_eMikeyState = eMIKEY_EXCHANGE_ERROR;
    m_resErrorData = resError;
}

JxResult CSdpFieldAttributeKeyMgmtMikey::Serialize()
{
    if (m_pMikeyCryptoSessionBundle == nullptr)
    {
        return resFE_INVALID_STATE;
    }
    CMikeyMessage message;
    if (!m_blobSdpKeyMgmtIds.IsEmpty())
    {
        message.m_vecGeneralExtensions.push_back({uSDP_IDS_EXTENSION, m_blobSdpKeyMgmtIds});
    }
    JxResult res = Generate(message);
    CBlob blobText;
    if (JxSucceeded(res))
    {
        res = Transcode(CCipher::eACTION_ENCRYPT, message.GetBytes(), blobText);
    }
    if (JxSucceeded(res))
    {
        // The old text stays when a step before has failed.
        m_strKeyMgmtData.Assign(blobText.View());
    }
    return res;
}

JxResult CSdpFieldAttributeKeyMgmtMikey::Generate(CMikeyMessage& rMessage)
{
    // Remains the result for initiate sent, where a message is out already and a response is
    // awaited.
    JxResult res = resFE_INVALID_STATE;
    EMikeyExchangeState eNextState = m_eMikeyState;
    switch (m_eMikeyState)
    {
    case eMIKEY_EXCHANGE_IDLE:
        res = m_pMikeyCryptoSessionBundle->GenerateInitiate(m_bVerificationRequested, rMessage);
        eNextState = eMIKEY_EXCHANGE_INITIATE_SENT;
        break;
    case eMIKEY_EXCHANGE_RESPONSE_DUE:
        res = m_pMikeyCryptoSessionBundle->GenerateResponse(rMessage);
        eNextState = eMIKEY_EXCHANGE_IDLE;
        break;
    case eMIKEY_EXCHANGE_ERROR:
        // The next state stays the error state, so the error message can be generated again.
        res = m_pMikeyCryptoSessionBundle->GenerateError(m_resErrorData, {}, rMessage);
        break;
    case eMIKEY_EXCHANGE_INITIATE_SENT:
        break; // The text still holds it.
    }
    // Moves on only after success, so a failed call leaves the exchange where it was.
    m_eMikeyState = JxSucceeded(res) ? eNextState : m_eMikeyState;
    return res;
}

} // namespace JxTech
