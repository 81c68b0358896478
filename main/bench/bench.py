"""What the benchmarks of the whole gateway share. They lead a played unit as the flows of main/test do."""

import os
import pathlib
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
