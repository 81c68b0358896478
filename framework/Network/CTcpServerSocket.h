#pragma once

#include "Network/CSocket.h"

#include <optional>

namespace JxTech
{

class CTcpSocket;

// A listening TCP socket. What is set on it through the operations of this class holds for the connections
// that it accepts later, too.
class CTcpServerSocket final : public CSocket, public IServerSocket
{
public:
    CTcpServerSocket();
    ~CTcpServerSocket() { Close(); }

    JxResult Close(unsigned uCloseMode = eGRACEFUL) override;
    void Release() override { delete this; }

    JxResult Listen(int nBacklog) override;
    JxResult Accept(IIoSocket** ppAccepted) override;
    JxResult Accept(CTcpSocket** ppAccepted);

    JxResult SetBlocking(bool bBlocking) override;
    JxResult SetTrafficClass(uint8_t uTrafficClass) override;
    JxResult Set8021QUserPriority(bool bEnable, uint8_t uPriority) override;
    JxResult SetTos(uint8_t uTos) override;

private:
    struct SUserPriority
    {
        bool m_bEnable;
        uint8_t m_uPriority;
    };

    struct SInherited
    {
        std::optional<bool> m_obBlocking;
        std::optional<SUserPriority> m_ostUserPriority;
        std::optional<uint8_t> m_ouTos;
        std::optional<uint8_t> m_ouTrafficClass;
    };
    // Keeps a value that the listening socket itself took.
    template <typename T>
    static JxResult Inherit(JxResult res, std::optional<T>& roInherited, const T& rValue)
    {
        if (JxSucceeded(res))
        {
            roInherited = rValue;
        }
        return res;
    }

    SInherited m_stInherited;
};

} // namespace JxTech
