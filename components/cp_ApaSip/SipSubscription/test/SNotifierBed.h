/*
 * Common ground of the subscription tests: writes the answers and NOTIFY requests of the far side
 * as text and takes the place of the lamp control. What happens goes to the log that Take() reads.
 * A NOTIFY in a dialog copies headers of the last SUBSCRIBE, so it can be built only after one was
 * sent.
 */
#pragma once

#include "Interfaces/IMwiCtrl.h"
#include "SipLease/testing/SLeaseBed.h"

namespace JxTech
{

// Plays the notifier, and a lamp for the user 100. Take() tells what was sent, and with a "<" before it what the
// gateway's collaborators have heard.
struct SNotifierBed : SLeaseBed, IMwiCtrl
{
    void Grant(unsigned uSeconds = 3600)
    {
        Respond(200, "Contact: <sip:10.0.0.2>\r\nExpires: " + std::to_string(uSeconds) + "\r\n");
    }

    // The rising number makes each NOTIFY a new transaction with its own branch and a higher CSeq.
    // The headers are followed directly by Content-Length, so they must end with a line end.
    CNewSipPacketPtr MakeNotify(const std::string& user, const std::string& headers, const std::string& body)
    {
        const std::string number = std::to_string(++uPeerCSeq);
        return Parse("NOTIFY sip:" + user + "@10.0.0.1 SIP/2.0\r\nVia: SIP/2.0/UDP 10.0.0.2;branch=z9hG4bK" + number +
                     "\r\nCSeq: " + number + " NOTIFY\r\nContact: <sip:10.0.0.2>\r\n" + headers +
                     "Content-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body);
    }
    // In the dialog of the last SUBSCRIBE.
    CNewSipPacketPtr MakeNotifyInDialog(const std::string& state, const std::string& headers, const std::string& body)
    {
        // Seen from the notifier the roles are swapped: the From of the SUBSCRIBE, with its tag,
        // becomes the To here.
        return MakeNotify("anybody",
                          "From: <sip:10.0.0.2>;tag=peer\r\nTo: " + Sent(eHDR_FROM) +
                              "\r\nCall-ID: " + Sent(eHDR_CALL_ID) + "\r\nEvent: " + Sent(eHDR_EVENT) +
                              "\r\nSubscription-State: " + state + "\r\n" + headers,
                          body);
    }

    bool UpdateMwiState(const CString& rstrUser, EState eState) override
    {
        log << (rstrUser != "100" ? "" : eState == eMESSAGES_WAITING ? "<lamp " : "<dark ");
        // False for any other user, which the code under test takes as "no such user".
        return rstrUser == "100";
    }
    void SetMwiUser(const CString&, const CString&, bool) override {}
    void SetMwiObserver(const CString&, EActivation, IMwiObserver*, bool) override {}
    JxResult QueryIf(const SEComGuid&, void**) override { return resFE_FAIL; }
    // Fixed counts: the bed belongs to the test, and no release may delete it.
    unsigned AddIfRef() override { return 1; }
    unsigned ReleaseIfRef() override { return 1; }

    static inline const std::string ms_summaryType = "Content-Type: application/simple-message-summary\r\n";
    static inline const std::string ms_waiting = "Messages-Waiting: yes\r\n";
};

} // namespace JxTech
