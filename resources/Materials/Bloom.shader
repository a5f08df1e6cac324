// Makes bright parts of the image shine over their surroundings. Pass 0 makes the image smaller, 1 and 3 blur it along
// _Dir, 2 draws bright streaks along _Dir, 4 keeps only the bright parts, 5 adds the blurred images to the original,
// and 6 only applies the exposure.
passes 7
texture _MainTex
float _Exposure 1
float _High 0
float _HighMul 0
float _VeryHigh 0
float _VeryHighMul 0
vector _Dir 0 0 0 0
texture _B2
texture _B3
texture _B4
texture _B5
texture _B6
texture _B7
texture _B8
pixel
vec3 At(float steps) {
    return texture(_MainTex, Uv0.xy + steps * _Dir.xy / vec2(textureSize(_MainTex, 0))).rgb;
}

#if PASS == 0
// Returns the mean of all texels that the pixel covers. If some of them were left out, the glow of small lights would
// flicker while they move over the image. Texels that are too dark to glow count as if the glow just began there, so
// that they do not dim a light beside them.
vec3 Shrunk() {
    vec2 size = vec2(textureSize(_MainTex, 0)), middle = size * Uv0.xy;
    vec2 covered = max(middle / gl_FragCoord.xy, 1.0);
    vec2 start = max(middle - 0.5 * covered, 0.0), end = min(middle + 0.5 * covered, size);
    vec3 sum = vec3(0.0), darkest = vec3(_VeryHigh / max(_Exposure, 0.001));
    for (float y = floor(start.y); y < end.y; y += 1.0)
        for (float x = floor(start.x); x < end.x; x += 1.0) {
            vec2 part = min(vec2(x, y) + 1.0, end) - max(vec2(x, y), start);
            sum += part.x * part.y * max(texelFetch(_MainTex, ivec2(x, y), 0).rgb, darkest);
        }
    return sum / ((end.x - start.x) * (end.y - start.y));
}
#endif

vec4 Pixel() {
    vec3 here = texture(_MainTex, Uv0.xy).rgb;
#if PASS == 0
    vec3 colour = Shrunk();
#elif PASS == 1 || PASS == 3
    vec3 colour = 0.2270 * here + 0.1946 * (At(1.0) + At(-1.0)) + 0.1216 * (At(2.0) + At(-2.0)) +
                  0.0541 * (At(3.0) + At(-3.0)) + 0.0162 * (At(4.0) + At(-4.0));
#elif PASS == 2
    // Most of the light stays in its place, and the rest becomes a streak. A streak along each axis makes a star.
    vec3 colour = here;
    float sum = 1.0;
    for (float i = 1.0; i < 8.0; i += 1.0) {
        float weight = 0.12 * (1.0 - i / 8.0);
        colour += weight * (At(i) + At(-i));
        sum += 2.0 * weight;
    }
    colour /= sum;
#elif PASS == 4
    vec3 colour = min(vec3(_High), max(vec3(0.0), here * _Exposure - _VeryHigh) * _VeryHighMul);
#elif PASS == 5
    vec3 blurred = texture(_B2, Uv0.xy).rgb + texture(_B3, Uv0.xy).rgb + texture(_B4, Uv0.xy).rgb +
                   texture(_B5, Uv0.xy).rgb + texture(_B6, Uv0.xy).rgb + texture(_B7, Uv0.xy).rgb +
                   texture(_B8, Uv0.xy).rgb;
    vec3 colour = here * _Exposure + _HighMul * blurred / 7.0;
#elif PASS == 6
    vec3 colour = here * _Exposure;
#else
    vec3 colour = here;
#endif
    return vec4(colour, 1.0);
}
