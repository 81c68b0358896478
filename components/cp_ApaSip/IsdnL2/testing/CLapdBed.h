/*
 * Runs the LAPD layer on a single device and turns all that it emits into text that a test can
 * compare. The bed is itself the receiver of the layer's three outputs: frames and upward
 * primitives go to the log, while management requests other than errors are queued. Each stimulus
 * ends in Settle, which feeds that queue back and returns the log.
 */
#pragma once

#include "IsdnBase/testing/CIsdnBench.h"
#include "IsdnL2/CLapdState.h"

namespace JxTech
{

// LAPD on one line. Its log has the frames that it sends, the primitives that go up, and the letters of its errors.
class CLapdBed final : public CIsdnBench, ILapdDlMessage, ILapdMDlMessage, IIsdnPhMessage
{
public:
    explicit CLapdBed(const CIsdnInterfaceInfo& rInfo) : m_device(-1, rInfo, nullptr)
    {
        m_layer.RegisterInterface(m_device);
        // A terminal on a bus has to ask for its TEI, but other lines get their link assigned
        // here. What construction logs stays there until the test takes it.
        if (!m_device.m_info.IsTerminalOfBus())
        {
            m_layer.DispatchMDlMsg({&m_device.GetFirstLink(), eMDL_ASSIGN_REQUEST});
        }
    }

    std::string Receive(std::string_view hex) { return Receive(CLapdDlc(FromHex(hex))); }
    std::string Receive(CLapdDlc dlc)
    {
        m_layer.DispatchPhMsg({&m_device, ePH_DATA_INDICATION, std::move(dlc)});
        return Settle();
    }
    std::string Line(EIsdnPhPrimitive ePrimitive)
    {
        m_layer.DispatchPhMsg({&m_device, ePrimitive});
        return Settle();
    }
    std::string Request(ELapdDlPrimitive ePrimitive, int nTei = 0, CLapdDlc dlc = {})
    {
        m_layer.DispatchDlMsg({0, ePrimitive, nTei, std::move(dlc)});
        return Settle();
    }
    // The four zeros are room for two address and two control octets, as in 02 81 00 00 a1.
    std::string Send(uint8_t uMessage, int nTei = 0) { return Request(eDL_DATA_REQUEST, nTei, {0, 0, 0, 0, uMessage}); }

    // Hands LAPD what TEI management has sent it.
    std::string Settle()
    {
        // The queue is emptied before the loop, because dispatching may push new requests, which
        // would invalidate the iteration. Those wait for the next Settle.
        for (const CLapdMDlMessage& rMessage : std::exchange(m_vecRequests, {}))
        {
            m_layer.DispatchMDlMsg(rMessage);
        }
        return TakeLog();
    }

    CIsdnDevice m_device;
    CLapdState m_layer{*this, *this, *this, m_mux};

private:
    void SendPhMessage(CIsdnPhMessage message) override { Log(ToHex(message.m_dlc.GetOctets())); }
    void SendDlMessage(CLapdDlMessage message) override
    {
        const std::span<const uint8_t> information = message.m_dlc.GetInformation();
        // Skips the first three characters of the primitive's name, so the log reads "Establish
        // Confirm".
        Log(information.empty() ? CLapdDlMessage::ConvertPrimitiveToText(message.m_ePrimitive) + 3
                                : "got " + ToHex(information));
    }
    void SendMDlMessage(CLapdMDlMessage message) override
    {
        if (message.m_ePrimitive != eMDL_ERROR_INDICATION)
        {
            return m_vecRequests.push_back(message);
        }
        std::string strCodes = "error ";
        for (char cCode = 'A'; cCode <= 'O'; ++cCode)
        {
            // The comparison serves as the count, so a letter is appended once if its bit is set
            // and otherwise not at all.
            strCodes.append((message.m_nValue & MdlError(cCode)) != 0, cCode);
        }
        Log(strCodes);
    }

    std::vector<CLapdMDlMessage> m_vecRequests;
};

} // namespace JxTech
