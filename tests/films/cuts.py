"""Says whether the result of a conversion with cuts holds what the numbered film has outside of them."""
import math
import typing

WINDOW = 0.05  # of the sound: `numbered-film read` gives a pitch for each
SILENCE = -1


class Reading(typing.NamedTuple):
    """What `numbered-film read` finds."""

    pictures: list  # (number, time)
    pitches: list

    @classmethod
    def parse(cls, output):
        *pictures, pitches = output.decode().splitlines()
        shown = []
        for number, time in map(str.split, pictures):
            if not shown or shown[-1][0] != int(number):  # else it is shown on
                shown.append((int(number), float(time)))
        return cls(shown, [int(pitch) for pitch in pitches.split()])

    def get_pitch(self, time):
        place = math.floor(time / WINDOW)
        return self.pitches[place] if 0 <= place < len(self.pitches) else SILENCE

    def skip(self, seconds):
        pictures = [(number, time - seconds) for number, time in self.pictures if time > seconds - 0.001]
        return Reading(pictures, self.pitches[round(seconds / WINDOW) :])


class Faults(typing.NamedTuple):
    missing: list  # pictures
    extra: list
    shift: float  # the largest of a picture, in seconds
    wrong_sound: float  # seconds

    def get_flags(self, picture_length):
        flags = {
            "PICTURES": self.missing or self.extra,
            "SHIFT": self.shift > picture_length / 2 + 0.01,
            "SOUND": self.wrong_sound > 0.25,
        }
        return [flag for flag, is_set in flags.items() if is_set]

    def __str__(self):
        return f"lacks {self.missing} has {self.extra} shift {self.shift:.2f} wrong sound {self.wrong_sound:.2f}"


def leave_out(cuts, begin, end):
    """What the cuts leave of a time: when it begins in the result, and how long it lasts there."""
    removed_before = sum(min(cut_end, begin) - cut_begin for cut_begin, cut_end in cuts if cut_begin < begin)
    removed = sum(max(min(cut_end, end) - max(cut_begin, begin), 0) for cut_begin, cut_end in cuts)
    return begin - removed_before, end - begin - removed


def leaves_pictures(film, cuts):
    return any(leave_out(cuts, time, time + WINDOW)[1] > 0 for _, time in film.pictures)


def find_source_time(cuts, time):
    for begin, end in cuts:
        if time >= begin:
            time += end - begin
    return time


def compare(film, result, cuts, picture_length):
    """The film's times count from its start or, in recordings, from its first picture. What little sound lies before
    that picture may be left out."""
    if not film.pictures:
        return Faults([], [], 0, 0)
    start = max(film.pictures[0][1], 0)
    before = [(0, start)] if start <= 0.1 else []
    starts = [(0, cuts), (0, merge(before + cuts)), (start, cuts)]
    faults = [compare_from(start, film, result, cuts, picture_length) for start, cuts in starts]
    return min(faults, key=lambda each: (len(each.get_flags(picture_length)), each.shift + each.wrong_sound))


def merge(cuts):
    merged = []
    for begin, end in sorted(cuts):
        if merged and begin <= merged[-1][1]:
            merged[-1] = (merged[-1][0], max(end, merged[-1][1]))
        else:
            merged.append((begin, end))
    return merged


def compare_from(start, film, result, cuts, picture_length):
    last = film.pictures[-1][0]  # which may stay as long as there is sound
    expected, allowed = {}, {last}
    ends = [time for _, time in film.pictures[1:]] + [film.pictures[-1][1] + picture_length]
    for (number, begin), end in zip(film.pictures, ends):
        time, left = leave_out(cuts, begin - start, end - start)
        if left > 0.001:
            allowed.add(number)
        if left > (end - begin) * 0.55:  # less may be too short to be shown
            expected[number] = time
    found = dict(result.pictures)
    # The first one is shown from the start on.
    moving = (number for number in expected.keys() - {last} if found.get(number, 0) > 0)
    shifts = (abs(found[number] - expected[number]) for number in moving)

    wrong_windows = 0
    _, length = leave_out(cuts, 0, len(film.pitches) * WINDOW - start)
    for place in range(max(len(result.pitches), round(length / WINDOW))):
        time = (place + 0.5) * WINDOW
        around = {film.get_pitch(find_source_time(cuts, time + step) + start) for step in (-WINDOW, 0, WINDOW)}
        wrong_windows += result.get_pitch(time) not in around
    return Faults(
        sorted(expected.keys() - found.keys()),
        sorted(found.keys() - allowed),
        max(shifts, default=0),
        wrong_windows * WINDOW,
    )
