"""The unit between a PBX, which is plugged into Bri3, and an exchange that is plugged into Bri4."""

import select
import unittest

from isdn_peer import ANSWER, CONNECT, DISCONNECT, PROCEEDING, RELEASE, RELEASE_COMPLETE, SETUP, BChannel, IsdnPeer
from peers import SipPeer, Softphone
from unit import Unit, main, wait_until

TO_112 = "04 03 80 90 a3  70 05 81 31 31 32 23  a1"  # With a # at the end.
TO_PBX = "04 03 80 90 a3  18 01 8a  70 03 81 31 30  a1"
NORMAL, BUSY = "08 02 80 90", "08 02 80 91"
NO_CHANNEL_WITH_TONE = "08 02 80 a2  1e 02 82 88"
DIGITS_112 = "70 04 81 31 31 32"


HUNT = ("CRout.InsertHunt", "CRout.Hunt[Index=1].Name=out", 'CRout.Hunt[Index=1].Destinations="isdn-Bri4, sip-default"',
        "CRout.Route[Index=1].Destination=hunt-out")


class Office:
    def __init__(self, unit, *settings):
        unit.set("Isdn.BasicRateInterface[Name=Bri3].EndpointType=Nt",
                 "CRout.Route[Index=1].SourceCriteria=isdn-Bri3", "CRout.Route[Index=1].Destination=isdn-Bri4",
                 "CRout.Route[Index=2].SourceCriteria=isdn-Bri4", "CRout.Route[Index=2].Destination=isdn-Bri3",
                 "CRout.Route[Index=2].SignalingProperties=", *settings, "CRout.ApplyConfig")
        self.pbx = IsdnPeer(unit, exchange=False, bus=True, port="bri-2").connect()
        self.exchange = IsdnPeer(unit, exchange=True, bus=True, port="bri-3").connect()
        for line in ("Bri3", "Bri4"):
            unit.wait_for_value(f"EpAdm.Endpoint[EpId={line}].OpState", "Enable")


class IsdnOffice(unittest.TestCase):
    def test_112_goes_out_after_the_exchange_has_let_the_line_rest(self):
        with Unit("isdn") as unit:
            office = Office(unit)
            for reference, later in ((1, False), (2, True)):
                office.exchange.let_the_line_rest()
                if later:
                    wait_until(office.exchange.up.is_set, "the unit asks for the line")
                office.pbx.send(reference, SETUP, TO_112)
                call, elements = office.exchange.expect(SETUP)
                self.assertIn(DIGITS_112, elements)
                office.exchange.send(call | ANSWER, RELEASE_COMPLETE, NORMAL)
                office.pbx.expect(DISCONNECT, reference | ANSWER)
                office.pbx.send(reference, RELEASE)
                office.pbx.expect(RELEASE_COMPLETE, reference | ANSWER)

    def test_a_hunt_goes_on_when_the_exchange_disconnects(self):
        with Unit("isdn") as unit:
            office = Office(unit, *HUNT)
            Softphone(unit, "112", account=";answermode=auto")
            office.pbx.send(1, SETUP, TO_112)
            call, _ = office.exchange.expect(SETUP)
            office.exchange.send(call | ANSWER, PROCEEDING, "18 01 89")
            office.exchange.send(call | ANSWER, DISCONNECT, NO_CHANNEL_WITH_TONE)
            office.exchange.expect(RELEASE, call)
            office.pbx.expect(CONNECT, 1 | ANSWER)
            BChannel(unit, 1, 1000).hears(600)

    def test_a_hunt_goes_on_when_the_exchange_only_has_the_call(self):
        with Unit("isdn") as unit:
            office = Office(unit, *HUNT, "CRout.Hunt[Index=1].Timeout=1")
            phone = Softphone(unit, "112", account=";answermode=auto")
            channel = BChannel(unit, 1, 1000)
            office.pbx.send(1, SETUP, TO_112)
            call, _ = office.exchange.expect(SETUP)
            office.exchange.send(call | ANSWER, PROCEEDING, "18 01 89")
            office.exchange.expect(DISCONNECT, call)
            office.pbx.expect(CONNECT, 1 | ANSWER)
            channel.hears(600)
            phone.hears(1000)

    def test_nobody_is_called_for_who_has_hung_up(self):
        with Unit("isdn") as unit:
            office = Office(unit, *HUNT)
            peer = SipPeer(unit)
            office.pbx.send(1, SETUP, TO_112)
            call, _ = office.exchange.expect(SETUP)
            office.pbx.send(1, DISCONNECT, NORMAL)
            office.exchange.expect(DISCONNECT, call)
            office.exchange.send(call | ANSWER, RELEASE, NO_CHANNEL_WITH_TONE)
            office.pbx.expect(RELEASE, 1 | ANSWER)
            self.assertFalse(select.select([peer.socket], (), (), 0)[0])

    def test_a_full_pbx_is_busy_for_the_exchange_and_lets_a_hunt_go_on(self):
        with Unit("isdn") as unit:
            office = Office(unit, "Isdn.BasicRateInterface[Name=Bri3].MaxActiveCalls=1")
            office.pbx.send(1, SETUP, TO_112)
            office.exchange.expect(SETUP)
            office.exchange.send(5, SETUP, TO_PBX)
            self.assertEqual(office.exchange.expect(DISCONNECT, 5 | ANSWER)[1], BUSY)
            office.exchange.send(5, RELEASE)

            peer = SipPeer(unit)
            unit.set("CRout.InsertHunt", "CRout.Hunt[Index=1].Name=pbx",
                     'CRout.Hunt[Index=1].Destinations="isdn-Bri3, sip-default"',
                     "CRout.Route[Index=2].Destination=hunt-pbx", "CRout.ApplyConfig")
            office.exchange.send(6, SETUP, TO_PBX)
            peer.expect("INVITE")


if __name__ == "__main__":
    main()
