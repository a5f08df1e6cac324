// A soft band of light that moves over the logo of the intro. _Band is the position of its middle, from 0 at the left
// edge of the logo to 330 at the right one.
order 3000
fixed _Src 5
fixed _Dst 10
texture _MainTex
float _Band -75
pixel
vec4 Pixel() {
    float light = smoothstep(0.0, 1.0, 1.0 - abs(Uv0.x * 330.0 - _Band) / 75.0);
    return vec4(Tint.rgb, Tint.a * Texel().a * light);
}
