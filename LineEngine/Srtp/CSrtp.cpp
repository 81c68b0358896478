/*
 * Configures and runs the protection of RTCP in a send and a receive context. Setters pass their
 * value and its range check to ForContexts, so a value refused there reaches neither context. A
 * master key is built in one shared place: opened for a context, filled in, then closed, which
 * hands it over. Packets go straight to the context of their direction unless protection is
 * switched off.
 */
#include "Srtp/CSrtp.h"

namespace JxTech
{

// An invalid value is reported before a voice context is, so a bad length for
// eSRTP_CONTEXT_RTP_SEND answers resFE_INVALID_ARGUMENT.
template <typename TFunction>
JxResult CSrtp::ForContexts(ESrtpContext eContext, bool bValid, TFunction function)
{
    if (!bValid || eContext > eSRTP_CONTEXT_ALL)
    {
        return resFE_INVALID_ARGUMENT;
    }
    if (eContext < eSRTP_CONTEXT_RTCP_SEND)
    {
        return resFE_SRTP_NO_CONTEXT;
    }
    // eSRTP_CONTEXT_ALL equals neither value compared here and below, so both contexts are served,
    // the send context first.
    if (eContext != eSRTP_CONTEXT_RTCP_RECV)
    {
        function(m_send);
    }
    if (eContext != eSRTP_CONTEXT_RTCP_SEND)
    {
        function(m_receive);
    }
    return resS_OK;
}

template <typename T>
JxResult CSrtp::Configure(ESrtpContext eContext, T SSrtpConfig::*pField, T value, bool bValid)
{
    return ForContexts(eContext, bValid, [&](CSrtcpContext& rContext) { rContext.ChangeConfig().*pField = value; });
}

JxResult CSrtp::NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface)
{
    return OfferIf<ISrtpCfg, ISrtpMasterKey, ISrtpProtect>(this, riid, ppInterface)
               ? resS_OK
               : CEComDelegatingUnknown::NonDelegatingQueryIf(riid, ppInterface);
}

JxResult CSrtp::SetConfiguration(ESrtpContext eContext, const SSrtpConfig& rstConfig)
{
    // Flag and index are set inside ForContexts, so a refused context changes nothing and its
    // error stops the setters below. The index counts sent packets and stays as it is when only
    // the receive context is meant.
    JxResult res = ForContexts(eContext, true, [&](CSrtcpContext& rContext) {
        SetEnable(rstConfig.m_bEnabled);
        if (&rContext == &m_send)
        {
            SetSrtcpIndex(rstConfig.m_uSrtcpIndex);
        }
    });
    // Each setter runs only if those before it succeeded. Values set before a refusal stay in
    // force.
    const auto set = [&](auto pfnSet, auto... values) {
        res = JxFailed(res) ? res : (this->*pfnSet)(eContext, values...);
    };
    set(&CSrtp::SetEncryption, rstConfig.m_bEncryption);
    set(&CSrtp::SetAuthentication, rstConfig.m_bAuthentication);
    set(&CSrtp::SetMkiUsage, rstConfig.m_bMki, rstConfig.m_uMkiLength);
    set(&CSrtp::SetEncryptionKeyLength, rstConfig.m_uEncryptionKeyLength);
    set(&CSrtp::SetAuthKeyLength, rstConfig.m_uAuthKeyLength);
    set(&CSrtp::SetSaltLength, rstConfig.m_uSaltLength);
    // With authentication off the tag length is not looked at: 0 is no error then, and the context
    // keeps its old length.
    if (rstConfig.m_bAuthentication)
    {
        set(&CSrtp::SetAuthTagLength, rstConfig.m_uAuthTagLength);
    }
    set(&CSrtp::SetExtraKeyLength, rstConfig.m_uExtraKeyLength);
    set(&CSrtp::SetKeyDerivation, rstConfig.m_eKeyDerivation);
    return res;
}

JxResult CSrtp::GetConfiguration(ESrtpContext eContext, SSrtpContextState& rstState)
{
    return ForContexts(eContext, eContext != eSRTP_CONTEXT_ALL, [&](const CSrtcpContext& rContext) {
        rstState = rContext.GetState();
        // The flag belongs to the whole object, so the one in the context's copy is overwritten.
        rstState.m_stConfig.m_bEnabled = m_bEnabled;
    });
}

JxResult CSrtp::SetEncryption(ESrtpContext eContext, bool bOn)
{
    return Configure(eContext, &SSrtpConfig::m_bEncryption, bOn);
}

JxResult CSrtp::SetAuthentication(ESrtpContext eContext, bool bOn)
{
    if (eContext == eSRTP_CONTEXT_RTCP_RECV)
    {
        m_receive.m_replayList.SetEnabled(bOn);
    }
    return Configure(eContext, &SSrtpConfig::m_bAuthentication, bOn);
}

JxResult CSrtp::SetMkiUsage(ESrtpContext eContext, bool bUse, unsigned uLength)
{
    // Without an MKI any length is accepted and 0 is stored.
    return ForContexts(eContext, !bUse || (uLength >= 1 && uLength <= uSRTP_MAX_MKI_SIZE),
                       [&](CSrtcpContext& rContext) {
                           SSrtpConfig& rstConfig = rContext.ChangeConfig();
                           rstConfig.m_bMki = bUse;
                           rstConfig.m_uMkiLength = bUse ? uLength : 0;
                       });
}

JxResult CSrtp::SetEncryptionKeyLength(ESrtpContext eContext, unsigned uLength)
{
    return Configure(eContext, &SSrtpConfig::m_uEncryptionKeyLength, uLength, IsAesKeySize(uLength));
}

JxResult CSrtp::SetAuthKeyLength(ESrtpContext eContext, unsigned uLength)
{
    return Configure(eContext, &SSrtpConfig::m_uAuthKeyLength, uLength,
                     uLength >= 1 && uLength <= SSrtpContextState::uMAX_AUTH_KEY_SIZE);
}

JxResult CSrtp::SetSaltLength(ESrtpContext eContext, unsigned uLength)
{
    return Configure(eContext, &SSrtpConfig::m_uSaltLength, uLength, uLength == uSRTP_SALT_SIZE);
}

JxResult CSrtp::SetAuthTagLength(ESrtpContext eContext, unsigned uLength)
{
    return Configure(eContext, &SSrtpConfig::m_uAuthTagLength, uLength,
                     uLength >= 1 && uLength <= CSrtcpContext::uMAX_TAG_SIZE);
}

JxResult CSrtp::SetExtraKeyLength(ESrtpContext eContext, unsigned uLength)
{
    constexpr unsigned uMAX_EXTRA_KEY_SIZE = 16;
    return Configure(eContext, &SSrtpConfig::m_uExtraKeyLength, uLength, uLength <= uMAX_EXTRA_KEY_SIZE);
}

JxResult CSrtp::SetKeyDerivation(ESrtpContext eContext, ESrtpKeyDerivation eKeyDerivation)
{
    return Configure(eContext, &SSrtpConfig::m_eKeyDerivation, eKeyDerivation,
                     eKeyDerivation == eSRTP_KEY_DERIVATION_AES_CM);
}

JxResult CSrtp::GetOverhead(ESrtpContext eContext, uint16_t& ruOverhead)
{
    return ForContexts(eContext, eContext != eSRTP_CONTEXT_ALL, [&](const CSrtcpContext& rContext) {
        ruOverhead = static_cast<uint16_t>(rContext.GetOverhead());
    });
}

JxResult CSrtp::OpenMasterKey(ESrtpContext eContext)
{
    // With no key open, value_or yields eContext itself and the test passes. Opening the same
    // context again starts the key afresh; eSRTP_CONTEXT_ALL differs from either single context.
    if (m_eOpenKeyContext.value_or(eContext) != eContext)
    {
        return resFE_SRTP_OTHER_KEY_OPEN;
    }
    // The context is remembered only in here, so a refused one leaves no key open.
    return ForContexts(eContext, true, [&](CSrtcpContext& rContext) {
        rContext.MakeRoomForKey();
        m_openKey.Reset();
        m_eOpenKeyContext = eContext;
    });
}

JxResult CSrtp::CloseMasterKey()
{
    if (!m_eOpenKeyContext)
    {
        return resFE_SRTP_NO_KEY_OPEN;
    }
    // The key stays open after this error, so the caller can still set its bytes and close again.
    if (m_openKey.m_uKeySize == 0)
    {
        return resFE_SRTP_MASTER_KEY_NOT_SET;
    }
    // The result needs no check, as OpenMasterKey stores only a context that ForContexts accepted.
    // The reset must wait until each context meant has been given the key.
    ForContexts(*m_eOpenKeyContext, true, [&](CSrtcpContext& rContext) { rContext.AddKey(m_openKey); });
    m_eOpenKeyContext.reset();
    return m_openKey.Reset();
}

JxResult CSrtp::SetKeyUsageCallback(ESrtpContext eContext, KeyUsageCallback pfnCallback, void* pOpaque)
{
    // A receive context alone is refused as invalid, but eSRTP_CONTEXT_ALL passes and puts the
    // callback into both.
    const bool bSending = eContext != eSRTP_CONTEXT_RTP_RECV && eContext != eSRTP_CONTEXT_RTCP_RECV;
    return ForContexts(eContext, bSending, [&](CSrtcpContext& rContext) {
        rContext.m_pfnKeyUsage = pfnCallback;
        rContext.m_pKeyUsageOpaque = pOpaque;
    });
}

JxResult CSrtp::ProtectRtcp(SPacket& rstPacket)
{
    return m_bEnabled ? m_send.Protect(rstPacket) : resSW_SRTP_NOT_ACTIVE;
}

JxResult CSrtp::UnprotectRtcp(SPacket& rstPacket)
{
    return m_bEnabled ? m_receive.Unprotect(rstPacket) : resSW_SRTP_NOT_ACTIVE;
}

} // namespace JxTech
