"""The programs that take part in the flows: sip-ua, and sipp with scenarios made here."""
import os
import subprocess
import tempfile
import threading
import time

PATIENCE_S = 15


class Failure(Exception):
    pass


class Program:
    """Reads what a program prints, line by line."""

    def __init__(self, name, command):
        self.name = name
        self.process = subprocess.Popen(command, stdin=subprocess.PIPE, stdout=subprocess.PIPE, stderr=subprocess.DEVNULL, text=True, bufsize=1)
        self.lines, self.next = [], 0
        self.changed = threading.Condition()
        threading.Thread(target=self._read, daemon=True).start()

    def _read(self):
        for line in self.process.stdout:
            with self.changed:
                self.lines.append(line.strip())
                self.changed.notify_all()

    def do(self, command):
        self.process.stdin.write(command + "\n")
        self.process.stdin.flush()

    def expect(self, *texts, patience=PATIENCE_S):
        """Lines that begin so, in this order, with others in between. Answers the last one."""
        end = time.monotonic() + patience
        for text in texts:
            with self.changed:
                while not any(line.startswith(text) for line in self.lines[self.next:]):
                    if not self.changed.wait(end - time.monotonic()) and time.monotonic() > end:
                        raise Failure(f"{self.name}: no '{text}' in {self.lines[self.next:]}, after {self.lines[:self.next]}")
                self.next += next(i for i, line in enumerate(self.lines[self.next:]) if line.startswith(text)) + 1
        return self.lines[self.next - 1]

    def expect_many(self, number, text, patience=PATIENCE_S):
        """So many lines with this text, in any order."""
        with self.changed:
            if not self.changed.wait_for(lambda: sum(text in line for line in self.lines) >= number, patience):
                raise Failure(f"{self.name}: {sum(text in line for line in self.lines)} lines with '{text}'")

    def complaints(self):
        return ""

    def stop(self):
        if self.process.poll() is None:
            self.process.kill()
        self.process.wait()


class UserAgent(Program):
    def __init__(self, program, port, *options):
        self.port = port
        self.log = tempfile.NamedTemporaryFile(prefix="sip-ua-", suffix=".log")
        super().__init__(f"sip-ua:{port}", [program, "--listen", f"127.0.0.1:{port}", "--log", self.log.name, *options])
        self.expect("listening")

    def uri(self, user="x"):
        return f"sip:{user}@127.0.0.1:{self.port}"

    def messages(self, direction="sent to"):
        """What it has sent, or "received from"."""
        parts = open(self.log.name, encoding="latin-1").read().split("\nsent to ")
        parts = [("sent to " if i or part.startswith("sent to ") else "") + part for i, part in enumerate(parts)]
        whole = [piece for part in parts for piece in part.replace("\nreceived from ", "\n\0received from ").split("\n\0")]
        return [piece.split("\n", 1)[1] for piece in whole if piece.startswith(direction)]

    def quit(self):
        """It ends in order, however busy it was."""
        self.do("quit")
        try:
            code = self.process.wait(60)
        except subprocess.TimeoutExpired as error:
            raise Failure(f"{self.name} does not end") from error
        if code != 0:
            raise Failure(f"{self.name} ended with {code}")


# Scenarios for sipp: a list of steps. Texts in brackets are sipp's own.

SDP = "v=0\no=- 1 1 IN IP4 127.0.0.1\ns=-\nc=IN IP4 127.0.0.1\nt=0 0\nm=audio 9 RTP/AVP 0 8"


def _message(start, headers, body):
    body_type = ["Content-Type: " + body[0]] if body else []
    lines = [start, *headers, *body_type, "Content-Length: [len]", "", *(body[1].split("\n") if body else [])]
    return "<![CDATA[\n" + "\n".join(lines) + "\n" + ("" if body else "\n") + "]]>"


def get(what, *, optional=False, headers=(), check="", timeout_ms=10000):
    """A request by its method, or a response by its code. The headers are kept as [$1], [$2] ..."""
    kind = "response" if what.isdigit() else "request"
    actions = "".join(f'<ereg regexp=".*" search_in="hdr" header="{name}:" assign_to="{i + 1}"/>' for i, name in enumerate(headers)) + check
    attributes = f'{kind}="{what}"' + (' optional="true"' if optional else f' timeout="{timeout_ms}"')
    attributes += ' auth="true"' if what in ("401", "407") else ""
    return f"<recv {attributes}>" + (f"<action>{actions}</action>" if actions else "") + "</recv>"


def answer(code, reason, *headers, tag="a", body=None, retransmit=False):
    """To the last received request."""
    to = "[last_To:]" if tag is None else f"[last_To:];tag={tag}"
    common = ["[last_Via:]", "[last_From:]", to, "[last_Call-ID:]", "[last_CSeq:]", "Contact: <sip:peer@127.0.0.1:[local_port]>"]
    return f'<send{" retrans=" + chr(34) + "500" + chr(34) if retransmit else ""}>' + _message(f"SIP/2.0 {code} {reason}", [*common, *headers], body) + "</send>"


def send(text, body=None, retransmit=False):
    """A request, with all its headers."""
    lines = [line.strip() for line in text.strip().split("\n")]
    return f'<send{" retrans=" + chr(34) + "500" + chr(34) if retransmit else ""}>' + _message(lines[0], lines[1:], body) + "</send>"


def request(method, number, *headers, to_tag="[peer_tag_param]", body=None, branch="[branch]", call_id="[call_id]", user="x", retransmit=None):
    """Of the side that calls."""
    return send(f"""{method} sip:{user}@[remote_ip]:[remote_port] SIP/2.0
        Via: SIP/2.0/UDP [local_ip]:[local_port];branch={branch}
        From: <sip:peer@[local_ip]:[local_port]>;tag=p[call_number]
        To: <sip:{user}@[remote_ip]:[remote_port]>{to_tag}
        Call-ID: {call_id}
        CSeq: {number} {method.split()[0]}
        Max-Forwards: 70
        Contact: <sip:peer@[local_ip]:[local_port]>
        """ + "\n".join(headers), body, method != "ACK" if retransmit is None else retransmit)


def pause(milliseconds):
    return f'<pause milliseconds="{milliseconds}"/>'


class Sipp(Program):
    """Plays a scenario, once; it calls the user agent when one is given."""

    def __init__(self, port, steps, *options, calls=None):
        self.port = port
        self.scenario = tempfile.NamedTemporaryFile("w", suffix=".xml")
        used = "".join(f'<Reference variables="{i}"/>' for i in range(1, 10) if f'assign_to="{i}"' in "".join(steps))
        self.scenario.write('<?xml version="1.0" encoding="ISO-8859-1" ?>\n<scenario name="flow">\n' + "\n".join(steps) + "\n" + used + "\n</scenario>\n")
        self.scenario.flush()
        self.errors = self.scenario.name.replace(".xml", ".errors")
        target = [f"127.0.0.1:{calls.port}"] if calls else []
        super().__init__(f"sipp:{port}", ["sipp", *target, "-sf", self.scenario.name, "-i", "127.0.0.1", "-p", str(port), "-m", "1", "-nostdin",
                                          "-trace_err", "-error_file", self.errors, *options])
        self.await_port()

    def await_port(self):
        """It does not tell when it listens. One that calls may have ended by then."""
        end = time.monotonic() + PATIENCE_S
        while self.process.poll() is None and not any(f":{self.port:04X} " in open(f"/proc/net/{kind}", encoding="ascii").read() for kind in ("udp", "tcp")):
            if time.monotonic() > end:
                raise Failure(f"{self.name} does not listen")
            time.sleep(0.01)

    def uri(self, user="peer"):
        return f"sip:{user}@127.0.0.1:{self.port}"

    def finish(self):
        try:
            code = self.process.wait(60)
        except subprocess.TimeoutExpired:
            code = "no end"
        if code != 0:
            raise Failure(f"{self.name}: {code}")

    def complaints(self):
        return open(self.errors, encoding="latin-1").read() if os.path.exists(self.errors) else ""

    def stop(self):
        super().stop()
        if os.path.exists(self.errors):
            os.remove(self.errors)
