#pragma once

#include "IsdnBase/CLapdDlc.h"

namespace JxTech
{

// The layers of the stack never call each other: they send these messages, which the stack manager delivers one at a
// time, in the order of sending. The devices and links that they name live as long as the stack.

class CIsdnDevice;
class CLapdInterface;

// Between layer 1 and LAPD. The line device uses the same numbers.
enum EIsdnPhPrimitive : uint32_t
{
    ePH_DATA_INDICATION = 1,
    ePH_DATA_REQUEST = 2,
    ePH_ACTIVATE_INDICATION = 3,
    ePH_ACTIVATE_REQUEST = 4,
    ePH_DEACTIVATE_INDICATION = 5,
    ePH_FRAME_SLIP_INDICATION = 7,
    ePH_SENDING_YELLOW_ALARM_INDICATION = 8,
    ePH_RECEIVING_YELLOW_ALARM_INDICATION = 9
};

// Between layer 1 and management.
enum EIsdnMPhPrimitive
{
    eMPH_ACTIVATE_INDICATION = 1,
    eMPH_DEACTIVATE_INDICATION,
    eMPH_DEACTIVATE_REQUEST,
    eMPH_INFORMATION_INDICATION
};

// Between LAPD and layer 3.
enum ELapdDlPrimitive
{
    eDL_UNIT_DATA_INDICATION = 1,
    eDL_UNIT_DATA_REQUEST,
    eDL_DATA_INDICATION,
    eDL_DATA_REQUEST,
    eDL_RELEASE_INDICATION,
    eDL_RELEASE_REQUEST,
    eDL_RELEASE_CONFIRM,
    eDL_ESTABLISH_INDICATION,
    eDL_ESTABLISH_REQUEST,
    eDL_ESTABLISH_CONFIRM,
    eDL_PHYSICAL_LINK_UP,
    eDL_PHYSICAL_LINK_DOWN
};

// Between LAPD and management.
enum ELapdMDlPrimitive
{
    eMDL_UNIT_DATA_INDICATION = 1,
    eMDL_UNIT_DATA_REQUEST,
    eMDL_REMOVE_REQUEST,
    eMDL_ERROR_RESPONSE,
    eMDL_ERROR_INDICATION,
    eMDL_ASSIGN_INDICATION,
    eMDL_ASSIGN_REQUEST
};

// The bit of one of Q.921's error codes, 'A' to 'O', in an MDL Error Indication.
constexpr int MdlError(char cCode)
{
    return 1 << (cCode - 'A');
}

class CIsdnPhMessage
{
public:
    static const char* ConvertPrimitiveToText(EIsdnPhPrimitive ePrimitive);

    CIsdnDevice* m_pDevice;
    EIsdnPhPrimitive m_ePrimitive;
    CLapdDlc m_dlc{};
    bool m_bDelayed = false; // Of an Activate Request.
};

class CIsdnMPhMessage
{
public:
    static const char* ConvertPrimitiveToText(EIsdnMPhPrimitive ePrimitive);

    CIsdnDevice* m_pDevice;
    EIsdnMPhPrimitive m_ePrimitive;
};

// Layer 3 knows a link by the number of its line and its TEI.
class CLapdDlMessage
{
public:
    static const char* ConvertPrimitiveToText(ELapdDlPrimitive ePrimitive);

    // For management, which means the link whatever TEI it has by the time that the request arrives.
    static CLapdDlMessage ForLink(CLapdInterface& rLink, ELapdDlPrimitive ePrimitive);

    int m_nIfNum;
    ELapdDlPrimitive m_ePrimitive;
    int m_nTei = 0;
    CLapdDlc m_dlc{}; // Whole, with its header or with room for it.
    CLapdInterface* m_pLink = nullptr;
};

class CLapdMDlMessage
{
public:
    static const char* ConvertPrimitiveToText(ELapdMDlPrimitive ePrimitive);

    CLapdInterface* m_pLink;
    ELapdMDlPrimitive m_ePrimitive;
    int m_nValue = 0; // The TEI of an Assign Request, the codes of an Error Indication.
};

class IIsdnPhMessage
{
public:
    virtual void SendPhMessage(CIsdnPhMessage message) = 0;

protected:
    ~IIsdnPhMessage() = default;
};

class IIsdnMPhMessage
{
public:
    virtual void SendMPhMessage(CIsdnMPhMessage message) = 0;

protected:
    ~IIsdnMPhMessage() = default;
};

class ILapdDlMessage
{
public:
    virtual void SendDlMessage(CLapdDlMessage message) = 0;

protected:
    ~ILapdDlMessage() = default;
};

class ILapdMDlMessage
{
public:
    virtual void SendMDlMessage(CLapdMDlMessage message) = 0;

protected:
    ~ILapdMDlMessage() = default;
};

} // namespace JxTech
