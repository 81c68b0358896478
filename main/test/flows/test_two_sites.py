"""The scripts of board/setups for two sites: a unit at each, and a router between them."""

import subprocess
import unittest

from test_scripts import run_script
from test_setups import PLACE, Installation, try_installation
from test_setups_lines import call_from_exchange, call_over_lines
from unit import Unit, main

HEADQUARTERS, BRANCH = "two-sites-headquarters.cfg", "two-sites-branch.cfg"


class Site(Installation):
    """One of the two, at 192.168.0.10. Its far end is the router to the other one, which stays as it is."""

    def __init__(self, unit):
        super().__init__(unit)
        other = Unit(self.other_kind)
        unit.closers.append(other.close)
        subprocess.run(f"ip link set sw1 netns {unit.far_end} name sw2", shell=True, check=True)
        with open(f"/proc/{unit.far_end}/ns/net") as network:
            Unit._enter(network.fileno())
        subprocess.run(f"""ip address add 192.168.0.1/32 dev sw1 && ip address add {self.other_router}/24 dev sw2 &&
            ip link set sw2 up && echo 1 >/proc/sys/net/ipv4/ip_forward""", shell=True, check=True)
        run_script(other, self.files, self.text(self.other_script))
        self.headquarters, self.branch = (unit, other) if self.script == HEADQUARTERS else (other, unit)
        for each in unit, other:
            each.do("EpServ.DtmfMapTimeoutInterDtmf=1000")  # So that it takes less time.

    @classmethod
    def text(cls, script=None):
        """The second line is the branch's."""
        return super().text(script).replace("[EpId=Port4].TargetAddress=1002", "[EpId=Port4].TargetAddress=1011")

    def wait_until_ready(self):
        for unit in self.headquarters, self.branch:
            unit.wait_for_phones()
            unit.wait_for_value("SipEp.GatewayStatus[Name=default].State", "Ready")

    def try_calls(self):
        headquarters, branch = self.headquarters, self.branch
        for number in "1001", "1011", "05551234", "112":
            self.stranger.dialog(number).invite()
        for caller, phone, number, called, other in (
                (headquarters, "Port1", 1002, headquarters, "Port2"), (headquarters, "Port1", 1014, branch, "Port4"),
                (branch, "Port1", 1012, branch, "Port2"), (branch, "Port3", 1002, headquarters, "Port2")):
            caller.do(f"{phone} lift", f"{phone} hears 350+440")
            called.events.forget()
            caller.do(f"{phone} dial {number}")
            self.answer(called, other, caller, phone)
        # The second one finds a line in use.
        call_over_lines(headquarters, headquarters, ("Port1", "05551234"), ("Port2", "112"))
        call_over_lines(headquarters, branch, ("Port1", "05551234"), ("Port2", "112"))
        for line, called in ("Port3", headquarters), ("Port4", branch):
            called.events.forget()
            call_from_exchange(headquarters, line)
            called.wait("Port1 shows 5551234")
            self.answer(called, "Port1", headquarters, line)
        assert self.is_stranger_ignored()

    @staticmethod
    def answer(called, phone, caller, line):
        called.wait(f"{phone} rings")
        called.do(f"{phone} lift")
        caller.do(f"{line} tone 1000")
        called.wait(f"{phone} hears 1000")
        caller.do(f"{line} hangup")
        called.do(f"{phone} hangup")


class Headquarters(Site):
    kind, script = "mixed", HEADQUARTERS
    values = {"Germany1": PLACE["Germany1"]}
    other_kind, other_script, other_router = "phones", BRANCH, "192.168.1.1"


class Branch(Site):
    kind, script = "phones", BRANCH
    values = {**Headquarters.values, "192.168.0.": "192.168.2.", "192.168.1.": "192.168.0."}
    other_kind, other_script, other_router = "mixed", HEADQUARTERS, "192.168.2.1"


class TwoSites(unittest.TestCase):
    def test_headquarters(self):
        try_installation(Headquarters)

    def test_branch(self):
        try_installation(Branch)


if __name__ == "__main__":
    main()
