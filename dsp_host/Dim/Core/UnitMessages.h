#pragma once

// What is asked of the kit itself, and done by the next poll; and what is asked of a control processor.

#include "Dim/Core/Instance.h"

namespace JxTech
{

struct SResetRequest
{
    uint16_t m_uDsp;
    uint16_t m_uKind;
};

struct STransactionMessage
{
    void (*m_pfnProcess)(uint16_t uTcid, uint16_t uTransId);
    uint16_t m_uTcid;
    uint16_t m_uTransId;
};

// One that only a control processor would understand.
struct SForeignMessage
{
    uint16_t m_uId;
};

struct SUnitMessage
{
    std::variant<SDownloadRequest, SResetRequest, STransactionMessage, SForeignMessage> m_content;
};

// False without memory.
bool dimp_iumsg_send(const SUnitMessage& rstMessage);
void dimp_check_inter_unit_msgs();

// Puts a payload into, or takes it out of, a control processor's order of words. The format has a letter for each item:
// "w" a word, "d" two words, which change places, "B" a byte, "b" the second byte of a word; a "*" at the end repeats
// the last. A format that does not fit ends the process.
void dimp_conv_msg_uint16(std::span<uint16_t> payload, const char* pszFormat);

// The payload behind its routing word, converted. Null without memory.
CMessagePtr dimp_build_rura_msg(uint16_t uAddress, uint16_t uRouting, uint16_t uId, std::span<const uint16_t> payload,
                                const char* pszFormat);

// Whether the DSP has no control processor, so that the kit does for it what one would.
bool IsServedByKit(const SDsp& rDsp);

} // namespace JxTech
