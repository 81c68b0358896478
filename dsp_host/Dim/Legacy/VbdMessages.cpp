#include "Dim/Legacy/VbdMessages.h"

#include "Cap/ByteCursor.h"
#include "Dim/Messages/VoiceBandData.h"

namespace JxTech
{
namespace
{

using CBytes = std::span<const uint8_t>;
using EKind = DIM_VBD_DATA::EKind;

enum class EFormat
{
    eSINGLE,
    eMULTIPLE,
    eESCAPED,  // Multiple, with each DLE doubled.
    eOWN_TYPE, // The caller gives the bytes and the message type.
    eBYTES
};

struct SCode
{
    uint32_t m_uCode;
    uint8_t m_uStandard;
    EFormat m_eFormat;
};

using enum EFormat;

constexpr SCode astCODES[] = {
    {0x04, 1, eSINGLE},    {0x06, 1, eOWN_TYPE}, {0x80, 1, eMULTIPLE},  {0x82, 1, eOWN_TYPE},  {0x84, 1, eBYTES},
    {0x85, 1, eBYTES},     {0x40, 2, eESCAPED},  {0x41, 2, eBYTES},     {0x180, 3, eMULTIPLE}, {0x182, 3, eOWN_TYPE},
    {0x186, 3, eOWN_TYPE}, {0x204, 4, eSINGLE},  {0x280, 4, eMULTIPLE}, {0x304, 5, eSINGLE},   {0x380, 5, eMULTIPLE},
    {0x480, 6, eMULTIPLE}, {0x580, 7, eMULTIPLE}};

constexpr uint32_t uCODE_WITH_CALLING_TYPE = 0x380;
constexpr uint32_t uCODE_WITH_DIALLABLE_NUMBER = 0x480;
constexpr uint8_t uDLE = 0x10;

enum EParameter : uint8_t
{
    eDATE_TIME = 1,
    eNUMBER,
    eDIALLABLE_NUMBER,
    eNO_NUMBER,
    eNAME = 7,
    eNO_NAME,
    eCALLING_TYPE = 0x11
};

const SCode* FindCode(uint32_t uCode)
{
    const SCode* pstCode = std::ranges::find(astCODES, uCode, &SCode::m_uCode);
    return pstCode != std::end(astCODES) ? pstCode : nullptr;
}

class CBodyWriter
{
public:
    CBodyWriter(CCallerIdBody& rBody, EFormat eFormat) : m_writer(rBody), m_eFormat(eFormat) {}

    void Put(uint8_t uParameter, CBytes value, bool bMayEscape = false)
    {
        const bool bEscape = bMayEscape && m_eFormat == eESCAPED;
        if (m_eFormat != eSINGLE)
        {
            m_writer.Write(uParameter);
            PutByte(static_cast<uint8_t>(value.size() + (bEscape ? std::ranges::count(value, uDLE) : 0)), bEscape);
        }
        for (const uint8_t uByte : value)
        {
            PutByte(uByte, bEscape);
        }
    }

    template <size_t uROOM>
    void PutField(const DIM_CID_FIELD<uROOM>& rst, uint8_t uPresent, uint8_t uAbsent, size_t uLongest,
                  const char* pszTooLong)
    {
        if (!rst.present)
        {
            Put(uAbsent, std::array{static_cast<uint8_t>(rst.reason)});
            return;
        }
        if (rst.length > uLongest)
        {
            DimSpy(4, pszTooLong, rst.length);
        }
        Put(uPresent, CBytes(rst.bytes).first(std::min<size_t>(rst.length, uLongest)), true);
    }

    CBytes GetWritten() const { return m_writer.GetWritten(); }

private:
    void PutByte(uint8_t uByte, bool bEscape)
    {
        m_writer.WriteBytes(CBytes(std::array{uByte, uByte}).first(bEscape && uByte == uDLE ? 2 : 1));
    }

    CSpanWriter m_writer;
    const EFormat m_eFormat;
};

CBytes vbd_build_cid_msg(const SCode& rstCode, const DIM_CID_INFO& rst, CCallerIdBody& rBody)
{
    CBodyWriter writer(rBody, rstCode.m_eFormat);
    writer.Put(eDATE_TIME, rst.date_time);
    writer.PutField(
        rst.number, rstCode.m_uCode == uCODE_WITH_DIALLABLE_NUMBER ? eDIALLABLE_NUMBER : eNUMBER, eNO_NUMBER, 24,
        "VBD Util: vbd_build_cid_msg(): Invalid calling number length 0x%x. Calling number will be truncated");
    if (rstCode.m_eFormat != eSINGLE)
    {
        writer.PutField(rst.name, eNAME, eNO_NAME, 50,
                        "VBD Utl: vbd_build_cid_msg(): Invalid calling party name length 0x%x. "
                        "Calling party name will be truncated");
    }
    if (rstCode.m_uCode == uCODE_WITH_CALLING_TYPE && rst.calling_type.present)
    {
        writer.PutField(
            rst.calling_type, eCALLING_TYPE, 0, 10,
            "VBD Util: vbd_build_cid_msg(): Invalid calling type length 0x%x. Calling type will be truncated");
    }
    return writer.GetWritten();
}

template <size_t uROOM>
size_t CopyCut(std::array<uint8_t, uROOM>& rauTo, CBytes from)
{
    const size_t uSize = std::min(uROOM, from.size());
    std::copy_n(from.begin(), uSize, rauTo.begin());
    return uSize;
}

template <size_t uROOM>
void SetField(DIM_CID_FIELD<uROOM>& rst, bool bPresent, CBytes value)
{
    rst = {bPresent, static_cast<char>(bPresent || value.empty() ? 0 : value[0])};
    rst.length = static_cast<uint8_t>(bPresent ? CopyCut(rst.bytes, value) : 0);
}

DIM_CID_INFO ParseSingle(CBytes message)
{
    DIM_CID_INFO st;
    const CBytes number = message.subspan(CopyCut(st.date_time, message));
    SetField(st.number, !number.empty() && number[0] != 'O' && number[0] != 'P', number);
    st.name.reason = 'O';
    return st;
}

DIM_CID_INFO parse_cid_msg(CBytes message)
{
    DIM_CID_INFO st;
    CByteReader reader(message);
    for (uint8_t uParameter, uLength; reader.ReadInto(uParameter, uLength);)
    {
        const CBytes value = reader.ReadBytes(std::min<size_t>(uLength, reader.GetRemaining()));
        switch (uParameter)
        {
        case eDATE_TIME:
            CopyCut(st.date_time, value);
            break;
        case eNUMBER:
        case eDIALLABLE_NUMBER:
        case eNO_NUMBER:
            SetField(st.number, uParameter != eNO_NUMBER, value);
            break;
        case eNAME:
        case eNO_NAME:
            SetField(st.name, uParameter == eNAME, value);
            break;
        case eCALLING_TYPE:
            SetField(st.calling_type, true, value);
            break;
        default:
            DimSpy(4, "VBD Utl: parse_cid_msg(): Unsupported parameter type 0x%x", uParameter);
        }
    }
    return st;
}

DIM_CID_INFO ParseEscaped(CBytes message)
{
    std::array<uint8_t, uMAX_VBD_BYTES> auPlain;
    CSpanWriter writer(auPlain);
    for (size_t uIndex = 0; uIndex < message.size(); ++uIndex)
    {
        uIndex += message[uIndex] == uDLE && uIndex + 1 < message.size() ? 1 : 0;
        writer.Write(message[uIndex]);
    }
    return parse_cid_msg(writer.GetWritten());
}

} // namespace

uint32_t vbd_utl_get_vbd_msgtype(uint32_t uIndex)
{
    constexpr uint32_t auCODES[] = {uNO_VBD_CODE, 0x80, 0x41, 0x180, 0x280, 0x380, 0x480, 0x580};
    return uIndex < std::size(auCODES) ? auCODES[uIndex] : uNO_VBD_CODE;
}

std::optional<DIM_VBD_REQ> vbd_utl_conv_vbd_info_to_vbd_req2_generate(uint16_t uTcid, const SVbdDescription& rst,
                                                                      const DIM_VBD_DATA& rstData, CCallerIdBody& rBody)
{
    constexpr size_t uLONGEST_CALLER_ID = 100;

    const SCode* pstCode = FindCode(rst.m_uCode);
    if (pstCode == nullptr)
    {
        DimSpy(4, "VBD Utl: %d:%d, vbd_req2_generate: Invalid msgtype (0x%x)", uTcid, static_cast<int>(rstData.kind),
               rst.m_uCode);
        return std::nullopt;
    }
    DIM_VBD_REQ stRequest{pstCode->m_uStandard,
                          DIM_VBD_REQ::GENERATE,
                          15,
                          Low(rst.m_uLevelWord >> 6),
                          static_cast<int16_t>(-(rst.m_uLevelWord & 0x3F)),
                          rst.m_bOnHook,
                          1,
                          Low(pstCode->m_eFormat == eOWN_TYPE ? rstData.msg_type : rst.m_uCode),
                          rstData.bytes};
    if (pstCode->m_eFormat != eOWN_TYPE && pstCode->m_eFormat != eBYTES)
    {
        stRequest.payload = vbd_build_cid_msg(*pstCode, rstData.caller, rBody);
        if (stRequest.payload.size() > uLONGEST_CALLER_ID)
        {
            DimSpy(3, "VBD Util: %d, vbd_req2_generate (type %d) CID Message Length (%zu) > max limit (%zu)", uTcid,
                   stRequest.msg_type, stRequest.payload.size(), uLONGEST_CALLER_ID);
        }
    }
    if (stRequest.payload.size() > uMAX_VBD_BYTES)
    {
        DimSpy(4, "ERROR: Length of raw data message should not exceed %zu octets", uMAX_VBD_BYTES);
        return std::nullopt;
    }
    return stRequest;
}

DIM_VBD_REQ vbd_utl_conv_vbd_info_to_vbd_req2_detect(const SVbdDescription& rst)
{
    const SCode* pstCode = FindCode(rst.m_uCode);
    return {pstCode != nullptr ? pstCode->m_uStandard : uint8_t{1},
            DIM_VBD_REQ::DETECT,
            15,
            rst.m_uWordA,
            static_cast<int16_t>(rst.m_uLevelWord),
            rst.m_bOnHook,
            rst.m_uOptions};
}

DIM_VBD_REQ vbd_utl_conv_vbd_info_to_vbd_req2_deactivate()
{
    return {.action = DIM_VBD_REQ::DEACTIVATE};
}

DIM_VBD_DATA vbd_utl_conv_vbd_resp2_to_vbd_info_detect(const DIM_VBD_RESP& rstResponse)
{
    const auto Bytes = [&](EKind eKind) {
        return DIM_VBD_DATA{eKind, {}, static_cast<uint8_t>(rstResponse.msg_type), rstResponse.bytes};
    };
    if (!HasBit(rstResponse.valid_params, 1))
    {
        return {};
    }
    switch (rstResponse.msg_type)
    {
    case 0x04:
        return {.caller = ParseSingle(rstResponse.bytes)};
    case 0x40:
        return {.caller = ParseEscaped(rstResponse.bytes)};
    case 0x80:
        return {.caller = parse_cid_msg(rstResponse.bytes)};
    case 0x06:
        return Bytes(EKind::eSINGLE_MESSAGE_WAITING);
    case 0x82:
    case 0x86:
        return Bytes(EKind::eMULTIPLE_MESSAGE_WAITING);
    case 0x84:
    case 0x85:
        return Bytes(EKind::eADSI);
    }
    return Bytes(EKind::eRAW);
}

char utl_digit_to_char(uint8_t uCode)
{
    return uCode < 16 ? "0123456789abcd*#"[uCode] : uCode >= 127 && uCode <= 129 ? "%,!"[uCode - 127] : '\0';
}

} // namespace JxTech
