"""The console of the played unit, and its client."""

import re
import socket
import stat
import subprocess
import unittest

from unit import BIN, Unit, main, wait_until


def client(folder, script):
    return subprocess.run([BIN / "vorn-console", folder], input=script, text=True, capture_output=True, timeout=100)


def replies(lines):
    return [line for line in lines if not re.match(Unit.EVENT, line)]


class Console(unittest.TestCase):
    def test_a_setting_outlives_a_reboot(self):
        with Unit() as unit:
            self.assertEqual(unit.do("Nlm.SyslogRemoteHost=10.0.0.9"), ["Written."])
            self.assertRegex(unit.do("MbPlk.ResetButtonManagement=DisablePartialReset")[0], 'in force after "Pcm.Restart"')
            result = client(unit.folder, "Reboot\nNlm.SyslogRemoteHost=10.0.0.8\n")
            self.assertIn("error: the gateway has ended", result.stdout)
            unit.connect()
            self.assertEqual(unit.get("Nlm.SyslogRemoteHost"), "10.0.0.9")

    def test_the_reset_button_restarts_the_unit(self):
        with Unit() as unit:
            button, led = unit.folder / "dev/reset_button", unit.folder / "dev/led/power"
            blinks = lambda: "rate=100 \nduty_time=0-50-50" in led.read_text()  # As it also does at the start.
            wait_until(lambda: not blinks(), led.read_text)
            button.write_text("state=on\nboot_state=off\npoll=enable\n")
            wait_until(blinks, led.read_text)
            button.write_text("state=off\nboot_state=off\npoll=enable\n")
            unit.output.take("asked for a restart")
            unit.connect()

    def test_what_cannot_be_done_is_told(self):
        with Unit() as unit:
            self.assertEqual(stat.S_IMODE((unit.folder / "console").stat().st_mode), 0o600)
            for line, why in [("Port9 lift", "no port Port9"), ("Port1 dial 1", "not lifted"), ("Port1 jump", "help"),
                              ("Nope.Thing", "no service"), ("Nlm.MinSeverity=Loud", "not understood"),
                              ("x" * 70000, "too long")]:
                result = client(unit.folder, line)
                self.assertEqual(result.returncode, 1)
                self.assertRegex("\n".join(replies(result.stdout.splitlines())), f"^error: .*{why}.*$")
            self.assertEqual(replies(unit.events.forget()), [], "a reply goes to who has asked")
            self.assertEqual(client(unit.folder, "help\nPort1 lift\nPort1 hangup").returncode, 0)
            result = client(unit.folder / "dev", "help")
            self.assertEqual((result.returncode, len(result.stderr.splitlines())), (1, 1))

    def test_the_next_line_waits_for_services_that_restart(self):
        with Unit() as unit:
            result = client(unit.folder, "Scm.ServiceCommands[Name=Nlm].Restart=Restart\nNlm.MinSeverity\n" * 20)
            self.assertEqual(result.returncode, 0, result.stdout)
            unit.do("Scm.ServiceCommands[Name=Nlm].Stop=Stop")
            self.assertEqual(unit.ask("Nlm.MinSeverity"), ["error: Nlm does not run"])

    def test_a_client_that_does_not_read_holds_up_nobody(self):
        with Unit() as unit, socket.socket(socket.AF_UNIX) as deaf:
            deaf.connect(str(unit.folder / "console"))
            deaf.sendall(b"help\n" * 3000)
            unit.gateway.type("Dcm.UnitInfoSerialNumber")
            unit.output.take("VG00000001")
            unit.gateway.process.stdin.close()
            self.assertEqual(unit.get("Dcm.UnitInfoSerialNumber"), "VG00000001")


if __name__ == "__main__":
    main()
