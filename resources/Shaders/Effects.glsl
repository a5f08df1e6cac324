// Functions of all effect materials.

// Returns the colour of the effect's texture. If the texture consists of several slices side by side, the third texture
// coordinate selects the slice: from 0 to 1, it blends through all slices and back to the first one.
vec4 EffectTexel(float slices) {
    if (slices < 2.0) return Texel();
    float position = fract(Uv0.z) * slices, slice = floor(position);
    // Keep half a texel away from the edges, so that the neighbouring slices are not visible.
    float edge = 0.5 * slices / float(textureSize(_MainTex, 0).x);
    float u = clamp(Uv0.x, edge, 1.0 - edge);
    vec4 first = texture(_MainTex, vec2((slice + u) / slices, Uv0.y));
    vec4 second = texture(_MainTex, vec2((mod(slice + 1.0, slices) + u) / slices, Uv0.y));
    return mix(first, second, position - slice);
}

// Effects that add light fade to black in the fog (toBlack = 1). All others fade to the fog's colour.
vec4 FoggedEffect(vec4 colour, float toBlack) {
    return vec4(mix(colour.rgb, toBlack > 0.5 ? vec3(0.0) : FogColour.rgb, FogAmount()), colour.a);
}
