#!/usr/bin/env python3
"""Prints what plugin.so has counted: a table of all calls, or where the instructions and bytes of some come from.

    report.py FILE...            the table; one file for each family
    report.py FILE... --of TEXT  the functions and lines behind the calls whose name contains TEXT
    report.py FILE... --frame    what a frame costs for each of its draws, and where that comes from
"""
import argparse
import collections
import os
import re
import statistics
import subprocess

ALLOCATIONS = {"malloc", "calloc", "realloc", "memalign", "aligned_alloc", "posix_memalign"}
DRAWS_OF_FRAME = 2000  # as in typical_frame.h
GOAL_OF_FRAME = 1300  # instructions a draw
GOAL_OF_QUEUED_FRAME = 450  # the same, of the application's thread
# What calls should cost at most, in the typical case.
GOALS = {
    "Flush, one command": 1200,
    "ClearView, 1 rectangle, as before": 700,
    "ClearView, 1 rectangle": 1000,
    "ResourceCopyRegion, of a texture": 1500,
    "Map no-overwrite + Unmap": 60,
    "Map discard + Unmap, 400 a batch": 1024,
    "UpdateSubresource, 64 B of constants": 150,
    "Draw, first of a batch": 3000,
    "Draw, other shaders": 1200,
    "Create a 16x16 texture": 1200,
    "Destroy a 16x16 texture": 500,
}
COPY_OF_A_BYTE = 2 / 4  # instructions: one that loads and one that stores, for four bytes
LOCKS = {"pthread_mutex_lock", "pthread_mutex_trylock", "pthread_rwlock_rdlock", "pthread_rwlock_wrlock"}


class Call:
    """One kind of call: the totals of each run, and rows of numbers by kind and (module, address)."""

    def __init__(self):
        self.instructions, self.bytes, self.parts = [], [], 1
        self.rows = {kind: collections.defaultdict(lambda: [0, 0, 0]) for kind in ("code", "function", "callback")}

    def average(self, number):
        return number / len(self.instructions) / self.parts


def read(file):
    calls = {}
    for line in open(file):
        kind, rest = line.rstrip("\n").split(" ", 1)
        if kind == "call":
            call = calls[rest] = Call()
        elif kind == "each":
            instructions, written = map(int, rest.split())
            call.instructions.append(instructions)
            call.bytes.append(written)
        else:
            module, address, *numbers = rest.split()
            row = call.rows[kind][module, int(address, 16)]
            for i, number in enumerate(numbers):
                row[i] += int(number)
    return calls


def run(*command, text=None):
    return subprocess.run(command, input=text, capture_output=True, text=True, check=True).stdout


def short(name):
    """Without clones and namespaces that say nothing. A wrapper has the name of what it wraps."""
    name = re.sub(r" \[clone.*|\(anonymous namespace\)::|kin\d+::|host::", "", name)
    wrapped = re.match(r"\w+<.*?&([\w:]+).*>::Call$", name)
    return wrapped[1] if wrapped else name.split("(")[0]


class Symbols:
    """Functions by the address that they begin at."""

    def __init__(self):
        self.modules = {}

    def __call__(self, place):
        module, address = place
        if module not in self.modules:
            listing = run("nm", "--defined-only", module) or run("nm", "-D", "--defined-only", module)
            rows = [line.split() for line in listing.splitlines()]
            names = run("c++filt", "-p", text="\n".join(row[-1].split("@")[0] for row in rows)).splitlines()
            self.modules[module] = {int(row[0], 16): name for row, name in zip(rows, names) if row[1] in "tTwWiu"}
        return short(self.modules[module].get(address, "?"))


def lines(module, addresses):
    """For each address the function that it belongs to, and its line. Helpers in headers count as their callers."""
    text = run("c++filt", "-p", text=run("addr2line", "-afi", "-e", module, text="\n".join(map(hex, addresses))))
    for address, frames in zip(addresses, re.split(r"^0x\w+\n", text, flags=re.M)[1:]):
        frames = frames.splitlines()
        pairs = list(zip(frames[::2], frames[1::2]))
        own = [pair for pair in pairs if ".cpp:" in pair[1] and not pair[0].startswith("operator")]
        function, line = (own or pairs[-1:])[0]
        if line.startswith("?"):
            function = os.path.basename(module)
        line = re.sub(r" \(discriminator.*", "", line)
        yield address, short(function), re.sub(r".*/(driver|platform)/", r"\1/", line)


def table(files, symbols):
    results = [read(file) for file in files]
    print(" " * 49 + "".join(f" | {os.path.basename(file).split('.')[0]:<53}" for file in files))
    print(f"{'for each call':<43}   goal" + " | typical average  bytes copies allocs  locks callbacks" * len(files))
    for name in results[0]:
        row = f"{name:<43} {GOALS.get(name, ''):>5}"
        for call in (result[name] for result in results):
            functions = [(symbols(place), calls) for place, (calls, *_) in call.rows["function"].items()]
            allocations = sum(calls for function, calls in functions if function in ALLOCATIONS)
            locks = sum(calls for function, calls in functions if function in LOCKS)
            callbacks = sum(calls for calls, *_ in call.rows["callback"].values())
            row += f" | {statistics.median(call.instructions):7.0f} {statistics.mean(call.instructions):7.0f}"
            written = statistics.median(call.bytes)
            copies = statistics.median(call.instructions) / (written * COPY_OF_A_BYTE) if written else 0
            row += f" {written:6.0f} {copies:6.1f} {call.average(allocations):6.2f} {call.average(locks):6.2f}"
            row += f" {call.average(callbacks):9.2f}"
        print(row)


def origins(call, symbols, most):
    code = call.rows["code"]
    functions = collections.defaultdict(lambda: [0, 0, collections.Counter()])
    for module in {module for module, _ in code}:
        for address, function, line in lines(module, [a for m, a in code if m == module]):
            runs, written, _ = code[module, address]
            functions[function][0] += runs
            functions[function][1] += written
            functions[function][2][line] += runs
    print("instructions   bytes  in")
    for function, (runs, written, places) in sorted(functions.items(), key=lambda f: -f[1][0])[:most]:
        hottest = ", ".join(f"{line} {call.average(n):.0f}" for line, n in places.most_common(3))
        print(f"{call.average(runs):12.1f} {call.average(written):7.1f}  {function}  ({hottest})")
    print("               calls  of functions, with all that they call")
    called = [(symbols(place), *row) for place, row in call.rows["function"].items()]
    named = [row for row in called if row[0] != "?"]  # the rest are steps from one module to another
    for function, calls, instructions, _ in sorted(named, key=lambda row: -row[2])[:most]:
        print(f"{call.average(calls):20.2f}  {function}: {instructions / calls:.0f} instructions")
    print("               calls  out of the driver")
    for place, (calls, *_) in call.rows["callback"].items():
        print(f"{call.average(calls):20.2f}  {symbols(place)}")


def details(file, text, symbols, most):
    for name, call in read(file).items():
        if text not in name:
            continue
        atomics = call.average(sum(row[2] for row in call.rows["code"].values()))
        print(f"\n== {os.path.basename(file)}: {name}")
        print(f"{min(call.instructions)} to {max(call.instructions)} instructions, {atomics:.2f} of them atomic")
        origins(call, symbols, most)


def frame(files, symbols, most):
    results = {os.path.basename(file): read(file) for file in files}
    calls = {name: result["Frame"] for name, result in results.items()}
    for name, call in calls.items():
        callbacks = [(symbols(place), count) for place, (count, *_) in call.rows["callback"].items()]
        submissions = call.average(sum(count for callback, count in callbacks if callback.endswith("SubmitCommand")))
        call.parts = DRAWS_OF_FRAME
        print(f"{name}: {call.average(sum(call.instructions)):.0f} instructions a draw (goal {GOAL_OF_FRAME}), for "
              f"{call.average(sum(call.bytes)):.0f} bytes, with {call.average(sum(n for _, n in callbacks)):.2f} "
              f"callbacks; {submissions:.1f} submissions")
        queued = results[name]["Frame, queued"]
        queued.parts = DRAWS_OF_FRAME
        print(f"{name}: {queued.average(sum(queued.instructions)):.0f} on the application's thread when calls are queued "
              f"(goal {GOAL_OF_QUEUED_FRAME})")
    for name, call in calls.items():
        print(f"\n== {name}: for each draw")
        origins(call, symbols, most)


parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
parser.add_argument("files", nargs="+")
parser.add_argument("--of", metavar="TEXT")
parser.add_argument("--frame", action="store_true")
parser.add_argument("--most", type=int, default=12, help="functions to list")
options = parser.parse_args()
if options.frame:
    frame(options.files, Symbols(), options.most)
elif options.of is None:
    table(options.files, Symbols())
else:
    for path in options.files:
        details(path, options.of, Symbols(), options.most)
