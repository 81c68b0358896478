/*
 * Runs the offer/answer exchange of one session. At most one offer is pending, ours or the peer's,
 * and m_bLocalOfferPending tells which. GenerateOffer is followed by InterpretAnswer or
 * OfferRefused, InterpretOffer by GenerateAnswer; a call out of turn returns a result that names
 * the actual state. The agreed descriptions in m_stAgreed are replaced only once an answer has
 * passed its checks, but m_lastSent in it moves on with each description sent, so that versions
 * keep counting. RestoreNegotiationBackup goes back to the state saved when the last offer was
 * made or taken.
 */
#include "SdpTools/CSessionManager.h"

namespace JxTech
{

CSessionManager::CSessionManager(bool bUseDirections, bool bDetectPeerDirectionSupport, ISdpObserver* pObserver)
    : m_configuration(pObserver), m_bUseDirections(bUseDirections),
      m_bDetectPeerDirectionSupport(bDetectPeerDirectionSupport), m_bSendDirectionAttribute(bUseDirections)
{
}

JxResult CSessionManager::GenerateOffer(CBlob& rblobSdp, ESdpToolsOfferType eType)
{
    return TraceResult("GenerateOffer",
                       m_pendingOffer.IsValid() ? GetPendingOfferResult() : BuildOffer(rblobSdp, eType));
}

JxResult CSessionManager::InterpretOffer(std::string_view sdp, bool& rbChanged)
{
    rbChanged = false;
    return TraceResult("InterpretOffer",
                       m_pendingOffer.IsValid() ? GetPendingOfferResult() : TakeOffer(sdp, rbChanged));
}

JxResult CSessionManager::GenerateAnswer(CBlob& rblobSdp, bool& rbChanged,
                                         const CSessionDescription::SAnswerRules& rstRules)
{
    rbChanged = false;
    JxResult res = m_pendingOffer.IsValid() ? GetPendingOfferResult() : resFE_SDPTOOLS_NO_OFFER_TO_ANSWER;
    // The state is reported as a failure code elsewhere; here this one code is the permission to
    // go on.
    if (res == resFE_SDPTOOLS_REMOTE_OFFER_PENDING)
    {
        res = BuildAnswer(rblobSdp, rbChanged, rstRules);
        // The offer is used up even if the answer failed, so another try needs InterpretOffer
        // again.
        m_pendingOffer.Reset();
    }
    return TraceResult("GenerateAnswer", res);
}

JxResult CSessionManager::InterpretAnswer(std::string_view sdp, bool& rbChanged, bool bAllowReactivation)
{
    rbChanged = false;
    JxResult res = GetPendingOfferResult();
    if (res == resFE_SDPTOOLS_LOCAL_OFFER_PENDING)
    {
        res = TakeAnswer(sdp, rbChanged, bAllowReactivation);
        // An answer that is turned down ends our offer too. What was agreed before stays in force,
        // and a new offer can be made at once.
        m_pendingOffer.Reset();
    }
    return TraceResult("InterpretAnswer", res);
}

JxResult CSessionManager::OfferRefused()
{
    // Only an offer of ours can be refused. The agreed state needs no repair, because the offer
    // was kept apart from it.
    if (const JxResult res = GetPendingOfferResult(); res != resFE_SDPTOOLS_LOCAL_OFFER_PENDING)
    {
        return res;
    }
    m_pendingOffer.Reset();
    return resS_OK;
}

JxResult CSessionManager::GetLastSentSdp(CBlob& rblobSdp)
{
    if (!GetLocalDescription().IsValid())
    {
        return resFE_SDPTOOLS_NOTHING_SENT;
    }
    // Gives up any pending offer and sends the agreed description. If that offer went out as
    // version 6 with other content, the agreed description now goes out as 7, since the peer has
    // already seen 6.
    m_pendingOffer.Reset();
    CountVersion(m_stAgreed.m_localDescription);
    return GetLocalDescription().Output(m_bItuT38ParametersFormat, rblobSdp);
}

bool CSessionManager::RestoreNegotiationBackup()
{
    if (!m_backup)
    {
        return false;
    }
    // A copy, so the backup stays and can be restored again.
    m_stAgreed = *m_backup;
    m_pendingOffer.Reset();
    return true;
}

JxResult CSessionManager::BuildOffer(CBlob& rblobSdp, ESdpToolsOfferType eType)
{
    // Starting from the agreed description keeps each line in its place. Types other than
    // eOFFER_FROM_CONFIGURATION send it again with nothing but the version counted.
    m_pendingOffer = GetLocalDescription();
    m_bLocalOfferPending = true;

    if (eType == eOFFER_FROM_CONFIGURATION)
    {
        if (const unsigned uSecureLines = m_configuration.GetNbSecureStreamEnabled(); uSecureLines != 0)
        {
            // One key for each secure line, prepared before the lines are built from the
            // configuration.
            m_configuration.GetSrtpHelper().PrepareForSrtpOffer(uSecureLines);
        }
        m_configuration.SetGrouping(m_bAnatEnabled);
        const JxResult res = m_pendingOffer.UpdateOfferWithConfiguration(
            m_configuration, m_eOriginForm, m_bDirectionAtMediaAndSessionLevel, m_bSendDirectionAttribute);
        if (JxFailed(res))
        {
            return res;
        }
    }
    // Who goes back to the backup forgets an answer that was never sent, but not that the peer has seen this version.
    CountVersion(m_pendingOffer);
    m_backup = m_stAgreed;
    return m_pendingOffer.Output(m_bItuT38ParametersFormat, rblobSdp);
}

JxResult CSessionManager::TakeOffer(std::string_view sdp, bool& rbChanged)
{
    if (const JxResult res = m_pendingOffer.Parse(sdp, !m_bUseDirections); JxFailed(res))
    {
        // Without an offer there is nothing to go back from; an older backup would undo an
        // exchange that is already complete.
        m_backup.reset();
        return res;
    }
    m_backup = m_stAgreed;
    m_bLocalOfferPending = false;
    // A peer that repeats its answer as an offer may not get our offer as the answer: that has codecs, lines and
    // directions which this one leaves out. But MIKEY agrees on each key only once.
    const CSdpLevelMedia* const pSecure = m_pendingOffer.GetFirstEnabled(stSRTP_AUDIO);
    // No change is reported only if both hold: the offer equals the last remote description apart
    // from its version, and we answered that one or the secure line has no crypto attributes. A
    // repeated answer with crypto attributes therefore counts as changed.
    const bool bAnswered = m_stAgreed.m_bLocalIsAnswer || (pSecure != nullptr && pSecure->m_vecCryptos.empty());
    rbChanged = !bAnswered || !m_pendingOffer.Equals(GetRemoteDescription());
    // Done when the offer arrives, so that the answer to it already follows what the peer does.
    FollowPeerDirectionSupport(m_pendingOffer);
    return resS_OK;
}

JxResult CSessionManager::BuildAnswer(CBlob& rblobSdp, bool& rbChanged,
                                      const CSessionDescription::SAnswerRules& rstRules)
{
    // Built in a copy: if it fails, the agreed description is still the old one.
    CSessionDescription answer = GetLocalDescription();
    const JxResult res = answer.UpdateAnswerWithConfiguration(m_configuration, m_pendingOffer, rstRules, m_eOriginForm,
                                                              m_bDirectionAtMediaAndSessionLevel);
    if (JxFailed(res))
    {
        return res;
    }
    answer.UseMostSecureStream();
    answer.GetSession().SetSendDirection(m_bSendDirectionAttribute);
    // Comes after the last edit, because the version depends on comparing the finished content
    // with what was sent last.
    CountVersion(answer);
    // Taken up by the next offer from the configuration, which groups its lines only while this is
    // set.
    m_bAnatEnabled = answer.IsAnatEnabled();

    m_stAgreed.m_localDescription = answer;
    m_stAgreed.m_remoteDescription = m_pendingOffer;
    m_stAgreed.m_bLocalIsAnswer = true;
    // The agreed descriptions are stored first, since UpdateResult reads our side from them.
    rbChanged = UpdateResult(m_pendingOffer, true);
    return answer.Output(m_bItuT38ParametersFormat, rblobSdp);
}

JxResult CSessionManager::TakeAnswer(std::string_view sdp, bool& rbChanged, bool bAllowReactivation)
{
    CSessionDescription received;
    JxResult res = received.Parse(sdp, !m_bUseDirections);
    // The same answer to the same offer, versions aside, is a success that leaves the agreed state
    // and the keys alone, and rbChanged stays false.
    if (JxFailed(res) || (received.Equals(GetRemoteDescription()) && m_pendingOffer.Equals(GetLocalDescription())))
    {
        return res;
    }

    // The checks may complete or trim the answer, so they work on a copy. The text as received is
    // what gets stored, or a later repetition would not compare as equal.
    CSessionDescription answer = received;
    res = m_pendingOffer.ValidateAnswer(answer, m_bOfferAnswerModelEnforced, m_bAllowLessMedia, bAllowReactivation);
    if (JxSucceeded(res))
    {
        res = HandleSrtpAnswer(answer, m_pendingOffer);
    }
    if (JxFailed(res))
    {
        return res;
    }
    if (!m_bOfferAnswerModelEnforced)
    {
        answer.RemoveUnsupportedCodecs(m_configuration);
    }

    m_stAgreed.m_localDescription = m_pendingOffer;
    m_stAgreed.m_remoteDescription = received;
    m_stAgreed.m_bLocalIsAnswer = false;
    rbChanged = UpdateResult(answer, false);
    FollowPeerDirectionSupport(received);
    return resS_OK;
}

JxResult CSessionManager::HandleSrtpAnswer(CSessionDescription& rAnswer, const CSessionDescription& rOffer)
{
    const CSdpLevelMedia* const pAnswered = rAnswer.GetFirstEnabled(stSRTP_AUDIO);
    if (pAnswered == nullptr)
    {
        return resS_OK;
    }
    // Each address was offered with a key of its own.
    const CSdpLevelMedia* const pOffered =
        rOffer.GetFirstEnabled(stSRTP_AUDIO, pAnswered->GetConnectionData(0).GetAddressType());
    return pOffered == nullptr ? resFE_SDPTOOLS_MEDIA_MISMATCH
                               : m_configuration.GetSrtpHelper().HandleSrtpAnswer(rAnswer.GetSession(), *pOffered);
}

bool CSessionManager::UpdateResult(const CSessionDescription& rRemote, bool bLocalIsAnswer)
{
    CNegotiationResult& rResult = m_stAgreed.m_negotiationResult;
    // Saved before the update, so that new keys are reported as a change even when address, port
    // and codecs stay the same.
    const std::optional<SSrtpKeys> keysBefore = rResult.GetSrtpKeys();
    const bool bChanged =
        rResult.UpdateWithLocalAndRemote(GetLocalDescription(), rRemote, m_configuration.GetCodecRules(),
                                         bLocalIsAnswer, !bLocalIsAnswer && !m_bOfferAnswerModelEnforced);
    if (rResult.UpdateSrtpInfo(m_configuration.GetSrtpHelper()))
    {
        return bChanged || rResult.GetSrtpKeys() != keysBefore;
    }
    // No SRTP came out of this exchange. The old values are dropped only if our secure line is
    // ready to receive; while it is not, as on hold, nothing is reset here.
    if (m_configuration.IsReadyToReceive(stSRTP_AUDIO))
    {
        m_configuration.GetSrtpHelper().ResetSrtp();
        rResult.ResetSrtpValues();
    }
    return bChanged;
}

// What the peer has not seen before needs a version that it has not seen either.
void CSessionManager::CountVersion(CSessionDescription& rNext)
{
    // The very first description has no predecessor and keeps the version it was drawn with.
    if (m_stAgreed.m_lastSent.IsValid())
    {
        rNext.CountVersionFrom(m_stAgreed.m_lastSent, m_eOriginForm);
    }
    m_stAgreed.m_lastSent = rNext;
}

JxResult CSessionManager::GetPendingOfferResult() const
{
    if (!m_pendingOffer.IsValid())
    {
        return resFE_SDPTOOLS_NO_OFFER_PENDING;
    }
    return m_bLocalOfferPending ? resFE_SDPTOOLS_LOCAL_OFFER_PENDING : resFE_SDPTOOLS_REMOTE_OFFER_PENDING;
}

void CSessionManager::FollowPeerDirectionSupport(const CSessionDescription& rRemote)
{
    // The latest description of the peer decides each time, so the attribute can also come back.
    // If directions are ignored, Parse has removed them and none is found.
    if (m_bDetectPeerDirectionSupport)
    {
        m_bSendDirectionAttribute = rRemote.HasDirection();
    }
}

JxResult CSessionManager::TraceResult(const char* pszOperation, JxResult res) const
{
    // Numbers the failures from 1: the first code of the range gives 1, the next one 2. For codes
    // outside the range the value means nothing, and it is not printed.
    const uint32_t uId = res - MakeSdpToolsFailure(1) + 1;
    if (JxSucceeded(res))
    {
        SdpToolsTrace(eTRACE_DEBUG, "CSessionManager::%s(%p) returns SUCCESS.", pszOperation, this);
    }
    else if (res >= resFE_SDPTOOLS_LOCAL_OFFER_PENDING && res <= resFE_SDPTOOLS_CONNECTION_DATA)
    {
        SdpToolsTrace(eTRACE_WARNING, "CSessionManager::%s(%p) returns error-id %u.", pszOperation, this, uId);
    }
    else
    {
        SdpToolsTrace(eTRACE_WARNING, "CSessionManager::%s(%p) returns FAIL.", pszOperation, this);
    }
    return res;
}

} // namespace JxTech
