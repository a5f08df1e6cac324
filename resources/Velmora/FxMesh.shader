// Meshes of effect scenes, whose materials are shared: the tint may come from each renderer.
order 3000
float _Src 5
float _Dst 10
float _Op 0
float _Cull 0
float _Mask 15
float _FogBlack 0
texture _MainTex
vector _TintColor 0.5 0.5 0.5 0.5
include Shaders/Effects
pixel
vec4 Pixel() { return FoggedEffect(2.0 * _TintColor * Texel() * Tint, _FogBlack); }
