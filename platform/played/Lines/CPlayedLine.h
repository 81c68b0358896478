#pragma once

#include "platform/played/Lines/CHandset.h"
#include "platform/played/PlayedParts.h"

#include <utility>

namespace JxTech
{

// An analog line with somebody at its far end: what a phone and a network line have in common.
class CPlayedLine : public CPlayedPort
{
public:
    // The types of the signalling device's messages, both ways.
    enum ESignal : uint32_t
    {
        eON_HOOK = 1,
        eOFF_HOOK = 2,
        eFLASH = 3,
        eRING_ON = 4,
        eRING_OFF = 5,
        eONE_RING = 6,
        ePOWER = 7,
    };

    CPlayedLine(std::shared_ptr<SPlayedBus> spBus, std::string strName, uint32_t uSlot);

    std::string Do(std::string_view verb, std::string_view argument) override;

    // What the gateway has last written for a key of the line's device, "polarity"; empty when nothing.
    std::string GetSetting(std::string_view key) const;
    // The types of the messages that the line has got since the last call, at most the first thousand.
    std::vector<uint32_t> TakeOrders() { return std::exchange(m_vecOrders, {}); }
    // Sends the gateway a message of this type.
    void Report(uint32_t uSignal) { m_vecReports.push_back(uSignal); }

    // For the signalling device.
    virtual void BeginAnew() = 0;
    void Obey(uint32_t uSignal, uint32_t uValue);
    std::vector<uint32_t>& GetReports() { return m_vecReports; }

protected:
    virtual void OnOrder(uint32_t uSignal, uint32_t uValue) = 0;
    virtual void OnHook() = 0; // The handset was lifted or put down.
    virtual void OnFlash() {}

    // Ends the step of the line's time slot.
    static void Clear(STimeSlot& rSlot);

    const uint32_t m_uSlot;
    CHandset m_handset{*this};

private:
    std::optional<ssize_t> Write(const void* pData, size_t uSize) override;

    TDriverText m_mapSettings;
    std::vector<uint32_t> m_vecOrders;
    std::vector<uint32_t> m_vecReports;
};

// Times the bursts of a ring.
class CRingCadence
{
public:
    // "2000-4000-0-0": on, off, on, off, in ms. That one is also taken when the text has none.
    void Start(std::string_view tempo = {});
    void Stop() { m_vecTimesMs.clear(); }
    bool IsRinging() const { return !m_vecTimesMs.empty(); }

    // The signal that this step gives, if any: a burst begins or ends.
    std::optional<CPlayedLine::ESignal> Step();

private:
    std::vector<uint32_t> m_vecTimesMs;
    size_t m_uNext = 0;
    uint32_t m_uLeftMs = 0;
};

} // namespace JxTech
