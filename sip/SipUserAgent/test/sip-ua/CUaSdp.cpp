/*
 * Makes the SDP offers and answers of a call and reads the direction out of those of the peer. The
 * constructor binds a UDP socket, whose port goes into the descriptions for as long as the object
 * lives. MakeOffer and MakeAnswer both start from MakeSession, which raises the version, and add
 * media lines. MakeAnswer goes through the peer's text with TakeWord, first by lines, then by
 * words.
 */
#include "CUaSdp.h"

#include "CUaContext.h"

#include <unistd.h>

namespace JxTech
{

namespace
{

std::unique_ptr<CSipMessageBody> MakeBody(const std::string& text)
{
    auto pBody = std::make_unique<CSipMessageBody>();
    pBody->AddBody(CBlob(reinterpret_cast<const uint8_t*>(text.data()), static_cast<unsigned>(text.size())),
                   CSipMessageBody::MakeContentType(CSipMessageBody::ms_pszCONTENT_TYPE_APPLICATION_MEDIA_TYPE,
                                                    CSipMessageBody::ms_pszCONTENT_TYPE_SDP_MEDIA_SUBTYPE));
    return pBody;
}

// A view into the body, valid only while the packet lives. A body of another type, multipart
// included, counts as no description.
std::string_view GetText(const CSipPacket& rPacket)
{
    const CSipHeader* const pType = rPacket.GetHeaderList().Get(eHDR_CONTENT_TYPE);
    const bool bSdp =
        pType != nullptr && pType->GetSecondValue() == CSipMessageBody::ms_pszCONTENT_TYPE_SDP_MEDIA_SUBTYPE;
    return bSdp && rPacket.GetBody() != nullptr ? rPacket.GetBody()->View() : std::string_view();
}

} // namespace

CUaSdp::CUaSdp() : m_nSocket(socket(g_stUaSettings.m_listenAddr.GetSockAddr()->sa_family, SOCK_DGRAM | SOCK_CLOEXEC, 0))
{
    CSocketAddr address = g_stUaSettings.m_listenAddr;
    // Port 0 lets the system choose a free one, so that several calls can listen at once;
    // getsockname then writes the choice back into the address.
    address.SetPort(0);
    socklen_t uLength = CSocketAddr::uSOCK_ADDR_CAPACITY;
    const bool bBound = bind(m_nSocket, address.GetSockAddr(), address.GetSockAddrLength()) == 0 &&
                        getsockname(m_nSocket, address.GetSockAddr(), &uLength) == 0;
    // Without a socket of its own the stream still gets a port other than 0, since 0 would mean
    // that it is refused.
    m_uPort = bBound ? address.GetPort() : 9;
}

CUaSdp::~CUaSdp()
{
    close(m_nSocket);
}

std::string CUaSdp::MakeSession()
{
    const CSocketAddr& rAddress = g_stUaSettings.m_listenAddr;
    const std::string address =
        std::string(rAddress.GetAddressFamily() == CSocketAddr::eINET6 ? "IN IP6 " : "IN IP4 ") +
        rAddress.GetAddress(false).CStr();
    // The session id stays 1 while the version rises, 1 for the first description and 2 for the
    // next; by this the peer sees that something has changed.
    return "v=0\r\no=- 1 " + std::to_string(++m_uVersion) + " " + address + "\r\ns=-\r\nc=" + address + "\r\nt=0 0\r\n";
}

std::string CUaSdp::MakeAudio(const std::string& formats, const std::string& direction) const
{
    return "m=audio " + std::to_string(m_uPort) + " RTP/AVP " + formats + "\r\na=" + direction + "\r\n";
}

std::unique_ptr<CSipMessageBody> CUaSdp::MakeOffer(const std::string& direction)
{
    // The two G.711 formats, A-law (8) before mu-law (0). Their numbers are fixed in the RTP/AVP
    // profile, so no rtpmap lines are needed.
    return MakeBody(MakeSession() + MakeAudio("8 0", direction));
}

std::string CUaSdp::GetDirection(const CSipPacket& rPacket)
{
    const std::string_view text = GetText(rPacket);
    // The text is searched as a whole and in this order, so "a=sendonly" is found before
    // "a=inactive" wherever they stand.
    for (const std::string_view attribute : {"a=sendonly", "a=recvonly", "a=inactive"})
    {
        if (text.find(attribute) != text.npos)
        {
            return std::string(attribute.substr(2));
        }
    }
    // A description that names no direction means "sendrecv" by the standard.
    return text.empty() ? "" : "sendrecv";
}

std::unique_ptr<CSipMessageBody> CUaSdp::MakeAnswer(const CSipPacket& rPacket)
{
    const std::string offered = GetDirection(rPacket);
    if (offered.empty())
    {
        return MakeOffer("sendrecv");
    }
    // Seen from this side the direction is mirrored: "sendonly" is answered with "recvonly" and
    // the reverse. "sendrecv" and "inactive" are their own mirror.
    const std::string direction = offered == "sendonly" ? "recvonly" : offered == "recvonly" ? "sendonly" : offered;

    // One line for each of the offer. The first audio stream is taken, with G.711 where it is offered.
    std::string answer = MakeSession();
    bool bAudio = false;
    for (std::string_view lines = GetText(rPacket); !lines.empty();)
    {
        std::string_view words = TakeWord(lines, '\n');
        if (!words.starts_with("m="))
        {
            continue;
        }
        words = Trim(words.substr(2), " \r");
        const std::string media(TakeWord(words));
        const std::string port(TakeWord(words));
        const std::string profile(TakeWord(words));
        // Starts with the first format offered, and each G.711 format found later replaces it: "18
        // 0 8" ends with "8", "18 101" stays with "18".
        std::string chosen(TakeWord(words));
        while (!words.empty())
        {
            if (const std::string_view format = TakeWord(words); format == "0" || format == "8")
            {
                chosen = format;
            }
        }
        // The exchange stands last, so that only a stream that passes the other tests uses up the
        // one place; an audio line with port 0 leaves it free.
        if (media == "audio" && profile == "RTP/AVP" && port != "0" && !std::exchange(bAudio, true))
        {
            answer += MakeAudio(chosen, direction);
        }
        else
        {
            // Port 0 refuses the stream. Its line must still be there, because the peer matches
            // the answer to its offer by position.
            answer += "m=" + media + " 0 " + profile + " " + chosen + "\r\n";
        }
    }
    return MakeBody(answer);
}

} // namespace JxTech
