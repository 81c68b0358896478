"""The media path when things go wrong: a stranger's datagrams, a lossy network, a DSP that fails."""

import contextlib
import random
import re
import signal
import socket
import threading
import unittest

from test_call_media import call_next_phone, write_page
from unit import PATIENCE, UNIT_ADDRESS, Unit, main

T38_PORTS = range(6004, 6100)


@contextlib.contextmanager
def noise_on_fax_ports(unit):
    """Up to 500 random datagrams a second on each."""
    ended = threading.Event()

    def send():
        chance = random.Random(1)
        with socket.socket(type=socket.SOCK_DGRAM) as stranger:
            while not ended.wait(0.1):
                for port in map(int, re.findall(r":(\d+) ", unit.beside("ss -Hlun"))):
                    for _ in range(50 if port in T38_PORTS else 0):
                        stranger.sendto(chance.randbytes(chance.randrange(1, 200)), (UNIT_ADDRESS, port))

    thread = threading.Thread(target=send)
    thread.start()
    try:
        yield
    finally:
        ended.set()
        thread.join()


class MediaFaults(unittest.TestCase):
    def test_a_fax_arrives_through_noise_and_loss_and_the_voice_comes_back(self):
        with Unit(prepare=write_page) as unit:
            unit.beside(f"iptables -I INPUT -i lo -p udp --dport {T38_PORTS[0]}:{T38_PORTS[-1]}"
                        " -m statistic --mode nth --every 10 --packet 0 -j DROP")
            call_next_phone(unit)
            with noise_on_fax_ports(unit):
                unit.do("Port1 fax send page.tif")
                unit.do("Port2 fax receive got.tif")
                unit.wait("Port1 fax ok 1", "Port2 fax ok 1", seconds=3 * PATIENCE)
            self.assertRegex(unit.beside("iptables -vnL INPUT 1"), r"^ *[1-9]", "T.38 has lost datagrams")
            unit.do("Port1 tone 1000", "Port2 hears 1000")

    def test_a_dsp_that_fails_ends_the_gateway(self):
        with Unit() as unit:
            unit.wait_for_phones()
            unit.do("Dsp1 alarm")
            self.assertEqual(unit.gateway.process.wait(PATIENCE), 128 + signal.SIGABRT)
            unit.output.take("Lowlevel dsp failure dsp=1, err=7")
            unit.gateway = None


if __name__ == "__main__":
    main()
