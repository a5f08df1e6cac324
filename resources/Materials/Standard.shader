// People, lamps and drivers: lit by the sun, with a soft highlight that depends on the gloss.
order 1000
texture _MainTex
vector _Color 1 1 1 1
float _Glossiness 0
pixel
vec4 Pixel() {
    vec3 colour = Texel().rgb * _Color.rgb;
    return Fogged(vec4(colour * SceneLight() + Highlight(_Glossiness), 1.0));
}
