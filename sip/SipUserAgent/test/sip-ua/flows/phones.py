#!/usr/bin/env python3
"""Transfers and subscriptions between sip-ua, baresip and sipp: phones.py SIP-UA [FLOW...]"""
import json
import re
import socket
import subprocess
import sys
import tempfile
import wave

import flows
from flows import OPEN, SDP_BODY, check, flow, sipp, ua
from peers import Program, answer, get, request, send

flows.FLOWS.clear()
PHONE_ADDRESS = "10.0.0.1"  # It does not listen on a loopback address.


class Baresip(Program):
    """A phone without a sound card, that answers every call and plays a tune to it unless it is silent."""

    def __init__(self, port, silent=False):
        self.port = port
        self.folder = tempfile.TemporaryDirectory(prefix="baresip-")
        path = self.folder.name
        subprocess.run(["ip", "address", "replace", PHONE_ADDRESS, "dev", "lo"], check=True)
        with wave.open(path + "/tune.wav", "wb") as tune:
            tune.setparams((1, 2, 8000, 0, "NONE", ""))
            tune.writeframes(bytes(16000 * 60))
        sound = [] if silent else ["module aufile.so", f"audio_source aufile,{path}/tune.wav"]
        modules = [f"module {name}.so" for name in ("g711", "presence")]
        modules += [f"module_app {name}.so" for name in ("account", "menu", "ctrl_tcp")]
        self.write("config", f"sip_listen {PHONE_ADDRESS}:{port}", "module_path /usr/lib/baresip/modules", *modules,
                   *sound, "call_max_calls 100", f"ctrl_tcp_listen 127.0.0.1:{port + 1}")
        self.write("accounts", f"<{self.uri()}>;regint=0;answermode=auto")
        self.write("contacts")
        super().__init__(f"baresip:{port}", ["baresip", "-f", path])
        self.expect("baresip is ready")
        self.control = socket.create_connection(("127.0.0.1", port + 1))

    def write(self, name, *lines):
        with open(f"{self.folder.name}/{name}", "w", encoding="ascii") as file:
            file.write("\n".join(lines) + "\n")

    def uri(self):
        return f"sip:phone@{PHONE_ADDRESS}:{self.port}"

    def do(self, command):
        name, _, parameters = command.partition(" ")
        text = json.dumps({"command": name, "params": parameters})
        self.control.sendall(f"{len(text)}:{text},".encode())

    def stop(self):
        self.control.close()
        super().stop()
        self.folder.cleanup()


def baresip(port):
    OPEN.append(Baresip(port))
    return OPEN[-1]


@flow
def calls_with_a_phone():
    phone = baresip(5080)
    for transport in ("udp", "tcp"):
        a, way = ua(5070, "--transport", transport), ";transport=" + transport
        for number, ends in ((1, a), (2, phone)):
            if number == 1:
                a.do("call " + phone.uri() + way)
            else:
                phone.do("dial " + a.uri() + way)
                a.expect("call 2 incoming")
                a.do("ring")
                a.do("answer")
            a.expect(f"call {number} connected 200")
            a.do("hold")
            a.expect(f"call {number} held")
            a.do("resume")
            a.expect(f"call {number} resumed")
            phone.do("hold")
            a.expect(f"call {number} peer sendonly")
            phone.do("resume")
            a.expect(f"call {number} peer sendrecv")
            ends.do("bye" if ends is a else "hangup")
            a.expect(f"call {number} ended BYE")
        a.quit()


@flow
def presence_of_a_phone():
    a, phone = ua(5070), baresip(5080)
    a.do("subscribe presence " + phone.uri())
    a.expect("subscribed presence", "notified presence active")
    a.quit()


@flow
def transfer_of_a_phone():
    a, c, phone = ua(5070), ua(5074), baresip(5080)
    a.do("call " + phone.uri())
    a.expect("call 1 connected 200")
    a.do("refer " + c.uri())
    a.expect("call 1 transfer accepted 202", "call 1 transfer progress 100")
    c.expect("call 1 incoming")
    c.do("answer")
    a.expect("call 1 transferred 200", "call 1 ended BYE")
    c.expect("call 1 connected 200")
    c.do("bye")
    c.expect("call 1 ended BYE")

    # To somebody who does not want it.
    a.do("call " + phone.uri())
    a.expect("call 2 connected 200")
    a.do("refer " + c.uri())
    c.expect("call 2 incoming")
    c.do("refuse 486")
    a.expect("call 2 transferred 486")
    a.do("bye")
    a.expect("call 2 ended BYE")
    a.quit()
    c.quit()


@flow
def transfer_by_a_phone():
    a, c, phone = ua(5070), ua(5074), baresip(5080)
    phone.do("dial " + a.uri())
    a.expect("call 1 incoming")
    a.do("answer")
    a.expect("call 1 connected 200")
    phone.do("transfer " + c.uri())
    a.expect("call 1 transfer offered", "call 2 calling")
    c.expect("call 1 incoming")
    c.do("answer")
    a.expect("call 2 connected 200", "call 1 ended BYE")
    a.do("bye")
    c.expect("call 1 ended BYE")
    a.quit()
    c.quit()


@flow
def attended_transfer_by_a_peer():
    a, c = ua(5070), ua(5074)
    hang_up = [get("BYE"), answer(200, "OK", tag=None)]
    replaced = sipp(5090, [request("INVITE", 1, to_tag="", body=SDP_BODY), get("100", optional=True), get("200"), request("ACK", 1), *hang_up],
                    "-cid_str", "replaced", calls=c)
    c.expect("call 1 incoming")
    c.do("answer")
    c.expect("call 1 connected 200")
    tag = re.search(r"^To: .*tag=(\w+)", c.messages()[-1], re.M)[1]

    reported = [get("NOTIFY"), answer(200, "OK", tag=None)]
    transferor = sipp(5092, [
        request("INVITE", 1, to_tag="", body=SDP_BODY), get("100", optional=True), get("200"), request("ACK", 1),
        request("REFER", 2, f"Refer-To: <{c.uri()}?Replaces=replaced%3Bto-tag%3D{tag}%3Bfrom-tag%3Dp1>"), get("202"), *reported, *reported,
        request("BYE", 3), get("200")], calls=a)
    a.expect("call 1 incoming")
    a.do("answer")
    a.expect("call 1 transfer offered", "call 2 connected 200", "call 1 ended BYE")
    c.expect("call 2 replaces 1", "call 2 connected 200", "call 1 ended BYE")
    replaced.finish()
    transferor.finish()
    bodies = [message.split()[-2:] for message in a.messages() if message.startswith("NOTIFY")]
    check(bodies == [["100", "Trying"], ["200", "OK"]], bodies)
    a.quit()
    c.quit()


@flow
def notification_before_the_answer():
    dialog = "\nVia:[$1]\nFrom:[$2]\nTo:[$3];tag=s\n[last_Call-ID:]\nCSeq:[$4]\nContact: <sip:peer@127.0.0.1:[local_port]>\nExpires: 60"
    notify = """NOTIFY sip:x@127.0.0.1:5070 SIP/2.0
        Via: SIP/2.0/UDP [local_ip]:[local_port];branch=[branch]
        From:[$3];tag=s
        To:[$2]
        [last_Call-ID:]
        CSeq: 1 NOTIFY
        Contact: <sip:peer@127.0.0.1:[local_port]>
        Event: presence
        Subscription-State: active;expires=60"""
    notifier = sipp(5090, [get("SUBSCRIBE", headers=("Via", "From", "To", "CSeq")), send(notify), get("200"), send("SIP/2.0 200 OK" + dialog)])
    a = ua(5070)
    a.do("subscribe presence " + notifier.uri())
    a.expect("notified presence active", "subscribed presence 60")
    notifier.finish()
    a.quit()


if __name__ == "__main__":
    sys.exit(flows.main())
