#pragma once

#include "Dim/Core/Instance.h"

namespace JxTech
{

enum class EDirection
{
    eTO_DSP,
    eFROM_DSP
};

// Traces a message that has passed the route's host port, and shows it to a user who has asked for that. Keys are left
// out of both. For the poll.
void dimp_spy_message(const SDsp& rRoute, EDirection eDirection, uint16_t uClass, const SMessageView& rstMessage);

} // namespace JxTech
