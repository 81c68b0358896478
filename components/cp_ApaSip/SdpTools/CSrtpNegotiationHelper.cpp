/*
 * Gives keys to the SRTP lines of offers and answers: m_eKeyMgmt selects the SDES or the MIKEY
 * routines, and an answered line whose keying fails is switched off. For our own offer,
 * PrepareForSrtpOffer wipes the old state, CreateSrtpOffer serves the lines, and HandleSrtpAnswer
 * later reads the peer's reply against that same state. For an offer of the peer,
 * IsKeyMgmtSupportedInMedia goes before CreateSrtpAnswer. ExtractSrtpKeys reads what these calls
 * left behind, so ResetSrtp must not come in between.
 */
#include "SdpTools/CSrtpNegotiationHelper.h"

#include "SdpTools/SdpToolsResults.h"

namespace JxTech
{

CSrtpNegotiationHelper::CSrtpNegotiationHelper(ISdpObserver* pObserver) : m_pObserver(pObserver) {}

void CSrtpNegotiationHelper::SetSrtpCapabilities(ESrtpEncryptionAlgorithm eAlgorithm, ESrtpKeyManagement eKeyMgmt)
{
    m_eKeyMgmt = eKeyMgmt;
    CreateSecurityPolicyCapabilities(eAlgorithm);
}

// Forgets the SDES attributes of both sides but, unlike ResetSrtp, does not itself clear the map
// of MIKEY keys. It can fail with MIKEY only.
JxResult CSrtpNegotiationHelper::InitializeSrtp()
{
    m_localCrypto.Reset();
    m_remoteCrypto.Reset();
    return m_eKeyMgmt != eKEY_MGMT_MIKEY || InitializeMikey() ? resS_OK : resFE_FAIL;
}

void CSrtpNegotiationHelper::ResetSrtp()
{
    m_localCrypto.Reset();
    m_remoteCrypto.Reset();
    m_pMikeyCryptoSessionBundle.reset();
    m_mapMikeyKeys.clear();
    m_bMikeyInitiateGenerated = false;
}

void CSrtpNegotiationHelper::PrepareForSrtpOffer(unsigned uLines)
{
    ResetSrtp();
    // A half-built MIKEY bundle is thrown away again. The caller is not told: the helper is then
    // simply in the state that ResetSrtp gives.
    if (m_eKeyMgmt == eKEY_MGMT_MIKEY && !JX_ASSERT(InitializeMikey() && CreateMikeyCryptoSessions(uLines)))
    {
        ResetSrtp();
    }
}

JxResult CSrtpNegotiationHelper::CreateSrtpOffer(CSdpLevelMedia& rMedia)
{
    // With eKEY_MGMT_NONE both halves are false, so offering a secure line fails.
    const bool bCreated = (m_eKeyMgmt == eKEY_MGMT_SDES && CreateSdesOffer(rMedia)) ||
                          (m_eKeyMgmt == eKEY_MGMT_MIKEY && CreateMikeyOffer(rMedia));
    return bCreated ? resS_OK : resFE_FAIL;
}

bool CSrtpNegotiationHelper::IsKeyMgmtSupportedInMedia(const CSdpLevelMedia& rMedia) const
{
    // Looks at the first key-mgmt attribute alone: MIKEY behind another protocol does not count.
    const auto BeginsWithMikey = [](const CSdpLevel& rLevel) {
        return !rLevel.m_vecpKeyMgmt.empty() && dynamic_cast<CMikeyAttribute*>(rLevel.m_vecpKeyMgmt.front().get());
    };
    const bool bMikey = BeginsWithMikey(rMedia) || BeginsWithMikey(*rMedia.GetSession());
    const bool bSdes = !rMedia.m_vecCryptos.empty();
    if ((bMikey && m_eKeyMgmt == eKEY_MGMT_MIKEY) || (bSdes && m_eKeyMgmt == eKEY_MGMT_SDES))
    {
        return true;
    }

    // The observer hears of keys of the wrong kind, not of a line without any. A line with both
    // kinds has already passed above if one of them is ours.
    if (bMikey || bSdes)
    {
        SdpToolsTrace(eTRACE_WARNING, "Received the wrong key management protocol. Secure stream disabled.");
        if (m_pObserver != nullptr)
        {
            m_pObserver->EvWrongKeyManagementProtocol();
        }
    }
    return false;
}

JxResult CSrtpNegotiationHelper::CreateSrtpAnswer(CSdpLevelMedia& rMedia)
{
    const bool bMikey = m_eKeyMgmt == eKEY_MGMT_MIKEY;
    if (FindMikeyKeyMgmt(rMedia) != nullptr && !rMedia.m_vecCryptos.empty())
    {
        SdpToolsTrace(eTRACE_DEBUG, "Received both MIKEY and SDES, keeping only %s.", bMikey ? "MIKEY" : "SDES");
    }
    if (bMikey ? CreateMikeyAnswer(rMedia) : CreateSdesAnswer(rMedia))
    {
        return resS_OK;
    }
    Refuse(rMedia);
    return resFE_FAIL;
}

JxResult CSrtpNegotiationHelper::HandleSrtpAnswer(CSdpLevelSession& rAnswer, const CSdpLevelMedia& rOffered)
{
    const bool bMikey = m_eKeyMgmt == eKEY_MGMT_MIKEY;
    if (!bMikey && !rOffered.m_vecCryptos.empty())
    {
        m_localCrypto = rOffered.m_vecCryptos.front();
    }

    bool bAccepted = false;
    bool bRefused = false;
    for (CSdpLevelMedia& rMedia : rAnswer.m_vecMedias)
    {
        // Lines at port 0 and lines other than SRTP audio are left as they are, so an answer
        // without secure lines succeeds.
        if (!IsMediaEnabled(rMedia) || GetMediaKind(rMedia) != stSRTP_AUDIO)
        {
            continue;
        }
        if (bAccepted)
        {
            DisableMedia(rMedia); // The stream runs on the first: its keys must not be replaced.
        }
        else if (bMikey ? HandleMikeyAnswer(rMedia) : HandleSdesAnswer(rMedia))
        {
            bAccepted = true;
        }
        else
        {
            SdpToolsTrace(eTRACE_WARNING, "%s: Ignoring SRTP stream from the received answer.",
                          bMikey ? "MIKEY" : "SDES");
            Refuse(rMedia);
            bRefused = true;
        }
    }
    // If the first of two SRTP lines fails and the second is accepted, the result is success, with
    // the first at port 0.
    return bRefused && !bAccepted ? resFE_FAIL : resS_OK;
}

std::optional<SSrtpKeys> CSrtpNegotiationHelper::ExtractSrtpKeys(const CSdpLevelMedia& rMedia)
{
    // The line decides here, not m_eKeyMgmt: a=crypto goes before key-mgmt.
    if (!rMedia.m_vecCryptos.empty())
    {
        return ExtractSdesKeys();
    }
    return FindMikeyKeyMgmt(rMedia) == nullptr ? std::nullopt : ExtractMikeyKeys(rMedia);
}

void CSrtpNegotiationHelper::RemoveSrtpAttributes(CSdpLevelMedia& rMedia)
{
    rMedia.RemoveAllKeyMgmt();
    rMedia.m_vecCryptos.clear();
}

void CSrtpNegotiationHelper::CopySrtpAttributes(const CSdpLevelMedia& rFrom, CSdpLevelMedia& rTo)
{
    // The cast gives both branches one type, as one is a session and the other a media line.
    rTo.CopyAllKeyMgmt(rFrom.m_vecpKeyMgmt.empty() ? static_cast<const CSdpLevel&>(*rFrom.GetSession()) : rFrom);
    rTo.m_vecCryptos = rFrom.m_vecCryptos;
}

void CSrtpNegotiationHelper::Refuse(CSdpLevelMedia& rMedia) const
{
    DisableMedia(rMedia);
    if (m_pObserver != nullptr)
    {
        m_eKeyMgmt == eKEY_MGMT_MIKEY ? m_pObserver->EvMikeyProtocolError() : m_pObserver->EvSdesProtocolError();
    }
}

} // namespace JxTech
