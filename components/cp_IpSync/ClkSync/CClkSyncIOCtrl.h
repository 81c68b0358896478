#pragma once

#include "ClkSync/ClkSyncInterfaces.h"
#include "Network/CUdpSocket.h"

#include <deque>
#include <memory>

namespace JxTech
{

// The socket on which slaves register with their master, and the device that exchanges the timestamps between them.
// The device takes commands as texts and reports each timestamp as an event.
class CClkSyncIOCtrl final : public IClkSyncIOCtrl, private IClkSyncSocketListener
{
public:
    struct SSettings
    {
        CString m_strDevice;
        uint16_t m_uPort = 0;
        uint8_t m_uTos = 0;
        uint32_t m_uVlanPriority = 0;
    };

    // uMaxSlaves is 0 for a slave.
    CClkSyncIOCtrl(IClkSyncEngine& rEngine, uint32_t uMaxSlaves, const SSettings& rstSettings);
    ~CClkSyncIOCtrl(); // Gives back what Initialize has got, also when that failed.

    // Loads the driver if it is missing.
    JxResult Initialize(IClkSyncPacketListener& rListener);

    void SetIpTos(uint8_t uTos);
    void SetVlanPriority(uint32_t uPriority);

    void MasterEnable() override;
    void SlaveEnable(const CSocketAddr& rMaster) override;
    void Disable() override;
    void AddClient(const CSocketAddr& rSlave) override;
    void RemoveClient(const CSocketAddr& rSlave) override;
    void AdjustClock(int32_t nTotalPs) override;
    void SendPacket(const CClkSyncPacket& rPacket) override;

private:
    void OnSocketReadable(int nHandle) override;
    void OnSocketWritable(int nHandle) override;
    void OnSocketError(int nHandle) override;

    JxResult OpenSocket();
    void CloseSocket();
    bool IsSocket(int nHandle) const { return m_pSocket != nullptr && nHandle == m_pSocket->GetHandle(); }
    void ReadDatagram();

    bool Command(const std::string& rstrCommand) const; // Whether the device has taken all of it.
    void Activate(const std::string& rstrCommand);
    void UnwatchDevice();
    void ReadEvent();
    const char* GetDeviceName() const { return m_stSettings.m_strDevice.CStr(); }

    IClkSyncEngine& m_rEngine;
    const uint32_t m_uMaxSlaves;
    SSettings m_stSettings;
    IClkSyncPacketListener* m_pListener = nullptr;

    std::unique_ptr<CUdpSocket> m_pSocket;
    std::deque<CClkSyncPacket> m_queueToSend;

    bool m_bModuleLoaded = false;
    int m_hDevice = -1;
    bool m_bDeviceWatched = false;
};

} // namespace JxTech
