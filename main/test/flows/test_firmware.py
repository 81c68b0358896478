"""Firmware packs from a server: the new bank, the way back, and what must be refused."""

import contextlib
import hashlib
import os
import re
import shutil
import signal
import subprocess
import unittest

from test_scripts import listen_to_syslog, make_certificate, serve
from unit import FAR_ADDRESS, PATIENCE, Unit, main, wait_until

PACK = "packs/Played/FirmwarePacks/Vorn/2.0"
CODE_SIGNING = ("-addext", "extendedKeyUsage=codeSigning")
FILES = {
    "Vorn.mfp": """<pack name="Vorn" version="2.0"><RollbackSupported/>
        <module name="Fpu" version="2"/><module name="Extra" version="2"/></pack>""",
    "Fpu.mim": """<module name="Fpu" version="2"><option index="1"><depends name="TargetVornDouble" version="1"/>
        <install op="install" run="bank.sh"><file name="kernel"/></install>
        <install op="post-install" run="settings.sh"/></option></module>""",
    "Extra.mim": """<module name="Extra" version="2"><option index="1">
        <install op="install" run="extra.sh"><file name="empty"/></install></option></module>""",
    "bank.sh": 'cp -R "$VORN_SOURCE_FILESYSTEM/." "$VORN_TARGET_FILESYSTEM" && cp kernel "$VORN_TARGET_FILESYSTEM/../kernel.gz.new"',
    "settings.sh": 'cp -R "$VORN_SOURCE_FILESYSTEM/vorn/persistent/Services" "$VORN_TARGET_FILESYSTEM/vorn/persistent"',
    "extra.sh": 'cp empty "$VORN_TARGET_FILESYSTEM/extra"',
    "kernel": "new kernel",
    "empty": "",
}


def prepare(folder):
    trusted = folder / "vorn/persistent/profile/Certificates/Others"
    trusted.mkdir(parents=True, exist_ok=True)
    for name, options in [("maker", CODE_SIGNING), ("stranger", CODE_SIGNING),
                          ("server", ("-addext", f"subjectAltName=IP:{FAR_ADDRESS}"))]:
        make_certificate(folder, name, *options)
    for name in ("maker.crt", "server.crt"):
        shutil.copy(folder / name, trusted)


def publish(folder, changes={}, signer="maker", pack=PACK):
    shutil.rmtree(folder / "packs", ignore_errors=True)
    (folder / pack).mkdir(parents=True)
    sums = ""
    for name, text in (FILES | changes).items():
        (folder / pack / name).write_text(text)
        sums += f'<Sum File="{pack.removeprefix("packs")}/{name}">\n{hashlib.sha1(text.encode()).hexdigest()}\n</Sum>'
    (folder / "packs/MfpSum").write_text(f"<MfpSum>{sums}</MfpSum>")
    if signer:
        subprocess.run(["openssl", "dgst", "-sha256", "-sign", f"{signer}.key", "-out", "packs/MfpSum.sig", "packs/MfpSum"],
                       cwd=folder, check=True)


def aim(unit):
    """Answers the syslog."""
    syslog = listen_to_syslog(unit)
    for line in (f"MfpTransferSrvHostname={serve(unit, unit.folder / 'server.pem')}", "MfpLocation=/packs/", "MfpVersion=2.0",
                 "MfpSelection[Index=0].MfpName=Vorn", "HiddenRetryInterval=0", "MinSeverity=Info"):
        unit.do("Fpu." + line)
    return syslog


def installed(unit):
    return [(row["MfpVersion"], row["MfpBank"]) for row in unit.table("Fpu.MfpInstalledInfo")]


def on_flash(unit, pattern):
    return sorted(path.name for path in (unit.folder / "flash").glob(pattern))


@contextlib.contextmanager
def held_erasing(unit):
    """What happens within begins the erasing of a new bank. The gateway is killed when half of it is gone."""
    begun, may_end, rm = (unit.folder / name for name in ("begun", "may_end", "sbin/rm"))
    rm.write_text(f"""#!/bin/sh
        for file; do case $file in *.new) /bin/rm -rf $file/vorn; touch {begun}; until [ -e {may_end} ]; do sleep 0.1; done; esac
        /bin/rm -rf $file; done""")
    rm.chmod(0o755)
    yield
    wait_until(begun.exists, "the erasing")
    pid = unit.pid
    os.kill(pid, signal.SIGKILL)
    wait_until(lambda: not os.path.exists(f"/proc/{pid}"), "the gateway's end")
    may_end.touch()
    unit.gateway.process.wait(PATIENCE)
    unit.gateway = None


class Firmware(unittest.TestCase):
    def test_an_update_and_the_way_back(self):
        with Unit(prepare=prepare) as unit:
            publish(unit.folder)
            aim(unit)
            unit.do("Fpu.Install")
            unit.wait_for_value("Fpu.Status", "WaitingManualRestart")
            self.assertEqual(installed(unit), [("1.0.0.0", "MainInUse")])
            unit.do("Fpu.CancelInstall")
            unit.wait_for_value("Fpu.Status", "Idle")
            self.assertEqual(on_flash(unit, "*.new"), [])

            unit.do("Fpu.AutomaticRestartEnable=Enable")
            unit.do("Fpu.AutomaticRestartGraceDelay=10")
            unit.do("Fpu.Install")
            unit.output.take("Firmware Version: 2.0")
            unit.connect()
            unit.wait_for_value("Fpu.MfpLastInstallationResult", "Success")
            self.assertEqual(installed(unit), [("2.0", "MainInUse"), ("1.0.0.0", "Recovery")])
            self.assertTrue((unit.folder / "flash/tavikrfs.2/extra").exists())
            self.assertEqual((unit.folder / "flash/kernel.gz").read_text(), "new kernel")

            unit.console.sendall(b"Fpu.Rollback\n")
            unit.connect()
            unit.wait_for_value("Fpu.Status", "Idle")
            self.assertEqual(installed(unit), [("1.0.0.0", "MainInUse")])
            self.assertEqual(on_flash(unit, "tavikrfs.*"), ["tavikrfs.1"])
            self.assertEqual((unit.folder / "flash/kernel.gz").read_text(), "kernel\n")

    def test_the_new_bank_goes_on_as_the_update_was_begun(self):
        with Unit(prepare=prepare) as unit:
            publish(unit.folder, {"settings.sh": ""}, signer=None)  # The settings are copied with the bank, at once.
            aim(unit)
            for line in ("HiddenIntegrityCheck=Checksum", "AutomaticRestartEnable=Enable", "Install"):
                unit.do("Fpu." + line)
            unit.output.take("Firmware Version: 2.0")
            unit.connect()
            unit.wait_for_value("Fpu.MfpLastInstallationResult", "Success")
            unit.wait_for_value("Fpu.Status", "Idle")
            unit.do("Fpu.HiddenRetryInterval=0")
            unit.do("Fpu.Install")
            unit.wait_for_value("Fpu.MfpLastInstallationResult", "Fail")

    def test_bad_packs_change_nothing(self):
        extra = '<module name="Extra" version="2">{}</module>'.format
        with Unit(prepare=prepare) as unit:
            syslog = aim(unit)
            for options, damaged, why in [
                ({}, "bank.sh", "does not vouch for bank.sh"),
                ({}, "Vorn.mfp", "does not vouch for Vorn.mfp"),
                ({"signer": None}, None, "no signer"),
                ({"signer": "stranger"}, None, "no signer"),
                ({"signer": "server"}, None, "no signer"),
                ({"changes": {"Extra.mim": extra('<option index="1"/><option index="2"/>')}}, None, "several options provide Extra"),
                ({"changes": {"Extra.mim": extra('<option index="1"><depends name="X" version="1"/></option>')}}, None, "nothing provides Extra"),
                ({"changes": {"Extra.mim": extra('<option index="1"><install run="../x"/></option>')}}, None, "Extra.mim cannot be used"),
                ({"changes": {"bank.sh": "exit 1"}}, None, "install of Fpu went wrong"),
            ]:
                publish(unit.folder, **options)
                if damaged:
                    (unit.folder / PACK / damaged).write_text(FILES[damaged] + " ")
                unit.do("Fpu.Install")
                syslog.take("The installation has failed: .*" + re.escape(why))
                unit.wait_for_value("Fpu.Status", "Idle")
                self.assertEqual(unit.get("Fpu.MfpLastInstallationResult"), "Fail")
                self.assertEqual(on_flash(unit, "tavikrfs.*"), ["tavikrfs.1"])

    def test_an_update_goes_on_after_a_stop(self):
        with Unit(prepare=prepare) as unit:
            begun, may_end = unit.folder / "begun", unit.folder / "may_end"
            publish(unit.folder, {"bank.sh": f"touch {begun}; until [ -e {may_end} ]; do sleep 0.1; done"})
            aim(unit)
            unit.do("Fpu.Install")
            wait_until(begun.exists, "the script")
            self.assertIn("in progress", " ".join(unit.ask("Fpu.Install")))
            unit.gateway.process.send_signal(signal.SIGINT)
            wait_until(lambda: any("Stopped daemon" in line for line in unit.output.all), "the stop")
            may_end.touch()
            unit.gateway.finish()
            self.assertEqual(on_flash(unit, "tavikrfs.*"), ["tavikrfs.1"])
            unit.start()
            unit.wait_for_value("Fpu.Status", "Updating")

    def test_default_settings_hold_whatever_ends_the_unit_before_the_new_firmware_is_erased(self):
        with Unit(prepare=prepare) as unit:
            publish(unit.folder)
            aim(unit)
            unit.do("Fpu.Install")
            unit.wait_for_value("Fpu.Status", "WaitingManualRestart")
            with held_erasing(unit):
                unit.console.sendall(b"Fpu.DefaultSettings\n")
            unit.start()
            self.assertEqual(on_flash(unit, "tavikrfs.*"), ["tavikrfs.1"])
            self.assertEqual(unit.get("Fpu.MfpVersion"), "")

    def test_a_cancelled_update_stays_so_when_the_unit_ends_before_it_is_erased(self):
        with Unit(prepare=prepare) as unit:
            publish(unit.folder)
            aim(unit)
            unit.do("Fpu.Install")
            unit.wait_for_value("Fpu.Status", "WaitingManualRestart")
            with held_erasing(unit):
                unit.do("Fpu.CancelInstall")
            unit.start()
            unit.wait_for_value("Fpu.Status", "Idle")
            self.assertEqual(installed(unit), [("1.0.0.0", "MainInUse")])

    def test_default_settings_are_those_of_the_other_firmware_too(self):
        with Unit() as unit:
            unit.do("Fpu.MfpVersion=7")
            unit.stop()
            shutil.copytree(unit.folder / "flash/tavikrfs.1", unit.folder / "flash/tavikrfs.2", symlinks=True)
            unit.start()
            self.assertEqual(unit.get("Fpu.MfpVersion"), "7")
            unit.console.sendall(b"Fpu.DefaultSettings\n")
            unit.connect()
            self.assertEqual(unit.get("Fpu.MfpVersion"), "")
            self.assertEqual(installed(unit), [("1.0.0.0", "MainInUse"), ("1.0.0.0", "Recovery")])
            unit.stop()
            (unit.folder / "dev/pram").write_text("KBFC=3\n")  # As after three power cuts.
            unit.start()
            self.assertEqual(installed(unit), [("1.0.0.0", "RecoveryInUse"), ("1.0.0.0", "Main")])
            self.assertEqual(unit.get("Fpu.MfpVersion"), "")


if __name__ == "__main__":
    main()
