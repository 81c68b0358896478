"""Whom a TLS gateway talks to, with openssl as its server and as the responder for that server's certificate."""

import re
import shutil
import socket
import ssl
import subprocess
import threading
import time
import unittest

from test_scripts import listen_to_syslog, make_certificate, serve
from test_sip_gateways import restart
from unit import FAR_ADDRESS, Unit, main, wait_until

RESPONDER_PORT = 8888
SIGNED = ("-CA", "authority.crt", "-CAkey", "authority.key")


def trust_an_authority(folder):
    make_certificate(folder, "authority")
    (trusted := folder / "vorn/persistent/profile/Certificates/Others").mkdir(parents=True, exist_ok=True)
    shutil.copy(folder / "authority.crt", trusted)


def certify(folder, begins_in_seconds, days, name="authority"):
    """What the authority certifies of its own key under that name, valid from then on."""
    (folder / "ca.cnf").write_text("[ca]\ndefault_ca=a\n[a]\ndatabase=index.txt\nunique_subject=no\nserial=serial\nnew_certs_dir=.\npolicy=p\n"
                                   "x509_extensions=e\n[p]\ncommonName=supplied\n[e]\nbasicConstraints=CA:TRUE\n")
    (folder / "index.txt").touch()
    begin, end = (time.strftime("%Y%m%d%H%M%SZ", time.gmtime(time.time() + begins_in_seconds + after)) for after in (0, days * 86400))
    issuer = "-selfsign" if name == "authority" else "-cert authority.crt"
    subprocess.run(f"openssl req -new -key authority.key -subj /CN={name} | openssl ca -config ca.cnf {issuer} -batch -in /dev/stdin"
                   f" -keyfile authority.key -md sha256 -create_serial -startdate {begin} -enddate {end} -notext -out renewed.crt",
                   shell=True, cwd=folder, check=True, capture_output=True)
    return folder / "renewed.crt"


def use_tls(unit, *settings):
    """The one gateway then sends OPTIONS as soon as it has a connection."""
    unit.set(*(f"SipEp.{line}" for line in (
        "Gateway[Name=local].Delete=Delete", "TransportConfig[GatewayName=default].TlsEnable=Enable", "MinSeverity=Info",
        f"DefaultStaticProxyHomeDomainHost={FAR_ADDRESS}:5061", 'DefaultStaticRegistrarServerHost=""',
        "SipKeepAliveMethod=SipOptions", *settings)))


def wait_for_port(port):
    wait_until(lambda: f":{port} " in subprocess.check_output(["ss", "-ltn"], text=True), f"a listener at {port}")


def serve_tls(unit, name, *options):
    return begin_server(unit, "-cert", make_certificate(unit.folder, name, *options))


def begin_server(unit, *options):
    """It prints what it receives."""
    server = unit.run("openssl", "s_server", "-accept", f"{FAR_ADDRESS}:5061", *options)
    wait_for_port(5061)
    return server


def end(server):
    """Answers whether it has received any SIP."""
    server.kill()
    wait_until(lambda: server.output.ended, "the end of its output")
    return any("SIP/2.0" in line for line in server.output.all)


def checked_by_responder(serial):
    return (*SIGNED, "-set_serial", serial, "-addext", f"authorityInfoAccess=OCSP;URI:http://{FAR_ADDRESS}:{RESPONDER_PORT}")


class TlsProxy:
    """Answers each request with 200, on behalf of a phone that the unit cannot reach itself.

    To the first request of the method that is refused it closes the connection.
    """

    def __init__(self, port, certificate, route="far.test"):
        self.requests, self.connections = [], []
        self.route, self.refused = route, None
        self.context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
        self.context.load_cert_chain(certificate)
        self.listener = socket.create_server((FAR_ADDRESS, port))
        threading.Thread(target=self._accept, daemon=True).start()

    def _accept(self):
        try:
            while True:
                self.connections.append(self.context.wrap_socket(self.listener.accept()[0], server_side=True))
                threading.Thread(target=self._serve, args=self.connections[-1:], daemon=True).start()
        except OSError:
            pass

    def _serve(self, connection):
        try:
            while request := connection.recv(65536).decode():
                self.requests.append(request.split()[0])
                if self.requests[-1] == self.refused:
                    self.refused = None
                    self.connections.remove(connection)
                    connection.unwrap().close()
                    return
                headers = re.findall("(?m)^(?:Via|From|To|Call-ID|CSeq):[^\r]*", request)
                headers = [line + ";tag=far" * (line.startswith("To:") and "tag=" not in line) for line in headers]
                body = ""
                if request.startswith("INVITE"):
                    body = f"v=0\r\no=- 1 1 IN IP4 {FAR_ADDRESS}\r\ns=-\r\nc=IN IP4 {FAR_ADDRESS}\r\nt=0 0\r\nm=audio 40000 RTP/AVP 0\r\n"
                    headers += ["Contact: <sip:phone@10.9.9.9>", f"Record-Route: <sip:{self.route};lr>", "Content-Type: application/sdp"]
                if not request.startswith("ACK"):
                    connection.send("\r\n".join(["SIP/2.0 200 OK", *headers, f"Content-Length: {len(body)}", "", body]).encode())
        except OSError:
            pass

    def wait(self, method):
        wait_until(lambda: method in self.requests, lambda: f"{method}: {self.requests}")

    def close(self):
        for end in (self.listener, *self.connections):
            end.shutdown(socket.SHUT_RDWR)
            end.close()


class SipTls(unittest.TestCase):
    def test_a_call_outlives_the_server_that_carried_it(self):
        with Unit() as unit:
            unit.wait_for_phones()
            certificate = make_certificate(unit.folder, "far.test")
            first, second = (TlsProxy(port, certificate) for port in (5061, 5062))
            unit.closers.append(second.close)
            unit.run("dnsmasq", "-d", "--conf-file=/dev/null", "--no-resolv", "--no-hosts", "--bind-interfaces",
                     f"--listen-address={FAR_ADDRESS}", "--local=/test/", f"--host-record=a.far.test,{FAR_ADDRESS}",
                     "--srv-host=_sips._tcp.far.test,a.far.test,5061,1", "--srv-host=_sips._tcp.far.test,a.far.test,5062,2")
            unit.set(f"Hoc.StaticDnsServers[Priority=1].IpAddress={FAR_ADDRESS}", "Hoc.DnsServersConfigSource=Static")
            use_tls(unit, "TransportConfig[GatewayName=default].UdpEnable=Disable", "DefaultStaticProxyHomeDomainHost=far.test:0",
                    "InteropTlsCertificateValidation=NoValidation", "TransportTlsPersistentRetryInterval=5")
            first.wait("OPTIONS")
            unit.do("Port1 lift", "Port1 hears 350+440")
            unit.do("Port1 dial 7")
            first.wait("ACK")

            first.close()
            second.wait("OPTIONS")
            unit.do("Port1 hangup")
            second.wait("BYE")

    def test_what_meets_the_end_of_its_connection_goes_over_the_next_one(self):
        with Unit() as unit:
            unit.wait_for_phones()
            certificate = make_certificate(unit.folder, FAR_ADDRESS)
            route = f"{FAR_ADDRESS}:5061;transport=tls"
            server = TlsProxy(5061, certificate, route)
            use_tls(unit, "TransportConfig[GatewayName=default].UdpEnable=Disable", "InteropTlsCertificateValidation=NoValidation",
                    "TransportTlsPersistentRetryInterval=5")
            server.wait("OPTIONS")
            for refused in ("INVITE", "BYE", None):
                server.requests.clear()
                server.refused = refused
                unit.do("Port1 lift", "Port1 hears 350+440")
                unit.do("Port1 dial 7")
                server.wait("ACK")
                if not refused:
                    server.close()
                unit.do("Port1 hangup")
                if not refused:
                    server = TlsProxy(5061, certificate, route)
                    unit.closers.append(server.close)
                wait_until(lambda: server.requests.count("BYE") == 1 + (refused == "BYE"), lambda: server.requests, 20)

    def test_talks_only_to_the_server_that_it_wanted(self):
        with Unit(prepare=trust_an_authority) as unit:
            syslog = listen_to_syslog(unit)
            use_tls(unit)
            for name, options, told in (("other.test", SIGNED, "has failed.* another name"), (FAR_ADDRESS, (), "is not trusted")):
                server = serve_tls(unit, name, *options)
                restart(unit)
                syslog.take(f"{FAR_ADDRESS}:5061 {told}")
                self.assertFalse(end(server), name)

            server = serve_tls(unit, FAR_ADDRESS, *SIGNED)
            restart(unit)
            server.output.take("OPTIONS sip:")

    def test_tells_whose_certificate_was_refused_and_why(self):
        def show_one_of_its_own(folder):
            trust_an_authority(folder)
            (own := folder / "vorn/persistent/profile/Certificates/Host").mkdir(parents=True)
            shutil.copy(make_certificate(folder, "unit", "-addext", "keyUsage=digitalSignature", "-addext", "extendedKeyUsage=clientAuth"), own)

        with Unit(prepare=show_one_of_its_own) as unit:
            syslog = listen_to_syslog(unit)
            use_tls(unit, "TransportTlsPersistentRetryInterval=5")
            for begins_in_days, options, told in (
                    (-9, (), "has expired"), (1, (), "is not valid yet"),
                    (-1, ("-Verify", 1, "-verify_return_error", "-CAfile", "authority.crt"), "does not accept the unit's own")):
                certificate = certify(unit.folder, begins_in_days * 86400, 5, FAR_ADDRESS)
                server = begin_server(unit, "-cert", certificate, "-key", "authority.key", *options)
                syslog.take(f"{FAR_ADDRESS}:5061 has failed: the server.* {told}")
                self.assertFalse(end(server), told)

    def test_trusts_at_once_whom_a_script_brings(self):
        with Unit() as unit:
            syslog = listen_to_syslog(unit)
            use_tls(unit, "TransportTlsPersistentRetryInterval=5")
            for name in "former", "authority":
                make_certificate(unit.folder, name)
            server = serve_tls(unit, FAR_ADDRESS, *SIGNED)
            syslog.take("is not trusted")

            address = serve(unit)
            (unit.folder / "provider.cfg").write_text("\n".join(
                f"Cert.DownloadCertificate FileUrl=http://{address}/{name}.crt Type=Other" for name in ("missing", "former", "authority")))
            unit.do(f'Conf.ScriptsTransferAndRun GenericFileName=provider.cfg SpecificFileName="" TransferSrvHostname={address}'
                    ' TransferProtocol=Http')
            syslog.take('no file "missing.crt"')
            server.output.take("OPTIONS sip:", 60)
            self.assertEqual(unit.get("SipEp.NeedRestartInfo"), "No")

            # The connection stays, but there is no other one.
            unit.do("Cert.OthersCertificatesInfo[FileName=authority.crt].Delete=Delete")
            syslog.forget()
            server.kill()
            serve_tls(unit, FAR_ADDRESS, *SIGNED)
            syslog.take("is not trusted", 60)

    def test_trusts_an_authority_as_soon_as_its_certificate_is_valid(self):
        def trust_a_young_authority(folder):
            trust_an_authority(folder)
            shutil.copy(certify(folder, 20, 9), folder / "vorn/persistent/profile/Certificates/Others/authority.crt")

        with Unit(prepare=trust_a_young_authority) as unit:
            use_tls(unit, "TransportTlsPersistentRetryInterval=5")
            serve_tls(unit, FAR_ADDRESS, *SIGNED).output.take("OPTIONS sip:", 60)

    def test_refuses_a_revoked_certificate_but_not_for_a_silent_responder(self):
        def trust_it_and_its_expired_certificate(folder):
            trust_an_authority(folder)
            shutil.copy(certify(folder, -9 * 86400, 5), folder / "vorn/persistent/profile/Certificates/Others/old.crt")

        with Unit(prepare=trust_it_and_its_expired_certificate) as unit:
            syslog = listen_to_syslog(unit)
            (unit.folder / "index.txt").write_text("R\t491231000000Z\t200101000000Z\t0A\tunknown\t/CN=revoked\n"
                                                   "V\t491231000000Z\t\t0B\tunknown\t/CN=good\n")
            responder = unit.run("openssl", "ocsp", "-index", "index.txt", "-port", RESPONDER_PORT, "-CA", "authority.crt",
                                 "-rsigner", "authority.crt", "-rkey", "authority.key", "-ndays", 1)
            wait_for_port(RESPONDER_PORT)

            # Mandatory, because on a busy machine the responder may be too late once.
            server = serve_tls(unit, FAR_ADDRESS, *checked_by_responder("10"))
            use_tls(unit, "TransportTlsCertificateTrustLevel=OcspMandatory", "TransportTlsPersistentRetryInterval=5")
            syslog.take(": revoked")
            syslog.take("is not trusted")
            self.assertFalse(end(server))

            server = serve_tls(unit, FAR_ADDRESS, *checked_by_responder("11"))
            restart(unit)
            syslog.take(": good")
            server.output.take("OPTIONS sip:")

            responder.kill()
            with socket.create_server((FAR_ADDRESS, RESPONDER_PORT)):
                server.output.forget()
                unit.set("SipEp.TransportTlsCertificateTrustLevel=OcspOptional")
                syslog.take("does not answer")
                server.output.take("OPTIONS sip:")

    def test_the_units_own_phones_need_no_certificate(self):
        with Unit() as unit:
            syslog = listen_to_syslog(unit)
            unit.set(*(f"SipEp.TransportConfig[GatewayName=default].{column}=Enable" for column in ("TlsEnable", "ContactEnable")))
            syslog.take("TLS is used without a host certificate")
            unit.wait_for_phones()
            unit.do("Port1 lift", "Port1 hears 350+440")
            unit.do("Port1 dial 1002", "Port2 rings")
            unit.do("Port2 lift")
            unit.do("Port1 tone 1000", "Port2 hears 1000")
            unit.do("Port2 hangup", "Port1 hears 480+620")


if __name__ == "__main__":
    main()
