"""Who stands at the far end of a unit's cable: a softphone, a registrar and proxy, and a SIP peer that a test scripts."""

import array
import cmath
import itertools
import json
import math
import re
import socket
import subprocess
import threading
import time
import wave

from unit import FAR_ADDRESS, PATIENCE, PEER, UNIT_ADDRESS, Lines, need, wait_until

RATE = 8000


def sine(hz, seconds):
    return array.array("h", (int(6000 * math.sin(2 * math.pi * hz * n / RATE)) for n in range(int(seconds * RATE))))


def share(samples, hz):
    """How much of the sound is that frequency, from 0 to 1."""
    energy = sum(sample * sample for sample in samples)
    part = sum(sample * cmath.exp(-2j * math.pi * hz * n / RATE) for n, sample in enumerate(samples))
    return 2 * abs(part) ** 2 / (energy * len(samples)) if energy > 1000 * len(samples) else 0


class Softphone:
    """baresip, which speaks a sine. account: more parameters of its account, "mediaenc=srtp-mand".

    twins: more users of the same program, each with the frequency of his voice.
    """

    def __init__(self, unit, user="far", port=5060, hz=600, domain=None, transport="udp", account="", config=(),
                 listens=True, twins=()):
        need("baresip")
        self.folder = unit.folder / f"baresip-{user}"
        self.folder.mkdir()
        control = 14000 + port
        self._write("config", f"sip_listen {FAR_ADDRESS}:{port}", "net_interface sw1", "module_path /usr/lib/baresip/modules",
                    f"audio_source {self._write_voice(hz)}", "audio_player aubridge,nobody",
                    f"ctrl_tcp_listen 127.0.0.1:{control}", f"snd_path {self.folder}", "call_max_calls 16", *config,
                    *(f"module {name}.so" for name in ("g711", "aufile", "aubridge", "srtp", *["sndfile"] * listens)),
                    *(f"module_app {name}.so" for name in ("account", "menu", "ctrl_tcp")))
        registered = "regint=600;auth_pass=secret" if domain else "regint=0"
        users = {user: "", **{name: f"audio_source={self._write_voice(voice)};" for name, voice in dict(twins).items()}}
        self._write("accounts", *(f"<sip:{name}@{domain or FAR_ADDRESS};transport={transport}>;{registered};{source}{account}"
                                  for name, source in users.items()))
        self.program = unit.run("baresip", "-f", self.folder)
        self.control = wait_until(lambda: self._connect(control), lambda: self.program.output.all)
        self.events = Lines(self._read())
        unit.closers.append(self.control.close)
        for _ in users if domain else ():
            self.program.output.take(r"200 OK.*binding")

    def _write_voice(self, hz):
        file = self.folder / f"{hz}.wav"
        with wave.open(str(file), "wb") as voice:
            voice.setparams((1, 2, RATE, 0, "NONE", ""))
            voice.writeframes(sine(hz, 1).tobytes() * 300)
        return f"aufile,{file}"

    def _write(self, name, *lines):
        (self.folder / name).write_text("\n".join(lines) + "\n")

    @staticmethod
    def _connect(port):
        try:
            return socket.create_connection(("127.0.0.1", port))
        except ConnectionRefusedError:
            return None

    def _read(self):
        with self.control.makefile("rb") as stream:
            while size := b"".join(iter(lambda: stream.read(1) or b":", b":")):
                message = json.loads(stream.read(int(size) + 1)[:-1])
                yield f"{message.get('type', 'REPLY')} {message.get('param', '')} {message.get('peeruri', '')}".encode()

    def do(self, line, *events):
        """One of its commands, "dial sip:1001@192.168.0.10", and the events that must follow, "CALL_ESTABLISHED"."""
        self.events.forget()
        command, _, parameters = line.partition(" ")
        message = json.dumps({"command": command, "params": parameters}).encode()
        self.control.sendall(b"%d:%s," % (len(message), message))
        self.wait("REPLY", *events)

    def wait(self, *events):
        for event in events:
            self.events.take("^" + event)

    def hears(self, hz):
        """Waits until what it receives from now on is that tone. It records nothing after its own hold, but plays on."""
        def size(file):
            return file.stat().st_size

        before = {file: size(file) for file in self.folder.glob("*-dec.wav")}

        def heard():
            fresh = [file for file in self.folder.glob("*-dec.wav") if size(file) >= before.get(file, 44) + 1600]
            return any(share(array.array("h", file.read_bytes()[size(file) // 2 * 2 - 1600:][:800]), hz) > 0.3 for file in fresh)

        wait_until(heard, lambda: f"{hz} Hz at the softphone\n" + "\n".join(self.program.output.all[-30:]))


class Proxy:
    """kamailio at the far end's port 5060 (TLS: 5061): a registrar and proxy whose users all have the password "secret"."""

    CONFIG = """#!KAMAILIO
log_stderror=yes
children=1
tcp_children=1
auto_aliases=no
mpath="{modules}"
listen=udp:{address}:5060
listen=tcp:{address}:5060
{tls}
{loaded}
modparam("usrloc", "db_mode", 0)
modparam("registrar", "min_expires", 1)
request_route {{
    if (is_method("CANCEL")) {{ if (t_check_trans()) t_relay(); exit; }}
    if (has_totag()) {{ if (loose_route() || t_check_trans()) t_relay(); exit; }}
    if (!pv_auth_check("$fd", "secret", "0", "0")) {{ auth_challenge("$fd", "1"); exit; }}
    consume_credentials();
    if (is_method("REGISTER")) {{ save("location"); xlog("L_ERR", "registered $fU over $proto for $hdr(Expires) $ct\\n"); exit; }}
    remove_hf("Route");
    if (uri == myself && !lookup("location")) {{ sl_send_reply("404", "Not Found"); exit; }}
    record_route();
    t_relay();
}}
"""

    def __init__(self, unit, certificate=None, key=None):
        need("kamailio")
        peers = subprocess.check_output([PEER, "--folder"], text=True).strip()
        modules = subprocess.check_output(f"echo {peers}/usr/lib/*/kamailio/modules", shell=True, text=True).strip()
        tls = "" if not certificate else (
            f'listen=tls:{FAR_ADDRESS}:5061\nenable_tls=yes\nloadmodule "tls.so"\nmodparam("tls", "certificate", "{certificate}")\n'
            f'modparam("tls", "private_key", "{key}")\nmodparam("tls", "tls_method", "TLSv1.2+")')
        names = "kex tm tmx sl rr pv usrloc registrar textops siputils xlog auth".split()
        (unit.folder / "kamailio.cfg").write_text(self.CONFIG.format(
            modules=modules, address=FAR_ADDRESS, tls=tls, loaded="\n".join(f'loadmodule "{name}.so"' for name in names)))
        self.output = unit.run(PEER, "kamailio", "-DD", "-E", "-f", "kamailio.cfg", "-w", unit.folder, "-Y", unit.folder).output
        wait_until(lambda: ":5060" in subprocess.check_output(["ss", "-ltn"], text=True), lambda: self.output.all)


class Message:
    """A SIP message: its first line, its headers by name, its body."""

    def __init__(self, data, sender):
        head, _, self.body = data.decode(errors="replace").partition("\r\n\r\n")
        self.first, *lines = head.split("\r\n")
        self.headers = [tuple(part.strip() for part in line.split(":", 1)) for line in lines]
        self.sender = sender

    def all(self, name):
        return [value for key, value in self.headers if key.lower() == name.lower()]

    def __getitem__(self, name):
        return next(iter(self.all(name)), "")

    @property
    def summary(self):
        """"INVITE" for a request, "200 INVITE" for a response."""
        words = self.first.split()
        return f"{words[1]} {self['CSeq'].split()[1]}" if words[0] == "SIP/2.0" else words[0]

    @property
    def media(self):
        return re.search(r"c=IN IP4 (\S+)", self.body)[1], int(re.search(r"m=\w+ (\d+)", self.body)[1])


class SipPeer:
    """Sends what the test says over UDP, and nothing by itself."""

    numbers = itertools.count(1)

    def __init__(self, unit, port=5060, address=FAR_ADDRESS):
        self.socket, self.rtp = (socket.socket(type=socket.SOCK_DGRAM) for _ in range(2))
        unit.closers += [self.socket.close, self.rtp.close]
        self.socket.bind((address, port))
        self.rtp.bind((address, 0))
        self.address = "%s:%d" % self.socket.getsockname()
        self.seen = set()
        self.waiting = []

    def sdp(self, formats="0", *attributes):
        address, port = self.rtp.getsockname()
        return "".join(line + "\r\n" for line in (
            "v=0", f"o=- 1 {next(self.numbers)} IN IP4 {address}", "s=-", f"c=IN IP4 {address}", "t=0 0",
            f"m=audio {port} RTP/AVP {formats}", *attributes))

    def send(self, to, first, headers, body=""):
        if body.startswith("v=0"):
            headers = [*headers, "Content-Type: application/sdp"]
        if not any(header.startswith("Contact:") for header in headers):
            headers = [*headers, f"Contact: <sip:far@{self.address}>"]
        lines = [first, *headers, f"Content-Length: {len(body)}", "", body]
        self.last = "\r\n".join(lines).encode(), to
        self.repeat()

    def repeat(self):
        self.socket.sendto(*self.last)

    def expect(self, summary, seconds=PATIENCE):
        """The oldest message of that kind, "BYE" or "200 INVITE", that has not been taken; repetitions are none."""
        end = time.monotonic() + seconds
        while not (found := [message for message in self.waiting if message.summary == summary]):
            assert time.monotonic() < end, f"no {summary}, but {[message.first for message in self.waiting]}"
            self.socket.settimeout(0.1)
            try:
                data, sender = self.socket.recvfrom(65536)
            except TimeoutError:
                continue
            if data not in self.seen:
                self.seen.add(data)
                self.waiting.append(Message(data, sender))
        self.waiting.remove(found[0])
        return found[0]

    def answer(self, request, status, *headers, body=""):
        to = request["To"] if ";tag=" in request["To"] else request["To"] + ";tag=far"
        copied = [f"{name}: {value}" for name in ("Via", "From", "Call-ID", "CSeq") for value in request.all(name)]
        self.send(request.sender, f"SIP/2.0 {status} Far", [*copied, f"To: {to}", *headers], body)

    def dialog(self, user="1001", caller='"Far End" <sip:far@' + FAR_ADDRESS + ">"):
        """One that the peer begins."""
        uri = f"sip:{user}@{UNIT_ADDRESS}"
        return Dialog(self, uri, f"{caller};tag=far", f"<{uri}>", f"call-{next(self.numbers)}")

    def accept(self, invite, body=None):
        """Answers an INVITE of the unit and waits for its ACK."""
        self.answer(invite, 200, body=self.sdp() if body is None else body)
        self.expect("ACK")
        return Dialog(self, re.search("<(.*?)>", invite["Contact"])[1], invite["To"].removesuffix(";tag=far") + ";tag=far",
                      invite["From"], invite["Call-ID"])


class Registrar(SipPeer):
    """One server of a provider, at an address of its own: it serves only those who have registered with it."""

    def __init__(self, unit, host, served):
        """served: is given whether each call was."""
        subprocess.run(["ip", "address", "add", f"{host}/32", "dev", "sw1"], check=True)
        super().__init__(unit, address=host)
        self.host, self.served = host, served
        self.users = set()
        self.dead = False
        threading.Thread(target=self._serve, daemon=True).start()

    def _serve(self):
        while True:
            request = Message(*self.socket.recvfrom(65536))
            if self.dead or request.summary == "ACK":
                continue
            user = re.search("sip:(.*?)@", request["From"])[1]
            if request.summary == "REGISTER":
                self.users.add(user)
            known = user in self.users
            if request.summary == "INVITE":
                self.served.append(known)
            status = 403 if not known else 486 if request.summary == "INVITE" else 200
            self.answer(request, status, f"Contact: {request['Contact']}")


class Dialog:
    def __init__(self, peer, uri, own, other, call_id):
        self.peer, self.uri, self.own, self.other, self.call_id = peer, uri, own, other, call_id
        self.sequence = self.branch = 0

    def request(self, method, *headers, body="", same_branch=False):
        self.sequence += method not in ("ACK", "CANCEL")
        if not same_branch and method != "CANCEL":
            self.branch = next(self.peer.numbers)
        port = int((re.search(r":(\d+)", self.uri[4:]) or (0, 5060))[1])
        self.peer.send((UNIT_ADDRESS, port), f"{method} {self.uri} SIP/2.0", [
            f"Via: SIP/2.0/UDP {self.peer.address};branch=z9hG4bK{self.branch}", "Max-Forwards: 70", f"From: {self.own}",
            f"To: {self.other}", f"Call-ID: {self.call_id}", f"CSeq: {self.sequence} {method}", *headers], body)

    def invite(self, *headers, body=None):
        self.request("INVITE", *headers, body=self.peer.sdp() if body is None else body)
        return self

    def acknowledge(self, status=200):
        """Waits for the INVITE's final response, and answers it."""
        response = self.peer.expect(f"{status} INVITE")
        self.other = response["To"]
        self.request("ACK", same_branch=status >= 300)
        return response

    def bye(self):
        self.request("BYE")
        self.peer.expect("200 BYE")
