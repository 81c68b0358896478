"""The unit as an auto-configuration server sees it, through the played TR-069 daemon."""

import pathlib
import socket
import struct
import unittest

from test_firmware import prepare, publish
from test_scripts import serve
from unit import FAR_ADDRESS, UNIT_ADDRESS, Lines, Unit, main, wait_until

TEXT, NUMBER, DATE, BOOLEAN = 6, 9, 11, 18
SERVER = "Device.ManagementServer."
PROFILE = "Device.Services.VoiceService.1.VoiceProfile.1."


def text(value):
    return value.encode() + b"\0"


def encode(value):
    if isinstance(value, str):
        return TEXT, text(value)
    return BOOLEAN if isinstance(value, bool) else NUMBER, struct.pack("!I", value)


class Daemon:
    """Waits until a daemon runs, and speaks through it."""

    def __init__(self, unit):
        self.unit = unit
        self.sequence = 0
        self.socket = socket.socket(socket.AF_UNIX)
        unit.closers.append(self.socket.close)
        path = str(unit.folder / "vorn/persistent/Services/Cwmp/var/orders")
        wait_until(lambda: self.socket.connect_ex(path) == 0, "a daemon")
        self.pid = struct.unpack("3i", self.socket.getsockopt(socket.SOL_SOCKET, socket.SO_PEERCRED, 12))[0]
        self.heard = Lines(self.socket.makefile("rb"))
        lines = (unit.folder / "vorn/volatile/Services/Cwmp/var/dps.param").read_text().splitlines()
        self.parameters = dict(line.split(";", 1) for line in lines)

    def order(self, line):
        self.socket.sendall(line.encode() + b"\n")

    def ask(self, kind, body=b""):
        """Answers the body of the response."""
        self.sequence = self.sequence % 255 + 1
        self.order((struct.pack("!HBB", 4 + len(body), kind, self.sequence) + body).hex())
        return bytes.fromhex(self.heard.take(f"^....{kind + 1:02x}{self.sequence:02x}(.*)")[1])

    def get(self, name):
        """Answers the value, or a tuple with the fault."""
        body = self.ask(1, bytes(2) + text(name))
        fault, kind = struct.unpack_from("!HB", body)
        if fault or kind in (TEXT, DATE):
            return (fault,) if fault else body[5:-1].decode()
        return (bool if kind == BOOLEAN else int)(int.from_bytes(body[5:], "big"))

    def set(self, name, value):
        kind, data = encode(value)
        return int.from_bytes(self.ask(3, struct.pack("!BHH", kind, 0, len(name) + 1) + text(name) + data), "big")

    def download(self, key, url, kind="3 Vendor Configuration File"):
        texts = [text(part) for part in (key, kind, url, "", "")]
        offsets = [sum(map(len, texts[:n])) for n in range(5)]
        assert self.ask(7, struct.pack("!5H", *offsets) + b"".join(texts)) == bytes(2)

    def result(self, key):
        """Answers the fault that a download ends with."""
        status = wait_until(lambda: (body := self.ask(9, bytes(2) + text(key)))[0] and body, "the download's end")
        assert status[0] == 1, status
        return int.from_bytes(status[1:], "big")

    def wait_for_update(self, name, value):
        kind, data = encode(value)
        self.heard.take("^....0300" + (struct.pack("!BHH", kind, 0, len(name) + 1) + text(name) + data).hex() + "$")

    def wait_for_end(self):
        wait_until(lambda: self.heard.ended, "the daemon's end")

    @property
    def arguments(self):
        return pathlib.Path(f"/proc/{self.pid}/cmdline").read_text().split("\0")[1:-1]


def manage(unit, *settings, url=f"http://{FAR_ADDRESS}/acs"):
    wait_until(lambda: UNIT_ADDRESS in unit.beside("ip address"), "the unit's address")
    unit.set(*settings)
    unit.do(f"Cwmp.AcsStaticUrl={url}")
    unit.do("Cwmp.AcsUrlConfigSource=Static")
    return Daemon(unit)


class Tr069(unittest.TestCase):
    def check_writes(self, daemon, unit, cases):
        """Each: the parameter, its value, and the settings that show it afterwards."""
        for name, value, settings in cases:
            self.assertEqual(daemon.set(name, value), 0, name)
            self.assertEqual(daemon.get(name), value, name)
            self.assertEqual({setting: unit.get(setting) for setting in settings}, settings)

    def test_shows_the_unit_and_takes_its_settings(self):
        with Unit() as unit:
            daemon = manage(unit, "Hoc.ManagementInterface=All", "Hoc.DnsServersConfigSource=Static",
                            "Hoc.StaticDnsServers[Priority=1].IpAddress=10.0.0.1",
                            "Hoc.StaticDnsServers[Priority=2].IpAddress=10.0.0.2")
            self.assertEqual(daemon.arguments[:1] + daemon.arguments[3:], ["device", "0.0.0.0", "7547", "-1", "0"])
            self.assertEqual(len(daemon.parameters), 50)
            for name, line in (
                ("Device.DeviceSummary", "6;0;5;4;1;-1;0;-1;;Device:1.0[](Baseline:1)"),
                ("Device.LAN.", "98;0;0;0;1;-1;-1;-1;;"),
                ("Device.LAN.IPAddress", f"6;0;6;4;1;-1;2;-1;;{UNIT_ADDRESS}"),
                (SERVER + "ConnectionRequestURL", f"6;0;6;4;1;-1;0;-1;;http://{UNIT_ADDRESS}:7547/"),
                (SERVER + "ConnectionRequestPassword", "6;0;0;1;1;-1;-1;2;;admin"),
                (SERVER + "NATDetected", "18;0;0;2;1;-1;2;2;;0"),
            ):
                self.assertEqual(daemon.parameters[name], line, name)
            for name, value in (
                ("Device.LAN.AddressingType", "Static"), ("Device.LAN.SubnetMask", "255.255.255.0"),
                ("Device.LAN.DNSServers", "10.0.0.1, 10.0.0.2"),
                ("Device.LAN.MACAddress", unit.get("Dcm.UnitInfoMacAddress")), (SERVER + "STUNServerAddress", FAR_ADDRESS),
                (SERVER + "STUNServerPort", 3478), ("Device.Nothing", (9005,)), ("Device.DeviceSummary", (9002,)),
            ):
                self.assertEqual(daemon.get(name), value, name)
            self.assertRegex(daemon.get("Device.Time.CurrentLocalTime"), r"^[1-9]\d{3}-\d\d-\d\dT\d\d:\d\d:\d\dZ$")
            self.assertRaises(ConnectionRefusedError, socket.create_connection, (UNIT_ADDRESS, 9))
            wait_until(lambda: daemon.get("Device.LAN.Stats.TotalPacketsSent") > 0, "a packet")
            self.assertEqual(daemon.ask(21), bytes(2) + text(UNIT_ADDRESS))

            self.check_writes(daemon, unit, (
                ("Device.Time.NTPServer1", FAR_ADDRESS, {"Hoc.StaticSntpServerHost": FAR_ADDRESS, "Hoc.SntpConfigSource": "Static"}),
                ("Device.Time.LocalTimeZone", "CET-1", {"Hoc.StaticTimeZone": "CET-1"}),
                (SERVER + "PeriodicInformInterval", 90, {"Cwmp.PeriodicInformInterval": "90", "Cwmp.NeedRestartInfo": "No"}),
                (SERVER + "STUNEnable", True, {}),
                (SERVER + "NATDetected", True, {"Cwmp.Tr111NatDetected": "Yes"}),
                (SERVER + "STUNServerPort", 99, {"Cwmp.Tr111StunServerHost": f"{FAR_ADDRESS}:99"}),
                (SERVER + "STUNMinimumKeepAlivePeriod", 30, {"Cwmp.Tr111StunKeepAlivePeriod": "30-30"}),
                (SERVER + "ParameterKey", "key", {}),
            ))
            daemon.wait_for_update("Device.Time.NTPServer1", FAR_ADDRESS)
            for name, value, fault in (
                ("Device.Time.NTPServer1", "a:65536", 9007), (SERVER + "Username", "x" * 300, 9007),
                (SERVER + "Password", "\1", 9007), (SERVER + "PeriodicInformInterval", 0, 9007),
                (SERVER + "URL", "ftp://acs", 9007), (SERVER + "STUNServerPort", 65536, 9007),
                (SERVER + "STUNMinimumKeepAlivePeriod", 3601, 9007), ("Device.LAN.IPAddress", "10.0.0.1", 9005),
                (PROFILE + "SIP.ProxyServer", "proxy", 9001),
            ):
                self.assertEqual(daemon.set(name, value), fault, name)
            unit.do("Cwmp.Username=unit")
            daemon.wait_for_update(SERVER + "Username", "unit")

            # The first client after a restart of the service knows the unit as well as the others.
            unit.set("Cwmp.RootElement=InternetGatewayDevice")
            daemon.wait_for_end()
            second = Daemon(unit)
            self.assertEqual((second.arguments[0], len(second.parameters)), ("gateway", 35))
            for name in ("SerialNumber", "SoftwareVersion"):
                line = second.parameters["InternetGatewayDevice.DeviceInfo." + name]
                self.assertEqual(line, daemon.parameters["Device.DeviceInfo." + name])
                self.assertRegex(line, ";;.")
            self.assertEqual(second.get("InternetGatewayDevice.ManagementServer.PeriodicInformInterval"), 90)

    def test_renames_the_batch_user_without_losing_him(self):
        with Unit() as unit:
            daemon = manage(unit, "Aaa.InsertUser UserName=ann Password=hers")
            users = lambda: {row["UserName"]: row["Password"] for row in unit.table("Aaa.Users")}
            before = users()
            for name in ("ann", ""):
                self.assertEqual(daemon.set(SERVER + "ConnectionRequestUsername", name), 9007)
            self.assertEqual(users(), before)

            self.assertEqual(daemon.set(SERVER + "ConnectionRequestUsername", "acs"), 0)
            self.assertEqual(daemon.get(SERVER + "ConnectionRequestPassword"), "admin")
            self.assertEqual(daemon.set("Device.Time.LocalTimeZone", "CET-1"), 0)
            self.assertEqual(daemon.set(SERVER + "ConnectionRequestUsername", "admin"), 0, "the old one has gone")
            self.assertEqual(users(), before)

    def test_sets_up_the_phones(self):
        with Unit("mixed") as unit:
            daemon = manage(unit, "Cwmp.Tr104Enable=Enable")
            self.assertEqual(len(daemon.parameters), 77 + 2 * 6)
            self.assertEqual(daemon.set(PROFILE + "Line.3.DirectoryNumber", "3"), 9005)
            agent, transport = "SipEp.UserAgent[EpId=Port2].", "SipEp.TransportConfig[GatewayName=default]."
            self.check_writes(daemon, unit, (
                (PROFILE + "Line.2.DirectoryNumber", "Hall", {agent + "FriendlyName": "Hall"}),
                (PROFILE + "Line.2.SIP.AuthUserName", "ann", {agent + "Username": "ann", "SipEp.Authentication[Index=2].EpId": "Port2"}),
                (PROFILE + "Line.2.SIP.URI", "22@own.test", {agent + "Username": "22", agent + "ContactDomain": "own.test"}),
                (PROFILE + "Line.2.SIP.AuthUserName", "bob", {agent + "Username": "22"}),
                (PROFILE + "SIP.UserAgentDomain", "all.test", {agent + "ContactDomain": "own.test"}),
                (PROFILE + "SIP.RegistrarServer", "2001:db8::1", {}),
                (PROFILE + "SIP.RegistrarServerPort", 5080, {"SipEp.DefaultStaticRegistrarServerHost": "[2001:db8::1]:5080"}),
                (PROFILE + "SIP.OutboundProxy", "", {"SipEp.DefaultStaticProxyOutboundHost": ""}),
                (PROFILE + "SIP.OutboundProxyPort", 0, {"SipEp.DefaultStaticProxyOutboundHost": ""}),
                (PROFILE + "SIP.UserAgentTransport", "TCP", {transport + "TcpEnable": "Enable", transport + "UdpEnable": "Disable"}),
                (PROFILE + "SIP.UserAgentPort", 5090, {}),
                ("Device.Services.VoiceService.1.Capabilities.SIP.DigitMap", "xx", {}),
            ))
            daemon.wait_for_update(PROFILE + "Line.1.SIP.URI", "1001@all.test")
            for name, value in (("SIP.UserAgentTransport", "SCTP"), ("SIP.UserAgentDomain", "x" * 400), ("Line.2.SIP.URI", "23@" + "x" * 400)):
                before = daemon.get(PROFILE + name)
                self.assertEqual((daemon.set(PROFILE + name, value), daemon.get(PROFILE + name)), (9007, before), name)
            self.assertEqual(daemon.set(PROFILE + "Line.2.SIP.AuthPassword", "secret"), 0)
            self.assertEqual(unit.get("SipEp.Authentication[Index=2].Password"), "secret")
            self.assertEqual(daemon.set(PROFILE + "Line.2.SIP.URI", ""), 0)
            self.assertEqual(daemon.get(PROFILE + "Line.2.SIP.URI"), "bob@all.test")
            wait_until(lambda: ":5090 " in unit.beside("ss -ltn"), "the restart that nobody has to ask for")

    def test_runs_a_script_and_restarts_the_unit(self):
        with Unit() as unit:
            daemon = manage(unit)
            (unit.folder / "acs.cfg").write_text("Hoc.SystemLocation=cellar\n")
            server = serve(unit)
            daemon.download("missing", f"http://{server}/none.cfg")
            daemon.download("good", f"http://{server}/acs.cfg")
            self.assertEqual((daemon.result("good"), daemon.result("missing")), (0, 9016))
            self.assertEqual(unit.get("Hoc.SystemLocation"), "cellar")

            daemon.ask(5)
            unit.output.take("Shutdown completed")
            daemon.wait_for_end()
            unit.connect()
            self.assertEqual(Daemon(unit).get(SERVER + "URL"), f"http://{FAR_ADDRESS}/acs")

    def test_tells_of_new_firmware_after_its_restart(self):
        with Unit(prepare=prepare) as unit:
            publish(unit.folder, pack="packs")
            daemon = manage(unit)
            daemon.download("update", f"http://{serve(unit)}/packs/Vorn.mfp", "1 Firmware Upgrade Image")
            unit.output.take("Firmware Version: 2.0", 60)
            unit.connect()
            daemon = Daemon(unit)
            self.assertEqual(daemon.result("update"), 0)
            self.assertRegex(daemon.parameters["Device.DeviceInfo.SoftwareVersion"], ";;2.0$")

    def test_finds_its_server_by_dhcp(self):
        with Unit() as unit:
            unit.serve_dhcp("--dhcp-option-force=vendor:dslforum.org,1,http://10.1.0.1/acs")
            self.assertEqual(Daemon(unit).get(SERVER + "URL"), "http://10.1.0.1/acs")


if __name__ == "__main__":
    main()
