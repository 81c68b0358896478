"""Calls from and to the telephone network, on the unit that has two lines to it."""

import socket
import subprocess
import unittest

from peers import SipPeer
from test_registrations import wait_for_registration
from test_scripts import listen_to_syslog
from unit import FAR_ADDRESS, PATIENCE, UNIT_ADDRESS, Unit, main, wait_until


def start(unit, *settings):
    unit.set(*settings)
    unit.wait_for_phones()


def lead_port3_to(number):
    """Its callers pay only when somebody answers."""
    return ("Pots.FxoAnsweringDelay[Id=Port3].WaitForCalleeToAnswer=Enable",
            "EpServ.EpSpecificAutoCall[EpId=Port3].EnableConfig=Enable", "EpServ.EpSpecificAutoCall[EpId=Port3].Enable=Enable",
            f"EpServ.EpSpecificAutoCall[EpId=Port3].TargetAddress={number}")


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
            start(unit, 'CRout.Route[Index=6].SourceCriteria="sip-default, sip-local"', "CRout.ApplyConfig")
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

    def test_an_emergency_call_needs_neither_cable_nor_registrar(self):
        with Unit("mixed") as unit:
            start(unit, f"SipEp.DefaultStaticRegistrarServerHost={FAR_ADDRESS}:0", "SipEp.UserAgent[EpId=Port1].Register=Enable",
                  "SipEp.InteropTransmissionTimeout=1")
            wait_for_registration(unit, "Unreachable")
            for cable in "sw0", "sw1":
                subprocess.run(["ip", "link", "set", cable, "down"], check=True)
            unit.wait_for_value("SipEp.GatewayStatus[Name=default].State", "Waiting for the network")
            unit.do("Port1 lift", "Port1 hears 350+440")
            unit.do("Port1 dial 0112", "Port3 is dialled 112")
            unit.do("Port3 lift")
            unit.do("Port1 tone 1000", "Port3 hears 1000")
            unit.do("Port3 tone 1400", "Port1 hears 1400")
            unit.do("Port2 lift", "Port2 hears 350+440")
            unit.do("Port2 dial 112#", "Port4 is dialled 112")

    def test_an_emergency_call_takes_any_line_that_is_free_and_else_the_provider(self):
        with Unit("mixed") as unit:
            start(unit, "CRout.Hunt[Index=2].Timeout=1", "CRout.ApplyConfig")  # A line dials for longer, and is not cut off.
            unit.do("Port3 call 5551234", "Port3 hears 350+440")
            unit.do("Port1 lift", "Port1 hears 350+440")
            unit.do("Port1 dial 112", "Port4 is dialled 112")
            unit.do("Port4 lift")
            unit.do("Port1 tone 1000", "Port4 hears 1000")
            unit.do("CRout.Hunt[Index=2].Timeout=0")
            unit.do("CRout.ApplyConfig")
            peer = SipPeer(unit)
            unit.do("Port2 lift", "Port2 hears 350+440")
            unit.do("Port2 dial 0112")
            self.assertIn("sip:112@", (invite := peer.expect("INVITE")).first)
            peer.accept(invite)

    def test_a_hunt_waits_for_no_provider_who_refuses_or_only_tries(self):
        with Unit("mixed") as unit:
            start(unit, 'CRout.Hunt[Index=2].Destinations="sip-default, sip-local"', "CRout.Hunt[Index=2].Timeout=5",
                  "CRout.ApplyConfig")
            peer = SipPeer(unit)
            unit.do("Port1 lift", "Port1 hears 350+440")
            unit.do("Port1 dial 112")
            self.assertIn("sip:112@", (invite := peer.expect("INVITE")).first)
            peer.answer(invite, 480)
            unit.wait("Port3 is dialled 112")
            unit.do("Port3 lift")
            unit.do("Port1 tone 1000", "Port3 hears 1000")
            unit.do("Port2 lift", "Port2 hears 350+440")
            unit.do("Port2 dial 112")
            peer.answer(peer.expect("INVITE"), 100)
            peer.expect("CANCEL")
            unit.wait("Port4 is dialled 112")
            unit.do("Port4 lift")
            unit.do("Port2 tone 1000", "Port4 hears 1000")

    def test_a_slow_provider_is_asked_again_when_no_line_can_be_had(self):
        with Unit("mixed") as unit:
            start(unit, 'CRout.Hunt[Index=2].Destinations="sip-default, sip-local"', "CRout.Hunt[Index=2].Timeout=1",
                  "Pots.FxoLinkStateVerificationTimeout=1000", "CRout.ApplyConfig")
            for line in "Port3", "Port4":
                unit.do(f"{line} unplug")
            peer = SipPeer(unit)
            invites = []
            for phone in "Port1", "Port2":  # While the second one's time runs out, the first one waits on.
                unit.do(f"{phone} lift", f"{phone} hears 350+440")
                unit.do(f"{phone} dial 112")
                peer.answer(first := peer.expect("INVITE"), 100)
                self.assertEqual(peer.expect("CANCEL")["Call-ID"], first["Call-ID"])
                peer.answer(first, 487)
                invites.append(peer.expect("INVITE"))
                peer.answer(invites[-1], 100)
            peer.answer(invites[0], 180)
            unit.wait("Port1 hears 440+480")
            peer.accept(invites[0])

    def test_a_line_whose_caller_is_gone_is_free(self):
        with Unit("mixed") as unit:
            start(unit, *lead_port3_to(1001))
            unit.do("Port3 call 5551234", "Port1 rings")
            unit.do("Port1 lift")
            unit.do("Port3 tone 1000", "Port1 hears 1000")
            unit.do("Port3 busytone 480+620 500")
            unit.wait_for_value("Pots.Line[Id=Port3].State", "Idle")
            unit.do("Port1 hangup")

            # The phone rings on until the line's next ring fails to come.
            wait_until(lambda: "error: Port3 is busy" not in unit.ask("Port3 call 5551234"), "Port3 is on hook")
            unit.wait("Port1 rings")
            unit.do("Port3 hangup")
            unit.do("Port1 lift")
            unit.wait_for_value("Pots.Line[Id=Port3].State", "Idle")
            unit.do("Port1 hangup")

            # There was none: the exchange was slow to take a call.
            unit.do("Port3 dialtone 0")
            unit.do("Port2 lift", "Port2 hears 350+440")
            unit.do("Port2 dial 05551234", "Port1 rings", "Port4 is dialled 5551234")
            unit.do("Port3 dialtone", "Port1 stops ringing")
            unit.wait_for_value("Pots.Line[Id=Port3].State", "Idle")

    def test_it_is_told_who_calls_now(self):
        with Unit("mixed") as unit:
            start(unit, *lead_port3_to(1001), "CRout.Route[Index=7].Destination=sip-default", "CRout.ApplyConfig")
            peer = SipPeer(unit)
            for caller, user in (5551234, 5551234), ("private", "anonymous"), (5556789, 5556789), ("unknown", "anonymous"):
                unit.do(f"Port3 call {caller}")
                self.assertIn(f"sip:{user}@", (invite := peer.expect("INVITE"))["From"])
                peer.answer(invite, 180)
                unit.do("Port3 hangup")  # The line has no other sign of it than the silence after its ring.

    def test_a_call_that_can_never_go_out_is_told(self):
        with Unit("mixed") as unit:
            syslog = listen_to_syslog(unit)
            start(unit)
            unit.do("CRout.Route[Index=2].Destination=hunt-Network")
            self.assertIn("Not all sources can call", unit.get("CRout.Route[Index=2].ConfigStatus"))
            unit.do("CRout.ApplyConfig")
            unit.do("Port1 lift", "Port1 hears 350+440")
            unit.do("Port1 dial 05551234", "Port1 hears 480+620")
            syslog.take("A call from fxs-Port1 to fxo-Port3 was refused: analog lines call SIP gateways only")

            unit.do("Port1 hangup")
            unit.set("CRout.Route[Index=2].Destination=sip-lokal", "CRout.ApplyConfig")
            unit.do("Port1 lift", "Port1 hears 350+440")
            unit.do("Port1 dial 05551234", "Port1 hears 480+620")
            syslog.take("A call from fxs-Port1 to sip-lokal was refused: no such line or gateway")

            unit.do("Port1 hangup")
            unit.do("CRout.Route[Index=2].Destination=hunt-network")
            self.assertIn("does not exist", unit.get("CRout.Route[Index=2].ConfigStatus"))
            unit.do("CRout.ApplyConfig")
            unit.do("Port1 lift", "Port1 hears 350+440")
            unit.do("Port1 dial 05551234", "Port1 hears 480+620")
            syslog.take("A call from fxs-Port1 to hunt-network was refused")

    def test_a_stranger_gets_no_line(self):
        with Unit("mixed") as unit:
            start(unit)
            stranger = SipPeer(unit)
            for number in "0900123", "09,00123":
                stranger.dialog(number).invite().acknowledge(404)
            with socket.socket(type=socket.SOCK_DGRAM) as knocking, self.assertRaises(ConnectionRefusedError):
                knocking.settimeout(PATIENCE)
                knocking.connect((UNIT_ADDRESS, 5070))
                knocking.send(b"?")
                knocking.recv(1)
            unit.do("Port4 call 5551234", "Port4 hears 350+440")
            unit.do("Port4 dial 0900123", "Port4 hears 480+620")

            # Nor by sending a phone there that has answered him.
            call = stranger.dialog("1002").invite()
            unit.wait("Port2 rings")
            unit.do("Port2 lift")
            call.acknowledge()
            call.request("REFER", "Refer-To: <sip:0900123@127.0.0.1:5070>")
            while "SIP/2.0 100" in (notify := stranger.expect("NOTIFY")).body:
                stranger.answer(notify, 200)
            self.assertIn("SIP/2.0 500", notify.body)

    def test_a_caller_transfers_phones_to_phones_only(self):
        with Unit("mixed") as unit:
            start(unit, 'CRout.Route[Index=5].SourceCriteria="sip-default, sip-local"', "CRout.ApplyConfig")
            peer = SipPeer(unit)
            call = peer.dialog("1002").invite()
            unit.wait("Port2 rings")
            unit.do("Port2 lift")
            call.acknowledge()
            call.request("REFER", f"Refer-To: <sip:05551234@{UNIT_ADDRESS}>")
            while "SIP/2.0 100" in (notify := peer.expect("NOTIFY")).body:
                peer.answer(notify, 200)
            peer.answer(notify, 200)
            self.assertRegex(notify.body, "SIP/2.0 [45]")
            call.request("REFER", f"Refer-To: <sip:1001@{UNIT_ADDRESS}>")
            unit.wait("Port1 rings")


if __name__ == "__main__":
    main()
