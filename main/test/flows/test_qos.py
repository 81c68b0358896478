"""The marks on what the unit sends, and the limit on how much."""

import socket
import sys
import unittest

from peers import SipPeer
from unit import FAR_ADDRESS, PATIENCE, Unit, main, wait_until


def next_mark(receiver):
    receiver.settimeout(PATIENCE)
    return receiver.recvmsg(2000, 100)[1][0][2][0]


def mark_on_arrival(unit, mark):
    """Of a datagram that a program of the unit sends with this one."""
    with socket.socket(type=socket.SOCK_DGRAM) as receiver:
        receiver.setsockopt(socket.IPPROTO_IP, socket.IP_RECVTOS, 1)
        receiver.bind((FAR_ADDRESS, 0))
        unit.beside(f'{sys.executable} -c "from socket import *; s = socket(type=SOCK_DGRAM); '
                    f's.setsockopt(IPPROTO_IP, IP_TOS, {mark}); s.sendto(bytes(1), {receiver.getsockname()})"')
        return next_mark(receiver)


def marks_of_a_call(unit):
    """Of its signaling and of its voice."""
    peer = SipPeer(unit)
    for receiver in peer.socket, peer.rtp:
        receiver.setsockopt(socket.IPPROTO_IP, socket.IP_RECVTOS, 1)
    unit.wait_for_phones()
    call = peer.dialog().invite()
    signaling = next_mark(peer.socket)
    unit.wait("Port1 rings")
    unit.do("Port1 lift")
    call.acknowledge()
    voice = next_mark(peer.rtp)
    call.bye()
    peer.socket.close()
    return signaling, voice


class Qos(unittest.TestCase):
    def test_marks_what_has_no_mark_also_after_a_restart(self):
        with Unit() as unit:
            self.assertEqual(marks_of_a_call(unit), (0xB8, 0xB8))
            self.assertEqual([mark_on_arrival(unit, mark) for mark in (0, 0x68)], [0xB8, 0x68])
            unit.do("LQos.DefaultDiffServ=40")
            self.assertEqual(mark_on_arrival(unit, 0), 40)
            unit.do("LQos.DefaultTrafficClass=32")
            unit.do("LQos.ServiceClasses[Id=100].DiffServ=104")
            unit.do("LQos.ServiceClasses[Id=200].DiffServ=136")

            unit.stop()
            unit.start()
            self.assertEqual(marks_of_a_call(unit), (104, 136))
            self.assertEqual(mark_on_arrival(unit, 0), 40)
            self.assertIn("--set-tos 0x20/0xff", unit.beside("ip6tables -t mangle -S OUTPUT | grep lan1"))

    def test_limits_a_link_while_its_service_runs(self):
        limit = "Ntc.LinkBandwidthControl[LinkName=lan1].EgressLimit"
        with Unit() as unit:
            limited = lambda: "rate 512Kbit" in unit.beside("tc qdisc show dev lan1")
            unit.do(f"{limit}=512")
            self.assertTrue(limited())
            self.assertNotIn("tbf", unit.beside("tc qdisc show dev lan0"))
            unit.do("Scm.ServiceCommands[Name=Ntc].Stop=Stop")
            wait_until(lambda: not limited(), "no limit")
            unit.do("Scm.ServiceCommands[Name=Ntc].Start=Start")
            wait_until(limited, "the saved limit")
            unit.do(f"{limit}=0")
            self.assertFalse(limited())


if __name__ == "__main__":
    main()
