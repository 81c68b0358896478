/*
 * Plays up to eight line channels behind one SPI path. Installing it writes marked coefficient
 * files and registers it for the path; the driver's exchanges then arrive as control requests,
 * which are recorded and applied to the addressed channel. Tests set the status that the driver
 * reads, and look at the mode codes, registers and commands that it leaves. One mutex guards all
 * of this.
 */
#pragma once

#include "LineChips/ChipCoefficients.h"
#include "LineChips/Spi.h"
#include "platform/Device.h"
#include "platform/Root.h"
#include "platform/testing/CBoardCopy.h"

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <vector>

namespace JxTech
{

// The line chips behind one SPI device, for tests: their registers give back what was written, and their status tells
// of a handset. Any thread may call it. Link platform_testing.
class CPlayedLineChip final : public IPlayedDevice
{
public:
    using Command = std::vector<uint8_t>;

    // Bits of the first status byte.
    static constexpr uint8_t uSTATUS_CHANGING = 0x80;
    static constexpr uint8_t uSTATUS_LIFTED = 0x40;

    // Puts it on the board, with coefficients that tell where they come from: the set's letter, the country, and the
    // place in their list.
    static std::shared_ptr<CPlayedLineChip> Install(const CBoardCopy& rBoard, const char* pszPath)
    {
        for (const auto& [eKind, cSet] :
             {std::pair(EChipKind::eSLIC_WITH_THRESHOLDS, 'A'), {EChipKind::eSLIC, 'B'}, {EChipKind::eDAA, 'C'}})
        {
            CoefficientSet astSet{};
            for (uint8_t uCountry = 0; uCountry < astSet.size(); ++uCountry)
            {
                const auto mark = [uSet = uint8_t(cSet), uCountry](auto& rastList, uint8_t uOffset) {
                    for (uint8_t u = 0; u < std::size(rastList); ++u)
                    {
                        // Entry 10 for country 7 of set A starts with 10, 7, 'A'. Data shorter
                        // than three bytes loses the end of the mark, the letter first.
                        const uint8_t auMark[] = {u, uCountry, uSet};
                        rastList[u].m_uOffset = uOffset;
                        std::copy_n(auMark, std::min(sizeof auMark, rastList[u].m_auData.size()),
                                    rastList[u].m_auData.begin());
                    }
                };
                mark(astSet[uCountry].m_astGroups, 0x60);
                mark(astSet[uCountry].m_aastGains[0], 0x30);
                // The gains' index is the direction, 0 for input and 1 for output, and each has
                // its own offset.
                mark(astSet[uCountry].m_aastGains[1], 0x28);
                mark(astSet[uCountry].m_astRingAmplitudes, 0x74);
            }
            std::filesystem::create_directories(
                std::filesystem::path(RootedPath(GetCoefficientPath(eKind))).parent_path());
            // The file is the plain memory image of the set, so it changes with the layout of that
            // type.
            rBoard.Write(GetCoefficientPath(eKind), {reinterpret_cast<const char*>(&astSet), sizeof astSet});
        }
        rBoard.Write(pszPath, "");
        auto spChip = std::make_shared<CPlayedLineChip>();
        PlayDevice(pszPath, spChip);
        return spChip;
    }

    void SetStatus(unsigned uChannel, uint8_t uStatus, bool bRingTrip = false)
    {
        CMutexLock lock(m_mutex);
        // The ring trip is the top bit of the second byte; 0x10 is there in either case.
        m_astChannels[uChannel].m_auStatus = {uStatus, static_cast<uint8_t>(bRingTrip ? 0x90 : 0x10)};
    }

    uint8_t GetModeCode(unsigned uChannel) const
    {
        CMutexLock lock(m_mutex);
        return m_astChannels[uChannel].m_uModeCode;
    }

    uint8_t GetRegister(unsigned uChannel, uint8_t uRegister) const
    {
        CMutexLock lock(m_mutex);
        return m_astChannels[uChannel].m_auRegisters[uRegister];
    }

    // Since the last call.
    std::vector<Command> TakeCommands()
    {
        CMutexLock lock(m_mutex);
        // Leaves an empty list behind for the next call.
        return std::exchange(m_vecCommands, {});
    }

    std::optional<int> Control(unsigned long uRequest, void* pArgument) override
    {
        constexpr uint8_t uREG_STATUS = 0x07;

        if (uRequest != uSPI_REQUEST_EXCHANGE)
        {
            return -ENOTTY;
        }
        CMutexLock lock(m_mutex);
        const auto& [uSize, puIn, puOut] = *static_cast<const SSpiExchange*>(pArgument);
        // Bits 3 to 5 of the first byte are the channel, and the mask takes them out of the
        // command: 0x4D is command 0x45 for channel 1.
        SChannel& rstChannel = m_astChannels[puIn[0] >> 3 & 7];
        const uint8_t uCommand = puIn[0] & 0xC7;
        // Recorded before it is applied, so commands that change nothing here, such as 0x40 and
        // 0x45, can be checked too.
        m_vecCommands.emplace_back(puIn, puIn + uSize);
        // Below 8 the command is itself the mode code.
        if (uCommand < 8)
        {
            rstChannel.m_uModeCode = uCommand;
        }
        else if (uCommand == 0x44)
        {
            // The second byte is the first register, and the rest goes into it and those after it.
            std::copy(puIn + 2, puIn + uSize, &rstChannel.m_auRegisters[puIn[1]]);
        }
        else if (uCommand == 0xC4)
        {
            // The answer starts at the fourth byte, so a read must be at least three bytes long.
            // The status has its own store, which writes to that register do not change.
            std::copy_n(puIn[1] == uREG_STATUS ? rstChannel.m_auStatus.data() : &rstChannel.m_auRegisters[puIn[1]],
                        uSize - 3, puOut + 3);
        }
        return 0;
    }

private:
    struct SChannel
    {
        uint8_t m_uModeCode = 0;
        std::array<uint8_t, uSPI_MAX_BYTES> m_auStatus{0, 0x10};
        // The room past 0x100 lets a transfer of full length start at the last register.
        std::array<uint8_t, 0x100 + uSPI_MAX_BYTES> m_auRegisters{};
    };

    CMutex m_mutex;
    SChannel m_astChannels[8];
    std::vector<Command> m_vecCommands;
};

} // namespace JxTech
