#pragma once

#include "Dim/Core/Instance.h"

namespace JxTech
{

// Makes the requests of all threads happen one after the other, to the end of the scope. It is recursive, taken before
// the kit's lock, and never by the poll or for a packet.
class [[nodiscard]] CRequestLock
{
private:
    static inline const CMutex ms_mutex{CMutex::EProtocol::ePRIORITY_INHERITANCE};

    CMutexLock m_lock{ms_mutex};
};

// What a request says and answers when its TCID has no running DSP.
struct SNoDsp
{
    const char* m_pszFormat = nullptr; // With the TCID; null says nothing.
    int m_nResult = DIM_ERR_NO_DSP;
    int m_nLevel = 4;
};

// Builds one compound message, in further buffers if need be.
//
// Without memory it goes on as if it had some, and sending tells; so those who fill it need not ask.
class CCompound
{
public:
    static constexpr size_t uUSUAL_WORDS = 212;
    static constexpr size_t uSMALL_WORDS = 34;
    static constexpr size_t uMAX_PART_WORDS = 123;

    CCompound(SChannel& rChannel, uint16_t uTcid, size_t uWords = uUSUAL_WORDS);
    CCompound(SDsp& rDsp, uint16_t uField, uint16_t uTransId); // For the DSP itself or all its channels.

    // A part with so many parameters, all 0.
    std::span<uint16_t> Add(uint16_t uId, size_t uWords);

    // A part with these parameters.
    template <class... T>
    void Put(uint16_t uId, T... values)
    {
        std::ranges::copy(Words(values...), Add(uId, sizeof...(values)).begin());
    }

    void SetLowPriority() { m_uClass = uCLASS_LOW_PRIORITY; }
    bool IsEmpty() const { return m_spFirst == nullptr; }

    int Send(EWork eQueue = eWORK_CONTROL);

    // The channel's record follows what is in it; see dimp_pre_process_ctl_msg_to_dsp.
    int PreProcessAndSend();

    // The same for a mode, whose parts take effect together.
    int Commit();

    SDsp& m_rDsp;
    SChannel* const m_pChannel;
    const uint16_t m_uTcid;

private:
    CMessagePtr dimp_build_dim_msg(size_t uWords) const;

    const uint16_t m_uAddress;
    const uint16_t m_uTransId = 0;
    const size_t m_uFirstWords = uUSUAL_WORDS;
    uint16_t m_uClass = 0;
    CMessagePtr m_spFirst;
    SHostMessage* m_pLast = nullptr;
    bool m_bFailed = false;
    std::array<uint16_t, uMAX_PART_WORDS> m_auNowhere;
};

// One request for the channel of a TCID.
class CRequest
{
public:
    // Answers what the function answers, which gets the request and runs under its lock. A transaction id that is not 0
    // goes with the messages.
    template <class TFunction>
    static int Run(uint16_t uTcid, uint16_t uTransId, const SNoDsp& rstNoDsp, TFunction fn)
    {
        CRequestLock lock;
        SChannel* pChannel = dim_check_and_update_tcid(uTcid);
        if (pChannel == nullptr)
        {
            return Refuse(uTcid, rstNoDsp);
        }
        const CRequest request(*pChannel, uTcid);
        return request.UseTransaction(uTransId) ? fn(request) : DIM_ERR_BAD_TRANS_ID;
    }

    // What a request that is built on another passes on.
    uint16_t GetTransId() const { return m_rChannel.m_uTransId; }
    int GetDsp() const { return m_rChannel.m_pDsp->m_uNumber; }
    int GetChannel() const { return m_rChannel.m_uNumber; }

    CCompound NewCompound(size_t uWords = CCompound::uUSUAL_WORDS) const { return {m_rChannel, m_uTcid, uWords}; }
    int SendSimple(uint16_t uId, std::span<const uint16_t> words = {}) const;

    SChannel& m_rChannel;
    const uint16_t m_uTcid;

private:
    CRequest(SChannel& rChannel, uint16_t uTcid) : m_rChannel(rChannel), m_uTcid(uTcid) {}

    static SChannel* dim_check_and_update_tcid(uint16_t& ruTcid);
    static int Refuse(uint16_t uTcid, const SNoDsp& rstNoDsp);
    bool UseTransaction(uint16_t uTransId) const;
};

} // namespace JxTech
