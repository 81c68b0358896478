#pragma once

#include <cstdint>
#include <span>

namespace JxTech
{

void dim_poll(unsigned uElapsedMs);
void dim_poll_packets(std::span<const uint32_t> map);

} // namespace JxTech
