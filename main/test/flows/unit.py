"""A played unit for a test: started as ./run starts it, and led through its console.

    with Unit() as unit:
        unit.do("Port1 lift", "Port1 hears 350+440")

From its start on, the test stands at the far end of the unit's cables, at 192.168.0.20: its sockets and the programs
that it starts are there. $VORN_BIN is the folder of the built programs.
"""

import contextlib
import ctypes
import os
import pathlib
import re
import shutil
import signal
import socket
import subprocess
import sys
import tempfile
import threading
import time
import unittest

SOURCE = pathlib.Path(__file__).resolve().parents[3]
BIN = pathlib.Path(os.environ.get("VORN_BIN", SOURCE / "build/release/bin")).resolve()
PEER = str(SOURCE / "scripts/peer")
UNIT_ADDRESS, FAR_ADDRESS = "192.168.0.10", "192.168.0.20"
PATIENCE = 30
SKIPPED = 77
SANITIZER = "Sanitizer|runtime error"
COMPLAINT = SANITIZER + "|Assertion Failed"


def wait_until(condition, what, seconds=PATIENCE):
    """Answers what the condition gives, once that is something."""
    end = time.monotonic() + seconds
    while not (result := condition()):
        assert time.monotonic() < end, f"in vain: {what() if callable(what) else what}"
        time.sleep(0.02)
    return result


def need(program):
    """A peer that is missing skips the test, but in CI."""
    if subprocess.run([PEER, "sh", "-c", f"command -v {program}"], stdout=subprocess.DEVNULL).returncode != 0:
        raise (AssertionError if os.environ.get("CI") == "true" else unittest.SkipTest)(f"{program} is missing")


class Lines:
    """Keeps the lines of a stream as they come."""

    def __init__(self, stream):
        self.all = []
        self.untaken = []
        self.ended = False
        self.changed = threading.Condition()
        threading.Thread(target=self._read, args=(stream,), daemon=True).start()

    def _read(self, stream):
        try:
            with contextlib.closing(stream):
                for line in stream:
                    with self.changed:
                        self.all.append(line.decode(errors="replace").rstrip("\r\n"))
                        self.untaken.append(self.all[-1])
                        self.changed.notify_all()
        except ConnectionError:
            pass
        with self.changed:
            self.ended = True
            self.changed.notify_all()

    def take(self, pattern, seconds=PATIENCE):
        """Takes the oldest line in which the regular expression is found, and waits for one if need be."""
        with self.changed:
            find = lambda: next(filter(None, (re.search(pattern, line) for line in self.untaken)), None)
            self.changed.wait_for(lambda: find() or self.ended, seconds)
            match = find()
            assert match, f"no {pattern!r} in\n" + self.excerpt()
            self.untaken.remove(match.string)
            return match

    def excerpt(self):
        """What tells most of a failure: the first complaint, or else the end."""
        first = next((n for n, line in enumerate(self.all) if re.search(COMPLAINT, line)), None)
        return "\n".join(line[-300:] for line in (self.all[-60:] if first is None else self.all[first:first + 120]))

    def forget(self):
        """Answers the lines that nobody has taken."""
        with self.changed:
            lines, self.untaken = self.untaken, []
            return lines


class Program:
    """Another program, with its input and the lines of its output; it is killed with the unit."""

    def __init__(self, *command, **options):
        self.process = subprocess.Popen(
            ["setpriv", "--pdeathsig", "TERM", *map(str, command)],
            stdin=subprocess.PIPE, stdout=subprocess.PIPE, stderr=subprocess.STDOUT, start_new_session=True, **options)
        self.output = Lines(self.process.stdout)

    def type(self, line):
        self.process.stdin.write(line.encode() + b"\n")
        self.process.stdin.flush()

    def finish(self, seconds=2 * PATIENCE):
        """Waits for its end, which must be a success."""
        status = self.process.wait(seconds)
        wait_until(lambda: self.output.ended, "the end of the output")
        assert status == 0, f"{self.process.args[3:]} ended with {status}:\n" + self.output.excerpt()

    def kill(self):
        if self.process.poll() is None:
            os.killpg(self.process.pid, signal.SIGKILL)
        self.process.wait()
        self.process.stdin.close()


class Unit:
    """kind: as ./run --unit. prepare: is given the board's folder before the start."""

    EVENT = r"(Port|Bri|Pri)\d+ "

    def __init__(self, kind="phones", prepare=None, program="vorn-played"):
        self.folder = pathlib.Path(tempfile.mkdtemp(prefix="vorn."))
        self.programs = []
        self.closers = []  # Called at the end.
        self.console = self.gateway = None
        self.expects_assertions = False
        self.home = os.open("/proc/thread-self/ns/net", os.O_RDONLY)
        try:
            subprocess.run([SOURCE / "scripts/copy-board", f"--unit={kind}", self.folder, BIN], check=True)
            if prepare:
                prepare(self.folder)
            self.start(program)
        except BaseException:
            self.close()
            raise

    def start(self, program="vorn-played"):
        """Also after stop or crash: the board is the old one, the networks are new."""
        begun = time.monotonic()
        self.power_on(program)
        self.connect(program == "vorn-played")
        self.start_seconds = time.monotonic() - begun

    def power_on(self, program="vorn-played"):
        """Only begins a start."""
        environment = {**os.environ, "VORN_ROOT": str(self.folder), "TSAN_OPTIONS": "report_thread_leaks=0"}
        self.gateway = self.run("env", "--default-signal", "unshare", "-num", "bash", SOURCE / "scripts/on-board",
                                BIN / program, "nsenter", env=environment)
        self.output = self.gateway.output
        self.far_end = self.output.take(r"-t (\d+) .*far end")[1]
        with open(f"/proc/{self.far_end}/ns/net") as network:
            self._enter(network.fileno())

    def connect(self, console=True):
        """Waits for the start, also for that after a reboot."""
        self.output.take("Boot up completed", 2 * PATIENCE)
        if console:
            if self.console:
                self.console.close()
            self.console = socket.socket(socket.AF_UNIX)
            # Its first script may be restarting the unit already.
            wait_until(lambda: self.console.connect_ex(str(self.folder / "console")) == 0, "the console", 2 * PATIENCE)
            self.events = Lines(self.console.makefile("rb"))

    @staticmethod
    def _enter(network):
        assert ctypes.CDLL(None).setns(network, 0) == 0

    @property
    def pid(self):
        """Of the gateway itself."""
        script = self.gateway.process.pid
        children = pathlib.Path(f"/proc/{script}/task/{script}/children").read_text().split()
        return next(int(child) for child in children if "vorn" in os.path.basename(os.readlink(f"/proc/{child}/exe")))

    def ask(self, line):
        """Answers the lines of the reply, which may be a refusal."""
        first = len(self.events.all)
        self.console.sendall(line.encode() + b"\n#done\n")
        self.events.take("^#done$", 4 * PATIENCE)
        with self.events.changed:
            reply = [text for text in self.events.all[first:] if text != "#done" and not re.match(self.EVENT, text)]
            self.events.untaken[:] = [text for text in self.events.untaken if re.match(self.EVENT, text)]
        return reply

    def do(self, line, *events):
        """A line that must not be refused, and the beginnings of the events that must follow it, in any order."""
        if events:
            self.events.forget()
        reply = self.ask(line)
        assert not any(text.startswith("error: ") for text in reply), f"{line}: {reply}"
        self.wait(*events)
        return reply

    def wait(self, *events, seconds=PATIENCE):
        for event in events:
            self.events.take("^" + re.escape(event), seconds)

    def set(self, *lines):
        """Changes settings, and restarts the services that need it."""
        for line in (*lines, "Restart"):
            self.do(line)

    def get(self, name):
        return self.do(name)[0].partition("\t")[2]

    def table(self, name):
        columns, *rows = (line.split("\t") for line in self.do(name))
        return [dict(zip(columns, row)) for row in rows]

    def wait_for_value(self, name, value):
        wait_until(lambda: self.ask(name)[0].partition("\t")[2] == value, lambda: f"{name} is {self.ask(name)}")

    def wait_for_phones(self):
        """The lines serve a while after their service has started."""
        wait_until(lambda: not self.ask("Pots.Line")[0].startswith("error: "), "Pots runs")
        wait_until(lambda: all(row["State"] == "Idle" for row in self.table("Pots.Line")), lambda: self.do("Pots.Line"))

    def run(self, *command, **options):
        """Starts a program at the far end, in the board's folder."""
        self.programs.append(Program(*command, cwd=self.folder, **options))
        return self.programs[-1]

    def serve_dhcp(self, *options):
        """Starts a DHCP server at the far end of lan0."""
        subprocess.run("ip address add 10.1.0.1/24 dev sw0".split(), check=True)
        self.run("dnsmasq", "-d", "--conf-file=/dev/null", "--port=0", "--interface=sw0", "--leasefile-ro", "--no-ping",
                 "--dhcp-range=10.1.0.50,10.1.0.60", *options).output.take("IP range")
        for state in "Disable", "Enable":  # The unit need not wait for its next try.
            self.do(f"Bni.NetworkInterfaces[InterfaceName=Uplink].Activation={state}")

    def beside(self, command):
        """What a shell command prints in the gateway's own network."""
        return subprocess.run(["nsenter", "-n", "-u", "-t", str(self.gateway.process.pid), "sh", "-c", command],
                              check=True, stdout=subprocess.PIPE, text=True).stdout

    def stop(self):
        """Ends it in order. No assertion may have failed and no sanitizer have spoken."""
        self.gateway.process.send_signal(signal.SIGINT)
        self.gateway.finish(4 * PATIENCE)
        self.output.take("Shutdown completed")
        complaint = SANITIZER if self.expects_assertions else COMPLAINT
        assert not any(re.search(complaint, line) for line in self.output.all), self.output.excerpt()
        self.gateway = None

    def crash(self):
        self.gateway.process.send_signal(signal.SIGQUIT)  # Kills the gateway, also one that is only about to start.
        self.gateway.process.wait(PATIENCE)
        self.gateway = None

    def close(self):
        if self.gateway and self.gateway.process.poll() is None:
            self.gateway.process.send_signal(signal.SIGQUIT)
            self.gateway.process.wait(PATIENCE)
        for program in self.programs:
            program.kill()
        for close in self.closers:
            close()
        if self.console:
            self.console.close()
        self._enter(self.home)
        os.close(self.home)
        shutil.rmtree(self.folder, ignore_errors=True)

    def __enter__(self):
        return self

    def __exit__(self, failure, *_):
        try:
            if failure and self.gateway:
                print("The gateway said:", self.output.excerpt(), sep="\n", file=sys.stderr)
            elif self.gateway:
                self.stop()
        finally:
            self.close()


def leave_the_machine():
    """Starts the script anew in a network of its own, where it has the rights to make more."""
    if "VORN_FLOW" in os.environ:
        return
    os.environ["VORN_FLOW"] = "1"
    os.environ["PATH"] += ":/usr/sbin:/sbin"
    for options in ("-Urn", "-n"):
        if subprocess.run(["unshare", options, "true"], stderr=subprocess.DEVNULL).returncode == 0:
            os.execvp("unshare", ["unshare", options, sys.executable, "-B", *sys.argv])
    print("This machine gives no network of one's own.")
    sys.exit(SKIPPED)


def main():
    leave_the_machine()
    result = unittest.main(exit=False).result
    sys.exit(1 if not result.wasSuccessful() else SKIPPED if len(result.skipped) == result.testsRun else 0)
