// Effects that add their light to the image, and road ends.
order 3000
fixed _Src 5
fixed _Dst 1
texture _MainTex
vector _TintColor 0.5 0.5 0.5 0.5
float _VolDepth 0
float _Cull 2
include Shaders/Effects
pixel
vec4 Pixel() { return FoggedEffect(2.0 * _TintColor * EffectTexel(_VolDepth) * Tint, 1.0); }
