"""Plain calls: between the unit's own phones, with a foreign phone, and with a peer that hangs up at every moment."""

import re
import socket
import unittest

from peers import SipPeer, Softphone
from unit import FAR_ADDRESS, UNIT_ADDRESS, PATIENCE, Unit, main


class Calls(unittest.TestCase):
    def test_a_fresh_unit_calls_itself(self):
        with Unit() as unit:
            unit.do("Port1 lift", "Port1 hears 350+440")
            unit.do("Port1 dial 1002", "Port1 hears silence", "Port2 rings", "Port1 hears 440+480", "Port2 shows 1001")
            unit.do("Port2 lift", "Port2 stops ringing")
            unit.do("Port1 tone 1000", "Port2 hears 1000")
            unit.do("Port2 tone 1400", "Port1 hears 1400")
            unit.do("Port2 dial 5", "Port1 hears digit 5")
            unit.do("Port2 hangup", "Port1 hears 480+620")

    def test_a_softphone_calls_and_is_called(self):
        with Unit() as unit:
            phone = Softphone(unit, "70", hz=600)
            unit.do("Port1 lift", "Port1 hears 350+440")
            unit.do("Port1 dial 70#")
            phone.wait("CALL_INCOMING")
            phone.do("accept", "CALL_ESTABLISHED")
            unit.wait("Port1 hears 600")
            unit.do("Port1 tone 1000")
            phone.hears(1000)
            unit.do("Port1 hangup")
            phone.wait("CALL_CLOSED")

            phone.do(f"dial sip:1003@{UNIT_ADDRESS}", "CALL_RINGING")
            unit.wait("Port3 rings")
            unit.do("Port3 lift", "Port3 hears 600")
            unit.do("Port3 tone 1400")
            phone.hears(1400)
            phone.do("hangup", "CALL_CLOSED")
            unit.wait("Port3 hears 480+620")

    def test_a_cancel_close_behind_its_invite_ends_the_call(self):
        with Unit() as unit:
            unit.wait_for_phones()
            peer = SipPeer(unit)
            for _ in range(20):
                call = peer.dialog().invite()
                call.request("CANCEL")
                peer.expect("200 CANCEL")
                peer.expect("487 INVITE")

    def test_each_member_of_a_hunt_shows_the_caller_by_its_own_route(self):
        with Unit() as unit:
            unit.set("CRout.Route[Index=3].Destination=hunt-all", "CRout.InsertHunt", "CRout.Hunt[Index=1].Name=all",
                     'CRout.Hunt[Index=1].Destinations="route-first, route-second"', "CRout.Hunt[Index=1].Causes=17")
            for index, (route, port, prefix) in enumerate((("first", "Port1", "49"), ("second", "Port2", "0")), 1):
                unit.set("CRout.InsertRoute", *(f"CRout.Route[Index={6 + index}].{cell}" for cell in (
                             f"SourceCriteria=route-{route}", f"Destination=fxs-{port}", f"Mappings={route}")),
                         "CRout.InsertMappingType", *(f"CRout.MappingType[Index={index}].{cell}" for cell in (
                             f"Name={route}", "Criteria=CallingE164", "Transformation=CallingE164")),
                         "CRout.InsertMappingExpression", *(f"CRout.MappingExpression[Index={index}].{cell}" for cell in (
                             f"Name={route}", "Criteria=.*", rf'Transformation="{prefix}\\0"')))
            unit.set("CRout.ApplyConfig")
            unit.wait_for_phones()
            unit.do("Port1 lift", "Port1 hears 350+440")

            peer = SipPeer(unit)
            call = peer.dialog(caller=f"<sip:555@{FAR_ADDRESS}>").invite()
            unit.wait("Port2 shows 0555")
            unit.do("Port2 lift")
            call.acknowledge()
            call.bye()

    def test_each_call_leaves_one_record(self):
        with Unit() as unit, socket.socket(type=socket.SOCK_DGRAM) as syslog:
            syslog.bind((FAR_ADDRESS, 514))
            syslog.settimeout(PATIENCE)
            unit.set(f"Cdr.SyslogRemoteHost={FAR_ADDRESS}")
            unit.wait_for_phones()
            peer = SipPeer(unit)

            call = peer.dialog(caller=f"<sip:555@{FAR_ADDRESS}>").invite()
            unit.wait("Port1 rings")
            unit.do("Port1 lift")
            call.acknowledge()
            call.bye()
            moment = r"(20\S+Z)"
            record = syslog.recv(2000).decode()
            match = re.search(f"^<134>.*Cdr: {moment} default 555 Port1 1001 {moment} {moment} 16 {FAR_ADDRESS}$", record)
            self.assertTrue(match, record)
            self.assertEqual(list(match.groups()), sorted(match.groups()))

            call = peer.dialog("1002").invite()
            unit.wait("Port2 rings")
            call.request("CANCEL")
            call.acknowledge(487)
            self.assertRegex(syslog.recv(2000).decode(), f"Port2 1002 - {moment} \\d+ -$")


if __name__ == "__main__":
    main()
