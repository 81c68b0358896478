"""Calls from and to the telephone network, on the unit that has two lines to it."""

import unittest

from peers import SipPeer
from unit import Unit, main


def start(unit, *settings):
    unit.set(*settings)
    unit.wait_for_phones()


class NetworkLines(unittest.TestCase):
    def test_a_caller_from_the_exchange_dials_on(self):
        with Unit("mixed") as unit:
            start(unit)
            unit.do("Port3 call 5551234", "Port3 hears 350+440")
            unit.do("Port3 dial 1001", "Port1 rings", "Port1 shows 5551234")
            unit.do("Port1 lift")
            unit.do("Port1 tone 1000", "Port3 hears 1000")
            unit.do("Port3 tone 1400", "Port1 hears 1400")
            unit.do("Port3 hangup", "Port1 hears 480+620")
            unit.wait_for_value("Pots.Line[Id=Port3].State", "Idle")

    def test_a_call_is_connected_after_its_last_digit(self):
        with Unit("mixed") as unit:
            start(unit)
            call = SipPeer(unit).dialog("09,5551234").invite()
            call.acknowledge()
            unit.wait("Port3 is dialled 95551234")
            call.bye()
            unit.wait_for_value("Pots.Line[Id=Port3].State", "Idle")

    def test_a_line_whose_cable_is_out_is_passed_over(self):
        with Unit("mixed") as unit:
            start(unit, "Pots.FxoLinkStateVerificationTimeout=1000", "EpServ.CallDtmfMapAllowed[Index=1].DtmfMap=0xxx")
            unit.do("Port3 unplug")
            unit.do("Port1 lift", "Port1 hears 350+440")
            unit.do("Port1 dial 0555", "Port4 is dialled 555")
            unit.do("Port4 lift")
            unit.do("Port4 tone 1000", "Port1 hears 1000")
            unit.wait_for_value("Pots.FxoLinkState[Id=Port3].LinkState", "Down")
            unit.do("Port3 plug")
            unit.wait_for_value("Pots.Line[Id=Port3].State", "Idle")


if __name__ == "__main__":
    main()
