"""Backups, exported scripts and the store that keeps them."""

import re
import subprocess
import unittest
from xml.etree import ElementTree

from test_scripts import RESULT, STORE, listen_to_syslog, serve
from unit import Unit, main, wait_until

PLACES = ("Conf.ImageTransferProtocol=File", "Conf.ImageFileName=image.xml", "Conf.ImageLocation=\"\"")
# Rows that a fresh unit does not have.
ROWS = ("Dhcp.AddSubnet Network=Lan1 StartAddress=192.168.0.100", "Dhcp.SpecificLeaseTimes[SubnetName=Lan1].LeaseTime=77",
        "Dhcp.AddStaticLease MacAddress=0011223344aa IpAddress=192.168.0.99", "Lfw.InsertRule", "Lfw.ApplyConfig",
        "Nat.InsertSourceRule", "Nat.ApplyConfig", "IpRouting.InsertStaticIpRoute", "IpRouting.ApplyConfig",
        "Bni.AddNetwork Name=Voice", "Hoc.ManagementInterface=Voice", "Lldp.NetworkInterface=Lan1")


def listed(unit):
    return sorted(row["FileName"] for row in unit.table("File.Files"))


def back_up(unit):
    for line in (*PLACES, "Fpu.MfpVersion=saved", "Conf.ConfiguredBackupImage"):
        unit.do(line)
    unit.wait_for_value("Conf.ImageBackupStatus", "Success")
    unit.do("Fpu.MfpVersion=changed")
    return unit.folder / STORE / "image.xml"


class Images(unittest.TestCase):
    def test_a_restore_brings_old_settings_back_and_converts_them(self):
        with Unit() as unit:
            image = back_up(unit)
            # All components had an older version, and "Pots" belonged to another one.
            text = re.sub(r'(Component_Version=")\d+', r"\g<1>100000001", image.read_text())
            image.write_text(re.sub(r'(<Pots Component_Name=")\w+', r"\g<1>CP_Former", text))
            # Until then a power cut must find the old settings.
            kept = unit.folder / "vorn/persistent/Components/CP_Conf/var/former_settings.tar"
            for component in ("CP_Fpu", "CP_ApaSip"):
                convert = unit.folder / f"vorn/persistent/Components/{component}/bin/convert_config.ash"
                convert.write_text(f'#!/bin/sh\ntest -f {kept} && echo "{component} converted from $1"\n')
                convert.chmod(0o700)
            unit.console.sendall(b"Conf.ConfiguredRestoreImage\n")
            unit.output.take("CP_Fpu converted from 1.0.0.1")
            unit.output.take("CP_ApaSip converted from 1.0.0.1")
            unit.connect()
            self.assertEqual(unit.get("Fpu.MfpVersion"), "saved")
            self.assertEqual(unit.get("Conf.ImageRestoreStatus"), "Success")
            self.assertFalse(kept.exists())

    def test_a_bad_image_changes_nothing(self):
        with Unit() as unit:
            image = back_up(unit)
            text = image.read_text()
            newer = re.sub(r'(<Hoc .*Component_Version=")\d', r"\g<1>9", text)
            syslog = listen_to_syslog(unit)
            for bad, status, why in [(text.replace("MbPlk", "MbOther"), "ApplyFailed", "another kind of unit"),
                                     (text[:len(text) // 2], "LoadFailed", "a damaged one"),
                                     (newer, "ApplyFailed", "newer firmware.* Hoc")]:
                image.write_text(bad)
                unit.do("Conf.ConfiguredRestoreImage")
                syslog.take(why)
                unit.wait_for_value("Conf.ImageRestoreStatus", status)
                self.assertEqual(unit.get("Fpu.MfpVersion"), "changed")

            (unit.folder / "image.xml").write_text(text + " " * (16 << 20))
            for line in ("ImageTransferProtocol=Http", f"ImageTransferSrvHostname={serve(unit)}", "ConfiguredRestoreImage"):
                unit.do("Conf." + line)
            unit.wait_for_value("Conf.ImageRestoreStatus", "LoadFailed")

    def test_a_restore_that_fails_at_one_service_leaves_the_settings_of_all(self):
        with Unit() as unit:
            unit.do("Snmp.Community=saved")
            back_up(unit)
            settings = unit.folder / "vorn/persistent/Services/Snmp/var/mix.cfg"
            settings.unlink()
            (settings.with_name("mix.cfg.new") / "in_the_way").mkdir(parents=True)
            syslog = listen_to_syslog(unit)
            unit.console.sendall(b"Conf.ConfiguredRestoreImage\n")
            syslog.take("settings of Snmp cannot be replaced")
            unit.connect()
            self.assertEqual(unit.get("Fpu.MfpVersion"), "changed")
            unit.wait_for_value("Conf.ImageRestoreStatus", "ApplyFailed")

    def test_a_restore_that_was_cut_off_leaves_the_old_settings(self):
        with Unit() as unit:
            unit.do("Fpu.MfpVersion=old")
            unit.stop()
            persistent = unit.folder / "vorn/persistent"
            kept = persistent / "Components/CP_Conf/var/former_settings.tar"
            kept.parent.mkdir(parents=True, exist_ok=True)
            subprocess.run(["tar", "-cf", kept, "-C", persistent, "Services"], check=True)
            settings = persistent / "Services/Fpu/var/mix.cfg"
            settings.write_text(settings.read_text().replace('"old"', '"new"'))
            unit.start()
            self.assertEqual(unit.get("Fpu.MfpVersion"), "old")
            unit.wait_for_value("Conf.ImageRestoreStatus", "ApplyFailed")

    def test_an_enciphered_image_needs_its_key(self):
        arguments = ('FileName=%mac%.xml Location="" TransferProtocol=File TransferUsername="" TransferPassword="" '
                     "SecretKey=0123456789abcde")
        with Unit() as unit:
            unit.do(f"Conf.BackupImage {arguments}f")
            unit.wait_for_value("Conf.ImageBackupStatus", "Success")
            image, = (unit.folder / STORE).glob(12 * "[0-9a-fA-F]" + ".xml")
            text = subprocess.run(["openssl", "enc", "-d", "-bf-ecb", "-K", 2 * "0123456789abcdef", "-provider", "legacy",
                                   "-provider", "default"], input=image.read_bytes()[1:], capture_output=True).stdout
            self.assertEqual(ElementTree.fromstring(text)[-1].tag, "MbPlk")
            unit.do(f"Conf.RestoreImage {arguments}0")
            unit.wait_for_value("Conf.ImageRestoreStatus", "LoadFailed")

            # The setting alone enciphers nothing.
            for line in (*PLACES, "Conf.ImageSecretKey=0123456789abcdef"):
                unit.do(line)
            self.assertIn("in clear", unit.do("Conf.ConfiguredBackupImage")[0])
            unit.do("Conf.ImagePrivacyAlgo=DefaultAlgo")
            self.assertNotIn("in clear", unit.do("Conf.ConfiguredBackupImage")[0])
            self.assertNotIn("in clear", unit.do(f"Conf.BackupImage {arguments}f")[0])
            self.assertIn("in clear", unit.do(f"Conf.BackupImage {arguments.rpartition(' ')[0]}")[0])

    def test_an_export_outlives_the_default_settings(self):
        with Unit() as unit:
            def export():
                unit.do("Conf.ScriptExport Content=AllConfig Url=file://now.cfg")
                unit.wait_for_value("Conf.ScriptsStatsLastExportResult", "Success")
                return (unit.folder / STORE / "now.cfg").read_text()

            settings = lambda script: [line for line in script.splitlines() if not line.startswith("#")]
            for line in ("Fpu.MfpSelection[Index=2].MfpName=Mine", *ROWS):
                unit.do(line)
            first = export()
            unit.console.sendall(b"Fpu.DefaultSettings\n")
            unit.connect()
            unit.do("Dhcp.AddSubnet Network=Uplink")
            unit.do("Dhcp.AddStaticLease MacAddress=0011223344bb")
            (unit.folder / STORE / "start.cfg").write_text(first)
            unit.do("Conf.ConfiguredScriptsTransferAndRun")
            unit.wait_for_value("Fpu.MfpSelection[Index=2].MfpName", "Mine")
            self.assertEqual(settings(export()), settings(first))
            self.assertEqual(unit.get(RESULT), "Success")

            # A mistyped service exports nothing.
            unit.do("Conf.ScriptExport ServiceName=Sip Url=file://sip.cfg")
            unit.wait_for_value("Conf.ScriptsStatsLastExportResult", "ExportationFailed")

    def test_the_store_is_filled_to_its_last_byte(self):
        with Unit() as unit:
            syslog, server = listen_to_syslog(unit), serve(unit)
            wait_until(lambda: listed(unit) == ["start.cfg", "syslog.cfg"], lambda: listed(unit))
            unit.do("File.Delete FileName=syslog.cfg")
            room = 1024 * 1024 - (unit.folder / STORE / "start.cfg").stat().st_size
            (unit.folder / "big").write_bytes(bytes(room + 1))
            unit.do(f"File.DownloadFile FileUrl=http://{server}/big")
            syslog.take("no room")
            (unit.folder / "big").write_bytes(bytes(room))
            unit.do(f"File.DownloadFile FileUrl=http://{server}/big")
            wait_until(lambda: "big" in listed(unit), "the file")
            unit.stop()
            unit.start()
            wait_until(lambda: listed(unit) == ["big", "start.cfg"], lambda: listed(unit))


if __name__ == "__main__":
    main()
