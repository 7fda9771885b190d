#!/usr/bin/env python3
"""Draws the skin and makes the sounds in resources/Resources. Run it after a change here, and commit both.

Sizes are points. Qt's SVG reader ignores clipPath, mask and filters, so shapes are cut by hand and shadows are
stacks of faint shapes.
"""
import math
import pathlib
import struct
import wave

RESOURCES = pathlib.Path(__file__).resolve().parent.parent / "resources" / "Resources"
SKIN = RESOURCES / "Skin"

BAR, LIST, ODOMETER_BAR, WELL, LINE = "#202227", "#17181B", "#1C1E22", "#101114", "#2D3036"
TEXT, SECOND, DISABLED, EDGE, DISABLED_EDGE = "#F2F3F5", "#A9AFB9", "#8B919C", "#767C87", "#41454D"
APRICOT, ON_APRICOT, TRACK, CORAL, WHITE = "#FFB86B", "#24170A", "#3A3E46", "#FF7F78", "#FFFFFF"
STATES = ("active", "rollover", "mousedown", "disabled")


# ---- Shapes ----

def element(tag, content="", **attributes):
    listed = "".join(f' {name.replace("_", "-")}="{round(value, 3) if isinstance(value, float) else value}"'
                     for name, value in attributes.items() if value is not None)
    return f"<{tag}{listed}>{content}</{tag}>" if content else f"<{tag}{listed}/>"


def rect(x, y, width, height, fill, radius=None, **more):
    return element("rect", x=x, y=y, width=width, height=height, rx=radius, fill=fill, **more)


def framed(width, height, radius, fill, edge, **more):
    return rect(0.5, 0.5, width - 1, height - 1, fill, radius - 0.5, stroke=edge, **more)


def circle(x, y, radius, fill, **more):
    return element("circle", cx=x, cy=y, r=radius, fill=fill, **more)


def path(outline, fill, **more):
    return element("path", d=outline, fill=fill, **more)


def stroke(outline, color, width=1.5, **more):
    return path(outline, "none", stroke=color, stroke_width=width, stroke_linecap="round",
                stroke_linejoin="round", **more)


def group(transform, *shapes, **more):
    return element("g", "".join(shapes), transform=transform, **more)


def stops(colors):
    """Evenly spaced; a color may be a pair with its opacity."""
    pairs = [color if isinstance(color, tuple) else (color, None) for color in colors]
    return "".join(element("stop", offset=i / (len(pairs) - 1), stop_color=color, stop_opacity=opacity)
                   for i, (color, opacity) in enumerate(pairs))


def gradient(name, *colors, across=False):
    return element("defs", element("linearGradient", stops(colors), id=name, x1=0, y1=0, x2=int(across),
                                   y2=int(not across)))


def glow(name, x, y, radius, color, opacity):
    fading = stops([(color, opacity), (color, opacity * 0.4), (color, 0)])
    return (element("defs", element("radialGradient", fading, id=name, cx=0.5, cy=0.5, r=0.5)) +
            circle(x, y, radius, f"url(#{name})"))


def shadow(x, y, width, height, radius, spread, opacity):
    return "".join(rect(x - i, y - i, width + 2 * i, height + 2 * i, "#000000", radius + i,
                        fill_opacity=opacity / spread) for i in range(1, spread + 1))


def save(name, width, height, *shapes, x=0, y=0):
    picture = element("svg", "\n" + "\n".join(shapes) + "\n", xmlns="http://www.w3.org/2000/svg", width=width,
                      height=height, viewBox=f"{x} {y} {width} {height}")
    (SKIN / f"{name}.svg").write_text(picture + "\n")


GLYPHS = {  # 16 x 16
    "plus": "M8 2.5v11M2.5 8h11",
    "arrow": "M2.5 8h11M9.5 4l4 4-4 4",
    "cross": "M3.5 3.5l9 9M12.5 3.5l-9 9",
    "info": "M8 1.25a6.75 6.75 0 1 0 0 13.5a6.75 6.75 0 1 0 0-13.5M8 7.5v3.5M8 4.9v.1",
    "upload": "M8 10.5V2M4.75 5.25L8 2l3.25 3.25M2.25 10.5v2a1.5 1.5 0 0 0 1.5 1.5h8.5a1.5 1.5 0 0 0 1.5-1.5v-2",
    "scissors": "M4 2a2.25 2.25 0 1 0 0 4.5a2.25 2.25 0 1 0 0-4.5M4 9.5a2.25 2.25 0 1 0 0 4.5"
                "a2.25 2.25 0 1 0 0-4.5M5.8 5.7L14.5 13M5.8 10.3L14.5 3",
    "camera": "M3 3.75h6a1.75 1.75 0 0 1 1.75 1.75v5A1.75 1.75 0 0 1 9 12.25H3a1.75 1.75 0 0 1-1.75-1.75v-5"
              "A1.75 1.75 0 0 1 3 3.75zM10.75 7l4-2.25v6.5l-4-2.25",
    "film": "M3.5 1.75h9a1.5 1.5 0 0 1 1.5 1.5v9.5a1.5 1.5 0 0 1-1.5 1.5h-9A1.5 1.5 0 0 1 2 12.75v-9.5"
            "a1.5 1.5 0 0 1 1.5-1.5zM5 2v12M11 2v12M2 6h3M2 10h3M11 6h3M11 10h3",
    "folder": "M1.75 4.25a1.5 1.5 0 0 1 1.5-1.5h3l1.5 2h5a1.5 1.5 0 0 1 1.5 1.5v5.5a1.5 1.5 0 0 1-1.5 1.5h-9.5"
              "a1.5 1.5 0 0 1-1.5-1.5z",
    "down": "M4.5 6.25L8 9.75l3.5-3.5",
    "up": "M4.5 9.75L8 6.25l3.5 3.5",
    "left": "M9.25 5l-3 3 3 3",
    "right": "M6.75 5l3 3-3 3",
}
SOLID_GLYPHS = {
    "stop": "M5 3h6a2 2 0 0 1 2 2v6a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2V5a2 2 0 0 1 2-2z",
    "play": "M4 2.9a1 1 0 0 1 1.5-.86l8.5 5.1a1 1 0 0 1 0 1.72l-8.5 5.1A1 1 0 0 1 4 13.1z",
    "pause": "M3 3a1 1 0 0 1 1-1h2a1 1 0 0 1 1 1v10a1 1 0 0 1-1 1H4a1 1 0 0 1-1-1z"
             "M9 3a1 1 0 0 1 1-1h2a1 1 0 0 1 1 1v10a1 1 0 0 1-1 1h-2a1 1 0 0 1-1-1z",
}


def glyph(name, x, y, color):
    shape = path(SOLID_GLYPHS[name], color) if name in SOLID_GLYPHS else stroke(GLYPHS[name], color)
    return group(f"translate({x} {y})", shape)


# ---- Buttons ----

def button(name, width, height, draw):
    for state in STATES:
        save(f"{name}.{state}", width, height, *draw(state))
    save(f"{name}.clickmask", width, height, rect(0, 0, width, height, "#000000"))


def pressed_shadow(width, radius):
    return (gradient("pressed", ("#000000", 0.3), ("#000000", 0), ("#000000", 0), ("#000000", 0)) +
            rect(0, 0, width, 2 * radius, "url(#pressed)", radius))


def plate_button(name, width, glyphs=(), main=False):
    """The label is a view of its own; the glyphs leave room for it."""
    fills = (APRICOT, "#FFCA8F", "#E89F50") if main else ("#30333A", "#3C4048", "#26282E")
    edges = fills if main else (DISABLED_EDGE, EDGE, "#34373E")

    def draw(state):
        if state == "disabled":
            return [framed(width, 32, 8, "none", DISABLED_EDGE)] + [glyph(g, x, 8, DISABLED) for g, x in glyphs]
        index = STATES.index(state)
        return ([framed(width, 32, 8, fills[index], edges[index])] +
                ([pressed_shadow(width, 8)] if state == "mousedown" else []) +
                [glyph(g, x, 8, ON_APRICOT if main else TEXT) for g, x in glyphs])
    button(name, width, 32, draw)


def glyph_button(name, shape):
    looks = {"active": ("none", SECOND), "rollover": ("#30333A", TEXT), "mousedown": (WELL, TEXT),
             "disabled": ("none", "#5A5F69")}
    button(name, 32, 32, lambda state: [rect(0, 0, 32, 32, looks[state][0], 8), glyph(shape, 8, 8, looks[state][1])])


def switch(side):
    def draw(state):
        width = 22 if state == "mousedown" else 18
        x = 3 if side == "left" else 41 - width
        arrow = x + width / 2 - 8
        if state == "disabled":
            return [framed(44, 24, 12, "none", DISABLED_EDGE), rect(x + 0.5, 3.5, 17, 17, "none", 8.5, stroke=EDGE),
                    glyph(side, arrow, 4, EDGE)]
        lit = state == "rollover"
        return [framed(44, 24, 12, WELL, SECOND if lit else EDGE),
                rect(x, 3, width, 18, WHITE if lit else "#E1E3E8", 9), glyph(side, arrow, 4, LIST)]
    button(f"switch_{side}", 44, 24, draw)


def draw_buttons():
    plate_button("button_convert", 128, main=True)
    plate_button("button_done", 96, main=True)
    plate_button("button_stop", 128, [("stop", 36)])
    plate_button("button_add", 120, [("plus", 12)])
    plate_button("button_camera", 188, [("camera", 26)])
    plate_button("button_cameras", 188, [("camera", 16), ("down", 158)])
    plate_button("button_cut", 136, [("scissors", 20)])
    plate_button("button_plain", 96)
    glyph_button("button_info", "info")
    glyph_button("button_upload", "upload")
    glyph_button("button_remove", "cross")
    switch("left")
    switch("right")

    clip_looks = {"active": (WELL, SECOND, TEXT), "rollover": ("#3C4048", TEXT, WHITE),
                  "mousedown": ("#000000", SECOND, TEXT), "disabled": ("none", DISABLED_EDGE, DISABLED)}
    button("button_remove_clip", 20, 20, lambda state: [
        circle(10, 10, 9.5, clip_looks[state][0], stroke=clip_looks[state][1]),
        stroke("M6.75 6.75l6.5 6.5M13.25 6.75l-6.5 6.5", clip_looks[state][2])])
    dimming = dict(zip(STATES, (0.4, 0.5, 0.65, 0)))
    button("button_edit", 100, 56, lambda state: [rect(0, 0, 100, 56, "#000000", fill_opacity=dimming[state])])
    save("edit_disc", 32, 32, circle(16, 16, 16, WHITE), glyph("scissors", 8, 8, LIST))
    save("row_done", 32, 32, circle(16, 16, 9, APRICOT), stroke("M12 16.3l2.8 2.8 5.2-5.8", ON_APRICOT, 2))
    save("row_failed", 32, 32, circle(16, 16, 9, CORAL), stroke("M16 11v6M16 20.5v.1", ON_APRICOT, 2))
    for shape in ("play", "pause"):
        save(f"{shape}_button", 40, 40, circle(20, 20, 19.5, "#30333A", stroke=DISABLED_EDGE),
             glyph(shape, 12, 12, TEXT))


# ---- Standard controls ----

def draw_popup():
    for state, opacity in (("active", 0.07), ("mousedown", 0.14), ("disabled", 0)):
        whole = (framed(37, 28, 8, WHITE, WHITE, fill_opacity=opacity, stroke_opacity=0.1),
                 glyph("up" if state == "mousedown" else "down", 13, 6, EDGE if state == "disabled" else SECOND))
        for part, x, width in (("left", 0, 8), ("middle", 8, 1), ("right", 9, 28)):
            save(f"popup{part}.{state}", width, 28, *whole[:2 if part == "right" else 1], x=x)


def draw_progress():
    for name, color in (("progressbg", TRACK), ("progress", APRICOT)):
        for part, x, width in (("left", 0, 2), ("center", 2, 1), ("right", 3, 2)):
            save(f"{name}_{part}", width, 4, rect(0, 0, 5, 4, color, 2), x=x)
    save("progress_indeterminate_blob", 40, 4, gradient("blob", (APRICOT, 0), (APRICOT, 1), across=True),
         rect(0, 0, 32, 4, "url(#blob)", 2))


def draw_scroll_bar():
    track = rect(3, 4, 5, 7, "#26282E", 2.5)
    save("scrollbarbody", 11, 1, track, y=7)
    for state, color in (("active", SECOND), ("mousedown", WHITE), ("disabled", "#5A5F69")):
        save(f"scrollbarendup.{state}", 11, 7, track)
        save(f"scrollbarenddown.{state}", 11, 7, track, y=8)
        save(f"scrollarrowup.{state}", 11, 12, stroke("M2.5 7.5l3-3 3 3", color))
        save(f"scrollarrowdown.{state}", 11, 12, stroke("M2.5 3.5l3 3 3-3", color))
    for state, width in (("active", 7), ("disabled", 3)):
        thumb = rect((9 - width) / 2, 3, width, 9, EDGE, width / 2)
        for part, y, height in (("top", 0, 7), ("middle", 7, 1), ("bottom", 8, 7)):
            save(f"scrollbarthumb{part}.{state}", 9, height, thumb, y=y)


def draw_odometer():
    windows = (11, 34, 57)
    save("OdometerBackground", 86, 41, gradient("drum", "#24262B", "#34373E", "#24262B"),
         *(rect(x, 9, 18, 24, "url(#drum)") for x in windows))
    holes = "".join(f"M{x + 4} 9h10a4 4 0 0 1 4 4v16a4 4 0 0 1-4 4h-10a4 4 0 0 1-4-4v-16a4 4 0 0 1 4-4z" for x in windows)
    save("OdometerOverlay", 86, 41, path("M0 0h86v41H0z" + holes, ODOMETER_BAR, fill_rule="evenodd"))
    save("OdometerDigitStrip", 18, 264, *(
        element("text", str(i % 10), x=9, y=24 * i + 18, fill=TEXT, font_family="Inter", font_size=16,
                font_weight=600, text_anchor="middle") for i in range(11)))


# ---- The gauge and the icon ----

PIVOT_X, PIVOT_Y = 254, 300


def blend(colors, position):
    index = min(int(position * (len(colors) - 1)), len(colors) - 2)
    share = position * (len(colors) - 1) - index
    channels = zip(bytes.fromhex(colors[index][1:]), bytes.fromhex(colors[index + 1][1:]))
    return "#" + "".join(f"{round(a + (b - a) * share):02X}" for a, b in channels)


def segment(index):
    """Drawn smaller by its corner radius, and grown again by a round stroke."""
    corner, gap = 7, 11

    def point(radius, side):
        angle = side * (math.radians(12) - math.asin((gap / 2 + corner) / radius))
        return f"{PIVOT_X + radius * math.sin(angle):.2f} {PIVOT_Y - radius * math.cos(angle):.2f}"
    inner, outer = 149 + corner, 193 - corner
    color = blend(("#7F8CF0", "#F590A0", "#FFC978"), index / 6)
    return path(f"M{point(outer, -1)}A{outer} {outer} 0 0 1 {point(outer, 1)}L{point(inner, 1)}"
                f"A{inner} {inner} 0 0 0 {point(inner, -1)}z", color, stroke=color, stroke_width=2 * corner,
                stroke_linejoin="round", transform=f"rotate({24 * index - 72} {PIVOT_X} {PIVOT_Y})")


def gauge_face(standalone, alternate):
    tile = ("#3B4480", "#242850", "#15172E") if standalone else ("#15161C", WELL)
    bars = [rect(PIVOT_X - width / 2, y, width, 14, APRICOT, 7, fill_opacity=opacity)
            for width, y, opacity in ((150, 362, 0.85), (96, 392, 0.55), (44, 422, 0.32))]
    bolt = [path("M264 356L226 405h24l-6 37 38-50h-24z", APRICOT, stroke=APRICOT, stroke_width=8,
                 stroke_linejoin="round")]
    return [gradient("tile", *tile), rect(24, 24, 460, 460, "url(#tile)", 108),
            rect(26, 26, 456, 456, "none", 106, stroke=WHITE, stroke_opacity=0.1, stroke_width=4),
            glow("glow", PIVOT_X, PIVOT_Y, 170, "#FF9E6B", 0.3 if standalone else 0.18),
            *(segment(i) for i in range(7)), *(bars if alternate else bolt)]


NEEDLE = path("M240 300L246.5 171.5a7.5 7.5 0 0 1 15 0L268 300z", WHITE)
HUB = gradient("hub", "#FFE2B8", "#FFB060") + circle(PIVOT_X, PIVOT_Y, 36, "url(#hub)")


def draw_gauge():
    for standalone in (False, True):
        for alternate in (False, True):
            save("gauge_face" + "_standalone" * standalone + "_alt" * alternate, 508, 508,
                 *gauge_face(standalone, alternate))
    save("gauge_needle", 508, 508, NEEDLE)
    save("gauge_reflection", 508, 508, HUB)
    save("icon.fscaled", 508, 508, *gauge_face(True, True), group(f"rotate(48 {PIVOT_X} {PIVOT_Y})", NEEDLE), HUB)


# ---- The list ----

def card(transform, width, height, *scene):
    return group(transform, shadow(2, 5, width - 4, height - 4, 6, 8, 0.45), *scene,
                 framed(width, height, 8, "none", WHITE, stroke_opacity=0.22))


def draw_drop_well():
    floor = "V64a8 8 0 0 1-8 8H8a8 8 0 0 1-8-8z"
    mountains = card(
        "translate(50 67) rotate(-9)", 124, 72, gradient("night", "#1A2442", "#2C4470"),
        rect(0, 0, 124, 72, "url(#night)", 8),
        *(circle(x, y, 0.6, WHITE) for x, y in ((13, 11), (32, 19), (52, 8), (69, 16), (6, 26))),
        path("M0 60L21 37l13 12 23-26 30 30 14-11 23 20H0z", "#98A2B3"),
        path("M21 37l13 12-8 13zM57 23l30 30-24 9 2-21z", "#5A7094"), path("M0 60Q30 56 62 61T124 60" + floor, "#1B2645"))
    hills = card(
        "translate(228 48) rotate(9)", 124, 72, gradient("day", "#8BA6A4", "#C4BC9E", "#C4BC9E"),
        rect(0, 0, 124, 72, "url(#day)", 8), path("M0 38Q30 26 62 36T124 34" + floor, "#6B917F"),
        path("M0 50Q40 40 76 47T124 44" + floor, "#3E7666"), path("M0 60Q50 50 124 62" + floor, "#1F4B47"),
        path("M84 54l4-12 4 12zM90 55l5-19 5 19zM98 56l4-13 4 13z", "#173C39"))
    harbour = card(
        "translate(124 38)", 152, 88, gradient("dusk", "#43457D", "#A06B94", "#F0977D", "#FFD5A0"),
        gradient("sea", "#A06E94", "#3B3A70", "#1B1F45"),
        path("M0 8a8 8 0 0 1 8-8h136a8 8 0 0 1 8 8v47H0z", "url(#dusk)"), glow("sun", 99, 46, 34, "#FFF0D4", 0.4),
        circle(99, 46, 9, "#FFF0D4"), path("M0 36Q12 31 28 40T82 55H0z", "#6B5485"),
        path("M0 45Q16 43 52 55H0z", "#474070"), path("M110 55Q140 41 152 44V55z", "#7A5A88"),
        path("M0 55h152v25a8 8 0 0 1-8 8H8a8 8 0 0 1-8-8z", "url(#sea)"),
        *(stroke(f"M{x} {y}h{width}", "#FFD5A0", 0.9, stroke_opacity=opacity) for x, y, width, opacity in
          ((87, 57.5, 23, 0.9), (92, 60.5, 16, 0.75), (88, 63.5, 20, 0.55), (95, 66.5, 10, 0.4))),
        path("M64 50v10h-4.5zM65 48l5 12h-5z", "#FBE7D5"), path("M58.5 60.6h12l-2 2.2h-8z", "#1B1B3A"))
    save("DropWellImage", 400, 184,
         rect(1, 1, 398, 182, WHITE, 16, fill_opacity=0.025, stroke=EDGE, stroke_width=1.5, stroke_linecap="round",
              stroke_dasharray="1 7"),
         mountains, hills, harbour, circle(200, 130, 22, "#1D1E21"), circle(200, 130, 18, APRICOT),
         stroke("M200 122v16M194 132l6 6 6-6", ON_APRICOT, 2))


def draw_list():
    draw_drop_well()
    for name, color in (("bar_ground", BAR), ("list_ground", LIST), ("odometer_ground", ODOMETER_BAR),
                        ("line", LINE), ("background", LIST)):
        save(f"{name}.scaled", 4, 4, rect(0, 0, 4, 4, color))
    save("header_shadow.htile", 4, 4, gradient("fade", ("#000000", 0.16), ("#000000", 0)), rect(0, 0, 4, 4, "url(#fade)"))
    ground = rect(0, 0, 320, 180, "#26282E")
    save("PlaceholderThumbnail", 320, 180, ground, group("translate(128 58) scale(4)", glyph("film", 0, 0, DISABLED)))
    save("PlaceholderThumbnail_loading", 320, 180, ground,
         *(circle(128 + 32 * i, 90, 9, SECOND, fill_opacity=0.45 + 0.27 * i) for i in range(3)))

    # Nine parts around a picture that lies 8 points inside.
    frame = (shadow(9, 11, 106, 106, 0, 5, 0.4), rect(7.5, 7.5, 109, 109, "none", stroke=WHITE, stroke_opacity=0.14))
    bands = ((0, 12), (12, 100), (112, 12))
    names = (("topleft", "top", "topright"), ("left", "htile", "right"), ("bottomleft", "bottom", "bottomright"))
    for row, (y, height) in zip(names, bands):
        for name, (x, width) in zip(row, bands):
            save(f"thumbnail_frame.{name}", width, height, *frame, x=x, y=y)

    link = (circle(14, 14, 14, LIST), circle(14, 14, 11, "#30333A"),
            stroke("M10.75 12v-1.75a3.25 3.25 0 0 1 6.5 0V12M10.75 16v1.75a3.25 3.25 0 0 0 6.5 0V16M14 11.5v5", APRICOT))
    save("chain_top", 28, 14, *link)
    save("chain_bottom", 28, 14, *link, y=14)
    save("cursor_copy_arrow", 28, 32,
         path("M1 1v16l4-3.6 2.8 6.3 2.6-1.1-2.7-6.1H13z", WELL, stroke=WHITE, stroke_linejoin="round"),
         circle(19, 23, 8, APRICOT), stroke("M19 19v8M15 23h8", ON_APRICOT))


# ---- The preview ----

def hatching(ground, stripes, rim, rim_height):
    """Two stripes wide, so that a tile is whole pixels at a scale of 1.5, too."""
    return [rect(0, 0, 18, 27, ground),
            path("".join(f"M-9 {y + 9}L27 {y - 27}" for y in range(0, 54, 9)), "none", stroke=stripes, stroke_width=1.5),
            rect(0, 0, 18, rim_height, rim), rect(0, 27 - rim_height, 18, rim_height, rim)]


def draw_preview():
    slider = (rect(0, 1, 9, 25, WELL, 4), rect(4, 11, 1, 5, "#4A4F59"))
    for part, x, width in (("Left", 0, 4), ("Middle", 4, 1), ("Right", 5, 4)):
        save(f"TL_Slider_{part}", width, 27, *slider, x=x)
    save("TL_Slider_Selected", 1, 27, rect(0, 11, 1, 5, APRICOT))
    save("TL_Slider_MarkerAreaCutOut", 18, 27, *hatching("#33252A", "#A85653", CORAL, 1))
    save("TL_Slider_MarkerArea_SelectedCutOut", 18, 27, *hatching("#63302F", CORAL, WHITE, 2))
    handle = "M9 0H4a4 4 0 0 0-4 4v9a4 4 0 0 0 4 4h5z"
    for name, transform in (("Begin", None), ("End", "matrix(-1 0 0 1 9 0)")):
        save(f"TLDMarker{name}", 9, 17, group(transform, path(handle, CORAL), stroke("M4.5 5.5v6", "#33252A")))
        save(f"TLDMarker{name}CutOut_Selected", 9, 17,
             group(transform, path(handle, WHITE), stroke("M6 5.5l-3 3 3 3", LIST)))
    # The stem lies on whole points, beside the picture's middle, so that it is sharp.
    save("TLDPlayhead", 27, 39,
         path("M9.5 0h9A1.5 1.5 0 0 1 20 1.5V6l-5 4.5V38a1 1 0 0 1-2 0V10.5L8 6V1.5A1.5 1.5 0 0 1 9.5 0z", WHITE))
    save("shadow_top.scaled", 4, 6, gradient("fade", ("#000000", 0.35), ("#000000", 0)), rect(0, 0, 4, 6, "url(#fade)"))
    save("shadow_right.scaled", 6, 4, gradient("fade", ("#000000", 0), ("#000000", 0.35), across=True),
         rect(0, 0, 6, 4, "url(#fade)"))
    save("indexing_box", 360, 132, framed(360, 132, 12, BAR, LINE))


# ---- The panels ----

def draw_panels():
    for shape in ("film", "folder"):
        save(f"place_{shape}", 16, 16, glyph(shape, 0, 0, "#595E67"))
    save("alert_sign", 40, 40, path("M20 6L36 34H4z", APRICOT, stroke=APRICOT, stroke_width=5, stroke_linejoin="round"),
         stroke("M20 15v9M20 30v.1", ON_APRICOT, 3))
    # The wizard shows it at 70 %.
    save("WizardBackground", 176, 400, gradient("sky", "#B0B2EE", "#FBB5BE", "#FFD596", "#FFDCA0"),
         rect(0, 0, 176, 400, "url(#sky)"), circle(116, 292, 22, "#FFF6E4"),
         path("M0 300C30 276 60 296 100 300S150 300 176 296V400H0z", "#E09598"),
         path("M0 336C40 340 70 314 110 316S156 326 176 328V400H0z", "#9C80BE"),
         path("M0 364C40 352 80 362 120 368S160 366 176 362V400H0z", "#6461AE"))
    save("transitionmask", 64, 64, gradient("ramp", "#000000", WHITE, across=True), rect(0, 0, 64, 64, "url(#ramp)"))
    save("transitionshine", 64, 64, glow("shine", 32, 32, 32, WHITE, 0.8))


# ---- Sounds ----

RATE = 22050


def save_sound(name, seconds, sample_at):
    with wave.open(str(RESOURCES / "Sounds" / name), "wb") as file:
        file.setparams((1, 2, RATE, 0, "NONE", ""))
        fade = 0.05 * RATE
        count = int(seconds * RATE)
        file.writeframes(b"".join(struct.pack("<h", round(32767 * sample_at(i / RATE) * min(1, (count - i) / fade)))
                                  for i in range(count)))


def chime(time):
    """Three rising notes on a soft bar."""
    def note(age, pitch):
        tone = math.sin(2 * math.pi * pitch * age) + 0.2 * math.exp(-14 * age) * math.sin(8 * math.pi * pitch * age)
        return 0.2 * min(1, age / 0.004) * math.exp(-5.5 * age) * tone
    return sum(note(time - start, pitch) for start, pitch in ((0, 659.3), (0.11, 830.6), (0.22, 987.8)) if time >= start)


def make_engine():
    """Revs twice, with the needles of the about window."""
    turns = ((0, 30), (0.09, 30), (0.52, 105), (0.94, 95), (1.35, 40), (1.82, 120), (2.28, 110), (3.2, 28))
    phase = 0

    def sample_at(time):
        nonlocal phase
        (start, low), (end, high) = next(pair for pair in zip(turns, turns[1:]) if time < pair[1][0])
        pitch = low + (high - low) * (time - start) / (end - start)
        phase += 2 * math.pi * pitch / RATE
        return min(1, time / 0.05) * pitch / 900 * sum(math.sin(n * phase + n * n) / n for n in range(1, 14))
    return sample_at


if __name__ == "__main__":
    for folder in (SKIN, RESOURCES / "Sounds"):
        folder.mkdir(parents=True, exist_ok=True)
    for old in SKIN.glob("*.svg"):
        old.unlink()
    for draw in (draw_buttons, draw_popup, draw_progress, draw_scroll_bar, draw_odometer, draw_gauge, draw_list,
                 draw_preview, draw_panels):
        draw()
    save_sound("128.wav", 1.1, chime)
    save_sound("engine.wav", 3.1, make_engine())
