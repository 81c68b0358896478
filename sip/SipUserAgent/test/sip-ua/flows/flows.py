#!/usr/bin/env python3
"""Calls, registrations and transfers of sip-ua with itself and with sipp: flows.py SIP-UA [FLOW...]

Each flow says what must be seen to work. They run in a network of their own, where all ports are free.
"""
import os
import re
import subprocess
import sys
import traceback

from peers import SDP, Failure, Sipp, UserAgent, answer, get, pause, request, send

FLOWS = {}
PROGRAM = ""
OPEN = []


def flow(function):
    FLOWS[function.__name__] = function
    return function


def ua(port, *options):
    OPEN.append(UserAgent(PROGRAM, port, *options))
    return OPEN[-1]


def sipp(port, steps, *options, calls=None):
    OPEN.append(Sipp(port, steps, *options, calls=calls))
    return OPEN[-1]


def check(condition, text):
    if not condition:
        raise Failure(text)


SDP_BODY = ("application/sdp", SDP)


@flow
def call_in_both_roles():
    for transport in ("udp", "tcp", "tls"):
        a, b = ua(5070, "--transport", transport), ua(5072, "--transport", transport)
        a.do("call " + b.uri())
        b.expect("call 1 incoming")
        b.do("ring")
        a.expect("call 1 ringing 180")
        b.do("answer")
        a.expect("call 1 connected 200")
        b.expect("call 1 connected 200")
        for one, other in ((a, b), (b, a)):
            one.do("hold")
            one.expect("call 1 held")
            other.expect("call 1 peer sendonly")
            one.do("resume")
            one.expect("call 1 resumed")
            other.expect("call 1 peer sendrecv")
        a.do("update")
        a.expect("call 1 update 200")
        b.do("bye")
        a.expect("call 1 ended BYE")
        b.expect("call 1 ended BYE")

        a.do("call " + b.uri())
        b.expect("call 2 incoming")
        for command in ("ring", "progress", "answer"):  # One after the other, however quickly they are given.
            b.do(command)
        a.expect("call 2 ringing 180", "call 2 progress 183", "call 2 connected 200")
        a.do("bye")
        b.expect("call 2 ended BYE")
        a.expect("call 2 ended BYE")

        a.do("call " + b.uri())
        b.expect("call 3 incoming")
        b.do("refuse 486")
        a.expect("call 3 ended 486")
        a.do("call " + b.uri())
        b.expect("call 4 incoming")
        b.do("ring")
        a.expect("call 4 ringing")
        a.do("bye")
        b.expect("call 4 ended CANCEL")
        a.expect("call 4 ended 487")
        a.do("options " + b.uri())
        a.expect("options 200")
        a.quit()
        b.quit()


@flow
def register_with_digest():
    challenge = 'WWW-Authenticate: Digest realm="test.example", nonce="{}", qop="auth", algorithm=MD5'
    verified = '<verifyauth assign_to="9" username="joe" password="secret"/>'

    def granted():
        ok = answer(200, "OK", "Contact: <sip:joe@127.0.0.1:5070>;expires=3")
        return [ok.replace("<send", '<send condexec="9"', 1), answer(403, "Forbidden").replace("<send", '<send condexec="9" condexec_inverse="true"', 1)]

    for transport in ("udp", "tcp"):
        registrar = sipp(5090, [get("REGISTER"), answer(401, "Unauthorized", challenge.format("one")), get("REGISTER", check=verified), *granted(),
                                get("REGISTER", check=verified), *granted(), get("REGISTER"), answer(401, "Unauthorized", challenge.format("two"))],
                         "-t", transport[0] + "1")
        a = ua(5070, "--transport", transport, "--user", "joe", "--password", "secret")
        a.do("register sip:joe@127.0.0.1:5090 3")
        for _ in range(2):
            check(a.expect("registered") == "registered 3", a.lines)
        registers = a.messages()
        check("nc=00000001" in registers[1] and "nc=00000002" in registers[2], registers[2])
        a.quit()
        registrar.stop()

    sipp(5090, [get("REGISTER"), answer(401, "Unauthorized", challenge.format("one")), get("REGISTER"), answer(401, "Unauthorized", challenge.format("two"))])
    a = ua(5070, "--user", "joe", "--password", "wrong")
    a.do("register sip:joe@127.0.0.1:5090")
    a.expect("credentials refused test.example", "registration refused 401")
    a.quit()


@flow
def calls_by_way_of_a_proxy():
    callee = sipp(5090, [
        get("INVITE", check='<ereg regexp="127.0.0.1:5090;lr" search_in="hdr" header="Route:" check_it="true" assign_to="8"/>'),
        answer(200, "OK", "Record-Route: <sip:127.0.0.1:5090;lr;hop=1>", body=SDP_BODY, retransmit=True),
        get("ACK", check='<ereg regexp="hop=1" search_in="hdr" header="Route:" check_it="true" assign_to="8"/>'),
        get("BYE", check='<ereg regexp="hop=1" search_in="hdr" header="Route:" check_it="true" assign_to="8"/>'), answer(200, "OK", tag=None)])
    a = ua(5070, "--proxy", "127.0.0.1:5090")
    a.do("call sip:x@192.0.2.1")
    a.expect("call 1 connected 200")
    a.do("bye")
    a.expect("call 1 ended BYE")
    callee.finish()
    a.quit()


@flow
def early_media_after_a_challenge():
    callee = sipp(5090, [
        get("INVITE"), answer(407, "Proxy Authentication Required", 'Proxy-Authenticate: Digest realm="p", nonce="one", qop="auth"'), get("ACK"),
        get("INVITE"), answer(183, "Session Progress", body=SDP_BODY), pause(200),
        answer(200, "OK", body=SDP_BODY, retransmit=True), get("ACK"), get("BYE"), answer(200, "OK", tag=None)])
    a = ua(5070, "--user", "joe", "--password", "secret")
    a.do("call " + callee.uri())
    a.expect("call 1 progress 183", "call 1 connected 200")
    a.do("bye")
    a.expect("call 1 ended BYE")
    callee.finish()
    # By method, not by place: a slow peer gets retransmissions.
    invites, acks = ([re.findall("^Proxy-Authorization.*", message, re.M) for message in a.messages() if message.startswith(method)]
                     for method in ("INVITE", "ACK"))
    check(invites[-1] and invites[-1] in acks, f"other credentials in the ACK: {invites}, {acks}")
    a.quit()


@flow
def reliable_progress_to_a_caller():
    a = ua(5070)
    caller = sipp(5090, [
        request("INVITE", 1, "Supported: 100rel", to_tag="", body=SDP_BODY), get("100", optional=True), get("183"), pause(1200),
        request("PRACK", 2, "RAck: 1 1 INVITE"), get("200"), get("200"), request("ACK", 1), request("BYE", 3), get("200")], calls=a)
    a.expect("call 1 incoming")
    a.do("progress")
    a.do("answer")
    a.expect("call 1 progress acknowledged", "call 1 connected 200", "call 1 ended BYE")
    caller.finish()
    sent = [int(message.split()[1]) for message in a.messages() if message.startswith("SIP/2.0") and "INVITE\n" in message]
    check(sent == [183, 183, 200], f"answers {sent}")  # Again after 500 ms; the 200 waits for the PRACK.
    a.quit()


@flow
def reliable_progress_from_a_callee():
    def last(start, *headers):
        return send("\n".join([start, "Via:[$1]", "From:[$2]", "To:[$3];tag=a", "[last_Call-ID:]", "CSeq:[$4]",
                               "Contact: <sip:peer@127.0.0.1:[local_port]>", *headers]), SDP_BODY)

    progress = last("SIP/2.0 183 Session Progress", "Require: 100rel", "RSeq: 77")
    callee = sipp(5090, [
        get("INVITE", headers=("Via", "From", "To", "CSeq")), progress,
        get("PRACK", check='<ereg regexp="77 .*INVITE" search_in="hdr" header="RAck:" check_it="true" assign_to="8"/>'),
        progress, progress, answer(200, "OK", tag=None), last("SIP/2.0 200 OK"), get("ACK"), get("BYE"), answer(200, "OK", tag=None)])
    a = ua(5070)
    a.do("call " + callee.uri())
    a.expect("call 1 progress 183", "call 1 connected 200")
    a.do("bye")
    a.expect("call 1 ended BYE")
    callee.finish()
    pracks = [message for message in a.messages() if message.startswith("PRACK")]
    check(len(pracks) == 1, f"{len(pracks)} PRACKs")
    check(not any(line.startswith("call 1 progress") for line in a.lines[a.lines.index("call 1 progress 183") + 1:]), a.lines)
    a.quit()


@flow
def updates_of_a_call_that_rings():
    def update(number):
        return send(f"""UPDATE sip:x@127.0.0.1:5070 SIP/2.0
            Via: SIP/2.0/UDP [local_ip]:[local_port];branch=[branch]
            From:[$3];tag=a
            To:[$2]
            [last_Call-ID:]
            CSeq: {number} UPDATE
            Contact: <sip:peer@127.0.0.1:[local_port]>""")

    own = "".join(f'<ereg regexp=".*" search_in="hdr" header="{name}:" assign_to="{i}"/>' for name, i in (("Via", 5), ("CSeq", 6)))
    answered = "\nVia:[$%d]\nFrom:[$2]\nTo:[$3];tag=a\n[last_Call-ID:]\nCSeq:[$%d]\nContact: <sip:peer@127.0.0.1:[local_port]>"
    callee = sipp(5090, [
        get("INVITE", headers=("Via", "From", "To", "CSeq")), answer(180, "Ringing"), update(1), get("200"),
        get("UPDATE", check=own), update(2), get("491"), send("SIP/2.0 491 Request Pending" + answered % (5, 6)),  # They cross.
        get("UPDATE"), answer(200, "OK", tag=None, body=SDP_BODY),
        send("SIP/2.0 200 OK" + answered % (1, 4), SDP_BODY), get("ACK"), get("BYE"), answer(200, "OK", tag=None)])
    a = ua(5070)
    a.do("call " + callee.uri())
    a.expect("call 1 ringing 180", "call 1 updated")
    a.do("update")
    a.expect("call 1 update 491")
    a.do("update")
    a.expect("call 1 update 200", "call 1 connected 200")
    a.do("bye")
    a.expect("call 1 ended BYE")
    callee.finish()
    a.quit()


@flow
def transfer_to_somebody_else():
    a, b, c = ua(5070), ua(5072), ua(5074)
    a.do("call " + b.uri())
    b.expect("call 1 incoming")
    b.do("answer")
    a.expect("call 1 connected")
    a.do("refer " + c.uri())
    a.expect("call 1 transfer accepted 202")
    b.expect("call 1 transfer offered", "call 2 calling")
    c.expect("call 1 incoming")
    c.do("ring")
    c.do("answer")
    a.expect("call 1 transferred 200", "call 1 ended BYE")
    b.expect("call 2 connected 200", "call 1 ended BYE")
    b.do("bye")
    c.expect("call 1 ended BYE")

    # To the other party of a second call, which the new call replaces.
    a.do("call " + b.uri())
    b.expect("call 3 incoming")
    b.do("answer")
    a.expect("call 2 connected")
    a.do("call " + c.uri())
    c.expect("call 2 incoming")
    c.do("answer")
    a.expect("call 3 connected")
    a.do("refer-replace 3")
    b.expect("call 3 transfer offered", "call 4 connected 200")
    c.expect("call 3 replaces 2", "call 3 connected 200", "call 2 ended BYE")
    a.expect("call 2 transferred 200", "call 2 ended BYE")
    b.do("bye")
    c.expect("call 3 ended BYE")
    for one in (a, b, c):
        one.quit()


@flow
def session_that_is_kept_alive():
    callee = sipp(5090, [
        get("INVITE"), answer(422, "Session Interval Too Small", "Min-SE: 4"), get("ACK"),
        get("INVITE", check='<ereg regexp="^ *4" search_in="hdr" header="Session-Expires:" check_it="true" assign_to="8"/>'),
        answer(200, "OK", "Session-Expires: 4;refresher=uac", "Require: timer", body=SDP_BODY), get("ACK"),
        get("INVITE"), answer(200, "OK", "Session-Expires: 4;refresher=uas", "Require: timer", tag=None, body=SDP_BODY), get("ACK"),
        get("BYE"), answer(200, "OK", tag=None)])  # It was to refresh, and has not.
    a = ua(5070, "--session-timer", "2")
    a.do("call " + callee.uri())
    a.expect("call 1 connected 200", "call 1 refreshing", "call 1 expiring", "call 1 ended BYE")
    callee.finish()
    a.quit()


@flow
def call_that_several_phones_answer():
    def last(tag):
        return f"\nVia:[$1]\nFrom:[$2]\nTo:[$3];tag={tag}\n[last_Call-ID:]\nCSeq:[$4]\nContact: <sip:{tag}@127.0.0.1:[local_port]>"

    def of(tag):
        return f'<ereg regexp="tag={tag}" search_in="hdr" header="To:" check_it="true" assign_to="8"/>'

    phones = sipp(5090, [
        get("INVITE", headers=("Via", "From", "To", "CSeq")), send("SIP/2.0 180 Ringing" + last("a")), send("SIP/2.0 180 Ringing" + last("b")),
        send("SIP/2.0 180 Ringing" + last("c")), pause(100), send("SIP/2.0 200 OK" + last("b"), SDP_BODY), get("ACK", check=of("b")),
        send("SIP/2.0 200 OK" + last("a"), SDP_BODY), get("ACK", check=of("a")), get("BYE", check=of("a")), answer(200, "OK", tag=None),
        get("BYE", check=of("b")), answer(200, "OK", tag=None)])
    a = ua(5070)
    a.do("call " + phones.uri())
    a.expect("call 1 ringing 180", "call 2 fork of 1", "call 3 fork of 1", "call 2 connected 200", "call 1 connected 200")
    a.expect("call 1 ended BYE")
    a.do("bye 2")
    a.expect("call 2 ended BYE")
    phones.finish()
    a.expect("call 3 ended 408", patience=40)
    a.quit()


@flow
def caller_that_leaves_with_bye_while_it_rings():
    a = ua(5070)
    caller = sipp(5090, [
        request("INVITE", 1, to_tag="", body=SDP_BODY, branch="z9hG4bKinvite"), get("100", optional=True), get("180"),
        request("BYE", 2), get("200"), get("487"), request("ACK", 1, branch="z9hG4bKinvite")], calls=a)
    a.expect("call 1 incoming")
    a.do("ring")
    a.expect("call 1 ended BYE")
    caller.finish()
    a.quit()


@flow
def answer_that_crosses_the_cancel():
    ok = send("SIP/2.0 200 OK\nVia:[$1]\nFrom:[$2]\nTo:[$3];tag=a\n[last_Call-ID:]\nCSeq:[$4]\nContact: <sip:peer@127.0.0.1:[local_port]>", SDP_BODY)
    callee = sipp(5090, [
        get("INVITE", headers=("Via", "From", "To", "CSeq")), answer(180, "Ringing"), get("CANCEL"), answer(200, "OK"), ok,
        get("ACK"), get("BYE"), answer(200, "OK", tag=None)])
    a = ua(5070)
    a.do("call " + callee.uri())
    a.expect("call 1 ringing 180")
    a.do("bye")
    a.expect("call 1 connected 200", "call 1 ended BYE")
    callee.finish()
    a.quit()


@flow
def subscription_to_a_peer():
    def notify(number, state):
        return send(f"""NOTIFY sip:x@127.0.0.1:5070 SIP/2.0
            Via: SIP/2.0/UDP [local_ip]:[local_port];branch=[branch]
            From:[$2];tag=s
            To:[$1]
            [last_Call-ID:]
            CSeq: {number} NOTIFY
            Contact: <sip:peer@127.0.0.1:[local_port]>
            Event: presence
            Subscription-State: {state}""")

    parties = ("From", "To")
    notifier = sipp(5090, [
        get("SUBSCRIBE"), answer(423, "Interval Too Brief", "Min-Expires: 7200"),
        get("SUBSCRIBE", headers=parties, check='<ereg regexp="7200" search_in="hdr" header="Expires:" check_it="true" assign_to="8"/>'),
        answer(200, "OK", "Expires: 4", tag="s"), notify(1, "active;expires=4"), get("200"),
        get("SUBSCRIBE"), answer(200, "OK", "Expires: 4", tag=None), pause(200), notify(2, "terminated;reason=noresource"), get("200")])
    a = ua(5070)
    a.do("subscribe presence " + notifier.uri())
    a.expect("subscribed presence 4", "notified presence active", "subscribed presence 4", "subscription presence ended")
    notifier.finish()
    a.quit()


@flow
def many_calls():
    calls = 500
    a = ua(5070)
    caller = sipp(5090, [
        request("INVITE", 1, to_tag="", body=SDP_BODY), get("100", optional=True), get("200"), request("ACK", 1), pause(100),
        request("BYE", 2), get("200")], "-m", str(calls), "-r", "250", calls=a)
    for number in range(1, calls + 1):
        a.expect(f"call {number} incoming")
        a.do(f"answer {number}")
    caller.finish()
    a.expect(f"call {calls} ended BYE")
    check(sum(line.endswith("ended BYE") for line in a.lines) == calls, a.lines[-10:])
    a.quit()


@flow
def many_calls_at_once():
    calls = 1200
    a, b = ua(5070), ua(5072)
    for _ in range(calls):
        a.do("call " + b.uri())
    b.expect_many(calls, "incoming")
    for number in range(1, calls + 1):
        b.do(f"answer {number}")
    for one in (a, b):
        one.expect_many(calls, "connected 200")
    for number in range(1, calls + 1):
        a.do(f"bye {number}")
    for one in (a, b):
        one.expect_many(calls, "ended BYE")
    a.quit()
    b.quit()


@flow
def peer_that_sends_nonsense():
    a = ua(5070)
    caller = sipp(5090, [
        request("INVITE", 1, to_tag="", body=SDP_BODY), get("100", optional=True), get("200"), request("ACK", 1),
        request("SUBSCRIBE", 2), get("489"), request("PRACK", 3), get("400"), request("NOTIFY", 4), get("489"),
        request("REFER", 5, "Refer-To: <tel:1>"), get("488"), request("REFER", 6), get("400"), request("UPDATE", 7), get("200"),
        request("PRACK", 8, "RAck: 0 0 INVITE"), get("481"), request("NOSUCH", 9), get("501"), request("BYE", 10), get("200")],
        calls=a)
    a.expect("call 1 incoming")
    a.do("answer")
    a.expect("call 1 connected 200", "call 1 ended BYE")
    caller.finish()

    sipp(5092, [request("INVITE", 1, "Require: 100rel, nosuch", to_tag="", body=SDP_BODY), get("100", optional=True), get("420"), request("ACK", 1)],
         calls=a).finish()

    # A redirection to somewhere else each time ends by itself.
    redirection = [get("INVITE"), answer(302, "Moved", "Contact: <sip:[call_number]%s@127.0.0.1:5091>").replace("Contact: <sip:peer@127.0.0.1:[local_port]>\n", ""), get("ACK")]
    steps = [step % i if "%s" in step else step for i in range(40) for step in redirection]
    sipp(5091, steps)
    a.do("call sip:0@127.0.0.1:5091")
    a.expect("call 3 ended 302")
    a.quit()


SKIPPED = 77  # For CTest.


def leave_the_machine():
    """Starts the script anew in a network of its own. False: there is none to be had."""
    if "SIP_FLOWS_INSIDE" in os.environ:
        return True
    os.environ["SIP_FLOWS_INSIDE"] = "1"
    inside = 'ip link set lo up && exec "$@"'
    for kind in ("-Urn", "-n"):  # Root may be refused the first, everybody else the second.
        if subprocess.run(["unshare", kind, "true"], stderr=subprocess.DEVNULL).returncode == 0:
            os.execvp("unshare", ["unshare", kind, "sh", "-c", inside, "sh", sys.executable, "-B", *sys.argv])
    return False


def main():
    global PROGRAM
    PROGRAM = os.path.abspath(sys.argv[1])
    if not leave_the_machine():
        print("skipped: this machine gives no network of its own")
        return SKIPPED
    failed = []
    for name in sys.argv[2:] or FLOWS:
        try:
            FLOWS[name]()
            print("passed", name, flush=True)
        except Exception as error:
            failed.append(name)
            print("FAILED", name, error if isinstance(error, Failure) else traceback.format_exc(), *(one.complaints() for one in OPEN), flush=True)
        while OPEN:
            OPEN.pop().stop()
    return 1 if failed else 0


if __name__ == "__main__":
    sys.exit(main())
