"""The unit's addresses, as its neighbours see them."""

import os
import pathlib
import subprocess
import unittest

from unit import UNIT_ADDRESS, Unit, main, wait_until


def answers(link, address):
    return subprocess.run(["arping", "-q", "-f", "-w", "1", "-I", link, address]).returncode == 0


def daemons(unit):
    """The ids of the processes that run one of the board's programs."""
    return [int(exe.parent.name) for exe in pathlib.Path("/proc").glob("[0-9]*/exe")
            if os.path.realpath(exe).startswith(f"{unit.folder}/")]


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

    def test_leaves_no_daemon_when_it_is_killed(self):
        with Unit() as unit:
            wait_until(lambda: len(daemons(unit)) >= 3, "the DHCP client and the DNS daemon")
            unit.crash()
            wait_until(lambda: not daemons(unit), lambda: daemons(unit))


if __name__ == "__main__":
    main()
