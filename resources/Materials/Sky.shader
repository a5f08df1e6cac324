// The sky that reflections show.
order 500
pixel
vec4 Pixel() { return vec4(0.55, 0.7, 0.88, 1.0); }
