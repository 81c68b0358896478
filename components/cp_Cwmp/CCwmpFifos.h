#pragma once

#include "Cap/CBlob.h"
#include "Cap/CString.h"

namespace JxTech
{

// The three FIFOs between the bridge and the daemon, as whole records. Nothing here waits: what finds no room is lost.
class CCwmpFifos
{
public:
    CCwmpFifos() = default;
    ~CCwmpFifos() { Close(); }
    CCwmpFifos(const CCwmpFifos&) = delete;
    CCwmpFifos& operator=(const CCwmpFifos&) = delete;

    bool Open(const CString& rstrFolder); // All or none; makes those that are missing.
    void Close();
    void Empty(); // Of what a former daemon has said, or not heard.

    int GetRequestDescriptor() const { return m_anFifos[eREQUESTS]; } // -1 while closed.
    void Receive();                                                   // One read.
    CBlob TakeRequest();                                              // Empty until a whole one has been received.

    // Nothing happens for an empty record.
    void SendResponse(const CBlob& rblobRecord) const { Send(eRESPONSES, rblobRecord); }
    void SendControl(const CBlob& rblobRecord) const { Send(eCONTROL, rblobRecord); }

private:
    enum EFifo
    {
        eREQUESTS,
        eRESPONSES,
        eCONTROL,
        eCOUNT
    };

    void Send(EFifo eFifo, const CBlob& rblobRecord) const;
    void Empty(EFifo eFifo) const;

    int m_anFifos[eCOUNT] = {-1, -1, -1};
    CBlob m_blobReceived;
};

} // namespace JxTech
