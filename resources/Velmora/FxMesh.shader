// Meshes of effect scenes. They share their materials, so a renderer can set the tint for its own mesh.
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
