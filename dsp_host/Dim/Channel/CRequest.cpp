#include "Dim/Channel/CRequest.h"

#include "Dim/Core/Queues.h"
#include "Dim/Core/Tcids.h"
#include "Dim/Core/Transactions.h"
#include "Dim/Messages/ChannelState.h"

namespace JxTech
{

static_assert(sizeof(SHostMessage) + 2 * CCompound::uUSUAL_WORDS <= 500,
              "A compound must fit the third size of block.");
static_assert(sizeof(SHostMessage) + 2 * CCompound::uSMALL_WORDS <= 116, "A small one must fit the second.");

CCompound::CCompound(SChannel& rChannel, uint16_t uTcid, size_t uWords)
    : m_rDsp(*rChannel.m_pDsp), m_pChannel(&rChannel), m_uTcid(uTcid), m_uAddress(rChannel.GetAddress()),
      m_uFirstWords(uWords)
{
}

CCompound::CCompound(SDsp& rDsp, uint16_t uField, uint16_t uTransId)
    : m_rDsp(rDsp), m_pChannel(nullptr), m_uTcid(DIM_NO_TCID), m_uAddress(MakeAddress(rDsp.m_uNumber, uField)),
      m_uTransId(uTransId)
{
}

CMessagePtr CCompound::dimp_build_dim_msg(size_t uWords) const
{
    CMessagePtr spBuffer = SHostMessage::New(m_uAddress, eMSG_COMPOUND_MSG, uWords);
    if (spBuffer == nullptr)
    {
        const std::string strChannel = m_pChannel != nullptr               ? std::to_string(m_pChannel->m_uNumber)
                                       : m_uAddress == m_rDsp.GetAddress() ? "*"
                                                                           : "all";
        DimSpy(4, "DIM: %d:%s, Can't allocate message buffer of size %zu", m_rDsp.m_uNumber, strChannel.c_str(),
               sizeof(SHostMessage) + 2 * uWords);
    }
    return spBuffer;
}

std::span<uint16_t> CCompound::Add(uint16_t uId, size_t uWords)
{
    const size_t uLength = uPART_HEADER_WORDS + uWords;
    if (!m_bFailed && (m_pLast == nullptr || m_pLast->m_uWords + uLength > m_pLast->m_uCapacity))
    {
        CMessagePtr& rspNew = m_pLast != nullptr ? m_pLast->m_spNext : m_spFirst;
        rspNew = dimp_build_dim_msg(std::max(uLength, m_pLast != nullptr ? uUSUAL_WORDS : m_uFirstWords));
        if (rspNew == nullptr && (rspNew = dimp_build_dim_msg(uLength)) == nullptr)
        {
            DimSpy(4, "DIM: dimp_fill_and_update_compound_msg_hdr: dimp_build_dim_msg failed.Msg cannot be sent");
            m_bFailed = true;
        }
        m_pLast = rspNew.get();
    }
    if (m_bFailed)
    {
        m_auNowhere = {};
        return std::span(m_auNowhere).first(uWords);
    }
    return m_pLast->AddPart(uId, m_uTransId, uWords);
}

int CCompound::Send(EWork eQueue)
{
    if (m_bFailed || IsEmpty())
    {
        return m_bFailed ? DIM_ERR_NO_BUFFER : DIM_OK;
    }
    m_spFirst->m_uClass = m_uClass;
    return dimp_msg_to_dim(std::move(m_spFirst), eQueue);
}

int CCompound::PreProcessAndSend()
{
    for (SHostMessage* pBuffer = m_spFirst.get(); pBuffer != nullptr && !m_bFailed; pBuffer = pBuffer->m_spNext.get())
    {
        dimp_pre_process_ctl_msg_to_dsp(*m_pChannel, pBuffer->GetView());
    }
    return Send();
}

int CCompound::Commit()
{
    Put(eMSG_COMMIT_STATE);
    return PreProcessAndSend();
}

SChannel* CRequest::dim_check_and_update_tcid(uint16_t& ruTcid)
{
    const uint16_t uGiven = ruTcid;
    SChannel* pChannel = ResolveTcid(ruTcid);
    if (pChannel != nullptr)
    {
        pChannel->m_uTransId = uGiven != ruTcid ? uGiven : 0;
    }
    return pChannel;
}

int CRequest::Refuse(uint16_t uTcid, const SNoDsp& rstNoDsp)
{
    if (rstNoDsp.m_pszFormat != nullptr)
    {
        DimSpy(rstNoDsp.m_nLevel, rstNoDsp.m_pszFormat, uTcid);
    }
    return rstNoDsp.m_nResult;
}

bool CRequest::UseTransaction(uint16_t uTransId) const
{
    if (!dimp_api_check_trans_id_valid(m_uTcid, uTransId, m_rChannel))
    {
        return false;
    }
    if (uTransId != 0)
    {
        m_rChannel.m_uTransId = uTransId;
    }
    return true;
}

int CRequest::SendSimple(uint16_t uId, std::span<const uint16_t> words) const
{
    return dimp_ctlmsg_to_dim(dimp_build_dsp_ctl_msg(m_rChannel.GetAddress(), uId, words));
}

} // namespace JxTech
