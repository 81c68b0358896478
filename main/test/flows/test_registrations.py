"""Registrations, waiting messages and call completion, with a scripted server and with a foreign registrar."""

import re
import signal
import time
import unittest

from peers import Dialog, Proxy, Registrar, SipPeer, Softphone
from test_host import serve_names
from test_scripts import make_certificate
from unit import FAR_ADDRESS, Unit, main, wait_until

PORT1 = "SipEp.UserAgent[EpId=Port1]"
CREDENTIALS = ("SipEp.InsertAuthentication", *(f"SipEp.Authentication[Index=1].{cell}" for cell in (
    "ValidateRealm=Disable", "Username=1001", "Password=secret")))
REGISTER = (f"SipEp.DefaultStaticRegistrarServerHost={FAR_ADDRESS}:0", f"{PORT1}.GatewayName=default", f"{PORT1}.Register=Enable")
SUMMARY = "Content-Type: application/simple-message-summary"


def wait_for_state(unit, table, column, state):
    def states():
        return [row[column] for row in unit.table(f"SipEp.{table}")]

    wait_until(lambda: states() == [state], lambda: f"{table}: {states()}")


def wait_for_registration(unit, state):
    wait_for_state(unit, "RegistrationStatus", "State", state)


def accept_subscription(server, subscribe):
    """Answers the dialog in which the server notifies."""
    server.answer(subscribe, 200, f"Expires: {subscribe['Expires']}")
    return Dialog(server, re.search("<(.*?)>", subscribe["Contact"])[1], subscribe["To"] + ";tag=far", subscribe["From"],
                  subscribe["Call-ID"])


def notify(dialog, event, content_type, body, status=200):
    dialog.request("NOTIFY", f"Event: {event}", "Subscription-State: active", content_type, body=body)
    dialog.peer.expect(f"{status} NOTIFY")


class Registrations(unittest.TestCase):
    def test_registers_refreshes_and_follows_the_lock(self):
        with Unit() as unit:
            server = SipPeer(unit)
            unit.set(*CREDENTIALS, *REGISTER)
            server.answer(server.expect("REGISTER"), 401, 'WWW-Authenticate: Digest realm="far", nonce="1"')
            first = server.expect("REGISTER")
            self.assertIn('username="1001"', first["Authorization"])
            server.answer(first, 200, f"Contact: {first['Contact']};expires=61")
            refresh = server.expect("REGISTER")
            self.assertEqual((refresh["Call-ID"], refresh["Contact"]), (first["Call-ID"], first["Contact"]))
            server.answer(refresh, 200, f"Contact: {first['Contact']}")
            wait_for_registration(unit, "Registered")

            unit.do("EpAdm.Endpoint[EpId=Port1].ForceLock=ForceLock")
            removal = server.expect("REGISTER")
            self.assertEqual(removal["Contact"], first["Contact"] + ";expires=0")
            server.answer(removal, 200)
            wait_for_registration(unit, "Unregistered")

            unit.do("EpAdm.Endpoint[EpId=Port1].Unlock=Unlock")
            server.answer(server.expect("REGISTER"), 423, "Min-Expires: 300")
            longer = server.expect("REGISTER")
            self.assertEqual(longer["Contact"], first["Contact"] + ";expires=300")
            server.answer(longer, 403)
            wait_for_registration(unit, "Rejected")

    def test_a_user_is_registered_as_soon_as_he_is_set(self):
        with Unit() as unit:
            server = SipPeer(unit)
            unit.set(REGISTER[0])
            unit.do(f"{PORT1}.Register=Enable")
            unit.do(f"{PORT1}.Username=4930")

            def expect_register(user, end):
                register = server.expect("REGISTER")
                self.assertRegex(register["Contact"], f"sip:{user}@.*{end}$")
                server.answer(register, 200, f"Contact: {register['Contact']}")

            expect_register(4930, ">")
            wait_for_registration(unit, "Registered")
            unit.do(f"{PORT1}.Username=4931")
            expect_register(4930, ";expires=0")
            expect_register(4931, ">")

    def test_registers_as_soon_as_it_can_find_its_registrar(self):
        with Unit() as unit:
            server = SipPeer(unit)
            unit.set(*REGISTER, "SipEp.DefaultStaticRegistrarServerHost=far.test")
            wait_for_registration(unit, "Unreachable")
            serve_names(unit, FAR_ADDRESS, FAR_ADDRESS)
            unit.serve_dhcp(f"--dhcp-option=6,{FAR_ADDRESS}")
            server.expect("REGISTER")

    def test_calls_go_to_the_server_that_has_registered_them(self):
        with Unit() as unit:
            served = []
            servers = [Registrar(unit, f"192.168.0.{host}", served) for host in (21, 22)]
            names = serve_names(unit, FAR_ADDRESS, FAR_ADDRESS, *(f"--host-record=far.test,{server.host}" for server in servers))
            unit.set(f"Hoc.StaticDnsServers[Priority=1].IpAddress={FAR_ADDRESS}", "Hoc.DnsServersConfigSource=Static")
            unit.set(*REGISTER, "SipEp.DefaultStaticRegistrarServerHost=far.test", "SipEp.DefaultStaticProxyHomeDomainHost=far.test",
                     f"{PORT1}.Username=1001", "SipEp.InteropTransmissionTimeout=1")
            wait_for_registration(unit, "Registered")

            def call():
                unit.do("Port1 lift", "Port1 hears 350+440")
                unit.do("Port1 dial 112#", "Port1 hears 480+620")
                unit.do("Port1 hangup")
                unit.wait_for_phones()
                return served[-1]

            self.assertEqual([True, True], [call(), call()])  # The name server turns the addresses round.
            home, other = sorted(servers, key=lambda server: not server.users)
            home.dead = True
            call()  # This one is lost.
            wait_until(lambda: other.users, "a registration with the other server")
            self.assertTrue(call())
            home.dead = False
            home.users.clear()
            self.assertTrue(call())
            other.users.clear()
            call()  # Lost too: it has forgotten its users.
            wait_until(lambda: other.users, "a registration anew")  # The first one has failed lately.
            self.assertTrue(call())
            names.process.send_signal(signal.SIGSTOP)
            self.assertTrue(call())

    def test_leaves_no_binding_at_a_foreign_registrar(self):
        for transport in ("Udp", "Tcp"):
            with self.subTest(transport), Unit() as unit:
                proxy = Proxy(unit)
                config = "SipEp.TransportConfig[GatewayName=default]"
                unit.set(*CREDENTIALS, *REGISTER, f"{config}.UdpEnable=Disable", f"{config}.{transport}Enable=Enable")
                proxy.output.take(f"registered 1001 over {transport.lower()} .*>$")
                wait_for_registration(unit, "Registered")
                unit.stop()
                proxy.output.take("registered 1001 .*expires=0")

    def test_calls_and_is_called_through_its_registrar(self):
        for transport in ("Udp", "Tcp"):
            with self.subTest(transport), Unit() as unit:
                Proxy(unit)
                config = "SipEp.TransportConfig[GatewayName=default]"
                unit.set(*CREDENTIALS, *REGISTER, f"{config}.UdpEnable=Disable", f"{config}.{transport}Enable=Enable")
                wait_for_registration(unit, "Registered")
                phone = Softphone(unit, user="7", port=5080, hz=600, domain=FAR_ADDRESS)
                unit.do("Port1 lift", "Port1 hears 350+440")
                unit.do("Port1 dial 7")
                phone.wait("CALL_INCOMING")
                phone.do("accept", "CALL_ESTABLISHED")
                unit.wait("Port1 hears 600")
                phone.do("hangup", "CALL_CLOSED")
                unit.wait("Port1 hears 480+620")
                unit.do("Port1 hangup")
                unit.wait_for_phones()

                phone.do(f"dial sip:1001@{FAR_ADDRESS}")
                unit.wait("Port1 rings")
                unit.do("Port1 lift", "Port1 hears 600")
                phone.do("hangup", "CALL_CLOSED")
                unit.wait("Port1 hears 480+620")

    def test_subscribes_for_waiting_messages(self):
        with Unit() as unit:
            server = SipPeer(unit)
            unit.set(f"SipEp.DefaultStaticMessagingHost={FAR_ADDRESS}:0", f"{PORT1}.GatewayName=default", f"{PORT1}.MwiSubscribe=Enable")
            server.answer(server.expect("SUBSCRIBE"), 423, "Min-Expires: 7200")
            subscribe = server.expect("SUBSCRIBE")
            self.assertEqual((subscribe["Event"], subscribe["Expires"]), ("message-summary", "7200"))
            dialog = accept_subscription(server, subscribe)
            wait_for_state(unit, "MwiStatus", "SubscriptionState", "Subscribed")
            for waiting, lamp in (("yes", "on"), ("no", "off")):
                notify(dialog, "message-summary", SUMMARY, f"Messages-Waiting: {waiting}\r\n")
                unit.wait(f"Port1 lamp {lamp}")
                unit.events.forget()

            unit.do("EpAdm.Endpoint[EpId=Port1].ForceLock=ForceLock")
            last = server.expect("SUBSCRIBE")
            self.assertEqual(last["Expires"], "0")
            server.answer(last, 200, "Expires: 0")
            wait_for_state(unit, "MwiStatus", "SubscriptionState", "Unsubscribed")

    def test_a_notify_without_subscription_lights_the_lamp(self):
        with Unit() as unit:
            unit.wait_for_value("SipEp.GatewayStatus[Name=default].State", "Ready")
            server = SipPeer(unit)
            notify(server.dialog("7777"), "message-summary", SUMMARY, "Messages-Waiting: yes\r\n", 481)
            notify(server.dialog("1002"), "message-summary", SUMMARY, "Messages-Waiting: yes\r\n")
            unit.wait("Port2 lamp on")

            # The last word holds, also when it comes while the one before is being sent to the phone.
            unit.wait("Port3 lamp off")
            for waiting in ("no", "yes"):
                notify(server.dialog("1003"), "message-summary", SUMMARY, f"Messages-Waiting: {waiting}\r\n")
                time.sleep(0.8)  # Into the second half of a message, which takes a second.
            unit.wait("Port3 lamp on")
            unit.do("Port2 lift", "Port2 hears")  # The line has its channel back.

    def test_completes_a_call_when_the_busy_party_is_free(self):
        with Unit() as unit:
            server = SipPeer(unit)
            unit.set(*CREDENTIALS, "SipEp.Authentication[Index=1].ApplyTo=Username",
                     "EpServ.DefaultCallCompletionBusySubscriberEnable=Enable",
                     'EpServ.DefaultCallCompletionBusySubscriberDtmfMapActivation="*66"')
            # The route takes the first 9 away, from each call once.
            for line in ("InsertMappingType", "MappingType[Index=1].Name=m", "MappingType[Index=1].Criteria=CalledE164",
                         "MappingType[Index=1].Transformation=CalledE164", "InsertMappingExpression",
                         "MappingExpression[Index=1].Name=m", 'MappingExpression[Index=1].Criteria="9(.*)"',
                         r'MappingExpression[Index=1].Transformation="\\1"', "Route[Index=2].Mappings=m", "ApplyConfig"):
                unit.do("CRout." + line)
            unit.do("Port1 lift", "Port1 hears 350+440")
            unit.do("Port1 dial 99555")
            busy = server.expect("INVITE")
            server.answer(busy, 486)
            unit.wait("Port1 hears 480+620")
            unit.do("Port1 hangup")
            wait_until(lambda: unit.get("EpAdm.Endpoint[EpId=Port1].UsageState") == "Idle", "an idle line")
            unit.do("Port1 lift", "Port1 hears 350+440")
            unit.do("Port1 dial *66")
            server.answer(server.expect("SUBSCRIBE"), 401, 'WWW-Authenticate: Digest realm="far", nonce="1"')
            watch = server.expect("SUBSCRIBE")
            self.assertIn('username="1001"', watch["Authorization"])
            self.assertIn("sip:9555@", watch.first)
            dialog = accept_subscription(server, watch)
            unit.do("Port1 hangup")

            for dialogs in ("<dialog><state>confirmed</state></dialog>", ""):
                notify(dialog, "dialog", "Content-Type: application/dialog-info+xml", f"<dialog-info>{dialogs}</dialog-info>")
            unit.wait("Port1 rings")
            unit.do("Port1 lift")
            again = server.expect("INVITE")
            self.assertEqual(again.first, busy.first)
            server.accept(again).bye()
            server.answer(server.expect("SUBSCRIBE"), 481)

    def test_a_locked_line_loses_its_binding_over_tls(self):
        def prepare(folder):
            (host := folder / "vorn/persistent/profile/Certificates/Host").mkdir(parents=True)
            make_certificate(folder, "far")
            make_certificate(folder, "unit", "-CA", "far.crt", "-CAkey", "far.key",
                             "-addext", "keyUsage=digitalSignature,keyEncipherment",
                             "-addext", "extendedKeyUsage=serverAuth,clientAuth").rename(host / "unit")

        with Unit(prepare=prepare) as unit:
            proxy = Proxy(unit, unit.folder / "far.crt", unit.folder / "far.key")
            config = "SipEp.TransportConfig[GatewayName=default]"
            unit.set(*CREDENTIALS, *REGISTER, f"{config}.UdpEnable=Disable", f"{config}.TlsEnable=Enable",
                     "SipEp.InteropTlsCertificateValidation=NoValidation", f"SipEp.DefaultStaticProxyHomeDomainHost={FAR_ADDRESS}:0")
            proxy.output.take("registered 1001 over tls .*>$")
            wait_for_registration(unit, "Registered")
            unit.do("EpAdm.Endpoint[EpId=Port1].ForceLock=ForceLock")
            proxy.output.take("registered 1001 over tls .*expires=0")


if __name__ == "__main__":
    main()
