"""The scripts of board/setups: whole installations, each with who stands around it."""

import select
import socket
import subprocess
import sys
import unittest

from peers import Proxy, SipPeer, Softphone
from test_firewall import standing_at
from test_scripts import STORE, export, run_script
from unit import FAR_ADDRESS, PATIENCE, SOURCE, UNIT_ADDRESS, Unit, main, wait_until

SETUPS = SOURCE / "board/setups"
ROUTER, STRANGER = "192.168.0.9", "192.168.0.66"
# What stands in the scripts, and here. The local network is so small that the far end is outside, behind the router.
PLACE = {"Germany1": "NorthAmerica1", "192.168.0.10/24": f"{UNIT_ADDRESS}/29"}
AT_PROVIDER = {**PLACE, "192.168.0.1\n": f"{ROUTER}\n", "provider.example": FAR_ADDRESS}


class Installation:
    """A unit and who stands around it. A subclass says what the script is, and leads calls over every road."""

    kind = "phones"
    script = ""
    values = AT_PROVIDER
    files = (f"{STORE}/start.cfg",)  # Where the operator puts the script.

    def __init__(self, unit):
        self.unit = unit
        subprocess.run(f"ip address add {ROUTER}/32 dev sw1 && ip address add {STRANGER}/32 dev sw1", shell=True, check=True)
        self.stranger = SipPeer(unit, address=STRANGER)

    @classmethod
    def text(cls, script=None):
        text = (SETUPS / (script or cls.script)).read_text()
        for example, value in cls.values.items():
            assert example in text, f"{cls.script} has no {example!r}"
            text = text.replace(example, value)
        return text

    def wait_until_ready(self):
        self.unit.wait_for_phones()
        self.wait_for_registrations()

    def wait_for_registrations(self):
        unit = self.unit
        wait_until(lambda: {row["State"] for row in unit.table("SipEp.RegistrationStatus")} == {"Registered"},
                   lambda: unit.do("SipEp.RegistrationStatus"), 180)

    def try_calls(self):
        """Leaves everybody at rest."""
        raise NotImplementedError

    def call_out(self, phone, number, voice):
        """To somebody who answers by himself with that voice."""
        self.unit.do(f"{phone} lift", f"{phone} hears 350+440")
        self.unit.do(f"{phone} dial {number}", f"{phone} hears {voice}")
        self.hang_up(phone)

    def call_in(self, phone, number):
        """From the softphone outside."""
        self.outside.do(f"dial sip:{number}@{FAR_ADDRESS}")
        self.unit.wait(f"{phone} rings")
        self.unit.do(f"{phone} lift", f"{phone} hears 600")
        self.outside.do("hangup", "CALL_CLOSED")
        self.hang_up(phone)

    def hang_up(self, *phones):
        for phone in phones:
            self.unit.do(f"{phone} hangup")
        self.unit.wait_for_phones()

    def is_stranger_ignored(self):
        return not select.select([self.stranger.socket], (), (), 0)[0]


def try_installation(installation):
    """The script on a fresh unit, again with another remark, after a restart, and from the export on another fresh unit."""
    def try_calls():
        around.wait_until_ready()
        around.try_calls()

    with Unit(installation.kind) as unit:
        around = installation(unit)
        run_script(unit, installation.files, installation.text())
        try_calls()
        settings = export(unit)
        run_script(unit, installation.files, installation.text() + "# Once more.\n")
        try_calls()
        assert export(unit) == settings
        unit.console.sendall(b"Pcm.Restart\n")
        unit.output.take("asked for a restart")
        unit.connect()
        try_calls()

    with Unit(installation.kind) as unit:
        around = installation(unit)
        run_script(unit, installation.files, settings)
        try_calls()
        assert export(unit) == settings


class HomeOffice(Installation):
    script = "home-office.cfg"

    def __init__(self, unit):
        super().__init__(unit)
        Proxy(unit)
        self.outside = Softphone(unit, "5551234", 5080, 600, FAR_ADDRESS, account=";answermode=auto",
                                 twins={"112": 900, "215556789": 1300})

    def try_calls(self):
        for number in "1001", "4930123", "0900123":
            self.stranger.dialog(number).invite()
        self.call_out("Port1", "5551234#", 600)
        self.call_out("Port2", 1122, 900)  # One key too many.
        self.call_out("Port2", "*5551234#", 950)  # Nobody's number.
        self.call_in("Port1", 4930123)
        self.call_in("Port2", 4930124)
        self.unit.do("Port1 lift", "Port1 hears 350+440")
        self.unit.do("Port1 dial 1002", "Port2 rings")
        self.hang_up("Port1")
        self.forward_all_calls("Port1", "215556789#")
        self.outside.do(f"dial sip:4930123@{FAR_ADDRESS}", "CALL_ESTABLISHED sip:5551234")  # By itself.
        self.outside.do("hangup", "CALL_CLOSED")
        self.forward_all_calls("Port1", 1002)
        self.outside.do(f"dial sip:4930123@{FAR_ADDRESS}")
        self.unit.wait("Port2 rings")
        self.outside.do("hangup", "CALL_CLOSED")
        self.unit.do("Port1 lift", "Port1 hears 350+440")
        self.unit.do("Port1 dial #21", "Port1 hears 350+440")
        self.hang_up("Port1")
        assert self.is_stranger_ignored()

    def forward_all_calls(self, phone, number):
        self.unit.do(f"{phone} lift", f"{phone} hears 350+440")
        self.unit.do(f"{phone} dial *21*", f"{phone} hears 350+440")
        self.unit.do(f"{phone} dial {number}", f"{phone} hears 350+440")
        self.hang_up(phone)


class Branch(Installation):
    """lan0 leads to the far end: into the internet and the voice network. At lan1 is a computer with a network of its own.

    Where the kernel has no VLANs the unit plays them as macvlan, and so does the far end.
    """

    script = "branch.cfg"
    values = {"Germany1": "NorthAmerica1", "192.168.0.10/24": "192.168.1.1/24", "192.168.0.100": "192.168.1.100",
              "192.168.0.199": "192.168.1.199", "10.9.0.2/24": f"{UNIT_ADDRESS}/29", "10.9.0.1\n": f"{ROUTER}\n",
              "10.77.0.0/16": f"{FAR_ADDRESS}/32", "10.77.0.5": FAR_ADDRESS, "10.77.0.6": FAR_ADDRESS}
    files = (*Installation.files, script)

    def __init__(self, unit):
        computer = unit.run("unshare", "-n", "sh", "-c", "echo there; exec sleep infinity")
        computer.output.take("there")
        self.computer = computer.process.pid
        subprocess.run(f"""set -e
            ip link set sw1 netns {self.computer}
            nsenter -n -t {self.computer} ip link set sw1 up
            ip link add link sw0 name sw1 type vlan id 9 2>/dev/null || ip link add link sw0 name sw1 type macvlan
            ip link set sw1 up
            ip address add {FAR_ADDRESS}/24 dev sw1""", shell=True, check=True)
        super().__init__(unit)
        unit.serve_dhcp()
        unit.run(sys.executable, "-m", "http.server", "--bind", FAR_ADDRESS, "80")
        Proxy(unit)
        self.outside = Softphone(unit, "5551234", 5080, 600, FAR_ADDRESS, account=";answermode=auto", twins={"112": 900})

    def try_calls(self):
        for number in "2001", "0900123":
            self.stranger.dialog(number).invite()
        self.call_out("Port1", 5551234, 600)
        self.call_out("Port4", 112, 900)
        for port in range(1, 5):
            self.call_in(f"Port{port}", 2000 + port)
        assert self.is_stranger_ignored()
        self.reach_the_internet()

    def reach_the_internet(self):
        """From the computer, which is seen there at the unit's address."""
        client = self.unit.folder / "tmp/client"
        client.write_text('#!/bin/sh\n[ "$1" != bound ] || { ip address replace $ip/24 dev sw1; ip route replace default via $router; }')
        client.chmod(0o755)
        with standing_at(self.computer):
            self.unit.run("busybox", "udhcpc", "-f", "-q", "-t", "0", "-i", "sw1", "-s", client).finish()
        with socket.create_server(("10.1.0.1", 0)) as server:
            with standing_at(self.computer), socket.create_connection(server.getsockname(), PATIENCE):
                served, (address, _) = server.accept()
                served.close()
        assert address.startswith("10.1.0."), address


class Setups(unittest.TestCase):
    def test_home_office(self):
        try_installation(HomeOffice)

    def test_branch(self):
        try_installation(Branch)

    def test_a_changed_script_cuts_no_call(self):
        with Unit() as unit:
            home = HomeOffice(unit)
            run_script(unit, home.files, home.text())
            home.wait_until_ready()
            home.outside.do(f"dial sip:4930123@{FAR_ADDRESS}")
            unit.wait("Port1 rings")
            unit.do("Port1 lift", "Port1 hears 600")
            run_script(unit, home.files, home.text().replace("NorthAmerica1", "Austria1"))
            unit.do("Port1 tone 1000")
            home.outside.hears(1000)
            unit.do("Port2 lift", "Port2 hears 350+440")
            unit.do("Port2 dial 112", "Port2 hears 900")
            for phone in "Port1", "Port2":
                unit.do(f"{phone} hangup")
            unit.wait_for_value("TelIf.NeedRestartInfo", "No")

    def test_what_makes_an_older_unit_new_leaves_a_new_one_as_it_is(self):
        for kind in "phones", "mixed", "isdn":
            with self.subTest(kind), Unit(kind) as unit:
                settings = export(unit)
                run_script(unit, Installation.files, (SETUPS / f"older-{kind}.cfg").read_text())
                self.assertEqual(export(unit), settings)


if __name__ == "__main__":
    main()
