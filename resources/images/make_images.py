#!/usr/bin/env python3
"""Draws the images of every skin, and writes its colours.

  make_images.py FOLDER PROGRAM    below FOLDER stands one folder for each skin; PROGRAM is draw_images

What is made again as it was keeps its time.
"""
import pathlib
import re
import subprocess
import sys

HERE = pathlib.Path(__file__).resolve().parent
ICONS = pathlib.Path("/usr/share/bootstrap-icons/svg")
GLOBAL = HERE.parent / "package/themes/default/global.xml"


def read_table(name):
    lines = (HERE / name).read_text(encoding="utf-8").splitlines()
    return [line.split("\t") for line in lines if line and not line.startswith("# ")]


HEAD, *ROWS = read_table("skins.tsv")
SKINS = {skin: {row[0]: row[column] for row in ROWS} for column, skin in enumerate(HEAD) if column}


def in_skin(text, skin):
    """$accent becomes that of the skin, $default_accent that of the default one."""
    return re.sub(r"\$(default_)?(\w+)", lambda match: SKINS["default" if match[1] else skin][match[2]], text)


class Painter:
    def __init__(self, skin):
        self.skin = skin
        text = in_skin(GLOBAL.read_text(encoding="utf-8"), skin)
        self.colours = dict(re.findall(r'<TextColor name="(\w+)" value="#(\w+)"', text))

    def paint(self, attribute, colour):
        """fill="#RRGGBB" and its opacity, from a name, #RRGGBB or #AARRGGBB."""
        if colour == "none":
            return f'{attribute}="none"'
        value = colour[1:] if colour.startswith("#") else self.colours[colour]
        value = value.rjust(8, "F")
        opacity = "" if value.startswith("FF") else f' {attribute}-opacity="{int(value[:2], 16) / 255:.3f}"'
        return f'{attribute}="#{value[2:]}"{opacity}'

    def icon(self, name, size, width, height, colour):
        text = (ICONS / f"{name}.svg").read_text(encoding="utf-8")
        inner = re.search(r"<svg[^>]*>(.*)</svg>", text, re.S)[1].strip()
        x, y = (width - size) / 2, (height - size) / 2
        return f'<g transform="translate({x:g} {y:g}) scale({size / 16:g})" {self.paint("fill", colour)}>{inner}</g>'

    def shape(self, kind, values, width, height):
        fill = self.paint("fill", values[0]) if kind not in ("box", "halfbox", "tile", "shadow") else ""
        if kind == "box":
            radius, fill, border = float(values[0]), self.paint("fill", values[1]), self.paint("stroke", values[2])
            inset = 0 if values[2] == "none" else 0.5
            return (f'<rect x="{inset}" y="{inset}" width="{width - 2 * inset}" height="{height - 2 * inset}" '
                    f'rx="{radius - inset}" {fill} {border}/>')
        if kind == "halfbox":
            radius = float(values[0])
            return (f'<path d="M{width} 0V{height}H{radius}A{radius} {radius} 0 0 1 0 {height - radius}V{radius}'
                    f'A{radius} {radius} 0 0 1 {radius} 0Z" {self.paint("fill", values[1])}/>')
        if kind == "thumb":
            across = width < height
            x, y = ((width - 6) / 2, 0) if across else (0, (height - 6) / 2)
            return f'<rect x="{x}" y="{y}" width="{6 if across else width}" height="{height if across else 6}" rx="3" {fill}/>'
        if kind == "disc":
            return f'<ellipse cx="{width / 2}" cy="{height / 2}" rx="{width / 2}" ry="{height / 2}" {fill}/>'
        if kind in ("check", "radio"):
            on = values[0] == values[1]
            border = self.paint("stroke", values[1])
            if kind == "radio":
                mark = '<circle cx="8" cy="10" r="3" fill="#FFFFFF"/>' if on else ""
                return f'<circle cx="8" cy="10" r="7.5" {fill} {border}/>{mark}'
            tick = '<path d="M4.4 10.2L7 12.8L11.8 7.4" fill="none" stroke="#FFFFFF" stroke-width="1.8"/>' if on else ""
            return f'<rect x="0.5" y="2.5" width="15" height="15" rx="3.5" {fill} {border}/>{tick}'
        raise ValueError(kind)

    def tile(self, text, width, height, colour):
        size = height * (0.75 if len(text) == 1 else 0.5 if len(text) > 2 else 0.62)
        return (f'<rect width="{width}" height="{height}" rx="{height / 4}" {self.paint("fill", colour)}/>'
                f'<text x="{width / 2}" y="{height / 2 + size * 0.36:g}" font-size="{size:g}" font-weight="bold" '
                f'font-family="Noto Sans CJK SC" text-anchor="middle" fill="#FFFFFF">{text}</text>')

    def shadow(self, ring, radius, width, height):
        """Grows stronger towards the window, most below it, and ends in a hairline. All that bends lies in the
        corners: the middle, which is stretched, has one colour."""
        layers, below = [], 0
        strongest = 0.2 if ring > 13 else 0.14
        for i in range(ring):
            strength = strongest * ((i + 1) / ring) ** 1.6
            side, top = i * 1.3, min(i * 1.9, radius + ring)
            layers.append(f'<rect x="{side:g}" y="{top:g}" width="{width - 2 * side:g}" height="{height - top - i:g}" '
                          f'rx="{max(radius + ring - top, 0):g}" '
                          f'fill="#1C3636" fill-opacity="{(strength - below) / (1 - below):.4f}"/>')
            below = strength
        edge = ring - 0.5
        return "".join(layers) + (f'<rect x="{edge}" y="{edge}" width="{width - 2 * edge}" height="{height - 2 * edge}" '
                                  f'rx="{radius and radius + 0.5}" fill="none" stroke="#1C3636" stroke-opacity="0.08"/>')

    def own(self, name, width, height, colour):
        text = (HERE / f"drawings/{name}.svg").read_text(encoding="utf-8")
        if name == "skin":
            text = in_skin(text, colour)
        else:
            text = in_skin(text, self.skin)
            if colour:
                text = text.replace("currentColor", re.search("#......", self.paint("fill", colour))[0])
        return re.sub(r'(<svg[^>]*?) width="[\d.]+" height="[\d.]+"', rf'\1 width="{width}" height="{height}"', text, count=1)

    def draw(self, drawing, width, height, colour):
        if drawing.startswith("own:"):
            return self.own(drawing[4:], width, height, colour)
        parts = []
        for layer in drawing.split(" "):
            kind, _, values = layer.partition(":")
            if layer == "dot":
                parts.append(self.shape("disc", [colour], width, height))
            elif kind == "tile":
                parts.append(self.tile(values, width, height, colour))
            elif kind == "shadow":
                parts.append(self.shadow(*map(int, values.split(",")), width, height))
            elif values:
                parts.append(self.shape(kind, values.split(","), width, height))
            else:
                name, _, size = layer.partition("@")
                parts.append(self.icon(name, int(size or min(width, height)), width, height, colour))
        return (f'<svg xmlns="http://www.w3.org/2000/svg" width="{width}" height="{height}" '
                f'viewBox="0 0 {width} {height}">{"".join(parts)}</svg>')


def images():
    for row in read_table("images.tsv"):
        file, size, drawing, colour = (row + [""])[:4]
        yield file, *map(int, size.split("x")), drawing, in_skin(colour, "default")
    for name in (HERE / "icons.txt").read_text().split():
        for ending, colour in ("", "summary"), ("_on", "sk_theme_text"), ("_off", "textdefaultdisablecolor"):
            yield f"public/icon/{name}{ending}.svg", 16, 16, name, colour


def write(path, data):
    if path.exists() and path.read_bytes() == data:
        return False
    path.parent.mkdir(parents=True, exist_ok=True)
    path.write_bytes(data)
    return True


def is_older(path, other):
    return path.stat().st_mtime < pathlib.Path(other).stat().st_mtime


def main(folder, program):
    jobs, made, plain = [], set(), {}
    for skin in SKINS:
        painter = Painter(skin)
        made.add(folder / skin / "global.xml")
        write(folder / skin / "global.xml", in_skin(GLOBAL.read_text(encoding="utf-8"), skin).encode())
        for file, width, height, drawing, colour in images():
            target = folder / skin / file
            if drawing.endswith(".png"):
                if skin == "default":
                    made.add(target)
                    write(target, (HERE / "drawings" / drawing[4:]).read_bytes())
                continue
            grows = drawing.startswith("grow ")
            text = painter.draw(drawing.removeprefix("grow "), width, height, colour)
            if skin == "default":
                plain[file] = text
            elif text == plain[file]:
                continue
            made.add(target)
            if target.suffix == ".svg":
                write(target, text.encode())
                continue
            source = folder.with_name("drawings") / skin / (file + ".svg")
            if write(source, text.encode()) or not target.exists() or is_older(target, program):
                target.parent.mkdir(parents=True, exist_ok=True)
                motion = "still" if target.suffix != ".gif" else "grow" if grows else "turn"
                jobs.append(f"{motion}\t{source}\t{target}\n")
    for path in folder.rglob("*"):
        if path.is_file() and path not in made:
            path.unlink()
    if jobs:
        subprocess.run([program], input="".join(jobs).encode(), check=True)


main(pathlib.Path(sys.argv[1]), sys.argv[2])
