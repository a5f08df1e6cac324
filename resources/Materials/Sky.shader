// The sky and the ground in reflections. The texture coordinate y goes from 0, straight down, to 1, straight up.
order 500
pixel
vec4 Pixel() {
    vec3 sky = mix(vec3(0.75, 0.82, 0.88), vec3(0.4, 0.58, 0.85), max(0.0, 2.0 * Uv0.y - 1.0));
    return vec4(mix(vec3(0.3, 0.3, 0.28), sky, smoothstep(0.48, 0.52, Uv0.y)), 1.0);
}
