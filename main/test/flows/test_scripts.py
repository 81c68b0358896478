"""Configuration scripts and certificates, as an operator brings them to the unit."""

import contextlib
import http.server
import re
import socket
import ssl
import subprocess
import threading
import unittest

from unit import FAR_ADDRESS, UNIT_ADDRESS, Lines, Unit, main, wait_until

STORE = "vorn/persistent/Users/admin/usr"
RESULT = "Conf.ScriptsStatsLastTransferResult"


def with_script(*lines):
    return lambda folder: (folder / STORE / "start.cfg").write_text("\n".join(lines))


def make_certificate(folder, name, *options):
    """Answers the file with key and certificate."""
    subprocess.run(["openssl", "req", "-x509", "-newkey", "rsa:2048", "-nodes", "-subj", f"/CN={name}",
                    "-keyout", f"{name}.key", "-out", f"{name}.crt", *options], cwd=folder, check=True, capture_output=True)
    both = folder / f"{name}.pem"
    both.write_text((folder / f"{name}.key").read_text() + (folder / f"{name}.crt").read_text())
    return both


def serve(unit, certificate=None):
    """Serves the board's folder at the far end, and answers the address. Half of "cut.cfg" never comes."""
    class Handler(http.server.SimpleHTTPRequestHandler):
        def __init__(self, *arguments):
            super().__init__(*arguments, directory=unit.folder)

        def copyfile(self, source, to):
            to.write(source.read(30 if self.path == "/cut.cfg" else -1))

        def log_message(self, *_):
            pass

    server = http.server.ThreadingHTTPServer((FAR_ADDRESS, 0), Handler)
    if certificate:
        context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
        context.load_cert_chain(certificate)
        server.socket = context.wrap_socket(server.socket, server_side=True)
    threading.Thread(target=server.serve_forever, daemon=True).start()
    unit.closers += [server.shutdown, server.server_close]
    return f"{FAR_ADDRESS}:{server.server_port}"


def listen_to_syslog(unit):
    server = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
    server.bind((FAR_ADDRESS, 0))

    def datagrams():
        with server:
            yield from iter(lambda: server.recv(4096), b"")

    def wake_the_reader():
        with contextlib.suppress(OSError):  # It has no peer, but the reader wakes all the same.
            server.shutdown(socket.SHUT_RD)

    unit.closers.append(wake_the_reader)
    wait_until(lambda: UNIT_ADDRESS in unit.beside("ip address"), "the unit's address")
    for line in (f"Nlm.SyslogRemoteHost={FAR_ADDRESS}:{server.getsockname()[1]}", "Conf.MinSeverity=Info", "Cert.MinSeverity=Info"):
        unit.do(line)
    return Lines(datagrams())


def run_script(unit, files, text):
    """It must be a success, also when it runs again."""
    unit.do("Conf.ImageFileName=before")
    for file in files:
        (unit.folder / file).write_text(text + '\nConf.ImageFileName=""\n')
    unit.do("Conf.ConfiguredScriptsTransferAndRun")
    wait_until(lambda: unit.get("Conf.ImageFileName") == "", "the script's last line", 120)
    unit.wait_for_value("Conf.ScriptsStatsCurrentTransferState", "Idle")
    refused = lambda: [line for line in text.splitlines() if any(reply.startswith("error: ") for reply in unit.ask(line))]
    assert unit.get(RESULT) == "Success", refused()


def export(unit):
    """All settings, without the remarks."""
    file = unit.folder / STORE / "now.cfg"
    file.unlink(missing_ok=True)
    unit.do("Conf.ScriptExport Content=AllConfig Url=file://now.cfg")
    wait_until(lambda: file.exists() and unit.get("Conf.ScriptsStatsCurrentExportState") == "Idle", "the export")
    return "".join(line for line in file.read_text().splitlines(True) if not line.startswith("#"))


class Scripts(unittest.TestCase):
    def test_runs_the_operators_file_once(self):
        with Unit(prepare=with_script("Conf.ImageLocation=script")) as unit:
            unit.wait_for_value(RESULT, "Success")
            self.assertEqual(unit.get("Conf.ImageLocation"), "script")
            unit.do("Conf.ImageLocation=hand")
            syslog = listen_to_syslog(unit)
            unit.do("Conf.ConfiguredScriptsTransferAndRun")
            syslog.take("start.cfg is the same")
            self.assertEqual(unit.get("Conf.ImageLocation"), "hand")

            with_script("", "Conf.ScriptsTransferPassword=hunter2" + 70 * "x")(unit.folder)
            unit.do("Conf.ConfiguredScriptsTransferAndRun")
            self.assertNotIn("hunter2", syslog.take("start.cfg, line 2: Conf.ScriptsTransferPassword").string)
            unit.wait_for_value(RESULT, "ExecutionFailed")

    def test_adds_the_same_rows_each_time_that_it_runs(self):
        lines = ("Aaa.InsertUser UserName=boss", "Aaa.Users[UserName=boss].Password=his", "Bni.AddNetwork Name=Voice",
                 "Dhcp.AddSubnet Network=Lan1", "Dhcp.Subnets[NetworkInterfaceName=Lan1].StartAddress=192.168.0.100",
                 "Dhcp.AddStaticLease MacAddress=0011223344aa IpAddress=192.168.0.99", "SipEp.InsertGateway Name=second",
                 "SipEp.ErrorMappingInsertSipToCause SipCode=499 Cause=21", "alias Place=Conf.ImageLocation")
        with Unit() as unit:
            for expected, *added in (("Success",), ("Success", "# Once more."),
                                     ("ExecutionFailed", "SipEp.ErrorMappingInsertSipToCause SipCode=499 Cause=17")):
                unit.do("Conf.ImageFileName=before")
                with_script(*lines, *added, "Conf.ImageFileName=after")(unit.folder)
                unit.do("Conf.ConfiguredScriptsTransferAndRun")
                unit.wait_for_value("Conf.ImageFileName", "after")
                unit.wait_for_value("Conf.ScriptsStatsCurrentTransferState", "Idle")
                self.assertEqual(unit.get(RESULT), expected, added)

    def test_another_unit_takes_an_export_whole(self):
        def prepare(folder):
            for store in "Host", "Others":
                (certificates := folder / "vorn/persistent/profile/Certificates" / store).mkdir(parents=True)
                make_certificate(folder, store).rename(certificates / store)

        with Unit(prepare=prepare) as unit:
            for line in ("SipEp.InsertGateway Name=old", "SipEp.Gateway[Name=old].Delete=Delete", "Bni.AddNetwork Name=Old",
                         "Hoc.ManagementInterface=Old", "Lldp.NetworkInterface=Old",
                         "Bni.NetworkInterfaces[InterfaceName=Old].Delete=Delete"):
                unit.do(line)
            settings = export(unit)
            unit.do("Cert.HostCertificateAssociation[FileName=Host].Sip=Disable")
            run_script(unit, (f"{STORE}/start.cfg",), settings)
            self.assertEqual(export(unit), settings)
        with Unit() as unit:
            run_script(unit, (f"{STORE}/start.cfg",), settings)

    def test_goes_on_after_the_restart_of_the_unit_that_it_asks_for(self):
        # From then on it runs for its new administrator.
        with Unit(prepare=with_script("Aaa.InsertUser UserName=boss", "Aaa.BatchUser=boss", "Aaa.Users[UserName=admin].AccessRights=User",
                                      "MbPlk.ResetButtonManagement=DisablePartialReset", "Conf.RebootIfNeeded",
                                      "Conf.ScriptsTransferTimeOfDay=5")) as unit:
            unit.output.take("asked for a restart")
            unit.connect()
            unit.wait_for_value("Conf.ScriptsTransferTimeOfDay", "5")
            wait_until(lambda: not list(unit.folder.glob("vorn/persistent/Components/CP_Conf/bin/.conf*")), "the job's end")
            unit.wait_for_value(RESULT, "Success")

    def test_a_power_cut_in_the_restart_takes_nothing_back(self):
        with Unit() as unit:
            database = unit.folder / "vorn/persistent/Services/Conf/var/database.cfg"
            with_script("Bni.PppIdentity=kept", "Hoc.StaticSntpServerHost=10.0.0.9", "Reboot")(unit.folder)
            unit.do("Conf.ConfiguredScriptsTransferAndRun")
            wait_until(lambda: database.exists() and re.search('GenericChecksum" Value="[0-9a-f]', database.read_text()), "the script's end")
            unit.crash()
            unit.start()
            self.assertEqual(unit.get("Bni.PppIdentity") + unit.get("Hoc.StaticSntpServerHost"), "kept10.0.0.9")

    def test_a_script_that_ends_the_process_does_so_once(self):
        with Unit(prepare=with_script("Conf.ScriptsAllowRepeatedExecution=Enable", "Reboot", "Conf.ImageLocation=never")) as unit:
            unit.output.take("asked for a restart")
            unit.connect()
            (unit.folder / STORE / "next.cfg").write_text("Conf.ImageFileName=next")
            unit.do('Conf.ScriptsTransferAndRun GenericFileName=next.cfg SpecificFileName="" TransferProtocol=File')
            unit.wait_for_value("Conf.ImageFileName", "next")
            unit.wait_for_value(RESULT, "Success")
            self.assertEqual(unit.get("Conf.ImageLocation"), "")

    def test_a_script_that_another_one_fetches_restarts_the_unit_once_at_each_start(self):
        fetch = 'Conf.ScriptsTransferAndRun GenericFileName={} SpecificFileName="" TransferProtocol=File'.format

        def prepare(folder):
            with_script("Conf.ScriptsAllowRepeatedExecution=Enable", fetch("restart.cfg"))(folder)
            (folder / STORE / "restart.cfg").write_text("Pcm.Restart")
            (folder / STORE / "last.cfg").write_text("Conf.ImageFileName=last")

        with Unit(prepare=prepare) as unit:
            unit.output.take("asked for a restart")
            unit.connect()
            unit.do(fetch("last.cfg"))  # It comes behind what the start has asked for.
            unit.wait_for_value("Conf.ImageFileName", "last")
            unit.stop()
            unit.start()
            unit.output.take("asked for a restart")  # It is to run at each start.
            unit.connect()

    def test_a_script_that_dhcp_names_restarts_the_unit_twice_at_most(self):
        def prepare(folder):
            always_needs_one = "MbPlk.ResetButtonManagement=DisablePartialReset", "MbPlk.ResetButtonManagement=All", "Conf.RebootIfNeeded"
            (folder / STORE / "first.cfg").write_text("\n".join((*always_needs_one, "Conf.ImageFileName=first")))
            (folder / STORE / "second.cfg").write_text("Conf.ImageFileName=second")

        with Unit(prepare=prepare) as unit:
            unit.serve_dhcp("--dhcp-option-force=66,script=file://first.cfg", "--dhcp-option-force=67,script=file://second.cfg")
            for _ in range(2):
                unit.output.take("asked for a restart")
                unit.connect()
            unit.wait_for_value("Conf.ImageFileName", "second")

    def test_waits_for_the_services_that_it_restarts(self):
        with Unit(prepare=with_script("SipEp.Gateway[Name=default].Port=5090", "Scm.RestartRequiredServices",
                                      "SipEp.Gateway[Name=default].SecurePort=5091")) as unit:
            unit.wait_for_value(RESULT, "Success")
            self.assertEqual(unit.get("SipEp.Gateway[Name=default].SecurePort"), "5091")
            wait_until(lambda: ":5090" in unit.beside("ss -uln"), "the new port")

    def test_calls_off_the_restart_that_an_earlier_script_waits_for(self):
        with Unit() as unit:
            unit.wait_for_phones()
            unit.do("Port1 lift", "Port1 hears 350+440")
            for command, state in ("Scm.RestartRequiredServices GraceDelay=60", "ShuttingDown"), ("Scm.CancelRestartRequiredServices", "Unlocked"):
                with_script("SipEp.Gateway[Name=default].Port=5090", command)(unit.folder)
                unit.do("Conf.ConfiguredScriptsTransferAndRun")
                unit.wait_for_value("EpAdm.UnitAdminState", state)

    def test_runs_only_what_a_trusted_server_sends_whole(self):
        def prepare(folder):
            signed, named = ("-CA", "authority.crt", "-CAkey", "authority.key"), ("-addext", f"subjectAltName=IP:{FAR_ADDRESS}")
            for name, options in (("authority", ()), ("good", signed + named), ("stranger", named), ("other", signed)):
                make_certificate(folder, name, *options)
            for name, size in (("a.cfg", 512000), ("cut.cfg", 200), ("long.cfg", 512001)):
                (folder / name).write_text("Conf.ImageLocation=far\n".ljust(size, "#"))

        with Unit(prepare=prepare) as unit:
            syslog = listen_to_syslog(unit)
            unit.do(f"Cert.DownloadCertificate FileUrl=http://{serve(unit)}/authority.crt Type=Other")
            syslog.take("certificate is downloaded")
            self.assertEqual([row["IssuedTo"] for row in unit.table("Cert.OthersCertificatesInfo")], ["authority"])
            self.assertNotIn("hunter2", str(unit.ask("Cert.DownloadCertificate FileUrl=nothing://me:hunter2@host/a")))

            for server, name, told, location in (
                    ("stranger", "a.cfg", "no trusted authority", ""),
                    ("other", "a.cfg", "for another name", ""),
                    ("good", "cut.cfg", "The transfer failed", ""),
                    ("good", "long.cfg", "512000", ""),
                    ("good", "a.cfg", "generic script has succeeded", "far")):
                address = serve(unit, unit.folder / f"{server}.pem")
                syslog.forget()
                unit.do(f'Conf.ScriptsTransferAndRun GenericFileName={name} SpecificFileName="" TransferSrvHostname={address}')
                syslog.take(told)
                self.assertEqual(unit.get("Conf.ImageLocation"), location)

    def test_the_common_script_waits_for_the_units_own_when_that_breaks_off(self):
        def prepare(folder):
            for name in "own", "cut":
                (folder / f"{name}.cfg").write_text("Conf.ImageFileName=own".ljust(200, "#"))

        with Unit(prepare=prepare) as unit:
            address = serve(unit)
            for own, result, location in ("own", "Success", "own"), ("cut", "TransferFailed", "own"), ("none", "TransferFailed", "none"):
                (unit.folder / "common.cfg").write_text(f"Conf.ImageLocation={own}")
                unit.do(f"Conf.ScriptsTransferAndRun GenericFileName=common.cfg SpecificFileName={own}.cfg TransferSrvHostname={address} TransferProtocol=Http")
                unit.wait_for_value(RESULT, result)
                unit.wait_for_value("Conf.ScriptsStatsCurrentTransferState", "Idle")
                unit.wait_for_value("Conf.ImageLocation", location)

    def test_waits_for_the_certificates_that_it_brings(self):
        with Unit(prepare=lambda folder: make_certificate(folder, "authority")) as unit:
            port = serve(unit).partition(":")[2]
            unit.run("dnsmasq", "-d", "--conf-file=/dev/null", "--no-resolv", "--no-hosts", "--bind-interfaces",
                     f"--listen-address={FAR_ADDRESS}", f"--address=/far.test/{FAR_ADDRESS}").output.take("started")
            for name, expected in ("authority", "Success"), ("missing", "ExecutionFailed"), ("authority", "Success"):
                with_script(f"Hoc.StaticDnsServers[Priority=1].IpAddress={FAR_ADDRESS}", "Hoc.DnsServersConfigSource=Static",
                            f"Cert.DownloadCertificate FileUrl=http://far.test:{port}/{name}.crt Type=Other", "Conf.ImageLocation=ran")(unit.folder)
                unit.do("Conf.ImageLocation=before")
                unit.do("Conf.ConfiguredScriptsTransferAndRun")
                unit.wait_for_value("Conf.ImageLocation", "ran")
                unit.wait_for_value("Conf.ScriptsStatsCurrentTransferState", "Idle")
                self.assertEqual(unit.get(RESULT), expected)
                self.assertEqual(len(unit.table("Cert.OthersCertificatesInfo")), 1)

    def test_sip_presents_the_certificate_that_expires_last(self):
        def prepare(folder):
            (host := folder / "vorn/persistent/profile/Certificates/Host").mkdir(parents=True)
            make_certificate(folder, "authority")
            for name, days in (("early", "10"), ("late", "30"), ("middle", "20")):
                make_certificate(folder, name, "-days", days, "-CA", "authority.crt", "-CAkey", "authority.key",
                                 "-addext", "keyUsage=digitalSignature,keyEncipherment",
                                 "-addext", "extendedKeyUsage=serverAuth").rename(host / name)

        def presented():
            answer = subprocess.run(["openssl", "s_client", "-connect", f"{UNIT_ADDRESS}:5061"], input="", capture_output=True, text=True)
            return [line for line in answer.stdout.splitlines() if line.startswith("subject=")]

        with Unit(prepare=prepare) as unit:
            unit.set("SipEp.TransportConfig[GatewayName=default].TlsEnable=Enable")
            self.assertEqual(wait_until(presented, "a certificate"), ["subject=CN = late"])
            unit.do("Cert.HostCertificatesInfo[FileName=late].Delete=Delete")
            wait_until(lambda: presented() == ["subject=CN = middle"], presented)
            unit.do("Cert.HostCertificateAssociation[FileName=middle].Sip=Disable")
            wait_until(lambda: presented() == ["subject=CN = early"], presented)


if __name__ == "__main__":
    main()
