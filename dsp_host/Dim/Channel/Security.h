#pragma once

#include <cstdint>

namespace JxTech
{

enum class ESecurityError
{
    eNONE,
    ePROFILE_TYPE,
    eTX_RX_CTRL,
    eCIPHER_MAC_INDEX,
    eKEY_INDEX,
    eKEY_SIZE,
    eLIFETIME,
    eNO_KEYS
};

void msu_util_display_error_message(uint16_t uTcid, ESecurityError eError);

} // namespace JxTech
