"""Calls over the cable from Bri1 to Bri2: the unit is the network on one end and the terminal on the other."""

import os
import socket
import unittest

from isdn_peer import CONNECT, SETUP, IsdnPeer
from peers import SipPeer, Softphone
from unit import FAR_ADDRESS, UNIT_ADDRESS, Unit, main, wait_until

HOLD, HOLD_ACK, HOLD_REJECT, RETRIEVE, RETRIEVE_ACK, RETRIEVE_REJECT = 0x24, 0x28, 0x30, 0x31, 0x33, 0x37
CALLER = f"<sip:101@{FAR_ADDRESS}>"
POINT_TO_POINT = [f"Isdn.BasicRateInterface[Name=Bri{n}].ConnectionType=PointToPoint" for n in (1, 2)]


def wait_for_cable(unit):
    wait_until(lambda: [row["OpState"] for row in unit.table("EpAdm.Endpoint")[:2]] == ["Enable"] * 2, lambda: unit.do("EpAdm.Endpoint"))
    unit.wait_for_value("Isdn.SignalingChannelInfo[InterfaceName=Bri2].State", "Up")


def wait_for_idle_channels(unit):
    wait_until(lambda: {row["State"] for row in unit.table("Isdn.BearerChannelInfo")} == {"Idle"}, lambda: unit.do("Isdn.BearerChannelInfo"))


def connect(peer):
    """Answers the caller's dialog and the called one's."""
    call = peer.dialog(caller=CALLER).invite()
    called = peer.accept(peer.expect("INVITE"))
    call.acknowledge()
    return call, called


def call_from_a_bus(unit, peer):
    """Answers the terminal, which is on Bri3, and the peer's dialog."""
    unit.set("Isdn.BasicRateInterface[Name=Bri3].EndpointType=Nt", "CRout.Route[Index=2].SourceCriteria=isdn-Bri3",
             "CRout.ApplyConfig")
    terminal = IsdnPeer(unit, exchange=False, bus=True).connect()
    unit.wait_for_value("EpAdm.Endpoint[EpId=Bri3].OpState", "Enable")
    terminal.send(1, SETUP, "04 03 80 90 a3 70 05 80 31 30 30 31 a1")
    call = peer.accept(peer.expect("INVITE"))
    terminal.expect(CONNECT)
    return terminal, call


class Isdn(unittest.TestCase):
    def test_a_call_crosses_the_cable_with_sound(self):
        self.talk()

    def test_two_b_channels_are_joined_for_a_call_that_turns_back(self):
        self.talk("CRout.Route[Index=2].Destination=isdn-Bri2", "CRout.InsertRoute",
                  "CRout.Route[Index=3].SourceCriteria=isdn-Bri1", "CRout.Route[Index=3].Destination=sip-default",
                  "CRout.ApplyConfig")

    def test_a_number_that_may_go_on_is_called_after_a_pause(self):
        self.talk("Isdn.BasicRateInterface[Name=Bri1].SendingCompleteEnable=Disable")

    def test_qsig_carries_a_call(self):
        self.talk(*(f"Isdn.SignalingChannel[InterfaceName=Bri{n}].Protocol=QSig" for n in (1, 2)))

    def talk(self, *settings):
        with Unit("isdn") as unit:
            unit.set(*settings)
            called = Softphone(unit, user="1001", hz=600)
            caller = Softphone(unit, user="101", port=5080, hz=1000)
            wait_for_cable(unit)
            caller.do(f"dial sip:1001@{UNIT_ADDRESS}", "CALL_PROGRESS")
            called.wait("CALL_INCOMING")
            called.do("accept", "CALL_ESTABLISHED")
            called.hears(1000)
            caller.hears(600)
            caller.do("hangup", "CALL_CLOSED")
            called.do("hangup")  # It crosses the caller's, unless that has ended this call already.
            wait_for_idle_channels(unit)

    def test_every_ending_frees_the_channels(self):
        with Unit("isdn") as unit:
            peer = SipPeer(unit)
            for settings in ([], POINT_TO_POINT):
                unit.set(*settings)
                wait_for_cable(unit)
                wait_for_idle_channels(unit)
                for side in (0, 1):
                    connect(peer)[side].bye()
                    peer.answer(peer.expect("BYE"), 200)
                    wait_for_idle_channels(unit)

                call = peer.dialog(caller=CALLER).invite()
                peer.answer(peer.expect("INVITE"), 486)
                call.acknowledge(486)
                peer.expect("ACK")
                wait_for_idle_channels(unit)

    def test_a_call_outlasts_a_break_of_the_wire(self):
        with Unit("isdn") as unit:
            peer = SipPeer(unit)
            unit.set(*POINT_TO_POINT)
            wait_for_cable(unit)
            call, _ = connect(peer)
            unit.do("Bri1 unplug")
            unit.wait_for_value("Isdn.PhysicalLinkInfo[InterfaceName=Bri2].State", "Down")
            unit.do("Bri1 plug")
            wait_for_cable(unit)
            self.assertEqual([row["State"] for row in unit.table("Isdn.BearerChannelInfo")].count("InUse"), 2)
            call.bye()
            peer.answer(peer.expect("BYE"), 200)
            wait_for_idle_channels(unit)
            connect(peer)[0].bye()
            peer.answer(peer.expect("BYE"), 200)

    def test_a_terminal_retrieves_its_call_on_the_channel_that_it_names(self):
        with Unit("isdn") as unit:
            peer = SipPeer(unit)
            terminal, call = call_from_a_bus(unit, peer)
            terminal.send(1, HOLD)
            peer.accept(peer.expect("INVITE"), peer.sdp("0", "a=recvonly"))
            terminal.expect(HOLD_ACK)
            wait_for_idle_channels(unit)

            terminal.send(1, RETRIEVE, "18 01 8a")
            peer.accept(peer.expect("INVITE"))
            self.assertEqual(terminal.expect(RETRIEVE_ACK)[1], "18 01 8a")
            call.bye()

    def test_a_terminal_never_waits_for_a_slow_peer_and_keeps_what_it_was_told(self):
        with Unit("isdn") as unit:
            peer = SipPeer(unit)
            terminal, call = call_from_a_bus(unit, peer)
            held, talking = peer.sdp("0", "a=recvonly"), peer.sdp()

            def ask(request, acknowledge, answer):
                terminal.send(1, request)
                peer.accept(peer.expect("INVITE"), answer)
                terminal.expect(acknowledge)

            def ask_in_vain(request, reject, answer, former):
                """Answers whether the unit holds the peer at the end."""
                terminal.send(1, request)
                late = peer.expect("INVITE")
                terminal.expect(reject)
                peer.accept(late, answer)
                undone = peer.expect("INVITE")
                peer.accept(undone, former)
                return "c=IN IP4 0.0.0.0" in undone.body

            ask(HOLD, HOLD_ACK, held)
            self.assertTrue(ask_in_vain(RETRIEVE, RETRIEVE_REJECT, talking, held))
            wait_for_idle_channels(unit)
            ask(RETRIEVE, RETRIEVE_ACK, talking)
            self.assertFalse(ask_in_vain(HOLD, HOLD_REJECT, held, talking))
            self.assertEqual(unit.get("Isdn.BearerChannelInfo[Index=Bri3/1].State"), "InUse")
            call.bye()

    def test_a_forced_lock_ends_the_call_and_outlasts_an_auto_configuration(self):
        with Unit("isdn") as unit:
            peer = SipPeer(unit)
            wait_for_cable(unit)
            connect(peer)
            unit.do("EpAdm.Endpoint[EpId=Bri1].ForceLock=ForceLock")
            for _ in range(2):
                peer.answer(peer.expect("BYE"), 200)
            wait_for_idle_channels(unit)

            unit.do("Isdn.AutoConfigure")
            unit.wait_for_value("Isdn.AutoConfigureStatus", "Sensing")
            unit.do("Isdn.CancelAutoConfigure")
            unit.wait_for_value("Isdn.LastAutoConfigureResult", "Aborted")
            unit.wait_for_value("Isdn.PhysicalLinkInfo[InterfaceName=Bri1].State", "Up")
            peer.dialog(caller=CALLER).invite().acknowledge(503)

    def test_settings_are_checked_and_count_from_the_restart_on(self):
        with Unit("isdn") as unit:
            for setting in ("SignalingChannel[InterfaceName=Bri1].Protocol=Ni2", "BasicRateInterface[Name=Bri1].Msn=12*",
                            *(f'SignalingChannel[InterfaceName=Bri1].AcceptedStatusCauses="{text}"' for text in ("5,3", "128", "4294967297"))):
                self.assertRegex(unit.ask("Isdn." + setting)[0], "^error: ", setting)
            # As an exported script has it.
            self.assertEqual(unit.do('Isdn.BasicRateInterface[Name=Bri1].Msn2=""'), ["Written."])
            self.assertEqual(unit.get("Isdn.NeedRestartInfo"), "No")
            unit.do("Isdn.BasicRateInterface[Name=Bri1].MaxActiveCalls=1")
            self.assertEqual(unit.get("Isdn.NeedRestartInfo"), "Yes")

            peer = SipPeer(unit)
            wait_for_cable(unit)
            connect(peer)
            connect(peer)
            unit.do("Restart")
            for _ in range(4):
                peer.answer(peer.expect("BYE"), 200)
            wait_for_cable(unit)
            dialogs = connect(peer)
            peer.dialog(caller=CALLER).invite().acknowledge(503)
            for dialog in dialogs:
                dialog.bye()

    def test_restarts_in_the_middle_of_auto_configurations_leave_nothing(self):
        with Unit("isdn") as unit:
            threads = lambda: len(os.listdir(f"/proc/{unit.pid}/task"))
            wait_for_cable(unit)
            before = threads()
            for turn in range(10):
                unit.do(f"Isdn.BasicRateInterface[Name=Bri4].CallingNameMaxLength={turn}")
                unit.do("Isdn.AutoConfigure")
                unit.do("Restart")
            wait_for_cable(unit)
            wait_until(lambda: threads() <= before, "as many threads as before")
            for dialog in connect(SipPeer(unit)):
                dialog.bye()

    def test_auto_configuration_finds_a_terminal(self):
        with Unit("isdn") as unit, socket.socket(socket.AF_UNIX, socket.SOCK_SEQPACKET) as terminal:
            terminal.connect(str(unit.folder / "dev/isdn/bri-2.te"))
            unit.do("Isdn.AutoConfigure")
            wait_until(lambda: unit.get("Isdn.LastAutoConfigureResult") != "None", "a result", 60)
            self.assertEqual(unit.get("Isdn.LastAutoConfigureResult"), "Success")
            unit.set("Isdn.BasicRateInterface[Name=Bri4].MaxActiveCalls=1")
            self.assertEqual([row["EndpointType"] for row in unit.table("Isdn.BasicRateInterface")], ["Nt", "Te", "Nt", "Te"])

    def test_auto_configuration_without_a_far_end_fails_and_changes_nothing(self):
        with Unit("isdn") as unit:
            unit.do("Isdn.AutoConfigure")
            wait_until(lambda: unit.get("Isdn.LastAutoConfigureResult") != "None", "a result", 60)
            self.assertEqual(unit.get("Isdn.LastAutoConfigureResult"), "Fail")
            wait_for_cable(unit)


if __name__ == "__main__":
    main()
