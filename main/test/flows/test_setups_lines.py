"""The scripts of board/setups for units with lines to the exchange. A stranger gets none of them."""

import os
import signal
import subprocess
import unittest

from isdn_peer import (ANSWER, CONNECT, CONNECT_ACK, DISCONNECT, INFORMATION, PROCEEDING, RELEASE, RELEASE_COMPLETE,
                       SETUP, IsdnPeer)
from peers import Proxy, SipPeer, Softphone
from test_setups import Installation, try_installation
from unit import FAR_ADDRESS, UNIT_ADDRESS, main, wait_until

SERVER = "192.168.0.12"
NORMAL, BUSY, NO_CHANNEL = "08 02 80 90", "08 02 80 91", "08 02 80 a2"
TO_5551234, TO_112 = "70 08 81 35 35 35 31 32 33 34", "70 04 81 31 31 32"


class AtProvider(Installation):
    """The provider's customers answer by themselves."""

    def __init__(self, unit):
        super().__init__(unit)
        Proxy(unit)
        self.provider = unit.programs[-1].process
        self.outside = Softphone(unit, "5551234", 5080, 600, FAR_ADDRESS, account=";answermode=auto", twins={"112": 900})


class Shop(AtProvider):
    kind = "mixed"
    script = "shop.cfg"
    # A telephone takes the calls of the second line.
    values = {**AtProvider.values, "Timeout=15": "Timeout=5", "[EpId=Port4].TargetAddress=200": "[EpId=Port4].TargetAddress=1002"}

    def __init__(self, unit):
        super().__init__(unit)
        subprocess.run(f"ip address add {SERVER}/32 dev sw1", shell=True, check=True)
        self.server = SipPeer(unit, address=SERVER)
        unit.do("EpServ.DtmfMapTimeoutInterDtmf=1000")  # So that it takes less time.

    def try_calls(self):
        unit = self.unit
        for number in "1001", "4930123", "0900123":
            self.stranger.dialog(number).invite()
        self.call_out("Port1", 5551234, 600)
        self.outside.do(f"dial sip:4930123@{FAR_ADDRESS}")
        unit.wait("Port1 rings", "Port2 rings")
        unit.do("Port2 lift", "Port2 hears 600")
        self.outside.do(f"transfer sip:0900123@{UNIT_ADDRESS}", "TRANSFER_FAILED")
        self.hang_up("Port2")

        self.call_112_while_the_lines_are_busy()
        call_from_exchange(unit, "Port4")
        unit.wait("Port2 rings")
        unit.do("Port4 hangup")
        call_from_exchange(unit, "Port3")
        invite = self.server.expect("INVITE")
        assert "sip:200@" in invite.first and "sip:5551234@" in invite["From"], invite.first
        self.server.accept(invite)
        unit.do("Port3 hangup")
        self.server.answer(self.server.expect("BYE"), 200)

        os.killpg(self.provider.pid, signal.SIGSTOP)
        call_over_lines(unit, unit, ("Port1", 5551234), ("Port2", 112))
        os.killpg(self.provider.pid, signal.SIGCONT)
        # The unit has found him silent, and calls over the lines until its next keep-alive.
        state = lambda: unit.get("SipEp.GatewayStatus[Name=default].State")
        wait_until(lambda: state() == "Ready", state, 60)
        assert self.is_stranger_ignored()

    def call_112_while_the_lines_are_busy(self):
        self.unit.do("Port1 lift", "Port1 hears 350+440")
        calls = []
        for number, line in ("5556789", "Port3"), ("112", "Port4"):
            calls.append(self.server.dialog(number).invite())
            calls[-1].acknowledge()
            self.unit.wait(f"{line} is dialled {number}")
        self.unit.do("Port1 dial 1122", "Port1 hears 900")  # One key too many.
        for call in calls:
            call.bye()
        self.hang_up("Port1")


class Company(AtProvider):
    kind = "isdn"
    script = "company.cfg"
    values = {**AtProvider.values, "Timeout=15": "Timeout=2"}

    def wait_until_ready(self):
        self.wait_for_registrations()

    def try_calls(self):
        for number in "10", "4930123", "0900123":
            self.stranger.dialog(number).invite()
        self.pbx = IsdnPeer(self.unit, exchange=False, bus=True, port="bri-2").connect()
        self.exchange = IsdnPeer(self.unit, exchange=True, bus=True, port="bri-3").connect()
        for line in "Bri3", "Bri4":
            self.unit.wait_for_value(f"EpAdm.Endpoint[EpId={line}].OpState", "Enable")

        # The PBX calls as 123. The exchange is asked first, and told whom to hide.
        shown, hidden = "6c 05 21 81 31 32 33", "6c 05 21 a1 31 32 33"
        self.call_out_twice(1, shown, TO_5551234, NO_CHANNEL, "4930123")
        self.call_out_twice(2, hidden, TO_5551234, NO_CHANNEL, "anonymous")
        self.call_out_twice(3, hidden, TO_112, NORMAL, "4930123")
        self.call_out_twice(4, hidden, TO_112, None, "4930123")

        self.exchange.send(5, SETUP, "04 03 80 90 a3  18 01 8a  70 03 81 31 30  a1")
        self.refuse_at_the_pbx("31 30")
        self.exchange.expect(DISCONNECT, 5 | ANSWER)
        self.exchange.send(5, RELEASE)
        self.be_called_and_transferred()
        for line in self.pbx, self.exchange:
            line.unplug()
        assert self.is_stranger_ignored()

    def call_out_twice(self, reference, caller, called, refusal, seen):
        """The exchange refuses the call, or only has it, and the provider's customer sees who calls."""
        self.pbx.send(reference, SETUP, f"04 03 80 90 a3 {caller} {called}")
        self.pbx.send(reference, INFORMATION, "a1" if called == TO_5551234 else "70 02 81 32")  # One key too many.
        call, elements = self.exchange.expect(SETUP)
        assert caller in elements and called in elements, elements
        self.outside.events.forget()
        self.exchange.send(call | ANSWER, *((RELEASE_COMPLETE, refusal) if refusal else (PROCEEDING, "18 01 89")))
        self.outside.wait(f"CALL_ESTABLISHED.*sip:{seen}@")
        self.pbx.expect(CONNECT, reference | ANSWER)
        self.pbx.send(reference, CONNECT_ACK)
        self.hang_up_at_the_pbx(reference)
        self.outside.wait("CALL_CLOSED")

    def hang_up_at_the_pbx(self, reference):
        self.pbx.send(reference, DISCONNECT, NORMAL)
        self.pbx.expect(RELEASE, reference ^ ANSWER)
        self.pbx.send(reference, RELEASE_COMPLETE)

    def refuse_at_the_pbx(self, number):
        call, elements = self.pbx.expect(SETUP)
        assert f"{number} a1" in elements, elements
        self.pbx.send(call | ANSWER, RELEASE_COMPLETE, BUSY)

    def be_called_and_transferred(self):
        """By somebody outside. The number that costs is asked of the PBX, not of the exchange."""
        self.outside.do(f"dial sip:4930123@{FAR_ADDRESS}")
        call, elements = self.pbx.expect(SETUP)
        assert "34 39 33 30 31 32 33 a1" in elements, elements
        self.pbx.send(call | ANSWER, CONNECT)
        self.outside.wait("CALL_ESTABLISHED")
        self.outside.do(f"transfer sip:0900123@{UNIT_ADDRESS}")
        self.refuse_at_the_pbx("30 39 30 30 31 32 33")
        self.outside.wait("TRANSFER_FAILED")
        self.hang_up_at_the_pbx(call | ANSWER)


def call_over_lines(headquarters, unit, *calls):
    """Two phones of the unit at once: each gets a line of headquarters, maybe with a 0, and is heard there."""
    headquarters.wait_for_phones()
    for phone, _ in calls:
        unit.do(f"{phone} lift", f"{phone} hears 350+440")
    headquarters.events.forget()
    for phone, number in calls:
        unit.do(f"{phone} dial {number}")
    for phone, number in calls:
        line = headquarters.events.take(f"^(Port[34]) is dialled {str(number).removeprefix('0')}$")[1]
        headquarters.do(f"{line} lift")
        unit.do(f"{phone} tone 1000")
        headquarters.wait(f"{line} hears 1000")
    for phone, _ in calls:
        unit.do(f"{phone} hangup")
    headquarters.wait_for_phones()


def call_from_exchange(unit, line):
    """It falls back a moment after it has become idle."""
    wait_until(lambda: not unit.ask(f"{line} call 5551234"), f"{line} takes calls")


class SetupsWithLines(unittest.TestCase):
    def test_shop(self):
        try_installation(Shop)

    def test_company(self):
        try_installation(Company)


if __name__ == "__main__":
    main()
