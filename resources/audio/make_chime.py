#!/usr/bin/env python3
"""make_chime.py FILE: writes the sound of new mail, two soft notes a fourth apart."""

import math
import pathlib
import struct
import sys
import wave

RATE = 22050
SECONDS = 0.9
NOTES = [(0.0, 783.99), (0.14, 1046.5)]  # when, in seconds; how high, in hertz


def note(age, pitch):
    """A struck bar: it swells without a click, and its overtone fades first."""
    if age < 0:
        return 0
    angle = 2 * math.pi * pitch * age
    return min(age / 0.006, 1) * (math.sin(angle) * math.exp(-7 * age) + 0.2 * math.sin(2 * angle) * math.exp(-16 * age))


def sample(time):
    fade = min((SECONDS - time) / 0.1, 1)
    return round(7000 * fade * sum(note(time - start, pitch) for start, pitch in NOTES))


path = pathlib.Path(sys.argv[1])
path.parent.mkdir(parents=True, exist_ok=True)
with wave.open(str(path), "wb") as file:
    file.setparams((1, 2, RATE, 0, "NONE", ""))
    file.writeframes(b"".join(struct.pack("<h", sample(index / RATE)) for index in range(int(RATE * SECONDS))))
