#pragma once

#include "platform/played/Lines/CPlayedLine.h"

namespace JxTech
{

// The signalling device of the analog lines: one message a read or write, for all of them.
class CPlayedSignaling final : public IPlayedDevice
{
public:
    explicit CPlayedSignaling(std::shared_ptr<SPlayedBus> spBus) : m_spBus(std::move(spBus)) {}
    ~CPlayedSignaling() override { Close(); }

    void AttachLine(uint32_t uId, CPlayedLine& rLine) { m_mapLines[uId] = &rLine; }
    void DetachLines();

    // The beginning and the end of a step.
    void TakeOrders();
    void SendReports();

private:
    std::optional<int> Open(int nFlags) override;
    void Close();

    const std::shared_ptr<SPlayedBus> m_spBus;
    std::map<uint32_t, CPlayedLine*> m_mapLines;
    int m_nOwnEnd = -1;
};

} // namespace JxTech
