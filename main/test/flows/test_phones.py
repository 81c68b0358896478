"""What a user does with a phone beyond a plain call: tones, two calls at once, transfers, conferences and service codes."""

import itertools
import unittest

from peers import SipPeer, Softphone
from unit import UNIT_ADDRESS, Unit, main

DIAL, RINGBACK, BUSY = "350+440", "440+480", "480+620"


def start(unit, *settings):
    """7 and a digit is a whole number, which goes to the far end."""
    unit.set('EpServ.CallDtmfMapAllowed[Index=1].DtmfMap="(100x|7x)"', *settings)
    unit.wait_for_phones()


def wait_for_rest(unit):
    unit.wait_for_value("Pots.Line[Id=Port1].State", "Idle")


def connect(unit, caller, callee):
    """The caller hears dial tone already. Each of the two then speaks a tone of his own."""
    unit.do(f"Port{caller} dial 100{callee}", f"Port{callee} rings")
    unit.do(f"Port{callee} lift")
    talk(unit, caller, callee)


def talk(unit, *ports, tones=itertools.cycle(range(1200, 2000, 40))):
    """Each in turn is heard by all the others. A tone that came back soon would be taken for a cadence."""
    for port in ports:
        hz = next(tones)
        unit.do(f"Port{port} tone {hz}", *(f"Port{other} hears {hz}" for other in ports if other != port))
        unit.do(f"Port{port} tone 0")


def call_two(unit):
    """Port1 holds Port2 and talks with Port3."""
    unit.do("Port1 lift", f"Port1 hears {DIAL}")
    connect(unit, 1, 2)
    unit.do("Port1 flash", f"Port1 hears {DIAL}")
    connect(unit, 1, 3)


def hold_party_outside(unit, peer):
    """He has called Port1, which may dial now. Answers his dialog."""
    held = peer.dialog().invite()
    unit.wait("Port1 rings")
    unit.do("Port1 lift")
    held.acknowledge()
    unit.do("Port1 flash")
    peer.accept(peer.expect("INVITE"), peer.sdp("0", "a=recvonly"))
    unit.wait(f"Port1 hears {DIAL}")
    return held


class Phones(unittest.TestCase):
    def test_a_script_that_begins_with_the_unit_loses_no_key(self):
        with Unit() as unit:
            unit.do("Port1 lift\nPort1 dial 1002", "Port2 rings")

    def test_a_caller_hears_how_his_call_fares(self):
        with Unit() as unit:
            start(unit)
            peer = SipPeer(unit)
            for status, tone in (486, BUSY), (404, "950"), (503, BUSY):
                unit.do("Port1 lift", f"Port1 hears {DIAL}")
                unit.do("Port1 dial 71")
                invite = peer.expect("INVITE")
                peer.answer(invite, 180)
                unit.wait(f"Port1 hears {RINGBACK}")
                unit.events.forget()
                peer.answer(invite, 183, body=peer.sdp())
                unit.wait("Port1 hears silence")
                peer.answer(invite, status)
                unit.wait(f"Port1 hears {tone}")
                unit.do("Port1 hangup")
                wait_for_rest(unit)

    def test_a_waiting_caller_who_gives_up_leaves_nothing_behind(self):
        with Unit() as unit:
            start(unit, "EpServ.DefaultForwardNoAnswerEnable=Enable", "EpServ.DefaultForwardNoAnswerTimeout=3000")
            peer = SipPeer(unit)
            unit.do("Port1 lift", f"Port1 hears {DIAL}")
            connect(unit, 1, 2)
            unit.set("EpServ.ForwardNoAnswerConfig[EpId=Port1].ForwardingAddress=777",
                     "EpServ.ForwardNoAnswerConfig[EpId=Port1].Activation=Active")
            call = peer.dialog().invite()
            peer.expect("180 INVITE")
            call.request("CANCEL")
            call.acknowledge(487)
            self.assertIn("sip:777@", peer.dialog().invite().acknowledge(302)["Contact"])
            talk(unit, 1, 2)

    def test_a_held_party_rings_back(self):
        with Unit() as unit:
            start(unit)
            unit.do("Port1 lift", f"Port1 hears {DIAL}")
            connect(unit, 1, 2)
            unit.do("Port1 flash", f"Port1 hears {DIAL}")
            unit.do("Port1 hangup", "Port1 rings")
            unit.do("Port1 lift")
            talk(unit, 1, 2)

    def test_a_flash_swaps_two_callers(self):
        with Unit() as unit:
            start(unit)
            unit.do("Port2 lift", f"Port2 hears {DIAL}")
            connect(unit, 2, 1)
            unit.do("Port3 lift", f"Port3 hears {DIAL}")
            unit.do("Port3 dial 1001", f"Port3 hears {RINGBACK}")
            for other in 3, 2, 3:
                unit.do("Port1 flash")
                talk(unit, 1, other)
            unit.do("Port3 hangup", f"Port1 hears {BUSY}")
            unit.do("Port1 flash")
            talk(unit, 1, 2)

    def test_hanging_up_transfers(self):
        with Unit() as unit:
            start(unit)
            call_two(unit)
            unit.do("Port1 hangup")
            wait_for_rest(unit)
            talk(unit, 2, 3)

    def test_a_phone_that_was_called_transfers_too(self):
        with Unit() as unit:
            start(unit)
            unit.do("Port2 lift", f"Port2 hears {DIAL}")
            connect(unit, 2, 1)
            unit.do("Port1 flash", f"Port1 hears {DIAL}")
            connect(unit, 1, 3)
            unit.do("Port1 hangup")
            wait_for_rest(unit)
            talk(unit, 2, 3)

    def test_hanging_up_transfers_to_phones_that_still_ring(self):
        with Unit() as unit:
            start(unit, "CRout.InsertHunt", "CRout.Hunt[Index=1].Name=both", "CRout.Hunt[Index=1].SelectionAlgorithm=Simultaneous",
                  'CRout.Hunt[Index=1].Destinations="fxs-Port3, fxs-Port4"', "CRout.Route[Index=6].Destination=hunt-both", "CRout.ApplyConfig")
            for number in 1003, 1004:
                unit.do("Port1 lift", f"Port1 hears {DIAL}")
                connect(unit, 1, 2)
                unit.do("Port1 flash", f"Port1 hears {DIAL}")
                unit.do(f"Port1 dial {number}", "Port3 rings", f"Port1 hears {RINGBACK}")
                unit.do("Port1 hangup", f"Port2 hears {RINGBACK}")
                unit.do("Port3 lift")
                talk(unit, 2, 3)
                for port in 2, 3:
                    unit.do(f"Port{port} hangup")
                wait_for_rest(unit)

    def test_a_lock_that_waits_for_calls_leaves_phones_their_calls(self):
        with Unit() as unit:
            start(unit)
            call_two(unit)
            unit.do("EpAdm.Endpoint[EpId=Port2].Lock=Lock")
            unit.do("EpAdm.UnitLock")
            unit.do("Port1 hangup")
            wait_for_rest(unit)
            talk(unit, 2, 3)
            unit.do("Port4 lift", f"Port4 hears {DIAL}")
            connect(unit, 4, 1)
            for port in range(1, 5):
                unit.do(f"Port{port} hangup")
            unit.wait_for_value("EpAdm.UnitAdminState", "Locked")

    def test_an_outside_party_is_handed_to_a_colleague(self):
        with Unit() as unit:
            start(unit)
            outside = Softphone(unit, "71")

            def call_out():
                unit.do("Port1 dial 71")
                outside.wait("CALL_INCOMING")
                outside.do("accept", "CALL_ESTABLISHED")
                unit.wait("Port1 hears 600")

            def is_handed_over():
                wait_for_rest(unit)
                unit.do("Port3 tone 1000")
                outside.hears(1000)
                outside.do("hangup", "CALL_CLOSED")
                unit.wait(f"Port3 hears {BUSY}")
                unit.do("Port3 tone 0")
                unit.do("Port3 hangup")
                unit.wait_for_phones()

            outside.do(f"dial sip:1001@{UNIT_ADDRESS}", "CALL_RINGING")
            unit.wait("Port1 rings")
            unit.do("Port1 lift", "Port1 hears 600")
            unit.do("Port1 flash", f"Port1 hears {DIAL}")
            connect(unit, 1, 3)
            unit.do("Port1 flash", "Port3 hears 600")
            unit.do("Port1 hangup")
            is_handed_over()

            unit.do("Port1 lift", f"Port1 hears {DIAL}")
            call_out()
            unit.do("Port1 flash", f"Port1 hears {DIAL}")
            unit.do("Port1 dial 1003", "Port3 rings")
            unit.do("Port1 hangup")
            unit.do("Port3 lift", "Port3 hears 600")
            is_handed_over()

            unit.do("Port3 lift", f"Port3 hears {DIAL}")
            connect(unit, 3, 1)
            unit.do("Port1 flash", f"Port1 hears {DIAL}")
            call_out()
            unit.do("Port1 hangup", "Port3 hears 600")
            is_handed_over()

    def test_who_calls_a_forwarded_phone_is_forwarded(self):
        with Unit() as unit:
            start(unit, "EpServ.DefaultForwardUnconditionalEnable=Enable",
                  *(f"EpServ.ForwardUnconditionalConfig[EpId={port}].{cell}" for port, number in (("Port2", 1003), ("Port3", 77))
                    for cell in (f"ForwardingAddress={number}", "Activation=Active")))
            peer = SipPeer(unit)
            unit.do("Port1 lift", f"Port1 hears {DIAL}")
            unit.do("Port1 dial 1002")
            self.assertIn("sip:77@", peer.expect("INVITE").first)

        # The routes are those of the phone: who comes from the exchange has none of his own.
        with Unit("mixed") as unit:
            unit.set("EpServ.DefaultForwardUnconditionalEnable=Enable", *(
                f"EpServ.ForwardUnconditionalConfig[EpId=Port1].{cell}" for cell in ("ForwardingAddress=77", "Activation=Active")))
            unit.wait_for_phones()
            peer = SipPeer(unit)
            unit.do("Port3 call 5551234", f"Port3 hears {DIAL}")
            unit.do("Port3 dial 1001")
            self.assertIn("sip:77@", peer.expect("INVITE").first)

    def test_a_refused_transfer_rings_back(self):
        with Unit() as unit:
            start(unit)
            peer = SipPeer(unit)
            held = hold_party_outside(unit, peer)
            unit.do("Port1 dial 72")
            target = peer.accept(peer.expect("INVITE"))
            unit.do("Port1 hangup")
            peer.answer(peer.expect("REFER"), 603)
            unit.wait("Port1 rings")
            bye = peer.expect("BYE")
            self.assertEqual(target.call_id, bye["Call-ID"])
            peer.answer(bye, 200)
            held.bye()
            unit.wait("Port1 stops ringing")

    def test_a_party_who_waits_for_a_colleague_outlasts_the_next_call_and_comes_back_to_who_lifts(self):
        with Unit() as unit:
            start(unit)
            peer = SipPeer(unit)
            held = hold_party_outside(unit, peer)
            unit.do("Port1 dial 1002", "Port2 rings")
            unit.do("Port1 hangup")
            peer.dialog().invite().acknowledge(486)
            unit.do("Port1 lift", "Port2 stops ringing")
            peer.accept(peer.expect("INVITE"))
            held.bye()
            unit.wait(f"Port1 hears {BUSY}")

    def test_a_party_who_is_put_through_follows_a_phone_that_forwards_as_nobody_answers(self):
        with Unit() as unit:
            start(unit, "EpServ.DefaultForwardNoAnswerEnable=Enable", "EpServ.DefaultForwardNoAnswerTimeout=3000",
                  *(f"EpServ.ForwardNoAnswerConfig[EpId=Port2].{cell}" for cell in ("ForwardingAddress=77", "Activation=Active")))
            peer = SipPeer(unit)
            hold_party_outside(unit, peer)
            unit.do("Port1 dial 1002", "Port2 rings")
            unit.do("Port1 hangup")
            peer.accept(peer.expect("INVITE"))
            self.assertIn("sip:77@", peer.expect("REFER")["Refer-To"])

    def test_three_confer(self):
        with Unit() as unit:
            start(unit)
            call_two(unit)
            unit.do("Port1 flash")
            talk(unit, 2, 1, 3)
            unit.do("Port1 tone 400")
            unit.do("Port2 tone 600")
            unit.do("Port3 tone 900", "Port1 hears 600+900", "Port2 hears 400+900")
            unit.do("Port3 hangup", "Port2 hears 400")
            unit.do("Port2 tone 0")
            talk(unit, 1, 2)

    def test_digits_take_a_conference_apart_and_hand_it_over(self):
        with Unit() as unit:
            start(unit, "Pots.FxsServiceActivation=FlashHookAndDigit")
            call_two(unit)
            for digit, talkers in ("3", (2, 1, 3)), ("2", (1, 3)), ("3", (2, 1, 3)), ("4", (2, 3)):
                unit.do("Port1 flash", f"Port1 hears {DIAL}")
                unit.do(f"Port1 dial {digit}")
                talk(unit, *talkers)

    def test_an_outside_party_who_is_left_to_a_colleague_by_a_conference_may_fax(self):
        with Unit() as unit:
            start(unit)
            peer = SipPeer(unit)
            unit.do("Port1 lift", f"Port1 hears {DIAL}")
            connect(unit, 1, 2)
            unit.do("Port1 flash", f"Port1 hears {DIAL}")
            unit.do("Port1 dial 71")
            outside = peer.accept(peer.expect("INVITE"))
            unit.do("Port1 flash")
            talk(unit, 1, 2)
            unit.do("Port1 hangup")
            wait_for_rest(unit)
            outside.invite(body=peer.sdp().replace("audio", "image").replace("RTP/AVP 0", "udptl t38"))
            outside.acknowledge()

    def test_a_code_forwards_on_busy(self):
        with Unit() as unit:
            start(unit, "EpServ.DefaultForwardOnBusyEnable=Enable", "EpServ.DefaultForwardOnBusyDtmfMapActivation=*90",
                  "EpServ.DefaultForwardNoAnswerEnable=Enable")
            unit.do("Port1 lift", f"Port1 hears {DIAL}")
            unit.do("Port1 dial *9077")
            unit.wait_for_value("EpServ.ForwardOnBusyConfig[EpId=Port1].Activation", "Active")
            self.assertEqual("Inactive", unit.get("EpServ.ForwardNoAnswerConfig[EpId=Port1].Activation"))
            self.assertIn("sip:77@", SipPeer(unit).dialog().invite().acknowledge(302)["Contact"])

    def test_a_flood_of_digits_ends_with_its_call(self):
        with Unit() as unit:
            start(unit, "Mipt.DefaultDtmfTransportMethod=OutOfBandUsingSignalingProtocol",
                  "SipEp.InteropDtmfTransportMethod=InfoDtmfRelay")
            peer = SipPeer(unit)
            call = peer.dialog(caller=f'"{"n" * 1000}" <sip:{"1" * 1000}@far>').invite()
            unit.wait(f"Port1 shows {'1' * 20} n")
            unit.do("Port1 lift")
            call.acknowledge()
            call.request("INFO", "Content-Type: application/dtmf-relay", body=f"Signal={'7' * 1000}\r\n")
            peer.expect("200 INFO")
            unit.wait("Port1 hears digit 7")
            unit.do("Port1 hangup")
            peer.answer(peer.expect("BYE"), 200)
            wait_for_rest(unit)
            first = len(unit.events.all)
            unit.do("Port2 lift", f"Port2 hears {DIAL}")
            connect(unit, 2, 1)
            self.assertNotIn("Port1 hears digit 7", unit.events.all[first:])

    def test_a_line_that_is_told_idle_takes_calls_also_after_a_restart(self):
        with Unit() as unit:
            unit.wait_for_phones()
            unit.do("Scm.ServiceCommands[Name=Pots].Restart=Restart")
            unit.wait_for_phones()
            peer = SipPeer(unit)
            call = peer.dialog().invite()
            peer.expect("180 INVITE")
            call.request("CANCEL")
            call.acknowledge(487)

    def test_the_service_is_restarted_in_the_midst_of_calls(self):
        with Unit() as unit:
            start(unit)
            peer = SipPeer(unit)
            call_two(unit)
            unit.do("Port1 flash")
            talk(unit, 2, 1)
            call = peer.dialog("1004").invite()
            unit.wait("Port4 rings")
            unit.do("Scm.ServiceCommands[Name=Pots].Restart=Restart", "Port4 stops ringing", f"Port1 hears {DIAL}")
            call.acknowledge(486)
            connect(unit, 1, 4)


if __name__ == "__main__":
    main()
