"""What the benchmarks of the whole gateway share. They lead a played unit as the flows of main/test do."""

import os
import pathlib
import signal
import struct
import subprocess
import sys

sys.dont_write_bytecode = True
sys.path.insert(0, str(pathlib.Path(__file__).resolve().parents[1] / "test/flows"))

from unit import SOURCE, leave_the_machine


def begin(default=None):
    """Builds what is measured, and answers the number that the command line gives."""
    if "VORN_BIN" not in os.environ and "VORN_FLOW" not in os.environ:
        subprocess.run([SOURCE / "run", "--build-only"], check=True)
    leave_the_machine()
    return int(sys.argv[1]) if len(sys.argv) > 1 else default


def processor_ms(pid):
    return sum(int(file.read_text().split()[0]) for file in pathlib.Path(f"/proc/{pid}/task").glob("*/schedstat")) / 1e6


def status(pid, name):
    """VmRSS and VmHWM in kB, Threads."""
    lines = pathlib.Path(f"/proc/{pid}/status").read_text().splitlines()
    return next(int(line.split()[1]) for line in lines if line.startswith(name + ":"))


class Heap:
    """Counts the heap blocks of a unit that is made with prepare=Heap.watch."""

    @staticmethod
    def watch(folder):
        library = folder / "CountHeap.so"
        subprocess.run(["g++", "-O2", "-shared", "-fPIC", "-o", library, SOURCE / "main/bench/CountHeap.cpp"], check=True)
        os.environ["LD_PRELOAD"] = str(library)

    def __init__(self, unit):
        library, process = os.environ.pop("LD_PRELOAD"), pathlib.Path(f"/proc/{unit.pid}")
        base = next(line for line in (process / "maps").read_text().splitlines() if line.endswith(library)).split("-")[0]
        offset = next(line for line in subprocess.check_output(["nm", library]).splitlines() if b"heap_blocks" in line).split()[0]
        self.memory, self.address = os.open(process / "mem", os.O_RDONLY), int(base, 16) + int(offset, 16)

    def taken(self):
        return struct.unpack("q", os.pread(self.memory, 8, self.address))[0]

    def live(self):
        """The blocks, and their size in kB."""
        taken, given_back, size = struct.unpack("3q", os.pread(self.memory, 24, self.address))
        return taken - given_back, size // 1024


class Capture:
    """What passes an interface, as tshark reads it. before: a command that leads into another network."""

    def __init__(self, unit, interface, *before):
        self.file = unit.folder / "capture.pcapng"
        self.program = unit.run(*before, "dumpcap", "-q", "-i", interface, "-w", self.file)
        self.program.output.take("^File: ")

    def end(self):
        self.program.process.send_signal(signal.SIGINT)
        self.program.finish()

    def find(self, condition):
        """One line for each packet."""
        return subprocess.run(["tshark", "-r", self.file, "-Y", condition], check=True, capture_output=True,
                              text=True).stdout.splitlines()
