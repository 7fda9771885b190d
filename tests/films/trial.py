"""What the trials in this folder share: numbered films are made, converted, and what is in them is measured."""
import os
import re
import shutil
import subprocess
import typing


class Contents(typing.NamedTuple):
    """What `numbered-film measure` finds."""

    pictures: float = 0
    unreadable: float = 0
    sound: float = 0
    silence: float = 0
    noise: float = 0
    offset: float = 0
    turns: float = 0
    times: dict = {}  # when each picture is first shown


class Conversion(typing.NamedTuple):
    status: object
    files: int
    contents: Contents
    words: str


def run(*command, **options):
    return subprocess.run(command, stdin=subprocess.DEVNULL, capture_output=True, **options)


def shorten(words, folder):
    """Leaves out progress, the results' names and folders."""
    lines = [line.strip() for line in words.splitlines()]
    lines = [line for line in lines if line and "%" not in line and not re.fullmatch(r"/.+\.mp4", line)]
    return " / ".join(re.sub(r"^/\S*?: ", "", line) for line in lines).replace(str(folder), "")


class Trial:
    longest_conversion = 180  # seconds

    def __init__(self, build, name):
        self.program = build / "Kavel/Contents/Linux/kavel-convert"
        self.numbered_film = build / "tests/numbered-film"
        self.folder = build / name
        self.films = self.folder / "films"
        self.films.mkdir(parents=True, exist_ok=True)

    def make_inputs(self, folder, seconds):
        for part in ("pictures", "sound"):
            (folder / part).write_bytes(run(self.numbered_film, part, str(seconds)).stdout)

    def measure(self, film, frame_rate=25):
        try:
            output = run(self.numbered_film, "measure", film, str(frame_rate), timeout=120).stdout
        except subprocess.TimeoutExpired:
            return Contents()
        numbers, *pictures = output.decode().splitlines()
        times = {int(number): float(time) for number, time in map(str.split, reversed(pictures))}
        return Contents(*map(float, numbers.split()), times)

    def run_conversion(self, source, *options):
        """Status, results and words. The results lie in the folder "results" beside `source`."""
        results = source.parent / "results"
        shutil.rmtree(results, ignore_errors=True)
        results.mkdir()
        command = (self.program, "--encoder", "QT", *options, "--to", results, source)
        try:
            done = run(*command, timeout=self.longest_conversion, env={**os.environ, "LC_ALL": "C.UTF-8"})
            status, words = done.returncode, (done.stdout + done.stderr).decode(errors="replace")
        except subprocess.TimeoutExpired:
            status, words = "HANGS", ""
        return status, sorted(results.iterdir()), shorten(words, source.parent)

    def convert(self, source, *options, frame_rate=25):
        status, files, words = self.run_conversion(source, *options)
        found = [self.measure(file, frame_rate) for file in files] or [Contents()]
        *columns, times = zip(*found)
        contents = Contents(*map(sum, columns), times[0])
        contents = contents._replace(offset=max((each.offset for each in found), key=abs))
        return Conversion(status, len(files), contents, words)
