"""What a country changes on the lines: tones, the way of the caller's identity, and the exchange's dial tone."""

import unittest

from peers import SipPeer
from unit import FAR_ADDRESS, Unit, main


def move_to(unit, country, dial_tone, *settings):
    """A line takes no call before it can give dial tone."""
    unit.set(f"TelIf.CountrySelection={country}", *settings)
    unit.wait_for_phones()
    unit.wait_for_value("SipEp.GatewayStatus[Name=default].State", "Ready")
    unit.do("Port2 lift", f"Port2 hears {dial_tone}")
    unit.do("Port2 hangup")


def let_strangers_out(unit):
    """Over the network lines."""
    unit.set('CRout.Route[Index=5].SourceCriteria="sip-default, sip-local"', "CRout.ApplyConfig")


def be_called(unit, peer, *events):
    unit.events.forget()
    call = peer.dialog(caller=f'"Ada" <sip:555@{FAR_ADDRESS}>').invite()
    unit.wait("Port1 rings", *events)
    call.request("CANCEL")
    call.acknowledge(487)


class Countries(unittest.TestCase):
    def test_the_lines_work_in_another_country(self):
        with Unit("mixed") as unit:
            let_strangers_out(unit)
            peer = SipPeer(unit)
            for country, dial_tone in ("Brazil1", "430"), ("Italy1", "430"), ("China1", "450"):
                move_to(unit, country, dial_tone)
                be_called(unit, peer, "Port1 shows 555")
                unit.wait_for_phones()
                call = peer.dialog("0123").invite()
                call.acknowledge()
                call.bye()

    def test_the_tone_that_alerts_a_phone_is_not_lost_to_the_callers_ringback(self):
        with Unit() as unit:
            move_to(unit, "Uk1", "350+440", "Pots.FxsInbandRingback=Enable")
            self.assertEqual("f1=350:-22,f2=440:-22,s1=on:f1:f2", unit.get("TelIf.CountryToneStatus[Tone=Dial].Pattern"))
            be_called(unit, SipPeer(unit), "Port1 shows 555 Ada")

    def test_a_call_is_refused_without_the_exchanges_dial_tone(self):
        with Unit("mixed") as unit:
            let_strangers_out(unit)
            move_to(unit, "NorthAmerica1", "350+440", "Pots.FxoDialToneDetectionTimeout=1300")
            unit.do("Port3 dialtone 0")
            unit.do("Port4 dialtone 425")
            unit.wait_for_phones()
            SipPeer(unit).dialog("0123").invite().acknowledge(503)


if __name__ == "__main__":
    main()
