#pragma once

#include "platform/Device.h"
#include "platform/played/STimeSlot.h"

#include <functional>
#include <map>
#include <mutex>

namespace JxTech
{

// What the parts of a played board share. It lives as long as the last of them: a device that the gateway holds open
// outlasts the board.
struct SPlayedBus
{
    std::mutex m_mutex; // Taken for the step, by the devices' entries, and for every action on a port.
    std::function<void(std::string_view event)> m_fnListener;
};

// A part of the played board with the board's mutex taken, for one expression or one scope.
template <class PART>
class CLocked
{
public:
    CLocked(SPlayedBus& rBus, PART* pPart) : m_lock(rBus.m_mutex), m_pPart(pPart) {}

    explicit operator bool() const { return m_pPart != nullptr; }
    PART* operator->() const { return m_pPart; }

private:
    std::unique_lock<std::mutex> m_lock;
    PART* m_pPart;
};

// The "key=value" lines of a driver file; of two with one key the last one counts.
using TDriverText = std::map<std::string, std::string, std::less<>>;
void ParseDriverText(std::string_view text, TDriverText& rmapText);
TDriverText ReadDriverFile(std::string_view path); // By its plain path; empty when it is not there.

// A socket of the unit, with whatever is plugged into it. But for the entries of IPlayedDevice, it is called with the
// board's mutex taken.
class CPlayedPort : public IPlayedDevice
{
public:
    CPlayedPort(std::shared_ptr<SPlayedBus> spBus, std::string strName)
        : m_spBus(std::move(spBus)), m_strName(std::move(strName))
    {
    }

    const std::string& GetName() const { return m_strName; }

    // The two halves of a step: before the DSPs run, and after.
    virtual void Speak(TTimeSlots& raSlots) = 0;
    virtual void Listen(TTimeSlots& raSlots) = 0;

    // A command of the console: "dial", "1002". Answers why it cannot be done, or nothing.
    virtual std::string Do(std::string_view verb, std::string_view argument) = 0;

    void Tell(std::string_view event) const; // "rings" becomes "Port2 rings".

protected:
    const std::shared_ptr<SPlayedBus> m_spBus;

private:
    const std::string m_strName;
};

// Takes the first word off a text, and the blanks behind it.
std::string_view TakeWord(std::string_view& rText);
std::optional<uint32_t> ToNumber(std::string_view text); // Digits and nothing else.

} // namespace JxTech
