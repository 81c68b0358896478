"""Calls with an exchange or a terminal that is plugged into Bri3, and that shares no code with the unit."""

import re
import unittest

from isdn_peer import (ALERTING, ANSWER, CONNECT, CONNECT_ACK, DISCONNECT, PROCEEDING, RELEASE, RELEASE_COMPLETE, RESTART,
                       RESTART_ACK, SETUP, BChannel, IsdnPeer)
from peers import SipPeer, Softphone
from unit import FAR_ADDRESS, UNIT_ADDRESS, Unit, main, wait_until

# Speech on B1 from 555 to 1001, and there are no more digits.
CALL = "04 03 80 90 a3  18 01 89  6c 05 21 81 35 35 35  70 05 81 31 30 30 31  a1"
NORMAL, BUSY, NOT_SELECTED = "08 02 80 90", "08 02 80 91", "08 02 80 9a"
ON_B2, WHOLE_LINE = "18 01 8a", "79 01 86"


def prepare(unit, exchange, bus):
    line = "Isdn.BasicRateInterface[Name=Bri3]"
    unit.set(f"{line}.EndpointType={'Te' if exchange else 'Nt'}",
             f"{line}.ConnectionType={'PointToMultiPoint' if bus else 'PointToPoint'}",
             "CRout.Route[Index=1].Destination=isdn-Bri3", "CRout.Route[Index=2].SourceCriteria=isdn-Bri3", "CRout.ApplyConfig")


def put_in_a_primary_rate_port(folder):
    """In place of the others, and under the name of Bri1: the board's own table knows no other."""
    ports = folder / "dev/userport/userport0"
    ports.write_text(re.sub(r"bri\[[1-3]\].*\n", "", ports.read_text()).replace("bri[0]", "pri[0]"))
    dsps = folder / "dev/dsp"
    (dsps / "dsp2").write_text((dsps / "dsp1").read_text())
    (folder / "dev/isdn/bri-0").write_text(
        "type=pri\nline_mode=E1 HDB3 CRC4\ntimeslot_first=1\ntimeslot_count=31\nD_channel=/dev/isdn/d-0\nD_channel_number=16\n" +
        "".join(f"dsp[{n}].device=/dev/dsp/dsp{n}\n" for n in range(3)))


def wait_for_links(unit, state):
    for table in ("PhysicalLinkInfo", "SignalingChannelInfo"):
        unit.wait_for_value(f"Isdn.{table}[InterfaceName=Bri3].State", state)


def wait_for_channels(unit, state):
    wait_until(lambda: [row["State"] for row in unit.table("Isdn.BearerChannelInfo")[4:6]] == [state] * 2,
               lambda: unit.do("Isdn.BearerChannelInfo"))


def plug_in(unit, exchange, bus):
    """On a point-to-point line the unit begins with a RESTART."""
    peer = IsdnPeer(unit, exchange, bus).connect()
    wait_for_links(unit, "Up")
    if not bus:
        peer.expect(RESTART)
        peer.send(ANSWER, RESTART_ACK, WHOLE_LINE)
    wait_for_channels(unit, "Idle")
    unit.wait_for_value("EpAdm.Endpoint[EpId=Bri3].OpState", "Enable")
    return peer


class IsdnPeers(unittest.TestCase):
    def test_an_exchange_on_a_link(self):
        self.talk(exchange=True, bus=False)

    def test_an_exchange_on_a_bus(self):
        self.talk(exchange=True, bus=True)

    def test_a_terminal_on_a_link(self):
        self.talk(exchange=False, bus=False)

    def test_a_terminal_on_a_bus(self):
        self.talk(exchange=False, bus=True)

    def talk(self, exchange, bus):
        with Unit("isdn") as unit:
            prepare(unit, exchange, bus)
            phone = Softphone(unit, user="1001", hz=600)
            channels = BChannel(unit, 1, hz=1000), BChannel(unit, 2, hz=400)
            peer = plug_in(unit, exchange, bus)

            peer.send(5, SETUP, CALL)
            phone.wait("CALL_INCOMING.*555")
            phone.do("accept", "CALL_ESTABLISHED")
            peer.expect(CONNECT, 5 | ANSWER)
            peer.send(5, CONNECT_ACK)
            channels[0].hears(600)
            phone.hears(1000)
            peer.send(5, DISCONNECT, NORMAL)
            peer.expect(RELEASE, 5 | ANSWER)
            peer.send(5, RELEASE_COMPLETE)
            phone.wait("CALL_CLOSED")
            wait_for_channels(unit, "Idle")

            peer.unplug()
            wait_for_links(unit, "Down")
            unit.wait_for_value("EpAdm.Endpoint[EpId=Bri3].OpState", "Disable")
            peer = plug_in(unit, exchange, bus)

            phone.do(f"dial sip:777@{UNIT_ADDRESS}")
            reference, elements = peer.expect(SETUP)
            self.assertIn("70 04 80 37 37 37", elements)
            for kind, elements in ((PROCEEDING, ON_B2), (ALERTING, ""), (CONNECT, "")):
                peer.send(reference | ANSWER, kind, elements)
            peer.expect(CONNECT_ACK, reference)
            channels[1].hears(600)
            phone.hears(400)

            peer.send(0, RESTART, WHOLE_LINE)
            self.assertEqual(peer.expect(RESTART_ACK), (ANSWER, WHOLE_LINE))
            phone.wait("CALL_CLOSED")
            wait_for_channels(unit, "Idle")

    def test_of_the_phones_on_a_bus_one_gets_the_call(self):
        with Unit("isdn") as unit:
            prepare(unit, exchange=False, bus=True)
            winner, loser, busy = (IsdnPeer(unit, exchange=False, bus=True).connect() for _ in range(3))
            unit.wait_for_value("EpAdm.Endpoint[EpId=Bri3].OpState", "Enable")

            call = SipPeer(unit).dialog().invite()
            reference = busy.expect(SETUP)[0]
            busy.send(reference | ANSWER, DISCONNECT, BUSY)
            busy.expect(RELEASE, reference)
            loser.send(loser.expect(SETUP, reference)[0] | ANSWER, ALERTING)
            call.peer.expect("180 INVITE")
            winner.expect(SETUP, reference)
            for kind in (ALERTING, CONNECT):
                winner.send(reference | ANSWER, kind)
            call.acknowledge()
            winner.expect(CONNECT_ACK, reference)
            self.assertEqual(loser.expect(RELEASE, reference)[1], NOT_SELECTED)

            call.bye()
            winner.expect(DISCONNECT, reference)
            winner.send(reference | ANSWER, RELEASE_COMPLETE)
            wait_for_channels(unit, "Idle")

    def test_the_phone_that_answers_brings_its_channel(self):
        with Unit("isdn") as unit:
            prepare(unit, exchange=False, bus=True)
            caller = Softphone(unit, user="1001")
            BChannel(unit, 1, hz=1000)
            first, winner = (IsdnPeer(unit, exchange=False, bus=True).connect() for _ in range(2))
            unit.wait_for_value("EpAdm.Endpoint[EpId=Bri3].OpState", "Enable")

            caller.do(f"dial sip:777@{UNIT_ADDRESS}")
            reference = first.expect(SETUP)[0]
            first.send(reference | ANSWER, ALERTING, ON_B2)
            unit.wait_for_value("Isdn.BearerChannelInfo[Index=Bri3/2].State", "InUse")
            winner.send(reference | ANSWER, ALERTING)
            winner.send(reference | ANSWER, CONNECT)
            caller.hears(1000)

    def test_a_primary_rate_line_carries_calls_and_names_in_each_protocol(self):
        with Unit("isdn", prepare=put_in_a_primary_rate_port) as unit:
            unit.set("CRout.Route[Index=2].SourceCriteria=isdn-Bri1", "CRout.ApplyConfig")
            peer = SipPeer(unit)
            signaling = "Isdn.SignalingChannel[InterfaceName=Bri1]"
            for protocol, name in (("Dss1", "7e"), ("Dms100", "28"), ("Ni2", "1c"), ("Ess5", "1c"), ("QSig", "1c")):
                unit.set(f"{signaling}.Protocol={protocol}", f"{signaling}.FacilityServicesEnable=Enable")
                exchange = IsdnPeer(unit, exchange=True, bus=False, port="bri-0", primary=True).connect()
                exchange.send(ANSWER, RESTART_ACK, exchange.expect(RESTART)[1])
                unit.wait_for_value("EpAdm.Endpoint[EpId=Bri1].OpState", "Enable")
                wait_until(lambda: unit.get("Isdn.BearerChannelInfo[Index=Bri1/30].State") == "Idle", protocol)

                # The exchange leads the call back, with the elements that it has got.
                call = peer.dialog(caller=f'"Ann" <sip:101@{FAR_ADDRESS}>').invite()
                reference, elements = exchange.expect(SETUP)
                self.assertRegex(elements, f"{name} .* 41 6e 6e", protocol)
                exchange.send(5, SETUP, elements.removesuffix(" a1") + " a1")
                invite = peer.expect("INVITE")
                self.assertIn('"Ann"', invite["From"], protocol)
                peer.accept(invite)
                exchange.expect(CONNECT, 5 | ANSWER)
                exchange.send(5, CONNECT_ACK)
                exchange.send(reference | ANSWER, CONNECT, "18 03 a9 83 9f")
                call.acknowledge()
                self.assertEqual(unit.get("Isdn.BearerChannelInfo[Index=Bri1/30].State"), "InUse", protocol)

                exchange.send(0, RESTART, WHOLE_LINE)
                for _ in range(2):
                    peer.answer(peer.expect("BYE"), 200)
                exchange.expect(RESTART_ACK)
                exchange.unplug()

    def test_an_exchange_that_lets_the_line_rest_between_calls(self):
        with Unit("isdn") as unit:
            prepare(unit, exchange=True, bus=False)
            phone = Softphone(unit, user="1001")
            plug_in(unit, exchange=True, bus=False).unplug()
            wait_for_links(unit, "Down")

            peer = IsdnPeer(unit, exchange=True, bus=False).connect()
            peer.send(5, SETUP, CALL)
            phone.wait("CALL_INCOMING.*555")
            phone.do("accept", "CALL_ESTABLISHED")
            peer.expect(CONNECT, 5 | ANSWER)

    def test_who_hides_from_those_whom_he_calls_is_known_to_the_exchange_alone(self):
        with Unit("isdn") as unit:
            prepare(unit, exchange=True, bus=False)
            exchange = plug_in(unit, exchange=True, bus=False)
            peer = SipPeer(unit)
            known, nobody = f'"Ann" <sip:101@{FAR_ADDRESS}>', "<sip:anonymous@anonymous.invalid>"
            for caller, headers, number in (
                    (known, ["Privacy: none"], "6c 05 00 80 31 30 31"),
                    (known, ["Privacy: critical; User"], "6c 05 00 a0 31 30 31"),
                    (nobody, ["Privacy: id", f"P-Asserted-Identity: {known}"], "6c 05 00 a0 31 30 31"),
                    (known, [f"Remote-Party-ID: {known};party=calling;privacy=full"], "6c 05 00 a0 31 30 31"),
                    (nobody, [], "6c 02 00 a0")):
                with self.subTest(headers=headers):
                    call = peer.dialog(caller=caller).invite(*headers)
                    reference, elements = exchange.expect(SETUP)
                    exchange.send(reference | ANSWER, RELEASE_COMPLETE, BUSY)
                    call.acknowledge(486)
                    self.assertIn(f"{number} 7", elements)
                    self.assertEqual("41 6e 6e" in elements, "Privacy: none" in headers)

    def test_a_restart_that_is_lost_with_its_link_leaves_the_line_open(self):
        with Unit("isdn") as unit:
            prepare(unit, exchange=True, bus=False)
            peer = IsdnPeer(unit, exchange=True, bus=False).connect()
            peer.expect(RESTART)
            peer.release_link()
            wait_for_channels(unit, "Idle")
            unit.wait_for_value("EpAdm.Endpoint[EpId=Bri3].OpState", "Enable")

            call = SipPeer(unit).dialog().invite()
            peer.send(peer.expect(SETUP)[0] | ANSWER, RELEASE_COMPLETE, BUSY)
            call.acknowledge(486)


if __name__ == "__main__":
    main()
