"""The unit's names, routers and time."""

import os
import signal
import socket
import struct
import subprocess
import threading
import unittest

from test_scripts import listen_to_syslog
from unit import FAR_ADDRESS, PATIENCE, UNIT_ADDRESS, Unit, main, wait_until

SECONDS_BEFORE_1970 = 2208988800


def wait_for_address(unit):
    wait_until(lambda: UNIT_ADDRESS in unit.beside("ip address"), "the unit's address")


def serve_names(unit, address, answer, *records):
    """Answers the address for every name below "test" that has no record of its own."""
    return unit.run("dnsmasq", "-d", "--conf-file=/dev/null", "--no-resolv", "--no-hosts", "--bind-interfaces",
                    f"--listen-address={address}", f"--address=/test/{answer}", *records)


def look_up(unit, name):
    command = ["nsenter", "-n", "-m", "-u", "-t", str(unit.pid), "getent", "ahostsv4", name]
    return subprocess.run(command, capture_output=True, text=True).stdout.split()


def wait_for_name(unit, name, address):
    wait_until(lambda: address in look_up(unit, name), lambda: look_up(unit, name))


def serve_time(unit, clock):
    """clock: a list with the seconds since 1970 that are told, and whether the server is synchronised."""
    server = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
    server.bind((FAR_ADDRESS, 123))
    unit.closers.append(server.close)

    def answer():
        while True:
            query, client = server.recvfrom(48)
            status = b"\x1c\x01" if clock[1] else b"\xdc\0"
            time = struct.pack("!8xI4x", clock[0] + SECONDS_BEFORE_1970)
            server.sendto(status + bytes(22) + query[40:] + time, client)

    threading.Thread(target=answer, daemon=True).start()


class Host(unittest.TestCase):
    def test_resolves_by_the_servers_in_force(self):
        with Unit() as unit:
            subprocess.run("ip address add 192.168.0.21/24 dev sw1".split(), check=True)
            serve_names(unit, FAR_ADDRESS, "10.0.0.1")
            serve_names(unit, "192.168.0.21", "10.0.0.2")
            wait_for_address(unit)
            unit.do("Hoc.StaticDnsServers[Priority=1].IpAddress=192.168.0.99")  # Dead.
            unit.do(f"Hoc.StaticDnsServers[Priority=3].IpAddress={FAR_ADDRESS}")
            in_use = lambda: [row.get("IpAddress", "") for row in unit.table("Hoc.DnsServersInfo")]
            self.assertEqual(in_use(), [""] * 4)
            unit.do("Hoc.DnsServersConfigSource=Static")
            self.assertEqual(in_use(), ["192.168.0.99", FAR_ADDRESS, "", ""])
            wait_for_name(unit, "proxy.test", "10.0.0.1")
            unit.do("Hoc.StaticDnsServers[Priority=3].IpAddress=192.168.0.21")
            wait_for_name(unit, "proxy.test", "10.0.0.2")

            for line in ("HostName=cabinet", "StaticDomainName=site.test", "DomainNameConfigSource=Static", "ClearDnsCache"):
                unit.do("Hoc." + line)
            self.assertEqual(unit.beside("hostname"), "cabinet\n")
            self.assertEqual((unit.folder / "etc/resolv.conf").read_text(),
                             "nameserver 127.0.0.1\noptions timeout:9\noptions attempts:1\ndomain site.test\n")
            wait_for_name(unit, "proxy", "10.0.0.2")

    def test_asks_again_for_a_name_that_nobody_knew(self):
        """After a power cut the house's name server may come up later than the unit."""
        with Unit() as unit:
            wait_for_address(unit)
            unit.do(f"Hoc.StaticDnsServers[Priority=1].IpAddress={FAR_ADDRESS}")
            unit.do("Hoc.DnsServersConfigSource=Static")
            other = unit.run("dnsmasq", "-d", "--conf-file=/dev/null", "--no-resolv", "--no-hosts", "--bind-interfaces",
                             f"--auth-server=ns.test,{FAR_ADDRESS}", "--auth-zone=test", "--auth-ttl=86400",
                             "--host-record=known.test,10.0.0.1")
            wait_for_name(unit, "known.test", "10.0.0.1")
            self.assertEqual(look_up(unit, "proxy.test"), [])
            other.kill()
            serve_names(unit, FAR_ADDRESS, "10.0.0.2")
            wait_for_name(unit, "proxy.test", "10.0.0.2")

    def test_gets_over_a_daemon_that_cannot_start_and_takes_over_one_that_was_left(self):
        with Unit() as unit:
            program = unit.folder / "vorn/persistent/Components/CP_Hoc/bin/pdnsd"
            files = unit.folder / "vorn/volatile/Components/CP_Hoc/var"
            serve_names(unit, FAR_ADDRESS, "10.0.0.1")
            wait_for_address(unit)
            unit.do("Hoc.DnsServersConfigSource=Static")
            away = program.rename(program.with_name("away"))
            unit.do("Hoc.ClearDnsCache")
            away.rename(program)

            left = unit.run("nsenter", "-n", "-t", unit.pid, program, "-c", files / "pdnsd.conf", "-p", files / "pdnsd.pid")
            wait_until((files / "pdnsd.pid").exists, "the daemon, without any server")
            unit.do(f"Hoc.StaticDnsServers[Priority=1].IpAddress={FAR_ADDRESS}")
            wait_for_name(unit, "proxy.test", "10.0.0.1")
            self.assertEqual(int((files / "pdnsd.pid").read_text()), left.process.pid)

            os.kill(left.process.pid, signal.SIGKILL)
            left.process.wait()
            wait_for_name(unit, "proxy.test", "10.0.0.1")

    def test_refuses_what_cannot_work(self):
        with Unit() as unit:
            for line in ('HostName="a,b"', "HostName=.a", "ManagementInterface=Nowhere", "StaticTimeZone=5",
                         "StaticDefaultRouter=127.0.0.1", "StaticDefaultRouter=224.0.0.1", "StaticDefaultRouter=0.0.0.0",
                         "StaticDefaultIpv6Router=10.0.0.1", "StaticSntpServerHost=a:65536", "StaticSntpServerHost=http://a",
                         'StaticDomainName="a b"', "StaticDnsServers[Priority=1].IpAddress=name"):
                self.assertRegex(unit.ask("Hoc." + line)[0], "^error: .*(not understood|no network)", line)
            for line in ("HostName=a_b", "ManagementInterface=All", "StaticDnsServers[Priority=1].IpAddress=fe80::1"):
                unit.do("Hoc." + line)

    def test_tells_web_servers_what_asks_them(self):
        with Unit() as unit, socket.create_server((FAR_ADDRESS, 0)) as server:
            server.settimeout(PATIENCE)
            wait_for_address(unit)
            unit.do('Hoc.HttpUaHeaderFormat="%product%/%version% (%mac%; %profile%) 5%%"')
            unit.do(f"File.DownloadFile FileUrl=http://{FAR_ADDRESS}:{server.getsockname()[1]}/a")
            with server.accept()[0] as client:
                self.assertIn(b"\r\nUser-Agent: Vorn-P4/1.0.0.0 (020000000001; Played-1.0) 5%\r\n", client.recv(4096))

    def test_the_default_route_follows_its_source_and_outlasts_the_cable(self):
        with Unit() as unit:
            wait_for_address(unit)
            unit.do(f"Hoc.StaticDefaultRouter={FAR_ADDRESS}")
            self.assertEqual(unit.get("Hoc.DefaultRouterInfo"), "")
            unit.do("Hoc.DefaultRouterConfigSource=Static")
            self.assertIn(f"default via {FAR_ADDRESS}", unit.beside("ip route"))
            for state, router in (("down", ""), ("up", FAR_ADDRESS)):
                subprocess.run(["ip", "link", "set", "sw1", state], check=True)
                unit.wait_for_value("Hoc.DefaultRouterInfo", router)
            unit.do("Hoc.DefaultRouterConfigSource=Automatic")
            self.assertNotIn("default", unit.beside("ip route"))

    def test_takes_what_dhcp_tells(self):
        with Unit() as unit:
            unit.do("Bni.DhcpClientDuplicateIpAddressDetectionEnable=Enable")
            unit.serve_dhcp("--dhcp-option=42,10.1.0.7", "--dhcp-option=15,site.test",
                            "--dhcp-option=3,10.9.9.9",  # Outside the subnet, and told long before the address is installed.
                            "--dhcp-option=6," + ",".join(f"10.1.0.{n}" for n in range(11, 17)))
            for name, value in (("DefaultRouterInfo", "10.9.9.9"), ("DomainNameInfo", "site.test"),
                                ("SntpServerHostInfo", "10.1.0.7:123"), ("DnsServersInfo[Priority=4].IpAddress", "10.1.0.14")):
                unit.wait_for_value("Hoc." + name, value)
            syslog = listen_to_syslog(unit)
            for line in ("MinSeverity=Info", "Ipv6AutomaticConfigurationInterface=Uplink", "HostName=mark"):
                unit.do("Hoc." + line)
            syslog.take('"mark"')
            self.assertNotIn("IPv6 router is 10.9.9.9", "".join(syslog.all))

            (unit.folder / "vorn/volatile/Components/CP_Bni/var/daemons_bni_fifo_lan0_ip4").write_text(
                'inform("", "", "10.1.0.2", "", "10.1.0.7", "a nameserver 10.6.6.6", "", "", "", "")\n')
            unit.wait_for_value("Hoc.DomainNameInfo", "")
            self.assertNotIn("10.6.6.6", (unit.folder / "etc/resolv.conf").read_text())
            unit.do("Hoc.AutomaticConfigurationInterface=Lan1")
            for name in ("DefaultRouterInfo", "DomainNameInfo", "SntpServerHostInfo"):
                self.assertEqual(unit.get("Hoc." + name), "")

    def test_keeps_the_time_of_its_server(self):
        with Unit(prepare=lambda folder: (folder / "dev/rtc").unlink()) as unit:
            self.assertRegex(unit.get("Hoc.SystemTime"), "^31/12/1999 19:")
            noon = 1909137600  # 1 July 2030, UTC.
            clock = [noon, False]  # It knows no other server, or has just started: it is believed, but asked again soon.
            serve_time(unit, clock)
            serve_names(unit, FAR_ADDRESS, FAR_ADDRESS)
            wait_for_address(unit)
            for line in ("StaticSntpServerHost=clock.test", "SntpConfigSource=Static",  # It cannot be found yet.
                         f"StaticDnsServers[Priority=1].IpAddress={FAR_ADDRESS}", "DnsServersConfigSource=Static"):
                unit.do("Hoc." + line)
            wait_until(lambda: unit.get("Hoc.SystemTime").startswith("01/07/2030 08:00"), lambda: unit.get("Hoc.SystemTime"))
            wait_until(lambda: (unit.folder / "dev/clock").read_text().startswith(str(noon)), "the machine's clock")
            unit.do("Hoc.StaticTimeZone=JST-9")
            self.assertRegex(unit.get("Hoc.SystemTime"), "^01/07/2030 21:00")
            clock[:] = [noon + 86400, True]
            wait_until(lambda: unit.get("Hoc.SystemTime").startswith("02/07/2030"), lambda: unit.get("Hoc.SystemTime"))

    def test_asks_again_soon_while_its_clock_has_never_been_set(self):
        with Unit(prepare=lambda folder: (folder / "dev/rtc").unlink()) as unit:
            wait_for_address(unit)
            all_frames, protocol, icmp, port_unreachable = 3, 23, 1, b"\3\3"
            with socket.socket(socket.AF_PACKET, socket.SOCK_RAW) as cable:
                cable.bind(("sw1", all_frames))
                cable.settimeout(PATIENCE)
                for line in (f"StaticSntpServerHost={FAR_ADDRESS}", "SntpConfigSource=Static"):
                    unit.do("Hoc." + line)
                for _ in range(2):  # The name servers that come up with the unit let it ask anew, too.
                    while (frame := cable.recv(1500))[protocol] != icmp or frame[34:36] != port_unreachable:
                        pass
            serve_time(unit, [1909137600, True])
            wait_until(lambda: unit.get("Hoc.SystemTime").startswith("01/07/2030"), lambda: unit.get("Hoc.SystemTime"))


if __name__ == "__main__":
    main()
