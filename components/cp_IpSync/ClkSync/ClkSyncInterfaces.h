#pragma once

#include "ClkSync/CClkSyncPacket.h"
#include "Network/CMac.h"
#include "NlmCore/VornDiagnosticTrace.h"

#include <utility>

#define ClkSyncTrace(level, ...) VornDiagnosticTrace(ePACKAGE_IP_SYNC, (level), __VA_ARGS__)

// How the parts of clock synchronisation call each other, all on the engine's thread.
namespace JxTech
{

// What the operator should hear of.
class IClkSyncMgr
{
public:
    virtual void OnMasterStarted() = 0;
    virtual void OnSlaveRegistered(const CSocketAddr& rSlave, const CMac& rMac) = 0;
    virtual void OnSlaveUnregistered(const CSocketAddr& rSlave, const CMac& rMac) = 0;
    virtual void OnMaxSlavesReached(const CSocketAddr& rSlave, const CMac& rMac, uint32_t uMaxSlaves) = 0;

    virtual void OnSlaveRegistering() = 0;
    virtual void OnSlaveStarted() = 0;
    virtual void OnMasterUnreachable(const CString& rstrHost) = 0;   // No answer to a registration.
    virtual void OnMasterNotResponding(const CString& rstrHost) = 0; // No answer to its refresh.
    virtual void OnRedundantMasterUsed(bool bRedundant) = 0;
    virtual void OnClockDriftDetected(int32_t nAdjustmentPs) = 0;

protected:
    ~IClkSyncMgr() = default;
};

class IClkSyncTimerListener
{
public:
    virtual void OnTimer(uint32_t uId) = 0;

protected:
    ~IClkSyncTimerListener() = default;
};

// An event that has been told is off until it is enabled again.
class IClkSyncSocketListener
{
public:
    virtual void OnSocketReadable(int nHandle) = 0;
    virtual void OnSocketWritable(int nHandle) = 0;
    virtual void OnSocketError(int nHandle) = 0;

protected:
    ~IClkSyncSocketListener() = default;
};

class IClkSyncPacketListener
{
public:
    virtual void OnPacket(const CClkSyncPacket& rPacket) = 0;

protected:
    ~IClkSyncPacketListener() = default;
};

// The timers and the poll set of the engine's thread.
class IClkSyncEngine
{
public:
    virtual uint32_t ReserveTimerIds(uint16_t uCount) = 0; // Answers the first.
    virtual void StartTimer(uint32_t uId, uint64_t uTimeoutMs, IClkSyncTimerListener& rListener) = 0;
    virtual void StopTimer(uint32_t uId) = 0;

    virtual JxResult RegisterSocket(int nHandle, IClkSyncSocketListener& rListener) = 0;
    virtual void EnableSocketEvents(int nHandle, unsigned uEvents) = 0; // Of ESocketEvent.
    virtual void UnregisterSocket(int nHandle) = 0;                     // Its events end with it.

    virtual void OnStateMachineStopped() = 0; // The machine is deleted later, never in this call.

protected:
    ~IClkSyncEngine() = default;
};

// The device and the other units. What fails is traced; the caller is not told.
class IClkSyncIOCtrl
{
public:
    virtual void MasterEnable() = 0;
    virtual void SlaveEnable(const CSocketAddr& rMaster) = 0;
    virtual void Disable() = 0;
    virtual void AddClient(const CSocketAddr& rSlave) = 0;
    virtual void RemoveClient(const CSocketAddr& rSlave) = 0;
    virtual void AdjustClock(int32_t nTotalPs) = 0;
    virtual void SendPacket(const CClkSyncPacket& rPacket) = 0;

protected:
    ~IClkSyncIOCtrl() = default;
};

} // namespace JxTech
