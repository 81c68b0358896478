"""The SIP gateways as a service: what they answer, how they follow the network and their servers, how they restart."""

import copy
import os
import socket
import subprocess
import unittest

from peers import SipPeer
from test_host import serve_names
from test_registrations import CREDENTIALS, REGISTER
from test_scripts import listen_to_syslog
from unit import FAR_ADDRESS, PATIENCE, Unit, main, wait_until

STATE = "SipEp.GatewayStatus[Name=default].State"


def options(peer, status):
    peer.dialog().request("OPTIONS")
    peer.expect(f"{status} OPTIONS")


def restart(unit):
    unit.do("Scm.ServiceCommands[Name=SipEp].Restart=Restart")


class SipGateways(unittest.TestCase):
    def test_answers_and_follows_its_cable(self):
        with Unit() as unit:
            unit.wait_for_value(STATE, "Ready")
            peer = SipPeer(unit)
            options(peer, 200)
            unit.do("SipEp.InteropSipOptionsMethodSupport=None")
            options(peer, 405)

            subprocess.run("ip link set sw1 down".split(), check=True)
            unit.wait_for_value(STATE, "Waiting for the network")
            subprocess.run("ip link set sw1 up".split(), check=True)
            unit.wait_for_value(STATE, "Ready")
            options(peer, 405)

    def test_a_new_gateway_leaves_the_others_their_ports_and_listens_at_its_own(self):
        with Unit() as unit:
            syslog = listen_to_syslog(unit)
            unit.set("SipEp.InsertGateway Name=Second")
            syslog.take("Second cannot be used: it cannot listen on port 5060")
            unit.wait_for_value(STATE, "Ready")
            unit.set("SipEp.Gateway[Name=Second].Port=5080")
            unit.wait_for_value("SipEp.GatewayStatus[Name=Second].State", "Ready")
            peer = SipPeer(unit)
            dialog = peer.dialog()
            dialog.uri += ":5080"
            dialog.request("OPTIONS")
            self.assertEqual(peer.expect("200 OPTIONS").sender[1], 5080)

    def test_tells_that_its_network_does_not_exist(self):
        with Unit() as unit:
            syslog = listen_to_syslog(unit)
            unit.set("SipEp.Gateway[Name=default].NetworkInterface=Voise")
            syslog.take("default cannot be used: there is no network Voise")

    def test_is_not_ready_while_its_server_keeps_silent(self):
        with Unit() as unit:
            unit.wait_for_value(STATE, "Ready")
            server = SipPeer(unit)
            unit.set("SipEp.SipKeepAliveMethod=SipOptions", "SipEp.SipKeepAliveInterval=5", "SipEp.InteropTransmissionTimeout=2")
            for _ in range(2):
                server.answer(server.expect("OPTIONS"), 200)
                unit.wait_for_value(STATE, "Ready")
                server.expect("OPTIONS")
                unit.wait_for_value(STATE, "Server unreachable")

    def test_a_server_that_ignores_options_takes_calls(self):
        with Unit() as unit:
            server = SipPeer(unit)
            unit.set("SipEp.SipKeepAliveMethod=SipOptions", "SipEp.SipKeepAliveInterval=1", "SipEp.InteropTransmissionTimeout=1")
            for _ in range(2):  # The second comes when the first was in vain.
                server.expect("OPTIONS")
            unit.wait_for_phones()
            unit.do("Port1 lift", "Port1 hears 350+440")
            unit.do("Port1 dial 7")
            server.expect("INVITE")

    def test_silent_name_servers_hold_up_no_call_that_has_another_way(self):
        with Unit() as unit, socket.socket(type=socket.SOCK_DGRAM) as silent:
            silent.bind((FAR_ADDRESS, 53))
            unit.set("Hoc.DnsServersConfigSource=Static", f"Hoc.StaticDnsServers[Priority=1].IpAddress={FAR_ADDRESS}",
                     "SipEp.DefaultStaticProxyHomeDomainHost=provider.test", "CRout.InsertHunt", "CRout.Hunt[Index=1].Name=both",
                     'CRout.Hunt[Index=1].Destinations="sip-default, sip-local"', "CRout.Route[Index=1].Destination=hunt-both",
                     "CRout.ApplyConfig")
            unit.wait_for_phones()
            unit.do("Port1 lift", "Port1 hears 350+440")
            unit.do("Port1 dial 1002", "Port2 rings")
            self.assertTrue(silent.recv(1000))

    def test_an_emergency_call_goes_out_late_rather_than_never(self):
        with Unit("mixed") as unit, socket.socket(type=socket.SOCK_DGRAM) as silent:
            subprocess.run("ip address add 192.168.0.21/24 dev sw1".split(), check=True)
            silent.bind(("192.168.0.21", 53))
            serve_names(unit, FAR_ADDRESS, FAR_ADDRESS)
            unit.set("Hoc.DnsServersConfigSource=Static", "Hoc.StaticDnsServers[Priority=1].IpAddress=192.168.0.21",
                     f"Hoc.StaticDnsServers[Priority=2].IpAddress={FAR_ADDRESS}", "SipEp.DefaultStaticProxyHomeDomainHost=far.test")
            unit.wait_for_phones()
            for line in "Port3", "Port4":
                unit.do(f"{line} unplug")
            unit.do("Port1 lift", "Port1 hears 350+440")
            unit.do("Port1 dial 112")
            self.assertIn("sip:112@", SipPeer(unit).expect("INVITE", 2 * PATIENCE).first)

    def test_who_calls_a_phone_that_is_forwarded_to_a_colleague_reaches_him(self):
        with Unit() as unit:
            unit.set("EpServ.DefaultForwardUnconditionalEnable=Enable", *(
                f"EpServ.ForwardUnconditionalConfig[EpId={port}].{cell}" for port, number in (("Port2", 1001), ("Port3", 77))
                for cell in (f"ForwardingAddress={number}", "Activation=Active")))
            unit.wait_for_phones()
            peer = SipPeer(unit)
            call = peer.dialog("1002").invite()
            unit.wait("Port1 rings")
            unit.do("Port1 lift")
            call.acknowledge()
            call.bye()
            self.assertIn("sip:77@", peer.dialog("1003").invite().acknowledge(302)["Contact"])

    def test_the_fork_that_answers_a_challenged_call_gets_credentials_too(self):
        def challenge(method):
            proxy.answer(proxy.expect(method), 407, 'Proxy-Authenticate: Digest realm="far", nonce="1"')
            if method == "INVITE":
                proxy.expect("ACK")
            again = proxy.expect(method)
            self.assertIn('username="1001"', again["Proxy-Authorization"])
            return again

        with Unit() as unit:
            proxy = SipPeer(unit)
            unit.set(*CREDENTIALS)
            unit.wait_for_phones()
            unit.do("Port1 lift", "Port1 hears 350+440")
            unit.do("Port1 dial 7")
            invite = challenge("INVITE")
            ringing = copy.copy(invite)
            ringing.headers = [(name, value + ";tag=first" * (name == "To")) for name, value in invite.headers]
            proxy.answer(ringing, 180)
            proxy.accept(invite)

            unit.do("Port1 flash")
            proxy.accept(challenge("INVITE"), proxy.sdp("0", "a=inactive"))
            unit.wait("Port1 hears 350+440")
            unit.do("Port1 flash")
            proxy.accept(challenge("INVITE"))
            unit.do("Port1 hangup")
            proxy.answer(challenge("BYE"), 200)

    def test_a_call_comes_in_over_the_connection_of_the_registration(self):
        with Unit() as unit, socket.create_server((FAR_ADDRESS, 5060)) as server:
            transports = "SipEp.TransportConfig[GatewayName=default]"
            unit.set(*REGISTER, f"{transports}.UdpEnable=Disable", f"{transports}.TcpEnable=Enable")
            unit.wait_for_phones()
            connection, _ = server.accept()
            with connection, connection.makefile() as lines:
                wait_until(lambda: next(lines).startswith("REGISTER "), "the registration")
                # A router has shown the server another address.
                connection.sendall("\r\n".join((
                    "INVITE sip:1001@203.0.113.1:40000;transport=tcp SIP/2.0", f"Via: SIP/2.0/TCP {FAR_ADDRESS};branch=z9hG4bK1",
                    f"From: <sip:7@{FAR_ADDRESS}>;tag=far", f"To: <sip:1001@{FAR_ADDRESS}>", "Call-ID: call", "CSeq: 1 INVITE",
                    f"Contact: <sip:7@{FAR_ADDRESS};transport=tcp>", "Content-Length: 0", "", "")).encode())
                unit.wait("Port1 rings")

    def test_a_connection_that_has_died_in_silence_swallows_no_further_call(self):
        with Unit() as unit, socket.create_server((FAR_ADDRESS, 5060)) as server:
            def dial():
                unit.do("Port1 lift", "Port1 hears 350+440")
                unit.do("Port1 dial 112")

            server.settimeout(PATIENCE)
            transports = "SipEp.TransportConfig[GatewayName=default]"
            unit.set(f"{transports}.UdpEnable=Disable", f"{transports}.TcpEnable=Enable", "SipEp.InteropTransmissionTimeout=3")
            unit.wait_for_phones()
            dial()
            connection, (_, port) = server.accept()
            with connection:
                # A router in between forgets it.
                subprocess.run(f"iptables -A INPUT -p tcp --sport {port} -j DROP".split(), check=True)
                for _ in range(2):
                    unit.wait("Port1 hears 480+620")
                    unit.do("Port1 hangup")
                    unit.wait_for_phones()
                    dial()
                server.accept()[0].close()

    def test_restarts_leave_nothing_behind(self):
        with Unit() as unit:
            def possessions():
                unit.wait_for_value(STATE, "Ready")
                return [len(os.listdir(f"/proc/{unit.pid}/{folder}")) for folder in ("task", "fd")]

            peer = SipPeer(unit)
            before = possessions()
            for _ in range(20):
                options(peer, 200)
                restart(unit)
                possessions()
            wait_until(lambda: all(now <= then for now, then in zip(possessions(), before)), lambda: (before, possessions()))


if __name__ == "__main__":
    main()
