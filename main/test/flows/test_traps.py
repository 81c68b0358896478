"""Traps, as tshark reads them at the far end of lan1, and what a call's record asks of the DSP."""

import socket
import subprocess
import unittest

from peers import SipPeer
from unit import FAR_ADDRESS, PATIENCE, UNIT_ADDRESS, Unit, main, need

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

            unit.wait_for_phones()
            unit.set("EpAdm.UnitDisabledWhenNoGatewayReadyEnable=Enable")
            for command, kind in ("Stop", 2), ("Start", 3):
                traps.forget()
                unit.do(f"Scm.ServiceCommands[Name=SipEp].{command}={command}")
                self.assertEqual(traps.take(trap(kind, "Port1")).groups(), ("1.3.6.1.2.1.2.2.1.2.0,1.3.6.1.2.1.2.2.1.7.0", "1"))

    def test_a_receiver_without_an_address_holds_up_nobody(self):
        with Unit() as unit:
            traps = listen(unit)
            unit.set("Snmp.EnableTrap=Enable", "Snmp.Community=secret", "Snmp.TrapDest=nobody.invalid")
            subprocess.run(["ip", "link", "set", "sw0", "down"], check=True)
            unit.wait_for_value("Bni.NetworkInterfacesStatus[InterfaceName=Uplink].InterfaceStatus", "LinkDown")
            unit.do("Scm.ServiceCommands[Name=Snmp].Restart=Restart")
            unit.do(f"Snmp.TrapDest={FAR_ADDRESS}:162")
            traps.take(trap(2, "lan0"))


class Records(unittest.TestCase):
    def test_the_delay_is_measured_also_after_a_restart_of_sip(self):
        with Unit() as unit, socket.socket(type=socket.SOCK_DGRAM) as syslog:
            syslog.bind((FAR_ADDRESS, 514))
            syslog.settimeout(2 * PATIENCE)
            unit.set(f"Cdr.SyslogRemoteHost={FAR_ADDRESS}", 'Cdr.SyslogFormat="delay %delay%"')
            unit.do("Scm.ServiceCommands[Name=SipEp].Restart=Restart")
            unit.wait_for_phones()
            peer = SipPeer(unit)

            def delay_of_a_call(packets):
                call = peer.dialog().invite()
                unit.wait("Port1 rings")
                unit.do("Port1 lift")
                call.acknowledge()
                peer.rtp.settimeout(PATIENCE)
                for _ in range(packets):
                    peer.rtp.sendto(*peer.rtp.recvfrom(2000))
                call.bye()
                unit.do("Port1 hangup")
                unit.wait_for_phones()
                return int(syslog.recv(2000).split()[-1])

            self.assertGreater(delay_of_a_call(35 * 50), 0)  # The DSP is asked every 30 seconds.
            self.assertEqual(delay_of_a_call(1), 0, "not that of the call before")

    def test_a_call_that_a_restart_of_the_unit_ends_has_its_record_too(self):
        with Unit() as unit, socket.socket(type=socket.SOCK_DGRAM) as syslog:
            syslog.bind((FAR_ADDRESS, 514))
            syslog.settimeout(PATIENCE)
            unit.set(f"Cdr.SyslogRemoteHost={FAR_ADDRESS}", 'Cdr.SyslogFormat="to %called%"')
            unit.wait_for_phones()
            peer = SipPeer(unit)
            call = peer.dialog().invite()
            unit.wait("Port1 rings")
            unit.do("Port1 lift")
            call.acknowledge()
            unit.console.sendall(b"Pcm.Restart\n")
            peer.answer(peer.expect("BYE"), 200)
            self.assertRegex(syslog.recv(2000), b"to 1001$")
            unit.connect()


if __name__ == "__main__":
    main()
