#pragma once

#include "platform/played/Dsp/CPlayedDsp.h"
#include "platform/played/Dsp/CPlayedSignaling.h"
#include "platform/played/Lines/CPlayedIsdnPort.h"
#include "platform/played/Lines/CPlayedNetworkLine.h"
#include "platform/played/Lines/CPlayedPhone.h"

namespace JxTech
{

// Plays the telephony of the board under the present root: a DSP for each one that a line's file names, a phone or an
// exchange at each analog line, and a wire at each ISDN port.
//
// It has no thread: it moves on inside CTick::Wait, 10 ms a step, and so stands still while the line engine does. Any
// thread may call it. One at a time in a process, and it outlives the threads that wait for the tick.
class CPlayedBoard
{
public:
    CPlayedBoard();
    ~CPlayedBoard();
    CPlayedBoard(const CPlayedBoard&) = delete;
    CPlayedBoard& operator=(const CPlayedBoard&) = delete;

    // A command of the console, "Port1 dial 1002". Answers why it cannot be done, or nothing.
    std::string Do(std::string_view command);

    // Hears the events, "Port2 rings", with the board's mutex taken: it neither waits nor calls the board.
    void SetListener(std::function<void(std::string_view event)> fnListener);

    // False when there is none of that name and kind: GetPort<CPlayedPhone>("Port1")->GetSetting("polarity").
    template <class PORT = CPlayedPort>
    CLocked<PORT> GetPort(std::string_view name)
    {
        return {*m_spBus, dynamic_cast<PORT*>(FindPort(name))};
    }
    CLocked<CPlayedDsp> GetDsp(std::string_view path); // "/dev/dsp/dsp0"

    void Step(); // For a test that has no tick.

private:
    void AddAnalogLine(const std::string& rstrPath, const std::string& rstrName);
    void AddIsdnPort(const std::string& rstrPath, const std::string& rstrName);
    void AddDsps(const TDriverText& rmapLine);
    void Play(const std::string& rstrPath, std::shared_ptr<IPlayedDevice> spDevice);
    CPlayedPort* FindPort(std::string_view name) const;

    const std::shared_ptr<SPlayedBus> m_spBus = std::make_shared<SPlayedBus>();
    TTimeSlots m_aSlots;
    std::map<std::string, std::shared_ptr<CPlayedDsp>, std::less<>> m_mapDsps;
    std::map<std::string, std::shared_ptr<CPlayedSignaling>> m_mapSignaling;
    std::map<std::string, std::shared_ptr<CIsdnWire>> m_mapWires; // By the file of the port that has no "cable".
    std::vector<std::shared_ptr<CPlayedPort>> m_vecPorts;
    std::vector<std::string> m_vecPlayedPaths;
};

} // namespace JxTech
