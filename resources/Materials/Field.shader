// Surfaces of the city. Their light comes from a light map. Sign boards (_KqSign) are always fully lit.
order 1000
keyword _KQ_ARRAY
texture _MainTex
array _MainArr
texture _LightMap
float _KqSign 0
global _KqEnvLightmap
pixel
vec4 Pixel() {
#ifdef _KQ_ARRAY
    vec3 surface = texture(_MainArr, Uv0).rgb;
#else
    vec3 surface = Texel().rgb;
#endif
    if (_KqSign < 0.5) surface *= texture(_LightMap, Uv1).rgb * _KqEnvLightmap.rgb * BakedShadow();
    return Fogged(vec4(surface, 1.0));
}
