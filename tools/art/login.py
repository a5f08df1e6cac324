#!/usr/bin/env python3
"""Draws the background of the login and start screens, a city at dusk as a driver sees it, as an SVG file.

    tools/art/login.py | rsvg-convert -o resources/login/bg.png
    ffmpeg -i resources/login/bg.png -vf gblur=sigma=26,scale=240:-1 resources/login/bg_blur.png

The middle and the bottom are dark, because texts are shown there."""
import random

WIDTH, HEIGHT, HORIZON = 2400, 1080, 575
dice = random.Random(7)
shapes = []


def rect(x, y, width, height, colour, more=""):
    shapes.append(f'<rect x="{x:.0f}" y="{y:.0f}" width="{width:.0f}" height="{height:.0f}" fill="{colour}" {more}/>')


def skyline(lowest, highest, widths, colour, windows):
    x = -40
    while x < WIDTH:
        width, height = dice.randint(*widths), dice.randint(lowest, highest)
        # Buildings are lower in the middle, where the road ends.
        height *= 0.55 + 0.45 * min(1, abs(x + width / 2 - WIDTH / 2) / 700)
        top = HORIZON - height
        rect(x, top, width, height + 2, colour)
        if windows:
            lit = dice.choice(["#f2b765", "#f2b765", "#f6cf8e", "#86b9e6"])
            columns = (width - 16) // 19
            left = x + (width - columns * 19 + 10) / 2
            for column in range(columns):
                for row in range(int(height - 26) // 25):
                    if dice.random() < 0.3:
                        rect(left + column * 19, top + 16 + row * 25, 9, 13, lit, f'opacity="{dice.uniform(.35, .95):.2f}"')
        x += width + dice.choice([0, 0, 6, 22])


def on_road(side, depth):
    """A point on the ground: how far to the side, and how near, from 0 at the horizon to 1 at the bottom."""
    return f"{WIDTH / 2 + side * depth:.1f},{HORIZON + (HEIGHT - HORIZON) * depth:.1f}"


def stripe(side, width, far, near, colour):
    points = [on_road(side - width, far), on_road(side + width, far), on_road(side + width, near), on_road(side - width, near)]
    shapes.append(f'<polygon points="{" ".join(points)}" fill="{colour}"/>')


skyline(150, 330, (70, 150), "#1d1730", windows=False)
skyline(120, 420, (80, 170), "#0c1020", windows=True)
rect(0, HORIZON, WIDTH, HEIGHT - HORIZON, "url(#ground)")
stripe(0, 3400, 0, 1, "url(#asphalt)")
for side in (-3400, 3400):  # the edges of the road
    stripe(side, 34, 0, 1, "#cfc4bd")
for side in (-1250, 1250):  # the edges of the driver's lane
    near = 0.62
    while near > 0.012:
        stripe(side, 22, near * 0.72, near, "#e3c98c")
        near *= 0.5
for side in (-760, -520, 520, 760):  # tail lights of the cars ahead, on the wet road
    stripe(side * 0.6, 26, 0.01, 0.34, "url(#tail)")

newline = "\n"
print(f"""<svg xmlns="http://www.w3.org/2000/svg" width="{WIDTH}" height="{HEIGHT}">
<defs>
<linearGradient id="sky" x1="0" y1="0" x2="0" y2="1"><stop offset="0" stop-color="#070b1e"/>
<stop offset=".55" stop-color="#241536"/><stop offset=".85" stop-color="#6b2740"/><stop offset="1" stop-color="#c2553f"/></linearGradient>
<linearGradient id="ground" x1="0" y1="0" x2="0" y2="1"><stop offset="0" stop-color="#2a1a2c"/>
<stop offset=".4" stop-color="#15121f"/><stop offset="1" stop-color="#08090e"/></linearGradient>
<linearGradient id="asphalt" x1="0" y1="0" x2="0" y2="1"><stop offset="0" stop-color="#3a2736"/>
<stop offset=".35" stop-color="#201d2a"/><stop offset="1" stop-color="#101218"/></linearGradient>
<linearGradient id="tail" x1="0" y1="0" x2="0" y2="1"><stop offset="0" stop-color="#ff3048" stop-opacity=".75"/>
<stop offset="1" stop-color="#ff3048" stop-opacity="0"/></linearGradient>
</defs>
<rect width="{WIDTH}" height="{HORIZON}" fill="url(#sky)"/>
{newline.join(shapes)}</svg>""")
