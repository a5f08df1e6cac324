// Surfaces with holes, such as fences, and props. Transparent parts of the texture are not drawn, and both sides are
// visible.
order 2000
keyword _KQ_ARRAY
fixed _Cull 0
texture _MainTex
array _MainArr
float _KqSign 0
global _KqEnvWeather
pixel
vec4 Pixel() {
#ifdef _KQ_ARRAY
    vec4 surface = texture(_MainArr, Uv0);
#else
    vec4 surface = Texel();
#endif
    if (surface.a < 0.5) discard;
    if (_KqSign < 0.5) surface.rgb *= _KqEnvWeather.rgb;
    return Fogged(vec4(surface.rgb, 1.0));
}
