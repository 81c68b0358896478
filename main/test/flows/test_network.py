"""The unit's addresses, as its neighbours see them."""

import ctypes
import os
import pathlib
import socket
import subprocess
import unittest

from unit import PATIENCE, UNIT_ADDRESS, Unit, main, wait_until


def answers(link, address):
    return subprocess.run(["arping", "-q", "-f", "-w", "1", "-I", link, address]).returncode == 0


def daemons(unit):
    """The ids of the processes that run one of the board's programs."""
    return [int(exe.parent.name) for exe in pathlib.Path("/proc").glob("[0-9]*/exe")
            if os.path.realpath(exe).startswith(f"{unit.folder}/")]


def play_machine_log():
    """A /dev/log of this process and its children alone."""
    new_mounts = 0x20000
    assert ctypes.CDLL(None).unshare(new_mounts) == 0
    subprocess.run("""set -e; mount --make-rprivate /; dev=$(mktemp -d); mount -t tmpfs -o mode=755 none $dev
        for name in null zero random urandom; do touch $dev/$name; mount --bind /dev/$name $dev/$name; done
        ln -s /proc/self/fd $dev/fd; mount --rbind $dev /dev; umount -l $dev; rmdir $dev""", shell=True, check=True)
    log = socket.socket(socket.AF_UNIX, socket.SOCK_DGRAM | socket.SOCK_NONBLOCK)
    log.bind("/dev/log")
    return log


def with_a_switch(folder):
    """A board whose two ports can be joined."""
    board = folder / "dev/userport/userport0"
    board.write_text(board.read_text().replace("flavor_id=9\n", "flavor_id=10\n"))


def status(unit, name):
    return unit.get(f"Bni.NetworkInterfacesStatus[InterfaceName={name}].InterfaceStatus")


class Network(unittest.TestCase):
    def test_answers_while_its_cable_is_in(self):
        with Unit() as unit:
            wait_until(lambda: answers("sw1", UNIT_ADDRESS), "an answer")
            subprocess.run("ip link set sw1 down".split(), check=True)
            wait_until(lambda: status(unit, "Lan1") == "LinkDown", "LinkDown")
            subprocess.run("ip link set sw1 up".split(), check=True)
            wait_until(lambda: answers("sw1", UNIT_ADDRESS), "an answer")

    def test_both_ports_and_a_vlan_may_get_their_addresses_by_dhcp(self):
        with Unit() as unit:
            unit.do("Eth.AddVlan LinkName=lan0 Id=9")
            unit.do("Bni.AddNetwork Name=Voice")
            for network, cell in (("Voice", "LinkName=lan0.9"), ("Voice", "ConnectionType=IpDhcp"),
                                  ("Voice", "Activation=Enable"), ("Lan1", "ConnectionType=IpDhcp")):
                unit.do(f"Bni.NetworkInterfaces[InterfaceName={network}].{cell}")
            unit.run("dnsmasq", "-d", "--conf-file=/dev/null", "--port=0", "--interface=sw1", "--leasefile-ro", "--no-ping",
                     "--dhcp-range=192.168.0.50,192.168.0.60")
            wait_until(lambda: "inet 192.168.0.5" in unit.beside("ip address show lan1"), "a lease")

    def test_ports_are_joined_and_parted(self):
        with Unit(prepare=with_a_switch) as unit:
            for ports, joined in ("Bridge", True), ("Separate", False):
                unit.do(f"MbPlk.PortsConfiguration={ports}")
                unit.console.sendall(b"Reboot\n")
                unit.connect()
                self.assertEqual(bool(unit.beside("bridge link")), joined)
            wait_until(lambda: answers("sw1", UNIT_ADDRESS), "an answer")

    def test_leaves_no_daemon_when_it_is_killed(self):
        with Unit() as unit:
            wait_until(lambda: len(daemons(unit)) >= 3, "the DHCP client and the DNS daemon")
            unit.crash()
            wait_until(lambda: not daemons(unit), lambda: daemons(unit))

    def test_its_daemons_keep_out_of_the_machines_log(self):
        with play_machine_log() as log, Unit() as unit, socket.socket(socket.AF_PACKET, socket.SOCK_RAW) as cable:
            cable.bind(("sw0", 0x0800))
            cable.settimeout(PATIENCE)
            cable.recv(1500)  # The DHCP client searches.
            self.assertRaises(BlockingIOError, log.recv, 1500)


if __name__ == "__main__":
    main()
