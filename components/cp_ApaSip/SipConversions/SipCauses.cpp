#include "SipConversions/SipCauses.h"

#include "CallManager/ReleaseCauses.h"
#include "SipBase/CStorage.h"

#include <string>

namespace JxTech
{

namespace
{

struct SMapping
{
    unsigned m_uTo;
    std::array<uint16_t, 7> m_auFrom; // Filled up with zeros.
};

constexpr SMapping g_astCAUSE_TO_STATUS[] = {
    {404, {1, 2, 3, 26}}, {486, {17}}, {408, {18}}, {480, {19, 20, 31}}, {403, {21, 55, 57, 87}},
    {410, {22, 23}},      {502, {27}}, {484, {28}}, {501, {29, 79}},     {503, {34, 38, 41, 42, 47, 58, 88}},
    {488, {65, 70}},      {504, {102}}};

constexpr SMapping g_astSTATUS_TO_CAUSE[] = {{41, {400, 481, 500, 503}},
                                             {21, {401, 402, 403, 407, 603}},
                                             {1, {404, 485, 604}},
                                             {63, {405}},
                                             {79, {406, 415, 488, 501}},
                                             {102, {408, 504}},
                                             {22, {410}},
                                             {18, {480}},
                                             {25, {482, 483}},
                                             {28, {484}},
                                             {17, {486, 600}},
                                             {38, {502}},
                                             {31, {606}}};

unsigned Map(std::span<const SMapping> table, unsigned uFrom, unsigned uOtherwise)
{
    const auto it =
        std::ranges::find_if(table, [=](const SMapping& rst) { return std::ranges::count(rst.m_auFrom, uFrom) != 0; });
    return uFrom == 0 || it == table.end() ? uOtherwise : it->m_uTo;
}

struct SProtocol
{
    const char* m_pszToken;
    unsigned m_uSmallest;
    unsigned m_uLargest;
    std::optional<unsigned> CSipReasonHeaderParser::*m_pCause;
};
constexpr SProtocol g_astPROTOCOLS[] = {{"Q.850", 0, 127, &CSipReasonHeaderParser::m_uQ850Cause},
                                        {"SIP", 100, 699, &CSipReasonHeaderParser::m_uSipCause}};

} // namespace

uint16_t MapCauseToSipStatus(const CStorage& rStorage, unsigned uCause)
{
    return static_cast<uint16_t>(
        rStorage.GetErrorMappingCauseToSip(uCause).value_or(Map(g_astCAUSE_TO_STATUS, uCause, 500)));
}

unsigned MapSipStatusToCause(const CStorage& rStorage, uint16_t uStatus)
{
    return rStorage.GetErrorMappingSipToCause(uStatus).value_or(
        Map(g_astSTATUS_TO_CAUSE, uStatus, uCAUSE_INTERWORKING));
}

CSipReasonHeaderParser CSipReasonHeaderParser::Parse(const CSipPacketParser& rPacket)
{
    CSipReasonHeaderParser reason;
    for (const CSipHeader* p = rPacket.GetHeaderList().Get(eHDR_REASON); p != nullptr; p = p->InternalGetNextHeader())
    {
        const CToken* const ptokCause = p->GetParam("cause");
        uint32_t uCause = 0;
        if (ptokCause == nullptr || JxFailed(ptokCause->GetUint32(uCause)))
        {
            continue;
        }
        for (const SProtocol& rst : g_astPROTOCOLS)
        {
            if (IsEqualNoCase(p->GetValue(), rst.m_pszToken) && uCause >= rst.m_uSmallest && uCause <= rst.m_uLargest)
            {
                reason.*rst.m_pCause = uCause;
            }
        }
    }
    return reason;
}

std::unique_ptr<CSipHeader> CSipReasonHeaderParser::CreateHeaders() const
{
    std::unique_ptr<CSipHeader> pFirst;
    for (const SProtocol& rst : g_astPROTOCOLS)
    {
        if (const std::optional<unsigned>& ruCause = this->*rst.m_pCause)
        {
            auto pReason = std::make_unique<CSipHeader>(eHDR_REASON);
            pReason->GetValue() = rst.m_pszToken;
            pReason->SetParam("cause", CString(std::to_string(*ruCause)));
            if (pFirst == nullptr)
            {
                pFirst = std::move(pReason);
            }
            else
            {
                pFirst->AppendNextHeader(std::move(pReason));
            }
        }
    }
    return pFirst;
}

} // namespace JxTech
