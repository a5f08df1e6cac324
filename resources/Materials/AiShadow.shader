// The shadow under a traffic car, drawn flat on the road.
order 2460
fixed _Src 5
fixed _Dst 10
fixed _ZW 0
texture _MainTex
pixel
vec4 Pixel() { return vec4(0.0, 0.0, 0.0, Texel().a * (1.0 - FogAmount())); }
