#pragma once

#include "CallManager/CCallInterfaceId.h"
#include "IsdnInterface/CIsdnInterfaceConfig.h"

namespace JxTech
{

struct SBearerChannelInfo
{
    enum EDirection
    {
        eOUTGOING,
        eINCOMING,
        eBOTH
    };

    unsigned m_uStackIfId = 0;
    unsigned m_uBChannel = 0;      // From 1.
    unsigned m_uStackBearerId = 0; // In a Channel Identification.
    unsigned m_uEndpoint = 0;      // Of the line engine.
    CString m_strName;             // "Bri1/2"
    EDirection m_eDirection = eBOTH;
};

// Hears every report of a link, also one that changes nothing. It is called under a mutex, and only posts.
class IIsdnStateChangeObserver
{
public:
    virtual void OnSignalingStateChanged(unsigned uLineId, bool bUp) = 0;
    virtual void OnPhysicalLinkStateChanged(unsigned uLineId, bool bUp) = 0;

protected:
    ~IIsdnStateChangeObserver() = default;
};

// The settings of the ISDN lines, and where their states are shown. Any thread may call it.
class IIsdnInterfaceProvision
{
public:
    enum EBChanState
    {
        eB_DISABLED,
        eB_IDLE,
        eB_SETTING_UP,
        eB_CONNECTED,
        eB_CLEARING,
        eB_MAINTENANCE,
        eB_ERROR
    };
    enum EAllocation
    {
        eASCENDING,
        eDESCENDING,
        eROUND_ROBIN_ASCENDING,
        eROUND_ROBIN_DESCENDING
    };

    virtual std::vector<CIsdnInterfaceConfig> GetInterfaceConfigs() = 0;
    virtual CCallInterfaceId GetCallInterfaceId(unsigned uLineId) = 0;
    virtual std::vector<SBearerChannelInfo> GetBearerChannelInfos(unsigned uLineId) = 0;
    virtual EAllocation GetChannelAllocationStrategy(unsigned uLineId) = 0;

    virtual void SetBChannelState(unsigned uLineId, unsigned uBChannel, EBChanState eState) {}
    virtual void SetSignalingState(unsigned uLineId, bool bUp) {}
    virtual void SetPhysicalLinkState(unsigned uLineId, bool bUp) {}
    virtual bool IsLineFramingUp(unsigned uLineId) = 0;
    virtual unsigned AddStateChangeObserver(IIsdnStateChangeObserver* pObserver) = 0;
    virtual void RemoveStateChangeObserver(unsigned uHandle) = 0;

    // The settings of the port: to its driver, and into the configuration.
    virtual bool ApplyDeviceConfig(const CIsdnInterfaceConfig& rConfig) = 0;
    virtual bool SaveDeviceConfig(const CIsdnInterfaceConfig& rConfig) = 0;

protected:
    ~IIsdnInterfaceProvision() = default;
};

} // namespace JxTech
