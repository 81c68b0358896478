#pragma once

// How a DSP is told to protect a channel's packets. Valid bits count as in DimParams.h.

#include <array>
#include <cstdint>
#include <span>

namespace JxTech
{

struct DIM_SECURITY_ALGORITHMS
{
    uint16_t valid_params = 0;
    uint8_t cipher = 0;            // Bit 0.
    uint8_t authentication = 0;    // Bit 1.
    uint16_t key_valid_params = 0; // Bit 2.
    uint8_t key_index = 0;         // Bit 0 of key_valid_params.
};

struct DIM_SECURITY_STREAM_CTRL
{
    uint16_t valid_params = 0;
    uint16_t tx_rx_ctrl = 0;      // Bit 0. 1 protects what is sent, 2 what is received, 4 starts anew.
    DIM_SECURITY_ALGORITHMS tx{}; // Bit 1.
    DIM_SECURITY_ALGORITHMS rx{}; // Bit 2.
};

struct DIM_SECURITY_CTRL
{
    uint16_t valid_params = 0;
    DIM_SECURITY_STREAM_CTRL rtp{};  // Bit 0.
    DIM_SECURITY_STREAM_CTRL rtcp{}; // Bit 1.
};

// The profile type decides which half counts.
struct DIM_SECURITY_KEY
{
    uint16_t valid_params = 0;

    // SRTP
    std::span<const uint8_t> master_key{};      // Bit 0.
    std::span<const uint8_t> master_salt{};     // Bit 1.
    uint16_t key_derivation_rate = 0;           // Bit 2. An exponent; 0xFFFF never.
    std::array<uint16_t, 3> max_key_lifetime{}; // Bit 3.
    uint32_t lifetime_word = 0;                 // Bit 4.
    uint16_t mki_length = 0;                    // Bit 5.
    uint16_t mki_value = 0;                     // Bit 5.
    std::array<uint16_t, 6> from_to{};          // Bit 6.

    // PacketCable
    std::span<const uint8_t> cipher_key{};  // Bit 0.
    std::span<const uint8_t> auth_key{};    // Bit 1.
    std::span<const uint8_t> init_vector{}; // Bit 2.
};

struct DIM_SECURITY_KEY_SET
{
    uint16_t valid_params = 0;
    DIM_SECURITY_KEY tx{}; // Bit 0.
    DIM_SECURITY_KEY rx{}; // Bit 1.
};

struct DIM_SECURITY_KEYS
{
    uint16_t valid_params = 0;
    DIM_SECURITY_KEY_SET rtp{};  // Bit 0.
    DIM_SECURITY_KEY_SET rtcp{}; // Bit 1.
};

struct DIM_SECURITY_CONFIG
{
    static constexpr uint16_t SRTP = 1;
    static constexpr uint16_t PACKET_CABLE = 2;

    uint16_t valid_params = 0;
    uint16_t profile_type = 0;   // Bit 0. Once in a call.
    DIM_SECURITY_CTRL control{}; // Bit 1.
    DIM_SECURITY_KEYS keys{};    // Bit 2.
};

} // namespace JxTech
