#!/usr/bin/env python3
"""Builds the four faces of the app: an open text face with the icons at their code points.

Needs fonttools and brotli (Debian: apt-get install fonttools python3-brotli) and the installed packages. Run it again when a glyph name is
added in src/ui/design/icons/glyphs.ts or gets a drawing in build-fonts.icons.json, and commit what it writes.
"""

import json
import re
import shutil
from pathlib import Path

from fontTools.pens.cu2quPen import Cu2QuPen
from fontTools.pens.transformPen import TransformPen
from fontTools.pens.ttGlyphPen import TTGlyphPen
from fontTools.subset import Options, Subsetter
from fontTools.svgLib import SVGPath
from fontTools.ttLib import TTFont

ROOT = Path(__file__).resolve().parent.parent
TEXT_FACE = ROOT / "node_modules/@expo-google-fonts/inter"
ICON_SET = ROOT / "node_modules/@phosphor-icons/core"
FONTS = ROOT / "assets/fonts"

# face: source, weight of the icons that name none, so that an icon is as strong as the text beside it
FACES = {
    "Regular": ("400Regular", "regular"),
    "Medium": ("500Medium", "bold"),
    "Bold": ("700Bold", "bold"),
    "Italic": ("400Regular_Italic", "regular"),
}

FIRST_GLYPH = 0xEA01
ICON_BOX = 256  # the icon set's own units
ICON_SIZE = 1.2  # of the text's size; an icon's drawing then fills the text's size

# Latin, Greek, Cyrillic, punctuation, currencies, letter-like signs, arrows, mathematics, shapes
KEPT = [(0x20, 0x24F), (0x2B0, 0x52F), (0x1E00, 0x1FFF), (0x2000, 0x2BFF), (0xFE00, 0xFEFF), (0xFFFD, 0xFFFD)]


def glyph_names():
    source = (ROOT / "src/ui/design/icons/glyphs.ts").read_text()
    table = re.search(r"const names = \[(.*?)\] as const", source, re.S)[1]
    return [name or None for name in re.findall(r"'([^']+)'|null", table)]


def drawing(icon, default_weight, font):
    """The outlines of "name" or "name:weight", centred on the height of the capitals."""
    name, _, weight = icon.partition(":")
    weight = weight or default_weight
    file = name if weight == "regular" else f"{name}-{weight}"
    em = font["head"].unitsPerEm
    scale = em * ICON_SIZE / ICON_BOX
    top = font["OS/2"].sCapHeight / 2 + em * ICON_SIZE / 2
    outlines = TTGlyphPen(None)
    pen = TransformPen(Cu2QuPen(outlines, max_err=em / 1000), (scale, 0, 0, -scale, 0, top))
    SVGPath(ICON_SET / f"assets/{weight}/{file}.svg").draw(pen)
    return outlines.glyph()


def keep_text(font):
    options = Options()
    options.layout_features = ["ccmp", "locl", "kern", "mark", "mkmk", "tnum"]
    options.hinting = False
    options.glyph_names = False
    options.notdef_outline = True
    options.name_IDs = [0, 1, 2, 3, 4, 5, 6, 13, 14]
    options.drop_tables += ["STAT"]
    subsetter = Subsetter(options)
    subsetter.populate(unicodes=[code for first, last in KEPT for code in range(first, last + 1)])
    subsetter.subset(font)


def add_icons(font, names, icons, default_weight):
    width = round(font["head"].unitsPerEm * ICON_SIZE)
    glyph_of = {}
    for icon in ["square", *dict.fromkeys(icons.values())]:
        glyph = drawing(icon, default_weight, font)
        glyph_name = glyph_of[icon] = f"icon.{icon}"
        font["glyf"][glyph_name] = glyph
        glyph.recalcBounds(font["glyf"])
        font["hmtx"][glyph_name] = (width, glyph.xMin)
    for table in font["cmap"].tables:
        for at, name in enumerate(names):
            if name:
                table.cmap[FIRST_GLYPH + at] = glyph_of[icons.get(name, "square")]


def rename(font, face):
    table = font["name"]
    family = "Quelt" if face in ("Regular", "Bold", "Italic") else f"Quelt {face}"
    style = face if family == "Quelt" else "Regular"
    for name_id, text in {1: family, 2: style, 3: f"Quelt-{face}", 4: f"Quelt {face}", 6: f"Quelt-{face}"}.items():
        table.setName(text, name_id, 3, 1, 0x409)


def main():
    names = glyph_names()
    icons = json.loads((ROOT / "scripts/build-fonts.icons.json").read_text())
    unknown = set(icons) - set(names)
    if unknown:
        raise SystemExit(f"drawings for glyphs that don't exist: {', '.join(sorted(unknown))}")
    FONTS.mkdir(parents=True, exist_ok=True)
    for face, (source, default_weight) in FACES.items():
        font = TTFont(next((TEXT_FACE / source).glob("*.ttf")), recalcTimestamp=False)
        keep_text(font)
        add_icons(font, names, icons, default_weight)
        rename(font, face)
        file = FONTS / f"Quelt-{face}.ttf"
        font.save(file)
        # Browsers load it over the line.
        font.flavor = "woff2"
        font.save(file.with_suffix(".woff2"))
        print(f"{file.name}: {file.stat().st_size // 1024} KB, {len(font.getGlyphOrder())} glyphs")
    shutil.copyfile(TEXT_FACE / "LICENSE_FONT", FONTS / "LICENSE-text.txt")
    shutil.copyfile(ICON_SET / "LICENSE", FONTS / "LICENSE-icons.txt")


if __name__ == "__main__":
    main()
