"""The unit as the DHCP server of its local network."""

import unittest

from unit import UNIT_ADDRESS, Unit, main, wait_until


def lease(unit):
    """What a client at the far end is told: seconds, address, router and name servers."""
    script = unit.folder / "tmp/client"
    script.write_text('#!/bin/sh\n[ "$1" != bound ] || echo "told $lease $ip $router $dns"\n')
    script.chmod(0o755)
    client = unit.run("busybox", "udhcpc", "-f", "-q", "-t", "0", "-T", "3", "-i", "sw1", "-s", script)
    return client.output.take("^told (.*)")[1].split()


def leases(unit):
    """A lease that has only been offered lasts a minute."""
    return [(row["IpAddress"], row["SubnetName"]) for row in unit.table("Dhcp.AssignedLeasesInfo")
            if int(row["LeaseTimeLeft"]) > 60]


class DhcpServer(unittest.TestCase):
    def test_leases_an_address_and_remembers_it_after_a_restart(self):
        with Unit() as unit:
            unit.do("Dhcp.AddSubnet Network=Lan1 StartAddress=192.168.0.100 EndAddress=192.168.0.120")
            unit.do("Dhcp.DefaultDnsServersConfigSource=Static")
            unit.do("Dhcp.DefaultStaticDnsServers[Priority=1].IpAddress=10.1.1.1")
            unit.do("Dhcp.DefaultStaticDnsServers[Priority=3].IpAddress=10.1.1.3")
            unit.do("Dhcp.Subnets[NetworkInterfaceName=Lan1].EnableSubnet=Enable")
            _, address, *options = lease(unit)
            self.assertRegex(address, r"192\.168\.0\.1[012]\d")
            self.assertEqual(options, [UNIT_ADDRESS, "10.1.1.1", "10.1.1.3"])
            wait_until(lambda: leases(unit) == [(address, "Lan1")], lambda: leases(unit))

            unit.stop()
            unit.start()
            wait_until(lambda: leases(unit) == [(address, "Lan1")], lambda: leases(unit))

            # The new daemon has it too, or it would tell its end before it writes its file.
            unit.do("Dhcp.Subnets[NetworkInterfaceName=Lan1].EnableSubnet=Disable")
            self.assertEqual(leases(unit), [])
            self.assertEqual(unit.get("Dhcp.SubnetsStats[SubnetName=Lan1].NumberOfLeases"), "1")

    def test_leases_briefly_only_while_name_servers_may_still_come(self):
        with Unit() as unit:
            unit.do("Dhcp.AddSubnet Network=Lan1 StartAddress=192.168.0.100 EndAddress=192.168.0.120")
            unit.do("Dhcp.Subnets[NetworkInterfaceName=Lan1].EnableSubnet=Enable")
            self.assertEqual(lease(unit)[0], "120")
            unit.do("Hoc.DnsServersConfigSource=Static")  # There are none.
            wait_until(lambda: lease(unit)[0] == "86400", "a lease for a day")


if __name__ == "__main__":
    main()
