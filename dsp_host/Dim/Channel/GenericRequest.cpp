/*
 * Carries out a list of requests for one channel as a single compound message. Each element names
 * its structure by a function ID, which a table maps to the matching dim_api_conv. Elements for
 * the IP phone mode are first folded into one message if there are at least two of them; the rest
 * follow in list order. The first failure ends the request with nothing sent.
 */
#include "Dim/Channel/GenericRequest.h"

#include "Dim/Channel/Converters.h"

namespace JxTech
{
namespace
{

struct SFunction
{
    uint32_t m_uId;
    int (*m_pfnConvert)(CCompound&, const void*);
};

// Gives every converter the same signature, so that they fit in one table. The cast is unchecked:
// the parameters must really be the structure that the function ID names.
template <class TParams>
int Convert(CCompound& rMessage, const void* pParams)
{
    return dim_api_conv(rMessage, *static_cast<const TParams*>(pParams));
}

// The ID and the converter of an entry come from the same type, so they cannot get out of step.
template <class... TParams>
constexpr std::array astFUNCTIONS_FOR = {SFunction{TParams::FN_ID, Convert<TParams>}...};

// An ID that is not listed is refused. A type added here needs an FN_ID and an overload of
// dim_api_conv.
constexpr auto astFUNCTIONS = astFUNCTIONS_FOR<DIM_TONE_GEN, DIM_DIGIT_REQ, DIM_VOICE_NOTIFY, DIM_P2P_MSG,
                                               DIM_PATTERN_GEN, DIM_PCM_PATTERN_DETECT, DIM_CONN_REQ, DIM_CHANNEL_RESET,
                                               DIM_AUTO_COT, DIM_VBD_REQ, DIM_GAIN, DIM_EC_CONFIG, DIM_CHANNEL_STATE>;

// Two or more of these must take effect at the same moment, and so go in one message.
bool IsForIpPhoneMode(const DIM_GEN_ELEMENT& rst)
{
    return rst.fn_id == DIM_EC_CONFIG::FN_ID || rst.fn_id == DIM_GAIN::FN_ID || rst.fn_id == 0xC0001 ||
           rst.fn_id == 0xC0002;
}

bool dimp_process_ipp_mode_control(CCompound& rMessage, std::span<const DIM_GEN_ELEMENT> elements)
{
    // Word 0 tells which blocks are filled: bit 0 for the echo canceller in words 1 to 20, bit 3
    // for the gains in words 28 to 35. If a function occurs twice, the later element overwrites
    // the earlier.
    const auto w = rMessage.Add(eMSG_IPP_MODE_CONTROL, 36);
    for (const auto& [uId, pParams] : elements)
    {
        if (uId == DIM_GAIN::FN_ID && pParams != nullptr)
        {
            w[0] |= 8;
            std::ranges::copy(GetGainWords(*static_cast<const DIM_GAIN*>(pParams)), &w[28]);
        }
        if (uId == DIM_EC_CONFIG::FN_ID && pParams != nullptr)
        {
            w[0] |= 1;
            if (!ConvertAcousticEcho(w.subspan<1, 20>(), static_cast<const DIM_EC_CONFIG*>(pParams)->acoustic))
            {
                return false;
            }
        }
    }
    return true;
}

int ConvertElement(CCompound& rMessage, const DIM_GEN_ELEMENT& rst, bool bFirst)
{
    // Only the first element has its interface ID checked, which is the high half of the function
    // ID: 0xC0001 belongs to interface 0xC.
    if (bFirst && High(rst.fn_id) != DIM_CHAN2_REQ_IF::ID)
    {
        return DimRefuse(DIM_ERR_REFUSED, 4, "DIM: %d, gen_req2 Invalid interface ID 0x%x(%d)", rMessage.m_uTcid,
                         High(rst.fn_id), High(rst.fn_id));
    }
    const auto it = std::ranges::find(astFUNCTIONS, rst.fn_id, &SFunction::m_uId);
    if (it == astFUNCTIONS.end())
    {
        return DimRefuse(DIM_ERR_REFUSED, 4, "DIM: %d, gen_req2 Invalid function ID 0x%x(%d)", rMessage.m_uTcid,
                         rst.fn_id, rst.fn_id);
    }
    return rst.params != nullptr ? it->m_pfnConvert(rMessage, rst.params) : DIM_ERR_REFUSED;
}

int Request(const CRequest& rRequest, std::span<const DIM_GEN_ELEMENT> elements)
{
    CCompound message = rRequest.NewCompound();
    // An echo canceller element with a tone is converted in order as usual. With a gain as well
    // there are two for the mode, so their joint message goes first and the tone follows.
    const bool bMerge = std::ranges::count_if(elements, IsForIpPhoneMode) >= 2;
    if (bMerge && !dimp_process_ipp_mode_control(message, elements))
    {
        return DIM_ERR_NO_BUFFER;
    }
    bool bFirst = true;
    for (const DIM_GEN_ELEMENT& rstElement : elements)
    {
        if (bMerge && IsForIpPhoneMode(rstElement))
        {
            continue;
        }
        // The exchange hands over true once. Elements passed over above do not use it up, so the
        // interface check falls on the first one converted here.
        if (const int nResult = ConvertElement(message, rstElement, std::exchange(bFirst, false)))
        {
            return nResult;
        }
    }
    return message.Send();
}

} // namespace

int dim_api_gen_req2(uint16_t uTcid, uint16_t uTransId, std::span<const DIM_GEN_ELEMENT> elements)
{
    // An empty list succeeds without its TCID being looked up.
    if (elements.empty())
    {
        return DIM_OK;
    }
    return CRequest::Run(uTcid, uTransId, {"DIM: gen_req2 TCID %d has no DSP"},
                         [&](const CRequest& r) { return Request(r, elements); });
}

} // namespace JxTech
