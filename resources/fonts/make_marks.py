#!/usr/bin/env python3
"""make_marks.py FOLDER_OF_SOURCE_SANS    makes the fonts beside this file anew (python3-fonttools).

Chinese fonts have the quotation marks, the paragraph sign … as wide as a Chinese letter, which tears Western words
apart. These fonts have nothing but such marks as they stand between Latin letters, at the size of Noto Sans CJK.

marks-*.ttf: a program decides which mark it takes from here.
page-marks-*.ttf: the font decides. The browser engine tries it first and takes from the next font what this one answers
with .notdef: so rules that look at the neighbours give the marks of Chinese text away. The engine shapes each script by
itself; a mark belongs to the letters before it, at the beginning to those behind it.
"""
import sys
from pathlib import Path

from fontTools.feaLib.builder import addOpenTypeFeaturesFromString
from fontTools.subset import Options, Subsetter
from fontTools.ttLib import TTFont
from fontTools.ttLib.scaleUpem import scale_upem

MARKS = "§±¶·×÷‘’“”…"
LONGEST_QUOTE = 60  # letters in which the beginning of a quotation is looked for

RULES = """
@any = [.notdef {marks}];
lookup away {{ {away} }} away;

# "……" is Chinese, and what the engine ends a cut line with stands alone.
lookup dots {{
  sub {dots}' lookup away {dots}' lookup away;
  ignore sub @any {dots}';
  ignore sub {dots}' @any;
  sub {dots}' lookup away;
}} dots;

# What begins at the end of Latin letters encloses Chinese ones.
lookup begin {{
  ignore sub [{single} {double}]' @any;
  sub @any [{single} {double}]' lookup away;
}} begin;

# What ends there is as wide as its beginning.
lookup end {{
  ignore sub {end}' @any;
  {within}
  sub @any {end}' lookup away;
}} end;

feature ccmp {{
  script DFLT; lookup dots; lookup begin; lookup end;
  {chinese}
}} ccmp;
"""


def make_rules(names):
    marks = " ".join(names.values())
    return RULES.format(
        marks=marks,
        away=" ".join(f"sub {name} by .notdef;" for name in names.values()),
        dots=names["…"], single=names["‘"], double=names["“"], end=names["”"],
        within="\n  ".join(f"ignore sub {names['“']} {'@any ' * n}{names['”']}';" for n in range(LONGEST_QUOTE)),
        chinese="\n  ".join(f"script {script}; lookup away;" for script in ("hani", "kana", "hang", "bopo")))


def make(source, weight, decides, target):
    font = TTFont(source)
    font.flavor = None
    options = Options(layout_features=[], name_IDs=[], notdef_outline=True, hinting=False)
    subsetter = Subsetter(options)
    subsetter.populate(text=MARKS)
    subsetter.subset(font)
    for table in ("GSUB", "GPOS", "GDEF", "BASE", "STAT", "gasp"):
        if table in font:
            del font[table]
    scale_upem(font, 1120)
    font["head"].unitsPerEm = 1000
    # Lines stay as high as they are.
    font["hhea"].ascent, font["hhea"].descent, font["hhea"].lineGap = 1160, -288, 0
    os2 = font["OS/2"]
    os2.usWinAscent, os2.usWinDescent = 1160, 288
    os2.sTypoAscender, os2.sTypoDescender, os2.sTypoLineGap = 880, -120, 0
    family, style = "Quorvane Marks", "Bold" if weight == 700 else "Regular"
    for number, text in ((1, family), (2, style), (4, f"{family} {style}"), (6, f"QuorvaneMarks-{style}"),
                         (13, "SIL Open Font License 1.1, made from Source Sans 3")):
        font["name"].setName(text, number, 3, 1, 0x409)
    if decides:
        cmap = font.getBestCmap()
        addOpenTypeFeaturesFromString(font, make_rules({mark: cmap[ord(mark)] for mark in MARKS}))
    font.save(target)


here = Path(__file__).parent
for weight in (400, 700):
    source = Path(sys.argv[1]) / f"source-sans-3-latin-{weight}-normal.woff"
    make(source, weight, False, here / f"marks-{weight}.ttf")
    make(source, weight, True, here / f"page-marks-{weight}.ttf")
