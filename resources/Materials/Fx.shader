// Effects whose blend mode is set by their files.
order 3000
float _Src 5
float _Dst 10
float _Op 0
float _Cull 0
float _FogBlack 0
texture _MainTex
vector _TintColor 0.5 0.5 0.5 0.5
float _VolDepth 0
include Shaders/Effects
pixel
vec4 Pixel() { return FoggedEffect(2.0 * _TintColor * EffectTexel(_VolDepth) * Tint, _FogBlack); }
