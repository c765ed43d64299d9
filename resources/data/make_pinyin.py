#!/usr/bin/env python3
"""Writes the sound table of Chinese characters from ICU's transliteration data.

  make_pinyin.py translation.bin

Little-endian: number of characters, size of the pool; for each character from U+4E00 on the offset of its text in the
pool; the pool of NUL-terminated texts.
"""
import struct
import subprocess
import sys
import unicodedata

FIRST, LAST = 0x4E00, 0x9FA5
# In a name these sound as the family does.
AS_IN_NAMES = "曾翟仇卜莘靓"


def transliterate(characters, rules):
    result = subprocess.run(["uconv", "-f", "UTF-8", "-t", "UTF-8", "-x", rules], input="\n".join(characters).encode(),
                            capture_output=True, check=True)
    return result.stdout.decode().split("\n")


def as_typed(syllable):
    """zhāng: zhang, lǜ: lv. A character without a sound comes back as it is: no text."""
    letters = unicodedata.normalize("NFD", syllable).replace("u\u0308", "v").lower()
    letters = "".join(c for c in letters if not unicodedata.combining(c))
    return letters if letters.isascii() and letters.isalpha() else ""


def main():
    characters = [chr(code) for code in range(FIRST, LAST + 1)]
    sounds = dict(zip(characters, transliterate(characters, "Han-Latin")))
    sounds.update(zip(AS_IN_NAMES, transliterate(AS_IN_NAMES, "Han-Latin/Names")))
    pool, offsets, table = b"", {}, []
    for character in characters:
        text = as_typed(sounds[character])
        if text not in offsets:
            offsets[text] = len(pool)
            pool += text.encode() + b"\0"
        table.append(offsets[text])
    assert len(offsets) > 350, "ICU gave no pinyin"
    with open(sys.argv[1], "wb") as file:
        file.write(struct.pack(f"<ii{len(table)}I", len(table), len(pool), *table) + pool)


main()
