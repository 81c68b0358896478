/*
 * Reads, checks and writes one media description. Parse takes the lines in their fixed order,
 * sends attributes to their fields by type, and at the end gives format parameters their special
 * class, once the rtpmaps are known. Validate then sets the marks by which Serialize leaves out
 * optional fields, so it has to run after a change and before writing. Direction and address fall
 * back to the session that SetSession named, and this pointer has to outlive its use here.
 */
#include "SdpParser/CSdpLevelMedia.h"

#include "SdpParser/CSdpLevelSession.h"

namespace JxTech
{

namespace
{

// An attribute that may stand only once; a valid one has been read before.
template <typename T>
JxResult ParseOnce(T& rAttribute, const SSdpAttribute& rstAttribute)
{
    // The first value stays when the attribute comes a second time.
    if (rAttribute.IsValid())
    {
        return resFE_INVALID_ARGUMENT;
    }
    const JxResult res = rAttribute.Parse(rstAttribute.m_value);
    // Sets the mark that the check above looks for when the next attribute of this type comes.
    rAttribute.Validate();
    return res;
}

template <CSdpParser::EAttributeType eTYPE>
JxResult ParseOnce(CSdpBoolAttribute<eTYPE>& rAttribute, const SSdpAttribute& rstAttribute)
{
    if (rstAttribute.m_bHasValue)
    {
        // The explicit type argument picks the general template. Without it the call would come
        // back to this overload without end.
        return ParseOnce<CSdpBoolAttribute<eTYPE>>(rAttribute, rstAttribute);
    }
    // Asked before the flag is set and validated, or the first occurrence could count as a
    // repetition.
    const bool bRepeated = rAttribute.IsValid();
    rAttribute.SetFlag();
    rAttribute.Validate();
    return bRepeated ? resFE_INVALID_ARGUMENT : resS_OK;
}

} // namespace

CSdpLevelMedia& CSdpLevelMedia::operator=(CSdpLevelMedia&& rFrom) noexcept
{
    // Moves only the base part, so the members of this class can still be taken from rFrom below.
    // A member added to this class has to be added here as well. The session pointer is left out
    // on purpose: the target stays in the session where it stands.
    SSdpMediaContent::operator=(std::move(rFrom));
    m_vecpFmtps = std::move(rFrom.m_vecpFmtps);
    m_rtcp = std::move(rFrom.m_rtcp);
    m_mapUserData = std::move(rFrom.m_mapUserData);
    return *this;
}

void CSdpLevelMedia::Reset()
{
    // Replaces the whole base part, with the key management lists and the direction, so a field
    // added there needs no line here.
    SSdpMediaContent::operator=(SSdpMediaContent());
    m_vecpFmtps.clear();
    m_rtcp.Reset();
}

JxResult CSdpLevelMedia::Parse(const char*& rpc)
{
    struct SPlace
    {
        EParserType m_eType;
        bool m_bRepeats;
    };
    // Each place is visited once, in this order, and a place whose line is absent is passed over.
    // A line that comes too late ends the description without an error: with "b=", "c=", "a=" the
    // bandwidth is read, and the cursor stays in front of the "c=", as the place for addresses has
    // passed.
    constexpr SPlace astORDER[] = {
        {eINFORMATION, false}, {eCONNECTION, true}, {eBANDWIDTH, true}, {eENCRYPTION_KEY, false}, {eATTRIBUTE, true}};

    Reset();
    JxResult res = m_mediaAnnouncement.Parse(CSdpLine::Take(rpc));
    for (const SPlace& rstPlace : astORDER)
    {
        bool bMore = true;
        while (JxSucceeded(res) && bMore && CSdpLine::PeekType(rpc) == rstPlace.m_eType)
        {
            res = ParseLine(rstPlace.m_eType, CSdpLine::Take(rpc));
            // Ends the loop after one line where no repetition is allowed, so a second "i=" stays
            // unread.
            bMore = rstPlace.m_bRepeats;
        }
    }
    // Comes after all attributes, as an rtpmap may follow the fmtp that depends on it.
    return JxFailed(res) ? res : SpecializeFmtps();
}

JxResult CSdpLevelMedia::ParseLine(EParserType eType, CSdpLine line)
{
    if (eType == eCONNECTION)
    {
        return ParseAndAppend(m_vecConnectionData, line);
    }
    if (eType == eATTRIBUTE)
    {
        SSdpAttribute stAttribute;
        const JxResult res = stAttribute.Parse(line);
        return JxFailed(res) ? res : ParseAttribute(stAttribute);
    }

    const CString strText(line.GetText());
    if (eType == eBANDWIDTH)
    {
        // An empty text is stored too, but the result below then ends the parsing with an error.
        m_vecstrBandwidths.push_back(strText);
    }
    else
    {
        (eType == eINFORMATION ? m_strInformation : m_strEncryptionKey) = strText;
    }
    return strText.IsEmpty() ? resFE_INVALID_ARGUMENT : resS_OK;
}

JxResult CSdpLevelMedia::ParseAttribute(const SSdpAttribute& rstAttribute)
{
    const CSdpLine value = rstAttribute.m_value;
    switch (rstAttribute.m_eType)
    {
    case eRTPMAP:
        return ParseAndAppend(m_vecRtpmaps, value);
    case eFMTP:
        return ParseAndAppend(m_vecpFmtps, value);
    case eCRYPTO:
        return ParseAndAppend(m_vecCryptos, value);
    case eKEY_MGMT:
        return ParseKeyMgmt(value);
    case ePTIME:
        // Unlike the T.38 attributes read through ParseOnce, a repeated ptime, rtcp or mid is not
        // refused here but parsed into the same field again.
        return m_ptime.Parse(value);
    case eRTCP:
        return m_rtcp.Parse(value);
    case eMID:
        return m_mid.Parse(value);

    case eT38_FILL_BIT_REMOVAL:
        return ParseOnce(m_fillBitRemoval, rstAttribute);
    case eT38_TRANSCODING_MMR:
        return ParseOnce(m_transcodingMmr, rstAttribute);
    case eT38_TRANSCODING_JBIG:
        return ParseOnce(m_transcodingJbig, rstAttribute);
    case eT38_MAX_BIT_RATE:
        return ParseOnce(m_maxBitRate, rstAttribute);
    case eT38_MAX_DATAGRAM:
        return ParseOnce(m_maxDatagram, rstAttribute);
    case eT38_MAX_BUFFER:
        return ParseOnce(m_t38MaxBuffer, rstAttribute);
    case eT38_RATE_MANAGEMENT:
        return ParseOnce(m_t38RateMgmnt, rstAttribute);
    case eT38_VERSION:
        return ParseOnce(m_t38Version, rstAttribute);
    case eT38_ERROR_CONTROL:
        return m_t38ErrorControl.Parse(value);

    case eSENDONLY:
    case eRECVONLY:
    case eSENDRECV:
    case eINACTIVE:
        // The last direction wins. It is set even when a value follows, which then makes the line
        // fail.
        SetDirection(rstAttribute.m_eType);
        return rstAttribute.m_bHasValue ? resFE_INVALID_ARGUMENT : resS_OK;

    case eRTCP_MUX:
        m_bRtcpMux = true;
        return rstAttribute.m_bHasValue ? resFE_INVALID_ARGUMENT : resS_OK;

    case ePRE_COND_DES:
    case ePRE_COND_CURR:
    case ePRE_COND_CONF:
    {
        CSdpFieldAttributePreCond preCond(rstAttribute.m_eType);
        const JxResult res = preCond.Parse(value);
        const auto IsBefore = [](EAttributeType eField, const CSdpFieldAttributePreCond& rOther) {
            return eField < rOther.m_eField;
        };
        // Keeps the list sorted by type, and in order of arrival within a type, because
        // upper_bound finds the place behind the equal ones. When curr, des and another curr
        // arrive, the list holds des and then both curr, the earlier one first.
        m_vecPreConds.insert(std::upper_bound(m_vecPreConds.begin(), m_vecPreConds.end(), preCond.m_eField, IsBefore),
                             preCond);
        return res;
    }

    default:
        // An attribute without a case of its own is kept, so that Serialize can write it again.
        return m_vecOthers.emplace_back().Parse(rstAttribute);
    }
}

// Only the rtpmap of a format tells what its parameters mean, and it may stand behind them.
JxResult CSdpLevelMedia::SpecializeFmtps()
{
    for (std::unique_ptr<CSdpFieldAttributeFmtp>& rpFmtp : m_vecpFmtps)
    {
        // For example, "a=fmtp:101 0-15" looks for the rtpmap of payload type 101. If that names
        // telephone-event, the parameters are read again as events. Without an rtpmap the
        // algorithm is unknown, and the general object stays.
        const CSdpFieldAttributeRtpmap* const pRtpmap = GetRtpmap(rpFmtp->GetMediaFormat());
        const ERtpCompressionAlgorithm eAlgorithm =
            pRtpmap == nullptr ? eUNKNOWN_RTP_COMPRESSION_ALGORITHM : pRtpmap->GetCompressionAlgorithm();
        std::unique_ptr<CSdpFieldAttributeFmtp> pSpecial;
        if (eAlgorithm == eTELEPHONE_EVENT)
        {
            pSpecial = std::make_unique<CSdpFmtpTelEvent>();
        }
        else if (eAlgorithm == eRED)
        {
            pSpecial = std::make_unique<CSdpFmtpRedundancy>();
        }
        else
        {
            continue;
        }
        // ParseParameters gets only the text behind the format, so the format is copied
        // separately.
        pSpecial->m_strMediaFormat = rpFmtp->m_strMediaFormat;
        if (const JxResult res = pSpecial->ParseParameters(rpFmtp->GetParameters()); JxFailed(res))
        {
            return res;
        }
        // Replaced only after the parameters were read; a failure leaves the general object in the
        // list. Pointers that GetFmtp gave out for this entry end here.
        rpFmtp = std::move(pSpecial);
    }
    return resS_OK;
}

bool CSdpLevelMedia::Validate()
{
    // Stays false on an early return, whatever an earlier call had found.
    m_bIsValid = false;
    if (!m_mediaAnnouncement.Validate() || m_pSession == nullptr)
    {
        return false;
    }

    // Whether these are valid only decides whether they are written.
    std::erase_if(m_vecConnectionData, [](CSdpFieldConnectionData& rConnection) { return !rConnection.Validate(); });
    m_ptime.Validate();
    m_maxBitRate.Validate();
    m_t38RateMgmnt.Validate();
    m_fillBitRemoval.Validate();
    m_transcodingMmr.Validate();
    m_transcodingJbig.Validate();
    m_t38MaxBuffer.Validate();
    m_maxDatagram.Validate();
    m_t38Version.Validate();
    m_t38ErrorControl.Validate();
    m_rtcp.Validate();
    m_mid.Validate();

    // Media in use need an address, and media on several ports exactly one.
    const bool bInUse = m_mediaAnnouncement.m_nPort != 0;
    // GetConnectionData falls back to the session, so a description without a "c=" line of its own
    // is judged by the session's address. Two own lines fail whatever they hold.
    const bool bOneAddress = m_vecConnectionData.size() < 2 && GetConnectionData(0).m_nNbAddresses == 1;
    // Invalid "c=" lines were erased above, so a list that is not empty holds a valid address. The
    // session's address is only asked for its mark and has to be validated before. Port 0 needs no
    // address. The chain stops at the first failure, which leaves later items unvalidated; that is
    // harmless only because the whole description is then invalid.
    return m_bIsValid = (!bInUse || !m_vecConnectionData.empty() || m_pSession->m_connectionData.IsValid()) &&
                        (m_mediaAnnouncement.m_nNbPorts == 1 || bOneAddress) && ValidateAll(m_vecRtpmaps) &&
                        ValidateAll(m_vecCryptos) && ValidateAll(m_vecpFmtps) && ValidateAll(m_vecpKeyMgmt) &&
                        ValidateAll(m_vecOthers) && ValidateAll(m_vecPreConds);
}

void CSdpLevelMedia::Serialize(CBlob& rblob) const
{
    JX_ASSERT(m_bIsValid);
    m_mediaAnnouncement.Serialize(rblob);
    // These four kinds of line follow the order that Parse expects; in another order it would stop
    // early. Attributes are grouped by kind, so their order can differ from the text that was
    // read.
    SerializeText(rblob, "i=", m_strInformation);
    SerializeValid(rblob, m_vecConnectionData);
    SerializeTexts(rblob, "b=", m_vecstrBandwidths);
    SerializeText(rblob, "k=", m_strEncryptionKey);
    SerializeIfValid(rblob, m_mid);
    // Written without a check of each item, since Validate fails when one of them is invalid.
    SerializeAll(rblob, m_vecRtpmaps);
    SerializeAll(rblob, m_vecCryptos);
    SerializeAll(rblob, m_vecpFmtps);
    SerializeValid(rblob, m_vecpKeyMgmt);
    SerializeIfValid(rblob, m_ptime);
    SerializeIfValid(rblob, m_rtcp);
    if (m_bRtcpMux)
    {
        Write(rblob, "a=rtcp-mux\r\n");
    }
    SerializeIfValid(rblob, m_maxBitRate);
    SerializeIfValid(rblob, m_t38RateMgmnt);
    SerializeIfValid(rblob, m_fillBitRemoval);
    SerializeIfValid(rblob, m_transcodingMmr);
    SerializeIfValid(rblob, m_transcodingJbig);
    SerializeIfValid(rblob, m_t38MaxBuffer);
    SerializeIfValid(rblob, m_maxDatagram);
    SerializeIfValid(rblob, m_t38Version);
    SerializeIfValid(rblob, m_t38ErrorControl);
    SerializeDirection(rblob);
    SerializeAll(rblob, m_vecOthers);
    SerializeAll(rblob, m_vecPreConds);
}

CSdpParser::EAttributeType CSdpLevelMedia::GetDirection() const
{
    return m_eDirection == eUNKNOWN_ATTRIBUTE_TYPE && m_pSession != nullptr ? m_pSession->m_eDirection : m_eDirection;
}

const CSdpFieldConnectionData& CSdpLevelMedia::GetConnectionData(uint16_t uIndex) const
{
    // An own line that is missing or invalid gives way to the session's, whatever the index.
    // Without a session the caller gets the own line even if it is invalid, or the empty one.
    const bool bOwn = uIndex < m_vecConnectionData.size() && m_vecConnectionData[uIndex].IsValid();
    return bOwn || m_pSession == nullptr ? GetExplicitConnectionData(uIndex) : m_pSession->m_connectionData;
}

const CSdpFieldConnectionData& CSdpLevelMedia::GetExplicitConnectionData(uint16_t uIndex) const
{
    // One shared object, so that the reference stays good after the call.
    static const CSdpFieldConnectionData s_none;
    return uIndex < m_vecConnectionData.size() ? m_vecConnectionData[uIndex] : s_none;
}

CSdpFieldConnectionData& CSdpLevelMedia::GetExplicitConnectionData(uint16_t uIndex)
{
    if (uIndex >= m_vecConnectionData.size())
    {
        // Fills the gap with empty entries: index 2 on an empty list makes three. Growing can move
        // the entries, which ends references taken before. Validate erases those that are still
        // invalid, and later ones then move up.
        m_vecConnectionData.resize(uIndex + 1u);
    }
    return m_vecConnectionData[uIndex];
}

bool CSdpLevelMedia::IsT38() const
{
    const std::vector<CString>& rvecstrFormats = m_mediaAnnouncement.m_vecstrFormats;
    // Only the first format counts.
    return m_mediaAnnouncement.GetMediaType() == eIMAGE && !rvecstrFormats.empty() && rvecstrFormats.front() == "t38";
}

const CSdpFieldAttributeRtpmap* CSdpLevelMedia::GetRtpmap(unsigned uPayloadType) const
{
    const auto it =
        std::find_if(m_vecRtpmaps.begin(), m_vecRtpmaps.end(), [=](const CSdpFieldAttributeRtpmap& rRtpmap) {
            return static_cast<unsigned>(rRtpmap.m_nPayloadType) == uPayloadType;
        });
    // Points into the list, so it holds only until the rtpmaps change. When a payload type stands
    // twice, the first is found.
    return it == m_vecRtpmaps.end() ? nullptr : &*it;
}

const CSdpFieldAttributeRtpmap* CSdpLevelMedia::GetRtpmap(std::string_view encodingName) const
{
    const auto it =
        std::find_if(m_vecRtpmaps.begin(), m_vecRtpmaps.end(), [=](const CSdpFieldAttributeRtpmap& rRtpmap) {
            return IsEqualNoCase(rRtpmap.m_strEncodingName, encodingName);
        });
    return it == m_vecRtpmaps.end() ? nullptr : &*it;
}

CSdpFieldAttributeFmtp* CSdpLevelMedia::GetFmtp(unsigned uPayloadType) const
{
    const auto it = std::find_if(m_vecpFmtps.begin(), m_vecpFmtps.end(),
                                 [=](const auto& rpFmtp) { return rpFmtp->GetMediaFormat() == uPayloadType; });
    return it == m_vecpFmtps.end() ? nullptr : it->get();
}

CSdpFieldAttributeFmtp* CSdpLevelMedia::GetFmtp(std::string_view encodingName) const
{
    const CSdpFieldAttributeRtpmap* const pRtpmap = GetRtpmap(encodingName);
    // Only the first rtpmap with this name is followed. With telephone-event as 101 and again as
    // 102, parameters that exist just for 102 are not found.
    return pRtpmap == nullptr ? nullptr : GetFmtp(static_cast<unsigned>(pRtpmap->m_nPayloadType));
}

bool CSdpLevelMedia::RemoveFmtp(unsigned uPayloadType)
{
    const CSdpFieldAttributeFmtp* const pFmtp = GetFmtp(uPayloadType);
    // Compares by address, so one entry goes even if several have this payload type. When GetFmtp
    // found none, pFmtp is null, no entry equals it, and the result is false.
    return std::erase_if(m_vecpFmtps, [=](const auto& rpFmtp) { return rpFmtp.get() == pFmtp; }) != 0;
}

bool CSdpLevelMedia::RemoveFmtp(std::string_view encodingName)
{
    const CSdpFieldAttributeRtpmap* const pRtpmap = GetRtpmap(encodingName);
    // Removes the parameters only; the rtpmap stays.
    return pRtpmap != nullptr && RemoveFmtp(static_cast<unsigned>(pRtpmap->m_nPayloadType));
}

} // namespace JxTech
