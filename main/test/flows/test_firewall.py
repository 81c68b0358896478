"""The unit as a router with its firewalls, judged by the packets that get through.

The far end of lan1 is a host of the local network. That of lan0 gets a network of its own: the server at 10.0.0.1.
"""

import contextlib
import os
import select
import socket
import subprocess
import threading
import unittest

from peers import SipPeer
from test_registrations import CREDENTIALS, REGISTER, SUMMARY, notify
from unit import FAR_ADDRESS, PATIENCE, UNIT_ADDRESS, Unit, main, wait_until

SERVER = "10.0.0.1"
STRANGER = "192.168.0.66"
SERVICES = ("Lfw", "Nfw", "Nat", "IpRouting")
UPLINK = "Bni.NetworkInterfaces[InterfaceName=Uplink]."


def add_rule(unit, command, row, **cells):
    unit.do(command)
    for column, value in cells.items():
        unit.do(f"{row}.{column}={value}")


@contextlib.contextmanager
def standing_at(pid):
    """The sockets that are made meanwhile stay in that process's network."""
    with open("/proc/thread-self/ns/net") as here, open(f"/proc/{pid}/ns/net") as there:
        Unit._enter(there.fileno())
        try:
            yield
        finally:
            Unit._enter(here.fileno())


def listen(unit, pid, port, family=socket.AF_INET):
    with standing_at(pid):
        listener = socket.create_server(("", port), family=family, dualstack_ipv6=family == socket.AF_INET6)
    listener.settimeout(PATIENCE)
    unit.closers.append(listener.close)
    return listener


def connects(address, port):
    with socket.socket() as client:
        client.settimeout(0.5)
        return client.connect_ex((address, port)) == 0


def client_seen_by(listener):
    if connects(SERVER, listener.getsockname()[1]):
        served, (address, _) = listener.accept()
        served.close()
        return address


def datagrams(unit, pid, port=0):
    with standing_at(pid):
        end = socket.socket(type=socket.SOCK_DGRAM)
    unit.closers.append(end.close)
    end.bind(("", port))
    end.settimeout(0.5)
    return end


def source_seen(sender, address, receiver):
    """Of one more datagram of the same flow; nothing when it does not arrive there."""
    sender.sendto(b"?", address)
    with contextlib.suppress(TimeoutError):
        return receiver.recvfrom(1)[1][0]


def set_uplink(unit, address):
    unit.set(f"{UPLINK}StaticIpAddr={address}/24", f"{UPLINK}StaticDefaultRouter={SERVER}", f"{UPLINK}ConnectionType=IpStatic")
    wait_until(lambda: f"inet {address}/24" in unit.beside("ip address show lan0"), "the uplink's address")


def add_server(unit):
    """Answers the process in whose network it stands. It knows no way to the local network."""
    server = unit.run("unshare", "-n", "sh", "-c", "echo there; exec sleep infinity")
    server.output.take("there")
    pid = server.process.pid
    subprocess.run(f"""ip link set sw0 netns {pid} && ip route add default via {UNIT_ADDRESS} &&
        nsenter -n -t {pid} sh -c 'ip link set sw0 up && ip address add {SERVER}/24 dev sw0'""", shell=True, check=True)
    set_uplink(unit, "10.0.0.2")
    return pid


def in_force(unit):
    return unit.beside("iptables -S; iptables -t nat -S; ip rule; ip route show table 1 2>/dev/null; ip route show proto static")


class Firewall(unittest.TestCase):
    def test_lets_in_what_a_rule_names_and_what_was_open_before(self):
        with Unit() as unit:
            listen(unit, unit.pid, 22)
            wait_until(lambda: UNIT_ADDRESS in unit.beside("ip address show lan1"), "the unit's address")
            old = []
            for port, family in ((80, socket.AF_INET), (81, socket.AF_INET6)):
                listener = listen(unit, unit.pid, port, family)
                old.append((socket.create_connection((UNIT_ADDRESS, port), PATIENCE), listener.accept()[0]))
                unit.closers += [end.close for end in old[-1]]

            unit.do("Lfw.DefaultPolicy=Drop")
            add_rule(unit, "Lfw.InsertRule", "Lfw.LocalRules[Priority=1]",
                     Activation="Enable", SourceAddress="Lan1/", Protocol="Tcp", DestinationPort=22)
            add_rule(unit, "Lfw.InsertRule", "Lfw.LocalRules[Priority=2]", Activation="Enable", Action="Drop")
            unit.do("Lfw.ApplyConfig")

            wait_until(lambda: connects(UNIT_ADDRESS, 22), "port 22")
            self.assertFalse(connects(UNIT_ADDRESS, 80))
            with standing_at(unit.pid):
                self.assertTrue(connects(UNIT_ADDRESS, 80), "the unit no longer reaches itself")
            for client, served in old:
                served.settimeout(PATIENCE)
                client.sendall(b"?")
                self.assertEqual(served.recv(1), b"?")
                served.sendall(b"!")
                self.assertEqual(client.recv(1), b"!")
            self.assertEqual(unit.get("Lfw.LocalRulesStatus[Priority=1].Protocol"), "Tcp")

    def test_translates_to_the_uplinks_address_whatever_it_is(self):
        with Unit() as unit:
            server = add_server(unit)
            web = listen(unit, server, 80)
            phone, registrar = datagrams(unit, os.getpid()), datagrams(unit, server, 5060)
            phone_seen = lambda: source_seen(phone, (SERVER, 5060), registrar)
            add_rule(unit, "Lfw.InsertRule", "Lfw.LocalRules[Priority=1]", Activation="Enable")  # Flows are tracked.
            unit.do("Lfw.ApplyConfig")
            wait_until(lambda: phone_seen() == FAR_ADDRESS, phone_seen)
            add_rule(unit, "Nat.InsertSourceRule", "Nat.SNatRules[Priority=1]",
                     Activation="Enable", SourceAddress="Lan1/", NewAddress="Uplink")
            unit.do("Nat.ApplyConfig")

            for address in ("10.0.0.2", "10.0.0.3"):
                set_uplink(unit, address)
                wait_until(lambda: client_seen_by(web) == address, lambda: unit.ask("Nat.SNatRulesStatus"))
                wait_until(lambda: phone_seen() == address, phone_seen)
            self.assertEqual(source_seen(datagrams(unit, unit.pid), (FAR_ADDRESS, phone.getsockname()[1]), phone), UNIT_ADDRESS)

            unit.do("Nat.SNatRules[Priority=1].Insert=Insert")
            for cell in f"SourceAddress={FAR_ADDRESS}", "NewAddress=10.0.0.9", "Activation=Enable":
                unit.do(f"Nat.SNatRules[Priority=1].{cell}")
            unit.do("Nat.ApplyConfig")
            self.assertEqual(phone_seen(), "10.0.0.9")

            unit.do("Nfw.DefaultPolicy=Drop")
            unit.do("Nfw.ApplyConfig")
            self.assertFalse(connects(SERVER, 80))

    def test_a_stranger_who_never_pauses_meets_the_new_rules(self):
        with Unit() as unit:
            server = add_server(unit)
            stranger = datagrams(unit, server)
            places = datagrams(unit, unit.pid, 7000), datagrams(unit, os.getpid(), 7001), datagrams(unit, os.getpid(), 7002)

            def reached():
                stranger.sendto(b"?", ("10.0.0.2", 7000))
                for place in select.select(places, (), (), 0.5)[0]:
                    place.recv(1)
                    return places.index(place)

            add_rule(unit, "Lfw.InsertRule", "Lfw.LocalRules[Priority=1]", Activation="Enable")
            unit.do("Lfw.ApplyConfig")
            self.assertEqual(reached(), 0)
            add_rule(unit, "Nat.InsertDestinationRule", "Nat.DNatRules[Priority=1]",
                     DestinationAddress="Uplink", Protocol="Udp", DestinationPort=7000, NewAddress=f"{FAR_ADDRESS}:7001")
            for edit, place in (("Nat.DNatRules[Priority=1].Activation=Enable", 1),
                                (f"Nat.DNatRules[Priority=1].NewAddress={FAR_ADDRESS}:7002", 2),
                                ("Nat.DNatRules.DeleteAllRows", 0),
                                ("Lfw.LocalRules[Priority=1].Action=Drop", None)):
                unit.do(edit)
                unit.do(edit.partition(".")[0] + ".ApplyConfig")
                self.assertEqual(reached(), place, edit)

    def test_new_rules_cut_no_transfer_that_was_begun_from_inside(self):
        with Unit() as unit:
            server = add_server(unit)
            subprocess.run(f"nsenter -n -t {server} ip route add {FAR_ADDRESS} via 10.0.0.2".split(), check=True)
            add_rule(unit, "Nfw.InsertRule", "Nfw.NetworkRules[Priority=1]",
                     Activation="Enable", SourceAddress="Lan1/", Protocol="Udp", DestinationPort=69)
            add_rule(unit, "Nfw.InsertRule", "Nfw.NetworkRules[Priority=2]", Activation="Enable", ConnectionState="EstablishedOrRelated")
            unit.do("Nfw.DefaultPolicy=Drop")
            unit.do("Nfw.ApplyConfig")
            phone, tftp, transfer = datagrams(unit, os.getpid()), datagrams(unit, server, 69), datagrams(unit, server)
            phone.sendto(b"\0\1firmware\0octet\0", (SERVER, 69))
            caller = tftp.recvfrom(99)[1]
            self.assertEqual(source_seen(transfer, caller, phone), SERVER)
            unit.do("Nfw.InsertRule")
            unit.do("Nfw.ApplyConfig")
            self.assertEqual(source_seen(transfer, caller, phone), SERVER)

    def test_nobody_comes_through_while_the_unit_starts(self):
        with Unit() as unit:
            server = add_server(unit)
            for way in f"route add {FAR_ADDRESS} via 10.0.0.2", "neigh replace 10.0.0.2 lladdr 02:00:00:00:00:01 dev sw0":
                subprocess.run(f"nsenter -n -t {server} ip {way}".split(), check=True)  # He need not ask who is there.
            for firewall in "Lfw", "Nfw":
                unit.do(f"{firewall}.DefaultPolicy=Drop")
                unit.do(f"{firewall}.ApplyConfig")
            stranger, computer = datagrams(unit, server), datagrams(unit, os.getpid(), 7000)
            unit.console.sendall(b"Pcm.Restart\n")
            unit.output.take("asked for a restart")
            starting = threading.Thread(target=unit.connect)
            starting.start()
            while starting.is_alive():
                stranger.sendto(b"?", (FAR_ADDRESS, 7000))
                starting.join(0.005)
            self.assertRaises(TimeoutError, computer.recv, 1)
            unit.do("Nfw.DefaultPolicy=Accept")
            unit.do("Nfw.ApplyConfig")
            wait_until(lambda: source_seen(stranger, (FAR_ADDRESS, 7000), computer) == SERVER, "a datagram")

    def test_nobody_slips_in_while_the_rules_change(self):
        with Unit() as unit:
            wait_until(lambda: UNIT_ADDRESS in unit.beside("ip address show lan1"), "the unit's address")
            service, stranger = datagrams(unit, unit.pid, 7000), datagrams(unit, os.getpid())
            add_rule(unit, "Lfw.InsertRule", "Lfw.LocalRules[Priority=1]", Activation="Enable", SourceAddress="10.0.0.0/8")
            add_rule(unit, "Lfw.InsertRule", "Lfw.LocalRules[Priority=2]", Activation="Enable", Action="Drop")
            unit.do("Lfw.ApplyConfig")
            changed = threading.Event()

            def knock():
                while not changed.wait(0.0005):
                    stranger.sendto(b"?", (UNIT_ADDRESS, 7000))

            knocking = threading.Thread(target=knock)
            knocking.start()
            for port in range(1, 16):
                unit.do(f"Lfw.LocalRules[Priority=1].SourcePort={port}")
                unit.do("Lfw.ApplyConfig")
            changed.set()
            knocking.join()
            self.assertRaises(TimeoutError, service.recv, 1)

    def test_who_was_called_because_a_peer_has_named_him_calls_nobody(self):
        with Unit() as unit:
            subprocess.run(["ip", "address", "add", f"{STRANGER}/24", "dev", "sw1"], check=True)
            server, stranger = SipPeer(unit), SipPeer(unit, address=STRANGER)
            add_rule(unit, "Lfw.InsertRule", "Lfw.LocalRules[Priority=1]", Activation="Enable", SourceAddress=FAR_ADDRESS)
            add_rule(unit, "Lfw.InsertRule", "Lfw.LocalRules[Priority=2]", Activation="Enable", Action="Drop")
            unit.do("Lfw.ApplyConfig")
            unit.wait_for_phones()

            call = server.dialog("1002").invite()
            unit.wait("Port2 rings")
            unit.do("Port2 lift")
            call.acknowledge()
            call.request("REFER", f"Refer-To: <sip:stranger@{STRANGER}>")
            led = stranger.accept(stranger.expect("INVITE"))
            stranger.dialog("nobody").invite()
            stranger.dialog().request("NOTIFY", "Event: check-sync")  # That restarts some units.
            ended = stranger.dialog()
            ended.other += ";tag=ended"
            notify(ended, "message-summary", SUMMARY, "Messages-Waiting: yes\r\n", 481)
            for _ in range(2):
                led.invite().acknowledge()  # In the call he may say what he wants.
            self.assertRaises(AssertionError, stranger.expect, "anything else", 2)
            self.assertEqual([answer.first for answer in stranger.waiting], [])
            server.dialog("nobody").invite().acknowledge(404)

    def test_a_stranger_on_the_way_of_a_call_gets_no_signature_for_another(self):
        with Unit() as unit:
            provider = SipPeer(unit)
            unit.set(*CREDENTIALS)
            add_rule(unit, "Lfw.InsertRule", "Lfw.LocalRules[Priority=1]", Activation="Enable", SourceAddress=FAR_ADDRESS)
            add_rule(unit, "Lfw.InsertRule", "Lfw.LocalRules[Priority=2]", Activation="Enable", Action="Drop")
            unit.do("Lfw.ApplyConfig")
            for way, tag, signatures in (("", ";tag=far", 1), (f", <sip:{STRANGER};lr>", ";tag=far", 0),
                                         (", <sip:stranger.test;lr>", ";tag=far", 0), (f", <sip:{STRANGER};lr>", "", 0)):
                unit.wait_for_phones()
                call = provider.dialog()
                call.own = call.own.removesuffix(";tag=far") + tag  # Old peers have none.
                call.invite(f"Record-Route: <sip:{FAR_ADDRESS};lr>{way}", f"Contact: <sip:0900123@{FAR_ADDRESS}>")
                unit.wait("Port1 rings")
                unit.do("Port1 lift")
                call.acknowledge()
                unit.do("Port1 flash")
                provider.answer(provider.expect("INVITE"), 407, 'Proxy-Authenticate: Digest realm="far", nonce="1"')
                provider.expect("ACK")
                if signatures:
                    provider.answer(provider.expect("INVITE"), 200, body=provider.sdp("0", "a=inactive"))
                    provider.expect("ACK")
                call.bye()
                unit.do("Port1 hangup")
                self.assertNotIn("INVITE", [message.summary for message in provider.waiting], way)

    def test_a_scanner_is_shut_out_while_he_is_still_being_refused(self):
        with Unit() as unit:
            scanner = SipPeer(unit)

            def refused():
                """The call of the next refusal, which the unit repeats until it is acknowledged."""
                scanner.seen.clear()
                return scanner.expect("404 INVITE")["Call-ID"]

            add_rule(unit, "Lfw.InsertRule", "Lfw.LocalRules[Priority=1]",
                     Activation="Enable", SourceAddress=FAR_ADDRESS, Action="Drop")
            unit.wait_for_value("SipEp.GatewayStatus[Name=default].State", "Ready")
            first = scanner.dialog("nobody").invite().call_id
            self.assertEqual(refused(), first)
            unit.do("Lfw.ApplyConfig")
            while select.select([scanner.socket], (), (), 0)[0]:
                scanner.socket.recv(1)

            def is_shut_out():
                call = scanner.dialog("nobody").invite().call_id
                return call not in [refused() for _ in range(2)]

            wait_until(is_shut_out, "the new rules")  # On a busy machine the next call may still come through.
            self.assertTrue(is_shut_out(), "the refusals that the unit repeats have let him in again")

            unit.set(*REGISTER)
            scanner.answer(scanner.expect("REGISTER"), 200)
            call = scanner.dialog("nobody").invite().call_id
            self.assertEqual(refused(), call)

    def test_a_registrar_is_let_in_whoever_has_spoken_first(self):
        with Unit() as unit:
            server = SipPeer(unit)

            def reaches_the_unit():
                server.dialog("nobody").invite().acknowledge(404)

            add_rule(unit, "Lfw.InsertRule", "Lfw.LocalRules[Priority=1]", Activation="Enable")
            unit.do("Lfw.ApplyConfig")
            unit.wait_for_value("SipEp.GatewayStatus[Name=default].State", "Ready")
            reaches_the_unit()
            unit.set(*REGISTER)
            server.answer(server.expect("REGISTER"), 200)
            unit.do("Lfw.LocalRules[Priority=1].Action=Drop")
            unit.do("Lfw.ApplyConfig")
            reaches_the_unit()

    def test_files_come_by_tftp_through_the_firewall_and_nat(self):
        with Unit() as unit:
            server = add_server(unit)
            (unit.folder / "tmp/notes").write_text("well")
            with standing_at(server):
                tftp = unit.run("dnsmasq", "--no-daemon", "--conf-file=/dev/null", "--port=0", "--enable-tftp", f"--tftp-root={unit.folder}/tmp")
            tftp.output.take("TFTP root")
            unit.do("Lfw.DefaultPolicy=Drop")
            unit.do("Lfw.ApplyConfig")
            add_rule(unit, "Nat.InsertSourceRule", "Nat.SNatRules[Priority=1]",
                     Activation="Enable", SourceAddress="Lan1/", NewAddress="Uplink")
            unit.do("Nat.ApplyConfig")

            unit.do(f"File.DownloadFile FileUrl=tftp://{SERVER}/notes")
            file = unit.folder / "vorn/persistent/Users/admin/usr/notes"
            wait_until(lambda: file.exists() and file.read_text() == "well", "the unit's file")
            client = f"timeout {PATIENCE} busybox tftp -g -r notes -l - {SERVER}"
            self.assertEqual(subprocess.run(client.split(), stdout=subprocess.PIPE, text=True).stdout, "well")

    def test_an_advanced_route_for_a_subnet_leaves_the_unit_in_reach(self):
        with Unit() as unit:
            server = add_server(unit)
            listen(unit, unit.pid, 80)
            add_rule(unit, "IpRouting.InsertAdvancedRoute", "IpRouting.AdvancedIpRoutes[Priority=1]",
                     Activation="Enable", SourceAddress="Lan1/", ForwardToNetwork="Uplink")
            unit.do("IpRouting.ApplyConfig")
            self.assertIn("lookup 1", in_force(unit))
            self.assertTrue(connects(UNIT_ADDRESS, 80))
            self.assertEqual(source_seen(datagrams(unit, os.getpid()), (SERVER, 7), datagrams(unit, server, 7)), FAR_ADDRESS)

    def test_an_export_brings_its_rules_and_routes_and_takes_all_others_away(self):
        def export(unit):
            unit.do("Conf.ScriptExport Content=AllConfig Url=file://now.cfg")
            file = unit.folder / "vorn/persistent/Users/admin/usr/now.cfg"
            wait_until(lambda: file.exists() and all(f"{name}.ApplyConfig" in file.read_text() for name in SERVICES), "the export")
            return [line for line in file.read_text().splitlines() if line.partition(".")[0] in SERVICES]

        def replay(unit, lines, expected):
            for line in lines:
                unit.do(line)
            wait_until(lambda: in_force(unit) == expected, lambda: in_force(unit) + "is not\n" + expected)

        with Unit() as unit:
            add_rule(unit, "Lfw.InsertRule", "Lfw.LocalRules[Priority=1]", Activation="Enable", Protocol="Icmp", Action="Drop")
            add_rule(unit, "Nfw.InsertRule", "Nfw.NetworkRules[Priority=1]", Activation="Enable", ConnectionState="New")
            add_rule(unit, "Nat.InsertDestinationRule", "Nat.DNatRules[Priority=1]",
                     Activation="Enable", Protocol="Udp", DestinationPort="7-9", NewAddress=f"{FAR_ADDRESS}:7")
            add_rule(unit, "IpRouting.InsertStaticIpRoute", "IpRouting.StaticIpRoutes[Index=1]",
                     Destination="172.16.0.0/16", Gateway=FAR_ADDRESS)
            add_rule(unit, "IpRouting.InsertAdvancedRoute", "IpRouting.AdvancedIpRoutes[Priority=1]",
                     Activation="Enable", SourceLink="lan0", ForwardToNetwork="Lan1")
            for unfinished in ("Nat.InsertSourceRule", "IpRouting.InsertStaticIpRoute", "IpRouting.InsertAdvancedRoute"):
                unit.do(unfinished)
            for service in SERVICES:
                unit.do(f"{service}.ApplyConfig")
            wait_until(lambda: "iif lan0 lookup 1" in in_force(unit) and "172.16" in in_force(unit), lambda: in_force(unit))
            full, rules = export(unit), in_force(unit)

        with Unit() as unit:
            empty, nothing = export(unit), in_force(unit)
            replay(unit, full, rules)
            replay(unit, empty, nothing)


if __name__ == "__main__":
    main()
