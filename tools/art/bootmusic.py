#!/usr/bin/env python3
"""Composes the music of the start-up, a calm loop of eight bars, as a WAV file.

    tools/art/bootmusic.py /tmp/bootmusic.wav
    ffmpeg -i /tmp/bootmusic.wav -c:a libvorbis -q:a 3 resources/bootmusic.ogg"""
import array
import math
import random
import sys
import wave

RATE, BEAT = 44100, 60 / 76
LENGTH = round(32 * BEAT * RATE)  # in samples; notes that are longer than the rest of the loop continue at its start
left, right = [0.0] * LENGTH, [0.0] * LENGTH
dice = random.Random(3)


def tone(beat, beats, pitch, gain, pan, partials, attack, release):
    """Adds a tone that begins at `beat` and lasts for `beats`. `pitch` is a MIDI note number. Partials are pairs of a
    multiple of the pitch's frequency and a gain; attack and release are in seconds."""
    start = round(beat * BEAT * RATE)
    held = beats * BEAT * RATE
    tail = release * RATE
    rise = attack * RATE
    count = round(held + 7 * tail)
    wave_ = [0.0] * count
    for multiple, part in partials:
        step = 2 * math.pi * 440 * 2 ** ((pitch - 69) / 12) * multiple / RATE
        turn, phase = 2 * math.cos(step), dice.uniform(0, 2 * math.pi)
        a, b = part * math.sin(phase - step), part * math.sin(phase)
        for i in range(count):
            wave_[i] += b
            a, b = b, turn * b - a
    fade = math.exp(-1 / tail)
    level = 1.0
    for i in range(count):
        if i > held:
            level *= fade
        value = wave_[i] * level * gain * min(1, i / rise)
        position = (start + i) % LENGTH
        left[position] += value * (1 - pan)
        right[position] += value * pan


def pad(beat, beats, pitch):
    for detune, pan in ((0.9985, 0.25), (1.0015, 0.75)):
        tone(beat, beats, pitch, 0.055, pan, [(detune, 1), (2 * detune, 0.32), (3 * detune, 0.1)], 1.1, 0.7)


def pluck(beat, pitch, gain):
    # The two echoes come from different sides.
    for echo, (part, pan) in enumerate(((1, 0.5), (0.42, 0.2), (0.2, 0.8))):
        tone(beat + 0.75 * echo, 0, pitch, gain * part, pan, [(1, 1), (2, 0.35), (3.01, 0.12)], 0.004, 0.28)


# Four chords of two bars each: A minor, F, C and G, with additional notes.
for index, (bass, chord) in enumerate(
        ((33, (57, 60, 64, 71)), (29, (57, 60, 64, 67)), (36, (55, 60, 64, 71)), (31, (55, 59, 62, 69)))):
    beat = 8 * index
    for pitch in chord:
        pad(beat, 7.4, pitch)
    for offset, length in ((0, 3), (3.5, 0.5), (4, 3.2)):
        tone(beat + offset, length, bass + 12, 0.2, 0.5, [(1, 1), (2, 0.25)], 0.03, 0.12)
    for eighth in range(16):
        if dice.random() < (0.9 if eighth % 4 == 0 else 0.55):
            pluck(beat + eighth / 2, dice.choice(chord) + 12 * dice.choice((1, 1, 2)), 0.1 if eighth % 4 else 0.14)

peak = max(map(abs, left + right))
samples = array.array("h", (round(20000 * value / peak) for pair in zip(left, right) for value in pair))
with wave.open(sys.argv[1], "wb") as file:
    file.setparams((2, 2, RATE, 0, "NONE", ""))
    file.writeframes(samples.tobytes())
