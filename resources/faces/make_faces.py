#!/usr/bin/env python3
"""make_faces.py FOLDER DRAW_IMAGES: makes a package of faces for mails, from the icons of bootstrap-icons."""

import json
import pathlib
import re
import shutil
import subprocess
import sys

ICONS = pathlib.Path("/usr/share/bootstrap-icons/svg")
SIDE = 28  # pixels in the mail
YELLOW, DARK = "#F7B928", "#5A3A0A"

# Icon, the character that stands for it where there are no pictures, what it says, its colour, and that of what is cut out
# of it.
FACES = [
    ("emoji-smile-fill", "1f642", "微笑", YELLOW, DARK),
    ("emoji-laughing-fill", "1f604", "大笑", YELLOW, DARK),
    ("emoji-wink-fill", "1f609", "眨眼", YELLOW, DARK),
    ("emoji-heart-eyes-fill", "1f60d", "喜欢", YELLOW, "#C0322B"),
    ("emoji-kiss-fill", "1f618", "亲亲", YELLOW, DARK),
    ("emoji-sunglasses-fill", "1f60e", "得意", YELLOW, DARK),
    ("emoji-smile-upside-down-fill", "1f643", "调皮", YELLOW, DARK),
    ("emoji-neutral-fill", "1f610", "平静", YELLOW, DARK),
    ("emoji-expressionless-fill", "1f611", "无语", YELLOW, DARK),
    ("emoji-frown-fill", "1f641", "难过", YELLOW, DARK),
    ("emoji-dizzy-fill", "1f635", "晕", YELLOW, DARK),
    ("emoji-angry-fill", "1f620", "生气", "#E8663C", DARK),
    ("heart-fill", "2764", "爱心", "#D9463C", ""),
    ("hand-thumbs-up-fill", "1f44d", "赞", YELLOW, ""),
    ("hand-thumbs-down-fill", "1f44e", "不赞同", YELLOW, ""),
    ("gift-fill", "1f381", "礼物", "#C0483D", ""),
    ("balloon-fill", "1f388", "气球", "#2463B8", ""),
    ("cup-hot-fill", "2615", "喝茶", "#8A5A2B", ""),
    ("sun-fill", "2600", "太阳", "#F2A21F", ""),
    ("moon-stars-fill", "1f319", "晚安", "#7A4E96", ""),
]


def draw(icon, colour, ground):
    inner = re.search(r"<svg[^>]*>(.*)</svg>", (ICONS / f"{icon}.svg").read_text(encoding="utf-8"), re.S)[1]
    below = f'<circle cx="8" cy="8" r="7.6" fill="{ground}"/>' if ground else ""
    return (f'<svg xmlns="http://www.w3.org/2000/svg" width="{SIDE}" height="{SIDE}" viewBox="-0.5 -0.5 17 17">'
            f'{below}<g fill="{colour}">{inner}</g></svg>')


def main(folder, program):
    pictures = folder / "png"
    shutil.rmtree(pictures, ignore_errors=True)  # the client shows all that lie there
    pictures.mkdir(parents=True)
    jobs, tooltips = [], {}
    for number, (icon, character, text, colour, ground) in enumerate(FACES):
        name = f"{number:02}-u{character}"  # by which the editor knows it
        drawing = pictures / f"{name}.svg"
        drawing.write_text(draw(icon, colour, ground), encoding="utf-8")
        jobs.append(f"still\t{drawing}\t{pictures / name}.png\n")
        tooltips[name] = text
    subprocess.run([program], input="".join(jobs).encode(), check=True)
    for drawing in pictures.glob("*.svg"):
        drawing.unlink()
    (folder / "tooltips.json").write_text(json.dumps(tooltips, ensure_ascii=False, indent=1), encoding="utf-8")


main(pathlib.Path(sys.argv[1]), sys.argv[2])
