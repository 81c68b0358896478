#pragma once

#include <cstdint>

// The drivers of the analog line chips on SPI: a SLIC with its codec for a phone, a DAA for a network line.
//
// Ports count from 0. Different ports may be initialised side by side; for the rest the callers take turns.
namespace JxTech
{

enum EHwSdkResult : int
{
    HWSDK_SUCCESS = 0,
    HWSDK_FAILURE = 1
};

inline constexpr unsigned uHWSDK_ALL_PORTS = 0xFFFF;

// The block of coefficients for a country's lines.
enum ESlicCountry : int
{
    eSLIC_COUNTRY_DEFAULT = 7,
    eSLIC_COUNTRY_COUNT = 24
};

enum ESlicMode : int
{
    eSLIC_MODE_POWER_DOWN = 0,
    eSLIC_MODE_ON_HOOK = 1,
    eSLIC_MODE_RINGING = 2,
    eSLIC_MODE_ON_HOOK_TRANSMISSION = 3,
    eSLIC_MODE_ACTIVE = 4, // Off hook, and on hook with reversed polarity.
    eSLIC_MODE_METERING = 5,
    eSLIC_MODE_LAMP = 6,
    eSLIC_MODE_OFF = 7
};

enum ESlicPolarity : int
{
    eSLIC_POLARITY_NORMAL = 0,
    eSLIC_POLARITY_REVERSED = 1
};

enum ESlicCompanding : int
{
    eSLIC_COMPANDING_ALAW = 0,
    eSLIC_COMPANDING_ULAW = 1
};

enum ESlicGainDirection : int
{
    eSLIC_GAIN_INPUT = 0,
    eSLIC_GAIN_OUTPUT = 1
};

enum ESlicRingAmplitude : int
{
    eSLIC_RING_AMPLITUDE_0 = 0,
    eSLIC_RING_AMPLITUDE_1 = 1
};

enum ETtxState : int
{
    eTTX_OFF = 0,
    eTTX_ON = 1
};

enum ETtxFreq : int
{
    eTTX_FREQ_0 = 0,
    eTTX_FREQ_1 = 1
};

enum ESlicVmwiNeonCmd : int
{
    eVMWI_NEON_DISABLE = 0,
    eVMWI_NEON_ENABLE = 1,
    eVMWI_NEON_ON = 2,
    eVMWI_NEON_OFF = 3
};

enum EHookState : int
{
    eHOOK_STATE_ON_HOOK = 0,
    eHOOK_STATE_OFF_HOOK = 1,
    eHOOK_STATE_UNKNOWN = 2
};

struct SFxxInfo
{
    const char* m_pszSpiDevice; // Ports with the same path share the device.
    int m_nChipChannel;
    const char* m_pszChipset;
    int m_nSlot;
    int m_nResetFd; // The line's device, which stays the caller's.
};

EHwSdkResult HWSDK_FXXsetup(unsigned uPortCount);
// Leaves a phone's line without power.
EHwSdkResult HWSDK_FXXinit(unsigned uPort, SFxxInfo stInfo);
EHwSdkResult HWSDK_FXXterminate();

// For a phone's port, or with uHWSDK_ALL_PORTS for each of them until one fails.
EHwSdkResult HWSDK_SlicSetCountry(ESlicCountry eCountry, unsigned uPort);
EHwSdkResult HWSDK_SlicSetGain(ESlicGainDirection eDirection, int nDb, unsigned uPort);
EHwSdkResult HWSDK_SlicSetCurrent(unsigned uMa, unsigned uPort);
// The offset is added to every current, with or without limits.
EHwSdkResult HWSDK_SlicSetCurrentLimits(bool bOn, int nOffsetMa, unsigned uMinMa, unsigned uMaxMa, unsigned uPort);
EHwSdkResult HWSDK_SlicSetRingAmplitude(ESlicRingAmplitude eAmplitude, unsigned uPort);
EHwSdkResult HWSDK_SlicTtxConfig(ETtxFreq eFrequency, unsigned uPort);
// In mA; not every chip has them.
EHwSdkResult HWSDK_SlicSetHookThresholdCurrents(int nPowerDown, int nActive, int nRing, int nAcRingTrip,
                                                int nMessageWaiting, unsigned uPort);

// For one port.
EHwSdkResult HWSDK_SlicSetMode(ESlicMode eMode, unsigned uPort);
EHwSdkResult HWSDK_SlicSetPolarity(ESlicPolarity ePolarity, unsigned uPort);
EHwSdkResult HWSDK_SlicSetCompanding(ESlicCompanding eCompanding, unsigned uPort);
EHwSdkResult HWSDK_SlicReadHookState(EHookState* peState, unsigned uPort);
EHwSdkResult HWSDK_SlicTtxEnable(ETtxState eState, unsigned uPort);
EHwSdkResult HWSDK_SlicSetVmwiNeon(ESlicVmwiNeonCmd eCommand, unsigned uPort);
// Null for what is not wanted.
EHwSdkResult HWSDK_SlicGetHookThresholdCurrentsLimits(int* pnPowerDownMin, int* pnPowerDownMax, int* pnActiveMin,
                                                      int* pnActiveMax, int* pnRingMin, int* pnRingMax,
                                                      int* pnAcRingTripMin, int* pnAcRingTripMax,
                                                      int* pnMessageWaitingMin, int* pnMessageWaitingMax,
                                                      unsigned uPort);

// The loop currents that an operator may choose from.
EHwSdkResult HWSDK_SlicSetGlobalCurrentLimits(bool bOn, unsigned uMinMa, unsigned uMaxMa);
EHwSdkResult HWSDK_SlicGetGlobalMinCurrent(int* pnMa);
EHwSdkResult HWSDK_SlicGetGlobalMaxCurrent(int* pnMa);

// For a network line's port, or with uHWSDK_ALL_PORTS for each of them, also after a failure.
EHwSdkResult HWSDK_DaaSetCompanding(ESlicCompanding eCompanding, unsigned uPort);
EHwSdkResult HWSDK_DaaSetGain(ESlicGainDirection eDirection, int nDb, unsigned uPort);
EHwSdkResult HWSDK_DaaSetCountry(ESlicCountry eCountry, unsigned uPort);

} // namespace JxTech
