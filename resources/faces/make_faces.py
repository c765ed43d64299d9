#!/usr/bin/env python3
"""make_faces.py FOLDER DRAW_IMAGES: makes a package of faces for mails, from the icons of bootstrap-icons."""

import json
import pathlib
import re
import subprocess
import sys

ICONS = pathlib.Path("/usr/share/bootstrap-icons/svg")
SIDE = 28  # pixels in the mail
YELLOW, DARK = "#F7B928", "#5A3A0A"

# Icon, what it says, its colour, and that of what is cut out of it.
FACES = [
    ("emoji-smile-fill", "微笑", YELLOW, DARK),
    ("emoji-laughing-fill", "大笑", YELLOW, DARK),
    ("emoji-wink-fill", "眨眼", YELLOW, DARK),
    ("emoji-heart-eyes-fill", "喜欢", YELLOW, "#C0322B"),
    ("emoji-kiss-fill", "亲亲", YELLOW, DARK),
    ("emoji-sunglasses-fill", "得意", YELLOW, DARK),
    ("emoji-smile-upside-down-fill", "调皮", YELLOW, DARK),
    ("emoji-neutral-fill", "平静", YELLOW, DARK),
    ("emoji-expressionless-fill", "无语", YELLOW, DARK),
    ("emoji-frown-fill", "难过", YELLOW, DARK),
    ("emoji-dizzy-fill", "晕", YELLOW, DARK),
    ("emoji-angry-fill", "生气", "#E8663C", DARK),
    ("heart-fill", "爱心", "#D9463C", ""),
    ("hand-thumbs-up-fill", "赞", YELLOW, ""),
    ("hand-thumbs-down-fill", "不赞同", YELLOW, ""),
    ("gift-fill", "礼物", "#C0483D", ""),
    ("balloon-fill", "气球", "#2463B8", ""),
    ("cup-hot-fill", "喝茶", "#8A5A2B", ""),
    ("sun-fill", "太阳", "#F2A21F", ""),
    ("moon-stars-fill", "晚安", "#7A4E96", ""),
]


def draw(icon, colour, ground):
    inner = re.search(r"<svg[^>]*>(.*)</svg>", (ICONS / f"{icon}.svg").read_text(encoding="utf-8"), re.S)[1]
    below = f'<circle cx="8" cy="8" r="7.6" fill="{ground}"/>' if ground else ""
    return (f'<svg xmlns="http://www.w3.org/2000/svg" width="{SIDE}" height="{SIDE}" viewBox="-0.5 -0.5 17 17">'
            f'{below}<g fill="{colour}">{inner}</g></svg>')


def main(folder, program):
    pictures = folder / "png"
    pictures.mkdir(parents=True, exist_ok=True)
    jobs, tooltips = [], {}
    for number, (icon, text, colour, ground) in enumerate(FACES):
        name = f"{number:02}-{icon.removesuffix('-fill')}"
        drawing = pictures / f"{name}.svg"
        drawing.write_text(draw(icon, colour, ground), encoding="utf-8")
        jobs.append(f"still\t{drawing}\t{pictures / name}.png\n")
        tooltips[name] = text
    subprocess.run([program], input="".join(jobs).encode(), check=True)
    for drawing in pictures.glob("*.svg"):
        drawing.unlink()
    (folder / "tooltips.json").write_text(json.dumps(tooltips, ensure_ascii=False, indent=1), encoding="utf-8")


main(pathlib.Path(sys.argv[1]), sys.argv[2])
