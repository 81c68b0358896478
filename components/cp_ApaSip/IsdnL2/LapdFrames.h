#pragma once

#include "IsdnL1/CIsdnDevice.h"
#include "NlmCore/VornDiagnosticTrace.h"

namespace JxTech
{

// The frames of Q.921: how their address and control fields are read, written and traced.

inline constexpr int nSAPI_CALL_CONTROL = 0;
inline constexpr int nSAPI_MANAGEMENT = 63;
inline constexpr int nLAPD_MODULUS = 128;

enum ELapdRole
{
    eLAPD_COMMAND,
    eLAPD_RESPONSE
};

// The SS bits.
enum ELapdSMsg : uint8_t
{
    eLAPD_RR,
    eLAPD_RNR,
    eLAPD_REJ
};

// The M bits, moved together.
enum ELapdUMsg : uint8_t
{
    eLAPD_UI = 0,
    eLAPD_DM = 3,
    eLAPD_DISC = 8,
    eLAPD_UA = 12,
    eLAPD_SABME = 15,
    eLAPD_FRMR = 17,
    eLAPD_XID = 23
};

// The control field of an I frame.
class CLapdIHdr
{
public:
    explicit CLapdIHdr(const CLapdDlc& rDlc) : m_nNs(rDlc[2] >> 1), m_nNr(rDlc[3] >> 1), m_bPoll(rDlc[3] & 1) {}

    // Into the room that layer 3 has left, with the link's V(R).
    static void Write(const CLapdInterface& rLink, int nNs, bool bPoll, CLapdDlc& rDlc);

    const int m_nNs;
    const int m_nNr;
    const bool m_bPoll;
};

// The control field of an S frame.
class CLapdSHdr
{
public:
    explicit CLapdSHdr(const CLapdDlc& rDlc)
        : m_eType(static_cast<ELapdSMsg>(rDlc[2] >> 2 & 0x03)), m_nNr(rDlc[3] >> 1), m_bPollFinal(rDlc[3] & 1)
    {
    }

    static CLapdDlc MakeFrame(const CLapdInterface& rLink, ELapdRole eRole, ELapdSMsg eType, bool bPollFinal);
    static const char* ConvertSFrameToText(ELapdSMsg eType);

    const ELapdSMsg m_eType;
    const int m_nNr;
    const bool m_bPollFinal;
};

// The control field of a U frame.
class CLapdUHdr
{
public:
    explicit CLapdUHdr(const CLapdDlc& rDlc)
        : m_eType(static_cast<ELapdUMsg>((rDlc[2] >> 3 & 0x1C) | (rDlc[2] >> 2 & 0x03))), m_bPollFinal(rDlc[2] & 0x10)
    {
    }

    // Information that does not fit is cut.
    static CLapdDlc MakeFrame(const CIsdnDevice& rDevice, int nSapi, int nTei, ELapdUMsg eType, bool bPollFinal,
                              std::span<const uint8_t> information = {});
    static const char* ConvertUFrameToText(ELapdUMsg eType);

    int GetM3() const { return m_eType >> 2; }
    int GetM2() const { return m_eType & 0x03; }

    const ELapdUMsg m_eType;
    const bool m_bPollFinal;
};

ELapdRole GetReceivedRole(const CIsdnDevice& rDevice, const CLapdDlc& rDlc);

// False, after a trace, for a frame that is too long for its type, or has none.
bool InspectFrame(int nIfNum, const CLapdDlc& rDlc);

void TraceSentFrame(int nIfNum, const CLapdDlc& rDlc);
void TraceReceivedOctets(int nIfNum, const CLapdDlc& rDlc);
void TraceFields(EJxPackageId ePackage, int nIfNum, bool bSent, const CLapdDlc& rDlc); // Address and control.

} // namespace JxTech
