"""What a switch tells the unit, through to its calls."""

import contextlib
import socket
import subprocess
import threading
import unittest

from test_qos import marks_of_a_call
from unit import UNIT_ADDRESS, Unit, main, wait_until

VOICE, SIGNALING = 1, 2


def play_switch(unit, vlan, dscps):
    """Answers each frame with a tagged policy for each application."""
    port = socket.socket(socket.AF_PACKET, socket.SOCK_RAW)
    port.bind(("sw1", 0x88CC))
    unit.closers.append(port.close)
    policies = "".join(f"fe08 0012bb02 {kind << 24 | 1 << 22 | vlan << 9 | dscp:08x}" for kind, dscp in dscps.items())

    def answer():
        with contextlib.suppress(OSError):  # The cable goes with the unit.
            while port.recv(1500):
                port.send(bytes.fromhex("0180c200000e 020000000099 88cc 02020701 04020702 06020078" + policies))

    threading.Thread(target=answer, daemon=True).start()


def marks_on(unit, link):
    wait_until(lambda: UNIT_ADDRESS in unit.beside(f"ip address show dev {link} 2>&1 || true"), f"the address on {link}")
    wait_until(lambda: ":5060" in unit.beside("ss -Huln"), "the SIP port")
    subprocess.run("ip neighbour flush all".split(), check=True)  # A played VLAN has a MAC address of its own.
    marks = marks_of_a_call(unit)
    unit.do("Port1 hangup")
    return marks


class Lldp(unittest.TestCase):
    def test_calls_follow_the_switch_while_the_service_runs(self):
        with Unit() as unit:
            play_switch(unit, 100, {VOICE: 34, SIGNALING: 24})
            unit.wait_for_value("Bni.NetworkInterfacesStatus[InterfaceName=Lan1].IpAddr", UNIT_ADDRESS + "/24")
            unit.set("Lldp.NetworkInterface=Lan1", "Lldp.OverrideNetworkPolicyEnable=Enable")
            self.assertEqual(marks_on(unit, "lan1.100"), (24 << 2, 34 << 2))
            unit.do("Scm.ServiceCommands[Name=Lldp].Stop=Stop")
            self.assertEqual(marks_on(unit, "lan1"), (0xB8, 0xB8))


if __name__ == "__main__":
    main()
