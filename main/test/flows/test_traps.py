"""Traps, as tshark reads them at the far end of lan1."""

import subprocess
import unittest

from unit import FAR_ADDRESS, UNIT_ADDRESS, Unit, main, need

FIELDS = ["community", "enterprise", "agent_addr", "generic_trap", "name", "value.int", "value.octets"]


def listen(unit):
    need("tshark")
    fields = [word for field in FIELDS for word in ("-e", "snmp." + field)]
    tshark = unit.run("tshark", "-ln", "-i", "sw1", "-f", "udp port 162", "-T", "fields", *fields)
    tshark.output.take("Capture started", 100)
    return tshark.output


def trap(kind, name):
    return f"^secret\t1.3.6.1.4.1.32473\t{UNIT_ADDRESS}\t{kind}\t(.*)\t(.*)\t{name.encode().hex()}$"


class Traps(unittest.TestCase):
    def test_tell_of_links_and_endpoints(self):
        with Unit() as unit:
            traps = listen(unit)
            self.assertIn("error", unit.ask("Snmp.TrapDest=192.168.0.20/x")[0])
            unit.set("Snmp.EnableTrap=Enable", "Snmp.Community=secret", f"Snmp.TrapDest={FAR_ADDRESS}")

            index = unit.beside("ip -o link show lan0").split(":")[0]
            for state, kind in ("down", 2), ("up", 3):
                traps.forget()
                subprocess.run(["ip", "link", "set", "sw0", state], check=True)
                names, numbers = traps.take(trap(kind, "lan0")).groups()
                self.assertEqual(names, ",".join(f"1.3.6.1.2.1.2.2.1.{column}.{index}" for column in (1, 2, 7)))
                self.assertEqual(numbers, f"{index},1", "the link stays switched on")

    def test_a_receiver_without_an_address_holds_up_nobody(self):
        with Unit() as unit:
            traps = listen(unit)
            unit.set("Snmp.EnableTrap=Enable", "Snmp.Community=secret", "Snmp.TrapDest=nobody.invalid")
            subprocess.run(["ip", "link", "set", "sw0", "down"], check=True)
            unit.wait_for_value("Bni.NetworkInterfacesStatus[InterfaceName=Uplink].InterfaceStatus", "LinkDown")
            unit.do("Scm.ServiceCommands[Name=Snmp].Restart=Restart")
            unit.do(f"Snmp.TrapDest={FAR_ADDRESS}:162")
            traps.take(trap(2, "lan0"))


if __name__ == "__main__":
    main()
