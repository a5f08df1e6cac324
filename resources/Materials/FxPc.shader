// The newer effects: particles, smoke, bubbles and meshes. Many equal meshes can be drawn at once, each with its own
// colour (_TF) and its own transform of the texture coordinates (_UvU, _UvV). _Floor is a plane: particles fade in
// above it, and are invisible below it.
order 3000
float _Src 5
float _Dst 10
float _Op 0
float _Cull 0
float _ZW 0
texture _MainTex
float _VolDepth 0
float _ARef -1
vector _Floor 0 0 0 1
instance _TF 1 1 1 1
instance _UvU 1 0 0 0
instance _UvV 0 1 0 0
include Shaders/Effects
vertex
void Vertex() {
    vec3 uv = vec3(Uv0.xy, 1.0);
    Uv0.xy = vec2(dot(_UvU.xyz, uv), dot(_UvV.xyz, uv));
}
pixel
vec4 Pixel() {
    vec4 colour = EffectTexel(_VolDepth) * Tint * _TF;
    colour.a *= clamp(dot(_Floor, vec4(World, 1.0)), 0.0, 1.0);
    if (colour.a < _ARef) discard;
    return colour;
}
