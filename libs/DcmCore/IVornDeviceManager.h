#pragma once

namespace JxTech
{

class CDcmCore;

// Base of what drives one kind of device (buttons, LEDs ...) for all boards. It lives on the thread "DcmCore".
class IVornDeviceManager
{
public:
    // How a kind of manager is made and destroyed; the delete function also tells the kinds apart.
    struct SDesc
    {
        IVornDeviceManager* (*m_pfnCreate)(CDcmCore* pCore); // Null when it cannot be made.
        void (*m_pfnDelete)(IVornDeviceManager* pManager);
    };

protected:
    virtual ~IVornDeviceManager() = default;
};

} // namespace JxTech
