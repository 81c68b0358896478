#include "platform/played/CPlayedBoard.h"

#include "platform/Clock.h"
#include "platform/Root.h"
#include "platform/played/CPlayedSyncDevice.h"

#include <algorithm>
#include <unistd.h>

namespace JxTech
{

namespace
{

std::string GetText(const TDriverText& rmapText, std::string_view key)
{
    const auto it = rmapText.find(key);
    return it == rmapText.end() ? std::string() : it->second;
}

// The values of "list[N].field", by N.
std::map<uint32_t, std::string> GetList(const TDriverText& rmapText, const std::string& rstrList,
                                        const std::string& rstrField)
{
    const std::string strHead = rstrList + '[';
    const std::string strTail = "]." + rstrField;
    std::map<uint32_t, std::string> mapValues;
    for (const auto& [rstrKey, rstrValue] : rmapText)
    {
        if (rstrKey.starts_with(strHead) && rstrKey.ends_with(strTail))
        {
            const size_t uDigits = rstrKey.size() - strHead.size() - strTail.size();
            mapValues[ToNumber(rstrKey.substr(strHead.size(), uDigits)).value_or(0)] = rstrValue;
        }
    }
    return mapValues;
}

uint32_t GetLastNumber(std::string_view text)
{
    return ToNumber(text.substr(text.find_last_not_of("0123456789") + 1)).value_or(0);
}

} // namespace

CPlayedBoard::CPlayedBoard()
{
    const TDriverText mapBoard = ReadDriverFile("/dev/userport/userport0");
    std::map<uint32_t, std::string> mapNames = GetList(mapBoard, "fxx", "name");
    for (const auto& [uIndex, rstrPath] : GetList(mapBoard, "fxx", "device"))
    {
        AddAnalogLine(rstrPath, "Port" + std::to_string(GetLastNumber(mapNames[uIndex]) + 1));
    }
    for (const auto& [pszList, pszName] : {std::pair("bri", "Bri"), std::pair("pri", "Pri")})
    {
        for (const auto& [uIndex, rstrPath] : GetList(mapBoard, pszList, "device"))
        {
            AddIsdnPort(rstrPath, pszName + std::to_string(uIndex + 1));
        }
    }
    for (const auto& [uIndex, rstrPath] : GetList(mapBoard, "ipsync", "device"))
    {
        Play(rstrPath, std::make_shared<CPlayedSyncDevice>(rstrPath));
    }
    PlayBoard([this] { Step(); });
}

CPlayedBoard::~CPlayedBoard()
{
    PlayBoard({});
    SetListener({});
    for (const std::string& rstrPath : m_vecPlayedPaths)
    {
        PlayDevice(rstrPath, nullptr);
    }
    for (const auto& [rstrPath, rspSignaling] : m_mapSignaling)
    {
        rspSignaling->DetachLines();
    }
    for (const std::shared_ptr<CPlayedPort>& rspPort : m_vecPorts)
    {
        if (auto* pPort = dynamic_cast<CPlayedIsdnPort*>(rspPort.get()))
        {
            pPort->Close();
        }
    }
}

void CPlayedBoard::AddAnalogLine(const std::string& rstrPath, const std::string& rstrName)
{
    const TDriverText mapLine = ReadDriverFile(rstrPath);
    const std::string strSignaling = GetText(mapLine, "sig[0].device");
    const std::optional<uint32_t> uSlot = ToNumber(GetText(mapLine, "dsp[0].timeslot"));
    AddDsps(mapLine);
    if (strSignaling.empty() || !uSlot || *uSlot >= m_aSlots.size())
    {
        return;
    }

    std::shared_ptr<CPlayedLine> spLine;
    if (GetText(mapLine, "type") == "fxo")
    {
        spLine = std::make_shared<CPlayedNetworkLine>(m_spBus, rstrName, *uSlot);
    }
    else
    {
        spLine = std::make_shared<CPlayedPhone>(m_spBus, rstrName, *uSlot);
    }
    m_vecPorts.push_back(spLine);
    Play(rstrPath, spLine);

    std::shared_ptr<CPlayedSignaling>& rspSignaling = m_mapSignaling[strSignaling];
    if (rspSignaling == nullptr)
    {
        rspSignaling = std::make_shared<CPlayedSignaling>(m_spBus);
        Play(strSignaling, rspSignaling);
    }
    rspSignaling->AttachLine(GetLastNumber(rstrPath), *spLine);
}

void CPlayedBoard::AddIsdnPort(const std::string& rstrPath, const std::string& rstrName)
{
    const TDriverText mapPort = ReadDriverFile(rstrPath);
    AddDsps(mapPort);
    const std::string strCable = GetText(mapPort, "cable");
    std::shared_ptr<CIsdnWire>& rspWire = m_mapWires[strCable.empty() ? rstrPath : strCable];
    if (rspWire == nullptr)
    {
        rspWire = std::make_shared<CIsdnWire>();
    }

    const uint32_t uSlots = m_aSlots.size();
    const uint32_t uFirst = std::min(ToNumber(GetText(mapPort, "timeslot_first")).value_or(0), uSlots);
    const uint32_t uCount = std::min(ToNumber(GetText(mapPort, "timeslot_count")).value_or(0), uSlots - uFirst);
    const auto spPort = std::make_shared<CPlayedIsdnPort>(m_spBus, rstrName, rstrPath, rspWire, uFirst, uCount);
    m_vecPorts.push_back(spPort);
    Play(rstrPath, spPort);
    Play(GetText(mapPort, "D_channel"), spPort->MakeDChannel());
}

void CPlayedBoard::AddDsps(const TDriverText& rmapLine)
{
    for (const auto& [uIndex, rstrPath] : GetList(rmapLine, "dsp", "device"))
    {
        if (!m_mapDsps.contains(rstrPath) && access(RootedPath(rstrPath).c_str(), F_OK) == 0)
        {
            Play(rstrPath, m_mapDsps[rstrPath] = std::make_shared<CPlayedDsp>(m_spBus));
        }
    }
}

void CPlayedBoard::Play(const std::string& rstrPath, std::shared_ptr<IPlayedDevice> spDevice)
{
    m_vecPlayedPaths.push_back(rstrPath);
    PlayDevice(rstrPath, std::move(spDevice));
}

std::string CPlayedBoard::Do(std::string_view command)
{
    const std::string_view name = TakeWord(command);
    const std::string_view verb = TakeWord(command);
    if (name.starts_with("Dsp"))
    {
        const CLocked<CPlayedDsp> dsp = GetDsp("/dev/dsp/dsp" + std::string(name.substr(3)));
        return dsp ? dsp->Do(verb) : "this unit has no " + std::string(name);
    }
    const CLocked<CPlayedPort> port = GetPort(name);
    return port ? port->Do(verb, command) : "this unit has no port " + std::string(name);
}

void CPlayedBoard::SetListener(std::function<void(std::string_view event)> fnListener)
{
    const std::lock_guard lock(m_spBus->m_mutex);
    m_spBus->m_fnListener = std::move(fnListener);
}

CLocked<CPlayedDsp> CPlayedBoard::GetDsp(std::string_view path)
{
    const auto it = m_mapDsps.find(path);
    return {*m_spBus, it == m_mapDsps.end() ? nullptr : it->second.get()};
}

CPlayedPort* CPlayedBoard::FindPort(std::string_view name) const
{
    const auto it = std::ranges::find_if(m_vecPorts, [&](const auto& rspPort) { return rspPort->GetName() == name; });
    return it == m_vecPorts.end() ? nullptr : it->get();
}

void CPlayedBoard::Step()
{
    const std::lock_guard lock(m_spBus->m_mutex);
    for (const auto& [rstrPath, rspSignaling] : m_mapSignaling)
    {
        rspSignaling->TakeOrders();
    }
    for (const std::shared_ptr<CPlayedPort>& rspPort : m_vecPorts)
    {
        rspPort->Speak(m_aSlots);
    }
    for (const auto& [rstrPath, rspDsp] : m_mapDsps)
    {
        rspDsp->Step(m_aSlots);
    }
    for (const std::shared_ptr<CPlayedPort>& rspPort : m_vecPorts)
    {
        rspPort->Listen(m_aSlots);
    }
    for (const auto& [rstrPath, rspSignaling] : m_mapSignaling)
    {
        rspSignaling->SendReports();
    }
}

} // namespace JxTech
