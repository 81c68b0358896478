#pragma once

#include "Cap/CString.h"
#include "ServicingThread/IServicingThread.h"

#include <initializer_list>
#include <map>

namespace JxTech
{

// Most types mean one thing toward the line and another from it.
enum EFxxSignalingType : uint32_t
{
    eFXX_SIGNALING_ON_HOOK = 1,
    eFXX_SIGNALING_OFF_HOOK,
    eFXX_SIGNALING_FLASH_HOOK,
    eFXX_SIGNALING_START_RING,
    eFXX_SIGNALING_STOP_RING,
    eFXX_SIGNALING_SPLASH_RING,     // ms
    eFXX_SIGNALING_POWER_DENIAL,    // ms; uFXX_UNTIL_FURTHER_NOTICE; 0 ends it
    eFXX_SIGNALING_ONHOOK_TRANSMIT, // ms
    eFXX_SIGNALING_ONHOOK_TRANSMIT_START,
    eFXX_SIGNALING_ONHOOK_TRANSMIT_STOP,
    eFXX_SIGNALING_START_METERING, // pulses, ms on, ms off
    eFXX_SIGNALING_STOP_METERING,
    eFXX_SIGNALING_POWER_PROTECTION_START,
    eFXX_SIGNALING_POWER_PROTECTION_END,
    eFXX_SIGNALING_POWER_PROTECTION_LOWER_CURRENT,
    eFXX_SIGNALING_POLARITY_NORMAL,
    eFXX_SIGNALING_POLARITY_REVERSED
};

inline constexpr uint32_t uFXX_UNTIL_FURTHER_NOTICE = 0xFFFFFFFF;

// In the machine's byte order. It ends after the values that its type has.
struct SFxxSignalingMsg
{
    uint32_t m_uLineId = 0;
    EFxxSignalingType m_eType{};
    uint32_t m_auValues[3] = {};
};

class IFxxSignalingUser
{
public:
    virtual void ReceiveSignalingMsg(const SFxxSignalingMsg& rstMessage) = 0;

protected:
    ~IFxxSignalingUser() = default;
};

// The device of a driver that runs several analog lines, each known to it by an id.
//
// From Enable on, it is used on the socket service's thread only.
class CFxxSignaling final : private ISocketServiceMgr
{
public:
    explicit CFxxSignaling(const char* pszPath);
    ~CFxxSignaling();
    CFxxSignaling(const CFxxSignaling&) = delete;
    CFxxSignaling& operator=(const CFxxSignaling&) = delete;

    const CString& GetPath() const { return m_strPath; }

    // The endpoint must be there until Disable.
    void RegisterEndPoint(IFxxSignalingUser* pEndPoint, int nLineId);
    void Enable(ISocketService* pSocketService);
    void Disable();

    bool Send(int nLineId, EFxxSignalingType eType, std::initializer_list<uint32_t> values = {});

private:
    void EvSocketServiceMgrAwaken(int nSocket, unsigned uEvents, void* pOpaque) override;

    const CString m_strPath;
    const int m_nSigFd;
    ISocketService* m_pSocketService = nullptr;
    std::map<uint32_t, IFxxSignalingUser*> m_mapEndPoints;
};

} // namespace JxTech
