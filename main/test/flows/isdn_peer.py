"""Who is plugged into the sockets of a played ISDN port: an exchange or a terminal, written from Q.921 and Q.931."""

import array
import os
import socket
import threading

from peers import share, sine
from unit import Lines, wait_until

ALERTING, PROCEEDING, SETUP, CONNECT, SETUP_ACK, CONNECT_ACK = 0x01, 0x02, 0x05, 0x07, 0x0D, 0x0F
DISCONNECT, RESTART, RELEASE, RESTART_ACK, RELEASE_COMPLETE, INFORMATION = 0x45, 0x46, 0x4D, 0x4E, 0x5A, 0x7B
UI, DISC, UA, SABME, POLL = 0x03, 0x43, 0x63, 0x6F, 0x10
MANAGEMENT, GROUP = 63, 127
TEI_REQUEST, TEI_ASSIGN, TEI_CHECK, TEI_CHECKED = 1, 2, 4, 5
ANSWER = 0x80  # The flag of a call reference that the other side has chosen.


def plug(unit, name):
    connection = socket.socket(socket.AF_UNIX, socket.SOCK_SEQPACKET)
    connection.connect(str(unit.folder / "dev/isdn" / name))
    unit.closers.append(connection.close)
    return connection


def received(connection):
    try:
        yield from iter(lambda: connection.recv(2000), b"")
    except OSError:
        pass


class IsdnPeer:
    """Runs the data link by itself, on a wire that loses nothing. Above that it sends what the test says.

    The call references of a primary-rate line have two octets; the test writes them as one all the same.
    """

    def __init__(self, unit, exchange, bus, port="bri-2", primary=False):
        self.exchange, self.bus, self.primary = exchange, bus, primary
        self.tei = None if bus else 0
        self.reference = os.urandom(2)
        self.sent = self.taken = 0
        self.up = threading.Event()
        self.lock = threading.RLock()
        self.socket = plug(unit, f"{port}.{'nt' if exchange else 'te'}")
        self.messages = Lines(self._serve())

    def connect(self):
        """On a bus it is for the terminal to begin; the unit's end of any other line does so by itself."""
        def ask():
            with self.lock:
                if self.bus and not self.exchange and self.tei is None:
                    self._manage(TEI_REQUEST, self.reference, GROUP)
            return self.up.wait(2)

        wait_until(ask, "the data link")
        return self

    def release_link(self):
        with self.lock:
            self._send(True, [DISC | POLL])

    def let_the_line_rest(self):
        self.up.clear()
        self.socket.send(b"TLQ\0\0\0\0\5")

    def unplug(self):
        self.socket.shutdown(socket.SHUT_RDWR)

    def send(self, reference, kind, elements=""):
        call = [2, reference & ANSWER, reference & ~ANSWER] if self.primary else [1, reference]
        message = bytes([8, *call, kind]) + bytes.fromhex(elements)
        with self.lock:
            if kind == SETUP and self.exchange and self.bus:
                return self._send(True, [UI, *message], tei=GROUP)
            self._send(True, [self.sent << 1, self.taken << 1, *message])
            self.sent = (self.sent + 1) % 128

    def expect(self, kind, reference=None):
        """Answers the call reference, and the elements as "08 02 80 90"."""
        match = self.messages.take(f"^08 01 ({'..' if reference is None else f'{reference:02x}'}) {kind:02x} ?(.*)")
        return int(match[1], 16), match[2]

    def _send(self, command, rest, sapi=0, tei=None):
        address = [sapi << 2 | (command == self.exchange) << 1, (self.tei if tei is None else tei) << 1 | 1]
        self.socket.send(bytes([*address, *rest]))

    def _manage(self, kind, reference, tei):
        self._send(True, [UI, 0x0F, *reference, kind, tei << 1 | 1], MANAGEMENT, GROUP)

    def _serve(self):
        for frame in received(self.socket):
            with self.lock:
                try:
                    message = self._take_management(frame) if frame[0] >> 2 == MANAGEMENT else self._take(frame)
                except OSError:
                    return
            if message and self.primary:
                message = bytes([8, 1, message[2] | message[3]]) + message[4:]
            if message:
                yield message.hex(" ").encode()

    def _take_management(self, frame):
        reference, kind, tei = frame[4:6], frame[6], frame[7] >> 1
        if kind == TEI_REQUEST:
            self.tei = (self.tei or 63) + 1
            self._manage(TEI_ASSIGN, reference, self.tei)
        elif kind == TEI_ASSIGN and reference == self.reference and self.tei is None:
            self.tei = tei
            self._send(True, [SABME | POLL])
        elif kind == TEI_CHECK and tei == self.tei:
            self._manage(TEI_CHECKED, self.reference, tei)

    def _take(self, frame):
        command, tei, control = bool(frame[0] & 2) != self.exchange, frame[1] >> 1, frame[2]
        if control == UI:
            return frame[3:]
        if tei != self.tei:
            return None
        if control & ~POLL in (SABME, DISC):
            self._send(False, [UA | control & POLL])
        if control & ~POLL in (SABME, UA):
            self.sent = self.taken = 0
            self.up.set()
        fresh = control == self.taken << 1
        self.taken = (self.taken + fresh) % 128
        if not control & 1 or (control & 3 == 1 and command and frame[3] & 1):
            self._send(False, [0x01, self.taken << 1 | frame[3] & 1])
        return frame[4:] if fresh else None


class BChannel:
    """Speaks a sine into a B channel, as fast as it hears."""

    def __init__(self, unit, number, hz, port="bri-2"):
        self.heard = b""
        threading.Thread(target=self._talk, args=(plug(unit, f"{port}.b{number}"), sine(hz, 0.01)), daemon=True).start()

    def _talk(self, connection, voice):
        for samples in received(connection):
            self.heard = self.heard[-1440:] + samples
            try:
                connection.send(voice)
            except OSError:
                return

    def hears(self, hz):
        self.heard = b""
        wait_until(lambda: len(self.heard) == 1600 and share(array.array("h", self.heard), hz) > 0.3, f"{hz} Hz on the B channel")
