"""Clock synchronisation: the test is the other unit, and the device that would exchange the timestamps."""

import socket
import struct
import unittest

from unit import FAR_ADDRESS, PATIENCE, UNIT_ADDRESS, Unit, main, wait_until

PORT = 5003
REQUEST, UNREGISTER, CANCEL_ACK, ACCEPT, DENY, CANCEL, UNREGISTER_ACK = range(1, 8)


class Device:
    def __init__(self, unit):
        self.listener = socket.socket(socket.AF_UNIX, socket.SOCK_SEQPACKET)
        self.listener.bind(str(unit.folder / "dev/ipsync0"))
        self.listener.listen()
        self.listener.settimeout(PATIENCE)
        unit.closers.append(self.listener.close)
        self.unit = unit

    def is_opened(self):
        self.socket = self.listener.accept()[0]
        self.socket.settimeout(PATIENCE)
        self.unit.closers.append(self.socket.close)

    def gets(self, *commands):
        received = tuple(self.socket.recv(100).decode() for _ in commands)
        assert received == commands, received


class OtherUnit:
    def __init__(self, unit):
        self.socket = socket.socket(type=socket.SOCK_DGRAM)
        self.socket.bind((FAR_ADDRESS, PORT))
        self.socket.settimeout(PATIENCE)
        unit.closers.append(self.socket.close)

    def send(self, number, payload=b""):
        self.socket.sendto(struct.pack(">3sBIQI", b"TLQ", number, 0, 0, len(payload)) + payload, (UNIT_ADDRESS, PORT))

    def gets(self, number):
        """Answers the payload. Refreshes and repetitions may come in between."""
        while True:
            datagram = self.socket.recv(100)
            tag, received, _, timestamp, length = struct.unpack_from(">3sBIQI", datagram)
            assert (tag, timestamp, length) == (b"TLQ", 0, len(datagram) - 20), datagram
            if received == number:
                return datagram[20:]


def prepare(unit):
    unit.wait_for_value("IpSync.UnitStatus", "Inactive")
    wait_until(lambda: UNIT_ADDRESS in unit.beside("ip address"), "the unit's address")
    unit.set("LQos.ServiceClasses[Id=400].DiffServ=104", "LQos.ServiceClasses[Id=400].UserPriority=3")
    return Device(unit), OtherUnit(unit)


class ClockSync(unittest.TestCase):
    def test_a_master_serves_a_slave_until_it_stops(self):
        with Unit("isdn") as unit, socket.socket(type=socket.SOCK_DGRAM) as syslog:
            device, slave = prepare(unit)
            syslog.bind((FAR_ADDRESS, 514))
            syslog.settimeout(PATIENCE)
            unit.set("IpSync.HiddenUnitType=Master", "IpSync.MinSeverity=Info", f"Nlm.SyslogRemoteHost={FAR_ADDRESS}")
            unit.do("Scm.ServiceCommands[Name=IpSync].Restart=Restart")
            device.is_opened()
            device.gets("master_enable=5003,128,1", "qos_ip_tos=104", "qos_vlan_prio=3")
            unit.wait_for_value("IpSync.UnitStatus", "Master")

            slave.send(REQUEST, bytes.fromhex("020000000007"))
            slave.gets(ACCEPT)
            device.gets(f"master_add_client={FAR_ADDRESS},5003")
            while f"The slave {FAR_ADDRESS}:5003 (020000000007) has registered." not in syslog.recv(2000).decode():
                pass

            unit.do("LQos.ServiceClasses[Id=200].DiffServ=4")
            unit.do("LQos.ServiceClasses[Id=400].DiffServ=8")
            unit.do("LQos.ServiceClasses[Id=400].UserPriority=5")
            device.gets("qos_ip_tos=8", "qos_vlan_prio=5")

            unit.console.sendall(b"Scm.ServiceCommands[Name=IpSync].Stop=Stop\n")
            slave.gets(CANCEL)
            slave.send(CANCEL_ACK)
            device.gets("master_disable", "master_disable", "")

    def test_a_slave_follows_its_master_while_no_line_gives_the_clock(self):
        with Unit("isdn") as unit:
            device, master = prepare(unit)
            for host in ("localhost", "127.0.0.1:5003", "10.0.0.5:70000", "10.0.0.5/8"):
                self.assertRegex(unit.ask(f'IpSync.StaticMasterHost="{host}"')[0], "^error: ")
            unit.do("MbPlk.ClockReference=Bri2")
            unit.do(f'IpSync.StaticMasterHost=" {FAR_ADDRESS}:0 "')
            self.assertEqual(unit.get("IpSync.NeedRestartInfo"), "Yes")
            unit.set()
            self.assertEqual(unit.get("IpSync.UnitStatus"), "Inactive")

            def registers():
                unit.do("MbPlk.ClockReference=None")
                device.is_opened()
                self.assertEqual(master.gets(REQUEST).hex(), "020000000001")
                master.send(ACCEPT)
                unit.wait_for_value("IpSync.UnitStatus", "Slave")

            def unregisters():
                unit.do("MbPlk.ClockReference=Bri2")
                master.gets(UNREGISTER)
                master.send(UNREGISTER_ACK)
                device.gets("slave_disable", "slave_disable", "")
                unit.wait_for_value("IpSync.UnitStatus", "Inactive")

            enabled = (f"slave_enable={FAR_ADDRESS},5003", "qos_ip_tos=104", "qos_vlan_prio=3")
            registers()
            device.gets(*enabled)
            for n in range(1, 1502):
                device.socket.send(struct.pack(">IIQ", 1, n, n * 2048000))
                device.socket.send(struct.pack(">IIQ", 0, n, n * 2048016))
            device.gets("clock_adjustement_ps=-977")
            self.assertEqual((unit.get("IpSync.TdmBusPrecisionStatus"), unit.get("IpSync.JitterStatus")), ("20000", "1"))
            unregisters()

            registers()
            device.gets("clock_adjustement_ps=-977", *enabled)
            unregisters()

            saved = unit.folder / "vorn/persistent/Services/IpSync/var/clkSyncData"
            self.assertTrue(saved.exists())
            unit.do("IpSync.ResetSyncData")
            self.assertFalse(saved.exists())


if __name__ == "__main__":
    main()
