// What all effects share.

// A picture may hold several slices side by side; the third coordinate runs through them and repeats.
vec4 EffectTexel(float slices) {
    if (slices < 2.0) return Texel();
    float at = fract(Uv0.z) * slices, slice = floor(at);
    float edge = 0.5 * slices / float(textureSize(_MainTex, 0).x);  // half a texel, so that none of the next shows
    float u = clamp(Uv0.x, edge, 1.0 - edge);
    vec4 first = texture(_MainTex, vec2((slice + u) / slices, Uv0.y));
    vec4 second = texture(_MainTex, vec2((mod(slice + 1.0, slices) + u) / slices, Uv0.y));
    return mix(first, second, at - slice);
}

// Added light fades to black in the fog, all else to its colour.
vec4 FoggedEffect(vec4 colour, float toBlack) {
    return vec4(mix(colour.rgb, toBlack > 0.5 ? vec3(0.0) : FogColour.rgb, FogAmount()), colour.a);
}
