#pragma once

// Between the older description of voice-band data, with a message code and fields, and the bytes that a DSP handles.

#include "DimApi/DimLegacyParams.h"
#include "DimApi/DimReports.h"

namespace JxTech
{

struct SVbdDescription
{
    bool m_bOnHook = false;
    uint32_t m_uCode = 0;
    uint16_t m_uLevelWord = 0; // To generate: word A above six bits of attenuation.
    uint16_t m_uOptions = 0;
    uint16_t m_uWordA = 0;
};

inline constexpr uint32_t uNO_VBD_CODE = 0x581;

// The code of caller identity in the standard with that index.
uint32_t vbd_utl_get_vbd_msgtype(uint32_t uIndex);

using CCallerIdBody = std::array<uint8_t, 200>;

// The payload lies in the data or in the body. Nothing, with a trace, for what cannot be sent.
std::optional<DIM_VBD_REQ> vbd_utl_conv_vbd_info_to_vbd_req2_generate(uint16_t uTcid, const SVbdDescription& rst,
                                                                      const DIM_VBD_DATA& rstData,
                                                                      CCallerIdBody& rBody);
DIM_VBD_REQ vbd_utl_conv_vbd_info_to_vbd_req2_detect(const SVbdDescription& rst);
DIM_VBD_REQ vbd_utl_conv_vbd_info_to_vbd_req2_deactivate();

// What came from the line: each field is cut to its room.
DIM_VBD_DATA vbd_utl_conv_vbd_resp2_to_vbd_info_detect(const DIM_VBD_RESP& rstResponse);

// The character of a DSP's digit code, or 0.
char utl_digit_to_char(uint8_t uCode);

} // namespace JxTech
