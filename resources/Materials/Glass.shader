// People who fade away, and simple windows: lit like Standard, but transparent.
order 3000
fixed _Src 5
fixed _Dst 10
texture _MainTex
vector _Color 1 1 1 1
float _Glossiness 0
pixel
vec4 Pixel() {
    vec4 colour = Texel() * _Color;
    return Fogged(vec4(colour.rgb * SceneLight() + Highlight(_Glossiness), colour.a));
}
